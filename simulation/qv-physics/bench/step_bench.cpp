/*
 * Times whole world steps for a level ground with resting props and circling cars. The same tick
 * runs for the warm-up and for the measurement, so the timed part starts with the world already in
 * motion. Besides the time, it reports how many allocations a tick makes.
 */
#include <benchmark/benchmark.h>

#include <cmath>

#include "ground.hpp"
#include "qv-base/testing/allocations.hpp"
#include "qv-physics/world.hpp"

namespace qv_physics {
namespace {

// Level, 600 m wide.
Shape ground() {
    const auto level = [](float, float) { return 0.0f; };
    return {std::make_shared<const Mesh>(make_ground(-300, 600.0f / ground_cells, level))};
}

// Every third prop is a box, a barrel or a cone-like hull; they lie on the ground.
Shape prop(int index) {
    // The hull is built once and copied from then on. Like the box and the cylinder it reaches 0.4
    // m below its centre, so one height fits all three.
    static const Shape hull = *Shape::hull(std::vector<V3>{
        {-0.3f, -0.4f, -0.3f}, {0.3f, -0.4f, -0.3f}, {0.3f, -0.4f, 0.3f}, {-0.3f, -0.4f, 0.3f}, {0, 0.4f, 0}});
    if (index % 3 == 0) return {Box{{0.4f, 0.4f, 0.4f}}};
    if (index % 3 == 1) return {Cylinder{0.4f, 0.3f}};
    return hull;
}

void run_race(benchmark::State& state, const WorldSettings& settings) {
    World world(settings, CollisionFilter::shipped());
    world.add_body({.shape = ground(), .friction = 0.5f, .filter_info = CollisionFilter::mesh_decides});

    const auto props = static_cast<int>(state.range(0));
    for (int index = 0; index < props; ++index) {
        // Rows of 60, 9.6 m apart. Prop 125 is in column 5 of row 2, at x = -242 and z = -270.8.
        const V3 place{static_cast<float>(index % 60) * 9.6f - 290, 0.4f, static_cast<float>(index / 60) * 9.6f - 290};
        world.add_body({.shape = prop(index),
                        .transform = {{}, place},
                        .motion = MotionType::Dynamic,
                        .mass = 20,
                        .friction = 0.5f,
                        .filter_info = 2});
    }
    // Cars hang on their wheels, a little above the ground, and go round in circles.
    std::vector<BodyId> cars;
    const auto car_count = static_cast<int>(state.range(1));
    for (int index = 0; index < car_count; ++index) {
        // The underside is at 0.8 - 0.5 = 0.3 m, clear of the ground.
        cars.push_back(world.add_body({.shape = {Box{{0.9f, 0.5f, 2.1f}}},
                                       .transform = {{}, {static_cast<float>(index) * 10 - 40, 0.8f, 0}},
                                       .motion = MotionType::Dynamic,
                                       .mass = 1500,
                                       .filter_info = 3,
                                       .ccd = true}));
        // A value of 0 is not the same as no value: the car then has no downward acceleration,
        // where an empty one would leave it to the world's gravity.
        world.set_undo_gravity(cars.back(), 0.0f);
    }
    float heading = 0;
    const auto tick = [&] {
        heading += 0.01f;
        for (const BodyId car : cars) {
            // Set anew in each tick, so that what a car hits cannot slow it for good. At 60 ticks
            // a second the turn of 0.6 rad/s matches the 0.01 rad that `heading` gains.
            world.set_velocity(car, {60 * std::sin(heading), 0, 60 * std::cos(heading)}, {0, 0.6f, 0});
        }
        world.step();
    };
    // 700 ticks turn the heading by 7 rad, a little more than the 6.28 of a full circle.
    for (int warm_up = 0; warm_up < 700; ++warm_up) tick();  // one whole circle

    // Read after the warm-up, so that setting up the world does not count.
    const std::uint64_t allocated_before = qv_base::allocations;
    for (auto _ : state) tick();
    state.counters["allocations_per_tick"] = benchmark::Counter(
        static_cast<double>(qv_base::allocations - allocated_before), benchmark::Counter::kAvgIterations);
}

void race_tick(benchmark::State& state) {
    run_race(state, {});
}
// The first number becomes range(0), the props, and the second range(1), the cars.
BENCHMARK(race_tick)
    ->ArgNames({"props", "cars"})
    ->Args({0, 8})
    ->Args({300, 0})
    ->Args({300, 8})
    ->Args({600, 8})
    ->Args({1200, 8})
    ->Args({2400, 8})
    ->Unit(benchmark::kMicrosecond);

void race_tick_with_islands(benchmark::State& state) {
    WorldSettings settings;
    settings.island_pipeline = true;
    // The load of 300 props and 8 cars is also in race_tick, so the two results differ only by
    // this setting.
    run_race(state, settings);
}
BENCHMARK(race_tick_with_islands)->ArgNames({"props", "cars"})->Args({300, 8})->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace qv_physics
