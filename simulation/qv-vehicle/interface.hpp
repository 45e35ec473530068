#pragma once

#include <optional>

#include "qv-math/math.hpp"
#include "qv-math/units.hpp"

// The vehicle model sees its rigid body only through these: a body of the physics world when it races, a plain record
// when it is tried without a world. World space, metres, seconds, radians.
namespace qv_vehicle {

using qv_math::Aabb;
using qv_math::M3;
using qv_math::Quat;
using qv_math::Tf;
using qv_math::V3;
using qv_math::game_units::mph_per_mps;

// The axes of the car frame in the world: x to the left side, y up, z forward. (The driver's right is -x.)
struct Axes {
    V3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};

    static Axes of(const Quat& orientation);
    V3 to_world(const V3& v) const { return x * v.x + y * v.y + z * v.z; }
    V3 to_local(const V3& v) const { return {dot(x, v), dot(y, v), dot(z, v)}; }
};

class RigidBodyView {
public:
    virtual ~RigidBodyView() = default;
    virtual Quat orientation() const = 0;
    virtual V3 center_of_mass() const = 0;
    virtual V3 linear_velocity() const = 0;
    virtual V3 angular_velocity() const = 0;
    virtual float inverse_mass() const = 0;
    virtual V3 inverse_inertia_mul(const V3& v) const = 0;  // the world inverse inertia applied to v
    virtual V3 center_of_mass_local() const = 0;            // from the origin, in the car frame

    Axes rotation_columns() const { return Axes::of(orientation()); }
    V3 origin() const { return center_of_mass() - orientation().rotate(center_of_mass_local()); }
    float mass() const { return inverse_mass() > 0 ? 1.0f / inverse_mass() : 0.0f; }
    V3 velocity_at(const V3& point) const {
        return linear_velocity() + cross(angular_velocity(), point - center_of_mass());
    }
};

// Every call changes the body at once.
class CarBody : public RigidBodyView {
public:
    virtual void apply_impulse(const V3& impulse) = 0;  // at the centre of mass
    virtual void apply_point_impulse(const V3& impulse, const V3& point) = 0;
    virtual void set_linear_velocity(const V3& velocity) = 0;
    virtual void set_angular_velocity(const V3& velocity) = 0;
    virtual void set_position(const V3& origin) = 0;            // keeps the orientation
    virtual void set_orientation(const Quat& orientation) = 0;  // turns about the origin; normalises

    void apply_force(float dt, const V3& force) { apply_impulse(force * dt); }
    void apply_force_at_point(float dt, const V3& force, const V3& point) { apply_point_impulse(force * dt, point); }
    void apply_torque(float dt, const V3& torque) { angular_impulse(torque * dt); }
    void angular_impulse(const V3& impulse) { set_angular_velocity(angular_velocity() + inverse_inertia_mul(impulse)); }
    // Pushes at the centre of mass, whatever the mass: it never spins the body.
    void force_and_spin(const V3& acceleration, float dt) { apply_impulse(acceleration * mass() * dt); }
};

// What the crash machine needs beside.
class CrashBody : public CarBody {
public:
    virtual void set_center_of_mass_local(const V3& center) = 0;           // the origin stays where it is
    virtual void set_undo_gravity(std::optional<float> acceleration) = 0;  // none: falls as fast as everything else
    virtual void set_damping(float linear, float angular) = 0;             // per second
    virtual Aabb shape_bounds() const = 0;                                 // of the hull, in the world
    virtual V3 inverse_inertia_diagonal() const = 0;                       // about the car's axes
};

// A car body without a world.
class SimpleBody final : public CrashBody {
public:
    Quat rotation;
    V3 position;  // of the centre of mass
    V3 offset;    // centre of mass from the origin, car frame
    V3 velocity, spin;
    float inv_mass = 0;
    V3 inv_inertia;                     // along the car's axes
    std::optional<float> undo_gravity;  // only kept: nothing makes this body fall
    float linear_damping = 0, angular_damping = 0;
    V3 half_extents;  // of a hull about the centre of mass

    Quat orientation() const override { return rotation; }
    V3 center_of_mass() const override { return position; }
    V3 linear_velocity() const override { return velocity; }
    V3 angular_velocity() const override { return spin; }
    float inverse_mass() const override { return inv_mass; }
    V3 inverse_inertia_mul(const V3& v) const override;
    V3 center_of_mass_local() const override { return offset; }
    void apply_impulse(const V3& impulse) override { velocity += impulse * inv_mass; }
    void apply_point_impulse(const V3& impulse, const V3& point) override;
    void set_linear_velocity(const V3& v) override { velocity = v; }
    void set_angular_velocity(const V3& v) override { spin = v; }
    void set_position(const V3& origin) override { position = origin + rotation.rotate(offset); }
    void set_orientation(const Quat& orientation) override;
    void set_center_of_mass_local(const V3& center) override;
    void set_undo_gravity(std::optional<float> acceleration) override { undo_gravity = acceleration; }
    void set_damping(float linear, float angular) override { linear_damping = linear, angular_damping = angular; }
    Aabb shape_bounds() const override { return Aabb{-half_extents, half_extents}.transformed({rotation, position}); }
    V3 inverse_inertia_diagonal() const override { return inv_inertia; }
};

}  // namespace qv_vehicle
