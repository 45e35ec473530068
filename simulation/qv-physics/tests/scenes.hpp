// Scenes that a world must play alike whatever its settings are.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "qv-physics/world.hpp"

namespace qv_physics {

inline BodyDesc dynamic(Shape shape, const V3& place, float mass = 1) {
    return {.shape = std::move(shape),
            .transform = {{}, place},
            .motion = MotionType::Dynamic,
            .mass = mass,
            .friction = 0.5f};
}

inline Shape cube(float half = 0.5f) {
    return {Box{{half, half, half}}};
}

// A level square of two triangles, 40 m wide, with its top at y = 0.
inline Shape floor_mesh() {
    return {std::make_shared<const Mesh>(std::vector<V3>{{-20, 0, -20}, {-20, 0, 20}, {20, 0, 20}, {20, 0, -20}},
                                         std::vector<Mesh::Triangle>{{0, 1, 2}, {0, 2, 3}})};
}

inline void run(World& world, int steps) {
    for (int step = 0; step < steps; ++step) world.step();
}

inline void expect_bodies_fall_by_their_own_gravity(const WorldSettings& settings) {
    struct Case {
        std::optional<float> undo_gravity;
        double fallen;  // g / 3600 x (1 + 2 + ... + 60)
    };
    for (const auto& [undo_gravity, fallen] : {Case{{}, 8.13333}, Case{9.81f, 4.98675}, Case{0.0f, 0}}) {
        World world(settings, CollisionFilter::shipped());
        const BodyId id = world.add_body(dynamic(cube(), {}));
        world.set_undo_gravity(id, undo_gravity);
        run(world, 60);
        EXPECT_NEAR(world.body(id).transform.p.y, -fallen, 1e-4);
    }
}

// The speed (m/s, upwards) of a ball after it came down on the floor. The two bounce with the root of 0.5 x 1, which is
// 0.711 in steps of 1/128, when the ball arrives with more than 0.533 m/s.
inline float speed_after_bounce(WorldSettings settings, BodyDesc floor, float speed) {
    settings.restitution_threshold = 0.533f;
    settings.gravity = {};
    World world(settings, CollisionFilter::shipped());
    floor.restitution = 1;
    world.add_body(std::move(floor));
    BodyDesc ball = dynamic({Sphere{0.5f}}, {1, 0.54f, 0});
    ball.restitution = 0.5f;
    const BodyId id = world.add_body(std::move(ball));
    world.set_velocity(id, {0, -speed, 0}, {});
    run(world, 12);
    return world.body(id).linear_velocity.y;
}

}  // namespace qv_physics
