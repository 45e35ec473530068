#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "qv-assets/bytes.hpp"
#include "qv-math/math.hpp"

// The game's models: what their parts are, and where the vertices and indices of each part lie. Vertex and index data
// are left where they are: stream_loc() says where that is.
namespace qv_assets::model {

// The box round both. Not-a-number gives way to the other side.
qv_math::Aabb unite(const qv_math::Aabb& a, const qv_math::Aabb& b);

// A field of a vertex, in the codes of Direct3D 9 vertex declarations.
struct Element {
    std::uint32_t stream = 0;  // in the low 16 bits
    std::uint32_t offset = 0;  // bytes from the vertex's start
    std::uint32_t type = 0;
    std::uint32_t usage = 0;
    std::uint32_t usage_index = 0;
};

struct Decl {
    std::uint32_t stride = 0;  // bytes of a vertex
    std::vector<Element> elements;
};

// A piece that is drawn at once: a run of indices into a run of vertices.
struct ModelNode {
    std::optional<std::uint32_t> index_record;
    std::optional<std::uint32_t> stream_record;
    qv_math::Aabb box;
    std::array<float, 4> sphere = {};  // round the box: centre and radius
    std::uint32_t binding = 0;         // where the entry says which records belong to it, from the root block on
};

struct StreamRecord {
    std::uint32_t offset = 0;  // into the buffer data
    std::uint32_t size = 0;    // bytes, up to 15 more than the vertices take
    std::uint32_t stride = 0;
    std::uint32_t vertex_count = 0;
};

struct IndexRecord {
    std::uint32_t count = 0;
    std::uint32_t packed = 0;

    bool is_32_bit() const { return (packed & 7) == 2; }
    std::uint64_t start() const { return std::uint64_t{packed >> 3} * 2; }  // byte offset into the buffer data
};

// A node, drawn in some material.
struct Member {
    std::uint32_t node_position = 0;  // one of Model::node_positions
    std::uint32_t decl = 0;           // index of its vertex declaration
    std::uint32_t material = 0;       // hash of the material's name
};

struct PassRecord {
    std::vector<Member> members;
    std::uint32_t pass = 0;  // hash of the render pass's name
};

// A group of nodes, such as a level of detail.
struct Bound {
    std::vector<PassRecord> passes;
    std::array<float, 4> sphere = {};
    qv_math::Aabb box;
};

// Some models carry further data in front of everything else.
struct PrefixRecord {
    std::array<std::uint32_t, 3> words = {};
    std::array<std::uint32_t, 3> sizes = {};
    std::array<std::uint32_t, 3> offsets = {};

    // The three pieces of `data` that the record names; nothing when one reaches past the end.
    std::optional<std::array<std::span<const std::uint8_t>, 3>> aux(std::span<const std::uint8_t> data) const;
};

struct Prefix {
    std::vector<std::array<std::uint32_t, 6>> a_records;
    std::vector<PrefixRecord> b_records;
    std::uint64_t streams_end = 0;  // where the buffer data begin: they are the last in the entry
};

struct RootPair {
    std::uint32_t count = 0;
    std::uint32_t offset = 0;  // from the root block on
};

struct StreamLocation {
    enum class Where {
        InEntry,    // at `offset`
        Companion,  // in the ".stream" entry
        Unknown,
    };
    Where where = Where::Unknown;
    std::uint64_t offset = 0;
};

struct Model {
    std::vector<Decl> decls;
    std::vector<std::uint32_t> node_positions;  // from the root block on; members name their node by it
    std::vector<ModelNode> nodes;
    std::array<RootPair, 4> root_pairs = {};
    std::vector<IndexRecord> index_records;
    std::vector<StreamRecord> stream_records;
    std::vector<Bound> bounds;
    std::optional<Prefix> prefix;
    std::optional<std::uint32_t> index_section;  // offsets from the root block on; nothing without such a section
    std::optional<std::uint32_t> stream_section;
    std::uint64_t root = 0;  // where the root block lies in the entry

    static bytes::Result<Model> parse(std::span<const std::uint8_t> entry);

    StreamLocation stream_loc(std::span<const std::uint8_t> entry) const;

    // Gives every node its index and stream records. parse() has done it.
    void resolve_bindings(std::span<const std::uint8_t> entry);
};

bytes::Result<Prefix> parse_prefix(std::span<const std::uint8_t> entry);

// Twelve floats in a row.
bytes::Result<std::array<float, 12>> floats(std::span<const std::uint8_t> bytes, std::uint64_t position);

}  // namespace qv_assets::model
