#include "qv-settings/storage.hpp"

#include <gtest/gtest.h>

#include <fstream>
#include <map>

namespace qv_settings {
namespace {

class StorageTest : public testing::Test {
protected:
    StorageTest() { std::filesystem::remove_all(folder_); }
    ~StorageTest() override { std::filesystem::remove_all(folder_); }

    std::filesystem::path folder_ =
        std::filesystem::path(testing::TempDir()) / testing::UnitTest::GetInstance()->current_test_info()->name();
};

TEST_F(StorageTest, KeepsTheTextAndMakesItsFolder) {
    FileStorage storage(folder_ / "new" / "settings.ini");
    EXPECT_EQ(storage.load(), std::nullopt);
    ASSERT_TRUE(storage.store("one"));
    ASSERT_TRUE(storage.store("two"));
    EXPECT_EQ(storage.load(), "two");
}

TEST_F(StorageTest, KeepsAFileThatItCouldNotRead) {
    const auto path = folder_ / "settings.ini";
    std::filesystem::create_directories(folder_);
    std::ofstream(path) << "\xff old career";
    FileStorage storage(path);
    EXPECT_EQ(storage.load(), std::nullopt);
    ASSERT_TRUE(storage.store("new"));
    ASSERT_TRUE(storage.store("newer"));
    EXPECT_EQ(storage.load(), "newer");
    std::string kept;
    std::getline(std::ifstream(folder_ / "settings.ini.bak"), kept);
    EXPECT_EQ(kept, "\xff old career");
}

TEST_F(StorageTest, NeverWritesAmongTheOriginalGamesSaves) {
    FileStorage storage(folder_ / "Velmora" / "settings.ini");
    EXPECT_EQ(storage.store("x").error(), "refusing to write inside the original game's save folder");
    EXPECT_FALSE(std::filesystem::exists(folder_));
}

TEST_F(StorageTest, FindsTheConfigurationFolder) {
    std::map<std::string, std::string> variables{{"XDG_CONFIG_HOME", ""}, {"HOME", "/h"}};
    const auto environment = [&](const std::string& name) {
        const auto found = variables.find(name);
        return found == variables.end() ? std::nullopt : std::optional(found->second);
    };
    EXPECT_EQ(FileStorage::from_env(environment)->path(), "/h/.config/quorzen-port/quorzen-port.ini");
    variables["APPDATA"] = "/a";
    EXPECT_EQ(storage::config_dir(environment), "/a/quorzen-port");
    variables.clear();
    EXPECT_FALSE(FileStorage::from_env(environment));
}

}  // namespace
}  // namespace qv_settings
