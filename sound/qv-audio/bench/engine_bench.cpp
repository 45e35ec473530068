/*
 * Measures what the grain engine and the mixer cost, in blocks of a sixtieth of a second at 48000
 * Hz. Both benchmarks prepare their sounds first and render some blocks unmeasured. Then they note
 * the allocation counter, run the timed loop and report how far the counter rose, next to the
 * share of a core that is used.
 */
#include <benchmark/benchmark.h>

#include <cmath>

#include "qv-audio/grain.hpp"
#include "qv-audio/mixer.hpp"
#include "qv-audio/synth.hpp"
#include "qv-base/testing/allocations.hpp"
#include "writers/engine_bank.hpp"

namespace qv_audio {
namespace {

// The player's engine through a race, a sixtieth of a second at a time. All of it runs on the thread that feeds the
// sound card, where nothing may be allocated.
void render_engine(benchmark::State& state) {
    demo::EngineBank bank;
    for (int i = 0; i < 300; ++i) {
        // One cycle is two turns of the engine, so 120 / rpm seconds. The revs rise from 1000 to
        // 6000 over the 300 cycles, and their length falls from 0.12 s to 0.02 s.
        const std::vector<float> cycle(120 * demo::EngineBank::sample_rate / (1000 + 5000 * i / 299), 0.1f);
        bank.under_load.push_back({cycle, cycle});
        bank.without_load.push_back({cycle, cycle});
    }
    bank.idling_exhaust = bank.idling_engine = std::vector<float>(5000, 0.1f);
    bank.shots = {{2, std::vector<float>(5000, 0.1f)}};
    constexpr std::uint32_t rate = 48000;
    GrainEngine engine = *GrainEngine::from_murel_bytes(demo::engine_bank::write(bank), rate);

    std::vector<float> sound(rate / 60);
    int tick = 0;
    const auto play = [&] {
        GrainDrive drive;
        drive.rpm = 0.5f + 0.5f * std::sin(static_cast<float>(tick) * 0.01f);
        drive.load = static_cast<float>(tick % 7) / 7;
        // The tick moves on in the last initializer, after revs and load have used it. A shot is
        // enabled on one tick in 20, three times a second.
        drive.shots[2] = {.gain = 1, .kind = 2, .direct_gain = 1, .enabled = tick++ % 20 == 0};
        engine.drive(drive);
        engine.render_driven(sound);
    };
    // About 33 seconds of sound go by first, so that memory taken at the beginning does not count.
    for (int i = 0; i < 2000; ++i) play();
    const std::uint64_t before = qv_base::allocations;
    for (auto _ : state) play();
    state.counters["allocations"] = static_cast<double>(qv_base::allocations - before);
    // Iterations / 60 are the seconds of sound made. The flags divide them by the time spent and
    // invert the result: 0.5 ms a block gives 0.0005 * 60 = 0.03 of a core.
    state.counters["share_of_a_core"] = benchmark::Counter(static_cast<double>(state.iterations()) / 60,
                                                           benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}
BENCHMARK(render_engine)->Unit(benchmark::kMicrosecond);

// A full race: 60 voices of all speeds, and the limiter at work.
void render_mix(benchmark::State& state) {
    constexpr std::uint32_t rate = 48000;
    Mixer mixer(rate);
    // The argument chooses the case: 0 runs without the limiter, 1 with it.
    if (state.range(0) != 0) mixer.set_limiter(Limiter(rate, true));
    const Clip hum = synth::engine_loop(rate);
    for (int i = 0; i < 60; ++i)
        mixer.play(hum,
                   {.gain = 0.1f, .pan = static_cast<float>(i) / 30 - 1, .pitch = 0.7f + 0.01f * static_cast<float>(i)},
                   true);
    // Room for both channels: 2 * 48000 / 60 = 1600 values.
    std::vector<float> block(2 * rate / 60);
    mixer.render(block);
    const std::uint64_t before = qv_base::allocations;
    for (auto _ : state) mixer.render(block);
    state.counters["allocations"] = static_cast<double>(qv_base::allocations - before);
    state.counters["share_of_a_core"] = benchmark::Counter(static_cast<double>(state.iterations()) / 60,
                                                           benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}
BENCHMARK(render_mix)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace qv_audio
