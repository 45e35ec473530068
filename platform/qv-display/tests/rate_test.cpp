/*
 * Checks plans through their one-line description, so target, pacing, cadence and reason are
 * compared together. Further tests cover reading settings, the rates offered, the pacer's
 * deadlines and the refresh estimate. Times are passed in as plain numbers, so nothing here waits
 * on a clock.
 */
#include "qv-display/rate.hpp"

#include <gtest/gtest.h>

namespace qv_display {
namespace {

// The setting must be one that parses, as the result is used directly. By default the surface
// offers only `Fifo`, so "uncapped" has to fall back to vsync.
Plan plan_for(const char* setting, std::optional<std::uint32_t> monitor_mhz,
              std::vector<PresentMode> modes = {PresentMode::Fifo}) {
    return plan(*RateSetting::parse(setting), {.present_modes = std::move(modes), .monitor_mhz = monitor_mhz});
}

TEST(DisplayRate, PlansSuitTheMonitor) {
    const std::string capped = "; requested rate exceeds the monitor rate, capped to ";
    const std::string unknown = "; monitor rate unknown, request kept; vsync will limit it";
    // The cases pair each kind of setting with a known, missing or zero monitor rate. "60" on
    // 59.94 Hz locks to vsync without a reason, while "240 Hz" on 144 Hz locks with one. "25" with
    // no known monitor gives none either, as it is not above 30.
    const struct {
        const char* setting;
        std::optional<std::uint32_t> monitor_mhz;
        std::string description;
    } cases[] = {
        {"original", 60000,
         "target 30.00 Hz, present Fifo, pacing Timer { period_s: 0.03333333333333333, spin_s: 0.002 }, cadence "
         "Smooth, 0.500 renders/tick"},
        {"60", 59940, "target 59.94 Hz, present Fifo, pacing VsyncLocked, cadence Smooth, 0.999 renders/tick"},
        {"100", 144000,
         "target 100.00 Hz, present Fifo, pacing Timer { period_s: 0.01, spin_s: 0.002 }, cadence Uneven { "
         "min_vblanks: 1, max_vblanks: 2 }, 1.667 renders/tick"},
        {"240 Hz", 144000,
         "target 144.00 Hz, present Fifo, pacing VsyncLocked, cadence Smooth, 2.400 renders/tick" + capped +
             "144.00 Hz"},
        {"5000",
         {},
         "target 1000.00 Hz, present Fifo, pacing Timer { period_s: 0.001, spin_s: 0.002 }, cadence Unknown, 16.667 "
         "renders/tick; requested rate above 1000 Hz, capped"},
        {"25",
         {},
         "target 25.00 Hz, present Fifo, pacing Timer { period_s: 0.04, spin_s: 0.002 }, cadence Unknown, 0.417 "
         "renders/tick"},
        {"0.5", 60000,
         "target 1.00 Hz, present Fifo, pacing Timer { period_s: 1.0, spin_s: 0.002 }, cadence Smooth, 0.017 "
         "renders/tick"},
        {"match", 0, "target unbounded, present Fifo, pacing VsyncLocked, cadence Smooth" + unknown},
        {"uncapped", 60000,
         "target 60.00 Hz, present Fifo, pacing VsyncLocked, cadence Smooth, 1.000 renders/tick; surface offers "
         "neither Mailbox nor Immediate, locked to vsync"},
    };
    for (const auto& [setting, monitor_mhz, description] : cases) {
        EXPECT_EQ(plan_for(setting, monitor_mhz).describe(), "display: " + description) << setting;
    }
    // Immediate is listed first, yet Mailbox is taken.
    EXPECT_EQ(plan_for("uncapped", {}, {PresentMode::Immediate, PresentMode::Mailbox}).describe(),
              "display: target unbounded, present Mailbox, pacing Unpaced, cadence Smooth");
}

TEST(DisplayRate, SettingsReadWithTheirUnit) {
    EXPECT_EQ(RateSetting::parse(" 144HZ ")->wish, (decltype(RateSetting::wish){RateSetting::Hz{144}}));
    EXPECT_EQ(RateSetting::parse("60hzhz")->wish, (decltype(RateSetting::wish){RateSetting::Hz{60}}));
    EXPECT_EQ(RateSetting::parse("NATIVE")->wish, (decltype(RateSetting::wish){RateSetting::Match{}}));
    // "inf" is a number to some parsers and must still be refused, like zero and negative rates.
    for (const auto* bad : {"-30", "0", "inf", "fast", ""}) EXPECT_FALSE(RateSetting::parse(bad)) << bad;
    EXPECT_EQ(RateSetting::parse("fast").error(),
              "invalid display rate \"fast\" (original, match, uncapped or a positive number of Hz)");
}

TEST(DisplayRate, OffersWhatTheMonitorShows) {
    // The limit is 59.94 * 0.995 = 59.64, so 60 is dropped and the monitor's rate takes its place.
    EXPECT_EQ(offered_rates({.present_modes = {}, .monitor_mhz = 59940}), (std::vector<double>{30, 59.94}));
    EXPECT_EQ(offered_rates({.present_modes = {}, .monitor_mhz = 144000}), (std::vector<double>{30, 60, 120, 144}));
    // With no monitor rate the usual six stay as they are.
    EXPECT_EQ(offered_rates({}).size(), 6u);
}

TEST(Pacer, ALateFrameStartsTheScheduleAnew) {
    Pacer pacer(0.5, 0);
    EXPECT_EQ(pacer.next_deadline(10), 10.5);
    // The call comes 0.1 late but still before 11, so the schedule holds. At 12 the next deadline,
    // 11.5, has passed, and the schedule starts again from there.
    EXPECT_EQ(pacer.next_deadline(10.6), 11);
    EXPECT_EQ(pacer.next_deadline(12), 12);
    EXPECT_EQ(pacer.next_deadline(12.1), 12.5);
}

TEST(RefreshEstimate, SnapsToTheNearestUsualRate) {
    const auto shown_every = [](double ms, int count) {
        std::vector<double> timestamps;
        for (int i = 0; i < count; ++i) timestamps.push_back(i * ms);
        return refresh_mhz_from_timestamps(timestamps);
    };
    // Six timestamps give just the five intervals needed; the four in the last check give three,
    // which is too few.
    EXPECT_EQ(shown_every(16.7, 6), 59940u);
    // The nearest usual rate is 119.88, almost 9 Hz away, so the measured rate is kept.
    EXPECT_EQ(shown_every(1000.0 / 111, 20), 111000u);
    EXPECT_EQ(shown_every(16.7, 4), std::nullopt);
}

}  // namespace
}  // namespace qv_display
