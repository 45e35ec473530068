/*
 * Works out boxes and moments of inertia for the collision forms, builds triangle meshes with
 * their search tree, and cuts oriented boxes to a region. A shape's local box comes from a visitor
 * over its variant; for a compound, that visitor asks the children's shapes again, so nesting is
 * handled by recursion. The world box and the fallback inertia both start from that local box.
 * Mesh corner indices are checked during construction, and later reads rely on it.
 */
#include "qv-physics/shape.hpp"

#include <cmath>
#include <numbers>
#include <string>
#include <utility>

#include "qv-base/fatal.hpp"

namespace qv_physics {
namespace {

constexpr float pi = std::numbers::pi_v<float>;

V3 cube(float size) {
    return {size, size, size};
}

// Uses half extents, so the divisor is 3 where full edge lengths would need 12. Half extents of 1
// and a mass of 3 give 3 / 3 * (1 + 1) = 2 about each axis.
V3 box_inertia(const V3& half, float mass) {
    const V3 square = multiply(half, half);
    return mass / 3 * V3{square.y + square.z, square.x + square.z, square.x + square.y};
}

V3 capsule_inertia(const Capsule& capsule, float mass) {
    const V3 along = capsule.b - capsule.a;
    const float size = length(along);
    const float radius = capsule.radius;

    const float ends_volume = 4.0f / 3.0f * pi * radius * radius * radius;
    const float middle_volume = pi * radius * radius * size;
    // The density is uniform, so the mass is shared out by volume. With radius 1 and 4/3 between
    // the end points, both volumes are 4/3 pi and each part gets half.
    const float ends = mass * ends_volume / (ends_volume + middle_volume);
    const float middle = mass * middle_volume / (ends_volume + middle_volume);

    const float arm = size / 2 + 3 * radius / 8;  // to the centre of mass of a half ball
    const float about_axis = middle * radius * radius / 2 + 0.4f * ends * radius * radius;
    const float across =
        ends * (arm * arm + 0.4f * radius * radius) + middle * (size * size + 3 * radius * radius) / 12;

    const float x = std::abs(along.x);
    const float y = std::abs(along.y);
    const float z = std::abs(along.z);
    // A diagonal can only describe a capsule along one of the local axes, so a slanted one is
    // treated as lying along its largest component. Ties go to x first, then y.
    if (x >= y && x >= z) return {about_axis, across, across};
    if (y >= z) return {across, about_axis, across};
    return {across, across, about_axis};
}

// One overload for each alternative of Shape::form: a form added there without one here does not
// compile.
struct LocalBox {
    Aabb operator()(const Sphere& sphere) const { return {-cube(sphere.radius), cube(sphere.radius)}; }
    Aabb operator()(const Capsule& capsule) const {
        return Aabb{min(capsule.a, capsule.b), max(capsule.a, capsule.b)}.widened(capsule.radius);
    }
    Aabb operator()(const Box& box) const { return {-box.half_extents, box.half_extents}; }
    Aabb operator()(const Cylinder& cylinder) const {
        const V3 half{cylinder.radius, cylinder.half_height, cylinder.radius};
        return {-half, half};
    }
    Aabb operator()(const Convex& poly) const { return poly->aabb(); }
    Aabb operator()(const SharedMesh& mesh) const {
        return mesh->bvh.nodes.empty() ? Aabb{} : mesh->bvh.nodes.front().box;
    }
    Aabb operator()(const Compound& children) const {
        if (children.empty()) return {};
        const auto placed = [](const Child& child) { return child.shape.local_aabb().transformed(child.placement); };
        // Starts from a real child, so that the extent of a default box never enters the union.
        Aabb box = placed(children.front());
        for (const Child& child : children) box = box.united(placed(child));
        return box;
    }
};

}  // namespace

Mesh::Mesh(std::vector<V3> all_vertices, std::vector<Triangle> all_triangles)
    : vertices(std::move(all_vertices)), triangles(std::move(all_triangles)) {
    std::vector<Aabb> boxes;
    boxes.reserve(triangles.size());
    for (const Triangle& triangle : triangles) {
        const auto corner = [&](int index) { return qv_base::at(vertices, triangle[index], "vertex"); };
        const V3 a = corner(0);
        const V3 b = corner(1);
        const V3 c = corner(2);
        boxes.push_back({min(min(a, b), c), max(max(a, b), c)});
    }
    bvh = Bvh::build(std::move(boxes));
}

// Callable on a temporary or moved mesh only, because it hands the mesh on by moving it. An empty
// list passes only if there are no triangles.
Mesh Mesh::with_tri_filter(std::vector<std::uint32_t> words) && {
    if (words.size() != triangles.size()) {
        qv_base::fatal(std::to_string(words.size()) + " filter words for " + std::to_string(triangles.size()) +
                       " triangles");
    }
    tri_filter = std::move(words);
    return std::move(*this);
}

// Only the triangle's index is checked here. Whoever changes the public lists after construction
// must keep the corner indices within `vertices`.
std::array<V3, 3> Mesh::tri(std::uint32_t index) const {
    const auto [a, b, c] = qv_base::at(triangles, index, "triangle");
    return {vertices[a], vertices[b], vertices[c]};
}

std::optional<Shape> Shape::hull(std::span<const V3> points) {
    std::optional<Poly> poly = Poly::hull(points);
    if (!poly) return std::nullopt;
    std::optional<Shape> shape(std::in_place);
    // The hull is shared and constant, so copies of the shape point to the same one.
    shape->form = std::make_shared<const Poly>(std::move(*poly));
    return shape;
}

Aabb Shape::local_aabb() const {
    return std::visit(LocalBox{}, form);
}

Aabb Shape::aabb(const Tf& placement) const {
    const Aabb local = local_aabb();
    // A ball looks the same however it is turned. Rotating its box would only widen it: a half
    // size of 1 turned by 45 degrees reaches 1.41.
    if (kind() == ShapeKind::Sphere) return {placement.p + local.min, placement.p + local.max};
    return local.transformed(placement);
}

V3 Shape::inertia_diag(float mass) const {
    if (const auto* sphere = std::get_if<Sphere>(&form)) return cube(0.4f * mass * sphere->radius * sphere->radius);
    if (const auto* capsule = std::get_if<Capsule>(&form)) return capsule_inertia(*capsule, mass);
    if (const auto* cylinder = std::get_if<Cylinder>(&form)) {
        const float radius_squared = cylinder->radius * cylinder->radius;
        const float height_squared = cylinder->half_height * cylinder->half_height;
        // 4 * height_squared is the square of the full height. Mass 12 with radius and half height
        // 1 gives 7 across and 6 about y.
        const float across = mass * (4 * height_squared + 3 * radius_squared) / 12;
        return {across, mass * radius_squared / 2, across};
    }
    return box_inertia(local_aabb().half_extents(), mass);  // for uneven shapes, that of a solid box around them
}

std::optional<PlacedBox> clip_box(const V3& half_extents, const Tf& placement, const Aabb& region) {
    // For a turned box this is the region's enclosing box in the local frame, so the result may
    // reach beyond the region. Example without a turn: half extent 1 at x = 5 and a region from
    // 5.5 to 9 give local 0.5 to 1, hence half extent 0.25 centred at 5.75. Boxes that merely
    // touch give one of zero thickness.
    const Aabb local_region = region.transformed(placement.inverse());
    const V3 low = max(local_region.min, -half_extents);
    const V3 high = min(local_region.max, half_extents);
    if (low.x > high.x || low.y > high.y || low.z > high.z) return std::nullopt;
    const Aabb rest{low, high};
    return PlacedBox{rest.half_extents(), {placement.q, placement.apply(rest.centre())}};
}

}  // namespace qv_physics
