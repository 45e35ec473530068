/*
 * Checks the contacts that the narrow phase finds between two placed shapes, and the distances of
 * the convex solver. Tests of shape pairs go through the local collide helper, which starts with
 * an empty list and a fixed margin, and compare the contacts with values worked out by hand.
 * Normals point from the first shape to the second, a negative separation is an overlap, and a
 * position lies midway between the two surfaces. The solver's test places random convex shapes
 * instead and holds the answers against reach, which gets a shape's extent by formula.
 */
#include "qv-physics/narrow.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "qv-physics/gjk.hpp"

namespace qv_physics {
namespace {

// Shapes this far apart or less still give contacts: two balls do at a gap of 0.01, but not at
// 0.06.
constexpr float margin = 0.05f;

Shape box(float x, float y, float z) {
    return {Box{{x, y, z}}};
}

// A square floor at y 0 around `centre`, of two triangles that face up.
Shape floor_at(const V3& centre, float half = 5) {
    std::vector<V3> corners;
    for (const V3& corner : {V3{-half, 0, -half}, {half, 0, -half}, {half, 0, half}, {-half, 0, half}}) {
        corners.push_back(corner + centre);
    }
    // The triangles share the diagonal from corner 0 to corner 2, where x equals z as seen from
    // the centre. Triangle 0 is the half with the larger x, triangle 1 the half with the larger z.
    // The tests of keys and of seams depend on this split.
    return {std::make_shared<const Mesh>(corners, std::vector<Mesh::Triangle>{{0, 2, 1}, {0, 3, 2}})};
}

// The axis must have length 1, or the quaternion will not have it either.
Quat turned(const V3& axis, float angle) {
    const V3 part = axis * std::sin(angle / 2);
    return {part.x, part.y, part.z, std::cos(angle / 2)};
}

std::vector<RawContact> collide(const Shape& a, const Tf& placement_a, const Shape& b, const Tf& placement_b = {}) {
    std::vector<RawContact> contacts;
    narrow::collide(a, placement_a, b, placement_b, margin, contacts);
    return contacts;
}

testing::AssertionResult is_near(const V3& actual, const V3& expected, float tolerance) {
    if (length(actual - expected) <= tolerance) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "(" << actual.x << ", " << actual.y << ", " << actual.z << ")";
}

TEST(NarrowPhase, CubeOnFloorTouchesWithItsFourCorners) {
    // Also where the steps between two floats are 0.1 mm.
    for (const V3& place : {V3{0, 0, 0}, V3{2048, 0, -1024}}) {
        const Shape cube = box(0.5f, 0.5f, 0.5f), floor = floor_at(place);
        // The underside is at 0.49 - 0.5 = -0.01, so each contact lies at half of that. Heights
        // stay near 0 even at the far place and can be held to 1e-6; x and z, with their coarser
        // floats, only to 1e-4.
        const Tf placement{{}, place + V3{0.25f, 0.49f, 0}};

        const auto contacts = collide(cube, placement, floor);
        ASSERT_EQ(contacts.size(), 4u);
        for (const RawContact& contact : contacts) {
            EXPECT_NEAR(contact.separation, -0.01f, 1e-6f);
            EXPECT_TRUE(is_near(contact.normal, {0, -1, 0}, 1e-6f));
            EXPECT_NEAR(std::abs(contact.position.x - placement.p.x), 0.5f, 1e-4f);
            EXPECT_NEAR(std::abs(contact.position.z - placement.p.z), 0.5f, 1e-4f);
            EXPECT_NEAR(contact.position.y, -0.005f, 1e-6f);
            EXPECT_EQ(contact.key_a, 0u);
            EXPECT_LE(contact.key_b, 1u);
        }

        // Swapping the shapes must keep the contacts in the same order, since they are compared by
        // index.
        const auto swapped = collide(floor, {}, cube, placement);
        ASSERT_EQ(swapped.size(), 4u);
        for (std::size_t i = 0; i < 4; ++i) {
            EXPECT_EQ(swapped[i].normal, -contacts[i].normal);
            EXPECT_EQ(swapped[i].key_a, contacts[i].key_b);
        }
    }
}

TEST(NarrowPhase, SinglePointContacts) {
    const Shape ball{Sphere{1}}, capsule{Capsule{{0, 0, 0}, {0, 2, 0}, 0.5f}}, cube = box(1, 1, 1);
    const float quarter = 3.14159265f / 4, edge = std::sqrt(2.0f);
    struct Case {
        const char* name;
        Shape a;
        Tf placement_a;
        Shape b;
        Tf placement_b;
        float separation;
        V3 normal, position;
    };
    // Balls in one place have no direction between them, so up is expected, with both radii as the
    // depth. The ball inside the box is 0.25 under the lid and has its radius of 1 to go as well:
    // -1.25, midway between its lowest point at -0.25 and the lid at 1, so at 0.375. Each turned
    // cube reaches sqrt(2) towards the other, which leaves an overlap of 0.01. On the seam both
    // triangles meet the ball at one point, and a single contact must remain.
    const Case cases[] = {
        {"balls in one place", ball, {}, ball, {}, -2, {0, 1, 0}, {0, 0, 0}},
        {"balls side by side", ball, {}, ball, {{}, {2.01f, 0, 0}}, 0.01f, {1, 0, 0}, {1.005f, 0, 0}},
        {"ball inside a box", ball, {{}, {0, 0.75f, 0}}, cube, {}, -1.25f, {0, -1, 0}, {0, 0.375f, 0}},
        {"ball on the border of a box", ball, {{}, {0, 1, 0}}, cube, {}, -1, {0, -1, 0}, {0, 0.5f, 0}},
        {"ball at the corner of a box",
         ball,
         {{}, {1.5f, 1.5f, 1.5f}},
         cube,
         {},
         std::sqrt(0.75f) - 1,
         V3{-1, -1, -1} * std::sqrt(1 / 3.0f),
         V3{1, 1, 1} + V3{-1, -1, -1} * (std::sqrt(1 / 3.0f) * (1 - std::sqrt(0.75f)) / 2)},
        {"crossed edges of two boxes",
         cube,
         {turned({1, 0, 0}, quarter), {}},
         cube,
         {turned({0, 0, 1}, quarter), {0, 2 * edge - 0.01f, 0}},
         -0.01f,
         {0, 1, 0},
         {0, edge - 0.005f, 0}},
        {"ball on a floor", ball, {{}, {1, 0.98f, 2}}, floor_at({}), {}, -0.02f, {0, -1, 0}, {1, -0.01f, 2}},
        {"ball on the seam of a floor",
         ball,
         {{}, {1, 0.98f, 1}},
         floor_at({}),
         {},
         -0.02f,
         {0, -1, 0},
         {1, -0.01f, 1}},
    };
    for (const Case& given : cases) {
        SCOPED_TRACE(given.name);
        const auto contacts = collide(given.a, given.placement_a, given.b, given.placement_b);
        ASSERT_EQ(contacts.size(), 1u);
        EXPECT_NEAR(contacts[0].separation, given.separation, 2e-6f);
        EXPECT_TRUE(is_near(contacts[0].normal, given.normal, 2e-6f));
        EXPECT_TRUE(is_near(contacts[0].position, given.position, 2e-6f));
    }
    EXPECT_THAT(collide(ball, {}, ball, {{}, {2.06f, 0, 0}}), testing::IsEmpty()) << "farther apart than the margin";

    // The capsule's side is at x 0.5 and the box's at 1.54 - 1 = 0.54: a gap of 0.04, inside the
    // margin. The sides are parallel, so the number of contacts is left open.
    const auto contacts = collide(capsule, {}, cube, {{}, {1.54f, 1, 0}});
    ASSERT_FALSE(contacts.empty());
    EXPECT_NEAR(contacts[0].separation, 0.04f, 1e-6f);
    EXPECT_TRUE(is_near(contacts[0].normal, {1, 0, 0}, 1e-6f));
}

// A round shape comes to rest only when its contacts carry it on all sides and push straight up.
TEST(NarrowPhase, RoundShapesStandAndLieOnSeveralPoints) {
    const Shape cylinder{Cylinder{0.5f, 0.3f}}, capsule{Capsule{{0, -0.5f, 0}, {0, 0.5f, 0}, 0.3f}};
    const Quat lying = turned({1, 0, 0}, 3.14159265f / 2);
    struct Case {
        const char* name;
        Shape shape;
        Tf placement;
        float span_x, span_z;  // how far the contacts reach to each side of the centre, at least
    };
    // Each shape is 1 mm deep in the ground. A lying one touches along a line, so no width in x is
    // asked of it, but its contacts must reach 0.4 both ways along z.
    const Case cases[] = {
        {"standing cylinder", cylinder, {{}, {0.5f, 0.499f, 0}}, 0.2f, 0.2f},
        {"lying cylinder", cylinder, {lying, {0.5f, 0.299f, 0}}, 0, 0.4f},
        {"lying capsule", capsule, {lying, {0.5f, 0.299f, 0}}, 0, 0.4f},
    };
    for (const Case& given : cases) {
        for (const Shape& ground : {floor_at({}), Shape{Compound{{box(5, 1, 5), {{}, {0, -1, 0}}}}}}) {
            SCOPED_TRACE(given.name);
            const auto contacts = collide(given.shape, given.placement, ground);
            // The bounds start the wrong way round so that an empty list fails: low would stay at
            // 9, above any limit checked below.
            V3 low{9, 9, 9}, high{-9, -9, -9};
            for (const RawContact& contact : contacts) {
                EXPECT_NEAR(contact.separation, -0.001f, 2e-5f);
                EXPECT_TRUE(is_near(contact.normal, {0, -1, 0}, 1e-5f));
                low = min(low, contact.position - given.placement.p);
                high = max(high, contact.position - given.placement.p);
            }
            EXPECT_LE(low.x, -given.span_x);
            EXPECT_GE(high.x, given.span_x);
            EXPECT_LE(low.z, -given.span_z);
            EXPECT_GE(high.z, given.span_z);
        }
    }
}

// What slides over a floor or scrapes along a wall must not catch on the seams between triangles, but a step stops it.
TEST(NarrowPhase, OnlyRealEdgesAreObstacles) {
    // Three strips along z: floor up to x 0, floor up to x 1, and from there on a step of 0.5 m.
    std::vector<V3> corners;
    for (const auto& [x, y] : {std::pair{-9.0f, 0.0f}, {0.0f, 0.0f}, {1.0f, 0.0f}, {1.0f, 0.5f}, {9.0f, 0.5f}}) {
        corners.push_back({x, y, -9});
        corners.push_back({x, y, 9});
    }
    std::vector<Mesh::Triangle> triangles;
    // Each pass joins two corners to the next two, which makes four quads from five pairs. In the
    // third quad x stays 1 while y rises from 0 to 0.5: this is the face of the step, and its
    // corners run so that it faces what comes from smaller x.
    for (std::uint32_t i = 0; i + 3 < corners.size(); i += 2) {
        triangles.push_back({i, i + 1, i + 2});
        triangles.push_back({i + 2, i + 1, i + 3});
    }
    const Shape street{std::make_shared<const Mesh>(corners, triangles)};

    for (const Shape& shape : {box(0.4f, 0.4f, 0.4f), Shape{Sphere{0.4f}}, Shape{Cylinder{0.4f, 0.4f}}}) {
        // The front is 3 cm or 1 mm short of the edge, or 0.2 mm past it. In the last case a box
        // is 0.5 mm deep in the floor, so its shortest way out of the triangle beyond the seam is
        // sideways, and that way must not be taken.
        for (const float gap_ahead : {0.03f, 0.001f, -0.0002f}) {
            const auto contacts_before = [&](float edge) {
                return collide(shape, {{}, {edge - 0.4f - gap_ahead, 0.3995f, 0.3f}}, street);
            };
            // The normal points towards the street, so a positive x means that something ahead
            // pushes the shape back.
            const auto slows = [](const RawContact& contact) { return contact.normal.x > 0.01f; };
            const auto at_seam = contacts_before(0);
            EXPECT_FALSE(at_seam.empty());
            EXPECT_TRUE(std::ranges::none_of(at_seam, slows)) << static_cast<int>(shape.kind()) << " " << gap_ahead;
            EXPECT_TRUE(std::ranges::any_of(contacts_before(1), slows))
                << static_cast<int>(shape.kind()) << " " << gap_ahead;
        }
    }
}

// A thin corner is out of each triangle sooner by the seam than upwards. The floor must push it up all the same.
TEST(NarrowPhase, SharpCornerDoesNotSlipThroughASeam) {
    const Shape spike = *Shape::hull(std::vector<V3>{
        {0, -0.5f, 0}, {-0.15f, 0.5f, -0.15f}, {0.15f, 0.5f, -0.15f}, {-0.15f, 0.5f, 0.15f}, {0.15f, 0.5f, 0.15f}});
    // The tip is at 0.45 - 0.5 = -0.05. With x at 0.002 it is 0.002 / sqrt(2), about 1.4 mm, from
    // the seam, far less than its depth.
    for (const float x : {0.0f, 0.002f, -0.002f}) {
        const auto contacts = collide(spike, {{}, {x, 0.45f, 0}}, floor_at({}));
        ASSERT_FALSE(contacts.empty()) << x;
        for (const RawContact& contact : contacts) {
            EXPECT_TRUE(is_near(contact.normal, {0, -1, 0}, 1e-6f)) << x;
            EXPECT_NEAR(contact.separation, -0.05f, 1e-5f) << x;
        }
    }
}

TEST(NarrowPhase, KeysNameTheChildAndTheTriangle) {
    const Shape pair{Compound{{{Sphere{0.5f}}, {{}, {-2, 0, 1}}}, {box(0.5f, 0.5f, 0.5f), {{}, {2, 0, -2.5f}}}}};
    std::vector<std::pair<std::uint32_t, std::uint32_t>> keys;
    // The ball stands at x -2, z 1, on triangle 1, and gives one contact. The box stands at x 2, z
    // -2.5, on triangle 0, and gives four.
    for (const RawContact& contact : collide(pair, {{}, {0, 0.5f, 0}}, floor_at({}))) {
        keys.emplace_back(contact.key_a, contact.key_b);
    }
    using testing::Pair;
    EXPECT_THAT(keys, testing::ElementsAre(Pair(0, 1), Pair(1, 0), Pair(1, 0), Pair(1, 0), Pair(1, 0)));
    EXPECT_THAT(collide(floor_at({}), {}, floor_at({})), testing::IsEmpty());
}

TEST(NarrowPhase, ReduceKeepsTheDeepestAndTheWidest) {
    std::vector<RawContact> contacts;
    for (const V3& position :
         {V3{9, 9, 9}, V3{0, 0, 0}, V3{1, 0, 1}, V3{4, 0, 0}, V3{2, 0, 2}, V3{4, 0, 4}, V3{0, 0, 4}}) {
        // The point at x 4 is the deepest and also a corner of the square that the outer points
        // span. (1, 0, 1) and (2, 0, 2) lie on the square's diagonal and add no width, so they go;
        // the others keep their order.
        contacts.push_back({position, {0, 1, 0}, position == V3{4, 0, 0} ? -0.2f : -0.1f});
    }
    narrow::reduce(contacts, 1);  // the first is another pair's
    std::vector<V3> kept;
    for (const RawContact& contact : contacts) kept.push_back(contact.position);
    EXPECT_THAT(kept, testing::ElementsAre(V3{9, 9, 9}, V3{0, 0, 0}, V3{4, 0, 0}, V3{4, 0, 4}, V3{0, 0, 4}));
}

// How far a shape reaches along a world direction.
float reach(const Shape& shape, const Tf& placement, const V3& direction) {
    // The direction must have length 1, because radius and rim are added unscaled. Only boxes,
    // capsules and cylinders are handled; std::get throws for other forms.
    const V3 local = placement.q.rotate_inverse(direction);
    float farthest = 0;
    if (const auto* half = std::get_if<Box>(&shape.form)) {
        farthest = std::abs(local.x * half->half_extents.x) + std::abs(local.y * half->half_extents.y) +
                   std::abs(local.z * half->half_extents.z);
    } else if (const auto* capsule = std::get_if<Capsule>(&shape.form)) {
        farthest = std::max(dot(capsule->a, local), dot(capsule->b, local)) + capsule->radius;
    } else {
        const auto& cylinder = std::get<Cylinder>(shape.form);  // its rim is rounded off
        // The solid is a smaller cylinder with a ball of this radius swept over it. Half height
        // 0.6 and radius 0.4 would give 0.2, which is cut to 0.05; half height 0.1 and radius 1
        // give 0.05 directly.
        const float rim = std::min(std::min(cylinder.half_height, cylinder.radius) / 2, 0.05f);
        farthest = std::abs(local.y) * (cylinder.half_height - rim) +
                   std::hypot(local.x, local.z) * (cylinder.radius - rim) + rim;
    }
    return farthest + dot(placement.p, direction);
}

// The gap along any direction is at most the distance. So a distance is right when the gap along the normal is as
// large, no other direction gives more, and the two witness points are that far apart.
TEST(ConvexSolver, DistanceIsTheLargestGap) {
    std::mt19937 random(1);
    const auto number = [&](float low, float high) {
        // Of 32 random bits 24 remain, which a float holds exactly; divided by 2^24 they make a
        // fraction below 1.
        return low + (high - low) * static_cast<float>(random() >> 8) / 16777216.0f;
    };
    const auto direction = [&] {
        V3 v;
        // Points outside the unit ball are thrown away, or directions towards the corners of the
        // cube would come up more often. Very short ones go too, as scaling them up would magnify
        // their rounding.
        do v = {number(-1, 1), number(-1, 1), number(-1, 1)};
        while (length(v) > 1 || length(v) < 0.1f);
        return v * (1 / length(v));
    };
    const Shape shapes[] = {
        box(0.5f, 1, 0.3f), {Capsule{{0, -1, 0}, {0.5f, 1, 0}, 0.2f}}, {Cylinder{0.6f, 0.4f}}, {Cylinder{0.1f, 1}}};
    int overlapping = 0;
    for (int round = 0; round < 2000; ++round) {
        const Shape &a = shapes[random() % 4], &b = shapes[random() % 4];
        const Tf placement_a{turned(direction(), number(0, 3)), {}};
        const Tf placement_b{turned(direction(), number(0, 3)), direction() * number(0, 3)};
        const auto contact = gjk::convex_contact(gjk::Solid::of(a), placement_a, gjk::Solid::of(b), placement_b);
        ASSERT_TRUE(contact);

        // a ends at its reach along the direction, and b begins at minus its reach the other way.
        // The difference is negative where they overlap, so the largest gap is then the shallowest
        // way out.
        const auto gap = [&](const V3& along) { return -reach(b, placement_b, -along) - reach(a, placement_a, along); };
        EXPECT_NEAR(length(contact->normal), 1, 1e-5f);
        EXPECT_NEAR(gap(contact->normal), contact->distance, 1e-5f) << round;
        EXPECT_TRUE(is_near(contact->on_b - contact->on_a, contact->normal * contact->distance, 2e-5f)) << round;
        for (int i = 0; i < 50; ++i) {
            const V3 other = direction_or(contact->normal + direction() * number(0, 2), contact->normal);
            EXPECT_LE(gap(other), contact->distance + 1e-5f) << round;
        }
        if (contact->distance < 0) ++overlapping;
    }
    // Both outcomes must be common among the 2000 pairs, or the solver would be tested mostly on
    // one of them.
    EXPECT_GT(overlapping, 200);
    EXPECT_LT(overlapping, 1800);
}

}  // namespace
}  // namespace qv_physics
