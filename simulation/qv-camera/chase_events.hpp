#pragma once

#include "qv-camera/chase_params.hpp"
#include "qv-camera/chase_state.hpp"

namespace qv_camera {

// The box of the player's car: where the camera's way out of walls begins.
struct Chassis {
    V3 position;
    V3 right, up, forward;
    V3 box_min, box_max;  // along these axes, from the position
};

// What happens to the chase camera in one tick. A race fills in the chassis only; the rest keeps still by default.
struct Inputs {
    std::array<float, 4> free_look_stick{};  // the first two are its axes
    float nemesis_collision_time = 0;        // s since the nemesis hit the car
    float value_968 = 0;                     // kept, but read by nothing, as are the other ones named so
    Chassis chassis{};
    V3 position_offset;
    V3 rotation_offset;  // radians: y turns the view, z rolls it
    V3 interest_point;
    float interest_value = 0;
    float interest_weight = 0;  // 0: there is none
    float powerplay_level = 0;  // how loud a power play is
    float nemesis_distance = NemesisOffsets::none_near;
    V3 vector_932, vector_948;
    bool close_view = false;
    bool shake_boost = false;
    bool free_look_release = false;
    bool springs_off = false;

    void apply(ChaseState& state) const;
};

// Motions that join the camera's step when something happens. The eye turns about `focus`, what the camera looks at.
namespace chase_events {

// Lets the stick turn the view, and returns how far it has taken over: 0 to 1.
float free_look(ChaseState& state, float dt, const FreeLook& settings, const ChaseTarget& car, float heading);
void free_look_position(const ChaseState& state, const FreeLook& settings, const ChaseTarget& car, float amount,
                        V3& eye);

// After a blow of this kind; for NemesisTruck there is none.
void shake_position(ChaseState& state, float dt, const ChaseTarget& car, CollisionKind kind,
                    const CollisionShake& settings, const Basis& basis, const V3& focus, V3& eye);
void shake_roll(ChaseState& state, CollisionKind kind, const CollisionShake& settings, Basis& basis);

// `loud_time` counts the seconds of a power play that stays loud.
void powerplay_shake(ChaseState& state, float& loud_time, float dt, const PowerplayShake& settings, const Basis& basis,
                     const V3& focus, V3& eye);
void powerplay_roll(ChaseState& state, const PowerplayShake& settings, Basis& basis);

void nemesis_shake(ChaseState& state, float dt, const ChaseParams& params, float lateral_bump, Basis& basis);

// Returns the bump that the nemesis shake adds to its roll.
float bump(ChaseState& state, float dt, const ChaseTarget& car, const ChaseParams& params, V3& eye);
void car_lean(ChaseState& state, float dt, const ChaseTarget& car, const CarLean& settings, V3& eye);

// Moves a point by an offset along the axes, and returns its new z.
float adjust_position(const V3& offset, const Basis& axes, V3& point);

void interest_point(const ChaseState& state, const ChaseTarget& car, const InterestPoint& settings, const V3& eye,
                    Basis& basis);

}  // namespace chase_events
}  // namespace qv_camera
