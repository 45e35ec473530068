/*
 * Measures how fast the machine runs scripts, and how long it takes to tick and to render movies
 * that are built in memory. Each benchmark makes a movie with MovieTags, loads the parsed form
 * into one Vm and only then enters the timed loop, so building and loading are not timed. That Vm
 * serves all iterations of the loop, so what scripts leave in their variables carries over from
 * one to the next.
 */
#include <benchmark/benchmark.h>

#include "../tests/testing.hpp"

namespace qv_gfx_vm {
namespace {

using demo::MovieTags;

// How many actions a second the machine runs in a function that is called again and again.
void run(benchmark::State& state, std::string_view source) {
    MovieTags child;
    child.frame();
    MovieTags movie;
    movie.sprite(1, child);
    for (std::uint16_t i = 0; i < 100; ++i)
        movie.place({.depth = static_cast<std::uint16_t>(i + 1), .character = 1, .name = "clip" + std::to_string(i)});
    Vm vm;
    vm.load(parsed(movie.run(source).frame()));
    std::uint64_t actions = 0;
    for (auto _ : state) {
        if (!vm.invoke("run")) state.SkipWithError("the script failed");
        actions += vm.account.steps();
    }
    // The sum covers all iterations, and kIsRate divides it by the measured time.
    state.counters["actions"] = benchmark::Counter(static_cast<double>(actions), benchmark::Counter::kIsRate);
}

BENCHMARK_CAPTURE(run, registers,
                  "function run() { var s = 0; for (var i = 0; i < 50000; i++) s = s + i * 3 % 7; return s; }")
    ->Unit(benchmark::kMillisecond);
// The inner function is never called; its presence is the only difference from the script above.
BENCHMARK_CAPTURE(run, named_locals,
                  "function run() { var inner = function() {}; var s = 0;"
                  " for (var i = 0; i < 50000; i++) s = s + i * 3 % 7; return s; }")
    ->Unit(benchmark::kMillisecond);
// The same sum, but s and i are declared outside run().
BENCHMARK_CAPTURE(run, clip_variables,
                  "var s = 0; var i = 0; function run() { s = 0; for (i = 0; i < 50000; i++) s = s + i * 3 % 7; }")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run, small_calls,
                  "function add(a, b) { return a + b; }"
                  "function run() { var s = 0; for (var i = 0; i < 50000; i++) s = add(s, i); return s; }")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run, members,
                  "function run() { var o = {x: 1, y: 2}; for (var i = 0; i < 50000; i++) o.x = o.x + o.y; }")
    ->Unit(benchmark::kMillisecond);

// A head-up display: one tick of 100 clips that each move and count.
void tick_display(benchmark::State& state) {
    MovieTags dial;
    // When value is 70, w folds back to 30, so _x is 60, _alpha is 80 and the loop makes v 100.
    // From value 6 on, v is above 10 and the label is written too.
    dial.run(
            "var value = 0; function onEnterFrame() { this.value += 1; var v = this.value; var w = v % 100;"
            " if (w > 50) w = 100 - w; this._x = w * 2; this._alpha = 50 + w;"
            " for (var i = 0; i < 2; i++) { v = v + i * w; } if (v > 10) this.label = 'a'; }")
        .frame();
    MovieTags movie;
    movie.sprite(1, dial);
    for (std::uint16_t i = 0; i < 100; ++i)
        movie.place({.depth = static_cast<std::uint16_t>(i + 1), .character = 1, .name = "clip" + std::to_string(i)});
    Vm vm;
    vm.load(parsed(movie.frame()));
    for (auto _ : state) vm.tick();
    state.counters["actions"] = static_cast<double>(vm.account.steps());
}
BENCHMARK(tick_display)->Unit(benchmark::kMicrosecond);

void draw_display(benchmark::State& state) {
    MovieTags movie;
    movie.text_field(1, {.text = "300 km/h"});
    for (std::uint16_t i = 0; i < 300; ++i)
        movie.place({.depth = static_cast<std::uint16_t>(i + 1), .character = 1, .name = "text" + std::to_string(i)});
    Vm vm;
    vm.load(parsed(movie.frame()));
    // Nothing ticks between the calls. DoNotOptimize keeps the compiler from dropping the unused
    // result.
    for (auto _ : state) benchmark::DoNotOptimize(vm.render_nodes());
}
BENCHMARK(draw_display)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace qv_gfx_vm
