#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "qv-career/outcome.hpp"
#include "qv-math/matrix.hpp"
#include "qv-sandbox/archives.hpp"
#include "qv-sandbox/options.hpp"
#include "qv-sandbox/race.hpp"

namespace qv_sandbox {

class Sim;

struct Placing {
    std::uint32_t place = 1;   // the player's
    std::uint32_t racers = 1;  // among so many

    static Placing in_order(std::span<const std::uint32_t> racers);  // the first one first

    // In the table of an event's results, where 0 is the leader's place.
    static Placing in_table(std::size_t place) {
        return {static_cast<std::uint32_t>(place) + 1, std::tuple_size_v<PlaceTable>};
    }
};

// What a game mode adds to a race. Each kind of mode is one implementation, in a file of its own; a plain race has
// none.
//
// Every call is given the race, and none may keep it, since it moves. It always has a track.
class EventRules {
public:
    virtual ~EventRules() = default;

    // The rules of the race's mode. Without one of their files it is a plain race. They may allow fewer opponents.
    static std::unique_ptr<EventRules> load(const Archives& archives, const Options& options,
                                            std::optional<AiOptions>& opponents);

    virtual void before_step(Sim&) {}   // in every tick, before anything moves
    virtual void tick(Sim& race) = 0;   // in every tick of the running race, after all have moved
    virtual void player_freed(Sim&) {}  // the player was wound back, or put on the road by other means than these rules

    virtual Placing placing(const Sim& race) const = 0;
    virtual std::optional<qv_career::career::Outcome> outcome(const Sim& race) const = 0;  // once the race is over
    virtual bool ends_by_laps() const { return false; }

    virtual std::vector<qv_math::M4> vehicles(const Sim&) const { return {}; }  // beside the racers' cars
    virtual EventHud hud(const Sim&) const { return {}; }
};

}  // namespace qv_sandbox
