/*
 * Writes models as a block of linked records and a buffer of indices and vertices, and builds
 * simple parts from patches and boxes. buffer_of must run first, since describe needs the places
 * it notes down for each part. describe computes all section offsets ahead in Layout and then
 * writes the sections in that same order, so record sizes there and in the writing code have to
 * agree. write puts the buffer behind the records, while write_streamed returns it as a second
 * file.
 */
#include "writers/models.hpp"

#include <map>
#include <stdexcept>
#include <utility>

#include "writers/name_crc.hpp"

namespace demo {
namespace {

// Needs at least one part, and a vertex in the first one; at() throws std::out_of_range otherwise.
// As describe asks for the box of each single part, no part may be without vertices.
Box box_around(const std::vector<const ModelPart*>& parts) {
    Box box = {parts.at(0)->vertices.at(0).position, parts[0]->vertices[0].position};
    for (const ModelPart* part : parts) {
        for (const ModelVertex& vertex : part->vertices) box.include(vertex.position);
    }
    return box;
}

// The sphere goes through the corners of the box: with sides 3, 4 and 0 the diagonal is 5 and the
// radius 2.5.
void append_sphere(ByteBuilder& out, const Box& box) {
    append(out, 0.5f * (box.low + box.high));
    out.f32(0.5f * length(box.high - box.low));
}

// Bytes of one vertex: 12 for the position, 12 more for the normal and 8 for the texture
// coordinates, 4 more for the bone. It must match what buffer_of writes and the offsets in
// append_declaration.
std::uint32_t stride_of(VertexFields fields) {
    switch (fields) {
        case VertexFields::position:
            return 12;
        case VertexFields::position_normal_texture:
            return 32;
        case VertexFields::position_normal_texture_bone:
            return 36;
    }
    return 0;
}

void append_declaration(ByteBuilder& out, VertexFields fields) {
    const bool has_bone = fields == VertexFields::position_normal_texture_bone;
    // The last number counts the elements that follow, five numbers each.
    out.u32(stride_of(fields)).u32(0).u32(fields == VertexFields::position ? 1 : has_bone ? 4 : 3);
    out.u32(0).u32(0).u32(2).u32(0).u32(0);  // stream 0, at byte 0, three floats, position, the first one
    if (fields == VertexFields::position) return;
    out.u32(0).u32(12).u32(2).u32(3).u32(0);                // three floats: normal
    out.u32(0).u32(24).u32(1).u32(5).u32(0);                // two floats: texture coordinates
    if (has_bone) out.u32(0).u32(32).u32(0).u32(2).u32(0);  // one float: the number of a bone
}

// All indices, then the vertices of one part after the other.
struct Buffer {
    ByteBuilder data;
    // Counted in indices of two bytes, from the start of the buffer, whereas vertices_at counts
    // bytes.
    std::vector<std::uint32_t> first_index;
    std::vector<std::uint32_t> vertices_at;
};

Buffer buffer_of(const std::vector<ModelPart>& parts, VertexFields fields) {
    Buffer buffer;
    for (const ModelPart& part : parts) {
        // Indices count from the part's own first vertex, so the limit holds for each part and not
        // for the model: 65536 vertices have the indices 0 to 65535.
        if (part.vertices.size() > 0x10000)
            throw std::length_error(part.material + ": more vertices than 16 bits count");
        buffer.first_index.push_back(static_cast<std::uint32_t>(buffer.data.size() / 2));
        // The game's front faces run clockwise.
        std::vector<std::uint16_t> indices = part.indices;
        // Swapping two corners turns a triangle round: 0 1 2 becomes 0 2 1. It is done on a copy,
        // so the caller's part keeps its order and can be written again.
        for (std::size_t i = 0; i + 2 < indices.size(); i += 3) std::swap(indices[i + 1], indices[i + 2]);
        for (const std::uint16_t index : indices) buffer.data.u16(index);
    }
    // An odd number of indices leaves the buffer two bytes short of a multiple of four: 3 indices
    // take 6 bytes, and the vertices start at 8.
    buffer.data.align(4);
    for (const ModelPart& part : parts) {
        buffer.vertices_at.push_back(static_cast<std::uint32_t>(buffer.data.size()));
        for (const ModelVertex& vertex : part.vertices) {
            append(buffer.data, vertex.position);
            if (fields == VertexFields::position) continue;
            append(buffer.data, vertex.normal);
            buffer.data.f32(vertex.texture[0]).f32(vertex.texture[1]);
            if (fields == VertexFields::position_normal_texture_bone) buffer.data.f32(vertex.bone);
        }
    }
    return buffer;
}

// A part as a member of a render pass.
struct Member {
    // Place in the list of parts, from which describe computes the offset of the part's node.
    std::size_t part;
    std::string material;
};
using PassMembers = std::map<std::string, std::vector<Member>>;  // by the name of the pass

// For each group its passes.
std::vector<PassMembers> members_of(const std::vector<ModelPart>& parts) {
    // There is at least one group, even without parts. Numbers left out become empty groups: parts
    // in 0 and 2 give three.
    std::vector<PassMembers> groups(1);
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const ModelPart& part = parts[i];
        if (part.group >= groups.size()) groups.resize(part.group + 1);
        groups[part.group][part.pass].push_back({i, part.material});
        // A further pass draws the same part again under another material; its vertices and
        // indices are not stored twice.
        for (const auto& [pass, material] : part.further_passes) groups[part.group][pass].push_back({i, material});
    }
    return groups;
}

// Where the sections behind the root block lie, counted from it.
struct Layout {
    static std::uint32_t aligned(std::uint32_t offset) { return (offset + 15) / 16 * 16; }
    Layout(std::uint32_t parts, std::uint32_t groups, std::uint32_t pass_count, std::uint32_t member_count)
        : passes(bounds + 64 * groups),
          members(passes + 36 * pass_count),
          indices(aligned(members + 32 * member_count)),
          streams(indices + 16 * parts),
          nodes(aligned(streams + 28 * parts)),
          bindings(nodes + 80 * parts),
          end(bindings + 16 * parts) {}

