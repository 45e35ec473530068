#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "qv-math/math.hpp"

// The tuning of crashes: which way of crashing is drawn, and how each goes. Speeds are in miles per hour, angles in
// degrees, spins in revolutions per second, times in seconds.
namespace qv_vehicle {

enum class CrashCause : std::uint8_t { Simple, Explosion, Collision, Crushed, DroneTakedown, Remote, None };

// The ways to crash, by number. Where one comes in several variants, which differ only in their tuning, the first is
// named: of the manoeuvres with six, three follow a collision and three an explosion.
namespace crash_mode {

inline constexpr int simple = 0, head_on = 1, yaw_and_slide = 2, yaw_then_roll = 8, forward_flip = 14,
                     backward_flip = 15, roll = 16, corner_roll = 22, drone_takedown = 25, crushed = 26, remote = 27;
inline constexpr int count = 28;
inline constexpr int none = 29;  // the car drives

}  // namespace crash_mode

// Holds its initial value for a while, then goes over to the final one.
struct Ramp {
    float initial_value = 0, final_value = 0;
    float hold_time = 1, change_time = 1;

    float at(float time) const;
};

struct Ramp3 {
    Ramp x, y, z;  // along, or about, the car's axes

    qv_math::V3 at(float time) const { return {x.at(time), y.at(time), z.at(time)}; }
};

// Keeps a spin alive for a while, as long as it has not sunk below the minimum by itself.
struct SpinUpkeep {
    float minimum_revs = 0, hold_time = 0, decay_time = 0;
};

namespace crash {

using qv_math::V3;

struct Common {
    V3 center_of_mass{0, 0.6f, 0};
    V3 revs_limits{0.08f, 0.8f, 0.08f};
    float center_of_mass_change_time = 0;
    float in_air_upwards_damping = 0.1f;
    float explosion_epicenter_tolerance = 5;
    float min_angle_for_side_explosion = 20;
    float min_angle_for_glancing = 25;            // between the car's look and what it hit
    float max_ungrounded_time_for_ground = 0.1f;  // the ground's axes count for so long after the wheels have left it
};

struct CornerDetection {
    struct Ray {
        float length = 5;
        float min_angle_to_normal = 45;
    };
    Ray center, off_center, diagonal;
    float diagonal_azimuth = 30;
    float lateral_offset = -0.2f, forward_offset = -0.1f;  // metres, from the edges of the hull
};

// What every way of crashing has.
struct Mode {
    Ramp3 angular_damping, linear_damping;
    Ramp friction{0.1f, 1, 2, 0.5f};
    Ramp wheel_friction_scale{1, 1};
    Ramp extra_down_acceleration;
    float extra_down_delay = 0;
    float restitution = 0;
    float max_speed = 70, max_speed_deceleration = 50;  // mph, mph per second

    // Only a crash within these may take this way.
    float min_collision_speed = 0, max_collision_speed = 200;
    float min_speed_fraction = 0.5f, max_speed_fraction = 1;
    bool glancing = false, head_on = false, corner = false;
};

struct HeadOn {
    float linear_scale = 0.5f, angular_scale = 0.2f;
    Ramp3 revs_limits;
};

struct YawAndSlide {
    float angular_scale = 0.1f;
    float yaw_revs = 0.5f;
    float slide_speed = 5;
    float contact_speed_for_max_slide = 50;
    float maintain_yaw_time = 0.5f;
    float maintain_yaw_max_angle_to_ground = 20;
    Ramp3 revs_limits;
};

struct YawThenRoll {
    float min_trigger_speed = 1, cancel_speed = 0.1f;
    float min_yaw_speed_for_sign = 5;
    float angular_scale = 0.1f;
    float yaw_revs = 1;
    std::int32_t yaw_half_rotations = 1;
    float min_sideslip_for_roll = 80;
    float angular_scale_at_transition = 0.1f;
    float roll_revs = 1.5f;
    SpinUpkeep roll_upkeep{0.1f, 1, 0.2f};
    bool yaw_about_ground_up = true, roll_about_ground_look = false;
    V3 yawing_revs_limits{0.08f, 2.07f, 0.08f};
    Ramp3 rolling_revs_limits;
};

// A launch into the air with a spin over the nose, one about the nose, or both.
struct Tumble {
    SpinUpkeep flip_upkeep, roll_upkeep;
    float angular_scale = 0;
    float flip_revs = 0, roll_revs = 0;
    float launch_angle = 0, launch_speed = 0;
    float flip_delay = 0, roll_delay = 0;
    bool about_ground_axes = false;

