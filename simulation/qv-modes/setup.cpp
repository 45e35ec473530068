/*
 * Reads the setup text of a game mode into sections of keys and values, and draws the common race
 * rules from them. Parsing keeps the values as text; the typed getters convert them at each call,
 * so a bad number shows up there as a missing one. Rules::from_setup() needs a known kind and
 * otherwise falls back on the defaults of its struct.
 */
#include "qv-modes/setup.hpp"

#include <algorithm>
#include <array>
#include <utility>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_modes {

using setup::Kind;

std::optional<Kind> setup::parse_kind(std::string_view text) {
    // The index of a name is cast to Kind, so this order has to match the enum: "Air Strike" at 4
    // becomes Kind::AirStrike. The match is exact, including case.
    static constexpr std::array<std::string_view, 7> names = {
        "Race", "Elimination", "Time Trial", "Survival", "Air Strike", "Air Revenge", "Other",
    };
    const auto name = std::ranges::find(names, text);
    if (name == names.end()) return std::nullopt;
    return static_cast<Kind>(name - names.begin());
}

std::optional<Kind> setup::kind_of_season_mode(std::string_view name) {
    static constexpr std::pair<std::string_view, Kind> modes[] = {
        {"QuickRace", Kind::Race},
        {"ChampRace", Kind::Race},
        {"FinalChampRace", Kind::Race},
        {"Elimination", Kind::Elimination},
        {"TimeTrial", Kind::TimeTrial},
        {"Nemesis", Kind::Survival},
        {"HelicopterSurvival", Kind::AirStrike},
        {"HelicopterRevenge", Kind::AirRevenge},
    };
    for (const auto& [mode, kind] : modes)
        if (mode == name) return kind;
    return std::nullopt;
}

std::string setup::file_of(std::string_view season_mode) {
    return "gamelogic/gamemodes/" + qv_base::ascii_lower(season_mode) + ".params";
}

// "/RaceSetup/Logic/Laps:" opens the section "Logic/Laps".
static std::string_view section_of(std::string_view line) {
    // The slash belongs to the root. "/RaceSetupOverlay/DCB/Survival:" therefore keeps its whole
    // path, and lookups in an overlay have to spell it out. The caller has seen the leading '/',
    // so dropping one character is valid.
    constexpr std::string_view root = "RaceSetup/";
    line = qv_base::trim_end(line.substr(1));
    while (line.ends_with(':')) line.remove_suffix(1);
    return line.starts_with(root) ? line.substr(root.size()) : line;
}

// What stands behind the " = ": a text in quotes, or all up to a remark such as "(0, 10)".
static std::string_view value_of(std::string_view text) {
    text = qv_base::trim(text);
    while (text.ends_with(';')) text.remove_suffix(1);
    text = qv_base::trim_end(text);
    // Quotes come before the cuts below, so a ';' or " (" inside them stays part of the value.
    // Without a closing quote the count becomes huge and substr() takes all that is left.
    if (text.starts_with('\'')) return text.substr(1, text.find('\'', 1) - 1);
    text = text.substr(0, text.find(';'));  // behind it stands a comment
    // "5 (0, 10);" has lost its ';' above and gives "5" here.
    return qv_base::trim_end(text.substr(0, text.find(" (")));
}

// Goes by lines, so that an odd one costs no other, and texts need no quotes: "Type = Time Trial;".
setup::Setup setup::Setup::parse(std::string_view text) {
    Setup setup;
    // Keys that stand before the first section go under the empty name. The pointer stays valid
    // while sections are added, as a std::map does not move its nodes, and a section that is
    // opened again adds to its earlier keys.
    Section* section = &setup.sections_[""];
    for (std::string_view line : qv_base::lines(text)) {
        if (line.starts_with('/')) section = &setup.sections_[std::string(section_of(line))];
        if (!line.starts_with('\t')) continue;
        line.remove_prefix(1);
        // A quoted key ends only at its closing quote, so it may hold " = " itself. The search
        // starts at 1 to pass over the opening quote: "'Number of Laps' = 3;" gives the key
        // "Number of Laps" and the value "3".
        const std::string_view equals = line.starts_with('\'') ? "' = " : " = ";
        const std::size_t end = line.find(equals, 1);
        if (end == line.npos) continue;
        std::string_view key = qv_base::trim(line.substr(0, end));
        while (key.starts_with('\'')) key.remove_prefix(1);
        (*section)[std::string(key)] = value_of(line.substr(end + equals.size()));
    }
    return setup;
}

