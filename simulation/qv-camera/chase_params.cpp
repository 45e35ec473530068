/*
 * Turns the text of a car model's tuning into a filled ChaseParams. One table ties each group's
 * path in the text to the member that receives it, and the reader works through that table.
 * Parsing starts from a fresh object and hands it out only when the whole read succeeds, so a
 * caller gets either a complete set or an error, not a half-filled one.
 */
#include "qv-camera/chase_params.hpp"

#include "qv-camera/tuning_keys.hpp"

namespace qv_camera {

// The entries lead back into `params`, which must therefore outlive the list.
static std::vector<Setting> settings_of(ChaseParams& params) {
    tuning::SettingList list;
    list.add("BasicPosition", params.basic_position);
    list.add("VerticalFov", params.vertical_fov);
    list.add("FreeLook", params.free_look);
    list.add("FocalPoint", params.focal_point);
    list.add("FocalPoint/ChangeWithSpeed", params.focal_point_rise);
    list.add("LookYaw", params.look_yaw);
    list.add("Roll", params.roll);
    list.add("CameraCollision", params.camera_collision);
    list.add("YawChangeRate", params.yaw_change_rate);
    list.add("SpeedDependence", params.speed_dependence);
    // Distance and height have the same type, so swapping their paths would still compile.
    list.add("Elevation/Position/DistanceChange", params.elevation_distance);
    list.add("Elevation/Position/HeightChange", params.elevation_height);
    list.add("Elevation/Position", params.elevation_follow);
    list.add("Elevation/FocalPoint/HeightChange", params.focal_point_elevation);
    list.add("Elevation/FocalPoint", params.focal_point_elevation_follow);
    list.add("YawChangeRate/PowerslideBehavior", params.powerslide);
    list.add("InAirCourseFollow", params.in_air_course_follow);
    list.add("CourseFollow", params.course_follow);
    list.add("VerticalPositionChangeFractions", params.vertical_rates);
    list.add("Shake/SpeedShake", params.speed_shake);
    // The index follows CollisionKind: Car 0, Environment 1, Furniture 2 (here called Collidable),
    // NemesisTruck 3. The bump springs below keep the same order. None is 5 and has no element, so
    // it must not be used as an index.
    list.add("Shake/Collisions_Car", params.collision_shakes[0]);
    list.add("Shake/Collisions_Environment", params.collision_shakes[1]);
    list.add("Shake/Collisions_Collidable", params.collision_shakes[2]);
    list.add("Shake/Collisions_Nemesis_Truck", params.collision_shakes[3]);
    list.add("Shake/PowerplayAudio", params.powerplay_shake);
    list.add("Collision/Bump", params.bump);
    list.add("Collision/Bump/Car", params.bump_springs[0]);
    list.add("Collision/Bump/Environment", params.bump_springs[1]);
    list.add("Collision/Bump/Furniture", params.bump_springs[2]);
    list.add("Collision/Bump/NemesisTruck", params.bump_springs[3]);
    list.add("Collision/CarVsVarLean", params.car_lean);
    list.add("LookBack", params.look_back);
    list.add("InterestPoint", params.interest_point);
    list.add("Nemesis Proximity", params.nemesis);
    list.add("Nemesis Proximity/Collisions", params.nemesis_collisions);
    list.add("Nemesis Proximity/Collisions/CameraRoll", params.nemesis_roll);
    list.add("SpeedToPositionSpring/Standard", params.standard_spring);
    list.add("SpeedToPositionSpring/Drift", params.drift_spring);
    list.add("LandingSpring", params.landing_spring);
    return list.settings;
}

std::expected<ChaseParams, std::string> ChaseParams::from_text(std::string_view text) {
    ChaseParams params;
    // The values arrive in `params` through the list; the result itself is needed only for its
    // error.
    const auto found = tuning::read(text, settings_of(params), tuning::Missing::Fails);
    if (!found) return std::unexpected(found.error());
    return params;
}

}  // namespace qv_camera
