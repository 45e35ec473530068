/*
 * Builds the data of the demo's career and puts it as five files into the resident archive. The
 * functions turn short tables of modes, cars and numbers into XmlElement trees, or into parameter
 * groups for the difficulty; add_season writes these out and gives the files their paths. The XML
 * files refer to the same things by plain names, so they share game_modes, sub_track and the
 * constants for the level and the cars.
 */
#include <string>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/daytime.hpp"
#include "qv-base/text.hpp"
#include "writers/params.hpp"
#include "writers/xml.hpp"

// The career: two episodes on the demo's track. The first one has every game mode.
namespace demo {

namespace {

// Events, track filter and leaderboard names all take it from here, so they keep naming the same
// track.
constexpr const char* sub_track = "A";

// Each episode ends with its championship event.
const std::vector<std::vector<std::string>> episodes = {
    {"TimeTrial", "Elimination", "Nemesis", "HelicopterSurvival", "HelicopterRevenge", "ChampRace"},
    {"QuickRace", "TimeTrial", "Elimination", "Nemesis", "HelicopterRevenge", "FinalChampRace"},
};

// What a championship asks for: credits earned so far, and a little of all that an episode counts.
constexpr const char* demands[] = {"Credits",        "Powerplays", "Crashes", "RouteChangers",
                                   "DistanceDriven", "NearMisses", "AirTime", "RivalsWrecked"};

// Only is_last makes an event a championship, with the evening's light; the mode's name, such as
// ChampRace, is passed through without a look at it.
XmlElement event(const std::string& game_mode, bool is_last) {
    XmlElement event("Event", {{"GameMode", game_mode},
                               {"Track", first_level},
                               {"SubTrack", sub_track},
                               {"LightRigName", is_last ? name_of(Daytime::evening) : "default"},
                               {"Variation", "1"}});
    // An ordinary event ends here, with neither a type nor criteria for unlocking.
    if (!is_last) return event;
    event.attributes.emplace_back("Type", "Championship");
    for (const char* demand : demands)
        event.children.push_back(XmlElement("UnlockCriteria", {{"Type", demand}, {"Data", "1"}}));
    return event;
}

XmlElement list(const std::string& name, const std::string& element, const std::string& attribute,
                const std::vector<int>& values) {
    XmlElement list(name);
    for (const int value : values) list.children.push_back(XmlElement(element, {{attribute, std::to_string(value)}}));
    return list;
}

XmlElement season() {
    XmlElement season("Season");
    for (std::size_t i = 0; i < episodes.size(); ++i) {
        XmlElement episode("Episode", {{"Number", std::to_string(i + 1)}});
        // Finds the last event by its address, as a mode's name does not tell its place. The loop
        // has to go by reference: a copy would have an address of its own, and no event would
        // become the championship.
        for (const std::string& mode : episodes[i])
            episode.children.push_back(event(mode, &mode == &episodes[i].back()));
        season.children.push_back(episode);
    }
    season.children.push_back(list("ChampionshipUnlockThresholds", "Threshold", "Credits", {0, 500}));
    season.children.push_back(list("ChampionshipPointRewards", "Reward", "Points", {10, 8, 6, 5, 4, 3, 2, 1}));
    season.children.push_back(list("EventCreditRewards", "Reward", "Points", {500, 300, 200, 100}));
    season.children.push_back(XmlElement("InitialCars", {}, {XmlElement("Car", {{"Name", first_car}})}));
    season.children.push_back(
        XmlElement("UnlockableBasicCars", {}, {XmlElement("Car", {{"Name", second_car}, {"Credits", "1200"}})}));
    return season;
}

// The two championship modes are left out, so catalogue does not list them; leaderboards adds them
// to its own copy of the result.
std::vector<std::string> game_modes() {
    return {"QuickRace", "Elimination", "TimeTrial", "Nemesis", "HelicopterSurvival", "HelicopterRevenge"};
}

// Which modes can be played on which tracks.
XmlElement catalogue() {
    XmlElement play_mode("PlayMode", {{"Name", "SinglePlayer"}}), modes("GameModes");
    for (const std::string& mode : game_modes()) {
        play_mode.children.push_back(XmlElement("PlayableGameMode", {{"Name", mode}}));
        modes.children.push_back(XmlElement("GameMode", {{"Name", mode}},
                                            {XmlElement("Track", {{"Name", first_level}, {"SubTrack", sub_track}})}));
    }
    return XmlElement("TrackFiltration", {}, {play_mode, modes});
}

// A board for each mode that keeps a record on the track.
XmlElement leaderboards() {
    XmlElement boards("Leaderboards");
    std::vector<std::string> modes = game_modes();
    modes.insert(modes.end(), {"ChampRace", "FinalChampRace"});
    // QuickRace gives a name that ends in _A_QUICKRACE, after the level's name in capitals.
    for (const std::string& mode : modes)
        boards.children.push_back(XmlElement(
            "Leaderboard", {{"Name", qv_base::ascii_upper(std::string(first_level) + "_" + sub_track + "_" + mode)}}));
    return boards;
}

// The cars in the order in which they are offered, each with the names of its cameras' texts. Readers go by lines.
XmlElement vehicles() {
    XmlElement vehicles("VehicleDatabase");
    for (const std::string car : {first_car, second_car}) {
        // The number of cars added so far: 0 for first_car, then 1 for second_car. It has to be
        // read before the push.
        const std::string order = std::to_string(vehicles.children.size());
        vehicles.children.push_back(XmlElement("Car", {{"ID", car},
                                                       {"CarSelectOrder", order},
                                                       {"CarSelectOrderID", order},
                                                       {"ChaseCamFile", car},
                                                       {"BonnetCamFile", car},
                                                       {"BumperCamFile", car},
                                                       {"AudioFile", car}}));
    }
    return vehicles;
}

// How hard the season is, from 0 to 1: by episode, for the opponents' times; and the skill of the slowest car.
Bytes difficulty() {
    ParameterGroup by_episode = {"DCB Values per Episode", {}}, skill = {"Min Vehicle Skill", {}};
    for (int episode = 1; episode <= 12; ++episode) {
        const std::string name = "Episode " + std::to_string(episode);
        // Episode 1 gets 0 and episode 12 gets 0.08 * 11 = 0.88, inside the range beside it; a
        // fourteenth would get 1.04 and leave it.
        by_episode.entries.push_back({name, 0.08 * (episode - 1), ParameterRange{0, 1}});
        // Grows from 0.05 in episode 1 to 0.6 in episode 12.
        skill.entries.push_back({name, 0.05 * episode});
    }
    return params::write("/Season", {by_episode, skill});
}

}  // namespace

// Each call appends all five files without looking for earlier ones, so it should run once for a
// game.
void add_season(Game& game) {
    auto& resident = game.archives[resident_archive];
    resident.push_back({"vehicles/vehicledatabase.xml", xml::write(vehicles())});
    resident.push_back({"ui/logic/season.xml", xml::write(season())});
    resident.push_back({"ui/logic/trackfiltration.xml", xml::write(catalogue())});
    resident.push_back({"ui/logic/seasondcbinfo.params", difficulty()});
    resident.push_back({"ui/network/leaderboard_def.xml", xml::write(leaderboards())});
}

}  // namespace demo
