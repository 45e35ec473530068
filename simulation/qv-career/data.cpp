/*
 * Turns the career's XML and params text into plain structs and answers lookups on them. The XML
 * readers walk a flat run of tags and keep just enough context to place each one: Season::parse
 * holds a stack of open elements, Catalog::parse the last play mode and the newest game mode.
 * Details go to the newest episode, event or mode, so the order of tags in the text decides who
 * gets them. Tags that match no rule are passed over without an error. car_line and car_attribute
 * return views into the text they are given, which has to outlive them.
 */
#include "qv-career/data.hpp"

#include <algorithm>

#include "qv-assets/params_table.hpp"
#include "qv-base/text.hpp"
#include "qv-career/tags.hpp"

namespace qv_career::data {

using career::Outcome;

// Gives nothing for a type that is neither Credits nor in the table, and the caller then drops the
// criterion. Two spellings can lead to one stat, as Crashes has one name but Powerplays and
// PowerplaysTriggered count the same.
static std::optional<UnlockCriterion> read_criterion(const Tag& tag) {
    static constexpr std::pair<std::string_view, Outcome::Stat> stats[] = {
        {"PowerplaysTriggered", Outcome::PowerplaysTriggered},
        {"Powerplays", Outcome::PowerplaysTriggered},
        {"Crashes", Outcome::Crashes},
        {"RouteChangersTriggered", Outcome::RouteChangersTriggered},
        {"RouteChangers", Outcome::RouteChangersTriggered},
        {"DistanceDriven", Outcome::DistanceDriven},
        {"NearMisses", Outcome::NearMisses},
        {"AirTime", Outcome::AirTime},
        {"RivalsWrecked", Outcome::RivalsWrecked},
    };
    const std::string type = tag.text("Type");
    const std::int32_t amount = tag.integer("Data");
    // Credits are no stat of an outcome, so the empty stat marks them.
    if (type == "Credits") return UnlockCriterion{std::nullopt, amount};
    for (const auto& [name, stat] : stats)
        if (name == type) return UnlockCriterion{stat, amount};
    return std::nullopt;
}

// Leaves fixed_car and unlock empty; read_event_detail fills them from the tags inside the event.
// A Type other than Championship or Extra makes a Normal event.
static Event read_event(const Tag& tag) {
    const std::string type = tag.text("Type");
    return {.game_mode = tag.text("GameMode"),
            .track = tag.text("Track"),
            .sub_track = tag.text("SubTrack"),
            .light_rig = tag.text("LightRigName"),
            .kind = type == "Championship" ? Event::Championship
                    : type == "Extra"      ? Event::Extra
                                           : Event::Normal,
            .variation = tag.integer("Variation")};
}

// `list` is the element directly around the Car tag and alone decides where the car goes. A Car in
// an element not named here is ignored.
static void read_car(Season& season, std::string_view list, const Tag& tag) {
    const std::string name = tag.text("Name");
    const std::int32_t credits = tag.integer("Credits");
    if (list == "InitialCars") season.initial_cars.push_back(name);
    if (list == "UnlockableBasicCars") season.basic_cars.push_back({name, credits});
    if (list == "UnlockableEliteCars")
        season.elite_cars.push_back(
            {name, credits, tag.integer("ChampionshipPoints"), tag.integer("NumEpisodesThatMustBeFinished")});
    if (list == "UnlockableDLCCars") season.dlc_cars.push_back(name);
}

static void read_event_detail(Event& event, const Tag& tag) {
    // The lower-case attribute wins when both spellings are there. A second FixedCar in the same
    // event replaces the first, whereas unlock criteria add up.
    if (tag.name == "FixedCar") event.fixed_car = tag.get("name") ? tag.text("name") : tag.text("Name");
    if (tag.name != "UnlockCriteria") return;
    if (const auto criterion = read_criterion(tag)) event.unlock.push_back(*criterion);
}

Season Season::parse(std::string_view text) {
    Season season;
    std::vector<std::string_view> open;  // elements around the tag
    for (const Tag& tag : tags(text)) {
        // Closing tags are matched by position, not by name; one that comes with nothing open is
        // passed over.
        if (tag.closing) {
            if (!open.empty()) open.pop_back();
            continue;
        }
        // Taken before the tag itself is pushed, or each opening tag would become its own parent
        // and the checks below would fail.
        const std::string_view parent = open.empty() ? "" : open.back();
        // A self-closing tag has no closing tag to pop it, so it must stay off the stack or it
        // would pass for the parent of what follows.
        if (!tag.self_closing) open.push_back(tag.name);

        if (tag.name == "Episode") season.episodes.push_back({tag.integer("Number"), {}});
        // Fetched again for each tag, after the push above, because a new episode can move the
        // vector's storage and is the one that the next events belong to. Null until the first
        // episode.
        std::vector<Event>* events = season.episodes.empty() ? nullptr : &season.episodes.back().events;
        if (tag.name == "Event" && parent == "Episode" && events) events->push_back(read_event(tag));
        // With Episode and Event open, a FixedCar has the parent Event and goes to the event
        // pushed last.
        if (parent == "Event" && events && !events->empty()) read_event_detail(events->back(), tag);
        if (tag.name == "Car") read_car(season, parent, tag);
        // Thresholds and rewards keep the order of the text, and that order is their index later
        // on.
        if (tag.name == "Threshold" && parent == "ChampionshipUnlockThresholds")
            season.thresholds.push_back(tag.integer("Credits"));
        if (tag.name == "Reward" && parent == "ChampionshipPointRewards")
            season.championship_rewards.push_back(tag.integer("Points"));
        // The credits for an event also stand in an attribute called Points.
        if (tag.name == "Reward" && parent == "EventCreditRewards")
            season.event_rewards.push_back(tag.integer("Points"));
    }
    return season;
}

const Event* Season::event(std::size_t episode, std::size_t index) const {
    // The episode is checked first, so the second test never indexes past the episodes. The
    // pointer holds only while the season's vectors stay unchanged.
    if (episode >= episodes.size() || index >= episodes[episode].events.size()) return nullptr;
    return &episodes[episode].events[index];
}

std::optional<Season::RigRequest> Season::rig_request(std::size_t episode, std::size_t index) const {
    const Event* wanted = event(episode, index);
    if (!wanted) return std::nullopt;
    // take_character shortens the view it is given, so it works on this local one and the event
    // keeps its text.
    std::string_view sub_track = wanted->sub_track;
    return RigRequest{sub_track.empty() ? U'A' : qv_base::take_character(sub_track), wanted->light_rig};
}

Catalog Catalog::parse(std::string_view text) {
    Catalog catalog;
    // Stays in force from one PlayMode tag to the next and sorts the PlayableGameMode tags between
    // them.
    std::string play_mode;
    // Keeps a missing attribute (nullopt) apart from one that is there but empty.
    const auto optional_text = [](const Tag& tag, std::string_view attribute) {
        return tag.get(attribute).transform([](std::string_view value) { return std::string(value); });
    };
    for (const Tag& tag : tags(text)) {
        if (tag.closing) continue;
        const std::string name = tag.text("Name");
        if (tag.name == "PlayMode") play_mode = name;
        if (tag.name == "PlayableGameMode") {
            if (play_mode == "SinglePlayer") catalog.single_player.push_back(name);
            if (play_mode == "MultiPlayer") catalog.multi_player.push_back(name);
            if (play_mode == "SplitScreen") catalog.split_screen.push_back(name);
        }
        if (tag.name == "GameMode")
            catalog.game_modes.push_back(
                {name, optional_text(tag, "SplitScreenName"), optional_text(tag, "MultiplayerName"), {}});
        // A track belongs to the game mode read last; tracks before the first mode are left out.
        if (tag.name == "Track" && !catalog.game_modes.empty())
            catalog.game_modes.back().tracks.emplace_back(name, tag.text("SubTrack"));
    }
    return catalog;
}

const GameMode* Catalog::mode(std::string_view name) const {
    for (const GameMode& mode : game_modes)
        if (qv_base::equal_ignoring_case(mode.name, name)) return &mode;
    return nullptr;
}

DcbInfo DcbInfo::parse(std::string_view text) {
    namespace params = qv_assets::params;
    DcbInfo info;
    for (const params::Entry& entry : params::parse(text, params::Reading::AsMeant).entries) {
        const std::string_view group = entry.dir;
        const auto value = params::number(entry.value);
        // Booleans are left out explicitly, whatever number() makes of them.
        if (!value || std::holds_alternative<bool>(entry.value)) continue;
        if (group.contains("DCB Values per Episode")) info.per_episode.push_back(*value);
        if (group.contains("Min Vehicle Skill")) info.min_skill.push_back(*value);
    }
    return info;
}

std::vector<std::string> car_ids(std::string_view text) {
    std::vector<std::pair<std::int32_t, std::string>> cars;
    // A negative CarSelectOrder counts as 0.
    for (const Tag& tag : tags(text))
        if (tag.name == "Car" && !tag.closing && tag.get("ID"))
            cars.emplace_back(std::max(0, tag.integer("CarSelectOrder")), tag.text("ID"));
    // Stable, so cars with equal orders keep the order of the text: A with 2, B with -1 and C with
    // 0 come out as B, C, A.
    std::ranges::stable_sort(cars, {}, &std::pair<std::int32_t, std::string>::first);

    std::vector<std::string> ids;
    for (auto& [order, id] : cars) ids.push_back(std::move(id));
    return ids;
}

std::optional<std::string_view> car_line(std::string_view text, std::string_view id) {
    // The line is lowered too, so ID="..." is found as well. The closing quote keeps car1 from
    // matching car10.
    const std::string wanted = "id=\"" + qv_base::ascii_lower(id) + "\"";
    for (const std::string_view line : qv_base::split(text, '\n'))
        if (qv_base::ascii_lower(line).contains(wanted)) return line;
    return std::nullopt;
}

// Unlike car_line, this minds the case of the name. In `<Car ID="abc">` the name ID is found at 5,
// 9 characters are dropped, and the next quote at 3 ends the value abc. Without a closing quote
// there is no value.
std::optional<std::string_view> car_attribute(std::string_view line, std::string_view name) {
    const std::string begin = std::string(name) + "=\"";
    const std::size_t place = line.find(begin);
    if (place == std::string_view::npos) return std::nullopt;
    line.remove_prefix(place + begin.size());
    const std::size_t end = line.find('"');
    return end == std::string_view::npos ? std::nullopt : std::optional(line.substr(0, end));
}

}  // namespace qv_career::data
