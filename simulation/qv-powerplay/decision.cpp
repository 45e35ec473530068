/*
 * Decides in each step which power plays are set off, by which car and through which trigger.
 * Decider::step frees what has ended, hands out the starts found in the step before, notes which
 * trigger boxes the cars are in, and then collects new starts from the route, the player, the
 * computer's drivers and automatic triggers. Every start therefore comes out one step after its
 * decision. The methods share parts_, which holds the timelines that are in use or spent; a
 * timeline listed there cannot by itself make a trigger available.
 */
#include "qv-powerplay/decision.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "qv-base/fatal.hpp"
#include "qv-base/text.hpp"

namespace qv_powerplay {

namespace {

// Ordinary power plays have three levels.
constexpr bool is_level(int level) {
    return level >= 1 && level <= 3;
}

// The whole name must match, though in upper or lower case.
bool is_footbridge(std::string_view name) {
    constexpr std::string_view names[] = {"PP13_Footbridge_Building_L", "PP13_Footbridge_Building_R",
                                          "PP13_Footbridge_LTrain_Exit_L", "PP13_Footbridge_LTrain_Exit_R"};
    return std::ranges::any_of(names, [&](std::string_view one) { return qv_base::equal_ignoring_case(one, name); });
}

}  // namespace

bool decision::eligible(const Switches& switches, const RaceRules& rules, float bar, int level, bool route_changing,
                        bool not_active_on_last_lap, std::string_view name) {
    // Written as "not at least", so that a bar that is not a number is refused too.
    if (!switches.master || !(bar >= switches.cost(level))) return false;
    // Levels outside 1 to 3 have no switch of their own and pass here.
    if (is_level(level) && !switches.levels[static_cast<std::size_t>(level) - 1]) return false;
    if (!(route_changing ? switches.route_changers : switches.ordinary)) return false;
    // Laps count from 0: of 3 laps the last is lap 2, as 2 + 1 >= 3. With laps at 0 the rule does
    // not apply.
    if (not_active_on_last_lap && rules.laps > 0 && rules.lap + 1 >= rules.laps) return false;
    return !(rules.skip_footbridge && is_footbridge(name));
}

// The racers of a step, and what is found out about them on the way.
struct Decider::Step {
    // Lives for one call of Decider::step only, as it refers to the caller's data. The arrivals
    // may be kept in it because the racers do not change during that call.
    const Library& library;
    const Triggers& triggers;
    std::span<const Racer> racers;
    float dt;

    std::vector<Start> starts = {};
    float player_cost = 0;

