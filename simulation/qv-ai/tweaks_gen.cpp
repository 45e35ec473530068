/*
 * Keeps a fixed table of settings and finds them by name. Both typed getters go through the same
 * search and then ask the row for the one kind they return, so a missing key and a key of another
 * kind end in the same fallback. Nothing here is written at run time, so calls may come in any
 * order.
 */
#include "qv-ai/tweaks_gen.hpp"

#include <algorithm>

namespace qv_ai {

namespace {

// The literal alone decides the kind a row holds: true makes a bool, 9 an int and 60.0f a float.
// Writing 60 for 60.0f would turn the row into an int, and number would then give 0 for it.
// Prefixes such as "01;" belong to the key and must be asked for too.
constexpr TweakRow table[] = {
    {"QVAI/Debug Info/Render Player", -1},
    {"QVAI/Keep Per car info tweak vars in game", true},
    {"QVAI/Driving/Use Talvane-like Follow Racing Line Action", true},
    {"QVAI/PerCarInfo/Use Normal car params for uniques", true},
    {"RaceSetup/DCB/AI Skill/01;Initial Range Min Limit", 0.3f},
    {"RaceSetup/DCB/AI Skill/02;Initial Range Max Limit", 0.3f},
    {"RaceSetup/DCB/AI Skill/03;Final Range Min Limit", 0.1f},
    {"RaceSetup/DCB/AI Skill/04;Final Range Max Limit", 0.2f},
    {"RaceSetup/DCB/Final Championship Race/01;DCB Modifier", 0.1f},
    {"QVAI/FollowCloseRacingLine/Debug/01;Color Interpolation Threshold", 0.3f},
    {"QVAI/FollowCloseRacingLine/Debug/02;Speed to apply to nodes with slowest absolute velocity", 60.0f},
    {"QVAI/FollowCloseRacingLine/Debug/10;Show Obstacle avoidance debug info", true},
    {"QVAI/PIController/Steering KP", 10.0f},
    {"QVAI/PIController/Steering Angular Velocity Factor", 5.0f},
    {"QVAI/PIController/Speed offset for full throttle", 10.0f},
    {"QVAI/PIController/Speed offset to start braking", -10.0f},
    {"QVAI/PIController/Speed offset for full braking", -30.0f},
    {"QVAI/PIController/Min turn speed constant", 1.8f},
    {"QVAI/PIController/Limit steering", true},
    {"QVAI/PIController/Max steering velocity, that is, how much can you turn the steering wheel per sec", 10.0f},
    {"QVAI/PIController/Evolution/Initial Steering KP Range Min", 0.1f},
    {"QVAI/PIController/Evolution/Initial Steering KP Range Max", 10.1f},
    {"QVAI/PIController/Evolution/Initial Steering KI Range Min", 0.1f},
    {"QVAI/PIController/Evolution/Initial Steering KI Range Max", 10.1f},
    {"QVAI/PIController/Max Angle (in radians) to use Quadratic Approach", 0.1f},
    {"QVAI/PIController/Max steer value to approximate to 0", 0.01f},
    {"QVAI/PIController/Limit of the sum of steer plus brake when not drifting", 1.2f},
    {"QVAI/DrivingControlProcessor/Min speed to drift", 60.0f},
    {"QVAI/DrivingControlProcessor/Steering Damping", 0.3f},
    {"QVAI/DrivingControlProcessor/Use Inputs delays based on skill", true},
    {"QVAI/Skill for AI human players", 1.0f},
    {"QVAI/RaceScript/12;Min distance to separate players when faking results", 10.0f},
    {"QVAI/RaceScript/13;Max distance to separate players when faking results", 75.0f},
    {"QVAI/Driving/Cache Road/Distance", 100.0f},
    {"QVAI/Driving/Cache Road/Curve angle", 0.15f},
    {"QVAI/Driving/Cache Road/Check points inside curve", 9},
    {"QVAI/Driving/Lane/Max Curve Angle To Follow Racing Line", 0.2f},
    {"QVAI/Driving/Lane/Distance to consider someone else near", 4.0f},
    {"QVAI/DifficultySetting/InternalParameters/Maximum width percentage to offset from Racing Line", 0.75f},
    {"QVAI/Driving/Obstacle avoidance/Car Radius multiplier", 2.0f},
    {"game_setup/dcb_value", 5.0f},
    {"RaceSetupStatic/DCB/Difficulty Choice/01;Easy", 0.2f},
    {"RaceSetupStatic/DCB/Difficulty Choice/02;Medium", 0.5f},
    {"RaceSetupStatic/DCB/Difficulty Choice/03;Hard", 0.8f},
    {"RaceSetupStatic/DCB/Difficulty Choice/10;Demo", 0.7f},
    {"RaceSetupOverlay/DCB/Race/DCB Track Modifier", 0.0f},
};

}  // namespace

// Compares whole keys, case included, from the top of the table, so the first of two equal keys
// would win. The row lives in the constant table, so the pointer stays good for the whole run.
const TweakRow* tweaks_gen::find(std::string_view key) {
    const auto row = std::ranges::find(table, key, &TweakRow::key);
    // The iterator of a plain array is itself a pointer, but the end one must become null because
    // the callers test for that.
    return row == std::end(table) ? nullptr : row;
}

// Does not convert: "Steering KP" gives 10, but "Check points inside curve" holds the int 9 and
// gives 0. A stored 0.0f looks the same as a missing key here; find tells them apart.
float tweaks_gen::number(std::string_view key) {
    const TweakRow* row = find(key);
    // The row is tested first, since its value can't be reached through a null pointer; get_if
    // then gives null for another kind.
    const float* value = row ? std::get_if<float>(&row->value) : nullptr;
    return value ? *value : 0;
}

// A number is not read as a truth value: "Render Player" holds -1 and gives false.
bool tweaks_gen::flag(std::string_view key) {
    const TweakRow* row = find(key);
    const bool* value = row ? std::get_if<bool>(&row->value) : nullptr;
    return value && *value;
}

}  // namespace qv_ai
