/*
 * Reads a Havok file's extended mesh shape into a MeshPack and joins its subparts into one mesh
 * for the physics world. mesh::parse() goes through the file's material exports, each of which
 * names the slot of its subpart and brings its vertices, indices and material. All indices are
 * checked there against their own subpart's vertices, and to_surface() relies on that when it
 * renumbers them for the joined list. The filter words and materials it gathers run parallel to
 * the triangles.
 */
#include "qv-driving/mesh.hpp"

#include <algorithm>
#include <limits>

#include "qv-base/fatal.hpp"
#include "qv-driving/havok_file.hpp"

namespace qv_driving {

namespace {

using hkx::reflect::Value;
using qv_math::Aabb;
using qv_math::V3;
using Triangle = qv_physics::Mesh::Triangle;

std::expected<std::vector<V3>, std::string> read_vertices(const Value::Array& array) {
    std::vector<V3> vertices;
    vertices.reserve(array.size());
    for (std::size_t i = 0; i < array.size(); ++i) {
        // A row of fewer than three numbers, or with one that is not finite, refuses the whole
        // list. Leaving out a single vertex would shift all later ones away from their indices.
        const auto vertex = array.width() > 0 ? finite_vector(array.floats(i)) : std::nullopt;
        if (!vertex) return std::unexpected("vertex is not a vector4");
        vertices.push_back(*vertex);
    }
    return vertices;
}

std::expected<std::vector<Triangle>, std::string> read_triangles(const Value::Array& array, std::size_t vertex_count) {
    const std::span<const std::int64_t> indices = array.integers();
    const auto is_vertex = [&](std::int64_t index) {
        // Compared in 64 bits, before the indices are narrowed. Otherwise 4294967296 would turn
        // into 0 and pass for the first vertex.
        return index >= 0 && static_cast<std::uint64_t>(index) < vertex_count;
    };
    if (indices.size() != array.size() || indices.size() % 3 != 0 || !std::ranges::all_of(indices, is_vertex))
        return std::unexpected("indices do not describe triangles of the vertex list");

    std::vector<Triangle> triangles(indices.size() / 3);
    // Three indices in a row make a triangle: index 7 becomes corner 1 of triangle 2.
    for (std::size_t i = 0; i < indices.size(); ++i) triangles[i / 3][i % 3] = static_cast<std::uint32_t>(indices[i]);
    return triangles;
}

// A member that is absent leaves its part of the subpart at the default, but one that is present
// and cannot be read is an error.
std::expected<Subpart, std::string> read_subpart(HavokFile& file, const Value& material_export) {
    Subpart subpart;
    if (const auto pointer = material_export.pointer("MeshMaterial")) {
        const auto material = file.follow(pointer, "cHavokMeshMaterial");
        if (!material) return std::unexpected("undecodable mesh material");
        subpart.filter_info = static_cast<std::uint32_t>(material->integer("filterInfo").value_or(0));
        subpart.material = static_cast<std::uint32_t>(material->integer("type").value_or(0));
    }
    if (const Value::Array* array = material_export.array("Vertices")) {
        auto vertices = read_vertices(*array);
        if (!vertices) return std::unexpected(vertices.error());
        subpart.vertices = std::move(*vertices);
    }
    if (const Value::Array* array = material_export.array("Indices")) {
        // The vertices must have been read by now, for the indices are checked against their
        // number. Without vertices any index at all is refused.
        auto triangles = read_triangles(*array, subpart.vertices.size());
        if (!triangles) return std::unexpected(triangles.error());
        subpart.triangles = std::move(*triangles);
    }
    return subpart;
}

Subpart::Listed read_listed(const Value& entry) {
    const auto number = [&](std::string_view name) {
        return static_cast<std::int32_t>(entry.integer(name).value_or(0));
    };
    return {number("numTriangleShapes"), number("numVertices"), number("flipAlternateTriangles") != 0,
            number("triangleOffset")};
}

Aabb box_round(const V3& a, const V3& b, const V3& c) {
    return {min(min(a, b), c), max(max(a, b), c)};
}

}  // namespace

// Has three outcomes: an error for what cannot be decoded, an empty optional for a file without
// such a shape, and otherwise the pack.
std::expected<std::optional<MeshPack>, std::string> mesh::parse(std::span<const std::uint8_t> bytes) {
    auto file = HavokFile::open(bytes);
    if (!file) return std::unexpected(file.error());
    const hkx::Object* shape_object = file->pack.first_object("hkpExtendedMeshShape");
    if (!shape_object) return std::nullopt;
    const auto shape = file->follow(shape_object->place, shape_object->class_name);
    if (!shape) return std::unexpected("undecodable mesh shape");
    const Value::Array* slots = shape->array("trianglesSubparts");
    if (!slots) return std::unexpected("mesh without subparts");

    MeshPack pack;
    // Optional, so that a slot no export has filled can be told at the end from a subpart without
    // triangles.
    std::vector<std::optional<Subpart>> subparts(slots->size());
    std::optional<hkx::Place> known_body;  // mostly all subparts name the same one
    for (const hkx::Object& object : file->pack.objects) {
        if (object.class_name != "HavokMaterialExport") continue;
        const auto material_export = file->follow(object.place, object.class_name);
        if (!material_export) return std::unexpected("undecodable material export");
        // A negative index becomes huge as an unsigned number, -1 for instance
        // 18446744073709551615, so the single comparison below refuses it too. A missing index
        // counts as slot 0.
        const auto slot = static_cast<std::uint64_t>(material_export->integer("SubpartIndex").value_or(0));
        if (slot >= subparts.size()) return std::unexpected("subpart index out of range");
        auto subpart = read_subpart(*file, *material_export);
        if (!subpart) return std::unexpected(subpart.error());
        subpart->listed = read_listed((*slots)[slot]);
        // Stored by slot, so the pack's order does not depend on the order of the objects in the
        // file. If two exports name one slot, the later one stays.
        subparts[slot] = std::move(*subpart);

        const auto body_place = material_export->pointer("rigidBody");
        // Skips the decoding when the body is the one read last. It has to stand at the end of the
        // loop, since `continue` passes over whatever follows.
        if (!body_place || body_place == known_body) continue;
        if (const auto body = file->follow(body_place, "hkpRigidBody")) {
            // Noted only after decoding succeeded. If exports name different bodies, the last one
            // decoded gives the pack its name and surface.
            known_body = body_place;
            const auto [friction, restitution] = surface_of(*body);
            pack.name = body->text("name");
            pack.friction = friction;
            pack.restitution = restitution;
        }
    }
    for (std::optional<Subpart>& subpart : subparts) {
        if (!subpart) return std::unexpected("subpart without material export");
        pack.subparts.push_back(std::move(*subpart));
    }
    return pack;
}

std::optional<SurfaceMesh> MeshPack::to_surface(const std::optional<Aabb>& region) const {
    constexpr std::uint32_t unused = std::numeric_limits<std::uint32_t>::max();
    std::vector<V3> vertices;
    std::vector<Triangle> triangles;
    std::vector<std::uint32_t> filter_words, materials;
    std::vector<std::uint32_t> new_places;  // of the subpart's vertices; those that no triangle needs are left out
    for (const Subpart& subpart : subparts) {
        // Starts afresh for each subpart, because indices count within their own subpart. Equal
        // vertices of two subparts therefore stay separate.
        new_places.assign(subpart.vertices.size(), unused);
        // Taken by value: the corners are renumbered below, and the pack must stay as it is for
        // another call with another region.
        for (Triangle triangle : subpart.triangles) {
            const auto corner = [&](int i) { return qv_base::at(subpart.vertices, triangle[i], "vertex"); };
            // Tests the triangle's box, not the triangle, so a slanted one near the region may be
            // kept though it does not touch it. What is kept is kept whole, not cut at the border.
            if (region && !region->overlaps(box_round(corner(0), corner(1), corner(2)))) continue;
            for (std::uint32_t& index : triangle) {
                std::uint32_t& place = qv_base::at(new_places, index, "vertex");
                // The first use of a vertex gives it the next free place. If the first triangle
                // kept is 5, 9, 2, it becomes 0, 1, 2, and a following 9, 5, 4 becomes 1, 0, 3.
                if (place == unused) {
                    place = static_cast<std::uint32_t>(vertices.size());
                    // `new_places` is as long as the subpart's vertices, so an index that fits
                    // there fits here.
                    vertices.push_back(subpart.vertices[index]);
                }
                index = place;
            }
            triangles.push_back(triangle);
            // One word and one material for each triangle kept, pushed together with it. A
            // triangle without them would shift those of all that follow.
            filter_words.push_back(subpart.filter_info);
            materials.push_back(subpart.material);
        }
    }
    if (triangles.empty()) return std::nullopt;
    auto mesh = qv_physics::Mesh(std::move(vertices), std::move(triangles)).with_tri_filter(std::move(filter_words));
    return SurfaceMesh{std::make_shared<const qv_physics::Mesh>(std::move(mesh)), std::move(materials)};
}

}  // namespace qv_driving
