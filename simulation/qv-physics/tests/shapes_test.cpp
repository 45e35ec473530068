// Vectors, shapes, triangle trees and the collision filter: what every other part of the simulation stands on.
#include <gmock/gmock.h>

#include <algorithm>
#include <random>

#include "qv-base/fatal.hpp"
#include "qv-physics/body.hpp"
#include "qv-physics/filter.hpp"

namespace qv_physics {

// This must stay outside the unnamed namespace: GoogleTest finds it by argument-dependent lookup
// in the namespace of V3.
void PrintTo(const V3& v, std::ostream* out) {
    *out << "(" << v.x << ", " << v.y << ", " << v.z << ")";
}

namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::Optional;
using testing::SizeIs;

MATCHER_P(Near, expected, "") {
    return length(arg - expected) < 1e-4f;
}

const float half_root = std::sqrt(0.5f);
const Quat quarter_turn_about_y{0, half_root, 0, half_root};

TEST(Math, TurnsAndMovesThereAndBack) {
    EXPECT_THAT(quarter_turn_about_y.rotate({1, 0, 0}), Near(V3{0, 0, -1}));
    EXPECT_THAT(quarter_turn_about_y.rotate_inverse({0, 0, -1}), Near(V3{1, 0, 0}));

    const Tf tilted{Quat{0.1f, -0.4f, 0.2f, 0.7f}.normalised(), {3, -2, 5}};
    // mul applies its argument first: (0, 0, 1) turns to (1, 0, 0), moves on to (2, 0, 0), and
    // only then is tilted.
    const Tf combined = tilted.mul({quarter_turn_about_y, {1, 0, 0}});
    EXPECT_THAT(combined.apply({0, 0, 1}), Near(tilted.apply({2, 0, 0})));
    EXPECT_THAT(tilted.mul(tilted.inverse()).apply({7, 8, 9}), Near(V3{7, 8, 9}));
    EXPECT_THAT(tilted.apply_inv(tilted.apply({7, 8, 9})), Near(V3{7, 8, 9}));

    // A quarter turn per second about y, in small steps.
    Quat turning;
    // A thousand steps of 1 ms make one second, and their errors together must stay below 1e-4.
    for (int step = 0; step < 1000; ++step) turning = turning.integrate({0, 1.5707963f, 0}, 0.001f);
    EXPECT_THAT(turning.rotate({1, 0, 0}), Near(V3{0, 0, -1}));
}

TEST(Math, MeetsABoxWithARay) {
    const Aabb box{{1, -1, -1}, {3, 1, 1}};
    // Results count in lengths of the direction, not in metres: with a direction of 2 the side at
    // x 1 is met at 0.5. Running along a side counts as a hit. Past the corner, the ray leaves the
    // box's y range at 1 / 1.5 = 0.67, before it enters the x range at 1.
    const struct {
        const char* what;
        V3 origin, direction;
        float t_max;
        std::optional<float> enters;
    } cases[] = {
        {"from outside", {0, 0, 0}, {2, 0, 0}, 1, 0.5f},
        {"from the far side", {7, 0, 0}, {-2, 0, 0}, 9, 2.0f},
        {"from inside", {2, 0, 0}, {0, 1, 0}, 1, 0.0f},
        {"along a side", {0, 1, 0}, {1, 0, 0}, 5, 1.0f},
        {"beside it", {0, 1.5f, 0}, {1, 0, 0}, 5, std::nullopt},
        {"past a corner", {0, 0, 0}, {1, 1.5f, 0}, 5, std::nullopt},
        {"behind the ray", {4, 0, 0}, {1, 0, 0}, 5, std::nullopt},
        {"too far away", {0, 0, 0}, {1, 0, 0}, 0.9f, std::nullopt},
    };
    for (const auto& [what, origin, direction, t_max, enters] : cases) {
        EXPECT_EQ(box.ray(origin, direction, t_max), enters) << what;
    }
}

TEST(Shapes, HaveABoxAndAnInertia) {
    const auto octahedron =
        Shape::hull(std::vector<V3>{{1, 0, 0}, {-1, 0, 0}, {0, 2, 0}, {0, -2, 0}, {0, 0, 3}, {0, 0, -3}});
    const Shape dumbbell{Compound{{Shape{Sphere{1}}, {{}, {3, 0, 0}}}, {Shape{Box{{1, 2, 1}}}, {{}, {-3, 0, 0}}}}};
    // The octahedron and the dumbbell are expected to have the inertia of a solid box as large as
    // their bounds. About x this is 12 / 3 * (4 + 9) = 52 for the octahedron, and for the
    // dumbbell, with half extents 4, 2 and 1, it is 3 / 3 * (4 + 1) = 5.
    const struct {
        const char* what;
        Shape shape;
        float mass;
        Aabb box;
        V3 inertia;
    } cases[] = {
        {"ball", {Sphere{0.5f}}, 10, {{-0.5f, -0.5f, -0.5f}, {0.5f, 0.5f, 0.5f}}, {1, 1, 1}},
        {"box", {Box{{1, 2, 3}}}, 12, {{-1, -2, -3}, {1, 2, 3}}, {52, 40, 20}},
        {"cylinder", {Cylinder{1, 0.5f}}, 12, {{-0.5f, -1, -0.5f}, {0.5f, 1, 0.5f}}, {4.75f, 1.5f, 4.75f}},
        {"capsule",
         {Capsule{{0, 0, 0}, {0, 2, 0}, 0.5f}},
         1,
         {{-0.5f, -0.5f, -0.5f}, {0.5f, 2.5f, 0.5f}},
         {0.674414f, 0.11875f, 0.674414f}},
        {"convex", *octahedron, 12, {{-1, -2, -3}, {1, 2, 3}}, {52, 40, 20}},
        {"compound", dumbbell, 3, {{-4, -2, -1}, {4, 2, 1}}, {5, 17, 20}},
        {"mesh without triangles", {std::make_shared<const Mesh>()}, 1, {}, {}},
    };
    for (const auto& [what, shape, mass, box, inertia] : cases) {
        EXPECT_EQ(shape.local_aabb(), box) << what;
        EXPECT_THAT(shape.inertia_diag(mass), Near(inertia)) << what;
    }
}

TEST(Shapes, GrowTheirBoxWhenTheyTurnUnlessTheyAreRound) {
    // The quaternion holds the sine and cosine of 22.5 degrees, half the turn. The cube then
    // reaches sqrt(2) along x and z, while the ball's box is only moved.
    const Tf eighth_turn{Quat{0, 0.38268343f, 0, 0.92387953f}, {10, 0, 0}};
    const Aabb box = Shape{Box{{1, 1, 1}}}.aabb(eighth_turn);
    EXPECT_THAT(box.min, Near(V3{10 - std::sqrt(2.0f), -1, -std::sqrt(2.0f)}));
    EXPECT_THAT(box.max, Near(V3{10 + std::sqrt(2.0f), 1, std::sqrt(2.0f)}));
    EXPECT_EQ(Shape{Sphere{1}}.aabb(eighth_turn), (Aabb{{9, -1, -1}, {11, 1, 1}}));
    EXPECT_EQ(Body({.shape = {Sphere{1}}, .transform = eighth_turn}).aabb(), (Aabb{{9, -1, -1}, {11, 1, 1}}));
}

TEST(Bodies, CanBePushedOnlyWhenTheyAreDynamic) {
    BodyDesc desc{.shape = {Capsule{{0, 0, 0}, {0, 2, 0}, 0.5f}}, .mass = 4, .inertia_override = V3{1, 2, 4}};
    desc.transform.q = quarter_turn_about_y;
    for (const MotionType motion : {MotionType::Fixed, MotionType::Keyframed}) {
        // The description gives a mass and an inertia here too, but both inverses must be 0, so
        // that no impulse can change the motion.
        desc.motion = motion;
        EXPECT_EQ(Body(desc).inv_mass, 0);
        EXPECT_EQ(Body(desc).inv_inertia, V3{});
    }
    desc.motion = MotionType::Dynamic;
    // In the body's own axes the inverse inertia is (1, 0.5, 0.25), from the override and not from
    // the capsule's form.
    const Body body(desc);
    EXPECT_EQ(body.inv_mass, 0.25f);
    EXPECT_THAT(body.inv_inertia_mul({1, 1, 1}), Near(V3{0.25f, 0.5f, 1}));  // its x and z axes have changed places
    // This is half the diagonal of the capsule's box, whose half extents are 0.5, 1.5 and 0.5:
    // sqrt(2.75) = 1.6583.
    EXPECT_NEAR(body.radius, 1.6583f, 1e-4f);
}

TEST(Shapes, AreCutToARegion) {
    const Tf placement{quarter_turn_about_y, {10, 0, 0}};  // the box's long side lies along the world's x
    // The placed box covers x 5 to 15 and y -1 to 1. The region leaves x 12 to 15 and y -1 to 0.5,
    // so the centre moves to (13.5, -0.25, 0). Half extents stay in the box's own axes, where the
    // 1.5 along the world's x belongs to z.
    const auto part = clip_box({1, 1, 5}, placement, {{12, -9, -9}, {99, 0.5f, 9}});
    ASSERT_TRUE(part);
    EXPECT_THAT(part->half_extents, Near(V3{1, 0.75f, 1.5f}));
    EXPECT_THAT(part->placement.p, Near(V3{13.5f, -0.25f, 0}));
    EXPECT_FALSE(clip_box({1, 1, 5}, placement, {{16, -9, -9}, {99, 9, 9}}));
}

// Bit 0 of an index picks the side in x, bit 1 in y and bit 2 in z.
const std::vector<V3> cube_corners = {{-1, -1, -1}, {1, -1, -1}, {-1, 1, -1}, {1, 1, -1},
                                      {-1, -1, 1},  {1, -1, 1},  {-1, 1, 1},  {1, 1, 1}};

// The points are taken by value, so the shared cube corners stay unchanged.
std::vector<V3> operator+(std::vector<V3> points, const V3& point) {
    points.push_back(point);
    return points;
}

// Every corner lies on its face's plane, all others lie behind it, and the corners go round counter-clockwise.
void expect_sound(const Poly& poly) {
    for (const Face& face : poly.faces) {
        for (const V3& vertex : poly.vertices) EXPECT_LE(dot(face.normal, vertex), face.offset + 1e-4f);
        const std::size_t count = face.indices.size();
        for (std::size_t corner = 0; corner < count; ++corner) {
            const V3 a = poly.vertices[face.indices[corner]];
            const V3 b = poly.vertices[face.indices[(corner + 1) % count]];
            const V3 c = poly.vertices[face.indices[(corner + 2) % count]];
            EXPECT_NEAR(dot(face.normal, a), face.offset, 1e-4f);
            // Zero is allowed, since a corner may lie on the straight line between its neighbours,
            // as the point on an edge does.
            EXPECT_GE(dot(cross(b - a, c - b), face.normal), 0);
        }
    }
}

TEST(Polytopes, WrapAPointCloud) {
    // A flat side must come out as one face, so a cube has 6 and not 12 triangles. A corner that
    // almost equals another is merged with it. A point on an edge is kept and splits the edge,
    // which adds one vertex and one edge: 9 - 13 + 6 = 2, as Euler's formula asks.
    const struct {
        const char* what;
        std::vector<V3> points;
        std::size_t vertices, faces, edges;
    } cases[] = {
        {"tetrahedron", {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, 4, 4, 6},
        {"cube", cube_corners, 8, 6, 12},
        {"cube with its centre", cube_corners + V3{}, 8, 6, 12},
        {"cube with a doubled corner", cube_corners + V3{1, 1, 1.000001f}, 8, 6, 12},
        {"cube with a point on an edge", cube_corners + V3{0, 1, 1}, 9, 6, 13},
    };
    for (const auto& [what, points, vertices, faces, edges] : cases) {
        const auto poly = Poly::hull(points);
        ASSERT_TRUE(poly) << what;
        EXPECT_THAT(poly->vertices, SizeIs(vertices)) << what;
        EXPECT_THAT(poly->faces, SizeIs(faces)) << what;
        EXPECT_THAT(poly->edges, SizeIs(edges)) << what;
        expect_sound(*poly);
    }
    EXPECT_FALSE(Poly::hull(std::vector<V3>{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {3, 2, 0}}));  // flat
    // Four points but only three places, which span no volume either.
    EXPECT_FALSE(Poly::hull(std::vector<V3>{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 1, 0}}));
}

TEST(Polytopes, AreMadeFromBoxesAndTriangles) {
    const Poly box = Poly::cuboid({1, 2, 3});
    expect_sound(box);
    EXPECT_EQ(box.vertices[5], (V3{1, -2, 3}));
    EXPECT_EQ(box.support({1, 0, 0}), box.vertices[1]);  // the first of the four
    for (const auto& [a, b] : box.edges) {
        const V3 side = box.vertices[a] - box.vertices[b];
        EXPECT_THAT(std::abs(side.x + side.y + side.z), testing::AnyOf(2, 4, 6));
    }

    // A triangle becomes a flat solid with a front and a back. The front faces up, by the order of
    // the corners; the back faces down, which turns the offset of 5 into -5.
    const Poly triangle = Poly::triangle({0, 5, 0}, {0, 5, 1}, {1, 5, 0});
    EXPECT_EQ(triangle.faces[0].normal, (V3{0, 1, 0}));
    EXPECT_EQ(triangle.faces[1].offset, -5);
    // Points on one line have no normal of their own, so (1, 0, 0) is expected in place of a zero
    // vector that cannot be normalised.
    EXPECT_EQ(Poly::triangle({0, 0, 0}, {0, 1, 0}, {0, 2, 0}).faces[0].normal, (V3{1, 0, 0}));
}

Aabb unit_box_at(const V3& centre) {
    return Aabb{centre, centre}.widened(0.5f);
}

TEST(TriangleTree, HalvesTheTrianglesAlongTheirLongestAxis) {
    // The centres spread 8 along z but only 1 along y, so z decides. Sorted by it the indices are
    // 2, 1, 4, 0, 3, and the five split into leaves of 2 and 3 under the root.
    const Bvh tree = Bvh::build({unit_box_at({0, 0, 4}), unit_box_at({0, 0, 2}), unit_box_at({0, 1, 0}),
                                 unit_box_at({0, 0, 8}), unit_box_at({0, 0, 2})});
    ASSERT_THAT(tree.nodes, SizeIs(3));
    EXPECT_THAT(tree.order, ElementsAre(2, 1, 4, 0, 3));  // equals by their index
    EXPECT_EQ(tree.nodes[1].count, 2);
    EXPECT_EQ(tree.nodes[2].count, 3);

    // In a row of shuffled triangles the leaves follow one another along the row.
    std::vector<Aabb> row;
    for (std::uint32_t index = 0; index < 1000; ++index) {
        // 387 and 1000 have no common factor, so each place from 0 to 999 comes up exactly once.
        row.push_back(unit_box_at({static_cast<float>(index * 387 % 1000), 0, 0}));
    }
    const Bvh long_tree = Bvh::build(row);
    EXPECT_TRUE(std::ranges::is_sorted(long_tree.order, {}, [&](std::uint32_t index) { return row[index].min.x; }));
}

TEST(TriangleTree, FindsWhatALookAtEveryTriangleFinds) {
    std::mt19937 random(7);
    const auto coordinate = [&] { return static_cast<float>(random() % 400) * 0.1f; };
    const auto place = [&] { return V3{coordinate(), coordinate(), coordinate()}; };
    std::vector<Aabb> boxes;
    for (int count = 0; count < 500; ++count) boxes.push_back(unit_box_at(place()));
    const Bvh tree = Bvh::build(boxes);

    std::size_t total = 0;
    for (int round = 0; round < 100; ++round) {
        const V3 from = place();
        const V3 way = place() - from;
        const Aabb region = unit_box_at(from).widened(2);
        std::vector<std::uint32_t> near, near_expected, crossed, crossed_expected;
        tree.query(region, near);
        tree.query_ray(from, way, 1, crossed);
        for (std::uint32_t index = 0; index < boxes.size(); ++index) {
            if (boxes[index].overlaps(region)) near_expected.push_back(index);
            if (boxes[index].ray(from, way, 1)) crossed_expected.push_back(index);
        }
        // The order is free, but a triangle returned twice would fail, because the lists are
        // matched one to one.
        EXPECT_THAT(near, testing::UnorderedElementsAreArray(near_expected));
        EXPECT_THAT(crossed, testing::UnorderedElementsAreArray(crossed_expected));
        total += near.size() + crossed.size();
    }
    // Without this, rounds in which both lists are empty could pass the whole test.
    EXPECT_GT(total, 100);

    std::vector<std::uint32_t> none;
    Bvh::build({}).query(unit_box_at({}), none);
    EXPECT_TRUE(none.empty());
}

TEST(Meshes, RefuseIndicesThatLeadNowhere) {
    // The checks below rely on fatal errors arriving as exceptions while this object lives.
    const qv_base::FatalThrows fatal_throws;
    const std::vector<V3> corners = {{0, 0, 0}, {0, 0, 1}, {1, 0, 0}};
    // Each of these goes one too far: corner 3 of three, two filter words for one triangle, and
    // triangle 1 where only 0 exists.
    EXPECT_THROW(Mesh(corners, {{0, 1, 3}}), qv_base::FatalError);
    EXPECT_THROW(Mesh(corners, {{0, 1, 2}}).with_tri_filter({1, 2}), qv_base::FatalError);
    EXPECT_THROW(Mesh(corners, {{0, 1, 2}}).tri(1), qv_base::FatalError);
    EXPECT_THAT(Mesh(corners, {{2, 1, 0}}).tri(0), ElementsAre(corners[2], corners[1], corners[0]));
}

constexpr std::uint32_t word(std::uint32_t group, std::uint32_t ignored, std::uint32_t system, std::uint32_t layer) {
    // The fields are not masked: the layer has 5 bits, the system 5 and the ignored system 6, and
    // a larger value would run into the next field. word(5, 1, 2, 3) is 327680 + 1024 + 64 + 3 =
    // 328771.
    return group << 16 | ignored << 10 | system << 5 | layer;
}

TEST(CollisionFilter, GoesByLayersOrWithinAGroupBySystems) {
    // A plain number such as 3 is a layer in group 0. Within one group a pair is off when one
    // side's ignored system is the other's system: word(5, 1, 2, 3) ignores system 1. In the last
    // case both have system 0 and ignore 0, so they are off as well.
    const struct {
        std::uint32_t a, b;
        bool collide;
    } cases[] = {
        {3, 9, true},
        {8, 9, true},
        {3, 3, true},
        {3, 2, false},
        {3, 4, false},
        {8, 2, false},
        {18, 0, true},
        {18, 31, false},
        {word(0, 0, 1, 3), word(5, 1, 0, 9), true},   // one without a group: layers
        {word(4, 0, 1, 3), word(5, 0, 2, 4), false},  // two groups: layers
        {word(5, 0, 1, 3), word(5, 0, 2, 4), true},   // one group: systems, whatever the layers
        {word(5, 0, 1, 9), word(5, 1, 2, 3), false},
        {word(5, 0, 0, 9), word(5, 0, 0, 3), false},
    };
    const CollisionFilter filter = CollisionFilter::shipped();
    for (const auto& [a, b, collide] : cases) {
        EXPECT_EQ(filter.is_collision_enabled(a, b), collide) << a << " with " << b;
        EXPECT_EQ(filter.is_collision_enabled(b, a), collide) << b << " with " << a;
    }
}

TEST(CollisionFilter, CanBeChangedByPairsOfLayers) {
    CollisionFilter filter = CollisionFilter::shipped();
    filter.enable_pair(3, 5);
    EXPECT_TRUE(filter.is_collision_enabled(5, 3) && filter.is_collision_enabled(3, 5));
    filter.disable_pair(5, 3);
    // The masks return to the shipped ones, so this pair is off by default, and disabling must
    // undo both directions although the layers are now named the other way round.
    EXPECT_EQ(filter.masks, CollisionFilter::shipped().masks);
    const qv_base::FatalThrows fatal_throws;
    // A layer has 5 bits in a filter word, so 31 is the highest.
    EXPECT_THROW(filter.enable_pair(1, 32), qv_base::FatalError);
}

TEST(CollisionFilter, AsksTheTouchedTriangleOfAMeshThatLeavesItTheDecision) {
    const Shape mesh{std::make_shared<const Mesh>(
        Mesh({{0, 0, 0}, {0, 0, 1}, {1, 0, 0}}, {{0, 1, 2}, {2, 1, 0}}).with_tri_filter({9, 12}))};
    const Shape ball{Sphere{1}};
    const CollisionFilter filter = CollisionFilter::shipped();
    const auto collide = [&](std::uint32_t ball_word, std::uint32_t mesh_word, std::uint32_t triangle) {
        return filter.is_collision_enabled_keyed(ball_word, ball, 0, mesh_word, mesh, triangle);
    };
    // Triangle 0 carries layer 9 and triangle 1 layer 12. A mesh with word 9 hands the decision to
    // them, so triangle 1 refuses a ball of layer 8 that layer 9 would accept. With word 2 the
    // mesh refuses, although triangle 0 would agree.
    EXPECT_TRUE(collide(8, 9, 0));
    EXPECT_FALSE(collide(8, 9, 1));
    EXPECT_TRUE(collide(8, 9, 2));   // not in the list: the body's own word
    EXPECT_FALSE(collide(8, 2, 0));  // this body decides for itself
}

}  // namespace
}  // namespace qv_physics
