#include "writers/route.hpp"

#include <cmath>

#include "writers/functions.hpp"
#include "writers/name_crc.hpp"

namespace demo {

Point ahead_of(float heading, float slope) {
    return {cos(slope) * sin(heading), sin(slope), cos(slope) * cos(heading)};
}

Point left_of(float heading) {
    return {cos(heading), 0, -sin(heading)};
}

Point right_of(float heading) {
    return -1.f * left_of(heading);
}

namespace route {

namespace {

Point unit(const Point& vector) {
    return (1 / length(vector)) * vector;
}

// The turn, as a quaternion, after which z looks along the road and x to the left of it: first up the slope, then
// round to the heading.
ByteBuilder& add_orientation(ByteBuilder& out, float heading, float slope) {
    const float turn_sine = sin(heading / 2), turn_cosine = cos(heading / 2);
    const float nod_sine = -sin(slope / 2), nod_cosine = cos(slope / 2);
    return out.f32(turn_cosine * nod_sine)
        .f32(turn_sine * nod_cosine)
        .f32(-turn_sine * nod_sine)
        .f32(turn_cosine * nod_cosine);
}

// One index in a list with room for four.
ByteBuilder& add_index(ByteBuilder& out, std::uint32_t index) {
    return out.u32(index).fill(12);
}

void add_node(ByteBuilder& out, const RoadNode& node, std::uint32_t link_in, std::uint32_t link_out) {
    add_orientation(out, node.heading, node.slope);
    append(out, node.position).u32(0);
    add_index(out, link_in);
    add_index(out, link_out);
    out.f32(node.width).u8(1).u8(1).fill(10);
}

struct Stretch {
    std::uint32_t number, count;  // of all links
    const RoadNode& start;
    const RoadNode& end;
    float start_distance;
};

void add_link(ByteBuilder& out, const Stretch& link) {
    // Cars drive on and above the road; their height counts when they are looked for.
    constexpr float depth_below = 5, height_above = 20;

    // The file's "left" edge is the one at a node's negative x axis.
    const auto corner = [](const RoadNode& node, float side) {
        return node.position + side * node.width / 2 * left_of(node.heading);
    };
    const Point corners[] = {corner(link.start, -1), corner(link.start, 1), corner(link.end, -1), corner(link.end, 1)};
    const auto& [start_low, start_high, end_low, end_high] = corners;
    Box box = {start_low, start_low};
    for (const Point& point : corners) box.include(point);
    box.low[1] -= depth_below;
    box.high[1] += height_above;

    const std::size_t begin = out.size();
    const std::uint32_t next_node = (link.number + 1) % link.count;
    out.u32(link.number).u32(next_node);
    append(out, box.low).u32(0);
    append(out, box.high).u32(0);
    out.fill(8);
    const Point way = link.end.position - link.start.position;
    const Point up = unit(cross(way, left_of(link.start.heading)));
    add_orientation(out, atan2(way[0], way[2]), atan2(way[1], std::hypot(way[0], way[2])));
    append(out, ahead_of(link.start.heading, link.start.slope)).u32(0);
    append(out, -1.f * ahead_of(link.end.heading, link.end.slope)).u32(0);
    append(out, unit(cross(up, end_low - start_low))).u32(0);
    append(out, -1.f * unit(cross(up, end_high - start_high))).u32(0);
    out.fill(begin + 192 - out.size());
    out.f32(length(end_low - start_low)).f32(length(end_high - start_high));
    out.f32(length(link.end.position - link.start.position)).u32(0);
    add_index(out, (link.number + link.count - 1) % link.count);
    add_index(out, (link.number + 1) % link.count);
    out.u8(1).u8(1).u16(0).f32(link.start_distance).fill(8);
}

// Chunks are lists of words behind a marker and their size in bytes.
constexpr std::uint32_t chunk_marker = 0xCDAB0DF0;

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

std::vector<float> distances(const std::vector<RoadNode>& loop) {
    std::vector<float> result = {0};
    for (std::size_t i = 0; i < loop.size(); ++i) {
        result.push_back(result.back() + length(loop[(i + 1) % loop.size()].position - loop[i].position));
    }
    return result;
}

Bytes network(const std::vector<RoadNode>& loop) {
    const auto count = static_cast<std::uint32_t>(loop.size());
    const std::vector<float> along = distances(loop);
    ByteBuilder out;
    for (const std::uint32_t record_size : {80, 256, 52, 48, 8, 16}) out.u32(record_size);
    out.u32(count).u32(count).u32(1);

    for (std::uint32_t i = 0; i < count; ++i) add_node(out, loop[i], (i + count - 1) % count, i);
    for (std::uint32_t i = 0; i < count; ++i) add_link(out, {i, count, loop[i], loop[(i + 1) % count], along[i]});
    // The section follows itself.
    out.u32(0).u32(count - 1).f32(along.back()).u8(1).u8(1).u16(0);
    add_index(out, 0);
    add_index(out, 0);
    out.u32(0);

    for (const RoadNode& node : loop) {
        out.fill(12).f32(node.racing_fraction).fill(20).f32(node.respot_speed).fill(8);
    }
    out.fill(8 * loop.size());
    return out.f32(1).f32(0).f32(0).u32(0).bytes;  // the section is open, and there is none to prefer to it
}

Bytes link_origins(const std::vector<RoadNode>& loop) {
    const std::vector<float> along = distances(loop);
    ByteBuilder out;
    out.u32(static_cast<std::uint32_t>(loop.size()));
    for (std::size_t i = 0; i < loop.size(); ++i) out.f32(along[i]);
    return out.bytes;
}

Bytes logic_info(const std::vector<RoadNode>& loop) {
    ByteBuilder root;
    for (const std::uint32_t field : {0x1789C8E5u, 0x8D958330u, 0xDC56BF96u}) root.u32(field).u32(0);
    root.u32(0xE6E575E2).f32(distances(loop).back());
    for (const std::uint32_t field : {0xC9F4444Cu, 0x898E1347u, 0xF818F29Cu, 0x85E29ACFu, 0x571FE3AAu}) {
        root.u32(field).u32(0);
    }
    return chunk_file(root);
}

Bytes start_line(const std::vector<RoadNode>& loop, RoadPlace place) {
    constexpr float margin = 25, half_height = 10, thickness = 1;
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
    out.u8('i').u8(static_cast<std::uint8_t>(switches.size()));
    for (const auto& [section, name, open] : switches) out.u16(section).nul_text(name).u8(open);
    return out.bytes;
}

}  // namespace route
}  // namespace demo
