#include "make-demo-game/content/track.hpp"

#include <numbers>

namespace demo {

namespace {

constexpr float half_straight = 80;  // m
constexpr float bend_radius = 110;   // m
constexpr int straight_links = 2, bend_links = 6;

constexpr float half_turn = std::numbers::pi_v<float>;

// One straight and the bend behind it. The other half of the road is the same, turned around.
void add_half(std::vector<RoadNode>& nodes, float heading) {
    const Point ahead = ahead_of(heading);
    const Point right = right_of(heading);
    const auto at = [&](float along, float side) -> Point {
        return {ahead[0] * along + right[0] * side, 0, ahead[2] * along + right[2] * side};
    };
    for (int i = 0; i < straight_links; ++i) {
        const float along = half_straight * (2.0f * static_cast<float>(i) / straight_links - 1);
        nodes.push_back({.position = at(along, -bend_radius), .heading = heading, .width = road_width});
    }
    for (int i = 0; i < bend_links; ++i) {
        const float turned = half_turn * static_cast<float>(i) / bend_links;
        const Point inward = right_of(turned);  // to the middle of the bend, with the straight along z
        nodes.push_back({.position = at(half_straight - inward[2] * bend_radius, -inward[0] * bend_radius),
                         .heading = heading + turned,
                         .width = road_width});
    }
}

}  // namespace

const std::vector<RoadNode>& road() {
    static const std::vector<RoadNode> nodes = [] {
        std::vector<RoadNode> loop;
        add_half(loop, 0);
        add_half(loop, half_turn);
        return loop;
    }();
    return nodes;
}

Point near_start(float behind, float to_the_right) {
    const RoadNode& node = road()[start_line.link];
    const RoadNode& next = road()[start_line.link + 1];
    const Point ahead = ahead_of(node.heading);
    const Point right = right_of(node.heading);
    const Point line = node.position + start_line.fraction * (next.position - node.position);
    return line - behind * ahead + to_the_right * right;
}

}  // namespace demo
