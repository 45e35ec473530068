/*
 * Maps actions to physical controls, follows the levels of those controls and learns new bindings.
 * Events enter through PadTracker::push; action and pressed read the stored levels through a
 * Profile, and drive and Nav build on those two. The order of a turn matters: push the events,
 * query, then call end_of_look, which lets the releases of short taps through. Profiles come from
 * settings entries, from built-in tables or from a Learner fed with raw events.
 */
#include "qv-settings/pads.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-settings/ini.hpp"

namespace qv_settings {
namespace {

constexpr float pressed_level = 0.5f;
constexpr float bind_distance = 0.6f;  // how far an axis must leave its rest to be bound

struct ActionNames {
    std::string_view file_name, screen_label;
};
// Rows stand in the order of Action, whose value is the index. The first column is what settings
// files hold, so changing a name there orphans saved bindings.
constexpr std::array<ActionNames, action_count> action_names{{
    {"throttle", "Throttle"},
    {"brake", "Brake / reverse"},
    {"steer_left", "Steer left"},
    {"steer_right", "Steer right"},
    {"handbrake", "Handbrake"},
    {"rewind", "Rewind"},
    {"respawn", "Respawn"},
    {"next_camera", "Next camera"},
    {"look_back", "Look back"},
    {"pause", "Pause"},
    {"menu_up", "Menu up"},
    {"menu_down", "Menu down"},
    {"menu_left", "Menu left"},
    {"menu_right", "Menu right"},
    {"menu_accept", "Menu accept"},
    {"menu_back", "Menu back"},
}};

constexpr auto actions_in_order = [] {
    std::array<Action, action_count> actions{};
    for (std::size_t i = 0; i < action_count; ++i) actions[i] = static_cast<Action>(i);
    return actions;
}();

// One unreadable part rejects the whole list, while empty parts are passed over. `btn:1,,btn:2`
// gives two sources, and blank text gives an empty list, which is not the same as no list.
std::optional<std::vector<Source>> parse_sources(std::string_view text) {
    std::vector<Source> sources;
    for (const auto part : qv_base::split(text, ',')) {
        const auto trimmed = qv_base::trim(part);
        if (trimmed.empty()) continue;
        auto source = Source::parse(trimmed);
        if (!source) return {};
        sources.push_back(std::move(*source));
    }
    return sources;
}

using Bindings = std::span<const std::pair<Action, std::string_view>>;

Profile made_of(std::string name, Bindings bindings) {
    Profile profile;
    profile.name = std::move(name);
    // value() throws when a source cannot be parsed, so a slip in a built-in table shows the first
    // time that profile is asked for.
    for (const auto& [action, sources] : bindings) profile.set(action, parse_sources(sources).value());
    return profile;
}

}  // namespace

namespace pads {

std::string_view file_name(Action action) {
    return action_names[std::to_underlying(action)].file_name;
}
std::string_view screen_label(Action action) {
    return action_names[std::to_underlying(action)].screen_label;
}
std::span<const Action> all_actions() {
    return actions_in_order;
}

std::optional<Action> action_from_name(std::string_view name) {
    const auto found = std::ranges::find(action_names, name, &ActionNames::file_name);
    if (found == action_names.end()) return {};
    return static_cast<Action>(found - action_names.begin());
}

}  // namespace pads

// Reads the three forms that to_text writes. `axis:2:-:1` means axis 2, resting at 1 and pressed
// towards lower values; without the last part the rest is 0.
std::optional<Source> Source::parse(std::string_view text) {
    const auto parts = qv_base::split(qv_base::trim(text), ':');
    if (parts.size() < 2) return {};
    if (parts[0] == "key") return Source{RawKey::keyboard(std::string(parts[1]))};

    const auto number = qv_base::parse_u32(parts[1]);
    if (!number) return {};
    if (parts[0] == "btn") return Source{RawKey::button(*number)};
    if (parts[0] != "axis" || parts.size() < 3 || (parts[2] != "+" && parts[2] != "-")) return {};

    const auto rest = parts.size() > 3 ? qv_base::parse_f32(parts[3]) : 0.0f;
    if (!rest || !std::isfinite(*rest)) return {};
    return Source{RawKey::axis(*number), *rest, parts[2] == "+"};
}

std::string Source::to_text() const {
    switch (control.kind) {
        case RawKey::Kind::Button:
            return fmt::format("btn:{}", control.number);
        case RawKey::Kind::Keyboard:
            return "key:" + control.name;
        case RawKey::Kind::Axis:
            break;
    }
    auto text = fmt::format("axis:{}:{}", control.number, positive ? '+' : '-');
    if (rest != 0) text += ":" + qv_base::shortest(rest);
    return text;
}

std::span<const Source> Profile::get(Action action) const {
    const auto found = bindings_.find(action);
    if (found == bindings_.end()) return {};
    return found->second;
}

void Profile::set(Action action, std::vector<Source> sources) {
    if (sources.empty()) {
        // An empty list unbinds the action, so to_text has no line with an empty value to write.
        bindings_.erase(action);
    } else {
        bindings_[action] = std::move(sources);
    }
}

// Each entry stands alone: a bad one adds a warning and leaves an earlier binding of its action in
// place, a repeated good one replaces it. Actions that are not named are not filled in from the
// standard profile.
Profile::Read Profile::from_pairs(std::span<const std::pair<std::string, std::string>> entries) {
    Read read;
    for (const auto& [key, value] : entries) {
        if (key == "name") read.profile.name = value;
        if (!key.starts_with("bind.")) continue;
        const auto action = pads::action_from_name(std::string_view(key).substr(5));
        if (!action) {
            read.warnings.push_back(key + ": unknown action");
        } else if (auto sources = parse_sources(value)) {
            read.profile.set(*action, std::move(*sources));
        } else {
            read.warnings.push_back(
                fmt::format("{} = {}: not a list of btn:N, axis:N:+|-[:rest] or key:NAME", key, value));
        }
    }
    return read;
}

std::string Profile::to_text() const {
    auto text = fmt::format("name = {}\n", ini::quote(name));
    for (const auto& [action, sources] : bindings_) {
        std::string list;
        for (const auto& source : sources) list += (list.empty() ? "" : ", ") + source.to_text();
        text += fmt::format("bind.{} = {}\n", pads::file_name(action), list);
    }
    return text;
}

const Profile& Profile::default_standard() {
    static constexpr std::pair<Action, std::string_view> bindings[] = {
        {Action::Throttle, "axis:5:+, btn:0"},  // right trigger, south button
        {Action::Brake, "axis:4:+, btn:1"},     // left trigger, east button
        {Action::SteerLeft, "axis:0:-, btn:12"},
        {Action::SteerRight, "axis:0:+, btn:13"},
        {Action::Handbrake, "btn:2"},
        {Action::Rewind, "btn:3"},
        {Action::Respawn, "btn:6"},
        {Action::LookBack, "btn:9"},
        {Action::Pause, "btn:7"},
        {Action::MenuUp, "btn:10, axis:1:+"},
        {Action::MenuDown, "btn:11, axis:1:-"},
        {Action::MenuLeft, "btn:12, axis:0:-"},
        {Action::MenuRight, "btn:13, axis:0:+"},
        {Action::MenuAccept, "btn:0"},
        {Action::MenuBack, "btn:1"},
        {Action::NextCamera, "btn:5"},
    };
    // Made on the first call and kept until the program ends, so callers may hold the reference.
    // Actions may share a control: btn:0 is both Throttle and MenuAccept, and the action asked for
    // decides which one counts.
    static const Profile standard = made_of("Standard", bindings);
    return standard;
}

const Profile& Profile::default_keyboard() {
    static constexpr std::pair<Action, std::string_view> bindings[] = {
        {Action::Throttle, "key:KeyW, key:ArrowUp"},
        {Action::Brake, "key:KeyS, key:ArrowDown"},
        {Action::SteerLeft, "key:KeyA, key:ArrowLeft"},
        {Action::SteerRight, "key:KeyD, key:ArrowRight"},
        {Action::Handbrake, "key:Space"},
        {Action::Rewind, "key:KeyR"},
        {Action::Respawn, "key:KeyT"},
        {Action::Pause, "key:Escape"},
        {Action::MenuUp, "key:KeyW, key:ArrowUp"},
        {Action::MenuDown, "key:KeyS, key:ArrowDown"},
        {Action::MenuLeft, "key:KeyA, key:ArrowLeft"},
        {Action::MenuRight, "key:KeyD, key:ArrowRight"},
        {Action::MenuAccept, "key:Enter, key:Space, key:NumpadEnter"},
        {Action::MenuBack, "key:Escape"},
        {Action::NextCamera, "key:KeyC"},
    };
    static const Profile keyboard = made_of("Keyboard", bindings);
    return keyboard;
}

// Two pads of the same model share a key and so a profile. Ids 0x12 and 0xab give `0012:00ab`; the
// name stands in only when both ids are 0.
std::string PadInfo::key() const {
    if (vendor != 0 || product != 0) return fmt::format("{:04x}:{:04x}", vendor, product);
    return "name:" + qv_base::ascii_lower(name);
}

// A button pressed and released between two looks would go unseen, so the release of a newly
// pressed one waits in taps_. Pushing 1 sets the level to 1, pushing 0 is put aside, a query still
// reads 1, and end_of_look then sets 0. Axes skip this and store their value at once.
void PadTracker::push(const RawEvent& event) {
    const std::pair control{event.pad, event.key};
    // A newer event outdates a waiting release. Without this, press, release, press would end as
    // released after the look.
    std::erase_if(taps_, [&](const RawEvent& tap) { return tap.pad == event.pad && tap.key == event.key; });
    if (event.key.kind != RawKey::Kind::Axis) {
        if (event.value == 0 && new_.contains(control)) return taps_.push_back(event);
        if (event.value > 0) new_.insert(control);
    }
    levels_[control] = event.value;
}

void PadTracker::end_of_look() {
    // Clearing comes first, or push would put the same releases aside again. exchange empties
    // taps_ before the loop because push itself changes that list.
    new_.clear();
    for (const RawEvent& tap : std::exchange(taps_, {})) push(tap);
}

// All three stores are emptied, so that a pad later given this number inherits no held button or
// waiting release.
void PadTracker::disconnect(std::uint32_t pad) {
    std::erase_if(taps_, [pad](const RawEvent& tap) { return tap.pad == pad; });
    std::erase_if(new_, [pad](const auto& control) { return control.first == pad; });
    std::erase_if(levels_, [pad](const auto& entry) { return entry.first.first == pad; });
}

float PadTracker::action(std::uint32_t pad, const Profile& profile, Action action) const {
    float highest = 0;
    // The strongest source wins and nothing is added up: 0.3 and 0.8 give 0.8.
    for (const auto& source : profile.get(action)) highest = std::max(highest, level(pad, source));
    return highest;
}

float PadTracker::level(std::uint32_t pad, const Source& source) const {
    const auto found = levels_.find({pad, source.control});
    if (found == levels_.end()) return 0;
    float value = found->second;
    // With a rest of -1 and the positive direction, a value of -0.5 gives 0.5. Movement to the
    // other side is negative and clamps to 0.
    if (source.control.kind == RawKey::Kind::Axis) value = source.positive ? value - source.rest : source.rest - value;
    return std::clamp(value, 0.0f, 1.0f);
}

bool PadTracker::pressed(std::uint32_t pad, const Profile& profile, Action wanted) const {
    return action(pad, profile, wanted) > pressed_level;
}

PadDrive PadTracker::drive(std::uint32_t pad, const Profile& profile) const {
    // Opposite directions cancel out: full left with full right gives 0, and the range is -1 to 1.
    return {.steer = action(pad, profile, Action::SteerRight) - action(pad, profile, Action::SteerLeft),
            .throttle = action(pad, profile, Action::Throttle),
            .brake = action(pad, profile, Action::Brake),
            .handbrake = pressed(pad, profile, Action::Handbrake),
            .rewind = pressed(pad, profile, Action::Rewind),
            .respawn = pressed(pad, profile, Action::Respawn),
            .look_back = pressed(pad, profile, Action::LookBack),
            .pause = pressed(pad, profile, Action::Pause),
            .next_camera = pressed(pad, profile, Action::NextCamera)};
}

std::vector<RawEvent> PadTracker::levels() const {
    std::vector<RawEvent> events;
    for (const auto& [control, level] : levels_) events.push_back({control.second, control.first, level});
    return events;
}

// Reports a key when it goes down, not while it stays down, by comparing with the last poll of the
// same pad. Poll before end_of_look, or a short tap is missed.
std::vector<Key> Nav::poll(const PadTracker& tracker, std::uint32_t pad, const Profile& profile) {
    std::vector<Key> newly_pressed;
    auto& held = held_[pad];
    for (std::size_t i = 0; i < menu_key_count; ++i) {
        // One index serves both enums, so the menu actions must follow each other from MenuUp in
        // the order of Key.
        const auto action = static_cast<Action>(std::to_underlying(Action::MenuUp) + i);
        const bool is_pressed = tracker.pressed(pad, profile, action);
        if (is_pressed && !held[i]) newly_pressed.push_back(static_cast<Key>(i));
        held[i] = is_pressed;
    }
    return newly_pressed;
}

Learner::Learner(std::uint32_t pad, std::string profile_name, std::vector<Action> order,
                 const std::vector<RawEvent>& levels)
    : pad_(pad), order_(std::move(order)) {
    profile_.name = std::move(profile_name);
    for (const RawEvent& event : levels) {
        // The level at the start counts as the rest, so a pedal that idles at 1 is measured from
        // 1.
        if (event.pad == pad_ && event.key.kind == RawKey::Kind::Axis) rests_[event.key.number] = event.value;
    }
}

std::optional<Action> Learner::awaited() const {
    if (step_ >= order_.size()) return {};
    return order_[step_];
}

void Learner::skip() {
    // Stops at the end of the list, where awaited gives nothing and feed ignores events.
    step_ = std::min(step_ + 1, order_.size());
}

// Binds once per press from rest: held_ collects the pressed controls, and a step is taken only
// when it was empty before. A trigger that reports both an axis and a button therefore binds by
// whichever event counts as pressed first, and both must be let go before the next action can be
// learned.
void Learner::feed(const RawEvent& event) {
    const auto action = awaited();
    if (!action || event.pad != pad_) return;

    const auto source = pressed_source(event);
    if (!source) {
        held_.erase(event.key);
        return;
    }
    const bool was_at_rest = held_.empty();
    held_.insert(event.key);
    if (!was_at_rest) return;

    profile_.set(*action, {*source});
    ++step_;
}

std::optional<Source> Learner::pressed_source(const RawEvent& event) {
    if (event.key.kind != RawKey::Kind::Axis) {
        if (event.value < pressed_level) return {};
        return Source{event.key};
    }
    // Pedals rest at either end of their axis. One whose level is not known yet reports it just before it first moves.
    const float rest = rests_.try_emplace(event.key.number, event.value).first->second;
    // A rest of 1 and a value of 0.2 give -0.8, which is beyond bind_distance, so the source is
    // negative with rest 1. An axis first seen in this event is its own rest, so the distance is 0
    // and nothing binds yet.
    const float distance = event.value - rest;
    if (std::abs(distance) < bind_distance) return {};
    return Source{event.key, rest, distance > 0};
}

}  // namespace qv_settings
