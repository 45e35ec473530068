// A big explosion: 10,000 particles, moved in each tick and sorted for each frame.

#include <benchmark/benchmark.h>

#include "qv-particles/sim.hpp"

namespace {

using namespace qv_particles;

constexpr std::uint32_t count = 10000;

System explosion() {
    // Rises from 0.5 to 1 in the first fifth of a life, stays there until 0.6 and goes on to 2 at
    // the end; at 0.8 it is 1.5.
    constexpr Envelope life{0.5f, 1, 2, 0.2f, 0.6f, 1};
    // A life of a million seconds keeps particles from dying during the measurement, so each step
    // has the same work.
    Params smoke{.name = "smoke",
                 .life_span = 1e6f,
                 .emitter_volume_type = VolumeType::Sphere,
                 .emitter_volume = {30, 30, 30},
                 .initial_velocity_base = 5,
                 .spread = {1, 1},
                 .size_range_x = {1, 2},
                 .size_range_y = {1, 2},
                 .acceleration = {0, 0.01f, 0},
                 .drag = -0.1f,
                 .drag_direction = {1, 1, 1},
                 .size_envelope_x = life,
                 .size_envelope_y = life,
                 .rotation_envelope = life,
                 .alpha_envelope = life,
                 .emissivity_envelope = life,
                 .colour = {life, life, life},
                 .fade_in_distance = 100,
                 .fade_out_distance = 200};
    System system({smoke}, count);
    system.burst(0, 1, {}, {}, count);
    return system;
}

void tick(benchmark::State& state) {
    System system = explosion();
    for (auto _ : state) system.step();
    // Had particles died, the later steps would have been cheaper and the time would mean nothing.
    if (system.particle_count() != count) state.SkipWithError("particles are gone");
}
BENCHMARK(tick)->Unit(benchmark::kMicrosecond);

void frame(benchmark::State& state) {
    // Never stepped: only the camera changes, so the time is that of making the sprites.
    const System system = explosion();
    float x = 50;
    for (auto _ : state) {
        // A new place each time changes the distances to the particles, by which they are sorted
        // and faded.
        x += 0.5f;  // a moving camera
        benchmark::DoNotOptimize(system.sprites({x, 2, 40}));
    }
}
BENCHMARK(frame)->Unit(benchmark::kMicrosecond);

}  // namespace
