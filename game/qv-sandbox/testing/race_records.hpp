#pragma once

#include <algorithm>
#include <cstdint>
#include <set>
#include <vector>

#include "qv-sandbox/sim.hpp"

// How the computer's drivers fare in a race.
namespace qv_sandbox {

// One car, until its finish.
struct RaceRecord {
    std::vector<std::uint32_t> lap_ticks;
    std::uint64_t ticks = 0;
    std::uint64_t beside_road = 0;    // ticks of those
    std::uint32_t put_back = 0;       // times
    std::set<qv_ai::Index> sections;  // of the road, on which it was

    void watch(const qv_ai::Lane& lane, const Race& race, const V3& origin) {
        constexpr float jump = 5;  // m in a tick: no car is that fast
        if (race.phase == Race::Phase::Finished) return;
        if (ticks++ > 0 && length(origin - origin_) > jump) ++put_back;
        const auto link = lane.locate_point(origin);
        if (link) sections.insert(lane.link(*link).section);
        if (!link) ++beside_road;
        origin_ = origin;
    }

private:
    V3 origin_;
};

// Runs a race until all have finished, or for so many ticks. The first record is that of the player's car.
inline std::vector<RaceRecord> run_race(Sim& sim, std::uint64_t most_ticks) {
    const auto& opponents = sim.ai->cars;
    const auto is_racing = [](const Race& race) { return race.phase != Race::Phase::Finished; };
    std::vector<RaceRecord> records(opponents.size() + 1);
    while (sim.ticks() < most_ticks &&
           (is_racing(*sim.race) || std::ranges::any_of(opponents, is_racing, &AiCar::race))) {
        sim.tick({});
        const qv_ai::Lane& lane = sim.ai->shared.lane;
        records[0].watch(lane, *sim.race, sim.car.origin(sim.level.world));
        for (std::size_t i = 0; i < opponents.size(); ++i)
            records[i + 1].watch(lane, opponents[i].race, opponents[i].car.origin(sim.level.world));
    }
    records[0].lap_ticks = sim.race->lap_ticks;
    for (std::size_t i = 0; i < opponents.size(); ++i) records[i + 1].lap_ticks = opponents[i].race.lap_ticks;
    return records;
}

}  // namespace qv_sandbox
