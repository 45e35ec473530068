/*
 * Checks where the models of a menu stand and how they move. A map layer gives places for the
 * selected entry and its neighbours, and instances() spreads any number of entries over them,
 * hiding those out of reach. Further tests turn a model by its spin settings, follow a move from
 * one place to another and put the car at its placeholder. Most results are read as x alone,
 * because the rows run along that axis.
 */
#include "qv-menu/instances.hpp"

#include <gmock/gmock.h>

#include <limits>
#include <numbers>

namespace qv_menu {
namespace {

using qv_frontend::map::DynamicMenu;
using qv_frontend::map::Layer;
using qv_frontend::map::Model;
using qv_math::M4;
using testing::ElementsAre;

// A row of cards 2 m apart, of which `reach` are shown on each side of the selected one.
DynamicMenu row_at(float y, std::uint64_t reach) {
    // Only one place on each side is given; those farther out must be worked out from the distance
    // of 2 to the selected one.
    return {.items = {{"selected", M4::translation({0, y, 0})},
                      {"right", M4::translation({2, y, 0})},
                      {"left", M4::translation({-2, y, 0})}},
            .model = Model{.name = "card", .file_name = "FE_Card"},
            .max_left = reach,
            .max_right = reach};
}

std::vector<float> places(const std::vector<Inst>& instances) {
    std::vector<float> x;
    // The last row of the matrix holds the translation.
    for (const Inst& instance : instances) x.push_back(instance.world.rows[3].x);
    return x;
}

TEST(MenuInstances, ARowStandsRoundTheSelectedEntry) {
    const Layer layer = {.menus = {row_at(0, 3)}};
    const auto cards = instances(layer, 4, 1);
    // Entry 1 is selected and stands at 0. Entry 3 is two steps to the right, at 2 * 2 = 4, though
    // the layer has no place for it.
    EXPECT_THAT(places(cards), ElementsAre(-2, 0, 2, 4));
    // The path uses the model's file name in lower case, not its name.
    EXPECT_EQ(cards[0].path, "ui/frontend/models/fe_card");
}

TEST(MenuInstances, EntriesFarFromTheSelectedOneWaitUnseenBesideTheRow) {
    const Layer layer = {.menus = {row_at(0, 1)}};
    const auto cards = instances(layer, 6, 2);
    std::vector<bool> hidden;
    for (const Inst& card : cards) hidden.push_back(card.hidden);
    EXPECT_THAT(hidden, ElementsAre(true, false, false, false, true, true));
    // With a reach of 1, hidden cards wait one step beyond the last visible one. Entry 5 would be
    // at 6 but stays at 4, together with entry 4.
    EXPECT_THAT(places(cards), ElementsAre(-4, -2, 0, 2, 4, 4));
}

TEST(MenuInstances, ARowWithoutAPlaceOnTheLeftPilesUpThere) {
    Layer layer = {.menus = {row_at(0, 3)}};
    // Takes away "left", the last of the three places.
    layer.menus[0].items.pop_back();
    EXPECT_THAT(places(instances(layer, 3, 2)), ElementsAre(0, 0, 0));
}

TEST(MenuInstances, EntriesWithoutAPlaceWaitBehindTheSelectedOne) {
    Layer layer = {.menus = {row_at(0, 3)}};
    // The largest float marks a place that is not used. It must not enter the arithmetic for the
    // steps.
    layer.menus[0].items[2].second.rows[3].x = std::numeric_limits<float>::max();
    const auto cards = instances(layer, 4, 2);
    EXPECT_THAT(places(cards), ElementsAre(0, 0, 0, 2));
    EXPECT_TRUE(cards[0].hidden && cards[1].hidden);
    EXPECT_FALSE(cards[2].hidden || cards[3].hidden);
}

TEST(MenuInstances, ARowMayLeaveOutTheSelectedEntry) {
    Layer layer = {.menus = {row_at(0, 3)}};
    layer.menus[0].items[0].second.rows[3].x = std::numeric_limits<float>::max();
    const auto cards = instances(layer, 4, 1);
    // The selected entry 1 has no place and waits hidden at its right neighbour's, x = 2. Entry 3
    // is hidden there as well, so only entries 0 and 2 are seen.
    EXPECT_THAT(places(cards), ElementsAre(-2, 2, 2, 2));
    EXPECT_FALSE(cards[0].hidden || cards[2].hidden);
    EXPECT_TRUE(cards[1].hidden && cards[3].hidden);
}

TEST(MenuInstances, ModelsSpinAndSwingInTheFrameTheyStandIn) {
    constexpr float pi = std::numbers::pi_v<float>;
    const auto turned_x = [](const Model& model, float time) {
        const Inst instance = {
            .model = model, .world = M4::translation({9, 0, 0}), .pivot = M4::translation({5, 0, 0})};
        return pose(instance, time).point({0, 0, 1}).x;
    };
    // A quarter turn about y brings z to x, in the frame at x = 5. Speeds are radians for each 1/30 s.
    EXPECT_NEAR(turned_x({.spin_axis = 2, .spin_speed = pi / 60}, 1), 6, 1e-4f);
    // At time 0 a swing stands at one end of its arc, a quarter turn the other way: 5 - 1 = 4.
    EXPECT_NEAR(turned_x({.spin_axis = 2, .spin_speed = 1, .arc_angle = 90, .oscillator = true}, 0), 4, 1e-4f);
    EXPECT_NEAR(turned_x({.spin_axis = 2, .spin_speed = 1, .oscillator = true}, 1), 5, 1e-4f);  // swings by nothing
    EXPECT_EQ(turned_x({.spin_speed = 1}, 1), 9);                                               // about no axis
}

TEST(MenuInstances, AMoveStartsAndEndsGently) {
    Move move = {M4::translation({0, 0, 0}), M4::translation({-2, 0, 0}), 0};
    const auto x_at = [&](float progress) {
        move.progress = progress;
        return move.world().rows[3].x;
    };
    EXPECT_EQ(x_at(0.5f), -1);
    // A quarter of the time covers less than a quarter of the way: 3 * 0.25² - 2 * 0.25³ =
    // 0.15625, times -2 gives -0.3125. Progress beyond 1 stays at the end.
    EXPECT_EQ(x_at(0.25f), -0.3125f);
    EXPECT_EQ(x_at(2), -2);
}

TEST(MenuInstances, TheCarStandsAtItsPlaceOnly) {
    const Layer layer = {.placeholders = {{"car", M4::translation({1, 2, 3})}}};
    const auto car = car_instance(layer, "coupe_01");
    ASSERT_TRUE(car);
    EXPECT_EQ(car->path, "vehicles/frontend/bodies/coupe_01/coupe_01");
    EXPECT_EQ(car->world, M4::translation({1, 2, 3}));
    EXPECT_FALSE(car_instance({}, "coupe_01"));
}

}  // namespace
}  // namespace qv_menu
