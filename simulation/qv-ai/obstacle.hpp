#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qv-ai/lane.hpp"

// What an AI car knows of the traffic around it.
namespace qv_ai {

// A car, as the others are told of it.
struct ObstacleSource {
    std::uint32_t id = 0;
    V3 position;
    std::array<V3, 3> axes = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};  // its x, y and z axis in the world
    qv_math::Aabb box;                                             // car frame, from the position
};

// The same as a box that may not be driven into.
struct Body {
    V3 centre;
    std::array<V3, 3> axes;
    std::array<float, 3> half = {};  // along each axis
    std::uint32_t id = 0;
};

// Another racer, by its place in the race.
struct Rival {
    float distance = 0;  // m along the race
    float offset = 0;    // m from the racing line, positive to the right
};

// All that a car is told of the others. The racers are listed by number; a number without a car has no entry.
struct Traffic {
    std::span<const ObstacleSource> cars;  // the others
    std::span<const std::optional<Rival>> racers;
    std::size_t own_number = 0;
};

// The road ahead as cells: ten rows of 10 m along the route, and fifteen columns from the left edge to the right one.
class Grid {
public:
    static constexpr std::size_t rows = 10, columns = 15;
    static constexpr float row_length = 10;  // m

    struct Cell {
        bool marked = false;
        std::uint32_t id = 0;  // of the car that blocks it
    };

    Grid() = default;
    static Grid with_cells(std::span<const Cell> cells, bool cleared);  // exactly 150, row after row

    static std::size_t column_at(float lateral);
    static constexpr float centre(std::size_t column) {
        return static_cast<float>(2 * column + 1) / static_cast<float>(2 * columns);
    }

    const Cell& cell_at(std::size_t row, std::size_t column) const;
    const Cell* cell(float distance, float lateral) const;  // null beyond the grid

    void clear();
    void update(const Lane& lane, Route route, std::span<const Body> bodies, const LanePos& start);

    // The lateral fractions of the columns that are free all the way.
    BoundedList<float, columns> free_lanes() const;

    // Where that car can be passed, on its right side or on its left one.
    float pass(std::uint32_t id, bool on_right) const;

private:
    std::array<std::array<Cell, columns>, rows> cells_ = {};
    bool cleared_ = true;  // no cell is marked
};

namespace obstacle {

inline constexpr float no_hit = 9e30f;

// Which fraction of the displacement takes the point into the box: 0 when it starts inside.
float sweep(const Body& body, const V3& point, const V3& displacement);

// The car as an obstacle for something of that radius.
Body record(const ObstacleSource& source, float radius);
std::vector<Body> records(std::span<const ObstacleSource> sources, float radius);

// The numbers of up to three rivals within 25 m ahead, the nearest first.
BoundedList<std::size_t, 3> pick_rivals(const Traffic& traffic, float own_distance);

// The offset from the racing line, moved out of the way of the rivals just ahead: as near to the desired one as they
// and the road's edges allow.
float yield_lookahead(const Lane& lane, const LanePos& position, bool skip, float own_distance, float desired_offset,
                      float offset, const Traffic& traffic);

using Offsets = BoundedList<float, 16>;
void insert_candidate(Offsets& offsets, float value, float reference);  // in the order of falling distance from it

}  // namespace obstacle

}  // namespace qv_ai
