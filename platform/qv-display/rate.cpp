/*
 * Turns a rate setting and the facts of the display into a plan for pacing and presenting, and
 * measures refresh rates from timestamps. `plan` handles matching and uncapped settings first; a
 * fixed rate is then limited to the allowed range and to the monitor, and is either locked to
 * vsync or given a timer. `cadence_of` tells how evenly a timed rate falls on the refreshes.
 * `Pacer` stands apart and keeps only its last deadline between calls.
 */
#include "qv-display/rate.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <utility>

#include "qv-base/debug.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_display {
namespace {

constexpr double original_hz = 30;
constexpr double highest_hz = 1000;
constexpr double ticks_per_second = 60;
// This is a share, not a number of Hz: 60 and 59.94 differ by 0.1 percent and count as one.
constexpr double same_rate = 0.005;  // rates this close to each other count as one
constexpr double timer_spin_s = 0.002;

constexpr const char* monitor_unknown = "monitor rate unknown, request kept; vsync will limit it";

bool offers(const DisplayFacts& display, PresentMode mode) {
    return std::ranges::find(display.present_modes, mode) != display.present_modes.end();
}

// Without a monitor rate the target stays empty, though vsync still paces the pictures. `present`
// keeps its default, `Fifo`.
Plan vsync_plan(std::optional<double> monitor_hz, std::string reason) {
    return {.target_hz = monitor_hz, .pacing = VsyncLocked{}, .cadence = Smooth{}, .reason = std::move(reason)};
}

Plan uncapped_plan(const DisplayFacts& display) {
    // Mailbox is tried first, whatever order the surface lists its modes in.
    for (const auto mode : {PresentMode::Mailbox, PresentMode::Immediate}) {
        if (offers(display, mode)) {
            return {.target_hz = {}, .pacing = Unpaced{}, .cadence = Smooth{}, .present = mode, .reason = {}};
        }
    }
    return vsync_plan(display.monitor_hz(), "surface offers neither Mailbox nor Immediate, locked to vsync");
}

// Divides the monitor's rate by the target to get the refreshes per picture. 60 / 30 = 2 is
// smooth; 144 / 100 = 1.44 is uneven, with pictures lasting 1 or 2 refreshes.
Cadence cadence_of(const DisplayFacts& display, double target_hz) {
    if (display.assume_smooth) return Smooth{};
    const auto monitor_hz = display.monitor_hz();
    if (!monitor_hz) return Unknown{};
    const double refreshes = *monitor_hz / target_hz;
    const double whole = std::round(refreshes);
    // The tolerance grows with the whole number, so it stays relative: 59.94 / 30 = 1.998 is
    // within 0.01 of 2.
    if (std::abs(refreshes - whole) <= same_rate * whole) return Smooth{};
    return Uneven{qv_base::to_int<std::uint32_t>(std::floor(refreshes)),
                  qv_base::to_int<std::uint32_t>(std::ceil(refreshes))};
}

std::string_view name_of(PresentMode mode) {
    static constexpr std::array<std::string_view, 4> names{"Fifo", "FifoRelaxed", "Mailbox", "Immediate"};
    return names[std::to_underlying(mode)];
}

std::string debug(const Pacing& pacing) {
    if (const auto* timer = std::get_if<Timer>(&pacing)) {
        return qv_base::debug_record(
            "Timer", {{"period_s", qv_base::debug(timer->period_s)}, {"spin_s", qv_base::debug(timer->spin_s)}});
    }
    return std::holds_alternative<Unpaced>(pacing) ? "Unpaced" : "VsyncLocked";
}

std::string debug(const Cadence& cadence) {
    if (const auto* uneven = std::get_if<Uneven>(&cadence)) {
        return qv_base::debug_record("Uneven", {{"min_vblanks", qv_base::debug(uneven->min_vblanks)},
                                                {"max_vblanks", qv_base::debug(uneven->max_vblanks)}});
    }
    return std::holds_alternative<Unknown>(cadence) ? "Unknown" : "Smooth";
}

}  // namespace

std::expected<RateSetting, std::string> RateSetting::parse(std::string_view text) {
    const auto lower = qv_base::ascii_lower(qv_base::trim(text));
    if (lower == "original") return RateSetting{Original{}};
    if (lower == "match" || lower == "monitor" || lower == "native") return RateSetting{Match{}};
    if (lower == "uncapped" || lower == "unlimited" || lower == "off") return RateSetting{Uncapped{}};

    // The text is in lower case by now, so "HZ" is cut off too. The second trim takes away the
    // space left by "240 Hz".
    std::string_view number = lower;
    while (number.ends_with("hz")) number.remove_suffix(2);
    const auto hz = qv_base::parse_f64(qv_base::trim(number));
    // Infinity and NaN must not get through, since the timer's period is later made from this
    // value.
    if (hz && std::isfinite(*hz) && *hz > 0) return RateSetting{Hz{*hz}};
    return std::unexpected(fmt::format("invalid display rate {} (original, match, uncapped or a positive number of Hz)",
                                       qv_base::debug(text)));
}

std::optional<double> DisplayFacts::monitor_hz() const {
    // Zero is treated like a missing rate, so callers can divide by the result.
    if (monitor_mhz.value_or(0) == 0) return {};
    return *monitor_mhz / 1000.0;
}

