/*
 * Checks what the menus learn from the resident archive and how the player's career is loaded. The
 * first tests read the car list and the season's levels from small XML texts. The others run
 * load_career on a profile file in a temporary folder: none yet, an unreadable or empty one, and
 * an original save to import. They look at the career, the notes for the player and the files left
 * on disk.
 */
#include "qv-menu/menu_data.hpp"

#include <gmock/gmock.h>

#include <filesystem>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/files.hpp"
#include "qv-career/bin.hpp"
#include "writers/archive.hpp"

namespace qv_menu {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST(MenuData, ListsTheCarsInTheirOrder) {
    // The IDs come back in lower case, and the car without one is dropped, as is the one inside
    // the XML comment. "CarSelectOrder" is another attribute and does not count, so "C" has order
    // 3 and follows "b" with 1. Cars without an order come next, and a negative order goes to the
    // very end.
    EXPECT_THAT(vehicle_ids(R"(<VehicleDatabase>
        <Car ID="C" CarSelectOrder="0" CarSelectOrderID="3"/>
        <Car CarSelectOrderID="+1" ID="b"/>
        <Car CarSelectOrderID="5"/>
        <!-- <Car ID="gone" CarSelectOrderID="0"/> -->
        <Car ID="last" CarSelectOrderID="-7"/>
        <Car ID="a"/>)"),
                ElementsAre("b", "c", "a", "last"));
}

// Whatever the season names can be raced there, also what quick play does not offer.
TEST(MenuData, KnowsTheLevelsOfTheSeason) {
    const auto archive = demo::archive::write({{"ui/logic/season.xml", demo::to_bytes(R"(<Season><Episode Number="1">
        <Event Track="Quarry"/><Event Track="downtown"/><Event Track="quarry"/></Episode></Season>)")}});
    // The three events name two levels: case is ignored, duplicates are dropped and the result is
    // sorted.
    EXPECT_THAT(menu_data(*qv_assets::ark::MemArk::create(archive)).levels, ElementsAre("downtown", "quarry"));
}

// Gives each test a profile path in a folder of its own and an archive with an empty season. The
// members depend on those above them: the storage on the folder, the archive source on the bytes.
// The process number in the folder's name keeps test programs that run at the same time apart.
class LoadCareer : public testing::Test {
protected:
    void SetUp() override { std::filesystem::create_directories(folder_); }
    void TearDown() override { std::filesystem::remove_all(folder_); }

    std::string read(const char* name) const {
        const auto bytes = qv_base::read_file(folder_ / name);
        // A missing file reads as "nothing", which differs from an empty file.
        return bytes ? std::string(qv_base::text_of(*bytes)) : "nothing";
    }

    const std::filesystem::path folder_ = testing::TempDir() + "career-" + std::to_string(getpid());
    qv_settings::FileStorage storage_{folder_ / "profile.ini"};
    const demo::Bytes archive_ = demo::archive::write({{"ui/logic/season.xml", demo::to_bytes("<Season/>")}});
    const qv_assets::ark::MemArk resident_ = *qv_assets::ark::MemArk::create(archive_);
};

TEST_F(LoadCareer, BeginsANewOneAndStoresItAtOnce) {
    const auto loaded = load_career(resident_, storage_);
    ASSERT_TRUE(loaded) << loaded.error();
    EXPECT_EQ(loaded->career.profile().name, "Player");
    EXPECT_THAT(loaded->notes, IsEmpty());
    EXPECT_EQ(read("profile.ini"), loaded->career.profile().to_text());
    // Loading again must give the same profile, which proves that the stored text can be read
    // back.
    EXPECT_EQ(load_career(resident_, storage_)->career.profile(), loaded->career.profile());
}

// Who loses a career wants to know it, and to have the old file.
TEST_F(LoadCareer, KeepsWhatItCannotRead) {
    // One is not valid UTF-8, the other is readable text with an unknown format number and a word
    // where a number belongs.
    for (const std::string old : {"\xff\xfe", "format = 99\nname = \"Ann\"\nmedals = many\n"}) {
        ASSERT_TRUE(qv_base::write_file(storage_.path(), qv_base::bytes_of(old)));
        const auto loaded = load_career(resident_, storage_);
        ASSERT_TRUE(loaded) << loaded.error();
        ASSERT_FALSE(loaded->notes.empty());
        EXPECT_THAT(loaded->notes.front(), HasSubstr("a copy of it is kept as "));
        // The copy must match byte for byte, so it has to be made before a new profile is written
        // over the old one.
        EXPECT_EQ(read("profile.ini.bak"), old);
        EXPECT_NE(loaded->career.profile().name, "");
        // Without this the second round could pass on the copy left by the first.
        std::filesystem::remove(folder_ / "profile.ini.bak");
    }
}

TEST_F(LoadCareer, TellsWhenNothingIsLeftOfTheOldOne) {
    ASSERT_TRUE(qv_base::write_file(storage_.path(), {}));
    const auto loaded = load_career(resident_, storage_);
    // An empty file has nothing worth keeping, so the only note is a warning and none speaks of a
    // copy.
    EXPECT_THAT(loaded->notes, ElementsAre("the profile is empty, results may be lost"));
    EXPECT_EQ(loaded->career.profile().name, "Player");  // results name him
}

TEST_F(LoadCareer, NamesAPlayerWhoNeverPlayedOnline) {
    using namespace qv_career::bin;
    // The tree has a single empty node and so no player name; the import must fall back to the
    // default one.
    const Save save{.tree = {.items = {{Node{}}}, .head = 3 << 16}};
    const auto loaded = load_career(resident_, storage_, save.write());
    ASSERT_TRUE(loaded) << loaded.error();
    EXPECT_EQ(loaded->career.profile().name, "Player");
}

TEST_F(LoadCareer, SaysWhyThereIsNone) {
    const demo::Bytes archive = demo::archive::write({});
    EXPECT_EQ(load_career(*qv_assets::ark::MemArk::create(archive), storage_).error(),
              "ui/logic/season.xml is missing from resident.ark");
    const std::vector<std::uint8_t> save = {1, 2, 3};
    // A save that cannot be read makes the whole call fail. It does not quietly begin a new
    // career, and the error says which file was at fault.
    const auto imported = load_career(resident_, storage_, save);
    ASSERT_FALSE(imported);
    EXPECT_THAT(imported.error(), HasSubstr("original save: "));
}

}  // namespace
}  // namespace qv_menu
