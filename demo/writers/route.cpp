/*
 * Turns road nodes and sections into the binary files of a route, and gives the directions that
 * belong to a heading. `stretches` cuts each section into links between neighbouring nodes, and a
 * link's place in that list is its number. `network` and `link_origins` both take their links from
 * there, so their numbers agree. Nodes, links and sections name their neighbours by number. The
 * lap length and the start line work on a single closed loop instead and are written as chunks.
 */
#include "writers/route.hpp"

#include <cmath>

#include "writers/functions.hpp"
#include "writers/name_crc.hpp"

namespace demo {

// Heading 0 without a slope gives (0, 0, 1), and a quarter turn gives (1, 0, 0). The cosine of the
// slope shortens the level part, so the length stays 1.
Point ahead_of(float heading, float slope) {
    return {cos(slope) * sin(heading), sin(slope), cos(slope) * cos(heading)};
}

// Always level, so a road does not tilt sideways on a slope. Heading 0 gives (1, 0, 0).
Point left_of(float heading) {
    return {cos(heading), 0, -sin(heading)};
}

Point right_of(float heading) {
    return -1.f * left_of(heading);
}

Roads::Roads(const std::vector<RoadNode>& loop) : nodes(loop), sections(1) {
    // The last round wraps to the first node, so that the section closes: three nodes give 0, 1,
    // 2, 0 and thus three links. The loop needs at least one node, since its size is a divisor.
    for (std::uint32_t i = 0; i <= loop.size(); ++i)
        sections[0].nodes.push_back(i % static_cast<std::uint32_t>(loop.size()));
}

namespace route {

namespace {

// The vector must not have length 0, as that has no direction.
Point unit(const Point& vector) {
    return (1 / length(vector)) * vector;
}

// The turn, as a quaternion, after which z looks along the road and x to the left of it: first up the slope, then
// round to the heading.
ByteBuilder& add_orientation(ByteBuilder& out, float heading, float slope) {
    // The product of a turn about y and one about x, written as x, y, z, w. A positive turn about
    // x would tip z downwards, hence the minus in the sine for a climbing slope. With both angles
    // 0 it is (0, 0, 0, 1).
    const float turn_sine = sin(heading / 2), turn_cosine = cos(heading / 2);
    const float nod_sine = -sin(slope / 2), nod_cosine = cos(slope / 2);
    return out.f32(turn_cosine * nod_sine)
        .f32(turn_sine * nod_cosine)
        .f32(-turn_sine * nod_sine)
        .f32(turn_cosine * nod_cosine);
}

using Indices = std::vector<std::uint32_t>;

// A list with room for four.
void add_list(ByteBuilder& out, const Indices& indices) {
    for (const std::uint32_t index : indices) out.u32(index);
    // The counts, written elsewhere in the record, tell how many places are in use. A fifth index
    // would make the subtraction wrap round, so four is the limit.
    out.fill(4 * (4 - indices.size()));
}

ByteBuilder& add_counts(ByteBuilder& out, const Indices& before, const Indices& behind) {
    return out.u8(static_cast<std::uint8_t>(before.size())).u8(static_cast<std::uint8_t>(behind.size()));
}

// The record takes 80 bytes: 16 for the orientation, 16 for the position, 32 for the links, 4 for
// the width, 2 for the counts and 10 to fill up.
void add_node(ByteBuilder& out, const RoadNode& node, const Indices& links_in, const Indices& links_out) {
    add_orientation(out, node.heading, node.slope);
    append(out, node.position).u32(0);
    add_list(out, links_in);
    add_list(out, links_out);
    add_counts(out.f32(node.width), links_in, links_out).fill(10);
}

// The road between two nodes.
struct Stretch {
    std::uint32_t from, to;
    std::uint32_t section;
    float start_distance;  // m, in the section
};

// A section of n nodes gives n - 1 links, numbered on from those of the section before. `along`
// starts again at 0 in each section: nodes 100 m apart give 0, 100, 200.
std::vector<Stretch> stretches(const Roads& roads) {
    std::vector<Stretch> links;
    for (std::uint32_t section = 0; section < roads.sections.size(); ++section) {
        const Indices& nodes = roads.sections[section].nodes;
        float along = 0;
        for (std::size_t i = 1; i < nodes.size(); ++i) {
            links.push_back({nodes[i - 1], nodes[i], section, along});
            along += length(roads.nodes[nodes[i]].position - roads.nodes[nodes[i - 1]].position);
        }
    }
    return links;
}

// Of a list, the numbers of those whose member is this.
template <typename T>
Indices numbers_with(const std::vector<T>& list, std::uint32_t T::*member, std::uint32_t value) {
    Indices numbers;
    // Goes through the list in order, so where roads fork, the link of the earlier section comes
    // first.
    for (std::uint32_t i = 0; i < list.size(); ++i) {
        if (list[i].*member == value) numbers.push_back(i);
    }
    return numbers;
}

void add_link(ByteBuilder& out, const Roads& roads, const std::vector<Stretch>& links, const Stretch& link) {
    const RoadNode &start = roads.nodes[link.from], &end = roads.nodes[link.to];

    // Cars drive on and above the road; their height counts when they are looked for.
    constexpr float depth_below = 5, height_above = 20;

    // The file's "left" edge is the one at a node's negative x axis.
    const auto corner = [](const RoadNode& node, float side) {
        return node.position + side * node.width / 2 * left_of(node.heading);
    };
    const Point corners[] = {corner(start, -1), corner(start, 1), corner(end, -1), corner(end, 1)};
    const auto& [start_low, start_high, end_low, end_high] = corners;
    // Starts at a corner rather than at zero, or the box would also reach to the origin of the
    // level.
    Box box = {start_low, start_low};
    for (const Point& point : corners) box.include(point);
    box.low[1] -= depth_below;
    box.high[1] += height_above;

    const std::size_t begin = out.size();
    out.u32(link.from).u32(link.to);
    append(out, box.low).u32(0);
    append(out, box.high).u32(0);
    out.fill(8);
    const Point way = end.position - start.position;
    // For a road along z, (0, 0, 1) x (1, 0, 0) gives (0, 1, 0); the other order would point down.
    const Point up = unit(cross(way, left_of(start.heading)));
    // Follows the straight line between the two nodes, not the heading of either.
    add_orientation(out, atan2(way[0], way[2]), atan2(way[1], std::hypot(way[0], way[2])));
    // Four unit vectors that look into the stretch: from its start, from its end and from both
    // edges. On a straight road along z the edges give (1, 0, 0) and (-1, 0, 0).
    append(out, ahead_of(start.heading, start.slope)).u32(0);
    append(out, -1.f * ahead_of(end.heading, end.slope)).u32(0);
    append(out, unit(cross(up, end_low - start_low))).u32(0);
    append(out, -1.f * unit(cross(up, end_high - start_high))).u32(0);
    // Fills up to byte 192 of the record. What follows takes another 64, which makes the 256 that
    // `network` announces.
    out.fill(begin + 192 - out.size());
    out.f32(length(end_low - start_low)).f32(length(end_high - start_high));
    out.f32(length(end.position - start.position)).u32(link.section);
    const Indices before = numbers_with(links, &Stretch::to, link.from);
    const Indices behind = numbers_with(links, &Stretch::from, link.to);
    add_list(out, before);
    add_list(out, behind);
    add_counts(out, before, behind).u16(0).f32(link.start_distance).fill(8);
}

// Chunks are lists of words behind a marker and their size in bytes.
constexpr std::uint32_t chunk_marker = 0xCDAB0DF0;

// The size counts the content alone, without the 8 bytes of marker and size.
Bytes chunk(const ByteBuilder& content) {
    return ByteBuilder().u32(chunk_marker).u32(static_cast<std::uint32_t>(content.size())).append(content.bytes).bytes;
}

Bytes chunk_file(const ByteBuilder& root) {
    const auto size = static_cast<std::uint32_t>(root.size());
    return ByteBuilder().u32(0x00030000).u32(chunk_marker).u32(size).append(root.bytes).bytes;
}

ByteBuilder named(std::string_view name) {
    return ByteBuilder().u32(name_crc(name));
}

Bytes vector_chunk(std::string_view name, Point value) {
    return chunk(
        named(name).u32(name_crc("X")).f32(value[0]).u32(name_crc("Y")).f32(value[1]).u32(name_crc("Z")).f32(value[2]));
}

}  // namespace

// Gives one number more than there are nodes, because the last stretch leads back to the first
// node. A square with sides of 100 m gives 0, 100, 200, 300, 400.
std::vector<float> distances(const std::vector<RoadNode>& loop) {
    std::vector<float> result = {0};
    for (std::size_t i = 0; i < loop.size(); ++i) {
        result.push_back(result.back() + length(loop[(i + 1) % loop.size()].position - loop[i].position));
    }
    return result;
}

Bytes network(const Roads& roads) {
    const std::vector<Stretch> links = stretches(roads);
    const auto count = [](const auto& list) { return static_cast<std::uint32_t>(list.size()); };
    ByteBuilder out;
    // Bytes for each record of the six tables below, in their order: nodes, links, sections, then
    // a second table for each of these. Whoever changes a record must change its size here too.
    for (const std::uint32_t record_size : {80, 256, 52, 48, 8, 16}) out.u32(record_size);
    out.u32(count(roads.nodes)).u32(count(links)).u32(count(roads.sections));

    for (std::uint32_t i = 0; i < roads.nodes.size(); ++i)
        add_node(out, roads.nodes[i], numbers_with(links, &Stretch::to, i), numbers_with(links, &Stretch::from, i));
    for (const Stretch& link : links) add_link(out, roads, links, link);
    for (std::uint32_t i = 0; i < roads.sections.size(); ++i) {
        Indices before, behind;
        for (std::uint32_t other = 0; other < roads.sections.size(); ++other) {
            // A closed loop ends on its own first node, so it comes both before and behind itself.
            if (roads.sections[other].nodes.back() == roads.sections[i].nodes.front()) before.push_back(other);
            if (roads.sections[other].nodes.front() == roads.sections[i].nodes.back()) behind.push_back(other);
        }
        // The links of a section lie side by side in the list, so the first and the last number
        // describe them all. A section needs two nodes or more, or there is no last link to read.
        const Indices own = numbers_with(links, &Stretch::section, i);
        const Stretch& last = links[own.back()];
        const float end = length(roads.nodes[last.to].position - roads.nodes[last.from].position);
        // The length of the section: where its last link starts, plus that link. A start at 200 m
        // and a link of 100 m give 300.
        out.u32(own.front()).u32(own.back()).f32(last.start_distance + end);
        add_counts(out, before, behind).u16(0);
        add_list(out, before);
        add_list(out, behind);
        out.u32(0);
    }

    for (const RoadNode& node : roads.nodes) {
        out.fill(12).f32(node.racing_fraction).fill(20).f32(node.respot_speed).fill(8);
    }
    out.fill(8 * links.size());
    // The sections are open, and there is none to prefer to others.
    for (std::size_t i = 0; i < roads.sections.size(); ++i) out.f32(1).f32(0).f32(0).u32(0);
    return out.bytes;
}

Bytes link_origins(const Roads& roads) {
    const std::vector<Stretch> links = stretches(roads);
    ByteBuilder out;
    out.u32(static_cast<std::uint32_t>(links.size()));
    // A link 100 m into a section that starts at 500 m of the lap gets 600.
    for (const Stretch& link : links) out.f32(roads.sections[link.section].start + link.start_distance);
    return out.bytes;
}

Bytes logic_info(const std::vector<RoadNode>& loop) {
    ByteBuilder root;
    for (const std::uint32_t field : {0x1789C8E5u, 0x8D958330u, 0xDC56BF96u}) root.u32(field).u32(0);
    // The last distance is the whole lap; the other fields are all 0.
    root.u32(0xE6E575E2).f32(distances(loop).back());
    for (const std::uint32_t field : {0xC9F4444Cu, 0x898E1347u, 0xF818F29Cu, 0x85E29ACFu, 0x571FE3AAu}) {
        root.u32(field).u32(0);
    }
    return chunk_file(root);
}

Bytes start_line(const std::vector<RoadNode>& loop, RoadPlace place) {
    constexpr float margin = 25, half_height = 10, thickness = 1;
    // A link number outside the loop throws here. The next node wraps round, so the last link is
    // allowed.
    const RoadNode& node = loop.at(place.link);
    const Point next = loop.at((place.link + 1) % loop.size()).position;
    const Point position = node.position + place.fraction * (next - node.position);

    // The gate's axes: through the line, up, and across the road.
    const Bytes location = chunk(named("Location")
                                     .append(vector_chunk("Pos", position))
                                     .append(vector_chunk("Row0", ahead_of(node.heading)))
                                     .append(vector_chunk("Row1", {0, 1, 0}))
                                     .append(vector_chunk("Row2", left_of(node.heading))));
    const Bytes link = chunk(
        named("AILink").u32(name_crc("mLinkIndex")).u32(place.link).u32(name_crc("mHitFraction")).f32(place.fraction));
    const Bytes next_line =
        chunk(named("NextCP").u32(name_crc("mpCheckpoint")).u32(0).u32(name_crc("mLinkIndex")).u32(place.link));
    return chunk_file(ByteBuilder()
                          .append(location)
                          .append(vector_chunk("Size", {thickness, half_height, node.width / 2 + margin}))
                          .append(link)
                          .append(next_line));
}

Bytes section_switches(const std::vector<SectionSwitch>& switches) {
    ByteBuilder out;
    // The number of switches has one byte, so 255 is the most that the file can hold.
    out.u8('i').u8(static_cast<std::uint8_t>(switches.size()));
    for (const auto& [section, name, open] : switches) out.u16(section).nul_text(name).u8(open);
    return out.bytes;
}

}  // namespace route
}  // namespace demo
