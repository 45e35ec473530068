/*
 * Turns groups of settings into takedown scenarios, finds them by name and plays their shots.
 * director::build sorts the groups by their paths into scenarios and shots, and
 * takedown::scenarios joins the results for the sets of a library. SequenceTable maps a name to an
 * index into that joined list, so the index only fits a list made from the same library.
 * TakedownPlayer then runs one scenario, with a new rig for each shot it starts.
 */
#include "qv-camera/takedown.hpp"

#include <algorithm>

#include "qv-base/hashes.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_camera {

StyleChoice StyleChoice::parse(std::string_view text) {
    // Trimming comes before the quotes are removed, so spaces inside the quotes remain part of the
    // name.
    text = qv_base::trim(text);
    while (text.starts_with('\'')) text.remove_prefix(1);
    while (text.ends_with('\'')) text.remove_suffix(1);
    if (text.empty() || text == "None") return {};
    if (text == "Select By Name") return {.kind = Kind::SelectByName};
    constexpr std::pair<std::string_view, Code> presets[] = {
        {"Powerplay Detonation", PowerplayDetonation},
        {"Powerplay Closest Trackside", PowerplayClosestTrackside},
        {"Powerplay Scrolling", PowerplayScrolling},
        {"Velocity Prediction", VelocityPrediction},
    };
    for (const auto& [name, code] : presets) {
        if (text == name) return {.kind = Kind::Preset, .preset = code};
    }
    return {.kind = Kind::Named, .name = std::string(text)};
}

const StyleSelect& Shot::select(float drawn) const {
    // With a chance of 0.3, a draw of 0.2 takes the secondary camera and a draw of 0.3 the
    // primary. A secondary camera without a style is never taken.
    return drawn < secondary_chance && secondary.style.kind != StyleChoice::Kind::None ? secondary : primary;
}

namespace director {

namespace {

// "Shot12"
std::optional<std::uint32_t> shot_number(std::string_view component) {
    constexpr std::string_view begin = "Shot";
    if (!component.starts_with(begin)) return std::nullopt;
    component.remove_prefix(begin.size());
    // The sign is refused before parsing, so "Shot+1" is not a shot.
    if (component.starts_with('+')) return std::nullopt;
    return qv_base::parse_u32(component);
}

StyleSelect choice(const Group& group, const std::string& which) {
    const std::string* camera = group.text(which + " Camera String");
    const std::string* style = group.text(which + " Camera Style");
    // A missing style is read like an empty one and becomes no style.
    return {camera ? *camera : "", StyleChoice::parse(style ? *style : "")};
}

// The groups below a shot each fill one part of it.
void fill(Shot& shot, std::string_view part, const Group& group) {
    // The empty part is the shot's own group. A part with a name not listed below changes nothing.
    if (part.empty()) {
        shot.enabled = group.flag("Enabled");
        shot.primary = choice(group, "Primary");
        shot.secondary = choice(group, "Secondary");
        shot.secondary_chance = group.number("Chance Of Using Secondary Camera");
    } else if (part == "Cut_Criteria") {
        shot.cut = {.time_to_cut = group.number("Time To Cut"),
                    .min_distance = group.number("Min Distance"),
                    .cut_after_time = group.flag("Cut After Specified Time"),
                    .cut_when_stationary = group.flag("Cut When Car Is Stationary"),
                    .cut_on_distance = group.flag("Cut Based On Distance To Car")};
    } else if (part == "Slow_Motion_Criteria") {
        shot.slow_motion = {.start = group.number("Time To Slow Motion Start"),
                            .end = group.number("Time To Slow Motion End"),
                            .from_start = group.flag("Slow Motion From Start"),
                            .from_impact = group.flag("Slow Motion From Major Event (Impact)"),
                            .after_time = group.flag("Slow Motion After Time")};
    } else if (part == "Rewind_Time_Criteria") {
        shot.rewind = {.time_offset = group.number("Time Offset From Major Event (Impact)"),
                       .use_time = group.flag("Use Rewind Time"),
                       .from_current_time = group.flag("Rewind Time From Current Time"),
                       .use_latest_marker = group.flag("Use Most Recent Rewind Time Marker")};
    }
}

// The element of this key, made when there is none yet.
template <class Element, class Key, class Value>
Element& element(std::vector<Element>& list, Key Element::*key, const Value& value) {
    // Elements keep the order in which their keys first appear. The reference holds only until the
    // next element is added to the same list, so callers fetch it anew for each group.
    const auto found = std::ranges::find(list, value, key);
    if (found != list.end()) return *found;
    list.emplace_back().*key = value;
    return list.back();
}

}  // namespace

// ".../Crash/Shot2/Cut_Criteria" is a part of the second shot of the scenario ".../Crash".
Director build(const std::vector<Group>& groups) {
    Director director;
    for (const Group& group : groups) {
        const auto components = qv_base::split(group.name, '/');
        const auto place = std::ranges::find_if(components, [](auto part) { return shot_number(part).has_value(); });
        if (place == components.end()) {
            director.groups.push_back(group);
            continue;
        }
        const std::string_view before = group.name;
        // The components point into the group's name, so their addresses give offsets. In
        // "A/Crash/Shot2" the shot begins at 8, and leaving out the slash gives a length of 7,
        // which is "A/Crash". A shot at the very front has an empty path.
        const auto length = place == components.begin() ? 0 : place->data() - before.data() - 1;
        Scenario& scenario = element(director.scenarios, &Scenario::path, before.substr(0, length));
        // A scenario has no shots only when it has just been made, so its first group names it.
        if (scenario.shots.empty()) scenario.name = place == components.begin() ? *place : *std::prev(place);
        Shot& shot = element(scenario.shots, &Shot::number, *shot_number(*place));
        const auto part = std::next(place);
        if (part == components.end()) {
            fill(shot, "", group);
        } else if (!part->empty()) {
            fill(shot, *part, group);
        }
    }
    return director;
}

}  // namespace director

