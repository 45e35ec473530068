/*
 * Derives revs and load from the car's speed and throttle. The gear table comes from an engine's
 * settings or its defaults and gives the revs that belong to a speed; the model then moves towards
 * them step by step, as a real engine cannot jump.
 */
#include "qv-audio/engine.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/fatal.hpp"
#include "qv-base/numbers.hpp"

namespace qv_audio {

std::optional<GearTable> GearTable::from_settings(std::span<const qv_audio_formats::FloatParameter> settings) {
    const auto find = [&](std::string_view name) {
        const auto value = qv_audio_formats::engine_states::find(settings, name);
        return value && std::isfinite(*value) ? value : std::nullopt;
    };
    const auto count = find("SettingGearCount");
    if (!count) return std::nullopt;

    GearTable table;
    table.gears.clear();
    for (std::uint32_t i = 1; i <= qv_base::to_int<std::uint32_t>(*count); ++i) {
        const auto setting = [&](std::string_view name) { return find(fmt::format("SettingGear_{}_{}", i, name)); };
        const auto rpm_low = setting("RpmLowEntry"), rpm_high = setting("RpmHighExit");
        const auto speed_low = setting("SpeedLow"), speed_high = setting("SpeedHigh");
        if (!rpm_low || !rpm_high || !speed_low || !speed_high) return std::nullopt;
        table.gears.push_back({*rpm_low, *rpm_high, *speed_low, *speed_high});
    }
    if (table.gears.empty()) return std::nullopt;
    // The idle revs are those at the bottom of the first gear. The limit and the rate keep their
    // defaults if the settings have no usable value.
    table.idle_rpm = table.gears.front().rpm_low;
    table.max_rpm = find("SettingsRevLimiterActivateRpm").value_or(table.max_rpm);
    if (const auto rate = find("SettingsBlipRpmSpeed"); rate && *rate >= 0) table.rpm_rate = *rate;
    return table;
}

std::size_t GearTable::gear_for(float speed) const {
    // A gear ends just below its highest speed: by the default table, 40 mph is already in the
    // second one. Beyond all gears the last one stays in.
    const auto found = std::ranges::find_if(gears, [&](const Gear& gear) { return gear.speed_high > speed; });
    return std::min<std::size_t>(found - gears.begin(), gears.size() - 1);
}

float GearTable::target_rpm(float speed) const {
    const Gear& gear = gears[gear_for(speed)];
    // The lower bound keeps a gear whose two speeds are equal from dividing by zero.
    const float range = std::max(gear.speed_high - gear.speed_low, 0.000001f);
    const float place = std::clamp((speed - gear.speed_low) / range, 0.0f, 1.0f);
    // At 60 mph the default table gives the second gear, halfway through it: 4100 + 0.5 * 1800 =
    // 5000.
    const float target = gear.rpm_low + place * (gear.rpm_high - gear.rpm_low);
    return target < max_rpm ? target : max_rpm;
}

void EngineModel::update(float speed, float throttle, float dt) {
    constexpr float load_rate = 8;  // each second brings the load closer to the throttle by e^-8
    const float step = table.rpm_rate * dt;
    // NaN fails this test as well. A negative step would swap the limits of the clamp below, which
    // must be in order.
    if (!(step >= 0)) qv_base::fatal(fmt::format("an engine cannot change its revs by {} in a step", step));
    speed = std::abs(speed);
    gear = table.gear_for(speed);
    // By the default rate, a step of 1/60 s moves the revs by at most 100, so a change of gear is
    // heard as a quick slide.
    rpm += std::clamp(table.target_rpm(speed) - rpm, -step, step);
    // With the exponential, two half steps under the same throttle end where one whole step does,
    // so the load does not depend on the tick rate.
    load += (1 - static_cast<float>(std::exp(double{-load_rate * dt}))) * (std::clamp(throttle, 0.0f, 1.0f) - load);
}

}  // namespace qv_audio
