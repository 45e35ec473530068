#pragma once

#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "qv-audio-formats/bytes.hpp"

// Presets of the dynamic mixer (XML): how loud groups of sounds are, and how their effects are set, while something
// special happens.
namespace qv_audio_formats {

struct Modifier {
    std::string name;
    float value = 0;
    float fade_in_time = 0;
    float fade_in_curve = 0;
    float fade_out_time = 0;
    float fade_out_curve = 0;
};

struct DspSlotModifier {
    std::uint32_t slot = 0;
    std::vector<Modifier> modifiers;
};

struct GroupModifier {
    std::string name;
    std::vector<DspSlotModifier> slots;
    std::vector<Modifier> modifiers;
};

struct Preset {
    struct NotUsed {};
    struct Transition {
        float time = 0;
        float curve = 0;
    };
    struct ReverbPreset {
        std::string name;
        float blend = 0;
    };

    std::string name;
    std::variant<std::monostate, NotUsed, std::int32_t> priority;  // the first when the file says nothing
    std::optional<Transition> transition;
    std::optional<ReverbPreset> reverb;
    std::vector<GroupModifier> groups;
};

struct MixerGroup {
    std::string name;
    std::vector<std::string> dsp;  // its chain of effects
};

struct DynamicMixer {
    std::string file_version;
    float master_volume = 0;
    float master_pitch = 0;
    std::vector<std::pair<std::string, float>> scalers;
    std::vector<MixerGroup> groups;
    std::vector<Preset> default_presets;
    std::vector<Preset> stacks;
    std::vector<Preset> presets;
    std::vector<std::string> priorities;  // names of presets, the most important first

    static Result<DynamicMixer> parse(std::string_view text);
};

}  // namespace qv_audio_formats
