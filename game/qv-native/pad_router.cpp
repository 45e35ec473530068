/*
 * Feeds what the gamepads report into two trackers, one for native events and one for standard
 * ones, and answers from them how a pad drives and which menu keys it presses. reading() picks the
 * tracker and the bindings for a pad, and the other queries pass over a pad for which it finds
 * none. pump() has to come first in a frame, because the queries go by the list of pads that it
 * stores.
 */
#include "qv-native/pad_router.hpp"

#include <algorithm>
#include <map>
#include <ranges>
#include <utility>

namespace qv_native::pads {

std::optional<PadRouter::Reading> PadRouter::reading(const qv_settings::PadInfo& pad) const {
    if (const auto* own = settings_.profile(pad.key())) return Reading{native_, *own};
    if (pad.known_layout) return Reading{standard_, qv_settings::Profile::default_standard()};
    return {};
}

void PadRouter::set_settings(const qv_settings::Settings& settings) {
    settings_ = settings;
    nav_keys();  // what is held now is no new press because of new bindings
}

qv_pad::Pumped PadRouter::pump(qv_gamepad::Gamepads& gamepads) {
    pads_ = qv_pad::info(gamepads);
    auto pumped = qv_pad::pump_full(gamepads);
    for (const auto& event : pumped.native) native_.push(event);
    for (const auto& event : pumped.standard) standard_.push(event);
    // Both trackers forget the pad, whichever of them its bindings read, so that no held control
    // outlives it.
    for (const auto pad : pumped.disconnected) {
        native_.disconnect(pad);
        standard_.disconnect(pad);
    }
    return pumped;
}

const qv_settings::PadInfo* PadRouter::driving_pad() const {
    const qv_settings::PadInfo* first = nullptr;
    for (const auto& pad : pads_) {
        // The lowest id wins, whatever the order of the list: of the pads 7 and 3 it is 3 that
        // drives.
        if (reading(pad) && (!first || pad.id < first->id)) first = &pad;
    }
    return first;
}

// Sticks and pedals of gamepads rest a little beside their zero.
static float without_rest(float value, float dead_zone) {
    return qv_engine::input::dead_zone({value, 0}, dead_zone).first;
}

std::optional<qv_settings::PadDrive> PadRouter::drive() const {
    const qv_settings::PadInfo* pad = driving_pad();
    if (!pad) return {};
    // driving_pad() returns only a pad that has a reading, so this needs no check of its own.
    const auto [tracker, profile] = *reading(*pad);
    qv_settings::PadDrive drive = tracker.drive(pad->id, profile);
    if (pad->known_layout) {  // others may be wheels, which are exact
        constexpr float stick_rest = 0.12f, pedal_rest = 0.05f;
        drive.steer = without_rest(drive.steer, stick_rest);
        drive.throttle = without_rest(drive.throttle, pedal_rest);
        drive.brake = without_rest(drive.brake, pedal_rest);
    }
    return drive;
}

std::vector<qv_engine::Pad> PadRouter::states() const {
    // The map sorts by id, which puts the pad that driving_pad() would choose at the front of the
    // result.
    std::map<std::uint32_t, qv_engine::Pad> by_id;
    for (const auto& pad : pads_) {
        const auto read = reading(pad);
        if (!read) continue;
        const auto drive = read->tracker.drive(pad.id, read->profile);
        by_id[pad.id] = {.lx = drive.steer, .lt = drive.brake, .rt = drive.throttle};
    }
    // No binding of a race takes this one.
    const auto stick_y = qv_settings::RawKey::axis(std::to_underlying(qv_engine::PadAxis::LeftY));
    // The vertical stick comes from the standard tracker even for a pad with bindings of its own.
    // Levels of pads without a reading are dropped.
    for (const auto& level : standard_.levels()) {
        if (const auto pad = by_id.find(level.pad); pad != by_id.end() && level.key == stick_y) {
            pad->second.ly = level.value;
        }
    }
    const auto states = std::views::values(by_id);
    return {states.begin(), states.end()};
}

std::vector<qv_settings::Key> PadRouter::nav_keys() {
    std::vector<qv_settings::Key> keys;
    for (const auto& pad : pads_) {
        const auto read = reading(pad);
        if (!read) continue;
        const auto pressed = nav_.poll(read->tracker, pad.id, read->profile);
        keys.insert(keys.end(), pressed.begin(), pressed.end());
    }
    return keys;
}

}  // namespace qv_native::pads
