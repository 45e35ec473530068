#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-career/outcome.hpp"
#include "qv-driving/car.hpp"
#include "qv-driving/level.hpp"
#include "qv-math/matrix.hpp"
#include "qv-powerplay/rest.hpp"
#include "qv-sandbox/ai.hpp"
#include "qv-sandbox/event_rules.hpp"
#include "qv-sandbox/loading.hpp"
#include "qv-sandbox/options.hpp"
#include "qv-sandbox/race.hpp"
#include "qv-sandbox/rewind.hpp"

namespace qv_sandbox {

using qv_driving::CarControls;

// What the player holds down. A race answers when a button goes down, not while it stays there.
struct Buttons {
    bool rewind = false;   // winds his car back
    bool respawn = false;  // puts it back on the road
};

// What a tick tells of the player's car.
struct TickReport {
    qv_driving::CarStatus car;
    qv_math::V3 origin;
    qv_math::Quat orientation;
    bool respawned = false;  // it was put elsewhere: nothing may be drawn on the way
    bool rewinding = false;  // it was led back along its past
    CarControls controls;    // what it was driven with, whether by the player or not
};

// A race without anything to see or hear: the world, the cars in it, and the rules. It advances in ticks of 1/60 s, and
// the same controls always give the same race.
class Sim {
public:
    // The error is for people. The archives are not needed afterwards.
    static std::expected<Sim, std::string> create(const Archives& archives, const Options& options);

    TickReport tick_with(const CarControls& controls, const Buttons& buttons);
    TickReport tick(const CarControls& controls) { return tick_with(controls, {}); }

    // Put the player's car back: on the road beside it, or on the lap at a distance (m) and at a speed (m/s). False
    // without a track to put it on.
    bool respawn();
    bool respot_on_route(float distance, float speed);

    // Has what earlier power plays left behind lie in the level, in place of what lay there. The error is for people,
    // and then nothing has changed.
    std::expected<void, std::string> attach_rest(const Archives& archives, const Options& options,
                                                 const RestFilter& filter);

    void take_out(std::uint32_t racer);  // ends its race: 0 is the player, then come the opponents

    std::uint64_t ticks() const { return ticks_; }
    const qv_driving::CarStatus& car_status() const { return car_status_; }  // of the player's car, after the last tick
    float player_score() const;                                              // m raced, 0 without a race
    std::vector<std::uint32_t> finishing_order() const;         // all racers as they stand, the first one first
    std::vector<qv_math::M4> truck_poses() const;               // of the convoy, or of the helicopter
    std::optional<Hud> hud() const;                             // nothing in a free drive
    std::optional<qv_career::career::Outcome> outcome() const;  // once the race is over

    // The race's parts, for those who draw it, sound it or act in it between two ticks.
    qv_driving::Level level;                              // the world and what it is made of
    qv_driving::Car car;                                  // the player's
    StartPlace start;                                     // where it began
    std::optional<Track> track;                           // with `race`: not in a free drive
    std::optional<Race> race;                             // the player's
    std::optional<Ai> ai;                                 // the computer's drivers and their cars
    std::unique_ptr<EventRules> rules;                    // of the game mode; null for a plain race
    std::optional<qv_vehicle::CrashRandom> crash_random;  // with it, hits can wreck the player's car
    std::optional<qv_powerplay::Rest> rest;               // of earlier power plays
    std::vector<std::string_view> sounds;                 // to be played: events of the last tick

private:
    Sim(qv_driving::Level built_level, qv_driving::CarSpec spec, const StartPlace& place);

    // The parts of a tick, in their order.
    void press(const Buttons& buttons);
    void unstick();
    CarControls choose_controls(const CarControls& given);
    void advance_world(const CarControls& controls);
    void advance_race();

    bool is_blocked() const;
    bool in_run_up() const;

    Placing placing() const;
    Standing player_standing() const { return {.finish = finish_tick_, .racer = 0, .score = player_score()}; }

    void put_car(const V3& position, const qv_math::Quat& orientation);
    void put_on_road(const Track::Place& place, float distance);

    std::uint64_t ticks_ = 0;
    CarRewind rewind_;
    std::uint32_t rewind_cooldown_ = 0;  // ticks in which the player cannot drive yet
    Buttons buttons_;
    qv_driving::CarStatus car_status_;
    std::optional<std::uint64_t> finish_tick_;  // of the player
    bool player_out_ = false;                   // his race is over, though others may go on

    bool respawned_ = false;  // since the last report
    bool rewinding_ = false;  // in this tick
};

}  // namespace qv_sandbox
