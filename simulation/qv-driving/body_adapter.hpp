/*
 * Lets the vehicle model read and move one body of the physics world through the interfaces it
 * knows. The adapter keeps no state of its own, only references to the world and to the caller's
 * centre of mass and the body's id. Reads go straight to the body, so a change made through a
 * setter shows in the next read, within the same tick.
 */
#pragma once

#include "qv-physics/world.hpp"
#include "qv-vehicle/crash_state.hpp"
#include "qv-vehicle/interface.hpp"

namespace qv_driving {

// A car's body in the physics world, as the vehicle model sees it. Made for a tick.
class BodyAdapter final : public qv_vehicle::CrashBody, public qv_vehicle::CornerWorld {
public:
    using V3 = qv_math::V3;
    using Quat = qv_math::Quat;

    // The world does not know where the car's origin is: the caller keeps its centre of mass from there.
    BodyAdapter(qv_physics::World& world, qv_physics::BodyId id, V3& center_of_mass_local)
        : world_(world), id_(id), center_of_mass_local_(center_of_mass_local) {}

    Quat orientation() const override { return body().transform.q; }
    V3 center_of_mass() const override { return body().transform.p; }
    V3 linear_velocity() const override { return body().linear_velocity; }
    V3 angular_velocity() const override { return body().angular_velocity; }
    float inverse_mass() const override { return body().inv_mass; }
    V3 inverse_inertia_mul(const V3& v) const override { return body().inv_inertia_mul(v); }
    V3 center_of_mass_local() const override { return center_of_mass_local_; }

    void apply_impulse(const V3& impulse) override;
    void apply_point_impulse(const V3& impulse, const V3& point) override;
    void set_linear_velocity(const V3& velocity) override;
    void set_angular_velocity(const V3& velocity) override;
    // Takes the car's origin, not its centre of mass, unlike the position that center_of_mass()
    // reads.
    void set_position(const V3& origin) override;
    void set_orientation(const Quat& orientation) override;
    void set_center_of_mass_local(const V3& center) override;
    void set_undo_gravity(std::optional<float> acceleration) override;
    void set_damping(float linear, float angular) override;
    qv_math::Aabb shape_bounds() const override { return body().aabb(); }
    V3 inverse_inertia_diagonal() const override { return body().inv_inertia; }

    std::optional<V3> cast(const V3& from, const V3& to) const override;

private:
    const qv_physics::Body& body() const { return world_.body(id_); }
    void put(const V3& origin, const Quat& orientation);

    qv_physics::World& world_;
    qv_physics::BodyId id_;
    // The caller's own variable: set_center_of_mass_local() writes through it, so the change
    // outlasts the adapter. It must live at least as long as the adapter does.
    V3& center_of_mass_local_;
};

}  // namespace qv_driving
