/*
 * Adds up the time between marks under the name of each phase and prints the means once a period
 * is full. Sums and counts gather over the frames until `report` divides them by the period and
 * clears them.
 */
#include "qv-visual/profiler.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>

#include "qv-base/debug.hpp"
#include "qv-base/numbers.hpp"
#include "qv-system/system.hpp"

namespace qv_visual {

// Text that is no number, and 0, give 30. A period of 0 would have `end_frame` divide by zero.
std::uint32_t profiler::period(std::string_view text) {
    constexpr std::uint32_t usual = 30;
    const std::uint32_t frames = qv_base::parse_u32(text).value_or(0);
    return frames > 0 ? frames : usual;
}

std::optional<Profiler> Profiler::from_env() {
    const auto text = qv_system::environment("QV_PROFILE");
    return text ? std::optional<Profiler>(profiler::period(*text)) : std::nullopt;
}

// Each lap begins where the last one ended. A phase that comes twice in a frame is summed, and
// phases print in the order of their first lap.
void Profiler::lap(std::string_view phase) {
    const auto now = Clock::now();
    const double ms = std::chrono::duration<double, std::milli>(now - last_mark_).count();
    last_mark_ = now;
    const auto known = std::ranges::find(laps_, phase, &std::pair<std::string_view, double>::first);
    if (known != laps_.end()) {
        known->second += ms;
    } else {
        laps_.emplace_back(phase, ms);
    }
}

void Profiler::note(std::string_view label, const Counts& counts) {
    note_ = label;
    for (std::size_t i = 0; i < counts.size(); ++i) counts_[i] += counts[i];
}

void Profiler::end_frame() {
    if (++frames_ % period_ == 0) std::fputs(report().c_str(), stderr);
}

std::string Profiler::report() {
    // Whole numbers: 100 over 30 frames becomes 3.
    for (std::uint64_t& count : counts_) count /= period_;
    double total = 0;
    std::string phases;
    for (const auto& [phase, ms] : laps_) {
        total += ms;
        phases += fmt::format("{}{} {:.2f}", phases.empty() ? "" : " | ", phase, ms / period_);
    }
    const std::string text = fmt::format(
        "profile {0} frames, {1} per frame (main phase, level scene) {2}\n"
        "profile {0} frames, ms per frame: total {3:.2f} | {4}\n",
        period_, note_, qv_base::debug(counts_), total / period_, phases);
    counts_ = {};
    laps_.clear();
    return text;
}

}  // namespace qv_visual
