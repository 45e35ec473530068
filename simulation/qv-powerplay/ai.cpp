/*
 * Decides, tick by tick, when each computer driver sets off a power play. The chances come from a
 * parameter table. In a tick, cool_down first clears the events and shortens the pauses, then act
 * runs for a driver: refusals sift the candidates, a roll picks one, and its delay runs down until
 * it fires. Pauses and random numbers are shared by all drivers, while rolls and the pending
 * choice belong to one. A fired id stays readable through wanted until took clears it.
 */
#include "qv-powerplay/ai.hpp"

#include <algorithm>
#include <utility>

#include "qv-ai/params.hpp"
#include "qv-assets/params_table.hpp"
#include "qv-base/text.hpp"
#include "qv-math/math.hpp"

namespace qv_powerplay {

using qv_assets::params::Table;
using qv_math::mix;

namespace {

constexpr std::string_view chances_group = "RaceSetupOverlay/AI/PowerplayChances";

void read_number(const Table& table, std::string_view group, std::string_view key, float& value) {
    // A missing or unreadable number leaves the value alone, so the caller's default must already
    // be in it.
    const auto* entry = table.find(group, key);
    if (entry) value = qv_ai::params::number(entry->value).value_or(value);
}

}  // namespace

// ---- Chances

Chances Chances::parse(std::string_view text) {
    const Table table(text);
    Chances chances;
    // The kind is glued to the key, so its leading space matters: " for Shortcuts" looks up
    // "Default Min Skill Chances for Shortcuts".
    const auto read_pair = [&](const std::string& kind, ChancePair& pair) {
        read_number(table, chances_group, "Default Min Skill Chances" + kind, pair.min);
        read_number(table, chances_group, "Default Max Skill Chances" + kind, pair.max);
    };
    read_pair("", chances.ordinary);
    read_pair(" for Route Changers", chances.route_changers);
    read_pair(" for Shortcuts", chances.shortcuts);
    read_pair(" for Repeatable Powerplays", chances.repeatable);

    for (const std::string_view group : table.groups()) {
        // The size check drops the parent group and an empty name, and keeps the index in range.
        // The slash check drops groups that merely begin with the same text.
        if (!group.starts_with(chances_group) || group.size() <= chances_group.size() + 1 ||
            group[chances_group.size()] != '/')
            continue;
        ChanceEntry entry;
        read_number(table, group, "Min Skill Chances", entry.chances.min);
        read_number(table, group, "Max Skill Chances", entry.chances.max);
        read_number(table, group, "Maximum distance to the player to trigger Powerplay", entry.max_player_distance);
        read_number(table, group, "Maximum powerbar the player may have to trigger Powerplay", entry.max_player_bar);
        entry.scripted = table.boolean(group, "Use scripted behaviour").value_or(false);
        // Lower case here and in entry() makes names match whatever their case. Of two groups that
        // differ only in case, the later one stays.
        chances.entries[qv_base::ascii_lower(group.substr(chances_group.size() + 1))] = entry;
    }
    return chances;
}

const ChanceEntry* Chances::entry(std::string_view name) const {
    const auto found = entries.find(qv_base::ascii_lower(name));
    return found == entries.end() ? nullptr : &found->second;
}

ChancePair Chances::pair(std::string_view name, const PlayFlags& flags) const {
    const ChanceEntry* own = entry(name);
    // An entry that only sets conditions leaves both ends at -1 and falls through to its category.
    if (own && (own->chances.min >= 0 || own->chances.max >= 0)) return own->chances;
    if (flags.route_changing) return route_changers;
    if (flags.open_shortcut) return shortcuts;
    return flags.repeatable ? repeatable : ordinary;
}

// ---- Decisions

std::optional<std::size_t> AiLogic::act(const AiDriverView& view, std::span<const Candidate> candidates,
                                        const std::function<bool(std::size_t)>& player_can_fire) {
    constexpr float rolls_count_for = 20;  // s
    DriverState& state = drivers_[view.driver];
    // Rolls age before the idle check, so they lapse even while the driver idles. His pending
    // delay stands still meanwhile.
    for (Roll& rolled : state.rolled) rolled.age += view.dt;
    std::erase_if(state.rolled, [](const Roll& rolled) { return rolled.age > rolls_count_for; });
    if (view.idle) return std::nullopt;

    const float skill = std::clamp(view.skill, 0.0f, 1.0f);
    for (const Candidate& candidate : candidates) {
        // One choice at a time: the first candidate whose roll succeeds ends the search, so the
        // order of the candidates matters.
        if (state.pending) break;
        if (const auto reason = refusal(view, state, candidate)) {
            note_refusal(view.driver, candidate.id, *reason);
            continue;
        }
        if (!roll(view, candidate, state)) continue;
        // Shortcuts and route changers keep 0 and fire in this same tick once dt is taken off. A
        // delay of 0.04 s with a dt of 1/60 fires in the third tick, counting this one.
        float delay = 0;
        if (category_of(candidate.flags) == PowerPlay) {
            delay = player_can_fire(candidate.id)
                        ? mix(difficulty_.contested_powerplay_delay_skill_0,
                              difficulty_.contested_powerplay_delay_skill_1, skill)
                        : mix(difficulty_.powerplay_delay_skill_0, difficulty_.powerplay_delay_skill_1, skill);
        }
        state.pending = Pending{candidate.id, delay};
        events.push_back({view.driver, candidate.id, AiEvent::Scheduled{delay}});
    }

    if (!state.pending) return std::nullopt;
    state.pending->delay -= view.dt;
    if (!(state.pending->delay < 0)) return std::nullopt;
    const std::size_t id = std::exchange(state.pending, std::nullopt)->id;
    // The candidate may have left the list during its delay. It still fires, and counts as an
    // ordinary power play, the category that gets a delay.
    const auto fired = std::ranges::find(candidates, id, &Candidate::id);
    const Category category = fired == candidates.end() ? PowerPlay : category_of(fired->flags);
    // The pause holds back new rolls of this category for all drivers. A choice that is already
    // pending still fires.
    pauses_[category] = pause_after(category, skill);
    state.fired = id;
    events.push_back({view.driver, id, AiEvent::Fired{}});
    return id;
}

AiLogic::Category AiLogic::category_of(const PlayFlags& flags) {
    return flags.route_changing ? RouteChanger : flags.open_shortcut ? Shortcut : PowerPlay;
}

// Why the driver does not even try his luck.
std::optional<AiEvent::Reason> AiLogic::refusal(const AiDriverView& view, const DriverState& state,
                                                const Candidate& candidate) const {
    using enum AiEvent::Reason;
    const Category category = category_of(candidate.flags);
    const float skill = std::clamp(view.skill, 0.0f, 1.0f);
    // The first reason that applies is the one noted. None of these checks draws a random number,
    // so a refused candidate leaves the generator's sequence untouched.
    if (pauses_[category] > 0) return Pause;
    if (std::ranges::find(state.rolled, candidate.id, &Roll::id) != state.rolled.end()) return RolledLately;
    if (!candidate.flags.ai_can_trigger) return NotForAi;
    if (view.progress < mix(difficulty_.powerplays_from_skill_0, difficulty_.powerplays_from_skill_1, skill) ||
        view.progress > mix(difficulty_.powerplays_until_skill_0, difficulty_.powerplays_until_skill_1, skill))
        return OutsideWindow;
    const ChanceEntry* entry = chances_.entry(candidate.name);
    if (entry && entry->scripted) {
        // A distance of 0 or less switches off the distance test. The bar has no such switch: at
        // the default of 100, a completely full bar still refuses.
        const bool is_near = entry->max_player_distance <= 0 || view.player_distance <= entry->max_player_distance;
        if (!is_near || !(view.player_bar < entry->max_player_bar)) return Scripted;
    }
    const bool reaches_player =
        view.player && std::ranges::find(candidate.reach, *view.player) != candidate.reach.end();
    // Shortcuts and route changers need no victim. An ordinary power play is also refused when the
    // player is unknown.
    if (category == PowerPlay && !reaches_player) return PlayerNotReached;
    return std::nullopt;
}

bool AiLogic::roll(const AiDriverView& view, const Candidate& candidate, DriverState& state) {
    const auto& by_place = difficulty_.powerplay_chance_by_place;
    // A place of 0 or beyond the table leaves the factor at 1.
    const bool has_place = view.player_place >= 1 && view.player_place <= by_place.size();
    const float factor = has_place ? by_place[view.player_place - 1] : 1;
    const auto [min, max] = chances_.pair(candidate.name, candidate.flags);
    // With a pair of 0 and 0.3, skill 0.5 and factor 2, the chance is 0.15 * 2 = 0.3.
    const float chance = std::clamp(factor * mix(min, max, std::clamp(view.skill, 0.0f, 1.0f)), 0.0f, 1.0f);
    const float number = random.next();
    // Remembered whether it succeeds or not. Without this the driver would roll again every tick,
    // and even a small chance would soon come up.
    state.rolled.push_back({candidate.id});
    events.push_back({view.driver, candidate.id, AiEvent::Roll{chance >= number, chance, number}});
    return chance >= number;
}

void AiLogic::note_refusal(std::uint64_t driver, std::size_t id, AiEvent::Reason reason) {
    if (!explain) return;
    // Only a new or changed reason makes an event, so a hundred ticks of Pause in a row note it
    // once. try_emplace keeps the old reason for the comparison.
    const auto [last, is_new] = refusals_.try_emplace({driver, id}, reason);
    if (is_new || last->second != reason) events.push_back({driver, id, reason});
    last->second = reason;
}

float AiLogic::pause_after(Category category, float skill) const {
    switch (category) {
        case Shortcut:
            return mix(difficulty_.shortcut_pause_skill_0, difficulty_.shortcut_pause_skill_1, skill);
        case RouteChanger:
            return mix(difficulty_.route_changer_pause_skill_0, difficulty_.route_changer_pause_skill_1, skill);
        default:
            return mix(difficulty_.powerplay_pause_skill_0, difficulty_.powerplay_pause_skill_1, skill);
    }
}

std::optional<std::size_t> AiLogic::wanted(std::uint64_t driver) const {
    // Uses find so that asking about an unknown driver adds no state for him.
    const auto state = drivers_.find(driver);
    return state == drivers_.end() ? std::nullopt : state->second.fired;
}

void AiLogic::took(std::uint64_t driver) {
    drivers_[driver].fired.reset();
}

void AiLogic::cool_down(float dt) {
    // Call this once per tick, not once per driver: the pauses are shared and would run down too
    // fast, and the events of earlier drivers would be lost.
    events.clear();
    for (float& pause : pauses_) {
        if (pause > 0) pause -= dt;
    }
}

}  // namespace qv_powerplay
