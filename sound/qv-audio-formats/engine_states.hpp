#pragma once

#include <string_view>
#include <vector>

#include "qv-audio-formats/bytes.hpp"

// The XML files that tune a car's engine sound: a tree of states, each with named numbers.
namespace qv_audio_formats {

struct FloatParameter {
    std::string name;
    float value = 0;

    friend bool operator==(const FloatParameter&, const FloatParameter&) = default;
};

struct AudioState {
    std::string name;
    float priority = 0;
    std::optional<bool> is_and;  // whether all of its sub-states have to hold, or one
    std::vector<AudioState> sub_states;
    std::vector<FloatParameter> float_parameters;
};

struct EngineStates {
    std::string file_version;
    std::vector<AudioState> states;

    // The numbers of all states in the order in which they stand in the file. This is what an engine is tuned with.
    std::vector<FloatParameter> settings;

    static Result<EngineStates> parse(std::string_view text);
};

namespace engine_states {

// A setting by its name. Files may set a value again further down: the last one holds.
std::optional<float> find(std::span<const FloatParameter> settings, std::string_view name);

}  // namespace engine_states
}  // namespace qv_audio_formats
