// What a large level costs to load, and to ask for the way.
#include <benchmark/benchmark.h>

#include <cmath>

#include "qv-physics/world.hpp"

namespace qv_physics {
namespace {

constexpr int side = 224;  // cells of the ground along x and z: 100,352 triangles
constexpr float cell = 3;  // m

float height(float x, float z) {
    return 2 * std::sin(x * 0.01f) * std::sin(z * 0.013f);
}

Mesh ground() {
    std::vector<V3> vertices;
    for (int z = 0; z <= side; ++z) {
        for (int x = 0; x <= side; ++x) {
            const V3 place{static_cast<float>(x) * cell, 0, static_cast<float>(z) * cell};
            vertices.push_back({place.x, height(place.x, place.z), place.z});
        }
    }
    std::vector<Mesh::Triangle> triangles;
    for (std::uint32_t z = 0; z < side; ++z) {
        for (std::uint32_t x = 0; x < side; ++x) {
            const std::uint32_t corner = z * (side + 1) + x;
            triangles.push_back({corner, corner + side + 1, corner + 1});
            triangles.push_back({corner + 1, corner + side + 1, corner + side + 2});
        }
    }
    return {std::move(vertices), std::move(triangles)};
}

// The ground with loose boxes lying about on it.
void add_level(World& world, const SharedMesh& mesh, std::int64_t props) {
    world.add_body({.shape = {mesh}, .friction = 0.5f, .filter_info = CollisionFilter::mesh_decides});
    const auto row = static_cast<std::int64_t>(std::ceil(std::sqrt(static_cast<double>(props))));
    const float spacing = cell * side / static_cast<float>(row + 1);
    for (std::int64_t index = 0; index < props; ++index) {
        const float x = spacing * static_cast<float>(index % row + 1);
        const float z = spacing * static_cast<float>(index / row + 1);
        world.add_body({.shape = {Box{{0.4f, 0.5f, 0.3f}}},
                        .transform = {{}, {x, height(x, z) + 0.55f, z}},
                        .motion = MotionType::Dynamic,
                        .mass = 20,
                        .friction = 0.5f,
                        .filter_info = 2});
    }
}

void build_ground(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(ground());
}
BENCHMARK(build_ground)->Unit(benchmark::kMillisecond);

void load_props(benchmark::State& state) {
    const auto mesh = std::make_shared<const Mesh>(ground());
    for (auto _ : state) {
        World world;
        add_level(world, mesh, state.range(0));
        world.step();
    }
}
BENCHMARK(load_props)->Arg(300)->Arg(3000)->Arg(10000)->Unit(benchmark::kMillisecond);

void cast_ray_down(benchmark::State& state) {
    World world;
    add_level(world, std::make_shared<const Mesh>(ground()), state.range(0));
    for (auto _ : state) benchmark::DoNotOptimize(world.cast_ray({100, 9, 100}, {100, -9, 100}, 8));
}
BENCHMARK(cast_ray_down)->Arg(0)->Arg(300)->Arg(3000)->Unit(benchmark::kNanosecond);

void update_phantoms(benchmark::State& state) {
    World world;
    add_level(world, std::make_shared<const Mesh>(ground()), state.range(0));
    for (int car = 0; car < 8; ++car) {
        const V3 place{50.0f * static_cast<float>(car + 1), 0, 100};
        world.add_phantom(Aabb{place, place}.widened(3), 8);
    }
    for (auto _ : state) world.update_phantoms();
}
BENCHMARK(update_phantoms)->Arg(300)->Arg(3000)->Unit(benchmark::kNanosecond);

}  // namespace
}  // namespace qv_physics
