#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "qv-audio-formats/engine_states.hpp"

// How the race knows its revs: from the speed, by a gearbox that only the ear has.
namespace qv_audio {

struct Gear {
    float rpm_low = 0;     // at its lowest speed
    float rpm_high = 0;    // at its highest
    float speed_low = 0;   // mph
    float speed_high = 0;  // mph
};

struct GearTable {
    // What holds for a car without settings.
    std::vector<Gear> gears = {
        {1000, 5950, 0, 40}, {4100, 5900, 40, 80}, {4300, 5900, 80, 110}, {4700, 5900, 110, 400}};
    float idle_rpm = 1000;
    float max_rpm = 6000;
    float rpm_rate = 6000;  // greatest change in a second

    // Nothing when the settings leave a gear open. A value that no engine can have counts as missing.
    static std::optional<GearTable> from_settings(std::span<const qv_audio_formats::FloatParameter> settings);

    std::size_t gear_for(float speed) const;  // index; there must be a gear
    float target_rpm(float speed) const;
};

struct EngineModel {
    GearTable table;
    std::size_t gear = 0;  // index into the table
    float rpm = 1000;
    float load = 0;  // 0 to 1

    // One step of `dt` seconds. Speeds in mph, backwards ones count as well.
    void update(float speed, float throttle, float dt);
};

}  // namespace qv_audio
