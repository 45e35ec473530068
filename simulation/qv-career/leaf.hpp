#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <variant>
#include <vector>

#include "qv-career/bin.hpp"

// The values of the game's own save. Each is the checksum of its name and then the value; how long that is, only the
// name tells.
namespace qv_career::leaf {

using bin::Bytes;

enum class Kind : std::uint8_t {
    Float = 0,
    Flag = 1,
    Integer = 2,
    Word = 3,
    Short = 4,
    Text = 5,
    Bytes32 = 6,
    Bytes8 = 7,
    Bytes100 = 8,
    Unknown = 9,
};

// One alternative for each kind, in this order; all byte strings are Bytes.
using Value = std::variant<float, bool, std::int32_t, std::uint32_t, std::int16_t, std::string, Bytes>;

// Names that the save lists one after another.
inline constexpr std::array<std::string_view, 25> counters = {
    // the first are those of a race's outcome
    "PowerplaysTriggered",
    "Crashes",
    "RouteChangersTriggered",
    "DistanceDriven",
    "NearMisses",
    "AirTime",
    "RivalsWrecked",
    "TotalDrift",
    "BestDrift",
    "TrucksPassed",
    "SuddenDeathTime",
    "TruckCombo",
    "ChopperWavesPassed",
    "ChopperPerfectWaves",
    "AirStrikeCombo",
    "MissilesReturned",
    "EliminationSurvived",
    "PlayTimeRace",
    "PlayTimeElimination",
    "PlayTimeSurvival",
    "PlayTimeAirStrike",
    "PlayTimeAirRevenge",
    "PlayTimeTimeTrial",
    "PlayTimeTotal",
    "TimeSpentWatchingYourselfGetWrecked",
};
inline constexpr std::array<std::string_view, 8> tutorials = {
    "ShownSeasonModeTutorialVideo",         "ShownHelicopterRevengeTutorialVideo",
    "ShownHelicopterSurvivalTutorialVideo", "ShownDemolitionTutorialVideo",
    "ShownEliminationTutorialVideo",        "ShownNemesisTutorialVide",
    "ShownTimeTrialTutorialVideo",          "HasPlayedTutorial",
};

using Schema = std::unordered_map<std::uint32_t, Kind>;
const Schema& kinds();

struct Field {
    std::size_t start, end;  // of the value in the leaf
    std::uint32_t tag;
    Kind kind;

    Value value(std::span<const std::uint8_t> leaf) const;
};

struct Scanned {
    std::vector<Field> fields;
    std::size_t end = 0;  // of the last whole record
};

// Reads a leaf up to a tag of unknown kind: nothing tells where the next one begins.
Scanned scan(std::span<const std::uint8_t> leaf, const std::function<Kind(std::uint32_t tag)>& kind_of);

void put(Bytes& out, std::string_view name, const Value& value);

// What a node holds itself, without its children. Where a name appears twice, only the first value counts.
struct Fields {
    std::vector<std::pair<std::uint32_t, Value>> values;  // by tag

    // Some nodes hold nothing but flags, whatever the schema says of their tags.
    static Fields of(const bin::Node& node, const Schema& schema, bool flags_only = false);

    const Value* get(std::string_view name) const;

    template <typename T>
    std::optional<T> as(std::string_view name) const {
        const Value* value = get(name);
        const T* found = value ? std::get_if<T>(value) : nullptr;
        return found ? std::optional(*found) : std::nullopt;
    }
    std::optional<float> float_(std::string_view name) const;  // none for what is no finite number
    std::optional<bool> flag(std::string_view name) const { return as<bool>(name); }
    std::optional<std::int32_t> int_(std::string_view name) const;  // of any integer kind
};

}  // namespace qv_career::leaf
