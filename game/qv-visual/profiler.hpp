#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace qv_visual {

// Where the time of a frame goes. Each frame: start, a lap after each phase, end_frame. Every so many frames it prints
// the means to standard error.
class Profiler {
public:
    // With QV_PROFILE; its number says after how many frames it reports, 30 without one.
    static std::optional<Profiler> from_env();
    explicit Profiler(std::uint32_t period) : period_(period) {}

    void start() { last_mark_ = Clock::now(); }
    void lap(std::string_view phase);  // a literal: it is kept

    // What else is counted in the frame.
    using Counts = std::array<std::uint64_t, 4>;
    void note(std::string_view label, const Counts& counts);

    void end_frame();

    std::string report();  // of the frames since the last one, which it forgets

private:
    using Clock = std::chrono::steady_clock;

    std::uint32_t period_;
    std::uint32_t frames_ = 0;
    Clock::time_point last_mark_ = Clock::now();
    std::vector<std::pair<std::string_view, double>> laps_;  // ms
    std::string_view note_;
    Counts counts_ = {};
};

namespace profiler {

std::uint32_t period(std::string_view text);  // frames

}  // namespace profiler
}  // namespace qv_visual
