/*
 * Writes collision files and reads them back through PackfileView, finding members by name through
 * the class descriptions inside the file rather than by fixed offsets. The level's test combines a
 * generated grid with a handmade triangle, so that counts, order and bounds can be told apart. The
 * grid's winding is tested without any file, and the last test covers loose props.
 */
#include "writers/level_collision.hpp"

#include <gtest/gtest.h>

#include "packfile_view.hpp"

namespace demo {
namespace {

TEST(LevelCollision, HoldsEverySubpartWithItsMaterial) {
    std::vector<CollisionSubpart> subparts(2);
    // Two steps along each side give 3 * 3 = 9 vertices and 2 * 2 * 2 = 8 triangles.
    subparts[0].grid({0, 0, 0}, {0, 0, 20}, {40, 0, 0}, 2);
    subparts[1] = {
        .vertices = {{0, 4, 0}, {0, 4, 1}, {1, 8, 0}}, .indices = {0, 1, 2}, .material = 13, .filter_info = 12};
    const Bytes file = level_collision(subparts);
    const PackfileView view(file);

    const auto mesh = view.object("hkpExtendedMeshShape");
    const auto half_extents = view.member(mesh, "hkpExtendedMeshShape", "aabbHalfExtents");
    // The box spans both subparts: x runs from 0 to 40, which the grid sets, and y from 0 to 8,
    // which only the single triangle reaches.
    EXPECT_EQ(view.f32(half_extents, 0), 20.f);
    EXPECT_EQ(view.f32(half_extents, 4), 4.f);
    const auto parts = view.member(mesh, "hkpExtendedMeshShape", "trianglesSubparts");
    EXPECT_EQ(view.u32(parts, 4), 2u);
    EXPECT_EQ(view.u32(view.follow(parts)), 8u);

    const auto vertices = view.member(view.object("HavokMaterialExport"), "HavokMaterialExport", "Vertices");
    EXPECT_EQ(view.u32(vertices, 4), 9u);
    // A vertex takes 16 bytes, so this is the x of the ninth and last one, the corner at the far
    // end of both sides.
    EXPECT_EQ(view.f32(view.follow(vertices), 16 * 8), 40.f);

    // The exports come in the order of the subparts, and SubpartIndex ties each to its part of the
    // mesh.
    const auto second = view.object("HavokMaterialExport", 1);
    EXPECT_EQ(view.u32(view.member(second, "HavokMaterialExport", "SubpartIndex")), 1u);
    EXPECT_EQ(view.u32(view.follow(view.member(second, "HavokMaterialExport", "Indices")), 8), 2u);
    const auto material = view.follow(view.member(second, "HavokMaterialExport", "MeshMaterial"));
    EXPECT_EQ(view.u32(view.member(material, "cHavokMeshMaterial", "type")), 13u);
    EXPECT_EQ(view.u32(view.member(material, "cHavokMeshMaterial", "filterInfo")), 12u);
}

TEST(LevelCollision, GridFacesWhereItsSidesPoint) {
    CollisionSubpart floor;
    floor.grid({0, 0, 0}, {0, 0, 1}, {1, 0, 0}, 3);
    // 3 * 3 squares of two triangles are 18, with three indices each.
    ASSERT_EQ(floor.indices.size(), 3u * 18);
    for (std::size_t i = 0; i < floor.indices.size(); i += 3) {
        const Point& a = floor.vertices[floor.indices[i]];
        const Point& b = floor.vertices[floor.indices[i + 1]];
        const Point& c = floor.vertices[floor.indices[i + 2]];
        // This is the y of the cross product (b - a) x (c - a). The sides (0, 0, 1) x (1, 0, 0)
        // give (0, 1, 0), so it must be positive; a triangle without area gives 0 and fails too.
        EXPECT_GT((b[2] - a[2]) * (c[0] - a[0]) - (b[0] - a[0]) * (c[2] - a[2]), 0)
            << "triangle " << i / 3 << " faces down";
    }
}

TEST(RigidBodies, PropsCarryShapePoseAndMass) {
    const Bytes file = rigid_bodies({
        {.name = "crate", .shape = BoxProp{{1, 2, 3}}, .position = {7, 8, 9}, .motion = PropMotion::loose, .mass = 4},
        {.name = "stone", .shape = ConvexProp{{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {5, 6, 7}}}},
        {.name = "riddle", .shape = UnknownProp{"hkpRiddleShape"}},
    });
    const PackfileView view(file);

    const auto crate = view.object("hkpRigidBody");
    EXPECT_EQ(view.text(view.follow(view.member(crate, "hkpRigidBody", "name"))), "crate");
    // The pointer to the shape is the first thing in the collidable, so following the member's own
    // place is enough.
    EXPECT_EQ(view.follow(view.member(crate, "hkpRigidBody", "collidable")), view.object("hkpBoxShape"));
    const auto motion = view.member(crate, "hkpRigidBody", "motion");
    // The fourth number is the inverse of the mass, 1 / 4.
    EXPECT_EQ(view.f32(view.member(motion, "hkpMotion", "inertiaAndMassInv"), 12), 0.25f);
    const auto transform = view.member(motion, "hkpMotion", "motionState");
    // The transform is 16 floats. Number 5 is on the diagonal of the rotation, 1 when nothing is
    // turned, and 12 to 14 are the position.
    EXPECT_EQ(view.f32(transform, 4 * 5), 1.f);
    EXPECT_EQ(view.f32(transform, 4 * 14), 9.f);

    const auto hull = view.object("hkpConvexVerticesShape");
    EXPECT_EQ(view.u32(view.member(hull, "hkpConvexVerticesShape", "numVertices")), 5u);
    const auto points = view.member(hull, "hkpConvexVerticesShape", "rotatedVertices");
    // Points are stored in fours, as a vector of x, one of y and one of z, 48 bytes in all. Five
    // points need two such blocks, and the y of the fifth is at 48 + 16.
    EXPECT_EQ(view.u32(points, 4), 2u);
    EXPECT_EQ(view.f32(view.follow(points), 48 + 16), 6.f);

    const auto riddle = view.object("hkpRigidBody", 2);
    EXPECT_EQ(view.follow(view.member(riddle, "hkpRigidBody", "collidable")), view.object("hkpRiddleShape"));
}

}  // namespace
}  // namespace demo
