#pragma once

#include <optional>

#include "qv-camera/camera.hpp"
#include "qv-camera/chase_target.hpp"
#include "qv-camera/tuning.hpp"

// The motions that the driving cameras share. What a motion remembers from tick to tick lies in the camera's state.
namespace qv_camera {

// How far the camera has turned away from where the nose points, to where the car flies.
struct InAirCourse {
    float offset = 0;  // radians from the new heading to the nose's
    float blend = 0;   // 0 to 1
};

// What the nearness of a nemesis does to the camera, in metres.
struct NemesisOffsets {
    static constexpr float none_near = 999;

    float nemesis_distance = none_near;
    float height = 0, distance = 0;  // of the camera
    float focal_height = 0;          // of what it looks at

    void follow(const NemesisProximity& settings);
};

struct ShakePhase {
    float phase = 0;  // the noise's argument, to and fro between about 0 and 100
    float direction = 1;
};

namespace cam_common {

struct Course {
    V3 direction;   // level: (-sin heading, 0, cos heading)
    float heading;  // radians, 0 to two_pi
};

struct CourseSettings {
    const CourseFollow& course;
    const InAirCourseFollow& in_air;
    bool free_look_follows_in_air;
};

// Where the camera should look along. Nothing for a car that stands on its nose or tail.
std::optional<Course> course_follow(InAirCourse& state, float dt, const ChaseTarget& car,
                                    const CourseSettings& settings);

// Turns `yaw` towards the heading, as fast as the settings allow, and returns it.
float yaw_follow(float& yaw, float dt, float heading, const ChaseTarget& car, const YawChangeRate& settings);

float vertical_rate(const VerticalRates& settings, const ChaseTarget& car);  // per second

// Moves `height` towards `target`. `rate` follows the one that the settings give for the car's way up or down.
void follow_height(float& height, float target, float& rate, float dt, const VerticalRates& settings,
                   const ChaseTarget& car);

float focal_rise(const FocalPointRise& settings, const ChaseTarget& car);  // m

// The view from the eye to the focal point, turned into a slide by `yaw`, which moves towards what the settings say or,
// without a slide to look into, back to 0.
V3 look_into_slide(const V3& view, float& yaw, float dt, const ChaseTarget& car, const LookYaw& settings, bool slides);

float roll_target(const Roll& settings, const ChaseTarget& car);  // radians

float speed_fov(const VerticalFov& settings, const ChaseTarget& car);  // radians
void follow_fov(Camera& camera, float fov, float share);

// Shakes the view by noise that grows with speed, about a point ahead of the camera. `scale` is a factor for all of it.
void speed_shake(ShakePhase& state, float dt, const ChaseTarget& car, const SpeedShake& settings, float scale,
                 Camera& camera);

}  // namespace cam_common
}  // namespace qv_camera
