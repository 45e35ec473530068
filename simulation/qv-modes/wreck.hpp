#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "qv-modes/setup.hpp"

// What happens between a wreck and the restart: a shot of the wreck, then the decision that the racer is due to be put
// back on the track, then a moment in which nothing can be lost.
namespace qv_modes::wreck {

enum class Driver : std::uint8_t { Human, Computer };

struct WreckTimes {
    std::array<float, 8> position_scale{};  // by place, 0 is the leader's
    float wreck_time = 0;                   // s, of the player
    float ai_wreck_time = 0;                // s
    float rolling_start_speed = 0;          // mph, after the restart

    static WreckTimes from_setup(const setup::Setup& setup);
    float time(std::size_t position, Driver driver) const;  // s
};

// Whether a racer is due, `clock` seconds after its wreck.
struct RestartFlags {
    bool is_held = false;    // time does not count
    bool is_forced = false;  // time does not matter; for the player only
};
bool human_due(const WreckTimes& times, std::size_t position, float clock, RestartFlags flags);
bool timed_out(const WreckTimes& times, Driver driver, std::size_t position, float clock, RestartFlags flags);

struct Camera {
    enum State : std::uint8_t { Idle = 0, WreckShot = 2, ShotOver = 11 };

    State state = Idle;
    float clock = 0;       // s, in this state
    bool entered = false;  // in the first tick of the shot

    State update(float dt, bool wrecked);  // returns the state before the tick
};

struct RiderInput {
    bool is_human = false;
    bool wrecked = false;
    bool due = false;  // to be put back on the track
    bool rider_in_zone = false;
    bool rider_may_finish = false;  // both together: the race is over for a rider who is due
    std::array<float, 3> kept{};
    // A Wreck gives neither of these.
    bool is_paused = false;  // nothing happens to the rider
    bool has_left = false;   // for good
};

// The driver's way through a wreck.
struct Rider {
    enum State : std::uint8_t { Driving = 0, Wrecked = 1, Restarting = 2, Restarted = 3, Gone = 4, Finished = 5 };

    State state = Driving;
    float clock = 0;              // s, since the last change of state
    std::array<float, 3> kept{};  // from the input of the tick of the wreck
    bool in_restart = false;      // for the one tick of Restarted

    int step(float dt, const RiderInput& input);  // runs one tick; returns how often the state changed
    int update(const RiderInput& input);          // the same without the clock
};

struct WreckInput {
    float dt = 0;              // s
    std::size_t position = 0;  // place, 0 is the leader's
    float distance = 0;        // m
    float height = 0;          // m
    float remaining = 0;       // s
    // Reasons to put the racer back at once, by when each of them counts.
    bool forced = false;
    bool forced_outside_wreck = false;       // unless the rider is wrecked or restarting
    bool forced_on_first = false;            // with `hold_on_first`
    bool forced_in_restart = false;          // a human in the tick of the restart
    bool forced_when_flagged = false;        // with `hold_when_flagged`
    bool forced_while_time_remains = false;  // with a `remaining` of 0 or more
    bool wrecked = false;
    bool human = false;
    bool rider_in_zone = false;
    bool rider_may_finish = false;
};

struct WreckOutput {
    Rider::State state;
    Rider::State previous_state;
    bool due;          // the racer is to be put back on the track now
    bool in_restart;   // no life can be lost in this tick
    float time_limit;  // s, from the wreck to the restart; `remaining` where the time does not decide
    float clock;       // s, of that time passed
};

struct Wreck {
    WreckTimes times;
    Rider rider;
    Camera camera;
    float distance_limit = 0;  // m
    bool hold_when_flagged = false;
    bool held = false;  // the distance limit does not count
    bool hold_on_first = false;
    bool due = false;  // in the previous tick
    bool past_limit = false;

    WreckOutput update(const WreckInput& input);

private:
    bool is_forced(const WreckInput& input) const;
};

// Lets a computer driver go on only when it has waited long enough for what is around it.
struct AiGate {
    struct Config {
        float margin = 0;           // m
        float near_distance = 0;    // m
        float patience = 0;         // s
        bool waits_nearby = false;  // below near_distance, and below twice that plus the margin
        bool waits_for_share = false;
    };
    struct Other {
        std::int32_t kind = 0;
        float value = 0;
        bool flag = false;
    };
    struct Input {
        std::span<const Other> others;  // one of another kind than 1, or flagged, closes the gate below a value of 0.25
        float distance = 0;             // m
        float share = 0;                // 0 to 1
        bool closed = false;
        bool may_wait = false;
        bool open = false;
        bool held = false;
        bool nearby = false;
        bool ready = false;
        bool impatient = false;
    };

    std::array<float, 3> clocks{};  // s, waited: nearby, for the share, out of patience

    bool update(const Config& config, const Input& input, float dt);
};

}  // namespace qv_modes::wreck