    // Takes the flip out again, where a roll is wanted alone.
    float flip_damping_delay = 0, flip_damping_max_time = 0, flip_damping_off_revs = 0, flip_damping_scale = 0;
    Ramp3 revs_limits;
};

struct CornerRoll {
    float linear_scale = 0, angular_scale = 0;
    float flip_revs = 0, yaw_revs = 0, roll_revs = 0;
    float slide_speed = 10;
    SpinUpkeep flip_upkeep, yaw_upkeep, roll_upkeep;
    float yaw_damping_angle = 80;  // between the car's look and its course before the crash
    float yaw_damping = 0.05f;
    bool forward_flip = true;

    Ramp continuation_speed{30, 0, 2, 0.5f};
    float continuation_acceleration = 60;

    float roll_max_course_angle = 180, roll_min_look_angle = 0, roll_min_sideslip = 0;
    V3 roll_angular_scale{0.9f, 0.9f, 1};
    Ramp3 revs_limits;
};

struct DroneTakedown {
    float min_push_speed = 5, max_push_speed = 20;
    float yaw_revs = 1.5f;
    bool yaw_about_ground_up = true;
    float deceleration_angle = 45, deceleration = 50, deceleration_cut_off = 50;
};

struct Crushed {
    Ramp3 revs_limits;
};

}  // namespace crash

// Where crash tuning comes from.
class CrashParams {
public:
    virtual ~CrashParams() = default;
    virtual std::optional<float> value(std::string_view section, std::string_view key) const = 0;
};

struct CrashConfig {
    using Weights = std::array<float, crash_mode::count>;

    std::array<Weights, 12> selection{};  // by cause; first the six of human drivers, then those of AI drivers
    crash::Common common;
    crash::CornerDetection corner_detection;
    std::array<crash::Mode, crash_mode::count> modes;

    // Beside: what only some ways of crashing have, variant by variant.
    crash::HeadOn head_on;
    std::array<crash::YawAndSlide, 6> yaw_and_slide;
    std::array<crash::YawThenRoll, 6> yaw_then_roll;
    std::array<crash::Tumble, 2> flips;
    std::array<crash::Tumble, 6> rolls;
    std::array<crash::CornerRoll, 3> corner_rolls;
    crash::DroneTakedown drone_takedown;
    crash::Crushed crushed;

    CrashConfig();  // with the game's own defaults

    // Values that the source lacks keep their defaults; they are named in `missing` as "section/key".
    struct Loaded;
    static Loaded load(const CrashParams& source);

    // From the 9168 bytes as which the game keeps one. Another size is the caller's mistake and ends the program.
    static CrashConfig from_image(std::span<const std::uint8_t> image);
};

struct CrashConfig::Loaded {
    CrashConfig config;
    std::vector<std::string> missing;
};

// One tuning value: what the crash text calls it, and its place in a configuration.
struct CrashParameter {
    std::string section, key;
    std::variant<float*, bool*, std::int32_t*> value;
    std::uint16_t offset = 0;                           // bytes from the start of the game's image
    std::optional<std::pair<float, float>> range = {};  // lowest and highest, where the game limits it; for editors
};
std::vector<CrashParameter> crash_parameters(CrashConfig& config);

}  // namespace qv_vehicle
