/*
 * Builds small roads out of nodes, links and sections for the tests to drive on. node() makes one
 * cross-section, add_section() joins a list of them by links and appends the result to a lane, and
 * strip() and ring() use both to make a straight and a closed track. The geometry that links
 * store, such as boxes, normals and lengths, is worked out once when a section is added, so a test
 * that moves nodes afterwards has to move the boxes itself. Sections aren't joined to each other
 * here; a caller that wants branches sets their next lists.
 */
#pragma once

#include <numbers>
#include <vector>

#include "qv-ai/lane.hpp"

// Small roads to drive on.
namespace roads {

using qv_ai::Index;
using qv_ai::Lane;
using qv_ai::Node;
using qv_math::V3;

// A cross-section of a flat road. Heading 0 looks along z, a quarter turn along x.
inline Node node(V3 position, float heading, float width, float racing_fraction) {
    // The orientation is a quaternion about the y axis, which is why it takes half the heading.
    return {.racing_fraction = racing_fraction,
            .orientation = {0, qv_math::sine(heading / 2), 0, qv_math::cosine(heading / 2)},
            .position = position,
            .width = width};
}

// Adds a section with one link between each two nodes. A closed one leads back to its first node and follows itself.
inline Index add_section(Lane& lane, const std::vector<Node>& nodes, bool closed = false) {
    // The sizes are read before anything is added, as the new nodes and links are numbered from
    // there. An open road needs two nodes or more: 13 nodes give 12 links, while a closed road of
    // 110 nodes has 110.
    const auto first_node = static_cast<Index>(lane.nodes.size()), first = static_cast<Index>(lane.links.size());
    const auto count = static_cast<Index>(closed ? nodes.size() : nodes.size() - 1);
    const auto section = static_cast<Index>(lane.sections.size());
    lane.nodes.insert(lane.nodes.end(), nodes.begin(), nodes.end());

    float distance = 0;
    for (Index i = 0; i < count; ++i) {
        const Node &start = nodes[i], &end = nodes[(i + 1) % nodes.size()];
        const V3 left = end.edge(-0.5f) - start.edge(-0.5f), right = end.edge(0.5f) - start.edge(0.5f);
        const V3 up = {0, 1, 0};
        qv_ai::Link link;
        // Adding count before the remainder keeps the first link from reaching below 0 and leads
        // it to the last one.
        if (i > 0 || closed) link.prev = {first + (i + count - 1) % count};
        if (i + 1 < count || closed) link.next = {first + (i + 1) % count};
        link.start = first_node + i;
        link.end = first_node + static_cast<Index>((i + 1) % nodes.size());
        link.section = section;
        // Starting from a point of the link itself keeps the world's origin out of the box. The
        // corners then add the full width, and 5 m up and down.
        link.box = {start.position, start.position};
        for (const V3& corner : {start.edge(-0.5f), start.edge(0.5f), end.edge(-0.5f), end.edge(0.5f)})
            link.box = link.box.united({corner - up * 5, corner + up * 5});
        // The four normals point into the link: for a road along z the start normal is +z, the end
        // normal -z, the left one +x and the right one -x.
        link.start_normal = start.orientation.rotate({0, 0, 1});
        link.end_normal = -end.orientation.rotate({0, 0, 1});
        link.left_normal = direction_or(cross(up, left), {});
        link.right_normal = -direction_or(cross(up, right), {});
        link.left_length = length(left);
        link.right_length = length(right);
        link.length = length(end.position - start.position);
        // Counted from the start of the section along the middle of the road, in straight pieces
        // from node to node.
        link.start_distance = distance;
        distance += link.length;
        lane.links.push_back(link);
    }
    qv_ai::Section chain = {.first = first, .last = first + count - 1, .length = distance};
    if (closed) chain.prev = chain.next = {section};
    lane.sections.push_back(chain);
    return section;
}

// 120 m along z, 12 m wide, with the racing line 3 m left of the middle.
inline Lane strip() {
    std::vector<Node> nodes;
    // Node i lies at z = 10 * i, so link 3 spans 30 to 40 m. A quarter of 12 m is 3 m from the
    // left edge.
    for (int i = 0; i <= 12; ++i) nodes.push_back(node({0, 0, 10.0f * static_cast<float>(i)}, 0, 12, 0.25f));
    Lane lane;
    add_section(lane, nodes);
    return lane;
}

// Two straights of 300 m, joined by half circles of 80 m radius; 16 m wide.
inline Lane ring() {
    constexpr float straight = 300, radius = 80, width = 16, pi = std::numbers::pi_v<float>;
    constexpr int on_straight = 30, on_bend = 25;
    std::vector<Node> nodes;
    for (int side = 0; side < 2; ++side) {
        const float sign = side == 0 ? 1.0f : -1.0f, heading = side == 0 ? 0 : pi;
        // The loop stops one step short of the straight's end, because the bend's first node lies
        // there. The bend likewise leaves its end to the next straight, and the last one to node
        // 0, so no node comes twice.
        for (int i = 0; i < on_straight; ++i) {
            const float z = straight * (static_cast<float>(i) / on_straight - 0.5f);
            nodes.push_back(node({-sign * radius, 0, sign * z}, heading, width, 0.5f));
        }
        for (int i = 0; i < on_bend; ++i) {
            const float turn = pi * static_cast<float>(i) / on_bend;
            // The second side is the first one turned by half a circle: both coordinates change
            // sign and the heading grows by pi.
            const V3 place = {-sign * radius * qv_math::cosine(turn), 0,
                              sign * (straight / 2 + radius * qv_math::sine(turn))};
            nodes.push_back(node(place, heading + turn, width, 0.5f));
        }
    }
    Lane lane;
    add_section(lane, nodes, true);
    return lane;
}

}  // namespace roads
