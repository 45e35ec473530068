/*
 * Tests the file helpers against the real file system: writing and reading whole files, what a
 * write does to links, devices and pipes, and finding names in any case. The fixture gives each
 * test a new folder and removes it with all its contents afterwards. Several tests count the
 * entries of that folder after a write, since a temporary file left behind would show up there.
 */
#include "qv-base/files.hpp"

#include <gmock/gmock.h>

#ifndef _WIN32
#include <unistd.h>
#endif

#include <atomic>
#include <fstream>
#include <functional>
#include <random>
#include <thread>

#include "qv-base/byte_cursor.hpp"

namespace qv_base {
namespace {

namespace fs = std::filesystem;

// An empty folder of the test's own.
class Files : public testing::Test {
protected:
    // The random number keeps test programs that run at the same time apart. The letters outside
    // ASCII put every test of this fixture on a path that needs the UTF-8 conversion.
    Files()
        : folder(fs::temp_directory_path() /
                 path_from_utf8("qv-base-größe-" + std::to_string(std::random_device{}()))) {
        fs::create_directories(folder);
    }
    ~Files() override { fs::remove_all(folder); }

    // Creates the folders in front of the name too, and writes the name as the content.
    void make_file(std::string_view name) const {
        const fs::path path = folder / path_from_utf8(name);
        fs::create_directories(path.parent_path());
        std::ofstream(path) << name;
    }

    std::ptrdiff_t entry_count() const { return std::distance(fs::directory_iterator(folder), {}); }

