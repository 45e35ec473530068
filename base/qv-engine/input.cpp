/*
 * Folds a stream of pad events into the current state of each connected pad. push edits the stored
 * pads, which are keyed by identifier, and poll returns a snapshot of them. The dead zone is
 * applied to the snapshot's copies, so the stored positions stay raw and repeated polls do not
 * shrink them further.
 */
#include "qv-engine/input.hpp"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace qv_engine {
namespace {

// Positions outside -1 to 1 are cut off. Triggers have no negative side, so -0.4 is stored as 0.
void set_axis(Pad& pad, PadAxis axis, float value) {
    const float position = std::clamp(value, -1.0f, 1.0f);
    switch (axis) {
        case PadAxis::LeftX:
            pad.lx = position;
            break;
        case PadAxis::LeftY:
            pad.ly = position;
            break;
        case PadAxis::RightX:
            pad.rx = position;
            break;
        case PadAxis::RightY:
            pad.ry = position;
            break;
        case PadAxis::LeftTrigger:
            pad.lt = std::max(position, 0.0f);
            break;
        case PadAxis::RightTrigger:
            pad.rt = std::max(position, 0.0f);
            break;
    }
}

}  // namespace

void EventInput::push(const PadEvent& event) {
    if (std::holds_alternative<PadEvent::Connected>(event.change)) {
        // Leaves a pad that is already known untouched, so a repeated connection does not release
        // its buttons.
        pads_.try_emplace(event.pad);
        return;
    }
    if (std::holds_alternative<PadEvent::Disconnected>(event.change)) {
        pads_.erase(event.pad);
        return;
    }
    const auto found = pads_.find(event.pad);
    if (found == pads_.end()) return;
    auto& pad = found->second;
    if (const auto* button = std::get_if<PadEvent::Button>(&event.change)) {
        // The mask may carry several buttons; the bits outside it keep their state.
        pad.buttons = button->pressed ? pad.buttons | button->mask : pad.buttons & ~button->mask;
    } else if (const auto* axis = std::get_if<PadEvent::Axis>(&event.change)) {
        set_axis(pad, axis->axis, axis->value);
    }
}

InputState EventInput::poll() const {
    InputState state;
    for (auto [id, pad] : pads_) {
        if (dead_zone_) {
            std::tie(pad.lx, pad.ly) = input::dead_zone({pad.lx, pad.ly}, *dead_zone_);
            std::tie(pad.rx, pad.ry) = input::dead_zone({pad.rx, pad.ry}, *dead_zone_);
        }
        state.pads.push_back(pad);
    }
    return state;
}

std::pair<float, float> input::dead_zone(std::pair<float, float> stick, float dead_zone) {
    const auto [x, y] = stick;
    const float length = std::sqrt(x * x + y * y);
    // Equality counts as rest too, which also keeps a centred stick with a dead zone of 0 from
    // dividing by zero below.
    if (dead_zone >= length) return {0, 0};
    // Length 0.6 with a dead zone of 0.2 becomes 0.4 / 0.8 = 0.5. The cap brings a corner such as
    // (1, 1), of length 1.41, back to length 1.
    const float scale = std::min((length - dead_zone) / (1 - dead_zone), 1.0f) / length;
    return {x * scale, y * scale};
}

}  // namespace qv_engine
