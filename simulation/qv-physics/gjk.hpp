#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <optional>
#include <span>

#include "qv-physics/math.hpp"
#include "qv-physics/poly.hpp"
#include "qv-physics/shape.hpp"

// The general convex solver: how far two convex shapes are apart, or how deep one is in the other, and where a ray
// meets one. It serves the round shapes; polytopes among themselves have a test of their own.
namespace qv_physics::gjk {

// A convex shape as the solver sees it: a core with sharp edges, wrapped in a layer of the thickness `rounding`. While
// only the layers overlap, the answer is exact and quick.
struct Solid {
    enum class Core : std::uint8_t { Points, Box, Cylinder };

    Core core = Core::Points;
    std::array<V3, 3> corners;  // Points: a point, a segment or a triangle ...
    std::uint32_t corner_count = 0;
    const Poly* poly = nullptr;  // ... or a polytope, which outlives the solid
    V3 half_extents;             // Box, and Cylinder along y with its radius on the other two axes
    float rounding = 0;

    static Solid of(const Shape& shape);  // any but a mesh or a compound
    static Solid triangle(const std::array<V3, 3>& corners);

    std::span<const V3> points() const;
    bool is_ball() const { return corner_count == 1; }

    // A surface point that was found while the solid was tilted a little, moved to where the untilted solid has the
    // normal `normal`. Local frame. A flat side keeps its points; a round one would be touched beside its lowest line,
    // and a cylinder that lies on such contacts starts to roll.
    V3 untilted_point(const V3& point, const V3& tilted_normal, const V3& normal) const;
};

struct Contact {
    V3 normal;           // unit, from A to B
    float distance = 0;  // along the normal, negative when the solids overlap
    V3 on_a, on_b;       // the surface points
};

// Nothing when the solids are farther apart than `reach`. A guess of the normal makes it quicker.
std::optional<Contact> convex_contact(const Solid& a, const Tf& placement_a, const Solid& b, const Tf& placement_b,
                                      float reach = std::numeric_limits<float>::infinity(),
                                      const V3& normal_guess = {});

struct RayContact {
    float fraction = 0;
    V3 normal;  // unit, outwards
};

// Where the ray start + fraction * direction enters the solid, in the solid's frame. Nothing when it starts inside.
std::optional<RayContact> ray_convex(const Solid& solid, const V3& start, const V3& direction, float max_fraction);

}  // namespace qv_physics::gjk
