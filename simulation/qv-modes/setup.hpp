#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-base/numbers.hpp"
#include "qv-math/curve.hpp"
#include "qv-modes/rank.hpp"

// What the game's data says of a game mode. Each mode has a setup text, and each track an overlay for it, in the same
// form:
//
//     /RaceSetup/Logic/Laps:
//     	'Number of Laps' = 3;
//
// The modes, and where their rules are played:
//
//     mode                      rules              part of the race, in qv-sandbox
//     elimination               session::Session   Elimination
//     time trial                timetrial          TimeTrial
//     survival                  run::Survival      survival::Run
//     air strike, air revenge   heli::Session      heli::Run
namespace qv_modes::setup {

enum class Kind : std::uint8_t { Race, Elimination, TimeTrial, Survival, AirStrike, AirRevenge, Other };

std::optional<Kind> parse_kind(std::string_view text);           // as a setup spells it: "Air Strike"
std::optional<Kind> kind_of_season_mode(std::string_view name);  // as the season does: "HelicopterSurvival"

// Where the archives keep the setup of a mode that the season names.
std::string file_of(std::string_view season_mode);

// The values of a setup text, by section ("Logic/Laps") and key ("Number of Laps"). Keys are written whole, also with
// the number that orders them ("000;Survival max randomness (in points)"); of equal ones the last counts. Reading never
// fails: what is missing or malformed takes the fallback.
class Setup {
public:
    static Setup parse(std::string_view text);

    std::optional<std::string_view> get(std::string_view section, std::string_view key) const;  // points into this
    std::optional<float> num(std::string_view section, std::string_view key) const;
    float num(std::string_view section, std::string_view key, float fallback) const;

    template <std::integral T>
    T whole(std::string_view section, std::string_view key, T fallback) const {
        const std::optional<float> value = num(section, key);
        return value ? qv_base::to_int<T>(*value) : fallback;
    }

    bool flag(std::string_view section, std::string_view key) const { return get(section, key) == "true"; }
    std::vector<float> list(std::string_view section, std::string_view key) const;

    // A list of at least two samples. The keys beside it, with "_AbscissaMax" (or another word) and "_OrdinateScale"
    // appended, tell how far the samples reach and what they are multiplied with.
    std::optional<qv_math::Curve> curve(std::string_view section, std::string_view key,
                                        std::string_view maximum = "AbscissaMax") const;

    std::optional<Kind> kind() const;

private:
    using Section = std::map<std::string, std::string, std::less<>>;

    std::map<std::string, Section, std::less<>> sections_;
};

// What every mode has to say about its races.
struct Rules {
    std::vector<rank::Criterion> ranking;
    std::optional<std::uint32_t> laps;  // where the mode overrides the track's own number
    std::uint32_t max_players = 8;
    std::uint32_t players_to_end = 1;  // the race ends when no more than these are left in it
    float wait_before_end = -1;        // s
    bool fill_dummies = false;
    bool end_on_laps = false;
    bool end_on_elimination = false;
    bool end_on_last_players = false;
    bool hardcore_powerplays = false;
    bool self_firing_powerplays = false;
    bool triggered_powerplays = false;
    bool lap_time_goals = false;
    Kind kind = Kind::Race;

    // Nothing for a setup without a kind that is known.
    static std::optional<Rules> from_setup(const Setup& setup);
};

}  // namespace qv_modes::setup
