#include <algorithm>
#include <cmath>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/obstacles.hpp"
#include "make-demo-game/content/track.hpp"
#include "writers/level_collision.hpp"
#include "writers/respot_boxes.hpp"

namespace demo {

namespace {

constexpr std::uint32_t road_material = 1;
constexpr std::uint32_t verge_material = 13;
constexpr std::uint32_t not_for_wheels = 12;

float distance_to_road(float x, float z) {
    float nearest = ground_size;
    const std::vector<RoadNode>& nodes = road();
    for (std::size_t i = 0; i < nodes.size(); ++i) {
        const Point& from = nodes[i].position;
        const Point& to = nodes[(i + 1) % nodes.size()].position;
        const float along_x = to[0] - from[0], along_z = to[2] - from[2];
        const float share =
            ((x - from[0]) * along_x + (z - from[2]) * along_z) / (along_x * along_x + along_z * along_z);
        const float fraction = std::clamp(share, 0.f, 1.f);
        nearest = std::min(nearest, std::hypot(x - from[0] - fraction * along_x, z - from[2] - fraction * along_z));
    }
    return nearest;
}

// Flat ground in square cells, of which those that touch the road have its grip.
std::vector<CollisionSubpart> floor() {
    constexpr float cell = 20;  // m
    constexpr float edge = ground_size / 2;
    CollisionSubpart on_road = {.material = road_material};
    CollisionSubpart beside_road = {.material = verge_material};
    for (float x = -edge; x < edge; x += cell) {
        for (float z = -edge; z < edge; z += cell) {
            const bool touches = distance_to_road(x + cell / 2, z + cell / 2) < (road_width + cell) / 2;
            (touches ? on_road : beside_road).grid({x, 0, z}, {0, 0, cell}, {cell, 0, 0});
        }
    }
    return {on_road, beside_road};
}

// A thin sheet over the last places of the start grid. Bodies meet it, but wheels stand on the road below.
CollisionSubpart sheet() {
    constexpr float height = 0.02f, length = 12, width = 16;  // m
    const Point center = near_start(47, 0);
    CollisionSubpart sheet = {.filter_info = not_for_wheels};
    sheet.grid({center[0] - width / 2, height, center[2] - length / 2}, {0, 0, length}, {width, 0, 0});
    return sheet;
}

std::vector<CollisionSubpart> obstacles() {
    CollisionSubpart slope;
    slope.grid(ramp.corner, {0, ramp.height, ramp.length}, {ramp.width, 0, 0});

    CollisionSubpart sides = {.material = verge_material};
    const auto& [x, y, z] = wall.half_extents;
    const Point low = {wall.center[0] - x, wall.center[1] - y, wall.center[2] - z};
    const Point high = {wall.center[0] + x, wall.center[1] + y, wall.center[2] + z};
    sides.grid(low, {0, 0, 2 * z}, {0, 2 * y, 0});
    sides.grid(low, {0, 2 * y, 0}, {2 * x, 0, 0});
    sides.grid(high, {0, -2 * y, 0}, {0, 0, -2 * z});
    sides.grid(high, {-2 * x, 0, 0}, {0, -2 * y, 0});
    sides.grid(high, {0, 0, -2 * z}, {-2 * x, 0, 0});
    return {slope, sides};
}

// One body of every kind, in a row on the inner ground.
std::vector<Prop> props() {
    using enum PropMotion;
    const auto at = [](float x, float y) -> Point { return {x, y, 60}; };
    return {
        {.name = "bollard", .shape = BoxProp{{0.3f, 0.6f, 0.3f}}, .position = at(-10, 0.6f)},
        {.name = "crate", .shape = BoxProp{{0.5f, 0.5f, 0.5f}}, .position = at(-6, 0.5f), .motion = loose, .mass = 20},
        {.name = "cone",
         .shape = ConvexProp{{{-0.3f, 0, -0.3f}, {0.3f, 0, -0.3f}, {0.3f, 0, 0.3f}, {-0.3f, 0, 0.3f}, {0, 0.8f, 0}}},
         .position = at(-2, 0),
         .motion = loose,
         .mass = 3},
        {.name = "barrel", .shape = CylinderProp{0.45f, 0.3f}, .position = at(2, 0.45f), .motion = loose, .mass = 15},
        {.name = "gate", .shape = BoxProp{{1.5f, 0.5f, 0.1f}}, .position = at(7, 0.5f), .motion = keyframed},
        {.name = "flag", .shape = UnknownProp{"demoClothShape"}, .position = at(12, 1)},
    };
}

// Outside the ground nothing holds a car, so a box lies below each of its edges.
std::vector<RespotBox> nets() {
    constexpr float edge = ground_size / 2, reach = 50, depth = -20;  // m
    std::vector<RespotBox> boxes;
    for (const float side : {-1.f, 1.f}) {
        const std::string end = side < 0 ? "low" : "high";
        boxes.push_back({"net_x_" + end, {side * (edge + reach), depth, 0}, {reach, 5, edge + 2 * reach}});
        boxes.push_back({"net_z_" + end, {0, depth, side * (edge + reach)}, {edge, 5, reach}, true});
    }
    return boxes;
}

}  // namespace

void add_collision(Game& game) {
    const std::string level = first_level;
    std::vector<CollisionSubpart> ground = floor();
    ground.push_back(sheet());
    auto& archive = game.archives[level_archive(level)];
    archive.push_back({"physics/" + level + ".hkcoll", level_collision(ground), Packing::lzss});
    archive.push_back({"physics/" + level + ".hkrbxs", respot_boxes(nets()), Packing::lzss});
    archive.push_back({"subtracks/a/tl.hkcoll", level_collision(obstacles()), Packing::lzss});
    archive.push_back({"subtracks/a/" + level + ".hkrbs", rigid_bodies(props()), Packing::lzss});
}

}  // namespace demo
