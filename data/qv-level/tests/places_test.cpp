/*
 * Builds small entity, sector and visibility files in memory with the demo writers and checks what
 * the parsers make of them. The main test of each format reads a good file back value by value,
 * then hands the same bytes and the parser to expect_survives_damage. The error tests change one
 * word or the length of a good file and compare the text from error_of, which is "no error" on
 * success and otherwise the message followed by a hexadecimal place.
 */
#include "writers/places.hpp"

#include <gmock/gmock.h>

#include "files.hpp"
#include "qv-base/testing/damage.hpp"
#include "qv-level/entities.hpp"
#include "qv-level/sectors.hpp"
#include "qv-level/visibility.hpp"

namespace qv_level {
namespace {

using entities::Entities;
using sectors::SectorInfo;
using testing::ElementsAre;
using testing::Optional;

// Half of pi, as angles are in radians. Turned by this much, an entity looks along +x.
constexpr float quarter_turn = 1.57079633f;

TEST(Entities, AreReadWhole) {
    const auto file = demo::entities({{"Entity_StartPosition1", {1, 2, 3}, quarter_turn, 4}});
    // The header takes 32 bytes. The entity takes 90: 22 for its name of 21 characters, 4 for the
    // payload size and 64 for the payload.
    EXPECT_EQ(file.size(), 32 + 90u);
    const auto read = Entities::parse(file);
    ASSERT_EQ(error_of(read), "no error");
    const entities::Entity& entity = read->entities.at(0);
    EXPECT_EQ(entity.name, "Entity_StartPosition1");
    EXPECT_EQ(entity.position, (qv_math::V3{1, 2, 3}));
    // Compared with a tolerance because a rounded angle does not give a forward vector of exactly
    // 1. The turn is about the y axis, so up() can be compared exactly.
    EXPECT_NEAR(entity.forward().x, 1, 1e-6f);
    EXPECT_EQ(entity.up(), (qv_math::V3{0, 1, 0}));
    EXPECT_EQ(entity.order, 4);
    qv_base::expect_survives_damage(file, Entities::parse);
}

TEST(Entities, StartGridFollowsTheOrderAndNotTheFile) {
    // The lower-case name and the bare Entity_Start must both stay out of the grid: the name is
    // matched by case and has to hold all of Entity_StartPosition.
    const auto read = Entities::parse(demo::entities({{"Entity_StartPosition3", {}, 0, 3},
                                                      {"entity_startposition1", {}, 0, 1},
                                                      {"Entity_Start", {}, 0, 1},
                                                      {"Entity_StartPosition1", {}, 0, 0.0f},
                                                      {"Entity_StartPosition2", {}, 0, 0.0f},
                                                      {"Entity_StartPosition", {}, 0, -0.0f}}));
    // The entity with order -0.0 is last in the file and still has to come first. A stable sort by
    // a plain < would leave it behind positions 1 and 2, since -0.0 and 0.0 compare equal.
    std::vector<std::string> grid;
    for (const entities::Entity* entity : read->start_grid()) grid.push_back(entity->name);
    EXPECT_THAT(grid, ElementsAre("Entity_StartPosition", "Entity_StartPosition1", "Entity_StartPosition2",
                                  "Entity_StartPosition3"));
}

TEST(Entities, RefuseAStartThatIsNowhere) {
    // NaN makes comparisons with < and > false, so a check that only asks whether a value is too
    // large would let it pass. The place is the start of the payload: 32 + 21 for the name + 4 for
    // the size = 57, or 0x39.
    for (const float nowhere : {std::nanf(""), 1e30f}) {
        EXPECT_EQ(error_of(Entities::parse(demo::entities({{"Entity_StartPosition", {0, nowhere, 0}}}))),
                  "start position out of the world @0x39");
    }
}

TEST(Entities, ErrorsNameTheirPlace) {
    const demo::Bytes empty = demo::entities({});
    const demo::Bytes one = demo::entities({{"a"}});
    // In the file with one entity the name fills bytes 32 and 33, and the payload size is at 34. A
    // count that is too large is refused at 0x20, before an entity is read, so a huge count cannot
    // lead to a huge allocation first.
    const std::pair<demo::Bytes, std::string_view> cases[] = {
        {empty, "no error"},
        {resized(empty, 1), "trailing bytes after the entities @0x20"},
        {resized(empty, -1), "read past end @0x10"},
        {with_word(empty, 0, 0), "not an ENTS file @0x0"},
        {with_word(empty, 8, 2), "unsupported ENTS version @0x4"},
        {with_word(empty, 28, 1 << 24), "ENTS header not zero @0x10"},
        {with_word(one, 12, 2), "count exceeds data @0x20"},
        {with_word(one, 12, 0xFFFFFFFF), "count exceeds data @0x20"},
        {with_word(one, 34, 60), "unexpected entity payload size @0x26"},
    };
    for (const auto& [file, error] : cases) EXPECT_EQ(error_of(Entities::parse(file)), error);
    EXPECT_EQ(qv_level::read::debug({"read past end", 16}), R"(Error { what: "read past end", at: 16 })");
}

TEST(SectorInfo, IsReadWhole) {
    const demo::Corners square = {{{-1, -2}, {3, -2}, {3, 4}, {-1, 4}}};
    // The second value of the pair of references is 0 and the other sector has 1, so the shared
    // table becomes 2, 0, 1. The second sector therefore starts at 2, with one reference.
    const auto file = demo::sector_info({{"q7", square, {2, 0}, 5}, {"q+8", square, {1}, 0}}, 3);
    const auto read = SectorInfo::parse(file);
    ASSERT_EQ(error_of(read), "no error");
    ASSERT_EQ(read->sectors.size(), 2u);
    const sectors::Sector& sector = read->sectors[0];
    EXPECT_THAT(sector.number(), Optional(7u));
    EXPECT_THAT(sector.points[5], ElementsAre(3, -2));
    EXPECT_THAT(sector.bounds_xz(), ElementsAre(-1, -2, 3, 4));
    EXPECT_THAT(sector.slots[0].flags, ElementsAre(true, true, false, false));
    EXPECT_EQ(sector.slots[0].model_count, 5u);
    EXPECT_EQ(sector.slots[15].model_count, 0u);
    EXPECT_EQ(read->sectors[1].first_reference, 2u);
    EXPECT_EQ(read->sectors[1].reference_count, 1u);
    EXPECT_THAT(read->texture_references, ElementsAre(2, 0, 1));
    EXPECT_EQ(read->stream_textures.size(), 3u);
    EXPECT_TRUE(read->consistent());
    qv_base::expect_survives_damage(file, SectorInfo::parse);
}

TEST(SectorInfo, IsInconsistentWhenReferencesLeadNowhere) {
    // Reference 1 would be the second texture, but the file has only one. Such a file still
    // parses; only consistent() tells.
    EXPECT_FALSE(SectorInfo::parse(demo::sector_info({{"q1", {}, {1}}}, 1))->consistent());
    // Here the reference itself is good and a word in the sector's own record is changed, 140
    // bytes after its start at 12. So consistent() has to look at the sectors as well as at the
    // table.
    const auto file = demo::sector_info({{"q1", {}, {0}}}, 1);
    EXPECT_EQ(file.size(), 560u);
    EXPECT_FALSE(SectorInfo::parse(with_word(file, 12 + 140, 1))->consistent());
}

TEST(SectorInfo, ErrorsNameTheirPlace) {
    const demo::Bytes empty = demo::sector_info({}, 0);
    const demo::Bytes one = demo::sector_info({{"q1", {}, {0}}}, 1);
    // The count 0x40000001 times four is 4 when worked out in 32 bits, which would seem to fit.
    // The check must not wrap around like that.
    const std::pair<demo::Bytes, std::string_view> cases[] = {
        {empty, "no error"},
        {resized(empty, 1), "trailing bytes after the sector info @0x14"},
        {resized(empty, -1), "read past end @0x10"},
        {with_word(empty, 8, 0xFFFFFFFF), "count exceeds data @0xc"},
        {with_word(one, 544, 0x40000001), "count exceeds data @0x224"},
    };
    for (const auto& [file, error] : cases) EXPECT_EQ(error_of(SectorInfo::parse(file)), error);
}

TEST(SectorVisibility, ListsWhatIsNotSeenInFull) {
    using visibility::Level;
    const auto file = demo::sector_visibility({{"q1", {{"q2", "low"}, {"q3", "off"}}}, {"q12", {{"q1", "mid"}}}});
    const auto rows = visibility::parse(file);
    ASSERT_EQ(error_of(rows), "no error");
    ASSERT_EQ(rows->size(), 2u);
    EXPECT_EQ(rows->at(0).sector, 1u);
    EXPECT_THAT(rows->at(0).cells,
                ElementsAre(visibility::Row::Cell{2, Level::Low}, visibility::Row::Cell{3, Level::Off}));
    EXPECT_EQ(rows->at(1).sector, 12u);
    qv_base::expect_survives_damage(file, visibility::parse);

    // Names are matched strictly: q-1 fails although a parser for signed numbers would take it,
    // and Low and Q2 fail for one capital letter. The place given is 0, not the position in the
    // text.
    const std::pair<std::string_view, std::string_view> broken[] = {
        {"<v><row1/></v>", "row name is not qNNN @0x0"},
        {"<v><q-1/></v>", "row name is not qNNN @0x0"},
        {"<v><q1 q2='Low'/></v>", "unknown visibility level @0x0"},
        {"<v><q1 Q2='low'/></v>", "column name is not qNNN @0x0"},
    };
    for (const auto& [text, error] : broken) EXPECT_EQ(error_of(visibility::parse(qv_base::bytes_of(text))), error);
}

}  // namespace
}  // namespace qv_level
