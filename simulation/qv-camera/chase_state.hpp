#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "qv-camera/cam_common.hpp"

namespace qv_camera {

// Pulls a value towards a place of rest.
struct Spring {
    float inverse_mass = 0, strength = 0;
    float damping = 0;  // share of the velocity lost per step
    float max_displacement = 0, max_velocity = 0;
    float rest = 0, force = 0, position = 0, velocity = 0;

    void config(float mass, float spring_strength, float damping_share, float displacement_limit, float velocity_limit);
    void step(float dt);
    void relax(float rate, float dt);  // goes to its rest at a steady rate, without swinging
    void clear() { rest = force = position = velocity = 0; }
};

// A blow's shake, smoothed, in radians.
struct ShakeAngles {
    float pitch = 0, yaw = 0, roll = 0;
};

// All that the chase camera remembers. States are recorded word by word, so every field has its fixed place: the gaps
// are named too, and the places are checked below.
struct ChaseState {
    using Gap = std::uint32_t;
    using Flag = std::uint8_t;  // whatever is loaded into it stays a valid value

    std::array<Gap, 77> gap_0{};
    float side_offset = 0;  // m, aside in a slide
    Spring long_spring;     // m, along the car, from acceleration
    Spring pitch_spring;    // moves with it, and moves nothing
    Spring landing_spring;  // m, up, from jumps
    float ground_time = 0;  // s since the last jump
    float last_speed = 0;   // m/s
    float last_vertical_speed = 0;
    float view_yaw = 0;  // radians, where the camera looks
    float look_yaw = 0;  // radians, into a slide
    Spring offset_spring_up, offset_spring_forward;
    std::array<Gap, 4> gap_512{};
    float roll = 0;           // radians
    float vertical_rate = 0;  // per second, at which the height follows

    V3 position_offset;  // these are copies of Inputs
    Gap gap_548 = 0;
    V3 rotation_offset;
    Gap gap_564 = 0;
    V3 interest_point;
    float interest_value = 0;
    float interest_weight = 0;

    V3 eye;  // without shakes and blows
    std::array<Gap, 2> gap_600{};

    Flag springs_off = 0, close_view = 0, shake_boost = 0, gap_611 = 0;  // copies of Inputs, up to here
    std::array<float, 4> free_look_stick{};
    Flag free_look_release = 0;
    std::array<Flag, 3> gap_629{};

    float course_yaw = 0;  // radians, where the camera stands
    Flag free_look_active = 0;
    std::array<Flag, 3> gap_637{};
    float free_look_time = 0;  // s; 0 once the view has come back
    std::array<float, 2> last_stick{};
    Quat free_look_up{0, 0, 0, 0};  // turns the world's up to the view's
    Flag looking_back = 0;
    std::array<Flag, 3> gap_669{};
    InAirCourse in_air;

    V3 bump;  // m along the car's axes
    Gap gap_692 = 0;
    V3 bump_velocity;
    Gap gap_708 = 0;
    float since_bump = 0;  // s
    CollisionKind bump_kind = CollisionKind::Car;

    ShakePhase speed_shake{0, 0};
    std::array<float, 4> shake_magnitudes{};  // degrees, by what was hit
    std::array<float, 4> shake_phases{};
    std::array<float, 4> shake_directions{};
    struct {
        ShakeAngles angles;
        Gap gap = 0;
    } shakes[4];

    float powerplay_magnitude = 0;  // degrees
    ShakePhase powerplay_phase{0, 0};
    ShakeAngles powerplay_angles;
    Gap gap_864 = 0;
    float powerplay_level = 0;  // a copy of Inputs

    float lean_time = 0;       // s
    float since_contact = 0;   // s
    float lean = 0;            // -1 to 1
    float lean_direction = 0;  // -1 or 1
    V3 contact_side;
    Gap gap_900 = 0;

    float elevation_height = 0, elevation_distance = 0;  // m, from the slope of the road
    NemesisOffsets nemesis;                              // its distance is a copy of Inputs
    float nemesis_shake_time = 0;                        // s
    V3 vector_932;                                       // these are copies of Inputs that nothing reads
    Gap gap_944 = 0;
    V3 vector_948;
    Gap gap_960 = 0;
    float nemesis_collision_time = 0;  // s; a copy of Inputs, and read
    float value_968 = 0;
    std::array<Gap, 4> gap_972{};

    V3 cast_half_extents;  // m, of the box that is swept towards the camera
    Gap gap_1000 = 0;
    V3 near_plane;  // m: half its width and height, and a depth
    Gap gap_1016 = 0;
    float cast_radius = 0;
    Gap gap_1024 = 0;
    V3 chassis_centre;
    Gap gap_1040 = 0;
    V3 chassis_right;
    Gap gap_1056 = 0;
    V3 chassis_up;
    Gap gap_1072 = 0;
    V3 chassis_forward;
    Gap gap_1088 = 0;
    V3 chassis_half_extents;
    Gap gap_1104 = 0;
    Flag moved_by_world = 0;  // in the last step
    std::array<Flag, 3> gap_1109{};
    std::array<Gap, 6> gap_1112{};
};

static_assert(sizeof(ChaseState) == 1136);
static_assert(offsetof(ChaseState, side_offset) == 308 && offsetof(ChaseState, landing_spring) == 384);
static_assert(offsetof(ChaseState, view_yaw) == 432 && offsetof(ChaseState, roll) == 528);
static_assert(offsetof(ChaseState, rotation_offset) == 552 && offsetof(ChaseState, eye) == 588);
static_assert(offsetof(ChaseState, springs_off) == 608 && offsetof(ChaseState, free_look_release) == 628);
static_assert(offsetof(ChaseState, free_look_time) == 640 && offsetof(ChaseState, looking_back) == 668);
static_assert(offsetof(ChaseState, bump) == 680 && offsetof(ChaseState, bump_kind) == 716);
static_assert(offsetof(ChaseState, shakes) == 776 && offsetof(ChaseState, powerplay_level) == 868);
static_assert(offsetof(ChaseState, elevation_height) == 904 && offsetof(ChaseState, nemesis) == 912);
static_assert(offsetof(ChaseState, value_968) == 968 && offsetof(ChaseState, cast_half_extents) == 988);
static_assert(offsetof(ChaseState, chassis_centre) == 1028 && offsetof(ChaseState, moved_by_world) == 1108);

}  // namespace qv_camera
