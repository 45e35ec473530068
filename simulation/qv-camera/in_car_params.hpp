#pragma once

#include <utility>

#include "qv-camera/tuning.hpp"

// The cameras on the bonnet and on the bumper. Their texts may leave out whatever they like.
namespace qv_camera {

struct BonnetParams {
    BonnetPosition basic_position;
    VerticalFov vertical_fov;
    BonnetFocalPoint focal_point;
    FocalPointRise focal_point_rise;
    LookYaw look_yaw;
    Roll roll;
    Pitch pitch;
    SpeedShake speed_shake;
    YawChangeRate yaw_change_rate;
    BonnetFreeLook free_look;
    InAirCourseFollow in_air_course_follow;
    CourseFollow course_follow;
    VerticalRates vertical_rates;
    Bump bump;
    std::array<BumpSpring, 4> bump_springs;          // by what was hit; no camera in the car uses these
    std::array<CollisionShake, 4> collision_shakes;  // nor these
    PowerplayShake powerplay_shake;                  // nor this
    NemesisProximity nemesis;
    NemesisCollisions nemesis_collisions;
    NemesisRoll nemesis_roll;

    // The error names the value that is of the wrong kind.
    static std::expected<BonnetParams, std::string> from_text(std::string_view text);
    // Also tells how many keys the text had.
    static std::expected<std::pair<BonnetParams, std::size_t>, std::string> from_text_counted(std::string_view text);
};

struct BumperParams {
    BumperPosition basic_position;
    VerticalFov vertical_fov;
    SpeedShake speed_shake;
    Bump bump;
    std::array<BumpSpring, 4> bump_springs;
    std::array<CollisionShake, 4> collision_shakes;
    PowerplayShake powerplay_shake;

    static std::expected<BumperParams, std::string> from_text(std::string_view text);
    static std::expected<std::pair<BumperParams, std::size_t>, std::string> from_text_counted(std::string_view text);
};

}  // namespace qv_camera
