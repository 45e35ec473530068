#include <benchmark/benchmark.h>

#include "qv-driving/level.hpp"
#include "writers/level_collision.hpp"

namespace {

// What the start of a race does with a level's collision file of 100,000 triangles.
void build_level(benchmark::State& state) {
    demo::CollisionSubpart ground;
    ground.grid({0, 0, 0}, {0, 0, 1000}, {1000, 0, 0}, 224);
    const demo::Bytes file = demo::level_collision({ground});
    std::size_t triangles = 0;
    for (auto _ : state) {
        const auto level = qv_driving::level::build({.meshes = {file}});
        triangles = level->stats.triangles;
    }
    state.counters["triangles"] = static_cast<double>(triangles);
}
BENCHMARK(build_level)->Unit(benchmark::kMillisecond);

}  // namespace
