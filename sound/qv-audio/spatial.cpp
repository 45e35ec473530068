/*
 * Works out gain, pan and pitch of a sound from where it and the listener are. There are three
 * separate laws: VoiceLaw blends volume and omni between two radii read from an event, FocusLaw
 * favours what is near or ahead, and spatialize() gives a linear falloff with pan and Doppler
 * shift. None of them keeps state between calls.
 */
#include "qv-audio/spatial.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/numbers.hpp"
#include "qv-math/units.hpp"

namespace qv_audio {

VoiceLaw VoiceLaw::from_event(const qv_audio_formats::Event& event) {
    VoiceLaw law;
    for (const auto& property : event.properties) {
        if (property.name == "InnerRadius") law.inner_radius = property.value;
        if (property.name == "OuterRadius") law.outer_radius = property.value;
        if (property.name == "VolumeFalloffResponse") law.response = qv_base::to_int<std::uint32_t>(property.value);
        if (property.name == "VolumeAtInnerRadius") law.inner_volume = property.value;
        if (property.name == "VolumeAtOuterRadius") law.outer_volume = property.value;
        if (property.name == "OmniAtInnerRadius") law.inner_omni = property.value;
        if (property.name == "OmniAtOuterRadius") law.outer_omni = property.value;
        if (property.name == "DopplerShiftRange") law.doppler_range = property.value;
    }
    return law;
}

namespace {

float between_radii(const VoiceLaw& law, float distance, float inner, float outer) {
    if (distance <= law.inner_radius) return inner;
    if (distance >= law.outer_radius) return outer;
    // Past both tests outer_radius must be the larger, so the divisor is over 0. Halfway, `left`
    // is 0.5 and the shape 0.5 linear, 0.25 squared or 0.75 inverse squared.
    const float way = (distance - law.inner_radius) / (law.outer_radius - law.inner_radius);
    const float left = 1 - std::clamp(way, 0.0f, 1.0f);
    const float shape = law.response == VoiceLaw::squared           ? left * left
                        : law.response == VoiceLaw::inverse_squared ? 2 * left - left * left
                                                                    : left;
    return outer + (inner - outer) * shape;
}

// 1 up to `from`, 0 from `to` on.
float falling(float value, float from, float to) {
    // A range turned round has no effect; one with equal ends is a hard step, settled by the next
    // two tests before the division.
    if (from > to) return 0;
    if (value <= from) return 1;
    if (value >= to) return 0;
    return 1 - (value - from) / (to - from);
}

float gain_of_decibels(float level) {
    return static_cast<float>(std::pow(10.0, std::clamp(level, -60.0f, 60.0f) / 20));
}

}  // namespace

float VoiceLaw::gain(float distance) const {
    return between_radii(*this, distance, inner_volume, outer_volume);
}

float VoiceLaw::omni(float distance) const {
    return between_radii(*this, distance, inner_omni, outer_omni);
}

float FocusLaw::gain(float distance, float cosine) const {
    // Rounding can push a cosine just past 1, where acos gives NaN.
    const float angle =
        static_cast<float>(std::acos(std::clamp<double>(cosine, -1, 1))) * qv_math::game_units::degrees_per_radian;
    // Either nearness or direction is enough for full focus. The blend is of gains, not decibels:
    // half focus between 0 dB and -20 dB gives 0.55.
    const float focus = std::max(falling(distance, near, far), falling(angle, inner_angle, outer_angle));
    const float inside = gain_of_decibels(focus_level), outside = gain_of_decibels(outside_level);
    return outside + focus * (inside - outside);
}

VoiceParams spatialize(const Listener& listener, const SpatialSource& source, float doppler) {
    constexpr float speed_of_sound = 343, shortest = 0.000001f;
    const V3 way = source.position - listener.position;
    const float distance = length(way);
    VoiceParams voice;
    // With source and listener in one spot there is no direction, so pan and pitch keep their
    // defaults.
    if (distance >= shortest) {
        const V3 direction = way * (1 / distance);
        // `direction` points to the source, so one that comes closer has a negative speed along
        // it: at 34.3 m/s the ratio is 343 / 308.7, about 1.11. The floor of 1 keeps a source
        // faster than sound from dividing by 0 or flipping the sign.
        const float ratio = (speed_of_sound + dot(listener.velocity, direction)) /
                            std::max(speed_of_sound + dot(source.velocity, direction), 1.0f);
        voice.pan = std::clamp(dot(listener.right, direction), -1.0f, 1.0f);
        voice.pitch = 1 + doppler * (std::clamp(ratio, 0.5f, 2.0f) - 1);
    }
    const auto& [least, greatest] = source.distances;
    voice.gain = std::clamp(1 - (distance - least) / std::max(greatest - least, shortest), 0.0f, 1.0f);
    return voice;
}

}  // namespace qv_audio
