/*
 * Turns the parsed records of a model and its raw buffers into meshes with checked indices, and
 * vertex data into positions. The function meshes follows groups, passes and members to each node,
 * cuts out its vertices, reads its indices and rates how well the result fits the node's box. All
 * positions come from decode_positions, which takes the layout from a declaration and accepts full
 * or half floats. Nodes whose data does not hold together are left out without an error, while the
 * functions for positions return one.
 */
#include "qv-assets/mesh.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <set>

namespace qv_assets::model {

namespace {

using bytes::Error;
using bytes::Result;
using qv_base::load_u16;
using qv_base::load_u32;
using qv_math::Aabb;
using qv_math::V3;

constexpr std::uint32_t three_floats = 2;
constexpr std::uint32_t three_half_floats = 16;

// The exponent is biased by 15, and the fraction has 10 bits below a hidden 1. For 0xC000 the
// exponent is 16 and the fraction 0, which gives -(1024 * 2^-9) = -2. Exponent 0 has no hidden 1,
// and 31 is left for infinity and NaN.
float half_float(std::uint16_t bits) {
    const int exponent = bits >> 10 & 0x1F;
    const int fraction = bits & 0x3FF;
    const float sign = bits & 0x8000 ? -1.f : 1.f;
    if (exponent == 0) return sign * std::ldexp(static_cast<float>(fraction), -24);
    if (exponent < 31) return sign * std::ldexp(static_cast<float>(fraction + 1024), exponent - 25);
    return fraction == 0 ? sign * std::numeric_limits<float>::infinity() : std::numeric_limits<float>::quiet_NaN();
}

constexpr float infinity = std::numeric_limits<float>::infinity();
// Inside out, as the start for uniting boxes. It is also what used_extent returns for a mesh
// without indices.
constexpr Aabb no_box = {{infinity, infinity, infinity}, {-infinity, -infinity, -infinity}};

// The node's indices, when all of them exist and name a vertex.
std::optional<std::vector<std::uint16_t>> read_indices(const IndexRecord& record, std::uint32_t vertex_count,
                                                       std::span<const std::uint8_t> index_data) {
    const std::uint64_t size = record.is_32_bit() ? 4 : 2;
    const auto range = qv_base::sub_range(index_data, record.start(), record.count * size);
    if (!range) return std::nullopt;
    std::vector<std::uint16_t> indices;
    indices.reserve(record.count);
    for (std::size_t at = 0; at < range->size(); at += size) {
        const std::uint32_t index = size == 4 ? load_u32(&(*range)[at]) : load_u16(&(*range)[at]);
        // One bad index rejects the whole list. Indices of 32 bits are accepted only as far as
        // they fit the 16 bits in which a mesh keeps them.
        if (index >= vertex_count || index > 0xFFFF) return std::nullopt;
        indices.push_back(static_cast<std::uint16_t>(index));
    }
    return indices;
}

// The share, from 0 to 1, of the vertices in use that lie in the box. It is 0 when the positions
// cannot be decoded or there are no indices, which also avoids dividing by zero.
float fit_of(const Mesh& mesh, const Aabb& box, const Decl& declaration) {
    const auto positions = mesh.positions(declaration);
    if (!positions || mesh.indices.empty()) return 0;
    const auto is_inside = [&](std::uint16_t index) {
        for (int axis = 0; axis < 3; ++axis) {
            const float low = box.min.get(axis), high = box.max.get(axis), value = (*positions)[index].get(axis);
            // A twentieth of the side, and a fixed part for flat boxes whose side is 0. A side
            // from 0 to 10 admits values from -0.55 to 10.55.
            const float margin = 0.05f * (high - low) + 0.05f;
            // Put as a negation so that NaN, for which every comparison is false, counts as
            // outside.
            if (!(value >= low - margin && value <= high + margin)) return false;
        }
        return true;
    };
    // A vertex shared by many triangles counts once.
    const std::set<std::uint16_t> used(mesh.indices.begin(), mesh.indices.end());
    return static_cast<float>(std::ranges::count_if(used, is_inside)) / static_cast<float>(used.size());
}

}  // namespace

Result<std::vector<V3>> decode_positions(std::span<const std::uint8_t> vertices, std::uint32_t stride,
                                         const Decl& declaration) {
    const auto element = std::ranges::find_if(
        declaration.elements, [](const Element& each) { return each.usage == 0 && each.usage_index == 0; });
    if (element == declaration.elements.end()) return std::unexpected(Error{"no position", 0});
    if (element->type != three_floats && element->type != three_half_floats)
        return std::unexpected(Error{"position type", element->type});
    const bool is_half = element->type == three_half_floats;
    const std::uint64_t end = std::uint64_t{element->offset} + (is_half ? 6 : 12);
    // As end is at least 6, this also rejects a stride of 0 before the division below. It keeps
    // each read within its own vertex.
    if (end > stride) return std::unexpected(Error{"position out of stride", end});

    // Bytes at the end that do not fill a whole vertex are ignored.
    std::vector<V3> positions(vertices.size() / stride);
    for (std::size_t i = 0; i < positions.size(); ++i) {
        const std::uint8_t* from = &vertices[i * stride + element->offset];
        const auto number = [&](std::size_t axis) {
            return is_half ? half_float(load_u16(from + 2 * axis)) : qv_base::load_f32(from + 4 * axis);
        };
        positions[i] = {number(0), number(1), number(2)};
    }
    return positions;
}

Result<std::vector<V3>> Mesh::positions(const Decl& declaration) const {
    return decode_positions(vertices, stride, declaration);
}

// Covers only the vertices that the indices name, so unused ones in the same buffer do not widen
// the box.
Result<Aabb> Mesh::used_extent(const Decl& declaration) const {
    const auto all = positions(declaration);
    if (!all) return std::unexpected(all.error());
    Aabb box = no_box;
    for (const std::uint16_t index : indices) {
        if (index >= all->size()) return std::unexpected(Error{"read past end", std::uint64_t{index} * stride});
        box = unite(box, {(*all)[index], (*all)[index]});
    }
    return box;
}

// Groups without passes are left out, unless no group has any; then all of them count.
std::optional<Aabb> header_box(const Model& model) {
    if (model.bounds.empty()) return std::nullopt;
    const bool any_drawn = std::ranges::any_of(model.bounds, [](const Bound& bound) { return !bound.passes.empty(); });
    Aabb box = no_box;
    for (const Bound& bound : model.bounds) {
        if (!any_drawn || !bound.passes.empty()) box = unite(box, bound.box);
    }
    return box;
}

std::vector<Mesh> meshes(const Model& model, std::span<const std::uint8_t> data) {
    // Indices are looked for only before the first vertex stream, so the lowest stream offset ends
    // them. An odd end is rounded down to whole 16-bit words: 101 becomes 100.
    std::uint64_t index_size = data.size();
    for (const StreamRecord& stream : model.stream_records)
        index_size = std::min<std::uint64_t>(index_size, stream.offset);
    const auto index_data = data.first(index_size / 2 * 2);

    std::map<std::uint32_t, std::size_t> nodes_left;  // by position; a node may be drawn in several passes
    for (std::size_t i = 0; i < model.nodes.size(); ++i) nodes_left.emplace(model.node_positions[i], i);

    std::vector<Mesh> meshes;
    const auto add = [&](const Member& member) {
        const auto found = nodes_left.find(member.node_position);
        // A member with an unknown declaration leaves the node in the map, so a later pass may
        // still supply a usable one.
        if (found == nodes_left.end() || member.decl >= model.decls.size()) return;
        const std::size_t index = found->second;
        const ModelNode& node = model.nodes[index];
        // Taken out before the data is checked: a node is tried once, and its declaration is that
        // of the first pass to get this far.
        nodes_left.erase(found);
        if (!node.index_record || !node.stream_record) return;

        const StreamRecord& stream = model.stream_records[*node.stream_record];
        const auto vertices =
            qv_base::sub_range(data, stream.offset, std::uint64_t{stream.stride} * stream.vertex_count);
        auto indices = read_indices(model.index_records[*node.index_record], stream.vertex_count, index_data);
        if (!vertices || !indices) return;
        Mesh mesh = {*vertices, stream.stride, std::move(*indices), index, member.decl};
        // Needs the finished mesh, since it decodes the positions and looks them up by index.
        mesh.fit = fit_of(mesh, node.box, model.decls[member.decl]);
        meshes.push_back(std::move(mesh));
    };
    // The meshes come in the order in which groups and passes first name their nodes, not in node
    // order.
    for (const Bound& bound : model.bounds) {
        for (const PassRecord& pass : bound.passes) std::ranges::for_each(pass.members, add);
    }
    return meshes;
}

}  // namespace qv_assets::model
