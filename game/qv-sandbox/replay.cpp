/*
 * Drives a simulation through a display loop and gathers one text row for each tick. The two run
 * functions differ only in the Host they build: one has no buttons and plain rows, the other has
 * buttons and four more race columns. The host reads controls and buttons by the simulation's own
 * tick count, and that same count decides when to stop.
 */
#include "qv-sandbox/replay.hpp"

#include <fmt/format.h>

namespace qv_sandbox::replay {
namespace {

// The names stand in the order in which row() prints its values, so the two must change together.
constexpr std::string_view header =
    "tick\tx\ty\tz\tqx\tqy\tqz\tqw\tmph\tforward_mph\twheels\tsteer_angle\tsteer\tthrottle\tbrake";

class Host final : public qv_game::DisplayHost {
public:
    Host(Sim& sim, const Script& script, std::span<const ButtonEvent> buttons, std::uint64_t stop, bool tells_race)
        : sim_(sim), script_(script), buttons_(buttons), stop_(stop), tells_race_(tells_race) {
        text_ = fmt::format("{}{}\n", header, tells_race ? "\tphase\tlaps_done\tprogress\treplaying" : "");
    }

    bool is_done() const { return sim_.ticks() >= stop_; }

    // Stops at the last tick even in the middle of a frame. Controls and buttons are looked up
    // before the tick runs, but the row carries the count read after it.
    void update(std::uint32_t ticks) override {
        for (; ticks > 0 && !is_done(); --ticks) {
            const CarControls controls = script_.at(sim_.ticks());
            const TickReport report = sim_.tick_with(controls, held_at(buttons_, sim_.ticks()));
            text_ += row(sim_.ticks(), report, controls);
            if (tells_race_) add_race(report);
        }
    }

    std::string take_text() { return std::move(text_); }

private:
    void add_race(const TickReport& report) {
        const Race race = sim_.race.value_or(Race{});
        // Takes off the line break that row() ends with, so that the race's columns join the same
        // line. Without a race they read 0, 0, 0.000.
        text_.pop_back();
        text_ += fmt::format("\t{}\t{}\t{:.3f}\t{}\n", static_cast<int>(race.phase), race.laps_done,
                             race.progress.value_or(0), report.rewinding ? 1 : 0);
    }

    Sim& sim_;
    const Script& script_;
    std::span<const ButtonEvent> buttons_;
    std::uint64_t stop_;
    bool tells_race_;
    std::string text_;
};

std::string drive(Host host, qv_game::LoopKind pacing, float frame_rate) {
    constexpr std::uint32_t most_ticks = 10;  // in a frame
    qv_game::DisplayLoop loop(pacing);
    while (!host.is_done()) loop.frame(1 / frame_rate, most_ticks, host);
    return host.take_text();
}

}  // namespace

// The last event in the list that has begun wins: with events at 0 and 60, tick 59 gets the first
// and tick 60 the second. Before the first event the buttons are the default ones.
Buttons held_at(std::span<const ButtonEvent> buttons, std::uint64_t tick) {
    Buttons held;
    for (const ButtonEvent& event : buttons) {
        if (event.tick <= tick) held = event.buttons;
    }
    return held;
}

std::string run(Sim& sim, const Script& script, std::uint64_t ticks, qv_game::LoopKind pacing, float frame_rate) {
    return drive(Host(sim, script, {}, ticks, false), pacing, frame_rate);
}

std::string run_race(Sim& sim, const Script& script, std::span<const ButtonEvent> buttons, std::uint64_t ticks,
                     qv_game::LoopKind pacing, float frame_rate) {
    return drive(Host(sim, script, buttons, ticks, true), pacing, frame_rate);
}

std::string row(std::uint64_t tick, const TickReport& report, const CarControls& controls) {
    const auto& [x, y, z] = report.origin;
    const auto& [qx, qy, qz, qw] = report.orientation;
    return fmt::format(
        "{}\t{:.5f}\t{:.5f}\t{:.5f}\t{:.6f}\t{:.6f}\t{:.6f}\t{:.6f}\t{:.3f}\t{:.3f}\t{}\t{:.5f}\t{:.2f}\t{:.2f}\t{:.2f}"
        "\n",
        tick, x, y, z, qx, qy, qz, qw, report.car.mph, report.car.forward_mph, report.car.grounded_wheels,
        report.car.steering_angle, controls.steer, controls.throttle, controls.brake);
}

}  // namespace qv_sandbox::replay
