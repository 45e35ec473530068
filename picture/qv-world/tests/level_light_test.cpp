/*
 * Checks what light rigs, car colours and level sectors make of their files. The files are written
 * in memory first, so every number expected here can be traced to a value in the same test. The
 * simpler rig tests turn parameter groups straight into a rig through rig_of; the others put whole
 * files into a RaceFiles and look them up by level, subtrack or car. No state passes from one test
 * to the next.
 */
#include <gmock/gmock.h>

#include "qv-world/rig.hpp"
#include "qv-world/sectors.hpp"
#include "race_files.hpp"
#include "writers/places.hpp"

using namespace qv_world;
using testing::ElementsAre;
using testing::FloatNear;

namespace {

// Takes anything with three indexed components. The tolerance of 0.0001 lets expectations be
// written with four digits.
MATCHER_P3(IsAbout, x, y, z, "") {
    return std::abs(arg[0] - x) < 0.0001 && std::abs(arg[1] - y) < 0.0001 && std::abs(arg[2] - z) < 0.0001;
}

Rig rig_of(const std::vector<demo::ParameterGroup>& groups) {
    return Rig::from_params("noon", table_of(demo::params::write("/Lighting", groups)));
}

}  // namespace

TEST(Rig, TellsWhereTheSunShines) {
    // A rotation of 0.25 turns the direction from +z to +x, and an elevation of 1 points it
    // straight down. Half that elevation is 45 degrees, hence (cos 45, -sin 45, 0).
    EXPECT_THAT(rig_of({{"sun", {{"rotation", 0.25}, {"elevation", 0.5}}}}).light.travel, IsAbout(0.7071, -0.7071, 0));
    EXPECT_THAT(rig_of({{"sun", {{"rotation", 0.25}, {"elevation", 1}}}}).light.travel, IsAbout(0, -1, 0));
    const Rig with_offset = rig_of({{"sun", {{"rotation", 0.0}, {"elevation", 0.0}, {"rotation spec offset", 0.25}}}});
    EXPECT_THAT(with_offset.light.travel, IsAbout(0, 0, 1));
    EXPECT_THAT(with_offset.light.travel_spec, IsAbout(1, 0, 0));
}

TEST(Rig, TakesTheLightFromAnyKeysInTheirOrder) {
    std::vector<demo::ParameterEntry> entries;
    // Entry 4 is the middle one of the second three (4 = 3 + 1), so it lands in the green of the
    // second colour. The names say nothing about colours; the place decides.
    for (int i = 0; i < 18; ++i) entries.push_back({"some key " + std::to_string(i), i == 4 ? 0.5 : 0.0});
    const Rig rig = rig_of({{"sun/diffuse", entries}});
    EXPECT_THAT(rig.light.diffuse[1], IsAbout(0, 0.2176, 0)) << "0.5 as it looks on a screen";
    // Here the three stand in the order blue, green, red, and still 1 has to come out as red and
    // 0.5 ^ 2.2 = 0.2176 as blue.
    const Rig sorted = rig_of({{"sun/diffuse", {{"0_b", 0.5}, {"0_g", 0.0}, {"0_r", 1.0}}}});
    EXPECT_THAT(sorted.light.diffuse[0], IsAbout(1, 0, 0.2176));
}

TEST(Rig, DoesWithoutWhatItsFileLacks) {
    // An offset of zero and one below zero both have to end at a packing of 1.
    for (const double offset : {0.0, -0.5}) {
        const Rig rig = rig_of({{"Unlit", {{"Sigmoid offset", offset}}}});
        EXPECT_EQ(rig.light.packing, 1);
        EXPECT_EQ(rig.light.scatter[0], (qv_math::V4{1, 1, 1, 1}));
        EXPECT_EQ(rig.sky, "");
    }
    // A value of the wrong type costs only itself: the height beside it is still read.
    const Rig rig = rig_of({{"Sky", {{"Height", 3}, {"Rotation", std::string("north")}}}});
    EXPECT_EQ(rig.sky_height, 3);
    EXPECT_EQ(rig.sky_rotation, 0);
}

TEST(Rig, PassesOverWhatTheGamePassesOver) {
    // The height in exponent form is passed over and stays 0, but reading goes on with the next
    // line.
    const auto table = tuning::read(demo::to_bytes("/Lighting/Sky:\n\t'Height' = 1e5;\n\t'Rotation' = 2;\n"));
    const Rig rig = Rig::from_params("noon", *table);
    EXPECT_EQ(rig.sky_height, 0);
    EXPECT_EQ(rig.sky_rotation, 2);
}

TEST(Rig, HasItsMirroredSunBesideTheOtherGroupsOrWithinOne) {
    for (const char* group : {"ReflectionMap/Sun", "ReflectionMap/Emissive/Sun", "ReflectionMap/Files/Sun"}) {
        EXPECT_EQ(rig_of({{group, {{"Scale", 160}}}}).reflection.sun_scale, 160) << group;
    }
}

