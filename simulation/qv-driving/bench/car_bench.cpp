#include <benchmark/benchmark.h>

#include <cstdlib>
#include <new>

#include "../tests/test_track.hpp"

// Counts every allocation of the program.
static std::size_t allocations = 0;

[[gnu::noinline]] void* operator new(std::size_t size) {
    ++allocations;
    if (void* memory = std::malloc(size)) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
    std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept {
    std::free(memory);
}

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
        const std::size_t before = allocations;
        state.ResumeTiming();
        track.status = track.car.update(track.world, controls, track);
        allocated += allocations - before;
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
    const std::size_t before = allocations;
    for (auto _ : state) track.tick(controls);
    state.counters["allocations"] = static_cast<double>(allocations - before);
}
BENCHMARK(tick_one_car)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace qv_driving
