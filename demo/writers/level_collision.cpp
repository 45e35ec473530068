/*
 * Turns the level's triangle mesh and its loose or fixed props into Havok packfiles. Both writers
 * fill a Havok object with the class table first, then add objects from the inside out, because
 * add returns the handle by which a later object refers to an earlier one: shape, then body, then
 * whatever names the body. The bytes come from write() at the very end. Props go through
 * ShapeWriter, which picks the shape class by the alternative that the variant holds.
 */
#include "writers/level_collision.hpp"

#include <algorithm>
#include <optional>

#include "writers/havok.hpp"

namespace demo {
namespace {

constexpr float prop_friction = 0.5f;

// The fourth number of each vertex is 0, so two points become eight numbers.
std::vector<float> four_numbers_each(const std::vector<Point>& points) {
    std::vector<float> numbers;
    numbers.reserve(points.size() * 4);
    for (const auto& [x, y, z] : points) numbers.insert(numbers.end(), {x, y, z, 0});
    return numbers;
}

// Without vertices it is empty and lies at 0.
Box box_around(const std::vector<CollisionSubpart>& subparts) {
    // Starts from the first vertex and not from a default box, which would draw the origin into a
    // mesh that lies far from it.
    std::optional<Box> box;
    for (const CollisionSubpart& subpart : subparts) {
        for (const Point& vertex : subpart.vertices) {
            if (!box) box = Box{vertex, vertex};
            box->include(vertex);
        }
    }
    return box.value_or(Box{});
}

HavokValue vector(const Point& point) {
    return {point[0], point[1], point[2]};
}

// Three rotation columns and the position.
HavokValue transform_of(const Prop& prop) {
    const auto& [x, y, z] = prop.axes;
    const Point& at = prop.position;
    // The fourth number is 0 in the columns, which are directions, and 1 in the position. A
    // default Prop gives the identity, which is what the level's mesh uses.
    return {x[0], x[1], x[2], 0, y[0], y[1], y[2], 0, z[0], z[1], z[2], 0, at[0], at[1], at[2], 1};
}

// Adds the object that describes a prop's shape.
struct ShapeWriter {
    Havok& pack;

