#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-audio/engine.hpp"
#include "qv-audio/feed.hpp"
#include "qv-audio/grain.hpp"
#include "qv-audio/state/update.hpp"
#include "qv-audio/swoosh.hpp"
#include "qv-audio/tyre.hpp"
#include "qv-race-sound/archive_sounds.hpp"
#include "qv-sandbox/powerplay.hpp"
#include "qv-sandbox/session.hpp"

namespace qv_race_sound {

// Tells the sound what happens in a race. One lives for each race.
class Feeder {
public:
    // The archive is not needed afterwards. What it lacks is left out. Some cars have a second engine bank.
    Feeder(const qv_sandbox::ArkSource& resident, std::string_view car, std::string_view level,
           bool second_bank = false);

    // Once after each tick. Nothing before the first.
    std::optional<qv_audio::Feed> feed(const qv_sandbox::Session& session,
                                       std::span<const qv_sandbox::AudioCue> cues = {});

    // The player's engine, and what steers it.
    std::optional<qv_audio::GrainEngine> grain_engine(std::uint32_t sample_rate) const;
    qv_audio::state::Engine state_engine() const { return qv_audio::state::Engine(slots_); }
    std::optional<std::string> engine_bank() const;  // its path in the archive
    const std::vector<std::string>& state_files() const { return state_files_; }
    const std::vector<std::string>& problems() const { return problems_; }  // with its settings

private:
    void touch(const qv_sandbox::Session& session);
    void feel_impacts(const qv_sandbox::Session& session, qv_audio::Feed& feed);
    void meet_cars(const qv_sandbox::Sim& sim, qv_audio::Feed& feed);
    void rub(const qv_sandbox::Sim& sim, qv_audio::Feed& feed) const;
    void read_car(const qv_sandbox::TickReport& report, qv_audio::Feed& feed);
    void read_wheels(const qv_sandbox::Sim& sim, qv_audio::Feed& feed);
    void follow_camera(const qv_sandbox::Session& session, qv_audio::Feed& feed);
    static void turn_sides(const qv_sandbox::TickReport& report, qv_audio::Feed& feed);
    static void read_race(const qv_sandbox::Sim& sim, qv_audio::Feed& feed);

    struct Opponent {
        qv_math::V3 past_velocity;  // m/s, a tick ago
        bool is_near = false;       // has met the player's car, and not left it since
    };

    qv_audio::EngineModel engine_;
    qv_audio::Tuning tuning_;
    qv_audio::state::Slot slots_;
    std::optional<std::pair<std::string, qv_sandbox::archives::Bytes>> murel_;
    std::vector<std::string> state_files_, problems_;
    qv_audio::SwooshTracker swooshes_;

    std::optional<qv_math::V3> past_velocity_;       // m/s, a tick ago; none after the car was put elsewhere
    std::uint32_t air_ticks_ = 0;                    // without a wheel on the ground
    std::uint32_t settling_ticks_ = 0;               // left, in which it only bounces on its springs after a jump
    std::vector<qv_physics::ContactEvent> touched_;  // by the player's car in the last tick
    std::vector<Opponent> opponents_;
    std::array<qv_audio::tyre::Rec, 4> tyres_;
    std::optional<qv_math::V3> camera_position_;  // a tick ago
};

}  // namespace qv_race_sound