    static constexpr std::uint32_t bounds = 48;
    std::uint32_t passes, members, indices, streams, nodes, bindings, end;
};

// Writes the 64 bytes that Layout reserves for a group.
void append_bound(ByteBuilder& out, const Box& box, std::size_t pass_count, std::uint32_t passes) {
    out.u32(static_cast<std::uint32_t>(pass_count)).u32(passes).fill(8);
    append_sphere(out, box);
    append(out, box.low);
    out.f32(0);
    append(out, box.high);
    out.f32(0);
}

// Everything but the buffer.
ByteBuilder describe(const std::vector<ModelPart>& parts, VertexFields fields, const Buffer& buffer) {
    const auto count = static_cast<std::uint32_t>(parts.size());
    const std::vector<PassMembers> groups = members_of(parts);
    std::uint32_t pass_count = 0, member_count = 0;
    for (const PassMembers& passes : groups) {
        pass_count += static_cast<std::uint32_t>(passes.size());
        for (const auto& [pass, members] : passes) member_count += static_cast<std::uint32_t>(members.size());
    }
    const Layout at(count, static_cast<std::uint32_t>(groups.size()), pass_count, member_count);

    ByteBuilder out;
    out.u32(0x00080001).u32(16).fill(16);
    out.u32(1);
    append_declaration(out, fields);
    out.u32(count);
    // The nodes are not written yet; their offsets are known from Layout alone.
    for (std::uint32_t i = 0; i < count; ++i) out.u32(at.nodes + 80 * i);
    out.fill(16 - out.size() % 16);  // at least one byte, so a full table is followed by sixteen
    const std::size_t root = out.size();
    // Offsets count from the root block, which itself starts at a multiple of 16, so aligned
    // offsets are aligned in the output too. What is already written must not reach beyond the
    // offset, or the unsigned difference wraps round.
    const auto fill_up_to = [&](std::uint32_t offset) { out.fill(root + offset - out.size()); };

    const auto group_count = static_cast<std::uint32_t>(groups.size());
    out.u32(group_count).u32(at.bounds).u32(count).u32(at.indices).u32(count).u32(at.streams).u32(0).u32(0);
    fill_up_to(at.bounds);
    std::uint32_t passes_at = at.passes;
    for (std::uint32_t group = 0; group < group_count; ++group) {
        std::vector<const ModelPart*> own;
        for (const ModelPart& part : parts) {
            if (part.group == group) own.push_back(&part);
        }
        // box_around throws without parts, so an empty group gets a default box.
        append_bound(out, own.empty() ? Box{} : box_around(own), groups[group].size(), passes_at);
        passes_at += 36 * static_cast<std::uint32_t>(groups[group].size());
    }
    // Passes are written first, each with the offset of its members, then the members of all
    // passes. Both loops walk the same sorted maps, which is why the running offset fits.
    std::uint32_t members_at = at.members;
    for (const PassMembers& passes : groups) {
        for (const auto& [pass, members] : passes) {
            const auto size = static_cast<std::uint32_t>(members.size());
            out.u32(members_at).u32(0).u32(0xFFFFFFFF).u32(size).fill(12).u32(name_crc(pass)).u32(0);
            members_at += 32 * size;
        }
    }
    for (const PassMembers& passes : groups) {
        for (const auto& [pass, members] : passes) {
            for (const auto& [part, material] : members) {
                // A part in two passes has two member records that lead to one node.
                const std::uint32_t node = at.nodes + 80 * static_cast<std::uint32_t>(part);
                out.fill(8).u32(node).u32(0).u32(0).u32(models::material_hash(material)).fill(8);
            }
        }
    }

    fill_up_to(at.indices);
    for (std::uint32_t i = 0; i < count; ++i) {
        constexpr std::uint32_t two_bytes_each = 1;
        out.u32(0).u32(static_cast<std::uint32_t>(parts[i].indices.size()));
        // The lower three bits tell the width of an index, the rest is the first index: 6 becomes
        // 6 * 8 + 1 = 49.
        out.u32(0).u32(buffer.first_index[i] << 3 | two_bytes_each);
    }
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto vertex_count = static_cast<std::uint32_t>(parts[i].vertices.size());
        const std::uint32_t stride = stride_of(fields);
        out.u32(0).u32(buffer.vertices_at[i]).u32(stride * vertex_count).u32(stride).u32(vertex_count).u32(0).u32(0);
    }
    fill_up_to(at.nodes);
    for (std::uint32_t i = 0; i < count; ++i) {
        const Box box = box_around({&parts[i]});
        out.u32(0x88888888).fill(12);
        append(out, box.low);
        out.f32(0);
        append(out, box.high);
        out.f32(0);
        append_sphere(out, box);
        out.u32(at.bindings + 16 * i).fill(12);
    }
    // The binding joins a part's node with its index record and its stream record, all found by
    // the same i.
    for (std::uint32_t i = 0; i < count; ++i) out.u32(0).u32(at.indices + 16 * i).u32(at.streams + 28 * i).u32(4);
    return out;
}

}  // namespace

