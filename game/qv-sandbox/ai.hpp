#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-driving/car.hpp"
#include "qv-sandbox/archives.hpp"
#include "qv-sandbox/options.hpp"
#include "qv-sandbox/pilot.hpp"
#include "qv-sandbox/race.hpp"

namespace qv_sandbox {

// What a car does whose race is over: it brakes hard, and then stands.
inline constexpr CarControls out_of_race{.brake = 1, .handbrake = true};

// A computer-driven opponent.
struct AiCar {
    qv_driving::Car car;
    Pilot pilot;
    Race race;
    std::uint64_t slot = 0;               // of the start grid, from 0
    std::optional<std::uint64_t> finish;  // the tick on which it ended its race
    bool eliminated = false;              // by the rules: it brakes, and stays where it is
};

// How one racer stands. The player is number 0, the AI cars follow in their order.
struct Standing {
    std::optional<std::uint64_t> finish;  // the tick
    std::uint64_t racer = 0;
    float score = 0;  // m raced
};

// All computer drivers of a race: the opponents, who drive the player's model of car, and perhaps an autopilot for the
// player's own. They think on every second tick of a started race.
class Ai {
public:
    struct Grid {
        std::string_view level;
        char32_t subtrack;
        std::uint64_t player_slot;  // from 1; 0 is the first one, too
    };
    struct Model {
        std::string_view name;
        const qv_driving::CarSpec& spec;
    };

    // Puts the opponents on the places of the grid that the player leaves. The error is for people.
    static std::expected<Ai, std::string> create(const Archives& archives, const AiOptions& options, const Grid& grid,
                                                 const Model& car, std::uint32_t laps, const Track& track,
                                                 qv_physics::World& world);

    // The road as the drivers see it, with the sections that the subtrack closes.
    static std::expected<qv_ai::Lane, std::string> load_lane(const Archives& archives, std::string_view level,
                                                             char32_t subtrack);

    // Closes branches that lead over nothing wherever there is another way. Returns them.
    static std::vector<qv_ai::Index> close_groundless_branches(qv_ai::Lane& lane, const qv_physics::World& world);

    // Once per tick, after the world's step: thinks, and moves the opponents. `player` is how he stands now.
    void update(qv_physics::World& world, const qv_driving::MaterialMap& materials, const Track& track, bool started,
                std::uint64_t tick, const Standing& player, const qv_driving::Car& player_car);

    std::vector<Standing> standings(const Track& track, const Standing& player) const;  // best first

    // The autopilot's controls, and where it wants the player's car back on the road. Nothing without an autopilot.
    std::optional<CarControls> player_controls(const qv_physics::World& world, const qv_driving::Car& car,
                                               std::uint64_t tick, float score);
    std::optional<RespawnOrder> player_unstick(const qv_physics::World& world, const qv_driving::Car& car);

    std::optional<Pilot> autopilot;
    std::vector<AiCar> cars;
    AiShared shared;

private:
    explicit Ai(AiShared for_all) : shared(std::move(for_all)) {}

    void think(qv_physics::World& world, const Track& track, const Standing& player, const qv_driving::Car& player_car,
               std::size_t i);
    qv_ai::RaceProgress progress_of(const AiCar& car, std::uint64_t racer, const Track& track,
                                    const Standing& player) const;
    qv_ai::Traffic traffic_around(const qv_physics::World& world, const qv_driving::Car& player_car, std::size_t racer);
    void rank(const Track& track, const Standing& player, std::vector<Standing>& standings) const;
    void note_racers(const Track& track, const Standing& player);

    std::vector<std::optional<qv_ai::Rival>> racers_;  // by number, as of the last thinking tick

    // Working memory, so that thinking allocates nothing.
    std::vector<Standing> standings_;
    std::vector<qv_ai::ObstacleSource> others_;
};

}  // namespace qv_sandbox
