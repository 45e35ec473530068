#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "qv-physics/math.hpp"
#include "qv-physics/shape.hpp"

namespace qv_physics {

// A body's place in its world's list. Ids are never used again.
using BodyId = std::uint32_t;

enum class MotionType : std::uint8_t {
    Fixed,      // never moves
    Dynamic,    // moved by gravity, forces, contacts
    Keyframed,  // moved only by the velocities that its owner sets; nothing pushes it
};

// What a creator hands to World::add_body.
struct BodyDesc {
    Shape shape = {};
    Tf transform = {};
    MotionType motion = MotionType::Fixed;
    float mass = 0;                           // kg, above 0 for a dynamic body
    std::optional<V3> inertia_override = {};  // kg m2 along the local axes, in place of the shape's own
    float friction = 0;
    float restitution = 0;
    float linear_damping = 0;   // per second
    float angular_damping = 0;  // per second
    std::uint32_t filter_info = 0;
    std::uint32_t user_word = 0;  // the creator's; contact events carry it
    bool ccd = false;             // asks for continuous collision
};

// The hits that a fast body took within the current step.
struct ToiHistory {
    struct Hit {
        V3 normal;       // unit, towards the other body
        float time = 0;  // share of the step
        BodyId other = 0;
    };

    std::array<Hit, 4> hits;
    std::uint8_t count = 0;

    void clear() { count = 0; }
    bool accepts(const V3& normal, float time) const;
    void push(const Hit& hit);
};

struct Body {
    Shape shape;
    Tf transform;
    V3 linear_velocity;   // m/s
    V3 angular_velocity;  // rad/s, world space
    float inv_mass = 0;   // 0 unless dynamic
    V3 inv_inertia;       // along the local axes, 0 unless dynamic
    float friction = 0;
    float restitution = 0;
    float linear_damping = 0;
    float angular_damping = 0;
    std::uint32_t filter_info = 0;
    std::uint32_t user_word = 0;
    V3 force;   // gathered for the next step
    V3 torque;  // gathered for the next step
    float rest_time = 0;
    float radius = 0;  // half the diagonal of the shape's local box
    bool ccd = false;
    bool active = true;  // awake
    MotionType motion = MotionType::Fixed;

    // With a value, the body falls with that acceleration in place of the world's gravity.
    std::optional<float> undo_gravity;

    ToiHistory toi_history;

    Aabb local_box;  // of the shape, which never changes

    explicit Body(BodyDesc desc);

    Aabb aabb() const;
    V3 inv_inertia_mul(const V3& v) const;  // the world inverse inertia applied to v

    // m/s2, where everything else falls with `gravity`.
    V3 fall_acceleration(const V3& gravity) const {
        return undo_gravity ? V3{gravity.x, -*undo_gravity, gravity.z} : gravity;
    }

    float mass() const { return inv_mass > 0 ? 1.0f / inv_mass : 0.0f; }
    bool is_moving() const { return motion == MotionType::Keyframed || (motion == MotionType::Dynamic && active); }
    bool is_asleep() const { return motion == MotionType::Dynamic && !active; }
};

}  // namespace qv_physics
