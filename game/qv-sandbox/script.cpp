/*
 * Turns a text of timed segments into controls for each tick. Parsing is all or nothing: one bad
 * segment fails the whole script, and the error quotes the full text.
 */
#include "qv-sandbox/script.hpp"

#include <algorithm>
#include <cmath>
#include <optional>

#include "qv-base/debug.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_sandbox {
namespace {

// Refuses infinities and NaN, which could be neither clamped nor rounded to a tick sensibly.
std::optional<float> number(std::string_view text) {
    const auto number = qv_base::parse_f32(qv_base::trim(text));
    return number && std::isfinite(*number) ? number : std::nullopt;
}

std::optional<CarControls> parse_controls(std::string_view text) {
    const auto parts = qv_base::split(text, ',');
    if (parts.size() != 3) return {};
    const auto steer = number(parts[0]), throttle = number(parts[1]), brake = number(parts[2]);
    if (!steer || !throttle || !brake) return {};
    // Values out of range are pulled in, not refused: "2,0.5,-1" becomes steer 1, throttle 0.5,
    // brake 0.
    return CarControls{.steer = std::clamp(*steer, -1.0f, 1.0f),
                       .throttle = std::clamp(*throttle, 0.0f, 1.0f),
                       .brake = std::clamp(*brake, 0.0f, 1.0f)};
}

}  // namespace

std::expected<Script, std::string> Script::parse(std::string_view text) {
    const auto failure = [&] {
        return std::unexpected("--script: expected t:steer,throttle,brake segments, got " + qv_base::debug_text(text));
    };
    Script script;
    for (const std::string_view piece : qv_base::split(text, ';')) {
        const std::string_view segment = qv_base::trim(piece);
        // Lets a script end with a semicolon. A text of nothing but separators still fails below.
        if (segment.empty()) continue;
        const auto colon = segment.find(':');
        if (colon == segment.npos) return failure();
        const auto time = number(segment.substr(0, colon));
        const auto controls = parse_controls(segment.substr(colon + 1));
        if (!time || !controls) return failure();
        // Times are in seconds, at 60 ticks each: 1.5 becomes tick 90, and 0.51 rounds to 31.
        script.segments_.push_back({qv_base::to_int<std::uint64_t>(std::round(*time * 60)), *controls});
    }
    if (script.segments_.empty()) return failure();
    return script;
}

Script Script::first_lap() {
    Script script;
    script.segments_ = {
        {0, {.throttle = 1}},
        {240, {.steer = 0.4f, .throttle = 1}},
        {360, {.steer = -0.4f, .throttle = 1}},
        {480, {.brake = 1}},
    };
    return script;
}

// Segments are not sorted, so the last one listed that has begun wins. In first_lap(), tick 300
// steers 0.4, and from 480 on the brake stays down.
CarControls Script::at(std::uint64_t tick) const {
    CarControls controls;
    for (const Segment& segment : segments_) {
        if (segment.start <= tick) controls = segment.controls;
    }
    return controls;
}

}  // namespace qv_sandbox
