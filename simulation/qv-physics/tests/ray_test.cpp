/*
 * Checks that a ray finds the first surface it enters, on each kind of shape and on a compound.
 * Each case gives a start and an end; ray_shape gets their difference and a limit of 1, so the
 * fraction counts from start to end. Fraction, normal and key are compared, or the lack of a hit.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "qv-physics/ray_shape.hpp"

namespace qv_physics {
namespace {

TEST(RayShape, FindsTheFirstSurface) {
    const Shape floor{std::make_shared<const Mesh>(std::vector<V3>{{-5, 0, -5}, {5, 0, -5}, {5, 0, 5}, {-5, 0, 5}},
                                                   std::vector<Mesh::Triangle>{{0, 2, 1}, {0, 3, 2}})};
    const Shape ball{Sphere{1}}, cube{Box{{1, 1, 1}}}, cylinder{Cylinder{1, 0.5f}};
    const Shape capsule{Capsule{{0, 0, 0}, {0, 2, 0}, 0.5f}};
    const Shape hull{std::make_shared<const Poly>(Poly::cuboid({1, 2, 3}))};
    const float half = std::sqrt(0.5f);
    const Quat quarter_about_z{0, 0, half, half};  // takes x to y
    // The turned hull has its half extent of 1 along y and its centre at y 1, so its lid is at 2.
    // The ray falls 12 from y 5 and meets it after 3 / 12 = 0.25. The ball is listed first but
    // lies lower: the nearest child must win, not the first.
    const Shape stack{Compound{{ball, {{}, {0, -4, 0}}}, {hull, {quarter_about_z, {0, 1, 0}}}}};

    struct Case {
        const char* name;
        Shape shape;
        V3 start, end;
        std::optional<ShapeHit> hit;
    };
    // Normals face the start of the ray, so the floor hit from below answers with a downward one.
    // A ray that starts inside a solid finds nothing, and neither does one without length or one
    // that runs within the floor's plane.
    const Case cases[] = {
        {"floor", floor, {0.2f, 5, 0.1f}, {0.2f, -5, 0.1f}, {{0.5f, {0, 1, 0}, 0}}},
        {"floor, other triangle", floor, {0.1f, 5, 0.2f}, {0.1f, -5, 0.2f}, {{0.5f, {0, 1, 0}, 1}}},
        {"floor from below", floor, {0.1f, -1, 0.2f}, {0.1f, 3, 0.2f}, {{0.25f, {0, -1, 0}, 1}}},
        {"floor edge-on", floor, {-9, 0, 0}, {9, 0, 0}, {}},
        {"beside the floor", floor, {5.1f, 5, 0}, {5.1f, -5, 0}, {}},
        {"short of the floor", floor, {0, 5, 1}, {0, 0.1f, 1}, {}},
        {"ball", ball, {-3, 0, 0}, {1, 0, 0}, {{0.5f, {-1, 0, 0}}}},
        {"ball from inside", ball, {0.5f, 0, 0}, {9, 0, 0}, {}},
        {"ball behind", ball, {3, 0, 0}, {9, 0, 0}, {}},
        {"ball without a direction", ball, {-3, 0, 0}, {-3, 0, 0}, {}},
        {"box", cube, {0.5f, 0, 3}, {0.5f, 0, -1}, {{0.5f, {0, 0, 1}}}},
        {"box from inside", cube, {0.5f, 0, 0}, {0.5f, 0, -5}, {}},
        {"past the corner of a box", cube, {-2.1f, 0, 0}, {0, 2.1f, 0}, {}},
        {"cylinder's lid", cylinder, {0.2f, 3, 0}, {0.2f, -1, 0}, {{0.5f, {0, 1, 0}}}},
        {"cylinder's side", cylinder, {2.5f, 0.5f, 0}, {-1.5f, 0.5f, 0}, {{0.5f, {1, 0, 0}}}},
        {"cylinder from inside", cylinder, {0, 0, 0}, {0, 5, 0}, {}},
        {"capsule's end", capsule, {0, 4.5f, 0}, {0, 0.5f, 0}, {{0.5f, {0, 1, 0}}}},
        {"past a capsule", capsule, {0.51f, 4, 0}, {0.51f, -4, 0}, {}},
        {"polytope, aslant", hull, {-2, 0, 0}, {0, 1, 1}, {{0.5f, {-1, 0, 0}}}},
        {"turned child before another", stack, {0.5f, 5, 0}, {0.5f, -7, 0}, {{0.25f, {0, 1, 0}}}},
    };
    for (const Case& given : cases) {
        SCOPED_TRACE(given.name);
        const auto hit = ray_shape(given.shape, given.start, given.end - given.start, 1);
        ASSERT_EQ(hit.has_value(), given.hit.has_value());
        if (!hit) continue;
        EXPECT_NEAR(hit->fraction, given.hit->fraction, 1e-5f);
        EXPECT_LT(length(hit->normal - given.hit->normal), 1e-5f);
        EXPECT_EQ(hit->key, given.hit->key);
    }
}

}  // namespace
}  // namespace qv_physics
