#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// How often pictures are shown, and what paces them.
namespace qv_display {

// What the user asks for.
struct RateSetting {
    struct Original {  // the game's own 30 Hz
        bool operator==(const Original&) const = default;
    };
    struct Hz {
        double value = 0;  // finite, above 0
        bool operator==(const Hz&) const = default;
    };
    struct Match {  // the monitor's rate
        bool operator==(const Match&) const = default;
    };
    struct Uncapped {
        bool operator==(const Uncapped&) const = default;
    };

    std::variant<Original, Hz, Match, Uncapped> wish;

    bool operator==(const RateSetting&) const = default;
    static std::expected<RateSetting, std::string> parse(std::string_view text);
};

enum class PresentMode : std::uint8_t { Fifo, FifoRelaxed, Mailbox, Immediate };

// What is known of the display.
struct DisplayFacts {
    std::vector<PresentMode> present_modes;    // that the window's surface offers
    std::optional<std::uint32_t> monitor_mhz;  // millihertz; 0 is as good as nothing
    bool assume_smooth = false;                // takes every rate to fall evenly on the refreshes

    std::optional<double> monitor_hz() const;
};

struct VsyncLocked {};
struct Timer {
    double period_s = 0;
    double spin_s = 0;  // the last stretch before a deadline, waited awake
};
struct Unpaced {};
using Pacing = std::variant<VsyncLocked, Timer, Unpaced>;

// How pictures fall on the monitor's refreshes.
struct Smooth {};
struct Uneven {
    std::uint32_t min_vblanks = 0, max_vblanks = 0;  // refreshes that one picture lasts
};
struct Unknown {};
using Cadence = std::variant<Smooth, Uneven, Unknown>;

struct Plan {
    std::optional<double> target_hz;  // none: as many as there can be
    Pacing pacing;
    Cadence cadence;
    PresentMode present = PresentMode::Fifo;
    std::string reason;  // why it is not what was asked for; empty when it is

    std::optional<double> renders_per_tick() const;
    std::string describe() const;
};

Plan plan(const RateSetting& setting, const DisplayFacts& display);

std::vector<double> offered_rates(const DisplayFacts& display);  // for the settings screen, ascending

// The deadlines of a loop that a timer paces. Times in seconds on the caller's clock.
class Pacer {
public:
    Pacer(double period, double spin) : period_(period), spin_(spin) {}

    double next_deadline(double now);  // a late frame starts the schedule anew
    double spin() const { return spin_; }

private:
    std::optional<double> deadline_;
    double period_;
    double spin_;
};

// A monitor's refresh rate from the times (ms, ascending) at which pictures were shown.
std::optional<std::uint32_t> refresh_mhz_from_timestamps(std::span<const double> timestamps);

}  // namespace qv_display
