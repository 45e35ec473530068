/*
 * Reads the settings of the bonnet and bumper cameras from a text. settings_of ties each key path
 * to the member it fills, read hands these ties to tuning::read along with the text, and the
 * filled struct comes back with the key count or an error. The from_text functions run the same
 * path and drop the count.
 */
#include "qv-camera/in_car_params.hpp"

#include "qv-camera/tuning_keys.hpp"

namespace qv_camera {

namespace {

// Takes either struct, as long as both name these members alike. An index means the same kind of
// hit in both arrays although the texts spell it differently: 2 is "Furniture" for the springs and
// "Collidable" for the shakes. Reordering one array's lines alone would mix up the kinds.
void add_collisions(tuning::SettingList& list, auto& params) {
    list.add("Collision/Bump", params.bump);
    list.add("Collision/Bump/Car", params.bump_springs[0]);
    list.add("Collision/Bump/Environment", params.bump_springs[1]);
    list.add("Collision/Bump/Furniture", params.bump_springs[2]);
    list.add("Collision/Bump/NemesisTruck", params.bump_springs[3]);
    list.add("Shake/Collisions_Car", params.collision_shakes[0]);
    list.add("Shake/Collisions_Environment", params.collision_shakes[1]);
    list.add("Shake/Collisions_Collidable", params.collision_shakes[2]);
    list.add("Shake/Collisions_Nemesis_Truck", params.collision_shakes[3]);
    list.add("Shake/PowerplayAudio", params.powerplay_shake);
}

// The settings lead back into `params`, which must stay in place until the text has been read.
std::vector<Setting> settings_of(BonnetParams& params) {
    tuning::SettingList list;
    list.add("BasicPosition", params.basic_position);
    list.add("VerticalFov", params.vertical_fov);
    list.add("FocalPoint", params.focal_point);
    list.add("FocalPoint/ChangeWithSpeed", params.focal_point_rise);
    list.add("LookYaw", params.look_yaw);
    list.add("Roll", params.roll);
    list.add("Pitch", params.pitch);
    list.add("Shake/SpeedShake", params.speed_shake);
    list.add("YawChangeRate", params.yaw_change_rate);
    list.add("FreeLook", params.free_look);
    list.add("InAirCourseFollow", params.in_air_course_follow);
    list.add("CourseFollow", params.course_follow);
    list.add("VerticalPositionChangeFractions", params.vertical_rates);
    add_collisions(list, params);
    list.add("Nemesis Proximity", params.nemesis);
    list.add("Nemesis Proximity/Collisions", params.nemesis_collisions);
    list.add("Nemesis Proximity/Collisions/CameraRoll", params.nemesis_roll);
    return list.settings;
}

std::vector<Setting> settings_of(BumperParams& params) {
    tuning::SettingList list;
    list.add("BasicPosition", params.basic_position);
    list.add("VerticalFov", params.vertical_fov);
    list.add("Shake/SpeedShake", params.speed_shake);
    add_collisions(list, params);
    return list.settings;
}

template <class Params>
using Counted = std::expected<std::pair<Params, std::size_t>, std::string>;

// Params starts out with its defaults, so a key that the text leaves out keeps its default. It is
// moved into the result only after tuning::read is done with the settings that point to it. On an
// error the half-filled struct is dropped.
template <class Params>
Counted<Params> read(std::string_view text) {
    Params params;
    const auto count = tuning::read(text, settings_of(params), tuning::Missing::KeepsDefault);
    if (!count) return std::unexpected(count.error());
    return std::pair(std::move(params), *count);
}

// Taken by value so that the params can be moved out instead of copied.
template <class Params>
std::expected<Params, std::string> without_count(Counted<Params> counted) {
    if (!counted) return std::unexpected(counted.error());
    return std::move(counted->first);
}

}  // namespace

Counted<BonnetParams> BonnetParams::from_text_counted(std::string_view text) {
    return read<BonnetParams>(text);
}
std::expected<BonnetParams, std::string> BonnetParams::from_text(std::string_view text) {
    return without_count(from_text_counted(text));
}

Counted<BumperParams> BumperParams::from_text_counted(std::string_view text) {
    return read<BumperParams>(text);
}
std::expected<BumperParams, std::string> BumperParams::from_text(std::string_view text) {
    return without_count(from_text_counted(text));
}

}  // namespace qv_camera
