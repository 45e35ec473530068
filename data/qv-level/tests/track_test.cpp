/*
 * Checks the route network, the link origins, the lap info, the start line and the section
 * switches, nearly all of them written from one square road. The demo writers turn its four nodes
 * into bytes, and the parsers' results are compared with positions and distances worked out by
 * hand. The error tests change single words at known offsets, so they depend on the record sizes
 * as well as on the messages. One test holds the hashes of the reader and the writer against fixed
 * values, because the fields of the start line are found by the hash of their name.
 */
#include "qv-level/track.hpp"

#include <gmock/gmock.h>

#include "files.hpp"
#include "qv-base/hashes.hpp"
#include "qv-base/testing/damage.hpp"
#include "qv-level/track_logic.hpp"
#include "writers/name_crc.hpp"
#include "writers/route.hpp"

namespace qv_level::track {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::Field;
using testing::FloatNear;
using StartNodes = std::vector<std::optional<std::uint32_t>>;

// Headings are in radians about the y axis: 0 looks along +z and a quarter turn along +x.
constexpr float quarter_turn = 1.57079633f;

// A square of 100 m, driven to the right.
const std::vector<demo::RoadNode> square = {{{0, 0, 0}, 0, 10, 0.25f, 30},
                                            {{0, 0, 100}, quarter_turn, 20},
                                            {{100, 0, 100}, 2 * quarter_turn, 10},
                                            {{100, 0, 0}, 3 * quarter_turn, 10}};

// Compares by component with a tolerance, since the directions come from sines and cosines of
// rounded angles and are rarely exact.
auto near(V3 expected) {
    return AllOf(Field(&V3::x, FloatNear(expected.x, 1e-4f)), Field(&V3::y, FloatNear(expected.y, 1e-4f)),
                 Field(&V3::z, FloatNear(expected.z, 1e-4f)));
}

TEST(RouteNetwork, NodesKnowTheRoad) {
    const auto lip = parse_lip(demo::route::network(square));
    ASSERT_EQ(error_of(lip), "no error");
    ASSERT_EQ(lip->nodes.size(), 4u);
    const Node& first = lip->nodes[0];
    // The road is a ring in which link i runs from node i to the next one, so link 3 leads into
    // node 0 and link 0 leads out of it.
    EXPECT_THAT(first.links_in, ElementsAre(3));
    EXPECT_THAT(first.links_out, ElementsAre(0));
    EXPECT_EQ(first.extra.respot_speed(), 30);
    // The fraction counts across the road from one edge to the other: with a width of 10 the edges
    // are at x = -5 and 5, and 0.25 gives -5 + 2.5 = -2.5.
    EXPECT_THAT(first.racing_point(), near({-2.5f, 0, 0}));

    const Node& second = lip->nodes[1];
    EXPECT_THAT(second.forward(), near({1, 0, 0}));
    EXPECT_THAT(second.side(), near({0, 0, -1}));
    // The argument counts in half widths from the middle of the road. This node is 20 wide and its
    // side points along -z, so 1 gives 100 - 10 = 90 and 0 gives the node itself.
    EXPECT_THAT(second.edge(1), near({0, 0, 90}));
    EXPECT_THAT(second.edge(0), near({0, 0, 100}));
}

TEST(RouteNetwork, LinksAndSectionsChainUp) {
    const auto lip = parse_lip(demo::route::network(square));
    ASSERT_EQ(error_of(lip), "no error");
    ASSERT_EQ(lip->links.size(), 4u);
    const Link& link = lip->links[3];
    EXPECT_THAT(link.previous, ElementsAre(2));
    EXPECT_THAT(link.next, ElementsAre(0));
    EXPECT_EQ(link.start_node(), 3u);
    EXPECT_EQ(link.end_node(), 0u);
    EXPECT_EQ(link.section(), 0u);
    EXPECT_NEAR(link.length(), 100, 1e-4);
    // Three links of 100 m lie before this one. The tolerance is wider than for a single length
    // because the rounding of the parts adds up.
    EXPECT_NEAR(link.start_distance(), 300, 1e-3);
    // The road runs along -x here, but its end already looks along z: it is 10 m wide there in x, at the start in z.
    EXPECT_THAT(link.box_min(), near({-5, -5, -5}));
    EXPECT_THAT(link.box_max(), near({100, 20, 5}));
    EXPECT_THAT(link.start_normal(), near({-1, 0, 0}));
    EXPECT_EQ(lip->start_nodes(), (StartNodes{0, 1, 2, 3}));

    ASSERT_EQ(lip->sections.size(), 1u);
    const Section& section = lip->sections[0];
    // The only section is followed by itself, which closes the lap.
    EXPECT_THAT(section.next, ElementsAre(0));
    EXPECT_EQ(section.last_link, 3u);
    EXPECT_NEAR(section.length, 400, 1e-3);
    EXPECT_EQ(section.weight, 1);
}

TEST(RouteNetwork, TheLastNodeThatNamesALinkIsItsStart) {
    Lip lip;
    lip.links.resize(3);
    lip.nodes.resize(3);
    // The 2 is how many of the four places count. Link 1 is named by nodes 0 and 2, and the later
    // node wins. Link 9 does not exist among three links and has to be skipped, not written out of
    // bounds. No node names link 2, so it has no start.
    lip.nodes[0].links_out = IndexList(std::array{1u, 9u, 0u, 0u}, 2);
    lip.nodes[2].links_out = IndexList(std::array{1u, 0u, 0u, 0u}, 2);
    EXPECT_EQ(lip.start_nodes(), (StartNodes{2, 2, std::nullopt}));
}

TEST(RouteNetwork, ErrorsNameTheirPlace) {
    const demo::Bytes file = demo::route::network(square);
    // The header has 36 bytes, then come 4 nodes of 80, 4 links of 256 and one section of 52,
    // which puts the extras at 36 + 320 + 1024 + 52 = 1432, or 0x598.
    const std::size_t links = 36 + 4 * 80, extras = links + 4 * 256 + 52;
    // The word at 28 is the number of links. Six of them need 1536 bytes and 1636 follow the
    // header, so the first check passes, but the nodes take 320 of those. A node's link count is
    // only checked once the sections are read, so its error gives 0x598 and not the node's place.
    const std::pair<demo::Bytes, std::string_view> cases[] = {
        {resized(file, 1), "trailing bytes after the section extras @0x688"},
        {resized(file, -1), "read past end @0x678"},
        {with_word(file, 4, 252), "unexpected record sizes @0x0"},
        {with_word(file, 28, 0xFFFFFFFF), "count exceeds data @0x24"},
        {with_word(file, 28, 6), "read past end @0x688"},  // room for six links, but not beside the nodes
        {with_word(file, 36 + 68, 5), "node link count above 4 @0x598"},
        {with_word(file, links + 240, 5 << 8), "link list longer than 4 @0x0"},
        {resized(file, -20), "read past end @0x670"},
    };
    EXPECT_EQ(extras, 0x598u);
    for (const auto& [changed, error] : cases) EXPECT_EQ(error_of(parse_lip(changed)), error);
}

TEST(RouteNetwork, SurvivesDamage) {
    qv_base::expect_survives_damage(demo::route::network(square), parse_lip);
}

TEST(TrackLogic, SaysHowFarTheLinksAndTheLapReach) {
    const auto origins = parse_link_origins(demo::route::link_origins(square));
    ASSERT_EQ(error_of(origins), "no error");
    // The distances come back as the raw words of the file, so the expected values are the bit
    // patterns of floats.
    EXPECT_THAT(*origins, ElementsAre(0, 0x42C80000, 0x43480000, 0x43960000));  // 0, 100, 200 and 300 m

    const auto file = demo::route::logic_info(square);
    // The word at 8 is the size of the root chunk. The 84 bytes hold 12 of header and 72 of
    // content, so cutting off the last word needs a size of 68; otherwise the chunk itself would
    // be refused before the missing field is noticed.
    EXPECT_EQ(file.size(), 84u);
    const auto info = parse_logic_info(file);
    ASSERT_EQ(error_of(info), "no error");
    EXPECT_NEAR(info->lap_length(), 400, 1e-3);
    // The last field's name without its value.
    EXPECT_EQ(error_of(parse_logic_info(resized(with_word(file, 8, 68), -4))), "missing logic info field @0x0");

    qv_base::expect_survives_damage(demo::route::link_origins(square), parse_link_origins);
    qv_base::expect_survives_damage(file, parse_logic_info);
}

TEST(TrackLogic, ReadsTheStartLine) {
    // Link 1 runs from (0, 0, 100) to (100, 0, 100), so a quarter of the way along it is x = 25.
    const auto file = demo::route::start_line(square, {.link = 1, .fraction = 0.25f});
    EXPECT_EQ(file.size(), 260u);
    const auto lines = parse_checkpoints(file);
    ASSERT_EQ(error_of(lines), "no error");
    ASSERT_EQ(lines->size(), 1u);
    const Checkpoint& line = lines->front();
    // Stops the build if the struct is no longer 19 words of 4 bytes. The operand of sizeof is not
    // evaluated, and for a reference it gives the size of the type referred to.
    static_assert(sizeof line == 19 * 4);
    EXPECT_THAT(line.position, near({25, 0, 100}));
    EXPECT_THAT(line.normal, near({1, 0, 0}));
    EXPECT_THAT(line.axes[0], near({0, 1, 0}));
    EXPECT_THAT(line.axes[1], near({0, 0, -1}));
    EXPECT_THAT(line.size, near({1, 10, 35}));
    EXPECT_EQ(line.link, 1u);
    EXPECT_EQ(line.hit_fraction, 0.25f);
    EXPECT_EQ(line.next_link, 1u);
    qv_base::expect_survives_damage(file, parse_checkpoints);
}

// Reader and writer each have a hash of their own; these are the values that the game's files hold.
TEST(TrackLogic, NamesHaveTheHashesOfTheGame) {
    // Fixed values are needed because two hash functions with the same mistake would agree with
    // each other and the files made here would still be read.
    const std::pair<std::string_view, std::uint32_t> known[] = {
        {"Location", 0x58171462},
        {"Pos", 0x476B5FB3},
        {"Size", 0xA80D74AB},
        {"X", 0x484DC9B4},
        {"Y", 0x3F4AF922},
        {"Z", 0xA643A898},
        {"Row0", 0xBA93B44A},
        {"Row1", 0xCD9484DC},
        {"Row2", 0x549DD566},
        {"AILink", 0x6800547E},
        {"NextCP", 0x67F1C8B0},
        {"mLinkIndex", 0xF14424F3},
        {"mHitFraction", 0xBCEA36E6},
        {"mpCheckpoint", 0x6F229A9D},
        {"abc", 0xCADBBE3D},
    };
    for (const auto& [name, hash] : known) {
        EXPECT_EQ(qv_base::crc32_register(name), hash) << name;
        EXPECT_EQ(demo::name_crc(name), hash) << name;
    }
}

TEST(TrackLogic, NamesWhatTheStartLineLacks) {
    const demo::Bytes file = demo::route::start_line(square, {1, 0.25f});
    // X belongs to a vector and not to the checkpoint itself; its first occurrence is in Pos, so
    // Pos is what the error names. The three rows share one message.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"Location", "no Location"},
        {"Pos", "no Pos"},
        {"Row0", "no Row"},
        {"Row1", "no Row"},
        {"Row2", "no Row"},
        {"Size", "no Size"},
        {"AILink", "no AILink"},
        {"NextCP", "no NextCP"},
        {"mHitFraction", "no mHitFraction"},
        {"X", "no Pos"},
        {"mLinkIndex", "no mLinkIndex"},
        {"mpCheckpoint", "no mpCheckpoint"},
    };
    // The search goes in steps of 4 because the file is made of whole words. If a hash is not in
    // the file, at() throws at the end, so the loop cannot run on beyond it. Only the first
    // occurrence is changed.
    for (const auto& [name, error] : cases) {
        // The first word that is the name's hash becomes another one.
        std::size_t at = 0;
        while (qv_base::load_u32(&file.at(at)) != qv_base::crc32_register(name)) at += 4;
        EXPECT_EQ(error_of(parse_checkpoints(with_word(file, at, 1))), std::string(error) + " @0x0") << name;
    }
}