    std::map<std::size_t, Arrivals> arrivals = {};  // by trigger, once somebody has asked
};

Decider::Decider(const Library& library) {
    for (std::size_t i = 0; i < library.triggers.size(); ++i) {
        // Every trigger gets an entry, even one without a definition, so that the library's
        // trigger indices fit triggers_ too.
        TriggerInfo& info =
            triggers_.emplace_back(library.definition_of[i], library::timeline_ids(library.triggers[i]));
        if (!info.definition) continue;
        // The zones are asked for with the timelines as the trigger names them, before an empty
        // list is filled up below.
        info.danger_zones = zones::danger_zones(library, *info.definition, info.timelines);
        info.zones = zones::zones(library, *info.definition, info.timelines);
        // A trigger that names no timelines plays them all.
        if (!info.timelines.empty()) continue;
        // available, started and add work on this list; if it stayed empty, the trigger would
        // never count as available.
        for (const auto& use : library.definitions[*info.definition].timelines) info.timelines.push_back(use.id_crc);
    }
}

Decider::Decisions Decider::step(const Library& library, const Triggers& triggers, const Runner& runner,
                                 std::span<const Racer> racers, float dt) {
    Decisions decisions;
    // Must come before take_pending: the starts handed out there have no instance yet that the
    // runner could be asked about.
    release(library, runner);
    take_pending(library, decisions);
    feel_cars(triggers, racers, dt);
    // Comes after take_pending, so that state_of already sees the plays handed out in this step as
    // busy.
    const std::vector<Start> by_route = fire_by_route(library, racers);
    // Once a step, not once a driver, or the waiting time would depend on the number of cars.
    if (ai) ai->cool_down(dt);

    charges.clear();
    offers.clear();
    Step step = {library, triggers, racers, dt};
    // The order of the racers matters: when two want the same start, add gives it to the earlier
    // one.
    for (const Racer& racer : racers) {
        const std::vector<std::size_t> possible = candidates(step, racer);
        if (racer.is_player) decide_for_player(step, racer, possible);
        if (!racer.is_player && ai) decide_for_ai(step, racer, possible);
        if (racer.is_player || ai) fire_automatically(step, racer, possible);
    }
    // Kept for the next step, in which take_pending hands them out.
    pending_ = std::move(step.starts);
    pending_.insert(pending_.end(), by_route.begin(), by_route.end());
    // The cost is reported now, a step before the start that it pays for. Starts by route add
    // nothing to it.
    decisions.player_cost = step.player_cost;
    return decisions;
}

// Frees what has played out, or spends it.
void Decider::release(const Library& library, const Runner& runner) {
    for (auto part = parts_.begin(); part != parts_.end();) {
        const bool has_ended = !part->second.is_spent && !runner.is_running(part->second.instance);
        // A repeatable play loses its entry and can be set off again. Any other keeps its entry as
        // spent, which blocks that timeline for good.
        if (has_ended && library.definitions[part->first.first].repeatable) {
            part = parts_.erase(part);
        } else {
            part->second.is_spent |= has_ended;
            ++part;
        }
    }
}

void Decider::take_pending(const Library& library, Decisions& decisions) {
    // The exchange leaves pending_ empty, so no start is handed out twice.
    decisions.starts = std::exchange(pending_, {});
    for (const Start& start : decisions.starts) {
        // With dont_set_owner, whoever owned the play before still does.
        if (!library.triggers[start.trigger].dont_set_owner) owners_[start.definition] = start.owner;
        // Blocks the timelines at once, under a placeholder instance. A later call of started with
        // the real instance overwrites it, and release can then follow the play.
        started(start, not_started);
    }
}

void Decider::started(const Start& start, std::size_t instance) {
    for (const std::uint32_t id : triggers_[start.trigger].timelines)
        parts_[{start.definition, id}] = {false, instance};
}

void Decider::feel_cars(const Triggers& triggers, std::span<const Racer> racers, float dt) {
    std::vector<std::size_t> inside;
    for (const Racer& racer : racers) {
        // Makes an entry for a car seen for the first time; decide_for_ai counts on finding the
        // player's.
        CarState& car = cars_[racer.key];
        // The binary searches below need the indices in ascending order. The list may still hold
        // an earlier car's triggers, so the call has to replace its content.
        triggers.overlapping(racer.position, inside);
        for (const std::size_t trigger : inside) {
            // Only changes are reported: from {2, 5} to {5, 7} the car enters 7 and leaves 2,
            // while 5 goes on undisturbed.
            if (!std::ranges::binary_search(car.inside, trigger)) car.presence.enter(trigger);
        }
        for (const std::size_t trigger : car.inside) {
            if (!std::ranges::binary_search(inside, trigger)) car.presence.leave(trigger);
        }
        car.presence.step(dt);
        // The car keeps the new list; its old one serves as the buffer for the next car.
        std::swap(car.inside, inside);
    }
}

std::vector<Start> Decider::fire_by_route(const Library& library, std::span<const Racer> racers) {
    const auto player = std::ranges::find_if(racers, &Racer::is_player);
    // Only the player fires by route, and only with a lane, self-fire data and a place on the
    // lane.
    if (!lane || !self_fire || player == racers.end()) return {};
    const auto link = lane->locate_point(player->position);
    if (!link) return {};
    const SelfFireCar car = {.car = {*link, player->position, player->speed, player->target_speed, player->radius},
                             .bar = player->bar,
                             .distance = self_fire->route.distance(*lane, *link, player->position)};
    std::vector<Start> starts;
    const auto again = [&](std::size_t definition) { return state_of(library, definition); };
    for (const auto& [definition, trigger] : selffire::step(*self_fire, *lane, car, again))
        starts.push_back({player->key, trigger, definition});
    return starts;
}

// ---- What can be set off

bool Decider::available(std::size_t trigger) const {
    const TriggerInfo& info = qv_base::at(triggers_, trigger, "trigger");
    // One free timeline is enough, so a trigger can be used while others of its timelines still
    // run or are spent.
    return info.definition && std::ranges::any_of(info.timelines, [&](std::uint32_t id) {
               return !parts_.contains({*info.definition, id});
           });
}

std::vector<std::size_t> Decider::candidates(const Step& step, const Racer& racer) const {
    std::vector<std::size_t> candidates;
    for (const std::size_t trigger : presence(racer.key)) {
        // available also makes sure that there is a definition. The code that gets these
        // candidates reads it without asking again.
        if (!step.triggers.is_enabled(trigger) || !available(trigger)) continue;
        const PowerplayDef& definition = step.library.definitions[*triggers_[trigger].definition];
        if (!excluded.contains(definition.id_crc)) candidates.push_back(trigger);
    }
    return candidates;
}

bool Decider::is_eligible(const Step& step, std::size_t trigger, float bar) const {
    const PowerplayDef& definition = step.library.definitions[*triggers_[trigger].definition];
    return decision::eligible(switches, rules, bar, definition.power_level, definition.route_changing,
                              step.library.triggers[trigger].not_active_on_last_lap, library::short_name(definition));
}

// ---- Who sets it off

void Decider::decide_for_player(Step& step, const Racer& player, std::span<const std::size_t> candidates) {
    std::vector<Start> small, big;
    for (const std::size_t trigger : candidates) {
        const std::size_t index = *triggers_[trigger].definition;
        const PowerplayDef& definition = step.library.definitions[index];
        // Plays outside the three levels are never offered to the player; they can still start
        // automatically or by route.
        if (!is_level(definition.power_level) || !player_may(definition.power_level)) continue;
        if (!is_eligible(step, trigger, player.bar)) continue;
        // Plays that change the route need nobody to hit.
        const bool needs_victim = !definition.route_changing && !switches.victims_not_required;
        if (needs_victim && !has_victim(step, player, trigger)) continue;
        (definition.power_level == 1 ? small : big).push_back({player.key, trigger, index});
    }
    const auto fire_one = [&](std::span<const Start> of) {
        // The search itself does the firing: add is tried in order until one start is accepted, so
        // at most one is fired.
        const auto fired =
            std::ranges::find_if(of, [&](const Start& start) { return add(step, player, start.trigger); });
        if (fired == of.end()) return false;
        step.player_cost =
            std::max(step.player_cost, switches.cost(step.library.definitions[fired->definition].power_level));
        return true;
    };
    // A big play goes first. A small one follows only if it is wanted and no big one was fired, so
    // a player who wants both gets one at most.
    if (!(player.wants_big && fire_one(big)) && player.wants_small) fire_one(small);
    // Offers list all that the player could set off, whether he fired or not. The list is moved
    // only here, as fire_one still reads it above.
    offers = std::move(small);
    offers.insert(offers.end(), big.begin(), big.end());
}

bool Decider::player_may(int level) const {
    if (rules.player_blocked || (switches.gauge_gate && rules.gauge >= 1)) return false;
    // Under restriction allow_any must be on, and then the level's own switch: level 1 has one,
    // levels 2 and 3 share the other.
    return !rules.restricted || (rules.allow_any && (level == 1 ? rules.allow_level_1 : rules.allow_higher));
}

void Decider::decide_for_ai(Step& step, const Racer& driver, std::span<const std::size_t> candidates) {
    // A driver pays what he has: an empty bar does not stop him.
    constexpr float full_purse = std::numeric_limits<float>::max();
    const auto fire = [&](std::size_t trigger) {
        // A wish from an earlier step may have lost its trigger since, because the car left it or
        // the play became busy.
        if (std::ranges::find(candidates, trigger) == candidates.end()) return;
        ai->took(driver.key);
        const int level = step.library.definitions[*triggers_[trigger].definition].power_level;
        if (is_level(level) && !switches.levels[static_cast<std::size_t>(level) - 1]) return;
        // Charged only if the start was accepted; a driver who comes second for the same play pays
        // nothing.
        if (add(step, driver, trigger)) charges.push_back({driver.key, switches.cost(level)});
    };
    // An earlier wish takes the whole turn: the driver makes no new choice in this step, even if
    // the wish comes to nothing.
    if (const auto earlier = ai->wanted(driver.key)) {
        ai->took(driver.key);
        return fire(*earlier);
    }

    std::vector<Candidate> possible;
    for (const std::size_t trigger : candidates) {
        // The endless purse passes only the test of the bar; switches, the last lap and the
        // footbridge rule still count.
        if (!is_eligible(step, trigger, full_purse)) continue;
        const PowerplayDef& definition = step.library.definitions[*triggers_[trigger].definition];
        possible.push_back({.name = library::short_name(definition),
                            .id = trigger,
                            .level = definition.power_level,
                            .flags = {.repeatable = definition.repeatable,
                                      .ai_can_trigger = definition.ai_can_trigger,
                                      .route_changing = definition.route_changing,
                                      .open_shortcut = definition.open_shortcut},
                            .reach = reached_cars(step, trigger)});
    }
    AiDriverView view = {.driver = driver.key,
                         .skill = driver.skill,
                         .progress = driver.race_share,
                         .dt = step.dt,
                         .idle = driver.has_finished};
    const auto player = std::ranges::find_if(step.racers, &Racer::is_player);
    if (player != step.racers.end()) {
        view.player = player->key;
        // Place is one more than the number of racing cars ahead: with two in front the player is
        // third. Equal progress does not count as ahead.
        view.player_place = 1 + static_cast<std::size_t>(std::ranges::count_if(step.racers, [&](const Racer& racer) {
                                return racer.racing && racer.progress > player->progress;
                            }));
        view.player_bar = player->bar;
        view.player_distance = length(player->position - driver.position);
    }
    const auto player_can_fire = [&](std::size_t trigger) {
        // The lookup cannot fail, since feel_cars has made an entry for every racer earlier in
        // this step.
        return view.player && cars_.at(*view.player).presence.has(trigger);
    };
    if (const auto fired = ai->act(view, possible, player_can_fire)) fire(*fired);
}

void Decider::fire_automatically(Step& step, const Racer& racer, std::span<const std::size_t> candidates) {
    for (const std::size_t index : candidates) {
        const Trigger& trigger = step.library.triggers[index];
        const std::size_t definition = *triggers_[index].definition;
        const auto owner = owner_of(definition);
        // A play without an owner is open to everyone. Otherwise its owner needs one switch of the
        // trigger and all others need the second.
        const bool is_permitted =
            !owner || (*owner == racer.key ? trigger.enable_for_owning_player : trigger.enable_for_opponents);
        const bool is_automatic = trigger.auto_trigger || forced.contains(step.library.definitions[definition].id_crc);
        // Neither the bar nor eligible is asked here, and nothing is charged.
        if (is_permitted && is_automatic) add(step, racer, index);
    }
}

// False when the same thing has just been set off: the first in race order has it.
bool Decider::add(Step& step, const Racer& owner, std::size_t trigger) {
    const TriggerInfo& info = triggers_[trigger];
    // Both the definition and the list of timelines must be equal, so two triggers may start
    // different parts of one play in the same step.
    const bool is_taken = std::ranges::any_of(step.starts, [&](const Start& start) {
        return start.definition == *info.definition && triggers_[start.trigger].timelines == info.timelines;
    });
    if (!is_taken) step.starts.push_back({owner.key, trigger, *info.definition});
    return !is_taken;
}

// ---- Who would be hit

const Decider::Arrivals& Decider::arrivals(Step& step, std::size_t trigger) const {
    // Worked out once for each trigger and step, however many drivers ask. References into a map
    // stay good when more triggers are added.
    const auto [entry, is_new] = step.arrivals.try_emplace(trigger);
    if (!is_new) return entry->second;
    const TriggerInfo& info = triggers_[trigger];
    for (const Racer& racer : step.racers) {
        // Added before the lane is asked, so that entry i belongs to racer i even when it stays
        // empty.
        std::optional<Reach>& reach = entry->second.emplace_back();
        const auto link = lane->locate_point(racer.position);
        if (!link) continue;
        // The car is made wider by a margin, so near passes count as reached. Callers must have
        // checked that there is a lane.
        reach = estimate::estimate(
            *lane, {*link, racer.position, racer.speed, racer.target_speed, racer.radius + estimate_margin},
            info.danger_zones);
    }
    return entry->second;
}

bool Decider::stands_in_zone(const Racer& racer, std::size_t trigger) const {
    return std::ranges::any_of(triggers_[trigger].zones,
                               [&](const Zone& zone) { return zone.is_below(racer.position); });
}

bool Decider::has_victim(Step& step, const Racer& firing, std::size_t trigger) const {
    const auto is_other = [&](const Racer& racer) { return racer.key != firing.key; };
    // Without a lane nothing can be foretold, so only cars that are in a zone right now count.
    if (!lane) {
        return std::ranges::any_of(
            step.racers, [&](const Racer& racer) { return is_other(racer) && stands_in_zone(racer, trigger); });
    }
    const Arrivals& arrive = arrivals(step, trigger);
    bool is_any_hit = false;
    for (std::size_t i = 0; i < arrive.size(); ++i) {
        if (!arrive[i]) continue;
        const Racer& racer = step.racers[i];
        if (!is_other(racer)) {
            // With self_check a play that would reach the firing car is refused, whoever else it
            // hits.
            if (self_check) return false;
            continue;
        }
        // A car with equal progress counts as behind. If either of the two is not racing, the
        // order means nothing and the car counts as a victim.
        const bool is_behind = racer.racing && firing.racing && !(racer.progress > firing.progress);
        // The loop goes on after a hit, because the firing car may come later in the list and
        // still forbid it.
        is_any_hit |= count_behind || !is_behind;
    }
    return is_any_hit;
}

// For computer's drivers, a car has to be in a zone for a good part of the time that it is dangerous.
std::vector<std::uint64_t> Decider::reached_cars(Step& step, std::size_t trigger) const {
    std::vector<std::uint64_t> cars;
    for (std::size_t i = 0; i < step.racers.size(); ++i) {
        const Racer& racer = step.racers[i];
        if (!lane) {
            if (stands_in_zone(racer, trigger)) cars.push_back(racer.key);
            continue;
        }
        const auto& reach = arrivals(step, trigger)[i];
        if (!reach) continue;
        // The index fits because the estimate was made with this same list of zones.
        const DangerZone& zone = triggers_[trigger].danger_zones[reach->zone];
        const float window = zone.to - zone.from;  // s
        // The share needed grows from 0 for windows up to 2 s to 0.4 from 6 s on. A window of 4 s
        // needs 0.5 × 0.4 = 0.2 of it, so 0.8 s in the zone.
        if (reach->time / window >= std::clamp((window - 2) * 0.25f, 0.0f, 1.0f) * 0.4f) cars.push_back(racer.key);
    }
    return cars;
}

// ---- Questions

selffire::Again Decider::state_of(const Library& library, std::size_t definition) const {
    const auto& uses = library.definitions[definition].timelines;
    std::size_t spent = 0;
    for (const auto& use : uses) {
        const auto part = parts_.find({definition, use.id_crc});
        if (part == parts_.end()) continue;
        // One timeline still in use is enough to make the whole definition wait.
        if (!part->second.is_spent) return selffire::Again::NotYet;
        ++spent;
    }
    // Only a definition with all its timelines spent is over for good. Without the test for empty,
    // one with no timelines would count as spent, since 0 equals 0.
    return !uses.empty() && spent == uses.size() ? selffire::Again::Never : selffire::Again::Now;
}

std::optional<std::uint64_t> Decider::owner_of(std::size_t definition) const {
    // release leaves owners_ alone, so a play keeps its last owner after it has ended, and
    // fire_automatically goes by him.
    const auto owner = owners_.find(definition);
    return owner == owners_.end() ? std::nullopt : std::optional(owner->second);
}

std::vector<std::size_t> Decider::presence(std::uint64_t car) const {
    const auto state = cars_.find(car);
    // A car that no step has seen yet is in no trigger.
    return state == cars_.end() ? std::vector<std::size_t>() : state->second.presence.triggers();
}

}  // namespace qv_powerplay
