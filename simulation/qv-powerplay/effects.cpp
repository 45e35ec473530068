/*
 * Carries the power plays of a race through each tick, from the decision to start one to the
 * blasts and bodies that it sets loose in the world. In `step`, the decider's starts go to the
 * runner; the runner's events then reach the triggers and queue pushes, and its pieces drive
 * bodies. Each part uses what the parts before it left behind, so their order matters. Bodies are
 * bound when a piece first shows, halted when it is gone, and removed once the same effect is
 * bound again.
 */
#include "qv-powerplay/effects.hpp"

#include <algorithm>
#include <cmath>
#include <set>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_powerplay {

namespace {

// A sixtieth of a second: the step that the decider is given, and the unit in which delays are
// counted.
constexpr float tick_time = 0.016666668f;  // s

// The areas of a level are named "kind,place,name"; timelines use the last part.
std::map<std::string, Area, std::less<>> areas_of(const Library& library) {
    std::map<std::string, Area, std::less<>> areas;
    for (const auto& part : library.parts.areas) {
        const auto fields = qv_base::split(part.event_name, ',');
        // "a,b,c" is filed under "c". Parts with fewer than three fields or without a box are left
        // out, and an effect that names one pushes nothing.
        if (fields.size() < 3 || !part.area || !part.area->box_half_extents) continue;
        areas[std::string(fields[2])] = {.centre = part.area->position,
                                         .axes = part.area->rotation,
                                         .half_extents = *part.area->box_half_extents,
                                         .center_impulse = part.center_impulse,
                                         .boundary_impulse = part.boundary_impulse,
                                         .delay = part.delay};
    }
    return areas;
}

}  // namespace

// `library` is read before it is moved from; the members after `library_` read that instead.
// Members are initialised in the order of their declaration, so that order has to stay.
Powerplays::Powerplays(std::shared_ptr<const Library> library)
    : runner(library),
      decider(*library),
      library_(std::move(library)),
      triggers_(*library_),
      areas_(areas_of(*library_)) {}

Output Powerplays::step(World& world, std::span<const Racer> racers, std::span<const BodyId> cars) {
    Output output;
    start_decided(racers, output);
    auto [events, pieces] = runner.tick();
    apply_events(events);
    push_due(world, cars);
    drive_bodies(world, pieces);
    stop_ended(world, pieces);
    output.events = std::move(events);
    output.pieces = std::move(pieces);
    return output;
}

void Powerplays::start_decided(std::span<const Racer> racers, Output& output) {
    auto [starts, player_cost] = decider.step(*library_, triggers_, runner, racers, tick_time);
    output.player_cost = player_cost;
    for (const Start& start : starts) {
        const auto instance = runner.start(start.definition, library::timeline_ids(library_->triggers[start.trigger]));
        // A start that the runner turns down is told neither to the decider nor to the race.
        if (!instance) continue;
        decider.started(start, *instance);
        instance_triggers_[*instance] = start.trigger;
        output.started.push_back({start.trigger, start.definition, *instance});
    }
}

void Powerplays::apply_events(std::span<const Event> events) {
    for (const Event& event : events) {
        if (event.told) {
            const auto trigger = instance_triggers_.find(event.id.instance);
            // An instance that was started directly at the runner has no trigger here.
            triggers_.apply(*library_, *event.told,
                            trigger == instance_triggers_.end() ? std::nullopt : std::optional(trigger->second));
        }
        const Effect& effect = library_->timelines[event.id.timeline].effects[event.id.effect];
        if (event.kind != Event::Kind::Start || effect.type != EffectType::area_push) continue;
        const auto area = areas_.find(effect.event_name);
        if (area == areas_.end()) continue;
        // A delay of 0.5 s makes 30 ticks. Without a delay the push is due at once, and `push_due`
        // carries it out in this same step.
        const auto ticks = qv_base::to_int<std::uint64_t>(std::round(area->second.delay / tick_time));
        // The push points into `areas_`, which therefore must not lose entries while pushes wait.
        pushes_.push_back({runner.ticks() + ticks, &area->second});
    }
}

void Powerplays::push_due(World& world, std::span<const BodyId> cars) {
    const auto is_due = [&](const Push& push) { return push.due <= runner.ticks(); };
    for (const Push& push : pushes_) {
        if (is_due(push)) push.area->push(world, cars);
    }
    std::erase_if(pushes_, is_due);
}

void Powerplays::drive_bodies(World& world, std::span<const Piece> pieces) {
    for (const Piece& piece : pieces) {
        // No palette means no skeleton or no motion, so there is nothing to bind or drive.
        if (piece.pose->palette.empty()) continue;
        auto bound = links_.find(piece.id);
        if (bound == links_.end()) bound = links_.emplace(piece.id, bind(world, piece)).first;
        for (const Link& link : bound->second) link.drive(world, piece.pose->palette);
    }
}

std::vector<Link> Powerplays::bind(World& world, const Piece& piece) {
    const auto ended = ended_.find(effector_of(piece.id));
    // The old bodies have to go first, or they would stand in the world beside the new ones.
    if (ended != ended_.end()) {
        for (const Link& link : ended->second) world.remove_body(link.body);
        ended_.erase(ended);
    }
    // The model offset can be left out, as it changes the skin but not the palette.
    const Pose rest = library_->pose_at(*piece.effect->system, 0, {});
    return bodies::bind(world, *library_, *piece.effect->system, piece.transform, rest.palette);
}

void Powerplays::stop_ended(World& world, std::span<const Piece> pieces) {
    for (auto bound = links_.begin(); bound != links_.end();) {
        if (std::ranges::find(pieces, bound->first, &Piece::id) != pieces.end()) {
            ++bound;
            continue;
        }
        for (const Link& link : bound->second) world.set_velocity(link.body, {}, {});
        // The runner must still know the definition of an instance that has ended. Several
        // instances may leave bodies under one effector, hence the appending.
        auto& ended = ended_[effector_of(bound->first)];
        ended.insert(ended.end(), bound->second.begin(), bound->second.end());
        bound = links_.erase(bound);
    }
}

}  // namespace qv_powerplay