TEST(TrackLogic, ReadsWhichSectionsAreOpen) {
    // The id 0x102 needs both of its bytes to come out right. The name \xFF is not valid UTF-8.
    const auto file = demo::route::section_switches({{7, "main", false}, {0x102, "\xFF", true}});
    const auto routes = parse_nis(file);
    ASSERT_EQ(error_of(routes), "no error");
    ASSERT_EQ(routes->size(), 2u);
    EXPECT_EQ(routes->at(0).name, "main");
    EXPECT_EQ(routes->at(0).id, 7);
    EXPECT_FALSE(routes->at(0).flag);
    EXPECT_EQ(routes->at(1).id, 0x102);
    // The bad byte is replaced by U+FFFD before hashing, so the result is the hash of that
    // character and not of the byte in the file.
    EXPECT_EQ(routes->at(1).crc(), qv_base::crc32_register("\uFFFD"));
    EXPECT_TRUE(routes->at(1).flag);
    qv_base::expect_survives_damage(file, parse_nis);

    // A file is the letter i, a count in one byte, and for each route two bytes of id, a name
    // ended by a zero and a flag. Texts that contain a zero byte need their length spelled out, or
    // the string_view would end there. The spaces serve as id bytes and also keep the letter a
    // from being read as part of the escape \x01.
    const std::pair<std::string_view, std::string_view> broken[] = {
        {"", "read past end @0x0"},
        {"x", "not a route identifier file @0x0"},
        {"i", "read past end @0x1"},
        {{"i\0 ", 3}, "trailing bytes after the routes @0x2"},
        {"i\x01 ", "read past end @0x2"},
        {"i\x01  a", "unterminated string @0x4"},
        {{"i\x01  a\0", 6}, "read past end @0x6"},
    };
    for (const auto& [text, error] : broken) EXPECT_EQ(error_of(parse_nis(qv_base::bytes_of(text))), error);
}

}  // namespace
}  // namespace qv_level::track