std::optional<std::string_view> setup::Setup::get(std::string_view section, std::string_view key) const {
    const auto values = sections_.find(section);
    if (values == sections_.end()) return std::nullopt;
    const auto value = values->second.find(key);
    return value == values->second.end() ? std::nullopt : std::optional<std::string_view>(value->second);
}

std::optional<float> setup::Setup::num(std::string_view section, std::string_view key) const {
    // A missing value and one that is no number both come out as nothing, which lets the fallbacks
    // cover both.
    return get(section, key).and_then(qv_base::parse_f32);
}

float setup::Setup::num(std::string_view section, std::string_view key, float fallback) const {
    return num(section, key).value_or(fallback);
}

std::vector<float> setup::Setup::list(std::string_view section, std::string_view key) const {
    std::string_view text = get(section, key).value_or("");
    if (text.starts_with('[')) text.remove_prefix(1);
    if (text.ends_with(']')) text.remove_suffix(1);
    std::vector<float> numbers;
    // A word that is no number is left out without a gap, so the numbers behind it move up.
    for (const std::string_view word : qv_base::words(text))
        if (const auto number = qv_base::parse_f32(word)) numbers.push_back(*number);
    return numbers;
}

std::optional<qv_math::Curve> setup::Setup::curve(std::string_view section, std::string_view key,
                                                  std::string_view maximum) const {
    std::vector<float> samples = list(section, key);
    if (samples.size() < 2) return std::nullopt;
    // For the key "Grip" and the default maximum this reads "Grip_AbscissaMax" and
    // "Grip_OrdinateScale", each 1 if absent.
    const std::string name = std::string(key) + "_";
    return qv_math::Curve(std::move(samples), num(section, name + std::string(maximum), 1),
                          num(section, name + "OrdinateScale", 1));
}

std::optional<Kind> setup::Setup::kind() const {
    return get("Game Mode", "Type").and_then(parse_kind);
}

std::optional<setup::Rules> setup::Rules::from_setup(const Setup& setup) {
    const std::optional<Kind> kind = setup.kind();
    if (!kind) return std::nullopt;

    Rules rules;
    rules.kind = *kind;
    // The criteria are added in the order of their numbers. A number whose section is missing or
    // whose key is unknown is skipped, and the later ones close up. Any "Sort By" but "Highest
    // First", even none, gives false.
    for (const char* number : {"0", "1", "2", "3", "4", "5"}) {
        const std::string section = std::string("Logic/Ranking/Ranking ") + number;
        if (const auto key = setup.get(section, "Rank By").and_then(rank::parse_key))
            rules.ranking.push_back({*key, setup.get(section, "Sort By") == "Highest First"});
    }
    // Without the override `laps` stays empty and the track's number holds; with it, a missing
    // number of laps means 3.
    if (setup.flag("Logic/Laps", "Override Default Number of Laps"))
        rules.laps = setup.whole("Logic/Laps", "Number of Laps", 3u);
    rules.max_players = setup.whole("Players", "Max players", rules.max_players);
    rules.fill_dummies = setup.flag("Players", "Fill remaining slots with dummy players");
    rules.end_on_laps = setup.flag("Logic/EndGame", "End Condition Laps");
    rules.end_on_elimination = setup.flag("Logic/EndGame", "End Condition Elimination");
    rules.end_on_last_players = setup.flag("Logic/EndGame", "End Condition Last x Num Player");
    rules.players_to_end = setup.whole("Logic/EndGame", "Num Players To End Race", rules.players_to_end);
    rules.wait_before_end = setup.num("Logic/EndGame", "Wait Time Before Ending Game", rules.wait_before_end);
    rules.hardcore_powerplays = setup.flag("Logic/SelfFiringPowerPlay", "Use Hardcore Powerplays");
    rules.self_firing_powerplays = setup.flag("Logic/SelfFiringPowerPlay", "Enabled");
    rules.triggered_powerplays = setup.flag("Logic/TriggeredPowerPlay", "Enabled");
    rules.lap_time_goals = setup.flag("LapTimeGoals", "Goals Enabled");
    return rules;
}

}  // namespace qv_modes
