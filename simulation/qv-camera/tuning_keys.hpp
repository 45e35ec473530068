/*
 * Ties the keys of the tuning texts to the members of the records, so that a list of settings can
 * be made for a particular camera. Each record type has a constant table of names and member
 * pointers. `SettingList::add` takes such a table, a group name and a record object, and turns the
 * member pointers into pointers to that object's fields. The finished list goes to `tuning::read`,
 * which fills the fields in the same order, so the order of the calls and of the rows decides
 * which fault is reported first.
 */
#pragma once

#include <array>

#include "qv-camera/tuning.hpp"

// The names that the records of tuning.hpp have in the texts. Only what reads the texts needs them.
namespace qv_camera::tuning {

// Holds a pointer to a member, not to a field, so a table needs no object, can be a constant and
// serves several objects of the same record. The four alternatives match those of
// `Setting::field`.
template <class Record>
struct Key {
    std::string_view name;
    std::variant<float Record::*, std::int32_t Record::*, bool Record::*, Curve Record::*> field;
};

// Only the specialisations can be used: for a record without one, `add` would loop over an int and
// not compile.
template <class Record>
constexpr int keys = 0;  // every record has its own list below

// "Distance" and "Height" come back in other records; only the group name given to `add` tells
// them apart.
template <>
constexpr auto keys<ChasePosition> = std::to_array<Key<ChasePosition>>({
    {"Distance", &ChasePosition::distance},
    {"Height", &ChasePosition::height},
});

// A curve has one row here but three entries in the text: the samples and two companions found by
// their names. Upper and lower case count, and the keys mix "FOV" with "Fov".
template <>
constexpr auto keys<VerticalFov> = std::to_array<Key<VerticalFov>>({
    {"SpeedToFOVCurve", &VerticalFov::speed_to_fov_curve},
    {"VerticalFovChangeFractionRate", &VerticalFov::vertical_fov_change_fraction_rate},
    {"FreeLookFieldOfView", &VerticalFov::free_look_field_of_view},
    {"AutoCorrectFov", &VerticalFov::auto_correct_fov},
    {"ApproxDistanceBetweenFocalPointAndCarRear", &VerticalFov::approx_distance_between_focal_point_and_car_rear},
    {"ExtraHighSpeedFOV", &VerticalFov::extra_high_speed_fov},
});

// The three flags among these rows must be written as true or false; a 1 is refused.
template <>
constexpr auto keys<FreeLook> = std::to_array<Key<FreeLook>>({
    {"FieldOfView", &FreeLook::field_of_view},
    {"InputThreshold", &FreeLook::input_threshold},
    {"YawChangeFractionRate", &FreeLook::yaw_change_fraction_rate},
    {"UseMaximumRate", &FreeLook::use_maximum_rate},
    {"YawChangeRateMaximum", &FreeLook::yaw_change_rate_maximum},
    {"UpInterpolationRate", &FreeLook::up_interpolation_rate},
    {"UpInterpolationRateInAirScale", &FreeLook::up_interpolation_rate_in_air_scale},
    {"WorldUpMinimumInAirTime", &FreeLook::world_up_minimum_in_air_time},
    {"DisableAtLessThanLeftRightInput", &FreeLook::disable_at_less_than_left_right_input},
    {"InterpolationTime", &FreeLook::interpolation_time},
    {"PositionHeight", &FreeLook::position_height},
    {"PositionDistance", &FreeLook::position_distance},
    {"FocalPointHeight", &FreeLook::focal_point_height},
    {"FocalPointDistance", &FreeLook::focal_point_distance},
    {"UseLastInput", &FreeLook::use_last_input},
    {"FollowCourseInAir", &FreeLook::follow_course_in_air},
});

// Has an "Offset" that the bonnet camera's focal point lacks, so the two need separate tables.
template <>
constexpr auto keys<FocalPoint> = std::to_array<Key<FocalPoint>>({
    {"Distance", &FocalPoint::distance},
    {"Height", &FocalPoint::height},
    {"Offset", &FocalPoint::offset},
});

// With the defaults kept, these stand for a change of 1 at 50 miles per hour.
template <>
constexpr auto keys<FocalPointRise> = std::to_array<Key<FocalPointRise>>({
    {"MaximumSpeed", &FocalPointRise::maximum_speed},
    {"MaximumChange", &FocalPointRise::maximum_change},
});

// Here the rate keys repeat the "LookYaw" of the record, while those of `Roll` do not. The names
// must be kept as they are, since the look-up compares them whole.
template <>
constexpr auto keys<LookYaw> = std::to_array<Key<LookYaw>>({
    {"LookYawVsSideSpeed", &LookYaw::look_yaw_vs_side_speed},
    {"LookYawScaleVsForwardSpeed", &LookYaw::look_yaw_scale_vs_forward_speed},
    {"LookYawChangeFractionRate", &LookYaw::look_yaw_change_fraction_rate},
    {"LookYawChangeRateMaximum", &LookYaw::look_yaw_change_rate_maximum},
});

// By default the first curve reaches 20.26 degrees at a side speed of 100, its last sample times a
// scale of 1.
template <>
constexpr auto keys<Roll> = std::to_array<Key<Roll>>({
    {"RollVsSideSpeed", &Roll::roll_vs_side_speed},
    {"RollScaleVsForwardSpeed", &Roll::roll_scale_vs_forward_speed},
    {"ChangeFractionRate", &Roll::change_fraction_rate},
    {"ChangeRateMaximum", &Roll::change_rate_maximum},
    {"FlipDirection", &Roll::flip_direction},
});

// "Enabled" is also a key of `Bump` and `CarLean`, again told apart by the group alone.
template <>
constexpr auto keys<CameraCollision> = std::to_array<Key<CameraCollision>>({
    {"Enabled", &CameraCollision::enabled},
    {"SphereRadius", &CameraCollision::sphere_radius},
});

// The first key is the beginning of the second. Their companions stay apart because a "_" must
// follow the whole key. The default samples of 0.2 are multiplied by 20, which makes a rate of 4.
template <>
constexpr auto keys<YawChangeRate> = std::to_array<Key<YawChangeRate>>({
    {"YawChangeFractionRateVsAngle", &YawChangeRate::yaw_change_fraction_rate_vs_angle},
    {"YawChangeFractionRateVsAngleDrifting", &YawChangeRate::yaw_change_fraction_rate_vs_angle_drifting},
    {"RateMaximumVsSpeed", &YawChangeRate::rate_maximum_vs_speed},
    {"UseForwardSpeed", &YawChangeRate::use_forward_speed},
});

// The two "HighSpeed" rows are additions to the two maxima above them, not replacements.
template <>
constexpr auto keys<SpeedDependence> = std::to_array<Key<SpeedDependence>>({
    {"MaximumSpeed", &SpeedDependence::maximum_speed},
    {"DistanceChangeMaximum", &SpeedDependence::distance_change_maximum},
    {"HeightChangeMaximum", &SpeedDependence::height_change_maximum},
    {"HighSpeedDistanceChange", &SpeedDependence::high_speed_distance_change},
    {"HighSpeedHeightChange", &SpeedDependence::high_speed_height_change},
});

// The four members have the same type, so the compiler accepts a row that points to the wrong one;
// compare name and member when changing such a table.
template <>
constexpr auto keys<ElevationChange> = std::to_array<Key<ElevationChange>>({
    {"UphillMaximumAngle", &ElevationChange::uphill_maximum_angle},
    {"UphillMaximumChange", &ElevationChange::uphill_maximum_change},
    {"DownhillMaximumAngle", &ElevationChange::downhill_maximum_angle},
    {"DownhillMaximumChange", &ElevationChange::downhill_maximum_change},
});

// The fraction and the rate are different measures: only the second is a limit per second.
template <>
constexpr auto keys<ElevationFollow> = std::to_array<Key<ElevationFollow>>({
    {"ChangeFraction", &ElevationFollow::change_fraction},
    {"MaximumChangeRate", &ElevationFollow::maximum_change_rate},
});

// Mixes a time with two angles, which are in degrees as elsewhere in the records.
template <>
constexpr auto keys<Powerslide> = std::to_array<Key<Powerslide>>({
    {"TimeToMaxAngle", &Powerslide::time_to_max_angle},
    {"MaxSlipAngle", &Powerslide::max_slip_angle},
    {"MaxYawChange", &Powerslide::max_yaw_change},
});

// The defaults are not zero throughout: a text without this group leaves 0.75 and 1.5 in the first
// two fields when absent keys are allowed.
template <>
constexpr auto keys<InAirCourseFollow> = std::to_array<Key<InAirCourseFollow>>({
    {"MinimumTimeToLanding", &InAirCourseFollow::minimum_time_to_landing},
    {"InterpolationRate", &InAirCourseFollow::interpolation_rate},
    {"MinimumOffUpAngle", &InAirCourseFollow::minimum_off_up_angle},
});

// The whole sentence is the key, with its brackets and comma. Shortening it would mean that the
// entry is no longer found.
template <>
constexpr auto keys<CourseFollow> = std::to_array<Key<CourseFollow>>({
    {"Look Vs Velocity Heading Interpolation (0-align to look, 1-align to velocity)", &CourseFollow::velocity_share},
});

// Direction and contact with the ground make four rates, and the fifth row is separate from them.
// Downwards on the ground is the quickest default, 15 against 4 or 5 for the others.
template <>
constexpr auto keys<VerticalRates> = std::to_array<Key<VerticalRates>>({
    {"UpwardsOnGround", &VerticalRates::upwards_on_ground},
    {"UpwardsInAir", &VerticalRates::upwards_in_air},
    {"DownwardsOnGround", &VerticalRates::downwards_on_ground},
    {"DownwardsInAir", &VerticalRates::downwards_in_air},
    {"InterpolationRate", &VerticalRates::interpolation_rate},
});

// The count of octaves is an integer field but is read as a float and cut towards zero. In
// `noise::fbm_plain` a count of 1, the default here, has no layer at all, and 2 has one.
template <>
constexpr auto keys<SpeedShake> = std::to_array<Key<SpeedShake>>({
    {"SpeedToRotationalAmplitudeCurve", &SpeedShake::speed_to_rotational_amplitude_curve},
    {"HighSpeedAmplitude", &SpeedShake::high_speed_amplitude},
    {"LowRevPersistence", &SpeedShake::low_rev_persistence},
    {"HighRevPersistence", &SpeedShake::high_rev_persistence},
    {"NumberOfOctaves", &SpeedShake::number_of_octaves},
    {"Frequency", &SpeedShake::frequency},
    {"ShakeOriginDistance", &SpeedShake::shake_origin_distance},
    {"InAirAmplitude", &SpeedShake::in_air_amplitude},
    {"MaxTotalAmplitude", &SpeedShake::max_total_amplitude},
});

// From "MaximumAngle" to "Smoothing" the keys are those of `PowerplayShake` too. The count is
// called "NoiseNumberOfOctaves" here, but plain "NumberOfOctaves" in `SpeedShake`.
template <>
constexpr auto keys<CollisionShake> = std::to_array<Key<CollisionShake>>({
    {"MinimumImpulse", &CollisionShake::minimum_impulse},
    {"MaximumImpulse", &CollisionShake::maximum_impulse},
    {"MaximumAngle", &CollisionShake::maximum_angle},
    {"DecayRate", &CollisionShake::decay_rate},
    {"NoisePersistence", &CollisionShake::noise_persistence},
    {"NoiseNumberOfOctaves", &CollisionShake::noise_number_of_octaves},
    {"NoiseRate", &CollisionShake::noise_rate},
    {"PitchScale", &CollisionShake::pitch_scale},
    {"YawScale", &CollisionShake::yaw_scale},
    {"RollScale", &CollisionShake::roll_scale},
    {"Smoothing", &CollisionShake::smoothing},
});

// The last three keys are written with spaces, unlike the rows above them. Both spellings have to
// stay, for nothing evens out spaces inside a key.
template <>
constexpr auto keys<PowerplayShake> = std::to_array<Key<PowerplayShake>>({
    {"MinPowerplayAudioThreshold", &PowerplayShake::min_powerplay_audio_threshold},
    {"MaxPowerplayAudioThreshold", &PowerplayShake::max_powerplay_audio_threshold},
    {"MaximumAngle", &PowerplayShake::maximum_angle},
    {"DecayRate", &PowerplayShake::decay_rate},
    {"NoisePersistence", &PowerplayShake::noise_persistence},
    {"NoiseNumberOfOctaves", &PowerplayShake::noise_number_of_octaves},
    {"NoiseRate", &PowerplayShake::noise_rate},
    {"PitchScale", &PowerplayShake::pitch_scale},
    {"YawScale", &PowerplayShake::yaw_scale},
    {"RollScale", &PowerplayShake::roll_scale},
    {"Smoothing", &PowerplayShake::smoothing},
    {"Shake Decay Threshold", &PowerplayShake::shake_decay_threshold},
    {"Shake Decay Time Min Threshold", &PowerplayShake::shake_decay_time_min_threshold},
    {"Shake Decay Time Max Threshold", &PowerplayShake::shake_decay_time_max_threshold},
});

// A switch with a group to itself. It is on by default, whereas the "Enabled" of `CameraCollision`
// and `CarLean` is off.
template <>
constexpr auto keys<Bump> = std::to_array<Key<Bump>>({
    {"Enabled", &Bump::enabled},
});

// One table serves several groups: the chase camera keeps an array of these records, whose third
// element is filled from "Collision/Bump/Furniture".
template <>
constexpr auto keys<BumpSpring> = std::to_array<Key<BumpSpring>>({
    {"SpringStrengthX", &BumpSpring::spring_strength_x},
    {"SpringStrengthY", &BumpSpring::spring_strength_y},
    {"SpringStrengthZ", &BumpSpring::spring_strength_z},
    {"VelocityMultiplierX", &BumpSpring::velocity_multiplier_x},
    {"VelocityMultiplierY", &BumpSpring::velocity_multiplier_y},
    {"VelocityMultiplierZ", &BumpSpring::velocity_multiplier_z},
    {"SpringCriticality", &BumpSpring::spring_criticality},
    {"MaximumSpringVelocityX", &BumpSpring::maximum_spring_velocity_x},
    {"MaximumSpringVelocityY", &BumpSpring::maximum_spring_velocity_y},
    {"MaximumSpringVelocityZ", &BumpSpring::maximum_spring_velocity_z},
});

// The dot belongs to the key. The offset is three separate numbers in the text, each with its own
// row, and the axis letters are in lower case, unlike those of `BumpSpring`.
template <>
constexpr auto keys<CarLean> = std::to_array<Key<CarLean>>({
    {"Enabled", &CarLean::enabled},
    {"MinLeanTime", &CarLean::min_lean_time},
    {"MaxLeanTime", &CarLean::max_lean_time},
    {"MaxTimeBetweenCollisions", &CarLean::max_time_between_collisions},
    {"LeanDecay", &CarLean::lean_decay},
    {"LeanOffset.x", &CarLean::lean_offset_x},
    {"LeanOffset.y", &CarLean::lean_offset_y},
    {"LeanOffset.z", &CarLean::lean_offset_z},
});

// "SpeedShake" is a switch here, although a group of shake settings has the same word in its name.
// A number in its place is an error.
template <>
constexpr auto keys<LookBack> = std::to_array<Key<LookBack>>({
    {"Distance", &LookBack::distance},
    {"Height", &LookBack::height},
    {"Pitch", &LookBack::pitch},
    {"SpeedShake", &LookBack::speed_shake},
});

// Orbit and rotation have separate limits for pitch and yaw, so the four names differ by one word
// each.
template <>
constexpr auto keys<InterestPoint> = std::to_array<Key<InterestPoint>>({
    {"Max Orbit Pitch Change", &InterestPoint::max_orbit_pitch_change},
    {"Max Orbit Yaw Change", &InterestPoint::max_orbit_yaw_change},
    {"Max Rotation Pitch Change", &InterestPoint::max_rotation_pitch_change},
    {"Max Rotation Yaw Change", &InterestPoint::max_rotation_yaw_change},
});

// "NoisePersistance" is spelled differently from its member, and the last two keys leave out
// spaces that the others have. Correcting the spelling here would lose the entry: a strict reading
// would fail with "float expected", the other would silently keep the default of 1.
template <>
constexpr auto keys<NemesisProximity> = std::to_array<Key<NemesisProximity>>({
    {"Min Distance", &NemesisProximity::min_distance},
    {"Max Distance", &NemesisProximity::max_distance},
    {"Camera Height Offset", &NemesisProximity::camera_height_offset},
    {"Camera Height Damping", &NemesisProximity::camera_height_damping},
    {"Camera Distance Offset", &NemesisProximity::camera_distance_offset},
    {"Camera Distance Damping", &NemesisProximity::camera_distance_damping},
    {"Focal Point Height Offset", &NemesisProximity::focal_point_height_offset},
    {"Focal Point Height Damping", &NemesisProximity::focal_point_height_damping},
    {"Shake Max Distance", &NemesisProximity::shake_max_distance},
    {"Shake Roll Max Magnitude", &NemesisProximity::shake_roll_max_magnitude},
    {"Shake Roll Rate", &NemesisProximity::shake_roll_rate},
    {"Shake Yaw Max Magnitude", &NemesisProximity::shake_yaw_max_magnitude},
    {"Shake Yaw Rate", &NemesisProximity::shake_yaw_rate},
    {"Shake Pitch Max Magnitude", &NemesisProximity::shake_pitch_max_magnitude},
    {"Shake Pitch Rate", &NemesisProximity::shake_pitch_rate},
    {"Shake NoisePersistance", &NemesisProximity::shake_noise_persistence},
    {"Shake NoiseNumberOfOctaves", &NemesisProximity::shake_noise_number_of_octaves},
});

// By default the shake takes no time to grow and 0.4 to decay.
template <>
constexpr auto keys<NemesisCollisions> = std::to_array<Key<NemesisCollisions>>({
    {"Time For Collision Shake To Grow", &NemesisCollisions::time_for_collision_shake_to_grow},
    {"Time For Collision Shake To Decay", &NemesisCollisions::time_for_collision_shake_to_decay},
    {"Collision Shake Magnitude", &NemesisCollisions::collision_shake_magnitude},
});

// The key keeps the name used in the text, while the member says what the number does; they have
// no word but the bump in common.
template <>
constexpr auto keys<NemesisRoll> = std::to_array<Key<NemesisRoll>>({
    {"mBankInheritanceFactorFromLateralBump", &NemesisRoll::roll_per_lateral_bump},
});

// Of the 17 rows six are curves. As a curve takes three entries, a complete group has 11 + 18 = 29
// entries in the text, yet `read` counts 17. These curves have no default samples, unlike those of
// the other records. The long names differ only in "Accel" or "Decel" and in "Pitch", so they are
// easily mixed up.
template <>
constexpr auto keys<SpeedToPositionSpring> = std::to_array<Key<SpeedToPositionSpring>>({
    {"AtScaleFactor", &SpeedToPositionSpring::at_scale_factor},
    {"UpScaleFactor", &SpeedToPositionSpring::up_scale_factor},
    {"MaxLatMovementPerSecond", &SpeedToPositionSpring::max_lat_movement_per_second},
    {"AngleToSideMovementCurve", &SpeedToPositionSpring::angle_to_side_movement_curve},
    {"SpeedToSideMovementScaleCurve", &SpeedToPositionSpring::speed_to_side_movement_scale_curve},
    {"LongStrength", &SpeedToPositionSpring::long_strength},
    {"LongDampening", &SpeedToPositionSpring::long_dampening},
    {"LongMaxVelocity", &SpeedToPositionSpring::long_max_velocity},
    {"LongMaxDisplacement", &SpeedToPositionSpring::long_max_displacement},
    {"SpeedToLongAccelToSpringRestLengthCurve",
     &SpeedToPositionSpring::speed_to_long_accel_to_spring_rest_length_curve},
    {"SpeedToLongDecelToSpringRestLengthCurve",
     &SpeedToPositionSpring::speed_to_long_decel_to_spring_rest_length_curve},
    {"PitchStrength", &SpeedToPositionSpring::pitch_strength},
    {"PitchDampening", &SpeedToPositionSpring::pitch_dampening},
    {"PitchMaxVelocity", &SpeedToPositionSpring::pitch_max_velocity},
    {"PitchMaxDisplacement", &SpeedToPositionSpring::pitch_max_displacement},
    {"SpeedToLongAccelToPitchSpringRestLengthCurve",
     &SpeedToPositionSpring::speed_to_long_accel_to_pitch_spring_rest_length_curve},
    {"SpeedToLongDecelToPitchSpringRestLengthCurve",
     &SpeedToPositionSpring::speed_to_long_decel_to_pitch_spring_rest_length_curve},
});

// All the defaults are zero, so the spring gets its strength and limits from the text alone.
template <>
constexpr auto keys<LandingSpring> = std::to_array<Key<LandingSpring>>({
    {"SpringStrength", &LandingSpring::spring_strength},
    {"SpringDampening", &LandingSpring::spring_dampening},
    {"SpringMaxVelocity", &LandingSpring::spring_max_velocity},
    {"SpringMaxDisplacement", &LandingSpring::spring_max_displacement},
    {"TimeInAirToRestLength", &LandingSpring::time_in_air_to_rest_length},
    {"MaxRestLength", &LandingSpring::max_rest_length},
    {"RestLengthToPitch", &LandingSpring::rest_length_to_pitch},
});

// Only the first letter of these keys is a capital, and the look-up heeds that. The default for
// looking back is negative, which puts the camera behind.
template <>
constexpr auto keys<BonnetPosition> = std::to_array<Key<BonnetPosition>>({
    {"Distance", &BonnetPosition::distance},
    {"Distance when looking back", &BonnetPosition::distance_when_looking_back},
    {"Height", &BonnetPosition::height},
    {"Min height above ground", &BonnetPosition::min_height_above_ground},
});

template <>
constexpr auto keys<BumperPosition> = std::to_array<Key<BumperPosition>>({
    {"Distance", &BumperPosition::distance},
    {"Distance when looking back", &BumperPosition::distance_when_looking_back},
    {"Height", &BumperPosition::height},
    {"Min height above ground", &BumperPosition::min_height_above_ground},
    {"Additional Pitch", &BumperPosition::additional_pitch},
});

// Its defaults are 0.5 and 0.8, where the fields of `FocalPoint` start at zero.
template <>
constexpr auto keys<BonnetFocalPoint> = std::to_array<Key<BonnetFocalPoint>>({
    {"Distance", &BonnetFocalPoint::distance},
    {"Height", &BonnetFocalPoint::height},
});

// The explanation in brackets is part of the key and must match the text to the letter.
template <>
constexpr auto keys<Pitch> = std::to_array<Key<Pitch>>({
    {"Copy pitch from car factor (0-keep vertical, 1-full copy)", &Pitch::copied_share},
});

// Shares its key with the last row of `FreeLook`, but the default is true instead of false, which
// matters when the key is absent.
template <>
constexpr auto keys<BonnetFreeLook> = std::to_array<Key<BonnetFreeLook>>({
    {"FollowCourseInAir", &BonnetFreeLook::follow_course_in_air},
});

// The settings of a camera, group after group in the order in which they are read.
struct SettingList {
    // Holds pointers into the records and views of the names and owns neither. The records must
    // stay where they are, and the group names must live, until the list has been read; a record
    // that is copied or moved in between leaves the pointers at its old place.
    std::vector<Setting> settings = {};

    // Call it once for each group. The same record type may be added repeatedly with different
    // objects, but rows of one group should follow each other, because `read` looks the group up
    // anew at each change of name.
    template <class Record>
    void add(std::string_view group, Record& record) {
        for (const auto& [name, member] : keys<Record>) {
            // The return type is written out because `std::visit` needs the same type from all
            // alternatives. Without it a `float` member would give `float*` and a `bool` member
            // `bool*`, and the call would not compile.
            const auto field = [&](auto place) -> decltype(Setting::field) { return &(record.*place); };
            settings.push_back({group, name, std::visit(field, member)});
        }
    }
};

}  // namespace qv_camera::tuning
