#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "qv-powerplay/bar.hpp"
#include "qv-powerplay/effects.hpp"
#include "qv-sandbox/sim.hpp"

// Races in which drivers fill a power bar by driving well, and spend it on the level's power plays.
namespace qv_sandbox {

using qv_powerplay::Racer;

// What such a race is played by.
struct PowerplayRules {
    qv_powerplay::AiLogic ai;
    qv_powerplay::Scoring scoring;
    qv_ai::DifficultySetting difficulty;

    // `difficulty` is the number of one of the game's difficulty files, 0 to 4. The error is for people.
    static std::expected<PowerplayRules, std::string> load(const ArkSource& resident,
                                                           const qv_powerplay::Library& library,
                                                           std::size_t difficulty);
};

// The drivers of such a race with their bars, the player's first.
class PowerplayDrivers {
public:
    PowerplayDrivers(const qv_powerplay::Scoring& scoring, const qv_ai::DifficultySetting& difficulty,
                     std::size_t count)
        : bars_(count), scoring_(scoring), difficulty_(difficulty) {}

    // After each tick of the race: fills the bars, has the power plays step, and takes from the bars what that cost.
    qv_powerplay::Output tick(Sim& sim, qv_powerplay::Powerplays& powerplays);

    // The parts of `tick` before and after the power plays' own step. There are no racers without cars to race with.
    std::vector<Racer> prepare(const Sim& sim, qv_powerplay::Powerplays& powerplays);
    void finish(Sim& sim, qv_powerplay::Powerplays& powerplays, const qv_powerplay::Output& output);

    float power(std::size_t driver) const { return bars_[driver].level; }  // 0 to 100

    // Everything that has been set off.
    struct Fired {
        std::string name;
        std::uint64_t tick;   // of the race
        std::uint64_t owner;  // the driver's number, 0 for the player
        std::size_t definition;
    };
    const std::vector<Fired>& fired() const { return fired_; }

private:
    void fill(const Sim& sim, std::vector<Racer>& racers, std::size_t driver);
    void pay(std::uint64_t driver, float cost);

    std::vector<qv_powerplay::Bar> bars_;
    std::vector<qv_math::V3> previous_;  // where they were a tick ago
    std::vector<Fired> fired_;
    qv_powerplay::Scoring scoring_;
    qv_ai::DifficultySetting difficulty_;
};

// A whole race for power bars: the level's power plays and the drivers who set them off. It needs a simulation with
// computer drivers, and always the same one.
struct PpRace {
    qv_powerplay::Powerplays powerplays;
    PowerplayDrivers drivers;

    // `difficulty` is that of PowerplayRules. The error is for people.
    static std::expected<PpRace, std::string> create(const Archives& archives, const Options& options,
                                                     std::size_t difficulty, const Sim& sim);

    qv_powerplay::Output tick(Sim& sim) { return drivers.tick(sim, powerplays); }  // after each tick of the race
};

namespace pp_race {

// The road by which power plays foresee who arrives where, and how far the race has come.
void take_road(const Sim& sim, qv_powerplay::Decider& decider);

// What moves now no longer stands there: its remains leave the race's world.
void release_rest(Sim& sim, const qv_powerplay::Output& output);

// All cars of a race as the power plays see them, with empty bars and no wishes. Without a track they have no progress.
std::vector<Racer> racers(const Sim& sim);

// Their bodies, in the same order.
std::vector<qv_physics::BodyId> bodies(const Sim& sim);

// The game's archive holds several texts that say how likely drivers are to set off power plays, one for each track,
// and one that says what fills their bars. Their names tell nothing: they are known by what stands in them.
struct Texts {
    std::optional<std::string> chances;  // the one that names most of the level's power plays
    std::optional<std::string> scoring;
};
Texts setup_texts(const ArkSource& archive, const qv_powerplay::Library& library);

}  // namespace pp_race
}  // namespace qv_sandbox
