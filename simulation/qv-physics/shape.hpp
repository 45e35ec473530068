#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <variant>
#include <vector>

#include "qv-physics/bvh.hpp"
#include "qv-physics/math.hpp"
#include "qv-physics/poly.hpp"

namespace qv_physics {

// A triangle mesh: the level's ground and walls. Its indices are checked once, when it is made.
struct Mesh {
    using Triangle = std::array<std::uint32_t, 3>;

    std::vector<V3> vertices;
    std::vector<Triangle> triangles;
    Bvh bvh;

    // One collision filter word per triangle, or none. They speak for a body whose own word is `mesh_decides`.
    std::vector<std::uint32_t> tri_filter;

    Mesh() = default;
    Mesh(std::vector<V3> vertices, std::vector<Triangle> triangles);
    Mesh with_tri_filter(std::vector<std::uint32_t> words) &&;  // as many words as triangles

    std::array<V3, 3> tri(std::uint32_t index) const;
};

// In the order of Shape::form.
enum class ShapeKind : std::uint8_t { Sphere, Capsule, Box, Cylinder, Convex, Mesh, Compound };

struct Child;

struct Sphere {
    float radius = 0;
};

struct Capsule {
    V3 a, b;
    float radius = 0;
};

struct Box {
    V3 half_extents;
};

struct Cylinder {  // stands along y, centred
    float half_height = 0;
    float radius = 0;
};

using Convex = std::shared_ptr<const Poly>;
using SharedMesh = std::shared_ptr<const Mesh>;
using Compound = std::vector<Child>;

// What a body collides with, in the body's own frame.
struct Shape {
    std::variant<Sphere, Capsule, Box, Cylinder, Convex, SharedMesh, Compound> form;

    ShapeKind kind() const { return static_cast<ShapeKind>(form.index()); }

    static std::optional<Shape> hull(std::span<const V3> points);

    Aabb local_aabb() const;
    Aabb aabb(const Tf& placement) const;
    V3 inertia_diag(float mass) const;  // principal moments about the local axes, kg m2
};

struct Child {
    Shape shape;
    Tf placement;
};

struct PlacedBox {
    V3 half_extents;
    Tf placement;
};

// The part of an oriented box that lies inside a world region, as a smaller box turned the same way.
std::optional<PlacedBox> clip_box(const V3& half_extents, const Tf& placement, const Aabb& region);

}  // namespace qv_physics
