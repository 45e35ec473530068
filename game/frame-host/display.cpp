#include "frame-host/display.hpp"

#include <algorithm>

#include "qv-base/numbers.hpp"

namespace qv_game {
namespace {

constexpr float longest_frame = 0.2f;  // s; a longer stall counts as this
constexpr float paired_period = 1.0f / 30.0f;
constexpr std::uint32_t late_periods_before_rest = 5;
constexpr std::uint32_t rest_ms = 5;

constexpr double tick = 1.0f / 60.0f;   // the simulation's own step, a 32-bit number
constexpr double tolerance = 0.000001;  // a tick falls due this much early, so that equal frames give equal ticks

float clamped_frame(float dt) {
    return dt < longest_frame ? dt : longest_frame;
}

// s that a frame is meant to last; 0 where the loop never rests
double frame_time(LoopKind kind) {
    switch (kind) {
        case LoopKind::Hz60:
            return 1.0 / 60.0;
        case LoopKind::Hz120:
            return 1.0 / 120.0;
        case LoopKind::Hz240:
            return 1.0 / 240.0;
        default:
            return 0;
    }
}

}  // namespace

FrameLoop::Plan FrameLoop::plan(float dt, std::uint32_t max_ticks) {
    paid_ += clamped_frame(dt);
    if (paid_ < paired_period) {
        const auto sleep_ms = qv_base::to_int<std::uint32_t>((paired_period - paid_) * 1000.0f);
        late_ = 0;
        paid_ -= paired_period;
        return {.sleep_ms = sleep_ms, .ticks = max_ticks < 2 ? 1u : 2u};
    }
    std::uint32_t periods = 0;
    while (paid_ >= paired_period) {
        paid_ -= paired_period;
        ++periods;
    }
    late_ += periods;
    return {.sleep_ms = late_ >= late_periods_before_rest ? rest_ms : 0,
            .ticks = std::min(2 * periods, std::max(max_ticks, 1u))};
}

FramePlan DisplayLoop::plan(float dt, std::uint32_t max_ticks) {
    if (kind_ == LoopKind::Paired30) {
        const auto paired = paired_.plan(dt, max_ticks);
        return {.sleep_ms = paired.sleep_ms, .ticks = paired.ticks, .alpha = 1};  // it always shows the latest tick
    }
    const float frame = clamped_frame(dt);
    due_ += frame;
    std::uint32_t ticks = 0;
    while (due_ >= tick - tolerance) {
        due_ -= tick;
        ++ticks;
    }
    due_ = std::max(due_, 0.0);
    return {.sleep_ms = qv_base::to_int<std::uint32_t>(std::max(frame_time(kind_) - frame, 0.0) * 1000.0),
            .ticks = std::min(ticks, std::max(max_ticks, 1u)),
            .alpha = static_cast<float>(due_ / tick)};
}

FramePlan DisplayLoop::frame(float dt, std::uint32_t max_ticks, DisplayHost& host) {
    const auto planned = plan(dt, max_ticks);
    host.pump();
    if (planned.ticks > 0) host.update(planned.ticks);
    host.render(planned.alpha);
    return planned;
}

}  // namespace qv_game
