/*
 * Turns a career event into the options of its race. `options` copies those of the free race,
 * looks up the rules of the event's game mode and, by their kind, adds either a field of opponents
 * or a table of times or scores to beat. The tables come from an overlay file for the event's
 * track and from a generator seeded by the selection. Where the rules or a table that the mode
 * needs cannot be had, the free race is returned untouched.
 */
#include "qv-sandbox/mode.hpp"

#include <algorithm>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/text.hpp"
#include "qv-math/random.hpp"
#include "qv-modes/heli.hpp"
#include "qv-modes/survival.hpp"
#include "qv-modes/timetrial.hpp"

namespace qv_sandbox::mode {

using qv_career::career::Career;
using qv_career::data::Event;
using qv_math::ModeRandom;
using qv_modes::setup::Kind;
using qv_modes::setup::Rules;
using qv_modes::setup::Setup;

namespace {

// Each kind of event draws from seeds of its own.
constexpr std::uint32_t time_trial_seed = 0x5EED1234, survival_seed = 0x5EED5A17, helicopter_seed = 0x5EEDA125;

// Episode and event make one number: episode 2, event 3 gives 3 + 2 * 16 = 35, which is then mixed
// with the seed of the kind. The numbers are distinct as long as an episode has no more than 16
// events. Changing a constant here changes the opponents' results in the events.
ModeRandom random_of(const Selection& selection, std::uint32_t seed) {
    constexpr std::size_t most_events = 16;  // in an episode
    return {static_cast<std::uint32_t>(selection.event + selection.episode * most_events) ^ seed};
}

// An elimination against a full field; the drivers use the files made for it.
AiOptions eliminated_drivers(const Rules& rules, const std::optional<AiOptions>& free_race) {
    constexpr std::uint64_t elimination_difficulty = 4;
    // Without AI options from the free race the player must drive himself, but `autopilot` is on
    // by default. Options that are given keep their own autopilot and skill.
    AiOptions drivers = free_race.value_or(AiOptions{.autopilot = false});
    // The player takes one of the places: 8 players leave 7 opponents. The lower bound of 1 keeps
    // a limit of 0 from wrapping round in the unsigned subtraction.
    drivers.count = std::max(rules.max_players, 1u) - 1;
    drivers.difficulty = elimination_difficulty;
    return drivers;
}

std::optional<PlaceTable> time_trial_times(const Setup& overlay, float difficulty, ModeRandom random) {
    const auto best = qv_modes::timetrial::time_to_beat(overlay);
    const auto spread = qv_modes::timetrial::spread_curve(overlay);
    const auto randomness = qv_modes::timetrial::randomness(overlay);
    // The times need all three values, so a single missing one means no table at all.
    if (!best || !spread || !randomness) return {};
    return qv_modes::timetrial::ai_times(*best, spread->eval(difficulty), *randomness, random);
}

std::optional<PlaceTable> survival_places(const Setup& overlay, std::size_t episode, ModeRandom random) {
    const auto tables = qv_modes::survival::PlaceTables::from_overlay(overlay);
    if (!tables) return {};
    return tables->generate(static_cast<std::int32_t>(episode), random);
}

std::optional<PlaceTable> air_strike_scores(const Setup& overlay, ModeRandom random) {
    constexpr std::int32_t step = 10;  // points
    const auto table = qv_modes::heli::StrikeTable::from_overlay(overlay);
    if (!table) return {};
    PlaceTable scores{};
    // Entry 0 stays 0, as it is the player's own. Place 1 therefore reads the file's score 0, and
    // place 7 its score 6. Each place takes one draw, so the order of the loop is part of the
    // result.
    for (std::size_t k = 1; k < scores.size(); ++k) {
        const float drawn = table->scores[k - 1] + random.next() * table->randomness;
        scores[k] = qv_modes::survival::round_score(drawn, step);
    }
    return scores;
}

}  // namespace

Options options(const ArkSource& resident, const Career* career, const Selection& selection, const Options& free_race) {
    // Without a career or a career event this is null. The setup and the rules then stay empty as
    // well, and the test below returns the free race.
    const Event* event =
        career && selection.is_career_event ? career->season().event(selection.episode, selection.event) : nullptr;
    const auto mode_setup = event ? setup(resident, qv_modes::setup::file_of(event->game_mode)) : std::nullopt;
    const auto rules = mode_setup ? Rules::from_setup(*mode_setup) : std::nullopt;
    if (!rules || rules->kind == Kind::Race || rules->kind == Kind::Other) return free_race;

    Options race = free_race;
    race.mode = event->game_mode;
    race.race_logic = true;
    // Needs no overlay, so it is settled before that file is read.
    if (rules->kind == Kind::Elimination) {
        race.ai = eliminated_drivers(*rules, free_race.ai);
        return race;
    }

    // The player is alone on the road, against what others are said to have reached.
    if (race.ai) race.ai->count = 0;
    // A negative variation counts as 0; cast directly, -1 would become 4294967295.
    const auto overlay =
        setup(resident, qv_modes::timetrial::overlay_path(event->track, event->sub_track,
                                                          static_cast<std::uint32_t>(std::max(event->variation, 0))));
    // `career` cannot be null here, because the rules exist only if an event was found in it.
    const auto& dcb = career->profile().dcb;
    // A lambda, so that the episode's modifier is read only for the modes that depend on
    // difficulty: time trials and air revenges.
    const auto difficulty = [&](float players_own) {
        return players_own + episode_modifier(resident, career->profile().episodes, selection.episode);
    };
    switch (rules->kind) {
        case Kind::TimeTrial:
            race.laps = rules->laps.value_or(1);
            race.time_trial_times =
                overlay ? time_trial_times(*overlay, difficulty(dcb[3]), random_of(selection, time_trial_seed))
                        : std::nullopt;
            return race;  // it can be driven without opponents
        case Kind::Survival:
            if (!overlay) return free_race;
            race.survival_places = survival_places(*overlay, selection.episode, random_of(selection, survival_seed));
            // Without places to compare with, the changed copy is dropped whole, its mode and race
            // logic included.
            return race.survival_places ? race : free_race;
        // Both helicopter modes end up here and share a seed and a table; the other kinds have
        // returned by now. A kind newly added to the enum would land here too and be treated as an
        // air revenge.
        default: {
            if (!overlay) return free_race;
            ModeRandom random = random_of(selection, helicopter_seed);
            race.heli_table = rules->kind == Kind::AirStrike
                                  ? air_strike_scores(*overlay, random)
                                  : qv_modes::heli::revenge_times(*overlay, difficulty(dcb[1]), random);
            return race.heli_table ? race : free_race;
        }
    }
}

std::optional<Setup> setup(const ArkSource& archive, std::string_view path) {
    return archives::entry(archive, path).transform([](const archives::Bytes& text) {
        return Setup::parse(qv_base::repair_utf8(qv_base::text_of(text)));
    });
}

float episode_modifier(const ArkSource& resident, std::span<const qv_career::profile::EpisodeProgress> progress,
                       std::size_t episode) {
    constexpr std::size_t episode_count = qv_career::profile::episode_count;
    // A missing file is parsed as empty text instead of being an error.
    const auto file = archives::entry(resident, "ui/logic/seasondcbinfo.params").value_or(archives::Bytes{});
    const auto values = qv_career::data::DcbInfo::parse(qv_base::repair_utf8(qv_base::text_of(file))).per_episode;
    std::size_t index = episode;
    if (episode < progress.size()) {
        // The order of play replaces the episode's own number if it is valid: episode 2, opened
        // first with order 0, takes value 0. A negative or too large order leaves the episode's
        // number in use.
        const std::int32_t play_order = progress[episode].play_order;
        if (play_order >= 0 && static_cast<std::size_t>(play_order) < episode_count)
            index = static_cast<std::size_t>(play_order);
    }
    // Episodes past the end share the last one's value. If the file lists fewer values than that,
    // the modifier is 0.
    index = std::min(index, episode_count - 1);
    return index < values.size() ? values[index] : 0;
}

}  // namespace qv_sandbox::mode
