/*
 * Picks the rules that a race is run by and builds them from the mode's files. The options are
 * tried in a fixed order, and the first that fits decides. A null result stands for a plain race,
 * which is also what a missing file leads to.
 */
#include "qv-sandbox/event_rules.hpp"

#include <algorithm>

#include "qv-base/text.hpp"
#include "qv-sandbox/elimination.hpp"
#include "qv-sandbox/heli.hpp"
#include "qv-sandbox/survival.hpp"
#include "qv-sandbox/time_trial.hpp"

namespace qv_sandbox {

using qv_modes::setup::Kind;
using qv_modes::setup::Setup;

namespace {

std::optional<Setup> read_setup(const Archives& archives, const std::string& path) {
    return archives::text(archives, path).transform([](const std::string& text) { return Setup::parse(text); });
}

std::unique_ptr<EventRules> load_survival(const Archives& archives, const Setup& mode, const PlaceTable& places) {
    auto trucks = read_setup(archives, "gamelogic/nemesis/trucktemplate.params");
    if (!trucks) return nullptr;
    // The truck file is required, while the crash state is handed on as it comes, found or not.
    return std::make_unique<survival::Run>(mode, std::move(*trucks), places,
                                           archives::text(archives, "vehicles/crashstate/generic.params"));
}

std::unique_ptr<EventRules> load_heli(const Archives& archives, const Setup& mode, bool revenge,
                                      const PlaceTable& table) {
    const auto name = mode.get("Nemesis", "Selection0");
    const auto helicopter =
        name ? read_setup(archives, "gamelogic/nemesis/" + qv_base::ascii_lower(*name)) : std::nullopt;
    return helicopter ? std::make_unique<heli::Run>(revenge, mode, *helicopter, table) : nullptr;
}

std::unique_ptr<EventRules> load_elimination(const Setup& mode, AiOptions& opponents) {
    constexpr std::uint64_t most_racers = 8;  // the rules know seven intervals
    // The player counts as a racer: 11 opponents would make 12, are cut to 8, and leave 7.
    const std::uint64_t racers = std::min(opponents.count + 1, most_racers);
    auto session = qv_modes::session::Session::create(mode, racers);
    if (!session) return nullptr;
    // Written back once the session exists, so that a plain race keeps the number of opponents it
    // was asked for.
    opponents.count = racers - 1;
    return std::make_unique<Elimination>(std::move(*session));
}

}  // namespace

Placing Placing::in_order(std::span<const std::uint32_t> racers) {
    // The player is racer 0 and must be in the list: {3, 0, 1} gives place 2 of 3.
    const auto player = std::ranges::find(racers, 0u) - racers.begin();
    return {static_cast<std::uint32_t>(player) + 1, static_cast<std::uint32_t>(racers.size())};
}

std::unique_ptr<EventRules> EventRules::load(const Archives& archives, const Options& options,
                                             std::optional<AiOptions>& opponents) {
    // Comes first because a time trial needs no mode file.
    if (options.time_trial_times) return std::make_unique<TimeTrial>(*options.time_trial_times);
    const auto mode = options.mode ? read_setup(archives, qv_modes::setup::file_of(*options.mode)) : std::nullopt;
    if (!mode) return nullptr;
    if (options.survival_places) return load_survival(archives, *mode, *options.survival_places);
    const auto kind = qv_modes::setup::kind_of_season_mode(*options.mode);
    if (options.heli_table && (kind == Kind::AirRevenge || kind == Kind::AirStrike))
        return load_heli(archives, *mode, kind == Kind::AirRevenge, *options.heli_table);
    // With opponents, whatever mode is left is tried as an elimination.
    return opponents ? load_elimination(*mode, *opponents) : nullptr;
}

}  // namespace qv_sandbox
