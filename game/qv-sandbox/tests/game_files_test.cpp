/*
 * Finds the game folder, opens a race's archives, reads entries on demand and lists archive
 * tables, all against real files in a temporary folder. The fixture makes that folder before a
 * test and deletes it afterwards, so a test writes the files it needs and leaves nothing to the
 * next. Archives made by the fixture hold their own path as content, which lets a test read an
 * archive back and tell which file was opened and in what order. Failures are checked by their
 * message as well, since it must say which file was at fault.
 */
#include "qv-sandbox/game_files.hpp"

#include <gmock/gmock.h>

#include <fstream>
#include <random>

#include "qv-base/files.hpp"
#include "qv-base/hashes.hpp"
#include "writers/archive.hpp"

namespace qv_sandbox {
namespace {

namespace fs = std::filesystem;
using demo::Packing;
using demo::to_bytes;
using testing::ElementsAre;
using testing::EndsWith;

// An empty folder of the test's own.
class GameFolder : public testing::Test {
protected:
    // The random number keeps test processes that run at the same time out of each other's
    // folders.
    GameFolder() : folder(fs::temp_directory_path() / ("qv-sandbox-" + std::to_string(std::random_device{}()))) {
        fs::create_directories(folder);
    }
    // remove_all deletes a symbolic link itself and does not follow it, so the link to itself in
    // one of the tests goes too.
    ~GameFolder() override { fs::remove_all(folder); }

    // Makes the folders on the way first, so a name may contain slashes. The check is an EXPECT
    // because a fatal ASSERT cannot be used in a function that returns a value.
    fs::path write(const std::string& name, const demo::Bytes& bytes) const {
        fs::create_directories((folder / name).parent_path());
        EXPECT_TRUE(qv_base::write_file(folder / name, bytes));
        return folder / name;
    }

    // An archive whose one entry holds its own name.
    void write_archive(const std::string& name) const {
        write(name, demo::archive::write({{"name", to_bytes(name), Packing::lzss}}));
    }

    // The level is always docks, which is why the tests open that name and use hills for a level
    // that is not there.
    void write_level(const std::string& data) const {
        for (const char* name : {"resident.ark", "environments/levels/docks/docks.ark",
                                 "environments/levels/docks/sectors/docks.static.ark",
                                 "environments/levels/docks/sectors/docks.stream.ark"}) {
            // The folder is part of the content: for data this gives "data/resident.ark".
            write_archive(data + "/" + name);
        }
    }

