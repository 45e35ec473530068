/*
 * Runs FileStorage on real files and checks what is stored, what is loaded and which copies appear
 * beside the file. Every test has a folder of its own, named after it, which the fixture removes
 * before and after. The copying tests depend on the order of calls: a load() or keep_copy() that
 * meets trouble changes what the next store() does.
 */
#include "qv-settings/storage.hpp"

#include <gmock/gmock.h>

#include <fstream>
#include <map>

namespace qv_settings {
namespace {

class StorageTest : public testing::Test {
protected:
    // folder_ is already set here, since member initialisers run before the constructor's body. A
    // copy left by an interrupted run would change which name the next copy gets.
    StorageTest() { std::filesystem::remove_all(folder_); }
    ~StorageTest() override { std::filesystem::remove_all(folder_); }

    // Reads the first line only, which is all that these tests write. A missing file gives an
    // empty string.
    std::string content_of(const char* name) const {
        std::string content;
        std::getline(std::ifstream(folder_ / name), content);
        return content;
    }

    std::filesystem::path folder_ =
        std::filesystem::path(testing::TempDir()) / testing::UnitTest::GetInstance()->current_test_info()->name();
};

TEST_F(StorageTest, KeepsTheTextAndMakesItsFolder) {
    // Neither folder in this path exists yet, so the first store() has to make both.
    FileStorage storage(folder_ / "new" / "settings.ini");
    EXPECT_EQ(storage.load(), std::nullopt);
    ASSERT_TRUE(storage.store("one"));
    ASSERT_TRUE(storage.store("two"));
    EXPECT_EQ(storage.load(), "two");
}

TEST_F(StorageTest, KeepsEveryFileThatItCouldNotRead) {
    const auto path = folder_ / "settings.ini";
    std::filesystem::create_directories(folder_);
    FileStorage storage(path);
    // The byte ff never occurs in UTF-8, so load() gives nothing. In each round the first store()
    // keeps a copy and the second has none to make. The third content equals the first, which .bak
    // already holds, so no .bak3 appears.
    for (const char* content : {"\xff old career", "\xff damaged again", "\xff old career"}) {
        std::ofstream(path) << content;
        EXPECT_EQ(storage.load(), std::nullopt);
        ASSERT_TRUE(storage.store("new"));
        ASSERT_TRUE(storage.store("newer"));
        EXPECT_EQ(storage.load(), "newer");
    }
    EXPECT_EQ(content_of("settings.ini.bak"), "\xff old career");
    EXPECT_EQ(content_of("settings.ini.bak2"), "\xff damaged again");
    EXPECT_FALSE(std::filesystem::exists(folder_ / "settings.ini.bak3"));
}

TEST_F(StorageTest, KeepsACopyForWhoeverCouldNotUseAll) {
    FileStorage storage(folder_ / "career.ini");
    EXPECT_EQ(storage.keep_copy(), std::nullopt) << "there is nothing to lose";
    ASSERT_TRUE(storage.store(""));
    EXPECT_EQ(storage.keep_copy(), std::nullopt) << "nor is there now";
    ASSERT_TRUE(storage.store("of a newer program"));
    EXPECT_THAT(storage.keep_copy(), testing::Optional(testing::EndsWith("career.ini.bak")));
    EXPECT_EQ(storage.load(), "of a newer program");
    ASSERT_TRUE(storage.store("what was understood of it"));
    EXPECT_EQ(content_of("career.ini.bak"), "of a newer program");
}

// The name has no room for the copy's ending, as a full disk has none for its content.
TEST_F(StorageTest, StoresNothingOverWhatItCouldNotCopy) {
    FileStorage storage(folder_ / std::string(240, 'n'));
    ASSERT_TRUE(storage.store("of a newer program"));
    EXPECT_THAT(storage.keep_copy(), testing::Optional(testing::HasSubstr("cannot be copied")));
    // The failed copy is still owed, so store() refuses and the old text stays.
    EXPECT_FALSE(storage.store("what was understood of it"));
    EXPECT_EQ(storage.load(), "of a newer program");
    std::filesystem::remove(storage.path());
    // With the file gone the debt lapses. The second store() shows that it does not return once
    // there is a file again.
    EXPECT_TRUE(storage.store("a new career") && storage.store("and more of it")) << "there is nothing left to lose";
}

TEST_F(StorageTest, NeverWritesAmongTheOriginalGamesSaves) {
    FileStorage storage(folder_ / "Velmora" / "settings.ini");
    EXPECT_EQ(storage.store("x").error(), "refusing to write inside the original game's save folder");
    // The refusal has to come before any folder is made.
    EXPECT_FALSE(std::filesystem::exists(folder_));
}

TEST_F(StorageTest, FindsTheConfigurationFolder) {
    // An empty variable counts as unset, so the path is built from HOME.
    std::map<std::string, std::string> variables{{"XDG_CONFIG_HOME", ""}, {"HOME", "/h"}};
    const auto environment = [&](const std::string& name) {
        const auto found = variables.find(name);
        return found == variables.end() ? std::nullopt : std::optional(found->second);
    };
    EXPECT_EQ(FileStorage::from_env(environment)->path(), "/h/.config/quorzen-port/quorzen-port.ini");
    // HOME is still set, so this shows that APPDATA goes before it.
    variables["APPDATA"] = "/a";
    EXPECT_EQ(storage::config_dir(environment), "/a/quorzen-port");
    variables.clear();
    EXPECT_FALSE(FileStorage::from_env(environment));
}

}  // namespace
}  // namespace qv_settings
