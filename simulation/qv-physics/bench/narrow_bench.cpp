/*
 * Times the search for contacts between single props and a rolling mesh, the same for one box on
 * one triangle, and short rays down to the mesh. The places of the props are worked out before the
 * timed loop, which then goes round them, so that no single spot decides the result.
 */
#include <benchmark/benchmark.h>

#include <cmath>

#include "ground.hpp"
#include "qv-physics/narrow.hpp"
#include "qv-physics/ray_shape.hpp"

namespace qv_physics {
namespace {

// Gently rolling, 600 m wide.
const Shape& ground() {
    // Built by the first caller, outside its timed loop, and shared by the benchmarks that follow.
    static const Shape shape = [] {
        constexpr float cell = 600.0f / ground_cells;
        // The sine and cosine run over cell numbers, not metres: 0.3 per column makes a wave of
        // about 21 cells, or 56 m, along x.
        const auto height = [](float x, float z) {
            return 0.1f * std::sin((x + 300) / cell * 0.3f) * std::cos((z + 300) / cell * 0.2f);
        };
        return Shape{std::make_shared<const Mesh>(make_ground(-300, cell, height))};
    }();
    return shape;
}

// A prop that lies on the ground, at 300 places.
void prop_on_ground(benchmark::State& state, const Shape& prop, float height, const Quat& pose = {}) {
    std::vector<Tf> places;
    for (int i = 0; i < 300; ++i) {
        // Scatters the props without a random source, between -295 and 294 on both axes and so
        // within the ground.
        const V3 above{static_cast<float>(i * 37 % 590) - 295, 5, static_cast<float>(i * 101 % 590) - 295};
        // The ray goes from 5 m above to 5 m below. The ground stays within 0.1 m of 0, so there
        // is a hit to dereference.
        const auto hit = ray_shape(ground(), above, {0, -10, 0}, 1);
        // A ground height of 0 gives a fraction of 0.5. A prop of height 0.4 then has its centre
        // at 0.399, which sinks it by 1 mm so that it touches.
        places.push_back({Quat{0, std::sin(static_cast<float>(i)), 0, std::cos(static_cast<float>(i))} * pose,
                          above + V3{0, -10, 0} * hit->fraction + V3{0, height - 0.001f, 0}});
    }
    std::vector<RawContact> contacts;
    std::size_t next = 0, found = 0;
    for (auto _ : state) {
        contacts.clear();
        narrow::collide(prop, places[next], ground(), {}, 0.05f, contacts);
        found += contacts.size();
        next = (next + 1) % places.size();
    }
    state.counters["contacts"] = benchmark::Counter(static_cast<double>(found), benchmark::Counter::kAvgIterations);
}

const V3 hexagon[] = {{0.5f, 0.4f, 0},        {0.25f, 0.4f, 0.43f},  {-0.25f, 0.4f, 0.43f},   {-0.5f, 0.4f, 0},
                      {-0.25f, 0.4f, -0.43f}, {0.25f, 0.4f, -0.43f}, {0.5f, -0.4f, 0},        {0.25f, -0.4f, 0.43f},
                      {-0.25f, -0.4f, 0.43f}, {-0.5f, -0.4f, 0},     {-0.25f, -0.4f, -0.43f}, {0.25f, -0.4f, -0.43f}};

// The last number is the distance from the centre down to the lowest point. It must fit the shape,
// or the prop hovers or sinks.
BENCHMARK_CAPTURE(prop_on_ground, box, Shape{Box{{0.4f, 0.4f, 0.4f}}}, 0.4f);
BENCHMARK_CAPTURE(prop_on_ground, car_hull, Shape{Box{{0.9f, 0.5f, 2.2f}}}, 0.5f);
BENCHMARK_CAPTURE(prop_on_ground, hexagon, *Shape::hull(hexagon), 0.4f);
BENCHMARK_CAPTURE(prop_on_ground, sphere, Shape{Sphere{0.4f}}, 0.4f);
BENCHMARK_CAPTURE(prop_on_ground, lying_capsule, Shape{Capsule{{-0.2f, 0, 0}, {0.2f, 0, 0}, 0.2f}}, 0.2f);
BENCHMARK_CAPTURE(prop_on_ground, standing_cylinder, Shape{Cylinder{0.4f, 0.3f}}, 0.4f);
// A quarter turn about x lays the cylinder down, so its radius of 0.3 is now the height.
BENCHMARK_CAPTURE(prop_on_ground, lying_cylinder, Shape{Cylinder{0.4f, 0.3f}}, 0.3f,
                  Quat{0.70710678f, 0, 0, 0.70710678f});

void box_triangle(benchmark::State& state) {
    const Shape prop{Box{{0.4f, 0.4f, 0.4f}}};
    const Shape triangle{std::make_shared<const Mesh>(std::vector<V3>{{-3, 0, -3}, {-3, 0, 6}, {6, 0, -3}},
                                                      std::vector<Mesh::Triangle>{{0, 1, 2}})};
    std::vector<RawContact> contacts;
    for (auto _ : state) {
        contacts.clear();
        narrow::collide(prop, {{}, {0, 0.399f, 0}}, triangle, {}, 0.05f, contacts);
        benchmark::DoNotOptimize(contacts.data());
    }
}
BENCHMARK(box_triangle);

void wheel_ray(benchmark::State& state) {
    const Shape& road = ground();
    // Rays start at 0.5 and end at -0.5, which spans the whole range of the ground's heights.
    float x = -290;
    for (auto _ : state) {
        benchmark::DoNotOptimize(ray_shape(road, {x, 0.5f, x * 0.5f}, {0, -1, 0}, 1));
        x = x < 290 ? x + 0.37f : -290;
    }
}
BENCHMARK(wheel_ray);

}  // namespace
}  // namespace qv_physics