    HavokObject operator()(const BoxProp& box) const {
        return pack.add("hkpBoxShape", {{"halfExtents", vector(box.half_extents)}});
    }
    HavokObject operator()(const CylinderProp& cylinder) const {
        return pack.add("hkpCylinderShape", {{"vertexA", {0, cylinder.half_height, 0}},
                                             {"vertexB", {0, -cylinder.half_height, 0}},
                                             {"cylRadius", cylinder.radius}});
    }
    HavokObject operator()(const ConvexProp& convex) const {
        HavokValue::List groups;  // four points each; the last one is filled up with the last point
        // Five points make two groups, 0 1 2 3 and 4 4 4 4, while numVertices stays 5. Without
        // points the loop does not run, so size() - 1 is never taken of 0.
        for (std::size_t first = 0; first < convex.points.size(); first += 4) {
            std::array<Point, 4> p;
            for (std::size_t i = 0; i < 4; ++i) p[i] = convex.points[std::min(first + i, convex.points.size() - 1)];
            // A group is turned on its side: first the x of all four points, then their y, then
            // their z.
            groups.push_back(Struct{{"x", {p[0][0], p[1][0], p[2][0], p[3][0]}},
                                    {"y", {p[0][1], p[1][1], p[2][1], p[3][1]}},
                                    {"z", {p[0][2], p[1][2], p[2][2], p[3][2]}}});
        }
        return pack.add("hkpConvexVerticesShape",
                        {{"numVertices", convex.points.size()}, {"rotatedVertices", std::move(groups)}});
    }
    // Sets no members; rigid_bodies has declared the class beforehand.
    HavokObject operator()(const UnknownProp& unknown) const { return pack.add(unknown.class_name); }
};

const char* motion_name(PropMotion motion) {
    switch (motion) {
        case PropMotion::fixed:
            return "MOTION_FIXED";
        case PropMotion::loose:
            return "MOTION_DYNAMIC";
        case PropMotion::keyframed:
            return "MOTION_KEYFRAMED";
    }
    // Reached only by a value that is none of the enumerators.
    return "";
}

}  // namespace

CollisionSubpart& CollisionSubpart::grid(Point corner, Point side, Point other_side, std::uint32_t cells) {
    // Indices count from the vertices already there, so several grids can be put into one subpart.
    const auto first = static_cast<std::uint32_t>(vertices.size());
    const std::uint32_t row = cells + 1;
    for (std::uint32_t j = 0; j <= cells; ++j) {
        for (std::uint32_t i = 0; i <= cells; ++i) {
            // The cells must be at least 1, as they are the divisor here. Dividing anew for each
            // vertex, not adding up steps, makes the last one exactly 1.
            const float u = static_cast<float>(i) / static_cast<float>(cells);
            const float v = static_cast<float>(j) / static_cast<float>(cells);
            vertices.push_back(corner + u * side + v * other_side);
        }
    }
    for (std::uint32_t j = 0; j < cells; ++j) {
        for (std::uint32_t i = 0; i < cells; ++i) {
            // With one cell in an empty subpart a row has 2 vertices, and the triangles are 0 1 3
            // and 0 3 2. Neighbouring cells share their vertices.
            const std::uint32_t here = first + j * row + i;
            indices.insert(indices.end(), {here, here + 1, here + row + 1, here, here + row + 1, here + row});
        }
    }
    return *this;
}

Bytes level_collision(const std::vector<CollisionSubpart>& subparts, float friction) {
    Havok pack(havok_physics_classes());
    const Box box = box_around(subparts);
    HavokValue::List subpart_counts;
    for (const CollisionSubpart& subpart : subparts)
        subpart_counts.push_back(
            Struct{{"numTriangleShapes", subpart.indices.size() / 3}, {"numVertices", subpart.vertices.size()}});
    // The box is stored as center and half size: from 2 to 10 along an axis gives 6 and 4.
    const HavokObject mesh = pack.add("hkpExtendedMeshShape", {{"aabbCenter", vector(0.5f * (box.low + box.high))},
                                                               {"aabbHalfExtents", vector(0.5f * (box.high - box.low))},
                                                               {"trianglesSubparts", std::move(subpart_counts)}});
    const HavokObject body = pack.add(
        "hkpRigidBody",
        {{"name", "level"},
         {"collidable", Struct{{"shape", mesh}}},
         {"material", Struct{{"friction", friction}}},
         {"motion", Struct{{"type", "MOTION_FIXED"}, {"motionState", Struct{{"transform", transform_of({})}}}}}});
    // The mesh object holds only counts; the vertices and indices themselves go into one export
    // object for each subpart. SubpartIndex ties it to the entry at the same place in
    // trianglesSubparts, so both loops must keep the same order.
    for (std::size_t index = 0; index < subparts.size(); ++index) {
        const CollisionSubpart& subpart = subparts[index];
        const HavokObject material =
            pack.add("cHavokMeshMaterial", {{"filterInfo", subpart.filter_info}, {"type", subpart.material}});
        pack.add("HavokMaterialExport", {{"SubpartIndex", index},
                                         {"Vertices", four_numbers_each(subpart.vertices)},
                                         {"Indices", subpart.indices},
                                         {"MeshMaterial", material},
                                         {"rigidBody", body}});
    }
    return pack.write();
}

Bytes rigid_bodies(const std::vector<Prop>& props) {
    // The unknown classes must be in the table before it is moved into the packfile. As children
    // of hkpShape they can stand where a body expects a shape. Two props of the same class just
    // add the same description twice.
    std::vector<HavokClass> classes = havok_physics_classes();
    for (const Prop& prop : props)
        if (const auto* unknown = std::get_if<UnknownProp>(&prop.shape))
            classes.push_back({unknown->class_name, "hkpShape"});

    Havok pack(std::move(classes));
    for (const Prop& prop : props) {
        const HavokObject shape = std::visit(ShapeWriter{pack}, prop.shape);
        // Stored as one over the mass: 4 kg gives 0.25. A mass of 0 or less gives 0, which is how
        // an immovable body is expressed.
        const float inverse_mass = prop.mass > 0 ? 1 / prop.mass : 0;
        pack.add("hkpRigidBody", {{"name", prop.name},
                                  {"collidable", Struct{{"shape", shape}}},
                                  {"material", Struct{{"friction", prop_friction}}},
                                  {"motion", Struct{{"type", motion_name(prop.motion)},
                                                    {"motionState", Struct{{"transform", transform_of(prop)}}},
                                                    {"inertiaAndMassInv", {0, 0, 0, inverse_mass}}}}});
    }
    return pack.write();
}

}  // namespace demo