SequenceTable::SequenceTable(const Library& library) {
    for (const Scenario& scenario : takedown::scenarios(library))
        entries_.push_back({takedown::key(scenario.name), entries_.size()});
    // The binary search in find needs this order. The sort must be stable, so that entries with
    // the same key stay in the order of the list and the last of them can win.
    std::ranges::stable_sort(entries_, {}, &Entry::key);
}

std::optional<std::size_t> SequenceTable::find(std::string_view name, std::uint32_t variant) const {
    // The name with the variant's number comes first, and the plain name is tried only when that
    // one is not there.
    for (const std::string& candidate : takedown::lookup_names(name, variant)) {
        const auto same = std::ranges::equal_range(entries_, takedown::key(candidate), {}, &Entry::key);
        if (!same.empty()) return same.back().index;  // the last text that has it counts
    }
    return std::nullopt;
}

TakedownPlayer::TakedownPlayer(const Library& library, Scenario scenario) : library_(library) {
    // Disabled shots are left out here, so shot_ and the index in each frame count enabled shots
    // only and can differ from the shots' numbers.
    std::ranges::copy_if(scenario.shots, std::back_inserter(shots_), &Shot::enabled);
    start();
}

void TakedownPlayer::start() {
    time_ = 0;
    rig_.reset();
    if (shot_ >= shots_.size()) return;
    const StyleSelect& choice = shots_[shot_].select(0);  // the secondary camera whenever it has a chance
    // With another style, or after the last shot, there is no rig. update then gives nothing and
    // does not advance, so playback stays there.
    if (choice.style.kind == StyleChoice::Kind::SelectByName) rig_ = library_.build(choice.camera);
}

std::optional<TakedownFrame> TakedownPlayer::update(float dt, const Subjects& subjects) {
    if (!rig_) return std::nullopt;
    time_ += dt;
    const Shot& shot = shots_[shot_];
    // The frame is made before the cut is checked, so the update that reaches the time still shows
    // the old shot. With a cut at 2 s and steps of 0.5 s, the fourth update is its last, and the
    // next shot begins at 0 on the fifth.
    const TakedownFrame frame = {shot_, rig_->update(dt, subjects), shot.rewind, shot.slow_motion};
    if (shot.cut.cut_after_time && shot.cut.time_to_cut <= time_) {
        ++shot_;
        start();
    }
    return frame;
}

namespace takedown {

std::vector<Scenario> scenarios(const Library& library) {
    std::vector<Scenario> all;
    // The order of the sets, and of the scenarios within them, sets the indices that SequenceTable
    // hands out.
    for (const auto& set : library.takedown_sets())
        std::ranges::move(director::build(set).scenarios, std::back_inserter(all));
    return all;
}

std::vector<std::string> lookup_names(std::string_view name, std::uint32_t variant) {
    // Variants 0 and 1 both mean the plain name. Variant 3 of "Crash" gives "Crash3", then
    // "Crash".
    if (variant < 2) return {std::string(name)};
    return {std::string(name) + std::to_string(variant), std::string(name)};
}

std::uint32_t key(std::string_view name) {
    // Lower case first, so that "Crash" and "CRASH" share a key.
    return qv_base::crc32_register(qv_base::ascii_lower(name));
}

}  // namespace takedown
}  // namespace qv_camera
