/*
 * Copies a track's route network into the lane that the AI drivers use, and refuses it if its
 * parts do not fit together. lane_from_lip converts nodes, links and sections one for one and then
 * runs two checks, whose order matters. A lane that passed can go to open_racing_line, which turns
 * the links of open sections into segments, and racing_line_gaps probes the physics world along
 * those segments for places without ground.
 */
#include "qv-sandbox/lane.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <optional>

#include "qv-base/numbers.hpp"

namespace qv_sandbox {

using qv_ai::Index;
using qv_ai::Lane;
using qv_math::V3;

namespace {

qv_ai::IndexList indices(const qv_level::track::IndexList& from) {
    qv_ai::IndexList list;
    for (const Index index : from) list.push_back(index);
    return list;
}

// `mark` takes the 32 bits of the first extra value just as they are, since a conversion by value
// could change them.
qv_ai::Node node_from(const qv_level::track::Node& node) {
    return {.racing_fraction = node.extra.racing_fraction(),
            .orientation = node.orientation,
            .position = node.position,
            .width = node.width,
            .mark = std::bit_cast<std::uint32_t>(node.extra.values[0])};
}

qv_ai::Link link_from(const qv_level::track::Link& link) {
    return {.prev = indices(link.previous),
            .next = indices(link.next),
            .start = link.start_node(),
            .end = link.end_node(),
            .section = link.section(),
            .box = {link.box_min(), link.box_max()},
            .orientation = link.orientation(),
            .start_normal = link.start_normal(),
            .end_normal = link.end_normal(),
            .left_normal = link.left_normal(),
            .right_normal = link.right_normal(),
            .left_length = link.left_length(),
            .right_length = link.right_length(),
            .length = link.length(),
            .start_distance = link.start_distance()};
}

qv_ai::Section section_from(const qv_level::track::Section& section) {
    return {.prev = indices(section.previous),
            .next = indices(section.next),
            .first = section.first_link,
            .last = section.last_link,
            .weight = section.weight,
            .chance_low = section.chance_low,
            .chance_high = section.chance_high,
            .flags = section.flags,
            .length = section.length};
}

using Problem = std::optional<std::string>;

// Looks for indices of things that the lane does not have.
Problem bad_index(const Lane& lane) {
    // Only the first problem is kept. The loops run on after it, but `check` does nothing once
    // `problem` is set.
    Problem problem;
    const auto check = [&](std::string_view owner, std::size_t number, std::string_view what, Index index,
                           std::size_t count) {
        // An index equal to the count is already out of range: with 5 nodes, 0 to 4 pass and 5 is
        // reported as "link 2 names node 5 of 5". No value is exempt as a mark for "none", so even
        // a section's first and last link must exist.
        if (!problem && index >= count)
            problem = fmt::format("{} {} names {} {} of {}", owner, number, what, index, count);
    };
    for (std::size_t i = 0; i < lane.links.size(); ++i) {
        const qv_ai::Link& link = lane.links[i];
        for (const Index node : {link.start, link.end}) check("link", i, "node", node, lane.nodes.size());
        for (const auto* list : {&link.prev, &link.next}) {
            for (const Index other : *list) check("link", i, "link", other, lane.links.size());
        }
        check("link", i, "section", link.section, lane.sections.size());
    }
    for (std::size_t i = 0; i < lane.sections.size(); ++i) {
        const qv_ai::Section& section = lane.sections[i];
        for (const Index link : {section.first, section.last}) check("section", i, "link", link, lane.links.size());
        for (const auto* list : {&section.prev, &section.next}) {
            for (const Index other : *list) check("section", i, "section", other, lane.sections.size());
        }
    }
    return problem;
}

// Looks for a section whose links lead round in a circle that its last one does not belong to.
Problem endless_section(const Lane& lane) {
    for (Index i = 0; i < lane.sections.size(); ++i) {
        const qv_ai::Section& section = lane.sections[i];
        std::size_t steps = 0;
        // Walks from the first link towards the last, taking the first successor each time. The
        // step to the next link runs after the body, so the test for an empty `next` there keeps
        // front() from being called on an empty list.
        for (Index link = section.first; link != section.last; link = lane.links[link].next.front()) {
            // A walk that leaves the section or comes to a dead end does stop, so it is not
            // reported here.
            if (lane.links[link].section != i || lane.links[link].next.empty()) break;
            // A walk without repetition cannot take more steps than there are links. Say that
            // there are 4 links, the last one is 3 and the walk goes 0, 1, 2, 1, 2: the fifth step
            // exceeds 4, and the section is refused.
            if (++steps > lane.links.size()) return fmt::format("section {} never ends", i);
        }
    }
    return {};
}

}  // namespace

std::expected<Lane, std::string> lane::lane_from_lip(const qv_level::track::Lip& network) {
    Lane lane;
    // The order of the elements must stay that of the file, because nodes, links and sections
    // refer to one another by their place in these arrays. Leaving one out or sorting them would
    // break the indices.
    std::ranges::transform(network.nodes, std::back_inserter(lane.nodes), node_from);
    std::ranges::transform(network.links, std::back_inserter(lane.links), link_from);
    std::ranges::transform(network.sections, std::back_inserter(lane.sections), section_from);
    // This has to come before endless_section, which uses the first link and the successors as
    // subscripts without testing them.
    if (const Problem problem = bad_index(lane)) return std::unexpected(*problem);
    if (const Problem problem = endless_section(lane)) return std::unexpected(*problem);
    return lane;
}

std::vector<lane::Segment> lane::open_racing_line(const Lane& lane) {
    std::vector<Segment> line;
    for (Index link = 0; link < lane.links.size(); ++link) {
        // Only a weight of exactly 1 counts as open. The segments come in the order of the link
        // array, so neighbours in the result need not touch each other.
        if (lane.section(lane.links[link].section).weight == 1)
            line.push_back({lane.start(link).position, lane.end(link).position});
    }
    return line;
}

std::vector<V3> lane::racing_line_gaps(const qv_physics::World& world, const std::vector<Segment>& line) {
    // The ray begins above the line, so a road surface that lies somewhat higher than the line is
    // still found. It reaches further down than `deepest_step`, and what it hits below that depth
    // does not count as ground.
    constexpr float spacing = 3, above = 4, below = 12, deepest_step = 1.5f;  // m
    constexpr float most_pieces = 10000;  // of a link, however long the file says that it is
    std::vector<V3> gaps;
    for (const auto& [start, end] : line) {
        const V3 way = end - start;
        // The length is measured flat, without the height. A link of 10 m gives ceil(3.33) = 4
        // pieces of 2.5 m. At least one piece is needed, or a link of no flat length would lead to
        // a division by zero below.
        const float pieces = std::clamp(std::ceil(length(V3{way.x, 0, way.z}) / spacing), 1.0f, most_pieces);
        // Both ends are probed, so 4 pieces make 5 points. A node shared by two links is probed
        // for each of them and can appear twice in the result.
        for (std::uint32_t i = 0; i <= qv_base::to_int<std::uint32_t>(pieces); ++i) {
            const V3 point = start + way * (static_cast<float>(i) / pieces);
            const auto ground =
                world.cast_ray(point + V3{0, above, 0}, point - V3{0, below, 0}, qv_physics::layer::ground_probe);
            // For a point at height 10 the ray runs from 14 down to -2. Ground at 8.6 will do, but
            // ground at 8.4 is below 10 - 1.5 and makes a gap.
            if (!ground || ground->point.y < point.y - deepest_step) gaps.push_back(point);
        }
    }
    return gaps;
}

}  // namespace qv_sandbox
