/*
 * Turns the cars around an AI driver into boxes, marks which cells of the road ahead those boxes
 * block, and moves a driving offset out of the way of rivals. Each box is grown by a radius
 * beforehand, so the grid needs to sweep only points along its columns. The questions about free
 * columns and passing read the stored cells, so they are as fresh as the last update. Yielding to
 * rivals does not use the grid: it works on race distances and offsets alone.
 */
#include "qv-ai/obstacle.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "qv-base/numbers.hpp"

namespace qv_ai {

// The flag is stored as given, not worked out from the cells, so the caller must pass true only
// when no cell is marked: free_lanes and clear trust it and skip the cells.
Grid Grid::with_cells(std::span<const Cell> cells, bool cleared) {
    Grid grid;
    if (cells.size() != rows * columns)
        qv_base::fatal(fmt::format("a grid of {} cells was given {}", rows * columns, cells.size()));
    for (std::size_t row = 0; row < rows; ++row)
        std::ranges::copy(cells.subspan(row * columns, columns), grid.cells_[row].begin());
    grid.cleared_ = cleared;
    return grid;
}

// The cap keeps the right edge in the grid: lateral 1 gives 1 * 15 = 15, which becomes column 14.
std::size_t Grid::column_at(float lateral) {
    return std::min(qv_base::to_int<std::size_t>(lateral * columns), columns - 1);
}

const Grid::Cell& Grid::cell_at(std::size_t row, std::size_t column) const {
    return qv_base::at(qv_base::at(cells_, row, "grid row"), column, "grid column");
}

const Grid::Cell* Grid::cell(float distance, float lateral) const {
    // The row is signed so that a negative one can be told apart and answered with null. At 100 m
    // the row is 10, just past the last.
    const auto row = qv_base::to_int<std::int32_t>(distance * 0.1f);
    if (row < 0 || row >= static_cast<std::int32_t>(rows)) return nullptr;
    return &cell_at(static_cast<std::size_t>(row), column_at(lateral));
}

void Grid::clear() {
    if (cleared_) return;
    cells_ = {};
    cleared_ = true;
}

// Each column is followed by a point at its centre that moves from row to row; a cell is blocked
// when a box lies on that stretch. If several boxes do, the first in the list gives its id, so the
// order of the bodies matters.
void Grid::update(const Lane& lane, Route route, std::span<const Body> bodies, const LanePos& start) {
    if (bodies.empty()) return clear();

    std::array<V3, columns> from;
    for (std::size_t column = 0; column < columns; ++column)
        from[column] = lane.world({start.link, centre(column), start.along});

    cleared_ = true;
    LanePos walk = start;
    for (std::size_t row = 0; row < rows; ++row) {
        lane.advance(walk, row_length, route);
        for (std::size_t column = 0; column < columns; ++column) {
            const V3 to = lane.world({walk.link, centre(column), walk.along});
            const auto blocks = [&](const Body& body) {
                return obstacle::sweep(body, from[column], to - from[column]) <= 1;
            };
            const auto body = std::ranges::find_if(bodies, blocks);
            const bool is_blocked = body != bodies.end();
            // Every cell is written anew, free ones too, so no mark of an earlier update survives
            // and no clear is needed first.
            cells_[row][column] = {is_blocked, is_blocked ? body->id : 0};
            if (is_blocked) cleared_ = false;
            // The next row starts where this one ended, which leaves no gap between the stretches.
            from[column] = to;
        }
    }
}

BoundedList<float, Grid::columns> Grid::free_lanes() const {
    BoundedList<float, columns> lanes;
    for (std::size_t column = 0; column < columns; ++column) {
        bool is_free = true;
        // With the flag set this loop does not run at all, and all fifteen columns count as free.
        for (std::size_t row = 0; row < rows && !cleared_; ++row) is_free &= !cell_at(row, column).marked;
        if (is_free) lanes.push_back(centre(column));
    }
    return lanes;
}

// In every row that the car blocks, the free column next to it; the outermost of these is free beside all of it. A row
// without a free column on that side does not count.
float Grid::pass(std::uint32_t id, bool on_right) const {
    // Starts at the edge opposite to the side asked for, so that any column found replaces it. If
    // the car is in no row, or has no free column there, this edge is the result.
    float outermost = on_right ? 0.0f : 1.0f;
    for (std::size_t row = 0; row < rows; ++row) {
        std::optional<float> beside;
        for (std::size_t step = 0; step < columns; ++step) {
            // Runs from the outer edge inwards, so `beside` holds the last free column when the
            // car is met. With the car in columns 6 and 7 and the right side asked for, columns 14
            // to 8 are free and the result is centre(8) = 17/30.
            const std::size_t column = on_right ? columns - 1 - step : step;
            const Cell& cell = cell_at(row, column);
            if (!cell.marked) beside = centre(column);
            if (!cell.marked || cell.id != id) continue;
            if (beside) outermost = on_right ? std::max(outermost, *beside) : std::min(outermost, *beside);
            break;
        }
    }
    return outermost;
}

// Measures the point against one face per axis, before and after the move. With a half extent of
// 1, a start 3 before the centre and a move of 4, the distances to the face are 2 and -2, so t = 2
// / (2 + 2) = 0.5.
float obstacle::sweep(const Body& body, const V3& point, const V3& displacement) {
    constexpr float tolerance = 1e-6f;
    const V3 start = point - body.centre;
    const auto is_within = [&](const V3& place, std::size_t axis, float margin) {
        return std::abs(dot(place, body.axes[axis])) <= body.half[axis] + margin;
    };
    if (is_within(start, 0, 0) && is_within(start, 1, 0) && is_within(start, 2, 0)) return 0;

    // The point can enter through the three faces that look towards it.
    for (std::size_t axis = 0; axis < 3; ++axis) {
        const V3 normal = dot(displacement, body.axes[axis]) > 0 ? -body.axes[axis] : body.axes[axis];
        const float before = dot(normal, start) - body.half[axis];
        const float after = dot(normal, start + displacement) - body.half[axis];
        float t = 0;
        if (before != 0) {
            // Both ends on the same side mean that this face is not crossed. Past this test the
            // signs differ or `after` is 0, so the division below has no zero divisor.
            if (after != 0 && (before > 0) == (after > 0)) continue;
            t = after == 0 ? 1 : before / (before - after);
        }
        const V3 entry = start + displacement * t;
        // Crossing the face's plane is not enough: the entry must also lie within the box along
        // the other two axes. The tolerance keeps rounding from losing a hit on an edge.
        if (is_within(entry, (axis + 1) % 3, tolerance) && is_within(entry, (axis + 2) % 3, tolerance))
            return t > 1 ? no_hit : t;
    }
    return no_hit;
}

// Growing the box by the radius lets a point stand for a round thing: a half extent of 1 and a
// radius of 0.5 stop its centre at 1.5.
Body obstacle::record(const ObstacleSource& source, float radius) {
    const V3 half = source.box.half_extents();
    return {source.position + source.box.centre(),
            source.axes,
            {half.x + radius, half.y + radius, half.z + radius},
            source.id};
}

std::vector<Body> obstacle::records(std::span<const ObstacleSource> sources, float radius) {
    std::vector<Body> bodies;
    for (const ObstacleSource& source : sources) bodies.push_back(record(source, radius));
    return bodies;
}

BoundedList<std::size_t, 3> obstacle::pick_rivals(const Traffic& traffic, float own_distance) {
    constexpr std::size_t racers = 8;
    constexpr float reach = 25;  // m
    BoundedList<std::size_t, racers> ahead;
    for (std::size_t number = 0; number < std::min(racers, traffic.racers.size()); ++number) {
        const auto& rival = traffic.racers[number];
        if (number == traffic.own_number || !rival) continue;
        const float gap = rival->distance - own_distance;
        // Written as a negation so that a gap that is no number is passed over too. A rival level
        // with the car counts, one exactly 25 m ahead does not.
        if (!(gap >= 0 && gap < reach)) continue;
        // Inserting before the first one farther away keeps the list sorted; at equal distance the
        // lower number stays in front.
        const auto farther = std::ranges::find_if(
            ahead, [&](std::size_t other) { return traffic.racers[other]->distance > rival->distance; });
        ahead.insert(static_cast<std::size_t>(farther - ahead.begin()), number);
    }
    BoundedList<std::size_t, 3> nearest;
    for (const std::size_t number : ahead) nearest.push_back(number);
    return nearest;
}

float obstacle::yield_lookahead(const Lane& lane, const LanePos& position, bool skip, float own_distance,
                                float desired_offset, float offset, const Traffic& traffic) {
    constexpr float narrow_road = 10, room_for_a_car = 2.5f;  // m
    constexpr float usable_width = 0.9f;
    // A narrow road, like a road without rivals ahead, returns the offset untouched, not even held
    // within the edges.
    if (skip || lane.width_at(position) < narrow_road) return offset;

    struct Interval {
        float lower, upper;
    };
    BoundedList<Interval, 3> blocked;
    for (const std::size_t number : pick_rivals(traffic, own_distance)) {
        const float rival = traffic.racers[number]->offset;
        blocked.push_back({rival - room_for_a_car, rival + room_for_a_car});
    }
    if (blocked.empty()) return offset;

    const Room room = lane.room_beside_line(position);
    const float left = usable_width * room.left, right = usable_width * room.right;
    Offsets candidates = {offset};
    float best = offset;
    while (!candidates.empty()) {
        best = candidates.back();
        // The bounds are exclusive, so the edge of an interval counts as outside it and can be
        // chosen. For a rival at 1 and an offset and desired offset of 0, 0 lies in -1.5 to 3.5;
        // of the two edges -1.5 is nearer to 0 and is tried first.
        const auto in_the_way = std::ranges::find_if(
            blocked, [&](const Interval& interval) { return interval.lower < best && best < interval.upper; });
        if (in_the_way == blocked.end()) break;
        const Interval interval = *in_the_way;
        // Its two edges now stand in for the interval. Each further turn uses one up, so the loop
        // ends after three at the latest.
        blocked.erase(static_cast<std::size_t>(in_the_way - blocked.begin()));
        candidates.pop_back();
        for (const float side : {interval.upper, interval.lower}) {
            if (left <= side && side <= right) insert_candidate(candidates, side, desired_offset);
        }
    }
    return std::max(left, std::min(right, best));
}

// The nearest value ends up at the back, where yield_lookahead takes it. With a reference of 0,
// adding 3 to 5, 2 gives 5, 3, 2. An equal distance goes behind the older value and is thus tried
// before it.
void obstacle::insert_candidate(Offsets& offsets, float value, float reference) {
    const float distance = std::abs(value - reference);
    const auto nearer =
        std::ranges::find_if(offsets, [&](float other) { return distance > std::abs(other - reference); });
    offsets.insert(static_cast<std::size_t>(nearer - offsets.begin()), value);
}

}  // namespace qv_ai
