#pragma once

#include <cstdint>

#include "qv-audio-formats/fev.hpp"
#include "qv-audio/mixer.hpp"
#include "qv-math/math.hpp"

// How loud a sound is from where the player listens, and from which side it comes. Distances in m, speeds in m/s.
namespace qv_audio {

using qv_math::V3;

// How an event grows fainter with the distance, as its project says.
struct VoiceLaw {
    enum Response : std::uint32_t { linear, squared, inverse_squared };  // any other value is linear, too

    float inner_radius = 150;  // m; between the two radii, all changes from the inner value to the outer one
    float outer_radius = 300;
    std::uint32_t response = linear;
    float inner_volume = 1;
    float outer_volume = 0;
    float inner_omni = 0;  // 1 comes from all sides, 0 from its place
    float outer_omni = 0;
    float doppler_range = 0;

    static VoiceLaw from_event(const qv_audio_formats::Event& event);

    float gain(float distance) const;
    float omni(float distance) const;
};

// Favours what is near, and what lies ahead.
struct FocusLaw {
    float near = 0, far = 0;                 // m: from `near` to `far`, nearness loses its effect
    float inner_angle = 0, outer_angle = 0;  // degrees from straight ahead, likewise
    float focus_level = 0;                   // dB
    float outside_level = 0;                 // dB

    float gain(float distance, float cosine) const;  // of the angle from straight ahead
};

struct Listener {
    V3 position;
    V3 right = {1, 0, 0};  // unit
    V3 velocity;
};

// All of a sound is heard up to its least distance, nothing from the greatest on.
struct Distances {
    float least = 1, greatest = 10000;
};

struct SpatialSource {
    V3 position;
    V3 velocity;
    Distances distances;
};

// `doppler` tells how much of the change in pitch is heard: 0 to 1.
VoiceParams spatialize(const Listener& listener, const SpatialSource& source, float doppler);

}  // namespace qv_audio
