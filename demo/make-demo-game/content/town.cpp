/*
 * Chooses the places of the grandstand, gas tank, crane, houses, trees and lamps around the lap.
 * Each list or thing is made at the first call and then kept, so the references stay valid. They
 * build on each other in one direction: the stand, tank and crane follow from the road, houses
 * keep clear of the stand and the tank, and trees keep clear of these, the houses and the crane's
 * load. Don't let an earlier one ask for a later one, because a static that needs itself while it
 * is being made has no defined behaviour.
 */
#include "make-demo-game/content/town.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "make-demo-game/content/ground.hpp"
#include "make-demo-game/content/noise.hpp"
#include "make-demo-game/content/obstacles.hpp"

namespace demo {

namespace {

constexpr float outside = 1, inside = -1;  // the sides of the road, as distances to its left

Point on_land(float x, float z) {
    return {x, land_height(x, z), z};
}

// A place beside the road, so many metres from its middle.
Point beside_road(float distance, float to_the_left) {
    // across_road adds the road's widening, so beside the island a place lies up to 7 m further
    // out than asked for.
    const Point place = across_road(road_at(distance), to_the_left);
    // The height is taken anew from the land, as across_road gives that of the road.
    return on_land(place[0], place[2]);
}

float flat_distance(const Point& a, const Point& b) {
    return std::hypot(a[0] - b[0], a[2] - b[2]);
}

std::array<Point, 4> corners_of(const Building& building) {
    // The corners come in pairs, the two ahead first, and not in order round the house. They also
    // have the height of its foot, not of the land below them.
    const Point ahead = building.half_length() * ahead_of(building.heading);
    const Point side = building.half_depth() * left_of(building.heading);
    const Point& foot = building.foot;
    return {foot + ahead + side, foot + ahead - side, foot - ahead + side, foot - ahead - side};
}

// Houses line both sides of the road, with towers behind them.
struct Row {
    float side;
    float front;    // m from the middle of the road
    float spacing;  // m along the road
    int least_floors, most_floors;
};
// Houses are at most 16 m deep, so the front rows end 46 m and 49 m from the road's middle, before
// the towers begin at 58 m and 66 m. Rows listed first are placed first and win where two would
// collide.
constexpr Row rows[] = {
    {outside, 30, 31, 1, 5}, {inside, 33, 37, 1, 4}, {outside, 58, 64, 6, 12}, {inside, 66, 75, 5, 10}};

// Where the gas tank stands and falls.
bool is_on_lot(const Point& place, float margin) {
    constexpr float half_length = 22;  // m
    // The circle's middle lies 10 m ahead in the direction of the fall, so it covers 12 m behind
    // the tank and 32 m before it.
    const Point middle = gas_tank().foot + 10.f * ahead_of(gas_tank().heading);
    return flat_distance(place, middle) < half_length + margin;
}

// Where the crane's load hangs before it swings, and where it comes down.
bool is_under_load(const Point& place, float margin) {
    constexpr float half_load = 4;  // m
    const Point behind = crane().foot - Crane::reach * ahead_of(crane().heading);
    // The crane stands 26 m to the left of the road, so a reach of 47 m to the right ends about 21
    // m beyond its middle.
    const Point across = crane().foot + Crane::reach * right_of(crane().heading);
    return std::min({flat_distance(place, crane().foot), flat_distance(place, behind), flat_distance(place, across)}) <
           half_load + margin;
}

bool is_free(const Building& building, const std::vector<Building>& others) {
    constexpr float verge = 28, yard_margin = 12, gap = 3;  // m
    for (const auto& [x, y, z] : corners_of(building)) {
        // The distance to the road is negative inside the lap, hence the absolute value.
        if (std::abs(distance_to_road(x, z)) < verge || distance_to_yard(x, z) < yard_margin) return false;
    }
    const Stand& stand = grandstand();
    if (flat_distance(building.foot, stand.foot) < stand.half_length + building.half_length()) return false;
    if (is_on_lot(building.foot, building.half_length())) return false;
    const auto reach = [](const Building& one) { return std::hypot(one.half_length(), one.half_depth()); };
    return std::ranges::none_of(others, [&](const Building& other) {
        // Less than the full half diagonals, or large neighbours could not stand in a row: two
        // houses of 24 by 16 m would need 31.8 m that way, more than the 31 m between them. With
        // 0.8 it is about 26 m.
        return flat_distance(building.foot, other.foot) < 0.8f * (reach(building) + reach(other)) + gap;
    });
}

}  // namespace

const Stand& grandstand() {
    static const Stand stand = [] {
        constexpr float depth = 14, front = 26;  // m
        // A negative distance to the right is to the left, the outer side of the lap.
        const Point line = near_start(0, -front);
        return Stand{on_land(line[0], line[2]), road()[start_line.link].heading, 45, depth, 9};
    }();
    return stand;
}

const GasTank& gas_tank() {
    constexpr float from_road = 28.5f;  // m
    // 28.5 m to the left of the road, and falling along it.
    static const GasTank tank = {beside_road(GasTank::along_lap, from_road), road_at(GasTank::along_lap).heading};
    return tank;
}

const Crane& crane() {
    constexpr float from_road = 26;  // m
    static const Crane crane = {beside_road(Crane::along_lap, from_road), road_at(Crane::along_lap).heading};
    return crane;
}

const std::vector<Building>& buildings() {
    static const std::vector<Building> town = [] {
        std::vector<Building> result;
        // Counts tried places, also those given up, so a house's looks don't depend on how many
        // before it found room.
        std::uint32_t number = 0;
        for (const auto& [side, front, spacing, least_floors, most_floors] : rows) {
            for (float distance = spacing / 2; distance < lap_length(); distance += spacing) {
                const auto choose = [&](std::uint32_t salt, int least, int most) {
                    // Whole numbers from least to most: for 4 to 6, a scatter of 0.5 gives 4 + 1 =
                    // 5. This relies on scatter staying below 1.
                    return least + static_cast<int>(scatter(number, salt) * static_cast<float>(most + 1 - least));
                };
                ++number;
                // The foot is filled in below, because it depends on the depth that is chosen
                // here.
                Building building = {.foot = {},
                                     .heading = road_at(distance).heading,
                                     .bays = choose(1, 4, 6),
                                     .side_bays = choose(2, 3, 4),
                                     .floors = choose(3, least_floors, most_floors),
                                     .facade = static_cast<Facade>(choose(4, 0, 3))};
                // Towers of five or six floors keep the facade drawn for them.
                if (building.floors > 6) building.facade = Facade::office;
                // Half the depth is added so that the front wall, not the middle, stands at the
                // row's distance.
                building.foot = beside_road(distance, side * (front + building.half_depth()));
                // Lowers the foot to the lowest land at a corner, so that on a slope no corner
                // hangs in the air.
                for (const auto& [x, y, z] : corners_of(building))
                    building.foot[1] = std::min(building.foot[1], land_height(x, z));
                if (is_free(building, result)) result.push_back(building);
            }
        }
        return result;
    }();
    return town;
}

const std::vector<Tree>& trees() {
    static const std::vector<Tree> all = [] {
        constexpr float from_road = 25, from_houses = 4, from_yard = 5;  // m
        std::vector<Tree> result;
        const auto plant = [&](const Point& foot) {
            // Counts planted trees, unlike the houses' number: a refused place leaves it to the
            // next try, and one tree more or less changes the looks of those after it.
            const auto number = static_cast<std::uint32_t>(result.size());
            // The metre is slack for trees planted at exactly from_road. The distance is measured
            // to straight lines between the road's nodes, which cut a bend by up to about 0.16 m.
            if (std::abs(distance_to_road(foot[0], foot[2])) < from_road - 1) return;
            if (distance_to_yard(foot[0], foot[2]) < from_yard) return;
            const Stand& stand = grandstand();
            if (flat_distance(foot, stand.foot) < stand.half_length + from_houses || is_on_lot(foot, 0)) return;
            if (is_under_load(foot, 2)) return;
            for (const Building& house : buildings()) {
                const Point off = foot - house.foot;
                const Point ahead = ahead_of(house.heading), left = left_of(house.heading);
                // Measures along the house's own axes, so the kept area is its rectangle, turned
                // with it and 4 m wider on each side.
                if (std::abs(off[0] * ahead[0] + off[2] * ahead[2]) < house.half_length() + from_houses &&
                    std::abs(off[0] * left[0] + off[2] * left[2]) < house.half_depth() + from_houses)
                    return;
            }
            const float height = 6 + 4 * scatter(number, 11);
            result.push_back({foot, height, height * (0.36f + 0.2f * scatter(number, 13)),
                              std::numbers::pi_v<float> * scatter(number, 12)});
        };
        constexpr float spacing = 24;  // m
        for (float distance = 0; distance < lap_length(); distance += spacing) {
            plant(beside_road(distance, inside * from_road));
            // Shifted by half a spacing, so the two sides alternate. Past the end of the lap
            // road_at starts again from its beginning.
            plant(beside_road(distance + spacing / 2, outside * from_road));
        }
        // Shrubs on the island in the road: trees whose trunks are below the ground.
        constexpr float between = 4, from_tip = 10, trunk = 0.9f, shrub = 1.5f;  // m
        // Added without plant, which would refuse places this close to the road.
        for (float distance = island.from + from_tip; distance <= island.to - from_tip; distance += between) {
            const auto number = static_cast<std::uint32_t>(result.size());
            const float height = trunk + shrub * (0.8f + 0.4f * scatter(number, 11));
            // The distance serves as an angle, just to turn each shrub differently. With its trunk
            // sunk, 1.2 to 1.8 m of it stand above the road.
            result.push_back({road_at(distance).position - Point{0, trunk, 0}, height, height / 2, distance});
        }
        // A park in the middle of the lap, and woods on the hills around.
        constexpr std::uint32_t tries = 420;
        // The number of tries, not of trees: plant drops those on the road, in houses or in other
        // kept areas.
        for (std::uint32_t i = 0; i < tries; ++i) {
            const float x = (scatter(i, 21) - 0.5f) * 0.9f * ground_size,
                        z = (scatter(i, 22) - 0.5f) * 0.9f * ground_size;
            plant(on_land(x, z));
        }
        return result;
    }();
    return all;
}

const std::vector<Lamp>& lamps() {
    static const std::vector<Lamp> all = [] {
        constexpr float spacing = 45, behind_barrier = 1;  // m
        std::vector<Lamp> result;
        // Stops half a spacing early, so the last lamp doesn't crowd the first where the lap
        // closes.
        for (float distance = 0; distance < lap_length() - spacing / 2; distance += spacing) {
            result.push_back(
                {beside_road(distance, outside * (barrier_distance + behind_barrier)), road_at(distance).heading});
        }
        return result;
    }();
    return all;
}

}  // namespace demo
