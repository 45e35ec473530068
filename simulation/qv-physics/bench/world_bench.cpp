// What a large level costs to load, and to ask for the way.
#include <benchmark/benchmark.h>

#include <cmath>

#include "ground.hpp"
#include "qv-physics/broadphase.hpp"
#include "qv-physics/world.hpp"

namespace qv_physics {
namespace {

// With 224 cells the ground is 672 m wide.
constexpr float cell = 3;  // m

float height(float x, float z) {
    return 2 * std::sin(x * 0.01f) * std::sin(z * 0.013f);
}

Mesh ground() {
    return make_ground(0, cell, height);
}

// The ground with loose boxes lying about on it.
void add_level(World& world, const SharedMesh& mesh, std::int64_t props) {
    world.add_body({.shape = {mesh}, .friction = 0.5f, .filter_info = CollisionFilter::mesh_decides});
    // The smallest square grid that holds the props: 300 make rows of 18, and the spacing is 672 /
    // 19, about 35 m. Without props `row` is 0, but the loop that divides by it does not run.
    const auto row = static_cast<std::int64_t>(std::ceil(std::sqrt(static_cast<double>(props))));
    const float spacing = cell * ground_cells / static_cast<float>(row + 1);
    for (std::int64_t index = 0; index < props; ++index) {
        const float x = spacing * static_cast<float>(index % row + 1);
        const float z = spacing * static_cast<float>(index / row + 1);
        // The box is 0.5 m from centre to underside, so it starts 5 cm above the ground. The
        // slopes are gentle enough that no corner touches.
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
    // Made once outside the loop, so the cost of the mesh is left to build_ground. Making and
    // destroying the world is part of the time.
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
    // The ground is about 1.6 m high here, and the grids of 300 and 3000 props leave this spot
    // free, so the ray meets the ground and no box.
    for (auto _ : state) benchmark::DoNotOptimize(world.cast_ray({100, 9, 100}, {100, -9, 100}, 8));
}
BENCHMARK(cast_ray_down)->Arg(0)->Arg(300)->Arg(3000)->Unit(benchmark::kNanosecond);

// Eight cars go up and down over things that all lie at one height.
void broadphase_of_a_hilly_race(benchmark::State& state) {
    const auto box_at = [](const V3& place) { return Aabb{place, place}.widened(0.5f); };
    Broadphase broadphase;
    const auto props = static_cast<std::uint32_t>(state.range(0));
    for (std::uint32_t id = 0; id < props; ++id) {
        broadphase.add(id, box_at({static_cast<float>(id % 60) * 10, 0, static_cast<float>(id / 60) * 10}));
    }
    // Cars take the ids after the props. They must be added before the loop, as an update of an
    // unknown id is fatal.
    for (std::uint32_t car = 0; car < 8; ++car) broadphase.add(props + car, box_at({}));
    float way = 0;
    for (auto _ : state) {
        way += 0.5f;
        for (std::uint32_t car = 0; car < 8; ++car) {
            const float x = 300 + 290 * std::sin(way * 0.003f + static_cast<float>(car));
            // The lower end of a car's box swings between -0.5 and 1.5 m. On its way it passes the
            // upper ends of all the props, which lie together at 0.5 m.
            broadphase.update(props + car, box_at({x, 1 + std::sin(way * 0.2f), 50.0f * static_cast<float>(car)}));
        }
        // Updates only append to these lists, which would otherwise grow with every iteration.
        broadphase.added.clear();
        broadphase.removed.clear();
    }
}
BENCHMARK(broadphase_of_a_hilly_race)->Arg(2400)->Unit(benchmark::kMicrosecond);

void update_phantoms(benchmark::State& state) {
    World world;
    add_level(world, std::make_shared<const Mesh>(ground()), state.range(0));
    for (int car = 0; car < 8; ++car) {
        const V3 place{50.0f * static_cast<float>(car + 1), 0, 100};
        world.add_phantom(Aabb{place, place}.widened(3), 8);
    }
    // Nothing moves between the calls, so each one meets the same level.
    for (auto _ : state) world.update_phantoms();
}
BENCHMARK(update_phantoms)->Arg(300)->Arg(3000)->Unit(benchmark::kNanosecond);

}  // namespace
}  // namespace qv_physics
