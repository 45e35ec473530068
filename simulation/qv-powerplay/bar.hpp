#pragma once

#include <optional>
#include <string_view>

// The power bar of a driver: he fills it by drifting, jumping and driving in another car's slipstream, and pays power
// plays with it.
namespace qv_powerplay {

// What fills a bar. The defaults are the game's own.
struct Scoring {
    bool enabled = true;

    struct {
        bool enabled = true;
        float speed_min = 0;  // mph
        float angle_min = 0;  // degrees
        float per_metre = 0.07f;
        // A drift of d metres also earns increase_multi × d^increase_power: long ones are worth more.
        float increase_multi = 0.0012f;
        float increase_power = 1.9f;
    } drift;

    struct {
        bool enabled = true;
        float rate_min = 10, rate_max = 25;  // per second, at the two speeds
        float speed_min = 0, speed_max = 0;  // mph
    } jump;

    struct {
        bool enabled = true;
        float rate_min = 5, rate_max = 20;          // per second, at the two distances
        float distance_min = 1, distance_max = 30;  // m
        float half_cone = 15;                       // degrees: the car in front must be so far ahead
        float speed_min = 60;                       // mph
        float time_min = 3;                         // s before it pays
        float debounce = 0.2f;                      // s out of the slipstream that end it
    } draft;

    float near_miss_power = 0;

    // Reads the groups "/RaceSetup/Scoring". What is missing or of another kind keeps its default.
    static Scoring from_params(std::string_view text);
};

// What a car did in a tick.
struct BarInput {
    std::optional<float> draft;  // m to the nearest car whose slipstream it is in
    float dt = 1.0f / 60;        // s
    float speed = 0;             // mph
    float drift_angle = 0;       // degrees between its nose and its way
    float moved = 0;             // m
    bool airborne = false;
};

struct Bar {
    float level = 0;  // 0 to 100; changed by the bar's owner

    // What the tick has earned.
    float step(const Scoring& scoring, const BarInput& input);

private:
    float drift(const Scoring& scoring, const BarInput& input);
    float draft(const Scoring& scoring, const BarInput& input);

    float drift_distance_ = 0;  // m, of the current drift
    float drift_paid_ = 0;      // what it has earned so far
    bool drifting_ = false;
    float draft_time_ = 0;  // s, of the current slipstream
    float draft_gap_ = 0;   // s since the car was last in it
    bool draft_paying_ = false;
};

}  // namespace qv_powerplay
