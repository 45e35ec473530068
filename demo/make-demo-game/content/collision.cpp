#include <map>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/ground.hpp"
#include "make-demo-game/content/obstacles.hpp"
#include "make-demo-game/content/shapes.hpp"
#include "make-demo-game/content/town.hpp"
#include "writers/level_collision.hpp"
#include "writers/respot_boxes.hpp"

namespace demo {

namespace {

// How levels number what things are made of.
constexpr std::uint32_t tarmac = 1, old_tarmac = 2, earth = 10, masonry = 13;
constexpr std::uint32_t not_for_wheels = 12;

std::uint32_t material_of(Surface surface) {
    switch (surface) {
        case Surface::road:
        case Surface::kerb:
            return tarmac;
        case Surface::yard:
            return old_tarmac;
        case Surface::verge:
        case Surface::land:
            return earth;
    }
    return 0;
}

// The ground, one part for each material.
std::vector<CollisionSubpart> floor() {
    std::vector<CollisionSubpart> parts;
    for (const std::uint32_t material : {tarmac, earth, old_tarmac}) {
        CollisionSubpart part = {.material = material};
        std::map<std::uint32_t, std::uint32_t> numbers;  // of the part's own points, by those of the ground
        for (const auto& [corners, surface] : ground().pieces) {
            if (material_of(surface) != material) continue;
            for (const std::uint32_t corner : corners) {
                const auto next = static_cast<std::uint32_t>(part.vertices.size());
                const auto [number, is_new] = numbers.emplace(corner, next);
                if (is_new) part.vertices.push_back(ground().points[corner]);
                part.indices.push_back(number->second);
            }
        }
        parts.push_back(std::move(part));
    }
    return parts;
}

// A thin sheet on the yard. Bodies meet it, but wheels stand on the ground below.
CollisionSubpart sheet() {
    CollisionSubpart sheet = {.filter_info = not_for_wheels};
    sheet.grid({-8, 0.02f, 30}, {0, 0, 12}, {16, 0, 0});
    return sheet;
}

// A surface through rows of four points.
CollisionSubpart surface_through(const std::vector<std::array<Point, 4>>& rows, std::uint32_t material) {
    CollisionSubpart part = {.material = material};
    for (const auto& row : rows) part.vertices.insert(part.vertices.end(), row.begin(), row.end());
    constexpr std::uint32_t columns = 4;
    for (std::uint32_t here = 0; here + columns < part.vertices.size(); here += columns) {
        for (std::uint32_t i = here; i + 1 < here + columns; ++i) {
            const std::uint32_t ahead = i + columns;
            part.indices.insert(part.indices.end(), {i, ahead, ahead + 1, i, ahead + 1, i + 1});
        }
    }
    return part;
}

// The sides and the top of a block that stands on the ground, as in shapes.hpp.
void add_block(CollisionSubpart& part, const Stance& stance, const Point& half_extents) {
    const auto [side, half_height, on] = half_extents;
    const Point up = {0, 2 * half_height, 0};
    const Point left = stance.direction(2 * side, 0, 0), ahead = stance.direction(0, 0, 2 * on);
    const Point low = stance.at(-side, 0, -on), high = stance.at(side, 2 * half_height, on);
    part.grid(low, ahead, up).grid(low, up, left).grid(low + up, ahead, left);
    part.grid(high, -1.f * up, -1.f * ahead).grid(high, -1.f * left, -1.f * up);
}

// The barrier, and air above it that lets no car pass: who leans on it downhill would climb over. What comes down on it
// slides off its steep top. Cameras look across.
CollisionSubpart high_barrier() {
    constexpr float front = 2, back = 5;  // m
    std::vector<BarrierProfile> profiles = barrier();
    for (auto& [front_foot, front_top, back_top, back_foot] : profiles) {
        front_top[1] += front;
        back_top[1] += back;
    }
    CollisionSubpart part = surface_through(profiles, masonry);
    part.filter_info = not_for_wheels;
    return part;
}

// Houses, the trees inside the lap, and the towers of the start gate. Who drives off the road meets them; shrubs give
// way.
CollisionSubpart town() {
    CollisionSubpart part = {.material = masonry};
    for (const Building& house : buildings())
        add_block(part, {house.foot, house.heading}, {house.half_depth(), house.height() / 2, house.half_length()});
    for (const Tree& tree : trees()) {
        constexpr float trunk = 0.2f, trunk_height = 3;  // m
        if (tree.height > trunk_height && distance_to_road(tree.foot[0], tree.foot[2]) < 0)
            add_block(part, {tree.foot, tree.heading}, {trunk, trunk_height / 2, trunk});
    }
    for (const float side : {-start_gate_half_span, start_gate_half_span})
        add_block(part, {near_start(0, side), road()[start_line.link].heading}, {0.5f, 4, 0.5f});
    return part;
}

std::vector<CollisionSubpart> obstacles() {
    CollisionSubpart slope, sides = {.material = masonry};
    const auto [top, left, right, back] = ramp_faces();
    slope.grid(top.corner, top.side, top.other_side);
    for (const Face& face : {left, right, back}) sides.grid(face.corner, face.side, face.other_side);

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

// One body of every kind, in a row on the yard. What lies loose has no look, and cars drive through it.
std::vector<Prop> props() {
    using enum PropMotion;
    const auto at = [](float x, float y) -> Point { return {x, y, 60}; };
    return {
        {.name = "bollard", .shape = BoxProp{bollard.half_extents}, .position = bollard.center},
        {.name = "crate", .shape = BoxProp{{0.5f, 0.5f, 0.5f}}, .position = at(-6, 0.5f), .motion = loose, .mass = 20},
        {.name = "cone",
         .shape = ConvexProp{{{-0.3f, 0, -0.3f}, {0.3f, 0, -0.3f}, {0.3f, 0, 0.3f}, {-0.3f, 0, 0.3f}, {0, 0.8f, 0}}},
         .position = at(-2, 0),
         .motion = loose,
         .mass = 3},
        {.name = "barrel", .shape = CylinderProp{0.45f, 0.3f}, .position = at(2, 0.45f), .motion = loose, .mass = 15},
        {.name = "gate", .shape = BoxProp{gate.half_extents}, .position = gate.center, .motion = keyframed},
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
    std::vector<CollisionSubpart> fixed = floor();
    fixed.push_back(sheet());
    fixed.push_back(town());
    fixed.push_back(surface_through(island_profiles(), earth));
    // What lines the track is rough: who leans on the barrier round a bend loses against who brakes for it.
    std::vector<CollisionSubpart> beside_track = obstacles();
    beside_track.push_back(surface_through(barrier(), masonry));
    beside_track.push_back(high_barrier());
    constexpr float rough = 3;
    auto& archive = game.archives[level_archive(level)];
    archive.push_back({"physics/" + level + ".hkcoll", level_collision(fixed), Packing::lzss});
    archive.push_back({"physics/" + level + ".hkrbxs", respot_boxes(nets()), Packing::lzss});
    archive.push_back({"subtracks/a/tl.hkcoll", level_collision(beside_track, rough), Packing::lzss});
    archive.push_back({"subtracks/a/" + level + ".hkrbs", rigid_bodies(props()), Packing::lzss});
}

}  // namespace demo