    const fs::path folder;
};

TEST_F(Files, WrittenFilesReadBackAndReplaceTheOldOnes) {
    const fs::path path = folder / path_from_utf8("réglages.ini");
    EXPECT_EQ(utf8_from_path(path.filename()), "réglages.ini");
    // Each content is shorter than the one before, so a rest of the old file would be noticed, and
    // "\r\n" shows that line ends are left alone.
    for (const std::string_view content : {"a long first version", "short\r\n", ""}) {
        ASSERT_TRUE(write_file(path, bytes_of(content)));
        EXPECT_EQ(text_of(read_file(path).value()), content);
        EXPECT_EQ(entry_count(), 1);
    }
}

TEST_F(Files, FailuresSayWhy) {
    EXPECT_EQ(read_file(folder / "missing").error(), std::errc::no_such_file_or_directory);
    EXPECT_FALSE(read_file(folder));
    EXPECT_EQ(write_file(folder / "missing" / "file", {}).error(), std::errc::no_such_file_or_directory);
}

TEST_F(Files, AFailedWriteLeavesEverythingAsItWas) {
    // A folder that is not empty cannot give way to a file, which makes the write fail at its
    // target.
    make_file("taken/by a folder");
    EXPECT_FALSE(write_file(folder / "taken", bytes_of("new")));
    EXPECT_TRUE(fs::exists(folder / "taken" / "by a folder"));
    EXPECT_EQ(entry_count(), 1);
}

TEST_F(Files, WhatKilledProgramsLeftBehindGoesAway) {
    // Only the first name is "career", eight hexadecimal digits and "part". The second belongs to
    // the file career.ini, and "holidays" has eight letters but is no hexadecimal number.
    const std::string others[] = {"career.0000abcd.part", "career.ini.0000abcd.part", "career.holidays.part"};
    for (const std::string& name : others) {
        make_file(name);
        fs::last_write_time(folder / name, fs::file_time_type::clock::now() - std::chrono::hours(2));
    }
    make_file("career.12345678.part");  // another program's, at this moment
    ASSERT_TRUE(write_file(folder / "career", bytes_of("new")));
    EXPECT_FALSE(fs::exists(folder / others[0]));
    // The two other old files, the recent one and "career" itself.
    EXPECT_EQ(entry_count(), 4);
}

TEST_F(Files, WhoeverReadsWhileTwoWriteFindsOneWholeFile) {
    const fs::path path = folder / "career";
    // The texts differ in both length and letter, so a partly written or mixed file equals
    // neither.
    const std::string texts[] = {std::string(100, 'a'), std::string(100'000, 'b')};
    ASSERT_TRUE(write_file(path, bytes_of(texts[0])));
    std::atomic<int> writing = 2, failures = 0;
    const auto write = [&](const std::string& text) {
        for (int i = 0; i < 50; ++i) failures += !write_file(path, bytes_of(text));
        --writing;
    };
    // Each thread lowers `writing` after its last write has been counted. When the loop ends,
    // `failures` is therefore final, although the threads are joined only at the end of the scope.
    std::jthread first(write, std::cref(texts[0])), second(write, std::cref(texts[1]));
    while (writing > 0) {
        const auto read = read_file(path);
        failures += !read || (text_of(*read) != texts[0] && text_of(*read) != texts[1]);
    }
    EXPECT_EQ(failures, 0);
}

#ifndef _WIN32
TEST_F(Files, ADeviceStaysOne) {
    const fs::path link = folder / "nowhere";
    fs::create_symlink("/dev/null", link);
    ASSERT_TRUE(write_file(link, bytes_of("text")));
    // This follows the link, so it would be false if an ordinary file had taken the link's place.
    EXPECT_TRUE(fs::is_character_file(link));
    EXPECT_EQ(entry_count(), 1);
}

// As /dev/stdout leads to one.
TEST_F(Files, APipeTakesWhatIsWritten) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    EXPECT_TRUE(write_file("/proc/self/fd/" + std::to_string(ends[1]), bytes_of("text")));
    // With no writing end left open, the read below returns even if nothing was written, where it
    // would otherwise wait forever.
    close(ends[1]);
    char text[8] = {};
    EXPECT_EQ(read(ends[0], text, sizeof text), 4);
    close(ends[0]);
}

TEST_F(Files, ALinkLeadsToWhatIsWritten) {
    fs::create_directory(folder / "kept");
    // A relative target counts from the folder that holds the link, not from the working
    // directory. The file it names does not exist yet, so the first write has to create it through
    // both links.
    fs::create_symlink("kept/settings", folder / "first");
    fs::create_symlink(folder / "first", folder / "second");
    for (const std::string_view content : {"new", "changed"}) {
        ASSERT_TRUE(write_file(folder / "second", bytes_of(content)));
        EXPECT_TRUE(fs::is_symlink(folder / "first") && fs::is_symlink(folder / "second"));
        EXPECT_EQ(text_of(read_file(folder / "kept" / "settings").value()), content);
    }
}

TEST_F(Files, OfNamesThatDifferInCaseAloneOneIsFound) {
    for (const char* file : {"both.txt", "BOTH.txt", "Both.TXT"}) make_file(file);
    EXPECT_EQ(find_ignoring_case(folder, "both.txt"), folder / "both.txt") << "exactly this one";
    // No name matches exactly here. Capitals sort before small letters, so "BOTH.txt" comes before
    // "Both.TXT" and "both.txt".
    EXPECT_EQ(find_ignoring_case(folder, "BOTH.TXT"), folder / "BOTH.txt") << "the first in alphabetical order";
}
#endif

TEST_F(Files, GameNamesAreFoundInAnyCase) {
    // "outside" really exists next to the game's folder, so the cases with ".." would find it if
    // the search could leave that folder.
    for (const char* file : {"game/DATA/Resident.ARK", "outside"}) make_file(file);
    const fs::path game = folder / "game";

    const struct {
        std::string_view name;
        std::string_view found;  // empty: nothing
    } cases[] = {
        {"data\\resident.ark", "DATA/Resident.ARK"},
        {"data/resident.ark", "DATA/Resident.ARK"},
        {"Data/", "DATA"},
        {"data/missing.ark", ""},
        {"data/resident.ark/more", ""},
        {"", ""},
        {"../outside", ""},
        {"data\\..\\..\\outside", ""},
        {"/data", ""},
        {"\\data", ""},
        {"C:\\data", ""},
        {"C:data", ""},
    };
    for (const auto& [name, found] : cases) {
        const auto expected = found.empty() ? std::nullopt : std::optional(game / found);
        EXPECT_EQ(find_ignoring_case(game, name), expected) << name;
    }
}

}  // namespace
}  // namespace qv_base
