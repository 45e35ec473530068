/*
 * Reads the XML text of a mixer into a DynamicMixer. The text first becomes a tree of nodes, and
 * small functions walk down it: a preset reads its groups, a group its slots, a slot its
 * modifiers. Names of presets, groups and modifiers are the tags themselves, so here a tag is data
 * as much as structure. One `Elements` object is handed through the readers, which return plain
 * values; at the end its `result` makes the Result that the caller gets.
 */
#include "qv-audio-formats/mixer.hpp"

#include "qv-audio-formats/elements.hpp"
#include "qv-base/numbers.hpp"

namespace qv_audio_formats {

namespace {

using Node = Elements::Node;

// An attribute that is missing and one that is empty give the same empty string.
std::string text_of(const Node& element, std::string_view attribute) {
    const std::string* text = element.attr(attribute);
    return text ? *text : "";
}

// Keeps the order of the file, which carries meaning for both a group's chain of effects and the
// list of priorities.
std::vector<std::string> names_of_children(const Node& element) {
    std::vector<std::string> names;
    for (const Node& child : element.children) names.push_back(child.name);
    return names;
}

Modifier read_modifier(Elements& in, const Node& element) {
    Modifier modifier;
    modifier.name = element.name;
    modifier.value = in.num(element, "Value");
    modifier.fade_in_time = in.num(element, "FadeInTime");
    modifier.fade_in_curve = in.num(element, "FadeInCurve");
    modifier.fade_out_time = in.num(element, "FadeOutTime");
    modifier.fade_out_curve = in.num(element, "FadeOutCurve");
    return modifier;
}

// <Slot3> is the effect in the third place of the group's chain.
DspSlotModifier read_slot(Elements& in, const Node& element) {
    constexpr std::string_view prefix = "Slot";
    const std::string_view name = element.name;
    // The prefix is tested first because `substr` throws when it starts beyond the end of a name,
    // as it would for a tag of two letters. <Slot3> leaves "3", hence slot 3.
    const auto number = name.starts_with(prefix) ? qv_base::parse_u32(name.substr(prefix.size())) : std::nullopt;
    in.expect(number.has_value(), "unexpected <{}> in <DSP>", name);
    DspSlotModifier slot{.slot = number.value_or(0), .modifiers = {}};
    for (const Node& child : element.children) slot.modifiers.push_back(read_modifier(in, child));
    return slot;
}

GroupModifier read_group(Elements& in, const Node& element) {
    GroupModifier group{.name = element.name, .slots = {}, .modifiers = {}};
    for (const Node& child : element.children) {
        // Whatever is not <DSP> counts as a modifier under its own tag, so an unknown tag is not
        // refused here.
        if (child.name == "DSP") {
            for (const Node& slot : child.children) group.slots.push_back(read_slot(in, slot));
        } else {
            group.modifiers.push_back(read_modifier(in, child));
        }
    }
    return group;
}

Preset read_preset(Elements& in, const Node& element) {
    Preset preset;
    preset.name = element.name;
    // Three outcomes: without the attribute the variant stays at monostate, "7" gives the number
    // 7, and "NOTUSED" gives NotUsed.
    if (const std::string* priority = element.attr("Priority")) {
        const auto number = qv_base::parse_i32(*priority);
        in.expect(number || *priority == "NOTUSED", "bad priority {}", *priority);
        if (number) {
            preset.priority = *number;
        } else {
            preset.priority = Preset::NotUsed{};
        }
    }
    // The parts may stand in any order. A second <Transition> or <ReverbPreset> replaces the
    // first, while the groups of a second <AudioGroups> are added to those before.
    for (const Node& part : element.children) {
        if (part.name == "Transition") {
            const float time = in.num(part, "Time");
            preset.transition = {time, in.num(part, "Curve")};
        } else if (part.name == "AudioGroups") {
            for (const Node& group : part.children) preset.groups.push_back(read_group(in, group));
        } else if (part.name == "ReverbPreset") {
            preset.reverb = {text_of(part, "Name"), in.num(part, "Blend")};
        } else {
            in.expect(false, "unexpected <{}> in preset {}", part.name, preset.name);
        }
    }
    return preset;
}

std::vector<Preset> read_presets(Elements& in, const Node& list) {
    std::vector<Preset> presets;
    for (const Node& element : list.children) presets.push_back(read_preset(in, element));
    return presets;
}

}  // namespace

Result<DynamicMixer> DynamicMixer::parse(std::string_view text) {
    Elements in;
    const Node root = in.parse(text);
    DynamicMixer mixer;
    const Node& global = in.child(root, "Global");
    for (const Node& scaler : in.child(global, "Scalers").children)
        mixer.scalers.emplace_back(scaler.name, in.num(scaler, "Value"));
    // Of each effect in a group's <DSP> just the tag is kept.
    for (const Node& group : in.child(root, "AudioGroups").children)
        mixer.groups.push_back({group.name, names_of_children(in.child(group, "DSP"))});
    mixer.file_version = text_of(root, "FileVersion");
    mixer.master_volume = in.num(global, "MasterVolume");
    mixer.master_pitch = in.num(global, "MasterPitch");
    mixer.default_presets = read_presets(in, in.child(root, "DefaultPresets"));
    mixer.stacks = read_presets(in, in.child(root, "Stacks"));
    mixer.priorities = names_of_children(in.child(root, "PresetPriorities"));
    mixer.presets = read_presets(in, in.child(root, "Presets"));
    return in.result(std::move(mixer));
}

}  // namespace qv_audio_formats
