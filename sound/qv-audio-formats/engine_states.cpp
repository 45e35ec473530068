/*
 * Reads the state tree of an engine sound from XML and looks up its numbers by name. One
 * `Elements` goes through the whole parse and collects the first failure, which `result` turns
 * into the outcome. The recursion fills the tree and the flat `settings` list in the same pass.
 */
#include "qv-audio-formats/engine_states.hpp"

#include <algorithm>
#include <ranges>

#include "qv-audio-formats/elements.hpp"
#include "qv-base/xml_comments.hpp"

namespace qv_audio_formats {

namespace {

using Node = Elements::Node;

// Parts are taken in document order, so numbers of sub-states land in `settings` before those of a
// FloatParameters element further down in the same state.
AudioState read_state(Elements& in, const Node& element, std::vector<FloatParameter>& settings) {
    AudioState state;
    state.name = element.name;
    state.priority = in.num(element, "Priority");
    // Without the attribute `is_and` stays unset, which differs from a written 0.
    if (element.attr("IsANDState")) state.is_and = in.num(element, "IsANDState") != 0;
    for (const Node& part : element.children) {
        if (part.name == "SubStates") {
            for (const Node& child : part.children) state.sub_states.push_back(read_state(in, child, settings));
        } else if (part.name == "FloatParameters") {
            for (const Node& child : part.children) {
                state.float_parameters.push_back({child.name, in.num(child, "Value")});
                settings.push_back(state.float_parameters.back());
            }
        } else {
            in.expect(false, "unexpected <{}> in state {}", part.name, state.name);
        }
    }
    return state;
}

}  // namespace

Result<EngineStates> EngineStates::parse(std::string_view text) {
    Elements in;
    const Node root = in.parse(qv_base::without_xml_comments(text));
    // Points into `root`, which has to stay alive until the states are read.
    const Node* found = nullptr;
    root.walk([&](const Node& element) {
        // The walk goes on after a match, so the test of `found` keeps the first one.
        if (!found && element.name == "AudioStates") found = &element;
    });
    in.expect(found != nullptr, "missing <AudioStates>");

    EngineStates file;
    if (found) {
        if (const std::string* version = found->attr("FileVersion")) file.file_version = *version;
        for (const Node& element : found->children) file.states.push_back(read_state(in, element, file.settings));
    }
    return in.result(std::move(file));
}

std::optional<float> engine_states::find(std::span<const FloatParameter> settings, std::string_view name) {
    // Searched from the end, so that the last value wins: of a=1, b=2, a=3 the search for a gives
    // 3.
    const auto backwards = settings | std::views::reverse;
    const auto found = std::ranges::find(backwards, name, &FloatParameter::name);
    return found == backwards.end() ? std::nullopt : std::optional(found->value);
}

}  // namespace qv_audio_formats
