#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qv-powerplay/bodies.hpp"
#include "qv-powerplay/decision.hpp"
#include "qv-powerplay/runner.hpp"
#include "qv-powerplay/trigger.hpp"

namespace qv_powerplay {

// A power play that has just started.
struct Started {
    std::size_t trigger = 0;
    std::size_t definition = 0;
    std::size_t instance = 0;
};

// What a tick tells the race.
struct Output {
    std::vector<Started> started;
    std::vector<Event> events;
    std::vector<Piece> pieces;  // every model that a timeline shows now
    float player_cost = 0;      // what the player has to pay from his bar
};

// The power plays of one race, from a driver's decision to the bodies that fly about.
class Powerplays {
public:
    explicit Powerplays(std::shared_ptr<const Library> library);

    // One tick, between two steps of the world. Blasts push the given bodies: those of the cars.
    Output step(World& world, std::span<const Racer> racers, std::span<const BodyId> cars);

    const Library& library() const { return *library_; }
    const std::shared_ptr<const Library>& shared_library() const { return library_; }
    const Triggers& triggers() const { return triggers_; }

    Runner runner;  // one may also start a power play here, whatever the deciders say
    Decider decider;

private:
    struct Push {
        std::uint64_t due;  // tick
        const Area* area;
    };

    void start_decided(std::span<const Racer> racers, Output& output);
    void apply_events(std::span<const Event> events);
    void push_due(World& world, std::span<const BodyId> cars);
    void drive_bodies(World& world, std::span<const Piece> pieces);
    std::vector<Link> bind(World& world, const Piece& piece);
    void stop_ended(World& world, std::span<const Piece> pieces);

    std::shared_ptr<const Library> library_;
    Triggers triggers_;
    std::map<std::string, Area, std::less<>> areas_;  // by the name that timelines use
    std::vector<Push> pushes_;
    std::map<std::size_t, std::size_t> instance_triggers_;  // which trigger started an instance

    // The bodies of the pieces that are shown. Those of pieces that are no longer stay where they came to rest, until
    // the same effect of the same power play takes its place again.
    struct Effector {
        std::size_t definition, timeline, effect;
        auto operator<=>(const Effector&) const = default;
    };
    Effector effector_of(const EffectId& id) const {
        return {runner.definition_of(id.instance), id.timeline, id.effect};
    }
    std::map<EffectId, std::vector<Link>> links_;
    std::map<Effector, std::vector<Link>> ended_;
};

}  // namespace qv_powerplay
