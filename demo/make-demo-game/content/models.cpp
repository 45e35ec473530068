#include "writers/models.hpp"

#include <cmath>
#include <numbers>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/obstacles.hpp"
#include "make-demo-game/content/track.hpp"

namespace demo {

namespace {

// A strip of the road's texture along the whole lap, a little above the ground.
ModelPart road_surface() {
    constexpr float height = 0.01f;
    constexpr float texture_length = 20;  // m
    const std::vector<RoadNode>& nodes = road();
    const std::vector<float> along = route::distances(nodes);
    ModelPart part = {.material = "road"};
    for (std::size_t i = 0; i <= nodes.size(); ++i) {
        const RoadNode& node = nodes[i % nodes.size()];
        const Point right = right_of(node.heading);
        for (const float side : {-0.5f, 0.5f}) {
            const float across = side * node.width;
            part.vertices.push_back(
                {{node.position[0] + across * right[0], height, node.position[2] + across * right[2]},
                 {0, 1, 0},
                 {side + 0.5f, along[i] / texture_length}});
        }
        if (i == nodes.size()) break;
        for (const std::size_t corner : {0, 2, 3, 0, 3, 1})
            part.indices.push_back(static_cast<std::uint16_t>(2 * i + corner));
    }
    return part;
}

std::vector<ModelPart> town() {
    constexpr float edge = ground_size / 2;
    ModelPart ground = {.material = "grass"};
    ground.patch({-edge, 0, -edge}, {0, 0, ground_size}, {ground_size, 0, 0}, {60, 60});
    ModelPart obstacles = {.material = "bricks"};
    obstacles.patch(ramp.corner, {0, ramp.height, ramp.length}, {ramp.width, 0, 0}, {10, 3});
    obstacles.box(wall.center, wall.half_extents);
    return {ground, road_surface(), obstacles};
}

// Stands on the ground with its nose along z.
std::vector<ModelPart> car_body() {
    ModelPart paint = {.material = "paint"};
    paint.box({0, 0.6f, 0}, {0.85f, 0.25f, 2.1f});
    paint.box({0, 1.05f, -0.3f}, {0.7f, 0.2f, 0.9f});
    return {paint};
}

// Round the middle, with its axle along x.
std::vector<ModelPart> wheel() {
    constexpr float radius = 0.35f, half_width = 0.1f;
    constexpr int corners = 16;
    ModelPart part = {.material = "wheel", .pass = "alphatest"};
    const auto rim = [&](int corner) -> Point {
        const float turned = 2 * std::numbers::pi_v<float> * static_cast<float>(corner) / corners;
        return {0, radius * std::cos(turned), radius * std::sin(turned)};
    };
    for (int i = 0; i < corners; ++i) {
        const Point here = rim(i), next = rim(i + 1);
        part.patch({-half_width, here[1], here[2]}, {0, next[1] - here[1], next[2] - here[2]}, {2 * half_width, 0, 0},
                   {0, 0});
    }
    part.patch({half_width, -radius, -radius}, {0, 2 * radius, 0}, {0, 0, 2 * radius});
    part.patch({-half_width, -radius, -radius}, {0, 0, 2 * radius}, {0, 2 * radius, 0});
    return {part};
}

}  // namespace

void add_models(Game& game) {
    auto& sectors = game.archives[static_sector_archive(first_level)];
    const auto near = models::write_streamed(town());
    sectors.push_back({"q1_rig0l.model", near.model});
    sectors.push_back({"q1_rig0md.model", models::write(town())});
    game.archives[stream_sector_archive(first_level)].push_back({"q1_rig0l.model.stream", near.companion});

    const std::string car = first_car;
    const std::string folder = "vehicles/bodies/" + car + "/" + car;
    auto& resident = game.archives[resident_archive];
    resident.push_back({folder + "_high.model", models::write(car_body())});
    resident.push_back({folder + ".deform", models::deform_points({{0, 0.6f, 2.1f, 1}, {0, 0.6f, -2.1f, 1}})});
    for (const char* axle : {"_fw_", "_bw_"}) {
        for (const char* detail : {"high", "low"})
            resident.push_back({folder + axle + detail + ".model", models::write(wheel())});
    }
}

}  // namespace demo