TEST(Rig, IsChosenByTheSubtrackAndTheWantedName) {
    // An index counts the lines of one level, whatever their subtrack: city has noon 0, dusk 1 and
    // default 2. Without a wish subtrack b takes its default, 2; a wish that city lacks, dawn,
    // falls back to the first line of b, 1. Subtrack c has no line, so the first of the level
    // serves.
    const auto lines = demo::to_bytes("docks : a : dawn\ncity : a : noon\ncity : b : dusk\ncity : b : default\n");
    const auto params = demo::params::write("/Lighting", {{"Sky", {{"Height", 3}}}});
    const RaceFiles files({{"environments/subtracklightrigs.txt", lines}, {"lightrigs/dusk/dusk.params", params}});
    const struct {
        const char* level;
        char32_t subtrack;
        std::optional<std::string> wanted;
        std::optional<std::size_t> index;
    } cases[] = {{"city", U'a', {}, 0}, {"city", U'B', {}, 2},  {"CITY", U'b', "dusk", 1}, {"city", U'b', "dawn", 1},
                 {"city", U'c', {}, 0}, {"docks", U'a', {}, 0}, {"nowhere", U'a', {}, {}}};
    for (const auto& c : cases) {
        EXPECT_EQ(Rig::index_requested(files.archives, c.level, c.subtrack, c.wanted), c.index) << c.level;
    }
    EXPECT_EQ(Rig::load_requested(files.archives, "city", U'b', "dusk")->sky_height, 3);
    // Subtrack a chooses noon, and only dusk has a file.
    EXPECT_FALSE(Rig::load_requested(files.archives, "city", U'a')) << "its file is missing";
}

TEST(Rig, FindsTheColoursOfACarWhateverItsCase) {
    const auto params = demo::params::write(
        "/Vehicles",
        {{"ColorPalettes/Coupe/1", {{"Paint Color_r", 0.5}, {"Paint Colorg", 1}, {"Flake Color_b", 0.25}}}});
    const RaceFiles files({{"vehicles/vehiclecolors.params", params}});
    const auto colours = rig::palette(files.archives, "COUPE", 1);
    ASSERT_TRUE(colours);
    EXPECT_THAT(colours->paint, ElementsAre(0.5f, 1, 0));
    EXPECT_THAT(colours->flake, ElementsAre(0, 0, 0.25f));
    EXPECT_FALSE(rig::palette(files.archives, "coupe", 0));
    EXPECT_EQ(rig::palette(files.archives, "coupe")->paint, colours->paint) << "its first";
}

TEST(Sectors, HaveUsualDistancesUnlessTheirFileSaysMore) {
    const auto text = demo::params::write("/EnvironmentQV", {{"LODs", {{"c; Low LOD Draw Dist", 1200}}}});
    const DetailDistances expected = {.near = 150, .middle = 300, .far = 1200, .near_fade = 30, .far_fade = 60};
    EXPECT_EQ(sectors::lod_distances(text), expected);
    EXPECT_EQ(sectors::lod_distances({}), DetailDistances());
}

TEST(Sectors, HaveTheModelsThatAreThereWhateverTheFlags) {
    auto info = demo::sector_info({{"q9", {}, {}}}, 0);
    constexpr std::size_t first_flags = 12 + 148;
    std::fill_n(info.begin() + first_flags, 8, 0);
    // The first model is an empty entry and must count as absent, so the one that remains has
    // level 1, not 0.
    const RaceFiles files(
        {},
        {{"sectors/city.sectorinfo", info}, {"q9_rig0l.model", {}}, {"q9_rig0md.model", demo::to_bytes("a model")}});
    const auto layout = LevelSectors::load(files.archives, "city", U'a', 0);
    ASSERT_TRUE(layout);
    ASSERT_EQ(layout->models.size(), 1);
    EXPECT_EQ(layout->models[0].level, 1);
}

TEST(Sectors, ListTheirModelsAndWhatTheySee) {
    const demo::Corners corners = {{{0, 0}, {0, 9}, {9, 9}, {9, 0}}};
    // The 0 leaves q7, sector 1, without models; the other two have one at level 0 and one at
    // level 1.
    const auto info = demo::sector_info({{"q9", corners, {}}, {"q7", corners, {}, 0}, {"q2", corners, {}}}, 0);
    const auto seen = demo::sector_visibility({{"q7", {{"q9", "low"}, {"q99", "off"}}}, {"q50", {{"q2", "off"}}}});
    const RaceFiles files({}, {{"sectors/city.sectorinfo", info}, {"subtracks/a/sectorvisibility.xml", seen}});

    const auto layout = LevelSectors::load(files.archives, "city", U'A', 0);
    ASSERT_TRUE(layout);
    std::vector<std::pair<std::uint32_t, int>> models;
    for (const SectorModel& model : layout->models) models.emplace_back(model.sector, model.level);
    EXPECT_THAT(models, ElementsAre(std::pair(0u, 0), std::pair(0u, 1), std::pair(2u, 0), std::pair(2u, 1)));
    EXPECT_EQ(layout->models[3].path_hash, demo::archive::path_hash("q2_rig0md.model"));
    // The row is the sector that looks, the column the one that is seen: q7 sees q9 as low, which
    // is 1. What is not mentioned stays at 3, and the unknown q99 and q50 change nothing.
    EXPECT_THAT(layout->visibility, ElementsAre(ElementsAre(3, 3, 3), ElementsAre(1, 3, 3), ElementsAre(3, 3, 3)));
    EXPECT_TRUE(LevelSectors::load(files.archives, "city", U'a', 16)->models.empty());
    EXPECT_FALSE(LevelSectors::load(files.archives, "docks", U'a', 0));

    const std::optional<qv_math::Aabb> bounds[] = {qv_math::Aabb{{1, 2, 3}, {4, 5, 6}}};
    const auto map = layout->map(bounds);
    EXPECT_EQ(map.sectors[0].max, (qv_math::V3{4, 5, 6}));
    EXPECT_GT(map.distance(1, 0, 0), 1e6f) << "a sector without models is never near";
}
