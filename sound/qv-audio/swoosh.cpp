/*
 * Reads wind boxes from a level's text and tells which of them the car has just reached. Parsing
 * searches the text for elements and keeps those with all their values. The tracker measures the
 * distance to each box in every tick and remembers whether the car was inside, so that a box
 * sounds once for each approach. Only boxes that are marked to play and have an overhead event
 * give a cue.
 */
#include "qv-audio/swoosh.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-base/xml_comments.hpp"

namespace qv_audio {

namespace {

std::optional<float> number(std::string_view element, std::string_view name) {
    const auto text = swoosh::attr(element, name);
    return text ? qv_base::parse_f32(qv_base::trim(*text)) : std::nullopt;
}

// Three edges and the centre.
std::optional<std::array<V3, 4>> transform(std::string_view element) {
    const auto text = swoosh::attr(element, "transform");
    if (!text) return std::nullopt;
    const auto pieces = qv_base::split(*text, ',');
    if (pieces.size() != 12) return std::nullopt;
    std::array<float, 12> values;
    for (std::size_t i = 0; i < values.size(); ++i) {
        const auto value = qv_base::parse_f32(qv_base::trim(pieces[i]));
        if (!value) return std::nullopt;
        values[i] = *value;
    }
    std::array<V3, 4> vectors;
    for (std::size_t i = 0; i < vectors.size(); ++i) vectors[i] = {values[3 * i], values[3 * i + 1], values[3 * i + 2]};
    return vectors;
}

}  // namespace

std::optional<std::string_view> swoosh::attr(std::string_view element, std::string_view name) {
    // The blank in front keeps `volume` from being found in a longer name that ends with it. The
    // result is a view into `element`, so that text must outlive it.
    const std::string start = " " + std::string(name) + "=\"";
    const std::size_t found = element.find(start);
    if (found == element.npos) return std::nullopt;
    element.remove_prefix(found + start.size());
    return element.substr(0, element.find('"'));
}

std::vector<SwooshBox> swoosh::parse_swooshes(std::string_view text) {
    constexpr std::string_view tag = "<AudioSwoosh";
    // The views below point into this copy, so it must live as long as the loop runs.
    const std::string without = qv_base::without_xml_comments(text);
    std::string_view rest = without;
    std::vector<SwooshBox> boxes;
    for (std::size_t start = rest.find(tag); start != rest.npos; start = rest.find(tag)) {
        // Done before an element can be skipped, so the search goes on behind a bad one. What is
        // left starts with the blank that `attr` needs.
        rest.remove_prefix(start + tag.size());
        const std::string_view element = rest.substr(0, rest.find('>'));
        const auto box = transform(element);
        const auto event = attr(element, "fmod_event_name");
        const auto inner = number(element, "inner_radius"), outer = number(element, "outer_radius");
        const auto volume = number(element, "volume");
        if (!box || !event || !inner || !outer || !volume) continue;
        boxes.push_back({.event = std::string(*event),
                         .radii = {*inner, *outer},
                         .volume = *volume,
                         .edges = {(*box)[0], (*box)[1], (*box)[2]},
                         .centre = (*box)[3],
                         .plays_event = attr(element, "trigger_fmod_event") == "true"});
    }
    return boxes;
}

bool swoosh::is_overhead(std::string_view event) {
    constexpr std::string_view events[] = {"Swooshes/Swooshes/OVERHEAD_GANTRY", "Swooshes/Swooshes/OVERHEAD_LIGHT",
                                           "Swooshes/Swooshes/OVERHEAD_MEDIUM", "Swooshes/Swooshes/OVERHEAD_HEAVY",
                                           "Swooshes/Swooshes/OVERHEAD_SIGN"};
    return std::ranges::find(events, event) != std::end(events);
}

float SwooshBox::distance(const V3& position) const {
    V3 offset = position - centre;
    for (const V3& edge : edges) {
        const float squared = length_squared(edge);
        // An edge without length has no direction and would lead to a division by 0.
        if (squared < 1e-12f) continue;
        // Takes away what lies within half an edge of the centre: 8 m along an edge of 10 m give
        // 0.8, held to 0.5, so 3 m remain, while 4 m leave nothing. This is exact for edges at
        // right angles.
        offset -= std::clamp(dot(offset, edge) / squared, -0.5f, 0.5f) * edge;
    }
    return length(offset);
}

SwooshTracker::SwooshTracker(std::vector<SwooshBox> boxes) {
    for (SwooshBox& box : boxes) boxes_.push_back({std::move(box)});
}

std::vector<EventCue> SwooshTracker::update(const V3& car, float speed) {
    constexpr float slowest = 24, range = 21.7f;  // m/s: nothing is heard below, all is heard from their sum on
    // A speed of 34.85 m/s gives 0.5.
    const float wind = std::clamp((speed - slowest) / range, 0.0f, 1.0f);
    std::vector<EventCue> cues;
    for (Watched& watched : boxes_) {
        const SwooshBox& box = watched.box;
        const float distance = box.distance(car);
        const bool was_inside = watched.inside;
        // With radii of 2 and 5 m, a box is entered at 2 m and left only beyond 5, so a car that
        // hovers at the border does not set it off again and again. Boxes that stay silent are
        // followed too.
        watched.inside = distance <= (was_inside ? box.radii.greatest : box.radii.least);
        if (was_inside || !watched.inside || !box.plays_event || !swoosh::is_overhead(box.event)) continue;
        cues.push_back({.event = feed::name_id(box.event),
                        .value = wind,
                        .volume = box.volume,
                        .position = box.centre,
                        .distances = box.radii});
    }
    return cues;
}

}  // namespace qv_audio