    const fs::path folder;
};

// Reads the first entry, so an archive without entries must not be passed in. A failed read
// becomes the word "unreadable", which then shows up in the comparison beside the names that did
// work.
std::vector<std::string> names(const std::vector<const ArkSource*>& archives) {
    std::vector<std::string> result;
    for (const auto* archive : archives) {
        const auto name = archive->read(archive->entries()[0]);
        result.push_back(name ? std::string(name->begin(), name->end()) : "unreadable");
    }
    return result;
}

// The sources are asked in the order option, variable, executable folder, current folder. The
// first two are taken as they are, even though "other" is never created here; the last two count
// only if the resident archive is found in them.
TEST_F(GameFolder, IsTakenAsNamedOrFoundByItsResidentArchive) {
    // The unusual capitals check that the search ignores case, on file systems that do not.
    write_archive("game/DATA/Resident.ark");
    const fs::path game = folder / "game", other = folder / "other";
    EXPECT_EQ(find_game_folder({.option = other, .variable = game}), other);
    EXPECT_EQ(find_game_folder({.variable = other, .executable_folder = game}), other);
    EXPECT_EQ(find_game_folder({.executable_folder = game, .current_folder = other}), game);
    EXPECT_EQ(find_game_folder({.executable_folder = other, .current_folder = game}), game);
    EXPECT_EQ(
        find_game_folder({.executable_folder = other}).error(),
        "the game folder is needed: --game-dir <path>, QV_GAME_DIR, or put the executable next to the game's data "
        "folder");
}

TEST_F(GameFolder, OpensTheArchivesOfARaceInTheirOrder) {
    write_level("data");
    write_archive("data/powerplays.ark");
    write_archive("data/dlc_powerplays.ark");
    write_archive("data/old_powerplays.ark.bak");
    // Ends like a power play archive but holds no valid one: if it were picked up, opening would
    // fail.
    write("data/._powerplays.ark", to_bytes("what a Mac knows of it"));
    const auto files = Files::open(folder, "docks");
    ASSERT_TRUE(files) << files.error();
    const auto [resident, level, static_sectors, stream_sectors, powerplays] = files->archives();
    EXPECT_THAT(names({resident, level, static_sectors, stream_sectors}),
                ElementsAre("data/resident.ark", "data/environments/levels/docks/docks.ark",
                            "data/environments/levels/docks/sectors/docks.static.ark",
                            "data/environments/levels/docks/sectors/docks.stream.ark"));
    // Sorted by name, not by the time of writing: dlc_powerplays.ark was written second and comes
    // first.
    EXPECT_THAT(names(powerplays), ElementsAre("data/dlc_powerplays.ark", "data/powerplays.ark"));

    // The resident archive exists, so the level's own archive is the first one missed.
    EXPECT_THAT(Files::open(folder, "hills").error(), EndsWith("levels/hills/hills.ark: No such file or directory"));
    // A folder with a fitting name is not skipped but makes opening fail. The reason after the
    // colon is left open.
    fs::create_directories(folder / "data/a_powerplays.ark");
    EXPECT_THAT(Files::open(folder, "docks").error(), testing::HasSubstr("a_powerplays.ark: "));
}

#ifndef _WIN32
TEST_F(GameFolder, TellsWhyItCannotBeEntered) {
    // The target is relative to the folder of the link, so data leads to data until the system
    // gives up.
    fs::create_symlink("data", folder / "data");  // to itself
    EXPECT_THAT(open_resident(folder).error(), EndsWith("data/resident.ark: Too many levels of symbolic links"));
}
#endif

TEST_F(GameFolder, ArchiveReadsEntriesOnDemand) {
    const std::string text(5000, 'a');
    // Entry c is too short to unpack. Opening still succeeds, so such damage shows when the entry
    // is read, not before.
    const fs::path path = write("x.ark", demo::archive::write({{"a", to_bytes("plain")},
                                                               {"b", to_bytes(text), Packing::literals},
                                                               {"c", {1, 0}, Packing::prepared}}));
    const auto archive = FileArk::open(path);
    ASSERT_TRUE(archive) << archive.error();
    const auto entries = archive->entries();
    ASSERT_EQ(entries.size(), 3u);
    EXPECT_EQ(archive->read(entries[0]), to_bytes("plain"));
    EXPECT_EQ(archive->head(entries[0], 3), to_bytes("pla"));
    EXPECT_EQ(archive->read(entries[1]), to_bytes(text));
    EXPECT_EQ(archive->head(entries[1], 3), to_bytes("aaa"));
    // A head of a packed entry is counted in unpacked bytes: 1000 of the 5000, whatever their
    // packed size.
    EXPECT_EQ(archive->head(entries[1], 1000), to_bytes(text.substr(0, 1000)));
    EXPECT_FALSE(archive->read(entries[2]));

    // Entries that claim more than the file holds do not get the memory for it.
    EXPECT_FALSE(archive->read({.offset = 0, .stored = 0xFFFFFFFF}));
    // In 32 bits, 0xFFFFFFFF + 4 wraps round to 3, which would look like a place inside the file.
    EXPECT_FALSE(archive->head({.offset = 0xFFFFFFFF, .stored = 4}, 4));
    EXPECT_EQ(archive->read(entries[0]), to_bytes("plain"));
}

TEST_F(GameFolder, ListsAnArchive) {
    // The header takes 12 + 12 = 24 bytes and the two rows 20 each, so the data would begin at 64,
    // the first offset; 64 + 3 gives the second, 67. The file ends after the table, so listing
    // must do without the data.
    const fs::path path =
        write("x.ark", demo::ByteBuilder()
                           .u32(0x00010000)
                           .u32(0)
                           .u32(2)
                           .fill(12)
                           .append(demo::ByteBuilder().u32(0).u32(64).u32(3).u32(3).u32(0x17862).bytes)
                           .append(demo::ByteBuilder().u32(1).u32(67).u32(9).u32(14).u32(0xCA4EAA8C).bytes)
                           .bytes);
    EXPECT_EQ(list_archive(path),
              "x.ark: 2 entrées\n"
              "00017862 flag=0 offset=64 stocké=3 taille=3\n"
              "ca4eaa8c flag=1 offset=67 stocké=9 taille=14\n");
}

TEST_F(GameFolder, ArchiveErrorsNameTheFile) {
    const auto table = [](std::uint32_t format, std::uint32_t count) {
        return demo::ByteBuilder().u32(format).u32(0).u32(count).fill(12).bytes;
    };
    // Opening and listing word the same failure differently, hence two texts for a case.
    struct Case {
        demo::Bytes file;
        std::string opened, listed;
    };
    // Eight bytes do not fill the 24 of the header. The second table claims 0xFFFFFFFF rows and
    // has none, which must end in an error and not in a huge allocation. The third is complete but
    // has another format number.
    const Case cases[] = {
        {demo::Bytes(8), "unexpected end of file", "unexpected end of file"},
        {table(0x00010000, 0xFFFFFFFF), "unexpected end of file", "unexpected end of file"},
        {table(0x00020000, 0), "bad table", "table .ark invalide"},
    };
    for (const auto& [file, opened, listed] : cases) {
        const fs::path path = write("x.ark", file);
        // Opening names the whole path, listing just the last part of it.
        EXPECT_EQ(FileArk::open(path).error(), qv_base::utf8_from_path(path) + ": " + opened);
        EXPECT_EQ(list_archive(path).error(), "x.ark: " + listed);
    }
    EXPECT_EQ(list_archive(folder / "none.ark").error(), "none.ark: No such file or directory");
    EXPECT_EQ(list_archive("..").error(), "..: Is a directory");
#ifndef _WIN32  // which finds nothing by a name with a slash at its end
    EXPECT_EQ(list_archive("../").error(), "../: Is a directory");
#endif
}

}  // namespace
}  // namespace qv_sandbox
