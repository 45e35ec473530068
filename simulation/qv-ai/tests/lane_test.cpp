/*
 * Checks the geometry of lanes on small made-up roads: finding the link under a point, converting
 * between metres and the lateral fraction, walking along a route and listing a lap. Several tests
 * feed NaN, infinity, zero widths or zero lengths, because a walk has to end and leave usable
 * numbers even then.
 */
#include "qv-ai/lane.hpp"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "roads.hpp"

using namespace qv_ai;
using testing::ElementsAre;
using testing::FloatNear;

namespace {

constexpr float exact = 1e-4f;

TEST(Lane, TellsWhereAPointIs) {
    const Lane strip = roads::strip();
    const V3 point = {3, 0, 12};
    ASSERT_EQ(strip.locate_point(point), 1u);
    const LanePos position = strip.position_on(1, point);
    // The road is 12 m wide with its middle at x = 0, so x = 3 gives 0.5 + 3 / 12 = 0.75. The
    // racing line lies at 0.25, which makes the offset 0.5 * 12 = 6 m.
    EXPECT_NEAR(position.lateral, 0.75f, exact);
    EXPECT_NEAR(position.along, 0.2f, exact);
    EXPECT_NEAR(length(strip.world(position) - point), 0, exact);
    EXPECT_NEAR(strip.offset_m(position), 6, exact);
    EXPECT_NEAR(strip.desired_offset(position), 6, exact);
    // The lateral of 5 is cut to 1, and (1 - 0.25) * 12 = 9.
    EXPECT_NEAR(strip.desired_offset({1, 5, 0.2f}), 9, exact) << "far off the road it ends at the edge";
    EXPECT_EQ(strip.locate_point({0, 6, 12}), std::nullopt) << "above the link's box";
    EXPECT_EQ(strip.locate_point({7, 0, 12}), std::nullopt);
}

TEST(Lane, MeasuresHowFarOutsideALinkAPointLies) {
    const Lane strip = roads::strip();
    const V3 beside = {8.4f, 0, 15}, beyond = {0, 0, 24};
    // Sideways, dist2 counts from the middle of the road, 8.4 squared, and metric from its edge,
    // 2.4 squared. Beyond the end of the link both give 4 squared.
    EXPECT_NEAR(strip.dist2(1, beside), 70.56f, 1e-2f);
    EXPECT_NEAR(strip.metric(1, beside), 5.76f, 1e-2f);
    EXPECT_NEAR(strip.dist2(1, beyond), 16, 1e-2f);
    EXPECT_NEAR(strip.metric(1, beyond), 16, 1e-2f);
    EXPECT_EQ(strip.dist2(1, {5, 0, 15}), 0);
    const auto nearest = strip.nearest(beside);
    EXPECT_TRUE(nearest.found);
    EXPECT_EQ(nearest.link, 1u);
    EXPECT_FALSE(Lane().nearest(beside).found);
}

TEST(Lane, SearchesByHeightAndByOpenSections) {
    Lane lane = roads::strip();
    // Lies 3 m above the strip; its first link is number 12, after the strip's 0 to 11.
    roads::add_section(lane, {roads::node({0, 3, 0}, 0, 12, 0.5f), roads::node({0, 3, 120}, 0, 12, 0.5f)});
    const V3 point = {0, 0.2f, 15};
    auto found = lane.search(point, 10, 1.5f, true);
    EXPECT_EQ(found.level, 0u) << "the first of several, since the road is flat";
    EXPECT_EQ(found.other, 12u) << "the bridge";
    // A weight of 0 closes the section, which the search heeds when its last argument is true.
    lane.sections[0].weight = 0;
    found = lane.search(point, 10, 1.5f, true);
    EXPECT_EQ(found.level, std::nullopt);
    EXPECT_EQ(lane.search(point, 10, 1.5f, false).level, 0u);
}

TEST(Lane, MovesAcrossTheRoad) {
    const Lane strip = roads::strip();
    LanePos position = {1, 0.75f, 0.2f};
    // Goes 0.3 of the way from 0.75 to the racing line at 0.25, hence 0.6.
    strip.set_offset(position, 0.3f, 0);
    EXPECT_NEAR(position.lateral, 0.6f, exact);
    strip.set_offset(position, 1, 0);
    EXPECT_EQ(position.lateral, 0.25f);
    position.lateral = 0.255f;
    strip.set_offset(position, 0.3f, 0);
    EXPECT_EQ(position.lateral, 0.25f) << "it snaps when it is near";

    Lane point = strip;
    // With no width, metres cannot be turned into a fraction, so the point goes to the middle.
    for (Node& node : point.nodes) node.width = 0;
    point.set_offset(position, 1, 0);
    EXPECT_EQ(position.lateral, 0.5f) << "a road may narrow to a point";
}

TEST(Lane, AdvancesLinkByLinkAndStopsWhereTheRouteEnds) {
    Lane lane = roads::strip();
    roads::add_section(lane, {roads::node({0, 0, 120}, 0, 12, 0.25f), roads::node({0, 0, 180}, 0, 12, 0.25f)});
    const Index route[] = {0, 1};

    struct Case {
        float distance;
        Route route;
        LanePos end;
    };
    // The walk starts 5 m into the first link of 10 m. So 12 m end at 17 m, link 1 at 0.7, and 145
    // m end at 150 m, halfway along the second section from 120 to 180 m. Without a route the walk
    // stays in its section. Negative, infinite and NaN distances leave the position alone.
    for (const Case& c : std::initializer_list<Case>{
             {0, route, {0, 0.5f, 0.5f}},
             {-3, route, {0, 0.5f, 0.5f}},
             {12, route, {1, 0.5f, 0.7f}},
             {12, {}, {1, 0.5f, 0.7f}},
             {145, route, {12, 0.5f, 0.5f}},
             {500, route, {12, 0.5f, 1}},
             {500, {}, {11, 0.5f, 1}},
             {std::numeric_limits<float>::infinity(), route, {0, 0.5f, 0.5f}},
             {std::nanf(""), route, {0, 0.5f, 0.5f}},
         }) {
        LanePos position = {0, 0.5f, 0.5f};
        lane.advance(position, c.distance, c.route);
        EXPECT_EQ(position.link, c.end.link) << c.distance;
        EXPECT_NEAR(position.along, c.end.along, exact) << c.distance;
        EXPECT_EQ(position.lateral, c.end.lateral);
    }
}

// A car whose numbers have gone astray must not stop the game.
TEST(Lane, EndsEveryWalkRoundALoop) {
    const Lane ring = roads::ring();
    const Index twice[] = {0, 0};
    LanePos position = {3, 0.5f, 0.5f};
    // No expectation follows, since returning at all is what counts here.
    for (const float distance : {std::nanf(""), 1e30f, 5000.0f}) ring.advance(position, distance, twice);
    LanePos nowhere = {3, std::nanf(""), 0.5f};
    ring.advance(nowhere, 10, twice);
    ring.set_offset(nowhere, 1, 0);
    // set_offset replaces a NaN lateral with the middle of the road.
    EXPECT_EQ(nowhere.lateral, 0.5f);
    ring.advance_in_section(position, 1e30f);

    Lane flat = ring;
    // Without lengths a walk gets no nearer to its goal and a fraction along a link would divide
    // by zero, so `along` is checked for NaN.
    for (Link& link : flat.links) link.left_length = link.right_length = 0;
    flat.sections[0].length = 0;
    position = {3, 0.5f, 0.5f};
    flat.advance(position, 10, twice);
    flat.advance_in_section(position, 10);
    EXPECT_FALSE(std::isnan(position.along));
}

TEST(Lane, ListsTheSectionsOfALap) {
    Lane lane;
    const std::vector<Node> nodes = {roads::node({0, 0, 0}, 0, 12, 0.5f), roads::node({0, 0, 10}, 0, 12, 0.5f)};
    for (int i = 0; i < 4; ++i) roads::add_section(lane, nodes);
    // The first successor is the one taken, so section 1 stays out of the route.
    lane.sections[0].next = {2, 1};
    lane.sections[2].next = {3};
    EXPECT_THAT(lane.lap_route(0), ElementsAre(0, 2, 3));
    // Closing the loop changes nothing: the list ends before the starting section comes round
    // again.
    lane.sections[3].next = {0};
    EXPECT_THAT(lane.lap_route(0), ElementsAre(0, 2, 3));
}

TEST(Lane, EndsTheProgramForAnUnknownLink) {
    // Has to live through the call, so that the fatal error arrives as an exception the test can
    // catch.
    const qv_base::FatalThrows throws;
    EXPECT_THROW(static_cast<void>(roads::strip().world({99, 0, 0})), qv_base::FatalError);
}

}  // namespace
