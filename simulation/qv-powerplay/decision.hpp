#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-ai/lane.hpp"
#include "qv-powerplay/ai.hpp"
#include "qv-powerplay/runner.hpp"
#include "qv-powerplay/selffire.hpp"
#include "qv-powerplay/trigger.hpp"
#include "qv-powerplay/zones.hpp"

// Which power plays start, and who sets them off.
namespace qv_powerplay {

// A car, as the race tells of it in every tick. They stand in race order: the player first, then the computer's.
struct Racer {
    bool racing = true;     // false: `progress` means nothing
    float progress = 0;     // m raced
    std::uint64_t key = 0;  // 0 is the player's
    V3 position;
    float bar = 0;           // 0 to 100
    float speed = 0;         // m/s
    float target_speed = 0;  // m/s: what it is about to drive
    float radius = 0;        // m, added to every danger zone
    float skill = 0;         // 0 to 1, of a computer's driver
    float race_share = 0;    // 0 to 1: how much of the race he has driven
    bool is_player = false;
    bool wants_small = false;  // asks for a power play of level 1
    bool wants_big = false;    // asks for one of level 2 or 3
    bool has_finished = false;
};

// What power plays cost, and which are allowed.
struct Switches {
    std::array<float, 3> costs = {33, 66, 100};  // of the power bar, by level
    std::array<bool, 3> levels = {true, true, true};
    bool master = true;
    bool ordinary = true;
    bool route_changers = true;
    bool victims_not_required = false;
    bool gauge_gate = true;  // the player has to wait while RaceRules::gauge is full

    float cost(int level) const { return level >= 1 && level <= 3 ? costs[static_cast<std::size_t>(level) - 1] : 0; }
};

// What the race adds to that.
struct RaceRules {
    bool player_blocked = false;
    bool restricted = false;  // the player may only do what the next three allow
    bool allow_any = false;
    bool allow_level_1 = false;
    bool allow_higher = false;
    float gauge = 0;         // 0 to 1
    std::uint32_t lap = 0;   // the current one, from 0
    std::uint32_t laps = 0;  // 0: there is no last lap
    bool skip_footbridge = false;
};

struct Start {
    std::uint64_t owner = 0;  // the car that set it off
    std::size_t trigger = 0;
    std::size_t definition = 0;
};

class Decider {
public:
    explicit Decider(const Library& library);

    struct Decisions {
        std::vector<Start> starts;  // decided in the step before
        float player_cost = 0;      // of what the player has decided in this one
    };
    // Once per tick. Tell `started` of all that it returns and that is then started.
    Decisions step(const Library& library, const Triggers& triggers, const Runner& runner,
                   std::span<const Racer> racers, float dt);
    void started(const Start& start, std::size_t instance);

    bool available(std::size_t trigger) const;

    std::optional<std::uint64_t> owner_of(std::size_t definition) const;
    std::vector<std::size_t> presence(std::uint64_t car) const;  // the triggers that it is in

    // ---- For the race to set
    Switches switches;
    RaceRules rules;
    std::optional<AiLogic> ai;                // without it, computer's drivers do nothing
    std::optional<Starter> self_fire;         // needs the lane
    std::shared_ptr<const qv_ai::Lane> lane;  // without it, whoever stands in a danger zone counts as hit
    std::set<std::uint32_t> excluded;         // hashes of power plays that are never offered
    std::set<std::uint32_t> forced;           // hashes of those that go off wherever a car is in their trigger
    float estimate_margin = 0;                // m, added to every danger zone
    bool self_check = false;                  // nobody sets off what would hit himself
    bool count_behind = false;                // hitting a car further back counts, too

    // ---- For the race to read, of the last step
    struct Charge {
        std::uint64_t car;
        float cost;
    };
    std::vector<Charge> charges;  // what computer's drivers have to pay
    std::vector<Start> offers;    // what the player could set off, the small ones first

private:
    static constexpr std::uint64_t not_started = ~std::uint64_t{0};

    // What a trigger leads to.
    struct TriggerInfo {
        std::optional<std::size_t> definition;
        std::vector<std::uint32_t> timelines;  // ids
        std::vector<DangerZone> danger_zones;
        std::vector<Zone> zones;
    };

    // A timeline of a power play that is not free: it runs, or is spent for the rest of the race.
    struct Part {
        bool is_spent = false;
        std::uint64_t instance = not_started;
    };

    struct CarState {
        std::vector<std::size_t> inside;  // triggers whose boxes it is in, in ascending order
        Presence presence;
    };

    struct Step;  // what the parts of a step share

    void release(const Library& library, const Runner& runner);
    void take_pending(const Library& library, Decisions& decisions);
    void feel_cars(const Triggers& triggers, std::span<const Racer> racers, float dt);
    std::vector<Start> fire_by_route(const Library& library, std::span<const Racer> racers);
    selffire::Again state_of(const Library& library, std::size_t definition) const;

    std::vector<std::size_t> candidates(const Step& step, const Racer& racer) const;
    bool is_eligible(const Step& step, std::size_t trigger, float bar) const;
    void decide_for_player(Step& step, const Racer& player, std::span<const std::size_t> candidates);
    void decide_for_ai(Step& step, const Racer& driver, std::span<const std::size_t> candidates);
    void fire_automatically(Step& step, const Racer& racer, std::span<const std::size_t> candidates);
    bool add(Step& step, const Racer& owner, std::size_t trigger);

    bool player_may(int level) const;
    // How each racer would come through the danger zones.
    using Arrivals = std::vector<std::optional<Reach>>;
    const Arrivals& arrivals(Step& step, std::size_t trigger) const;
    bool stands_in_zone(const Racer& racer, std::size_t trigger) const;
    bool has_victim(Step& step, const Racer& firing, std::size_t trigger) const;
    std::vector<std::uint64_t> reached_cars(Step& step, std::size_t trigger) const;

    std::vector<TriggerInfo> triggers_;                            // by trigger
    std::map<std::pair<std::size_t, std::uint32_t>, Part> parts_;  // by power play and timeline id
    std::vector<Start> pending_;
    std::map<std::size_t, std::uint64_t> owners_;  // by power play
    std::map<std::uint64_t, CarState> cars_;       // by key
};

namespace decision {

// Whether a power play may be set off with that much in the bar.
bool eligible(const Switches& switches, const RaceRules& rules, float bar, int level, bool route_changing,
              bool not_active_on_last_lap, std::string_view name);

}  // namespace decision
}  // namespace qv_powerplay
