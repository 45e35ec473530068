#include <benchmark/benchmark.h>

#include "qv-sandbox/testing/demo_race.hpp"

namespace qv_sandbox {
namespace {

const Options eight_cars{.ai = AiOptions{.count = 7}, .laps = Options::no_lap_limit};

// A tick in the middle of a race. "times_real_time" tells how many such races one core can run at once.
void Tick(benchmark::State& state) {
    Sim sim = demo_sim(eight_cars);
    while (sim.ticks() < 1000) sim.tick({});
    for (auto _ : state) sim.tick({});
    state.counters["times_real_time"] =
        benchmark::Counter(static_cast<double>(state.iterations()) / 60, benchmark::Counter::kIsRate);
}
BENCHMARK(Tick)->Unit(benchmark::kMicrosecond);

void Load(benchmark::State& state) {
    demo_game();
    for (auto _ : state) benchmark::DoNotOptimize(demo_sim(eight_cars));
}
BENCHMARK(Load)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace qv_sandbox
