#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-career/outcome.hpp"

// What the game's data says of the career: the season's episodes and rewards, the modes with their tracks, the cars.
namespace qv_career::data {

// What an episode must have seen before one of its events opens.
struct UnlockCriterion {
    std::optional<career::Outcome::Stat> stat;  // none: credits, as many as the season asks for by then
    std::int32_t amount = 0;

    bool operator==(const UnlockCriterion&) const = default;
};

struct Event {
    enum Kind : std::uint8_t { Normal, Extra, Championship };

    std::string game_mode;  // "QuickRace"
    std::string track;
    std::string sub_track;  // "A"
    std::string light_rig;
    Kind kind = Normal;
    std::int32_t variation = 0;
    std::optional<std::string> fixed_car;
    std::vector<UnlockCriterion> unlock;
};

struct Episode {
    std::int32_t number = 0;
    std::vector<Event> events;
};

struct BasicCar {
    std::string name;
    std::int32_t credits = 0;
};
struct EliteCar {
    std::string name;
    std::int32_t credits = 0;
    std::int32_t championship_points = 0;
    std::int32_t finished_episodes = 0;
};

struct Season {
    std::vector<Episode> episodes;
    std::vector<std::string> initial_cars;
    std::vector<BasicCar> basic_cars;
    std::vector<EliteCar> elite_cars;
    std::vector<std::string> dlc_cars;
    std::vector<std::int32_t> thresholds;            // credits, by an episode's place in the order of opening
    std::vector<std::int32_t> championship_rewards;  // points, by finishing place
    std::vector<std::int32_t> event_rewards;         // credits, by finishing place

    static Season parse(std::string_view text);  // "ui/logic/season.xml"

    const Event* event(std::size_t episode, std::size_t index) const;  // null when there is none

    struct RigRequest {
        char32_t sub_track;  // its letter
        std::string light_rig;
    };
    std::optional<RigRequest> rig_request(std::size_t episode, std::size_t index) const;
};

struct GameMode {
    std::string name;
    std::optional<std::string> split_screen_name;
    std::optional<std::string> multiplayer_name;
    std::vector<std::pair<std::string, std::string>> tracks;  // track and subtrack
};

struct Catalog {
    std::vector<GameMode> game_modes;
    // Names of the modes that can be played so.
    std::vector<std::string> single_player, multi_player, split_screen;

    static Catalog parse(std::string_view text);        // "ui/logic/trackfiltration.xml"
    const GameMode* mode(std::string_view name) const;  // in any case; null when there is none
};

// How hard the season is.
struct DcbInfo {
    std::vector<float> per_episode;
    std::vector<float> min_skill;

    static DcbInfo parse(std::string_view text);  // "ui/logic/seasondcbinfo.params"
};

// "vehicles/vehicledatabase.xml" has a line for each car. Its views point into the text.
std::vector<std::string> car_ids(std::string_view text);                               // in order of selection
std::optional<std::string_view> car_line(std::string_view text, std::string_view id);  // in any case
std::optional<std::string_view> car_attribute(std::string_view line, std::string_view name);

}  // namespace qv_career::data
