/*
 * Builds small worlds, lets them run and checks what comes of it: where bodies rest, slide or
 * stop, how fast they still are, and what listeners and contact queries are told. Bodies are added
 * first and then given velocities by id; ids count up from 0 in the order of adding, which some
 * checks rely on. A step lasts 1/60 s, so many expected places are simply speed times steps / 60.
 * The walls and floors for sliding cars come from ribbon and the cars from fast_car. One test asks
 * the narrow phase directly instead of running a world.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <span>

#include "qv-base/fatal.hpp"
#include "qv-physics/narrow.hpp"
#include "qv-physics/world.hpp"
#include "scenes.hpp"

namespace qv_physics {
namespace {

TEST(WorldStep, BodiesFallByTheirOwnGravity) {
    expect_bodies_fall_by_their_own_gravity({});
}

// What rests sinks in until the push against the penetration balances the weight on its soft contacts, whatever the
// mass: softness x g dt / (erp / dt) = 0.55 mm.
TEST(WorldStep, CubeRestsWithoutCreeping) {
    for (const Shape& ground : {floor_mesh(), Shape{Box{{20, 1, 20}}}}) {
        for (const float mass : {0.1f, 1.0f, 1500.0f}) {
            World world;
            // The mesh lies at height 0, while the box is centred on 0 with a half height of 1.
            // Both the starting place and the check count from this top.
            const float top = ground.kind() == ShapeKind::Mesh ? 0 : 1;
            world.add_body({.shape = ground, .friction = 0.5f});
            const BodyId id = world.add_body(dynamic(cube(), {0.3f, top + 0.5f, 0.2f}, mass));
            // One second to settle. The ten seconds after it may move the cube by less than 0.1 mm
            // in total, so even a slow creep shows.
            run(world, 60);
            const Tf start = world.body(id).transform;
            run(world, 600);
            const Tf end = world.body(id).transform;
            EXPECT_NEAR(end.p.y - top, 0.49945f, 2e-5f) << mass;
            EXPECT_LT(length(end.p - start.p), 1e-4f) << mass;
            // A resting cube must not turn either: its x axis still points along x.
            EXPECT_LT(length(end.q.rotate({1, 0, 0}) - V3{1, 0, 0}), 1e-4f) << mass;
        }
    }
}

// Each touches the next with a whole rim of points, of which four are kept: always the same ones.
TEST(WorldStep, StackedTyresStayWhereTheyAre) {
    World world;
    world.add_body({.shape = floor_mesh(), .friction = 0.5f});
    for (int tyre = 0; tyre < 5; ++tyre) {
        // A tyre is 0.2 m thick, as 0.1 is half the cylinder's height. The middles start at 0.101,
        // 0.303 and so on up to 0.909, which leaves 1 mm below the lowest tyre and 2 mm between
        // neighbours.
        const float height = 0.101f + 0.202f * static_cast<float>(tyre);
        world.add_body(dynamic({Cylinder{0.1f, 0.35f}}, {1, height, 1}, 10));
    }
    run(world, 600);
    // The floor has id 0, so id 5 is the topmost tyre, where the drift of those below adds up.
    // Only the way sideways is checked, since the stack sinks a little as its gaps close.
    const V3 way = world.body(5).transform.p - V3{1, 0.9f, 1};
    EXPECT_LT(std::hypot(way.x, way.z), 0.02f);
    EXPECT_LT(length(world.body(5).linear_velocity), 0.001f);
}

// One end comes down first, and the other whips round.
TEST(WorldStep, CapsuleComesToLieOnTheGround) {
    for (const float length : {0.8f, 1.0f, 1.4f}) {
        World world;
        world.add_body({.shape = floor_mesh(), .friction = 0.5f});
        BodyDesc desc = dynamic({Capsule{{0, length / 2, 0}, {0, -length / 2, 0}, 0.15f}}, {0.2f, 1.5f, 0});
        // Turned by 1.5 rad about x, the capsule is 0.07 rad short of level, so one end is lower
        // than the other: by about 0.1 m at a length of 1.4 m.
        desc.transform.q = {std::sin(0.75f), 0, 0, std::cos(0.75f)};
        const BodyId id = world.add_body(desc);
        world.set_velocity(id, {0, -8, 0}, {});
        run(world, 300);
        // Lying flat, the middle is one radius above the floor; a capsule that still leans would
        // be higher. Inside this loop the name length means the capsule's and hides the function.
        EXPECT_NEAR(world.body(id).transform.p.y, 0.15f, 0.01f) << length;
    }
}

TEST(WorldStep, BallBouncesOnlyWhenItArrivesFastEnough) {
    struct Case {
        float speed, left;  // m/s
    };
    // The threshold lies between the two: 3 m/s come back as 3 x 91 / 128 = 2.13 m/s, while 0.5
    // m/s are swallowed whole.
    for (const auto& [speed, left] : {Case{3, 3 * 91 / 128.0f}, Case{0.5f, 0}}) {
        EXPECT_NEAR(speed_after_bounce({}, {.shape = floor_mesh()}, speed), left, 0.06f) << speed;
    }
}

// Gravity goes on in the step in which a ball arrives, and is no part of its blow.
TEST(WorldStep, BallNeverBouncesHigherThanItFell) {
    World world;
    world.add_body({.shape = floor_mesh(), .restitution = 1});
    BodyDesc desc = dynamic({Sphere{0.5f}}, {1, 2.5f, 0});
    desc.restitution = 1;
    const BodyId lively = world.add_body(desc);
    desc.transform.p = {-5, 0.503f, 0};  // arrives with 0.3 m/s, which is too slow to bounce
    const BodyId slow = world.add_body(desc);
    float highest = 0, slow_top = 0;
    for (int step = 0; step < 1800; ++step) {
        world.step();
        // The ball falls 2 m under 16 m/s^2, which takes half a second, so it is at its top about
        // once a second. The last 299 steps therefore hold several tops, and after some 25 bounces
        // a small gain or loss per bounce would show.
        if (step > 1500) highest = std::max(highest, world.body(lively).transform.p.y);
        slow_top = std::max(slow_top, world.body(slow).transform.p.y);
    }
    EXPECT_NEAR(highest, 2.5f, 0.05f);
    // It starts at 0.503, so it may rise by less than 1 mm above that.
    EXPECT_LT(slow_top, 0.504f);
}

// Floor and wall are one mesh. With one plane of friction for both the prop would climb the wall.
TEST(WorldStep, WhatSlidesIntoAWallStaysOnTheFloorAndOnThisSideOfTheWall) {
    std::vector<V3> corners;
    std::vector<Mesh::Triangle> triangles;
    // Adds a quad as two triangles with four corners of its own, so neighbouring quads share
    // places but no indices. The order of the corners decides the facing: the calls below make the
    // floor face up and the wall face -z, into the room.
    const auto add = [&](const V3& a, const V3& b, const V3& c, const V3& d) {
        const auto first = static_cast<std::uint32_t>(corners.size());
        corners.insert(corners.end(), {a, b, c, d});
        triangles.insert(triangles.end(), {{first, first + 1, first + 2}, {first, first + 2, first + 3}});
    };
    for (float x = -20; x < 20; x += 4) {
        for (float z = -20; z < 10; z += 5) add({x, 0, z}, {x, 0, z + 5}, {x + 4, 0, z + 5}, {x + 4, 0, z});
        for (float y = 0; y < 4; y += 2) add({x, y, 10}, {x, y + 2, 10}, {x + 4, y + 2, 10}, {x + 4, y, 10});
    }
    const Shape room{std::make_shared<const Mesh>(corners, triangles)};
    const Shape slanted = *Shape::hull(std::vector<V3>{{-0.5f, -0.5f, -0.5f},
                                                       {0.5f, -0.5f, -0.5f},
                                                       {0.5f, -0.5f, 0.5f},
                                                       {-0.5f, -0.5f, 0.5f},
                                                       {-0.3f, 0.5f, -0.3f},
                                                       {0.3f, 0.5f, -0.3f},
                                                       {0.3f, 0.5f, 0.3f},
                                                       {-0.3f, 0.5f, 0.3f}});
    struct Case {
        const Shape& shape;
        float highest;  // m: slanted sides lift a prop a little, with all the right in the world
    };
    for (const auto& [shape, highest] : {Case{cube(), 0.05f}, Case{slanted, 0.4f}}) {
        // The places spread from x = 0, on a seam between tiles, to 3.33 on a tile 4 m wide, so
        // the prop meets the seams in different ways.
        for (int place = 0; place < 10; ++place) {
            World world;
            world.add_body({.shape = room, .friction = 0.5f, .restitution = 0.4f});
            const BodyId id = world.add_body(dynamic(shape, {0.37f * static_cast<float>(place), 0.5f, 3}, 20));
            world.set_velocity(id, {0, 0, 12}, {});
            for (int step = 0; step < 120; ++step) {
                world.step();
                // Checked after each step, since a prop may climb and be down again by the end.
                // Flat against the wall at z = 10 the cube's middle is at 9.5, so 9.9 allows some
                // tilt but no passing through.
                const V3& p = world.body(id).transform.p;
                ASSERT_LT(p.y, 0.5f + highest) << place;
                ASSERT_LT(p.z, 9.9f) << place;
            }
        }
    }
}

TEST(WorldStep, FrictionStopsASlidingBox) {
    World world;
    world.add_body({.shape = floor_mesh(), .friction = 0.5f});
    const BodyId id = world.add_body(dynamic(cube(), {-10, 0.5f, 0}));
    world.set_velocity(id, {4, 0, 0}, {});
    run(world, 120);
    // v^2 / (2 mu g), with mu = 0.514
    EXPECT_NEAR(world.body(id).transform.p.x, -10 + 16 / (2 * 0.514f * 16), 0.05f);
    EXPECT_LT(length(world.body(id).linear_velocity), 1e-3f);
}

// Such triangles face nowhere; the last one lies across the way, in the floor.
TEST(WorldStep, TrianglesWithoutAnAreaStopNothing) {
    World world;
    // The first two triangles are the floor. The third names corner 4 twice and is a mere line at
    // x = 0, from z = -2 to 2, right in the cube's way. Without friction the cube gets from -3 to
    // 7 in one second, unless that line catches it.
    world.add_body({.shape = {std::make_shared<const Mesh>(
                        std::vector<V3>{{-20, 0, -20}, {-20, 0, 20}, {20, 0, 20}, {20, 0, -20}, {0, 0, -2}, {0, 0, 2}},
                        std::vector<Mesh::Triangle>{{0, 1, 2}, {0, 2, 3}, {4, 4, 5}})},
                    .friction = 0});
    const BodyId id = world.add_body(dynamic(cube(), {-3, 0.5f, -0.6f}, 10));
    world.set_velocity(id, {10, 0, 0}, {});
    run(world, 60);
    EXPECT_NEAR(world.body(id).transform.p.x, 7, 0.01f);
}

struct Wall {
    const char* name;
    Shape shape;
    bool slips_off = false;  // what meets it at an angle goes round it
};

// Each obstacle is 0.1 m thin and stands across the way at x = 0.
std::vector<Wall> walls() {
    // By the right-hand rule these triangles face +x, while the cubes come from -x: a mesh has to
    // stop what meets it from behind, too.
    const std::vector<V3> corners{{0, -9, -9}, {0, 9, -9}, {0, 9, 9}, {0, -9, 9}};
    const std::vector<Mesh::Triangle> triangles{{0, 1, 2}, {0, 2, 3}};
    return {{"box", {Box{{0.05f, 9, 9}}}},
            {"mesh", {std::make_shared<const Mesh>(corners, triangles)}},
            {"post", {Cylinder{9, 0.05f}}, true},
            {"compound", {Compound{{{Box{{0.05f, 9, 9}}}, {}}}}}};
}

TEST(ContinuousCollision, NothingFastPassesAThinWall) {
    for (const Wall& wall : walls()) {
        for (const float speed : {15.0f, 40.0f, 100.0f, 200.0f}) {
            for (const float angle : {0.0f, 0.4f}) {
                if (wall.slips_off && angle != 0) continue;
                World world;
                world.add_body({.shape = wall.shape});
                BodyDesc desc = dynamic(cube(), {-5, 0, 0}, 1000);
                desc.transform.q = {0, std::sin(angle / 2), 0, std::cos(angle / 2)};
                // At 200 m/s the cube moves 3.3 m in a step, more than cube and wall together are
                // thick. Looking only at the places where steps end would miss the wall.
                desc.ccd = true;
                const BodyId id = world.add_body(desc);
                world.set_undo_gravity(id, 0.0f);
                world.set_velocity(id, {speed, 0, 0}, {});
                float farthest = -5;
                for (int step = 0; step < 60; ++step) {
                    world.step();
                    farthest = std::max(farthest, world.body(id).transform.p.x);
                }
                // The lower bound proves that the cube got there at all. Its front is 0.5 m ahead
                // of its middle, or 0.66 m when turned by 0.4 rad, so against the near face at
                // -0.05 the middle stops at about -0.55 or -0.7.
                EXPECT_GT(farthest, -0.75f) << wall.name << " " << speed << " " << angle;
                EXPECT_LT(farthest, -0.25f) << wall.name << " " << speed << " " << angle;
            }
        }
    }
}

// With a corner of the box around it in the floor before it has touched the floor itself.
TEST(ContinuousCollision, NothingFastFallsThroughTheGround) {
    const Quat corner_down{0.325f, 0, -0.325f, 0.888f};
    const Shape octahedron = *Shape::hull(
        std::vector<V3>{{0.5f, 0, 0}, {-0.5f, 0, 0}, {0, 0.5f, 0}, {0, -0.5f, 0}, {0, 0, 0.5f}, {0, 0, -0.5f}});
    for (const Shape& shape : {Shape{Sphere{0.2f}}, octahedron}) {
        World world;
        world.add_body({.shape = floor_mesh()});
        BodyDesc desc = dynamic(shape, {1, 0.38f, 2});
        desc.transform.q = corner_down;
        desc.ccd = true;
        const BodyId id = world.add_body(desc);
        // A whole metre per step, from a height of 0.38 m: the first step would already end below
        // the floor.
        world.set_velocity(id, {0, -60, 0}, {});
        run(world, 60);
        // The ball rests at 0.2 m and the octahedron, lying on a face, at 0.5 / sqrt(3) = 0.29 m,
        // so both have some room above this bound.
        EXPECT_GT(world.body(id).transform.p.y, 0.15f) << static_cast<int>(shape.kind());
    }
}

TEST(ContinuousCollision, TriangleLetsThroughWhatItsFilterWordAdmitsNot) {
    struct Case {
        std::uint32_t word;
        bool stops;
    };
    // Layer 3 meets layer 9, but not layer 4.
    for (const auto& [word, stops] : {Case{9, true}, Case{4, false}}) {
        World world;
        const auto mesh = std::make_shared<const Mesh>(
            Mesh({{0, -9, -9}, {0, 9, 0}, {0, -9, 9}}, {{0, 1, 2}}).with_tri_filter({word}));
        // With this value in the body's filter_info the word of the triangle that is hit decides,
        // instead of one word for the whole body.
        world.add_body({.shape = {mesh}, .filter_info = CollisionFilter::mesh_decides});
        BodyDesc desc = dynamic(cube(), {-5, 0, 0});
        desc.filter_info = 3;
        desc.ccd = true;
        const BodyId id = world.add_body(desc);
        world.set_velocity(id, {100, 0, 0}, {});
        run(world, 10);
        // Ten steps at 100 m/s cover 16.7 m, so a cube that is let through ends near x = 11.7 and
        // one that is stopped stays on the negative side.
        EXPECT_EQ(world.body(id).transform.p.x < 0, stops) << word;
    }
}

TEST(ContinuousCollision, ImpactIsToldForOneStepEvenIfItWasTheBodysLast) {
    WorldSettings settings;
    settings.border = 1;  // which the body has crossed when it meets the wall
    World world(settings, CollisionFilter::shipped());
    world.add_body({.shape = {Box{{0.05f, 3, 3}}}, .transform = {{}, {3, 0, 0}}});
    BodyDesc desc = dynamic(cube(), {});
    desc.ccd = true;
    const BodyId id = world.add_body(desc);
    // High speeds are cut to 202.8 m/s, which is still 3.4 m in a step. The cube's middle is at
    // 2.45 when its front meets the wall, so one and the same step takes it over the border at 1
    // and into the wall.
    world.set_velocity(id, {240, 0, 0}, {});

    std::vector<ContactEvent> contacts;
    world.step();
    // The border has already frozen the body by now, and the impact must be told nevertheless.
    ASSERT_EQ(world.body(id).motion, MotionType::Fixed);
    world.contacts_of(id, contacts);
    EXPECT_EQ(contacts.size(), 1u);
    world.step();
    // The vector still holds the contact from before, so the call has to replace what is in it and
    // not merely append.
    world.contacts_of(id, contacts);
    EXPECT_TRUE(contacts.empty());
}

// The edges between triangles of a level floor are no obstacle, and what is pushed is none either.
TEST(ContinuousCollision, FastBodySlidesOverSeamsAndSweepsLightThingsAway) {
    World world;
    std::vector<V3> corners;
    std::vector<Mesh::Triangle> triangles;
    // A row adds two corners, and two triangles that join them to the next row. The last row has
    // no next one, hence the break after its corners: 101 rows give 200 triangles on 200 m of
    // floor.
    for (std::uint32_t row = 0; row <= 100; ++row) {
        const float x = static_cast<float>(row) * 2;
        corners.insert(corners.end(), {{x, 0, -5}, {x, 0, 5}});
        if (row == 100) break;
        triangles.push_back({2 * row, 2 * row + 1, 2 * row + 3});
        triangles.push_back({2 * row, 2 * row + 3, 2 * row + 2});
    }
    world.add_body({.shape = {std::make_shared<const Mesh>(corners, triangles)}});
    world.add_body(dynamic(cube(0.2f), {30, 0.2f, 0}, 1));
    BodyDesc desc = dynamic(cube(), {2, 0.5f, 0}, 1000);
    desc.ccd = true;
    desc.friction = 0;
    const BodyId id = world.add_body(desc);
    world.set_velocity(id, {60, 0, 0}, {});
    run(world, 120);
    // The way is 2 + 60 m/s x 2 s = 122 m. Taking the 1 kg cube along costs the 1000 kg body about
    // 0.06 m/s, well within the tolerance; being stopped at a single seam would not be.
    EXPECT_NEAR(world.body(id).transform.p.x, 122, 1);
    EXPECT_NEAR(world.body(id).linear_velocity.x, 60, 0.5f);
}

// Carries a line of points sideways: a wall or a floor, two triangles between one point and the next.
Shape ribbon(std::span<const V3> line, const V3& half_width) {
    std::vector<V3> corners;
    std::vector<Mesh::Triangle> triangles;
    for (const V3& point : line) {
        // Index of the first of the two corners that this point adds. The third point has next = 4
        // and makes the triangles {2, 3, 5} and {2, 5, 4}; the first point has nothing behind it
        // to join. The triangles face along half_width x direction of the line, so a wall along +z
        // with its width along y faces +x.
        const auto next = static_cast<std::uint32_t>(corners.size());
        if (next > 0) triangles.insert(triangles.end(), {{next - 2, next - 1, next + 1}, {next - 2, next + 1, next}});
        corners.insert(corners.end(), {point - half_width, point + half_width});
    }
    return {std::make_shared<const Mesh>(corners, triangles)};
}

// The tests that press a car against a surface apply 10 x 1500 N, which means 10 m/s^2 for this
// mass. Whoever changes the mass has to change those forces with it.
BodyDesc fast_car(const Shape& shape, const V3& place) {
    BodyDesc desc = dynamic(shape, place, 1500);
    desc.friction = 0;
    desc.ccd = true;
    return desc;
}

// Built once and shared by the test's many worlds. The roof falls from 0.5 at the tail to the
// floor of the car at z = 1.6, and from there the nose narrows from 0.9 to 0.6 on either side, so
// it has slanted edges that a box lacks.
const Shape& wedge_car() {
    static const Shape hull = *Shape::hull(std::vector<V3>{{-0.9f, -0.4f, -2},
                                                           {0.9f, -0.4f, -2},
                                                           {-0.9f, 0.5f, -2},
                                                           {0.9f, 0.5f, -2},
                                                           {-0.9f, -0.4f, 1.6f},
                                                           {0.9f, -0.4f, 1.6f},
                                                           {-0.6f, -0.4f, 2},
                                                           {0.6f, -0.4f, 2}});
    return hull;
}

// Pressed against a wall or a floor without friction, a car keeps its speed, wherever between two seams it arrives.
TEST(WorldStep, CarSlidesOverSeamsAsIfThereWereNone) {
    struct Surface {
        const char* name;
        V3 up, half_width;
        float radius;  // m: it bends towards the car; negative: away from it
    };
    constexpr float straight = 1e6f;
    const Surface surfaces[] = {{"wall", {1, 0, 0}, {0, 9, 0}, straight},
                                {"wall bending towards the car", {1, 0, 0}, {0, 9, 0}, 150},
                                {"wall bending away", {1, 0, 0}, {0, 9, 0}, -150},
                                {"floor", {0, 1, 0}, {9, 0, 0}, straight},
                                {"floor in a dip", {0, 1, 0}, {9, 0, 0}, 150}};
    for (const auto& [name, up, half_width, radius] : surfaces) {
        for (const float cell : {5.0f, 0.5f}) {
            std::vector<V3> line;
            for (float way = -5; way < 75; way += cell) {
                // Equals radius x (1 - cos(way / radius)), but keeps its digits on the nearly
                // straight surfaces: with a radius of 1e6 the cosine would round to 1 in float and
                // the height to 0. A negative radius makes the height negative, and the surface
                // bends away.
                const float height = 2 * radius * std::pow(std::sin(way / radius / 2), 2.0f);
                line.push_back(up * height + V3{0, 0, radius * std::sin(way / radius)});
            }
            const Shape surface = ribbon(line, half_width);
            for (const Shape& shape : {Shape{Box{{0.9f, 0.6f, 2}}}, wedge_car()}) {
                // Half a metre apart, the ten starts cover one of the 5 m cells. The farthest nose
                // gets to about 4.5 + 60 + 2 = 66.5 m, short of the surface's last point at 70 m
                // or beyond.
                for (int start = 0; start < 10; ++start) {
                    World world;
                    world.add_body({.shape = surface});
                    const V3 place = up * 1.1f + V3{0, 0, 0.5f * static_cast<float>(start)};
                    const BodyId car = world.add_body(fast_car(shape, place));
                    world.set_undo_gravity(car, 0.0f);
                    // The car starts clear of the surface and comes at it with 3 m/s, so it lands
                    // at a shallow slant before it slides.
                    world.set_velocity(car, V3{0, 0, 30} - up * 3, {});
                    for (int step = 0; step < 120; ++step) {
                        world.step();
                        const Body& body = world.body(car);
                        const float sine = body.transform.p.z / radius;
                        // The surface's normal on the car's side, for the car's present z. The
                        // push has to follow the bend, or it would brake or drive the car along
                        // the surface.
                        const V3 away = up * std::sqrt(1 - sine * sine) - V3{0, 0, sine};
                        // Following the bend away from the car at 30 m/s takes 900 / 150 = 6
                        // m/s^2, so a push of 10 keeps it in touch there. The force is given anew
                        // after each step and acts in the next one.
                        world.apply_force(car, away * (-10 * 1500));
                    }
                    // The length and not the z part is compared, because the bends turn the car's
                    // direction of travel.
                    EXPECT_GT(length(world.body(car).linear_velocity), 29)
                        << name << ", cells of " << cell << " m, start " << start;
                }
            }
        }
    }
}

// The second piece of the wall stands 2 cm farther out, and nothing joins the two; a block has an end there. Wherever
// the car's front is when it gets there, it is pushed aside.
TEST(WorldStep, CarSlidesPastTheEndsOfPiecesThatDoNotLineUp) {
    const V3 end{0.02f, 0, 10}, far_end{0.02f, 0, 40}, back{-0.6f, 0, 10};
    // At 30 m/s a step covers 0.5 m. Starts 1 cm apart, spread over 1 m, let the front end its
    // step at many distances from the gap, and odd and even starts take turns between a block and
    // a bare edge.
    for (int start = 0; start < 100; ++start) {
        const bool is_block = start % 2 == 1;
        World world;
        world.add_body({.shape = ribbon(std::vector<V3>{{0, 0, -5}, {0, 0, 10}}, {0, 9, 0})});
        world.add_body(
            {.shape = ribbon(is_block ? std::vector{back, end, far_end} : std::vector{end, far_end}, {0, 9, 0})});
        // The car's side is 1 mm clear of the first piece, so the second one juts 19 mm into its
        // way. In 40 steps the front gets from z = 2 to about 22, well past the joint at z = 10.
        const BodyId car =
            world.add_body(fast_car({Box{{0.9f, 0.6f, 2}}}, {0.901f, 0, 0.01f * static_cast<float>(start)}));
        world.set_undo_gravity(car, 0.0f);
        world.set_velocity(car, {0, 0, 30}, {});
        run(world, 40);
        EXPECT_GT(world.body(car).linear_velocity.z, 29) << start;
    }
}

// In the middle of a wall a triangle's end is no end: the corner of a car that comes at a slant is held all the same.
TEST(WorldStep, CornerOfACarIsHeldAtTheSeamsOfAWall) {
    std::vector<V3> line;
    for (float x = -5; x < 5; x += 0.5f) line.push_back({x, 0, 0});
    const Shape wall = ribbon(line, {0, 9, 0});
    const V3 half{0.9f, 0.6f, 2};
    for (const float angle : {0.6f, -0.6f, 0.9f, -0.9f}) {
        const Quat turn{0, std::sin(angle / 2), 0, std::cos(angle / 2)};
        // The corner that reaches farthest towards +z, which is the left one for a positive angle
        // and the right one for a negative. Subtracting it from the place wanted puts this corner,
        // and not the car's middle, 1 cm behind the wall.
        const V3 corner = turn.rotate({angle > 0 ? -half.x : half.x, 0, half.z});
        // The corner's places run from 0 to 0.49 m, which is one cell of the wall from seam to
        // seam.
        for (int place = 0; place < 50; ++place) {
            const Tf car{turn, V3{0.01f * static_cast<float>(place), 0, 0.01f} - corner};
            std::vector<RawContact> contacts;
            narrow::collide({Box{half}}, car, wall, {}, 0.05f, contacts);
            // Has to end the test on failure, since the minimum of an empty range is undefined.
            ASSERT_FALSE(contacts.empty()) << angle << " " << place;
            const float deepest = std::ranges::min(contacts, {}, &RawContact::separation).separation;
            EXPECT_NEAR(deepest, -0.01f, 0.001f) << angle << " " << place;
        }
    }
}

// Each block is a body of its own. The car leans on them, and is in them by a hair's breadth.
TEST(WorldStep, CarSlidesAlongARowOfBlocks) {
    for (int start = 0; start < 30; ++start) {
        World world;
        for (int block = 0; block < 10; ++block) {
            // Each block is 3 m long and they stand 3 m apart, so their faces at x = 0 meet
            // without a gap. The row reaches from -1.5 to 28.5, beyond the 22.3 m that the front
            // of the car gets to.
            world.add_body(
                {.shape = {Box{{0.3f, 0.6f, 1.5f}}}, .transform = {{}, {-0.3f, 0, 3 * static_cast<float>(block)}}});
        }
        const V3 place = {0.905f, 0, 0.01f * static_cast<float>(start)};
        const BodyId car = world.add_body(fast_car({Box{{0.9f, 0.6f, 2}}}, place));
        world.set_undo_gravity(car, 0.0f);
        world.set_velocity(car, {0, 0, 10}, {});
        for (int step = 0; step < 120; ++step) {
            // Closes the 5 mm between car and blocks and then holds the car against them, so each
            // joint is passed under load.
            world.apply_force(car, {-10 * 1500, 0, 0});
            world.step();
        }
        EXPECT_GT(world.body(car).linear_velocity.z, 9.9f) << start;
    }
}

TEST(WorldStep, CrateStandsOnNarrowLedges) {
    const Shape thin_wall = ribbon(std::vector<V3>{{0, 0, -3}, {0, 0, 3}}, {0, 1, 0});
    // The blocks' inner sides are at 0.49, which leaves 1 cm of ledge under either side of the
    // crate, whose half width is 0.5. The walls are mere edges, 3 cm inside its sides. At a height
    // of -1 the tops of both kinds are at 0.
    for (const auto& [support, from_middle] : {std::pair(cube(1), 1.49f), {thin_wall, 0.47f}}) {
        World world;
        for (const float side : {-1.0f, 1.0f})
            world.add_body({.shape = support, .transform = {{}, {side * from_middle, -1, 0}}});
        const BodyId crate = world.add_body(dynamic(cube(), {0, 0.5f, 0}, 20));
        run(world, 300);
        EXPECT_NEAR(world.body(crate).transform.p.y, 0.5f, 0.001f) << from_middle;
    }
}

TEST(WorldStep, RealEdgesStopACar) {
    struct Obstacle {
        const char* name;
        std::vector<V3> line;  // seen from above; the car comes along z and should get no farther than 40
        float x;               // of the car
    };
    const Obstacle obstacles[] = {{"end of a wall", {{0, 0, 40}, {0, 0, 45}, {0, 0, 50}}, 0.1f},
                                  {"inner corner", {{0, 0, -5}, {0, 0, 20}, {0, 0, 40}, {9, 0, 40}}, 0.91f},
                                  {"step in a wall", {{0, 0, -5}, {0, 0, 40}, {0.4f, 0, 40}, {0.4f, 0, 60}}, 0.91f}};
    for (const auto& [name, line, x] : obstacles) {
        for (const float speed : {5.0f, 30.0f, 90.0f}) {
            World world;
            world.add_body({.shape = ribbon(line, {0, 9, 0})});
            // The front starts at z = 38, 2 m before the obstacle. The slowest car could go 2.5 m
            // in the 30 steps, and the fastest makes 1.5 m in a single one.
            const BodyId car = world.add_body(fast_car({Box{{0.9f, 0.6f, 2}}}, {x, 0, 36}));
            world.set_undo_gravity(car, 0.0f);
            world.set_velocity(car, {0, 0, speed}, {});
            float farthest = 0;
            for (int step = 0; step < 30; ++step) {
                world.step();
                const V3& place = world.body(car).transform.p;
                if (place.x > x + 0.3f) break;  // glanced off, and may go on beside the obstacle
                // Follows the front and not the middle, so that the bounds are 0.2 m on either
                // side of the edge at z = 40. The lower one makes sure that the car got there.
                farthest = std::max(farthest, place.z + 2);
            }
            EXPECT_GT(farthest, 39.8f) << name << " " << speed;
            EXPECT_LT(farthest, 40.2f) << name << " " << speed;
        }
    }
}

// The boxes of the two meet and part within one update. Had the pair been kept, it would outlive both boxes.
TEST(WorldStep, BodyThatJumpsPastAnotherNeverMeetsItsGhost) {
    World world;
    const BodyId post = world.add_body({.shape = cube()});
    const BodyId id = world.add_body(dynamic(cube(), {-3, 0, 0}));
    world.set_undo_gravity(id, 0.0f);
    world.step();
    // Set across the post without travelling there: a step ends on one side of it and the next
    // begins on the other.
    world.set_transform(id, {{}, {3, 0, 0}});
    world.step();
    world.remove_body(post);
    // At 0.8 m the two cubes would overlap by 0.2 m if the post were still there, so a leftover
    // pair would push the body.
    world.set_transform(id, {{}, {0.8f, 0, 0}});
    world.step();
    EXPECT_EQ(world.manifold(post, id), nullptr);
    // Compared exactly: without gravity and without a push the velocity has to stay at zero.
    EXPECT_EQ(world.body(id).linear_velocity, V3{});
}

TEST(WorldStep, SameRunGivesTheSameBytes) {
    // Builds the same heap from nothing on each call, with places taken from sine and cosine
    // instead of random numbers. Every third body is a cylinder, so pairs of different shapes meet
    // in the heap.
    const auto heap_of_boxes = [] {
        World world;
        world.add_body({.shape = floor_mesh(), .friction = 0.5f});
        for (int index = 0; index < 30; ++index) {
            const auto place = static_cast<float>(index);
            world.add_body(dynamic(index % 3 ? cube(0.3f) : Shape{Cylinder{0.3f, 0.2f}},
                                   {std::sin(place), 1 + 0.4f * place, std::cos(place)}));
        }
        run(world, 200);
        std::vector<Tf> places;
        for (BodyId id = 0; id < world.body_count(); ++id) places.push_back(world.body(id).transform);
        return places;
    };
    // The places are compared without a tolerance, so a change in the order in which contacts are
    // solved can already fail here.
    EXPECT_EQ(heap_of_boxes(), heap_of_boxes());
}

struct Events {
    std::vector<std::string> log;
};

// A listener that takes a body out of the world when it is hit.
struct Remover final : ContactListener {
    World& world;
    explicit Remover(World& from) : world(from) {}
    // Changes the set of bodies in the middle of a step, while the world is still at work on their
    // contacts.
    void contact_added(ContactEvent& event) override { world.remove_body(event.body_b); }
};

TEST(WorldStep, ListenerThatChangesTheWorldEndsTheProgram) {
    // Has to live until the step is over, because it turns the fatal error into an exception that
    // the test can catch.
    const qv_base::FatalThrows fatal_throws;
    World world;
    world.add_body({.shape = floor_mesh()});
    world.add_body(dynamic(cube(), {0, 0.5f, 0}));
    world.add_listener(std::make_unique<Remover>(world));
    EXPECT_THROW(world.step(), qv_base::FatalError);
}

// A body that turns while it slides: the ground's normal must not turn with it.
TEST(WorldStep, TellsWhatABodyTouchedAsItWasThen) {
    World world;
    const BodyId id = world.add_body(dynamic(cube(), {0, 0.5f, 0}));
    world.add_body({.shape = floor_mesh()});  // is newer than the body
    run(world, 2);
    // This turns the cube by 0.1 rad in the step. A normal that turned with it would be off by
    // about 0.1, far more than the 1e-5 allowed below.
    world.set_velocity(id, {3, 0, 0}, {6, 0, 0});
    world.step();
    std::vector<ContactEvent> contacts;
    world.contacts_of(id, contacts);
    ASSERT_FALSE(contacts.empty());
    for (const ContactEvent& contact : contacts) {
        EXPECT_LT(length(contact.normal - V3{0, -1, 0}), 1e-5f);
        // The contacts lie at the cube's sides, half a metre from its middle, measured from where
        // the body is after the step.
        EXPECT_NEAR(std::abs(contact.position.x - world.body(id).transform.p.x), 0.5f, 0.01f);
    }
}

// Writes each call into a log that outlives the world. The world owns the recorder, which holds a
// mere reference, so tests must declare their Events before the World. What it sets in disabled
// decides whether the contact takes effect.
class Recorder final : public ContactListener {
public:
    Recorder(Events& events, bool disable) : events_(events), disable_(disable) {}
    void contact_added(ContactEvent& event) override {
        events_.log.push_back("added");
        event.disabled = disable_;
    }
    void contact_confirmed(const ContactEvent& event) override {
        EXPECT_GT(event.impulse, 0);
        events_.log.push_back("confirmed");
    }
    void contact_removed(const ContactEvent&) override { events_.log.push_back("removed"); }

private:
    Events& events_;
    bool disable_;
};

TEST(WorldStep, ListenerHearsOfAContactFromItsBeginToItsEnd) {
    struct Case {
        bool disable;
        std::vector<std::string> log;
    };
    // Two steps give one \"added\" and two \"confirmed\", and taking the ball away gives
    // \"removed\". A contact that was disabled is neither confirmed nor reported as removed.
    for (const auto& [disable, log] : {Case{false, {"added", "confirmed", "confirmed", "removed"}},  //
                                       Case{true, {"added"}}}) {
        Events events;
        World world;
        world.add_listener(std::make_unique<Recorder>(events, disable));
        world.add_body({.shape = floor_mesh()});
        const BodyId ball = world.add_body(dynamic({Sphere{0.5f}}, {5, 0.5f, 1}));
        run(world, 2);
        world.remove_body(ball);
        EXPECT_EQ(events.log, log);
        // The floor was added first and so has id 0.
        EXPECT_EQ(world.manifold(0, ball), nullptr);
    }
}

TEST(WorldStep, ListenersHearOneAfterTheOther) {
    Events first, second;
    World world;
    // Both write to the same event, in the order in which they were added. The first disables the
    // contact and the second enables it again, so it counts, and both hear it confirmed.
    world.add_listener(std::make_unique<Recorder>(first, true));
    world.add_listener(std::make_unique<Recorder>(second, false));  // has the last word
    world.add_body({.shape = floor_mesh()});
    world.add_body(dynamic({Sphere{0.5f}}, {5, 0.5f, 1}));
    run(world, 1);
    EXPECT_THAT(first.log, testing::ElementsAre("added", "confirmed"));
    EXPECT_EQ(second.log, first.log);
}

TEST(WorldStep, SleepersWakeWhenSomethingComes) {
    WorldSettings settings;
    settings.sleep_time = 0.5f;
    World world(settings, CollisionFilter::shipped());
    world.add_body({.shape = floor_mesh()});
    const BodyId lower = world.add_body(dynamic(cube(), {0, 0.5f, 0}));
    const BodyId upper = world.add_body(dynamic(cube(), {0, 1.5f, 0}));
    // Two seconds, well over the half second of rest after which bodies may fall asleep.
    run(world, 120);
    EXPECT_TRUE(world.body(lower).is_asleep() && world.body(upper).is_asleep());

    const BodyId falling = world.add_body(dynamic(cube(), {0, 3, 0}));
    // The cube falls 0.5 m to the top of the stack, which takes 0.25 s or 15 steps. The 15 steps
    // that remain are shorter than the sleep time, so nobody can have dozed off again before the
    // check.
    run(world, 30);
    EXPECT_FALSE(world.body(lower).is_asleep() || world.body(upper).is_asleep() || world.body(falling).is_asleep());
}

TEST(WorldStep, BodyBeyondTheBorderIsTakenOutOfPlay) {
    for (const BorderMode mode : {BorderMode::Freeze, BorderMode::Remove, BorderMode::Ignore}) {
        WorldSettings settings;
        settings.border_mode = mode;
        World world(settings, CollisionFilter::shipped());
        // Two steps at 100 m/s lead to about 3502 m, past the default border.
        const BodyId id = world.add_body(dynamic(cube(), {0, 0, 3499}));
        world.set_velocity(id, {0, 0, 100}, {});
        run(world, 2);
        // Freezing makes the body Fixed and takes its speed. A removed body is no longer present,
        // but can still be read by its id and keeps its last speed; with Ignore nothing changes.
        EXPECT_EQ(world.body(id).motion == MotionType::Fixed, mode == BorderMode::Freeze);
        EXPECT_EQ(world.is_present(id), mode != BorderMode::Remove);
        EXPECT_EQ(world.body(id).linear_velocity == V3{}, mode == BorderMode::Freeze);
    }
}

TEST(Motion, SenselessSpeedsStopABodyAndHighOnesAreCut) {
    World world;
    const BodyId id = world.add_body(dynamic(cube(), {}));
    world.set_undo_gravity(id, 0.0f);
    world.set_velocity(id, {0, 0, 500}, {0, 200, 0});
    world.step();
    EXPECT_NEAR(world.body(id).linear_velocity.z, 202.8f, 1e-3f);
    // Half a turn's angle is 0.9 quarter turns at most: 169.6 rad/s.
    EXPECT_NEAR(world.body(id).angular_velocity.y, 0.9f * 3.14159265f * 60, 0.01f);

    // Before it reaches anything that the body touches.
    const BodyId neighbour = world.add_body(dynamic(cube(), world.body(id).transform.p + V3{0, 0.99f, 0}));
    world.set_undo_gravity(neighbour, 0.0f);
    world.set_velocity(id, {NAN, 0, 0}, {0, 1, 0});
    world.apply_force(neighbour, {0, 0, INFINITY});
    const V3 before = world.body(id).transform.p;
    world.step();
    // A comparison with NaN is false, so these checks also fail if a place or speed has become
    // NaN.
    EXPECT_LT(length(world.body(id).transform.p - before), 0.02f);  // the two were pushed apart
    EXPECT_LT(length(world.body(neighbour).linear_velocity), 1);
}

// Its middle gets below the ground between two steps.
TEST(WorldStep, AThinRodThatRollsStaysOnTheGround) {
    World world;
    world.add_body({.shape = floor_mesh(), .friction = 0.5f});
    const BodyId id = world.add_body(dynamic({Box{{0.01f, 0.01f, 0.6f}}}, {3, 0.02f, 0}));
    // At 30 rad/s the rod turns by half a radian in a step, while its middle is never more than
    // 1.4 cm from its surface across the roll.
    world.set_velocity(id, {}, {0, 0, 30});
    run(world, 120);
    // The middle may dip a little below the floor. A rod that was lost there would be some 30 m
    // down after two seconds.
    EXPECT_NEAR(world.body(id).transform.p.y, 0, 0.03f);
}

}  // namespace
}  // namespace qv_physics