ModelPart& ModelPart::patch(Point corner, Point side, Point other_side, std::array<float, 2> repeat) {
    // Wraps round at 65536 vertices, but buffer_of refuses a part that has grown so large.
    const auto first = static_cast<std::uint16_t>(vertices.size());
    const Point front = cross(side, other_side);
    // The two sides must span an area, as the length of their cross product is the divisor. Sides
    // along x and y give a normal along z.
    const Point normal = (1 / length(front)) * front;
    const auto [u, v] = repeat;
    vertices.push_back({corner, normal, {0, 0}});
    vertices.push_back({corner + side, normal, {u, 0}});
    vertices.push_back({corner + side + other_side, normal, {u, v}});
    vertices.push_back({corner + other_side, normal, {0, v}});
    for (const int i : {0, 1, 2, 0, 2, 3}) indices.push_back(static_cast<std::uint16_t>(first + i));
    return *this;
}

ModelPart& ModelPart::box(Point center, Point half_extents) {
    // Two opposite faces for each axis, 24 vertices in all, as each face needs its own normals.
    // For axis 0 the sides run along y and z, whose cross product points along x, outwards; the
    // opposite face swaps them to point the other way. No half extent may be 0, or some faces have
    // no area.
    for (std::size_t axis = 0; axis < 3; ++axis) {
        Point out = {}, side = {}, other_side = {};
        out[axis] = half_extents[axis];
        side[(axis + 1) % 3] = 2 * half_extents[(axis + 1) % 3];
        other_side[(axis + 2) % 3] = 2 * half_extents[(axis + 2) % 3];
        // Leads from the middle of a face to the corner where the patch starts.
        const Point edge = -0.5f * (side + other_side);
        patch(center + out + edge, side, other_side);
        patch(center - out + edge, other_side, side);
    }
    return *this;
}

namespace models {

// materials::write stores the same hash, and that is how a model finds its material; the two must
// not drift apart.
std::uint32_t material_hash(std::string_view name) {
    return name_crc(name);
}

Bytes write(const std::vector<ModelPart>& parts, VertexFields fields) {
    const Buffer buffer = buffer_of(parts, fields);
    ByteBuilder out = describe(parts, fields, buffer);
    return out.u32(static_cast<std::uint32_t>(buffer.data.size())).u32(0).append(buffer.data.bytes).bytes;
}

Streamed write_streamed(const std::vector<ModelPart>& parts) {
    constexpr VertexFields fields = VertexFields::position_normal_texture;
    const Buffer buffer = buffer_of(parts, fields);
    ByteBuilder model = describe(parts, fields, buffer);
    // Two numbers stand where write puts the size of the buffer and a 0; the buffer itself goes
    // into the companion.
    model.u32(1).u32(1);
    ByteBuilder companion;
    companion.u32(0).u32(static_cast<std::uint32_t>(buffer.data.size())).u32(0).append(buffer.data.bytes);
    return {model.bytes, companion.bytes};
}

Bytes deform_points(const std::vector<std::array<float, 4>>& points) {
    ByteBuilder out;
    // A head of 32 bytes, then 16 for each point, so three points take 80.
    out.u32(0x44464D02).u32(static_cast<std::uint32_t>(points.size())).fill(24);
    for (const auto& point : points) {
        for (const float number : point) out.f32(number);
    }
    return out.bytes;
}

}  // namespace models
}  // namespace demo
