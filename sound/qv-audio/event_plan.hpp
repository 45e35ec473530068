#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-audio-formats/fev.hpp"
#include "qv-audio/event_instance.hpp"
#include "qv-audio/spatial.hpp"

// What an event plays for which values of its parameters, made ready once.
namespace qv_audio {

// One of the sounds that an instance chooses from.
struct WaveRef {
    std::string bank, name;
    std::size_t index = 0;     // in the bank
    std::uint32_t weight = 1;  // the greater, the more often it is chosen
};

struct NamedValue {
    std::string_view name;
    float value = 0;
};

// A sound that starts now.
struct Shot {
    const WaveRef* wave;  // of the plan
    float volume = 1;
    float pitch = 1;  // times its own speed
    bool loops = false;
};

struct EventPlan {
    struct Parameter {
        std::string name;
        float minimum = 0, maximum = 1;

        float position(float value) const;  // 0 to 1 in its range
    };
    // A sound on its layer. Places are shares of the range of the layer's parameter.
    struct Instance {
        std::vector<WaveRef> waves;
        float start = 0, length = 0;
        float volume = 1;
        float fade_in = 0, fade_out = 0;
        bool loops = false;

        float level(float position) const;  // with the fades; 0 outside
    };
    struct Envelope {
        std::size_t parameter;  // index
        Curve curve;            // over the parameter's position
    };
    struct Layer {
        std::optional<std::size_t> parameter;  // index: along which the instances lie
        std::vector<Instance> instances;
        std::vector<Envelope> volume;  // they multiply
        std::vector<Envelope> pitch;   // 0.5 changes nothing, 0.25 more is an octave
    };

    static EventPlan from_event(const qv_audio_formats::Fev& project, const qv_audio_formats::Event& event);

    std::optional<std::size_t> param(std::string_view name) const;

    // A value that lies at this share of the parameter's range.
    NamedValue value_at(std::string_view parameter, float share) const;

    // A value for each parameter: the given one within its range, else the lowest.
    std::vector<float> values(std::span<const NamedValue> given) const;

    // What starts for these values. The seed chooses among the waves, and advances.
    std::vector<Shot> shots(std::span<const float> values, std::uint32_t& seed) const;

    std::string name;
    std::vector<Parameter> parameters;
    std::vector<Layer> layers;
    float volume = 1;
    float pitch = 0;  // octaves
    Distances distances;
    VoiceLaw law;
    std::uint32_t fade_in = 0, fade_out = 0;  // ms
    std::uint32_t property = 0;               // of unknown use
    bool plays_once = false;                  // whatever its instances say
};

}  // namespace qv_audio
