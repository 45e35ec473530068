/*
 * Measures what the drivers' thinking costs without the physics of a real race, and counts the
 * memory allocations made meanwhile. Toy cars on a ring road take turns: each gathers the others
 * as obstacles, thinks, drives and notes its new standing.
 */
#include <benchmark/benchmark.h>

#include "qv-base/testing/allocations.hpp"
#include "qv-sandbox/testing/toy_ring.hpp"

namespace qv_sandbox {
namespace {

// Eight toy cars race close together. Drivers think on every second tick, so a tick costs half of this.
void think_for_eight_cars(benchmark::State& state) {
    constexpr std::size_t cars = 8;
    // One step stands for two ticks of 1/60 s.
    constexpr float dt = 1.0f / 30;
    AiShared shared;
    shared.lane = lane::lane_from_lip(qv_level::track::parse_lip(demo::route::network(toy::ring())).value()).value();

    struct Racer {
        toy::Car car;
        Pilot pilot{0.8f};
        float distance = 300;  // m
    };
    std::vector<Racer> racers(cars);
    for (std::size_t i = 0; i < cars; ++i)
        racers[i].car.position = shared.lane.world({static_cast<qv_ai::Index>(i), i % 2 == 0 ? 0.3f : 0.7f, 0});

    std::vector<qv_ai::ObstacleSource> others;
    // Empty at first and filled as each car has its turn, so in the first step the early drivers
    // do not know all rivals yet.
    std::vector<std::optional<qv_ai::Rival>> standings(cars);
    const auto step = [&] {
        for (std::size_t i = 0; i < cars; ++i) {
            others.clear();
            for (std::size_t k = 0; k < cars; ++k) {
                if (k != i)
                    others.push_back({.id = static_cast<std::uint32_t>(k),
                                      .position = racers[k].car.position,
                                      .box = {{-1, 0, -2}, {1, 1, 2}}});
            }
            auto& [car, pilot, distance] = racers[i];
            car.drive(pilot.think(shared, car.motion(), {}, {others, standings, i}, distance), dt);
            distance += car.speed * dt;
            standings[i] = {distance, pilot.desired_offset()};
        }
    };
    // 300 steps are 10 s of driving. They fill the standings and let the vectors grow to their
    // full size before anything is counted.
    for (int warm_up = 0; warm_up < 300; ++warm_up) step();

    const std::size_t before = qv_base::allocations;
    for (auto _ : state) step();
    // The total over all measured steps, not the number per step.
    state.counters["allocations"] = static_cast<double>(qv_base::allocations - before);
}
BENCHMARK(think_for_eight_cars)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace qv_sandbox