Plan plan(const RateSetting& setting, const DisplayFacts& display) {
    const auto monitor_hz = display.monitor_hz();
    if (std::holds_alternative<RateSetting::Match>(setting.wish)) {
        return vsync_plan(monitor_hz, monitor_hz ? "" : monitor_unknown);
    }
    if (std::holds_alternative<RateSetting::Uncapped>(setting.wish)) return uncapped_plan(display);

    double target = original_hz;
    std::string reason;
    if (const auto* wish = std::get_if<RateSetting::Hz>(&setting.wish)) {
        // Only the upper limit leaves a reason: 0.5 becomes 1 Hz without a word.
        target = std::clamp(wish->value, 1.0, highest_hz);
        if (wish->value > highest_hz) reason = fmt::format("requested rate above {} Hz, capped", highest_hz);
    }
    // The margin lets 60 on a 59.94 Hz monitor pass without being reported as capped. Beyond it,
    // this reason replaces the one above, because the monitor's rate is the limit that counts in
    // the end.
    if (monitor_hz && target > *monitor_hz * (1 + same_rate)) {
        target = *monitor_hz;
        reason = fmt::format("requested rate exceeds the monitor rate, capped to {:.2f} Hz", *monitor_hz);
    } else if (!monitor_hz && reason.empty() && target > original_hz) {
        // Stays quiet at 30 Hz and below, and does not overwrite the note about the highest rate.
        reason = monitor_unknown;
    }

    // A timer at nearly the monitor's rate would drift against its refreshes, so vsync takes over.
    // The plan then carries the monitor's exact rate: 60 becomes 59.94.
    if (monitor_hz && std::abs(target - *monitor_hz) <= same_rate * *monitor_hz) {
        return vsync_plan(monitor_hz, std::move(reason));
    }
    return {.target_hz = target,
            .pacing = Timer{.period_s = 1 / target, .spin_s = timer_spin_s},
            .cadence = cadence_of(display, target),
            .reason = std::move(reason)};
}

std::optional<double> Plan::renders_per_tick() const {
    if (!target_hz) return {};
    return *target_hz / ticks_per_second;
}

std::string Plan::describe() const {
    auto text = fmt::format("display: target {}, present {}, pacing {}, cadence {}",
                            target_hz ? fmt::format("{:.2f} Hz", *target_hz) : "unbounded", name_of(present),
                            debug(pacing), debug(cadence));
    if (const auto renders = renders_per_tick()) text += fmt::format(", {:.3f} renders/tick", *renders);
    if (!reason.empty()) text += "; " + reason;
    return text;
}

std::vector<double> offered_rates(const DisplayFacts& display) {
    std::vector<double> rates{30, 60, 120, 144, 165, 240};
    if (const auto monitor_hz = display.monitor_hz()) {
        // Rates close to the monitor's own go as well, so 60 is not offered beside 59.94. Adding
        // the monitor's rate last keeps the list ascending.
        std::erase_if(rates, [&](double rate) { return rate >= *monitor_hz * (1 - same_rate); });
        rates.push_back(*monitor_hz);
    }
    return rates;
}

double Pacer::next_deadline(double now) {
    // Counting from the last deadline keeps small delays from adding up. With a period of 0.5 and
    // a deadline of 10.5, a call at 10.6 gives 11; a call at 12 is past that schedule and gives 12
    // itself.
    deadline_ = deadline_ ? std::max(now, *deadline_ + period_) : now + period_;
    return *deadline_;
}

std::optional<std::uint32_t> refresh_mhz_from_timestamps(std::span<const double> timestamps) {
    std::vector<double> intervals;
    for (std::size_t i = 1; i < timestamps.size(); ++i) {
        // Equal or falling times give no interval, so all intervals are above 0.
        if (timestamps[i] > timestamps[i - 1]) intervals.push_back(timestamps[i] - timestamps[i - 1]);
    }
    // Five intervals need at least six timestamps.
    if (intervals.size() < 5) return {};

    std::ranges::sort(intervals);
    const double median = intervals[intervals.size() / 2];
    // A missed refresh doubles an interval and would pull the mean down. The median itself stays,
    // so the sum below is not 0.
    std::erase_if(intervals, [&](double ms) { return ms < median / 2 || ms > median * 1.5; });
    double rate =
        static_cast<double>(intervals.size()) * 1000 / std::accumulate(intervals.begin(), intervals.end(), 0.0);

    static constexpr double nominal_rates[]{24,     25,  30,  48,  50,  59.94, 60,  72,  75,  85,  90,  100,
                                            119.88, 120, 144, 165, 180, 200,   240, 280, 300, 360, 480, 540};
    const auto distance = [measured = rate](double nominal) { return std::abs(measured - nominal); };
    const double nearest = *std::ranges::min_element(nominal_rates, {}, distance);
    // Snaps only within 1 percent: 16.7 ms gives 59.88 Hz and becomes 59.94, while 111 Hz is too
    // far from its neighbours and is kept.
    if (distance(nearest) <= 0.01 * nearest) rate = nearest;
    return qv_base::to_int<std::uint32_t>(std::round(rate * 1000));
}

}  // namespace qv_display
