#include <benchmark/benchmark.h>

#include "hkx/reflect.hpp"
#include "writers/level_collision.hpp"

namespace {

// What a race does with a level's collision file: from its bytes to the vertices and indices of 100,000 triangles.
void read_mesh(benchmark::State& state) {
    demo::CollisionSubpart ground;
    ground.grid({0, 0, 0}, {1000, 0, 0}, {0, 0, 1000}, 224);
    const demo::Bytes file = demo::level_collision({ground});
    std::size_t triangles = 0;
    for (auto _ : state) {
        const auto pack = hkx::Packfile::parse(file);
        const auto reflection = hkx::reflect::Reflection::from_packfile(*pack);
        const auto mesh = reflection->decode_object(*pack, *pack->first_object("HavokMaterialExport"));
        triangles = mesh->array("Indices")->integers().size() / 3;
        benchmark::DoNotOptimize(mesh->array("Vertices")->floats().data());
    }
    state.counters["triangles"] = static_cast<double>(triangles);
}
BENCHMARK(read_mesh)->Unit(benchmark::kMillisecond);

}  // namespace
