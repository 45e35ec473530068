/*
 * Puts the demo car on a flat road, with its spec read from the demo game's resident archive. Each
 * tick steps the world first and updates the car after it, and the status that comes back stays
 * readable until the next tick. The track is also the material map handed to the car, and it
 * answers 1 whatever body or triangle is asked about.
 */
#pragma once

#include "make-demo-game/content/content.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-driving/car.hpp"
#include "qv-driving/params_text.hpp"

namespace qv_driving {

// The car of the demo game, from its own files.
inline CarSpec demo_car_spec() {
    demo::Game game;
    demo::add_car(game);
    demo::Bytes text, wheels;
    for (const demo::ArchiveEntry& file : game.archives.at(demo::resident_archive)) {
        if (file.path.ends_with(".params")) text = file.contents;
        if (file.path.ends_with(".rdata")) wheels = file.contents;
    }
    // value() throws if the text does not parse, so a test ends here instead of driving a car
    // without a spec.
    return CarSpec::from_params(TextParams::parse(qv_base::text_of(text)).value(), wheels);
}

using Corners = std::array<qv_math::V3, 4>;

// A flat piece of ground or wall, in cells of two triangles as levels have them. The corners go round it,
// anti-clockwise as seen from its front.
inline qv_physics::Mesh plate(const Corners& corners, int columns, int rows) {
    const auto& [a, b, c, d] = corners;
    std::vector<qv_math::V3> vertices;
    std::vector<qv_physics::Mesh::Triangle> triangles;
    for (int row = 0; row <= rows; ++row) {
        for (int column = 0; column <= columns; ++column) {
            const float u = static_cast<float>(column) / static_cast<float>(columns);
            const float v = static_cast<float>(row) / static_cast<float>(rows);
            vertices.push_back((a * (1 - u) + b * u) * (1 - v) + (d * (1 - u) + c * u) * v);
            // The last row and column only give vertices; no cell starts there.
            if (row == rows || column == columns) continue;
            // A row has columns + 1 vertices: with 30 columns, the cell at row 1, column 2 starts
            // at vertex 33 and has vertex 64 above it. The triangles name vertices of the next row
            // before those are pushed.
            const auto i = static_cast<std::uint32_t>(row * (columns + 1) + column);
            const auto above = i + static_cast<std::uint32_t>(columns) + 1;
            triangles.push_back({i, i + 1, above + 1});
            triangles.push_back({i, above + 1, above});
        }
    }
    return {std::move(vertices), std::move(triangles)};
}

// A car on a level road of 600 x 600 m at height 0, in cells of 20 m.
class TestTrack final : public MaterialMap {
public:
    // Has to stand before car: members are built in this order, and car is spawned into world.
    qv_physics::World world;
    Car car;
    CarStatus status;

    TestTrack(const qv_math::V3& start = {}, const qv_math::Quat& orientation = {})
        : car(Car::spawn(world, demo_car_spec(), start, orientation)) {
        // Going round the corners in this order makes the front of the road face up.
        add(plate({{{-300, 0, -300}, {-300, 0, 300}, {300, 0, 300}, {300, 0, -300}}}, 30, 30));
    }

    void add(qv_physics::Mesh mesh, float friction = 0.5f) {
        world.add_body({.shape = {std::make_shared<const qv_physics::Mesh>(std::move(mesh))},
                        .friction = friction,
                        .filter_info = qv_vehicle::layer::environment});
    }

    void tick(const CarControls& controls = {}) {
        world.step();
        status = car.update(world, controls, *this);
    }
    void run(int ticks, const CarControls& controls = {}) {
        while (ticks-- > 0) tick(controls);
    }

    qv_math::V3 origin() const { return car.origin(world); }
    qv_math::V3 velocity() const { return world.body(car.body()).linear_velocity; }

    std::uint32_t material_type(qv_physics::BodyId, std::uint32_t) const override { return 1; }
};

}  // namespace qv_driving
