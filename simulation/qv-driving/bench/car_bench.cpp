#include <benchmark/benchmark.h>

#include "../tests/test_track.hpp"
#include "qv-base/testing/allocations.hpp"

namespace qv_driving {
namespace {

// One car that drives in circles on a level road: its vehicle model alone, with its rays, without the world's step.
void drive_one_car(benchmark::State& state) {
    TestTrack track;
    const CarControls controls{.steer = 0.3f, .throttle = 0.5f};
    track.run(300, controls);
    std::size_t allocated = 0;
    for (auto _ : state) {
        state.PauseTiming();
        track.world.step();
        const std::size_t before = qv_base::allocations;
        state.ResumeTiming();
        track.status = track.car.update(track.world, controls, track);
        allocated += qv_base::allocations - before;
    }
    state.counters["allocations"] = static_cast<double>(allocated);
    state.counters["mph"] = track.status.mph;
}
BENCHMARK(drive_one_car)->Unit(benchmark::kMicrosecond);

// The same with the step, as a race pays for it.
void tick_one_car(benchmark::State& state) {
    TestTrack track;
    const CarControls controls{.steer = 0.3f, .throttle = 0.5f};
    track.run(300, controls);
    const std::size_t before = qv_base::allocations;
    for (auto _ : state) track.tick(controls);
    state.counters["allocations"] = static_cast<double>(qv_base::allocations - before);
}
BENCHMARK(tick_one_car)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace qv_driving
