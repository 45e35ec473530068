/*
 * Builds the level's ground as one set of triangles and tells how high the land lies at a given
 * place. cross_sections() cuts the road into rows of points, add_strip() joins these to road,
 * kerbs and verges, and add_land() fills the rest with triangles that share the strip's outer
 * points, so the strip has to come first. land_height() serves both the scattered land points and
 * the foot of the barrier. The cross-sections and the ground are computed at the first call and
 * then kept.
 */
#include "make-demo-game/content/ground.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "make-demo-game/content/noise.hpp"
#include "make-demo-game/content/obstacles.hpp"
#include "writers/functions.hpp"

namespace demo {

namespace {

// Eleven points make a row, so point `column` of cross-section `row` has the number row * columns
// + column. add_strip() and add_land() both count on this.
constexpr std::size_t columns = std::size(strip_columns);

// What lies between one column and the next.
constexpr Surface surface_of_column[columns - 1] = {Surface::verge, Surface::kerb, Surface::kerb, Surface::road,
                                                    Surface::road,  Surface::road, Surface::road, Surface::kerb,
                                                    Surface::kerb,  Surface::verge};

// Leaves 0 and reaches 1 without a kink; beyond `from` and `to` the clamp holds it there. A
// quarter of the way gives 0.0625 * 2.5, about 0.16. The two ends must differ, or it divides by
// zero.
float smooth_step(float from, float to, float x) {
    const float share = std::clamp((x - from) / (to - from), 0.f, 1.f);
    return share * share * (3 - 2 * share);
}

// The heights of the road, those near by first.
float height_of_road_near(float x, float z) {
    float weights = 0, sum = 0;
    for (const RoadNode& node : road()) {
        // The added metre keeps the weight finite on a node itself. A node 9 m away weighs 1 /
        // 10^4 and one 19 m away 1 / 20^4, a sixteenth of that.
        const float distance = std::hypot(x - node.position[0], z - node.position[2]) + 1;
        const float weight = 1 / (distance * distance * distance * distance);
        weights += weight;
        sum += weight * node.position[1];
    }
    return sum / weights;
}

using Outline = std::vector<Point>;

// Counts the sides that a ray towards greater x crosses; an odd count means inside.
bool is_within(const Outline& outline, float x, float z) {
    bool is_inside = false;
    for (std::size_t i = 0; i < outline.size(); ++i) {
        const Point& from = outline[i];
        const Point& to = outline[(i + 1) % outline.size()];
        // The first test passes only for sides whose ends lie on either side of z, so a side that
        // runs along x never reaches the division, where it would divide by zero.
        if ((from[2] > z) != (to[2] > z) && x < from[0] + (z - from[2]) * (to[0] - from[0]) / (to[2] - from[2]))
            is_inside = !is_inside;
    }
    return is_inside;
}

Outline yard_outline() {
    constexpr float step = 10;  // m
    Outline outline;
    const auto [left, front] = yard_low;
    const auto [right, back] = yard_high;
    // Each side leaves out its last corner, with which the next side begins, so no point comes
    // twice. Sides of 120 and 140 m give 2 * (12 + 14) = 52 points.
    for (float x = left; x < right; x += step) outline.push_back({x, 0, front});
    for (float z = front; z < back; z += step) outline.push_back({right, 0, z});
    for (float x = right; x > left; x -= step) outline.push_back({x, 0, back});
    for (float z = back; z > front; z -= step) outline.push_back({left, 0, z});
    return outline;
}

// Points all over the level, but none so near to an outline that it would come between two of its points.
std::vector<Point> land_points() {
    constexpr int cells = 40;
    constexpr float cell = ground_size / cells, room = 8;  // m
    std::vector<Point> points;
    for (int row = 0; row <= cells; ++row) {
        for (int column = 0; column <= cells; ++column) {
            const auto place = [&](int index, std::uint32_t salt) {
                // Points at the edge stay on the grid, which keeps the ground's border a straight
                // square.
                const bool is_at_the_edge = index == 0 || index == cells;
                const float off = scatter(static_cast<std::uint32_t>(row * cells + column), salt) - 0.5f;
                return cell * (static_cast<float>(index) + (is_at_the_edge ? 0 : 0.5f * off)) - ground_size / 2;
            };
            const float x = place(column, 1), z = place(row, 2);
            if (std::abs(distance_to_road(x, z)) < verge_end + room) continue;
            const bool is_in_yard = x > yard_low[0] && x < yard_high[0] && z > yard_low[1] && z < yard_high[1];
            // Neighbours on the yard's outline are 10 m apart, so a circle drawn over one side
            // reaches out only 5 m, and no point that is 8 m away falls into it.
            if (is_in_yard || distance_to_yard(x, z) < room) continue;
            points.push_back({x, land_height(x, z), z});
        }
    }
    return points;
}

void add_strip(Ground& ground) {
    const std::vector<CrossSection>& sections = cross_sections();
    // The last cross-section repeats the first and adds no points; `ahead` wraps to row 0 instead,
    // which closes the lap with shared points.
    const auto rows = static_cast<std::uint32_t>(sections.size() - 1);
    for (std::uint32_t row = 0; row < rows; ++row) {
        ground.points.insert(ground.points.end(), sections[row].points.begin(), sections[row].points.end());
        for (std::uint32_t column = 0; column + 1 < columns; ++column) {
            // In row 0, column 2 has here = 2 and ahead = 13, which gives the triangles 2, 13, 14
            // and 2, 14, 3, both turning the same way.
            const std::uint32_t here = row * columns + column, ahead = (row + 1) % rows * columns + column;
            ground.pieces.push_back({{here, ahead, ahead + 1}, surface_of_column[column]});
            ground.pieces.push_back({{here, ahead + 1, here + 1}, surface_of_column[column]});
        }
    }
}

void add_land(Ground& ground) {
    // The strip's own points, so that the land ends where the verges do.
    Outline right, left;
    std::vector<std::uint32_t> numbers;  // in the ground, of each point that is joined
    for (std::uint32_t first = 0; first < ground.points.size(); first += columns) {
        right.push_back(ground.points[first]);
        left.push_back(ground.points[first + columns - 1]);
        numbers.insert(numbers.end(), {first, first + static_cast<std::uint32_t>(columns) - 1});
    }
    const Outline yard = yard_outline();
    std::vector<Point> points;
    // The order has to match `numbers`: right and left in turns, then the yard, then the land.
    // Triangles are found in `points` but stored with the ground's own numbers.
    for (std::size_t i = 0; i < right.size(); ++i) points.insert(points.end(), {right[i], left[i]});
    for (const std::vector<Point>& more : {yard, land_points()}) {
        for (const Point& point : more) {
            numbers.push_back(static_cast<std::uint32_t>(ground.points.size()));
            ground.points.push_back(point);
            points.push_back(point);
        }
    }
    for (const auto& [a, b, c] : triangulate(points)) {
        const Point middle = (1 / 3.f) * (points[a] + points[b] + points[c]);
        // The left border runs round the right one, so what lies within the left but not the right
        // is the strip, which has its triangles already.
        const bool is_on_strip = is_within(left, middle[0], middle[2]) && !is_within(right, middle[0], middle[2]);
        if (is_on_strip) continue;
        const bool is_yard = is_within(yard, middle[0], middle[2]);
        ground.pieces.push_back({{numbers[a], numbers[b], numbers[c]}, is_yard ? Surface::yard : Surface::land});
    }
}

}  // namespace

const std::vector<CrossSection>& cross_sections() {
    static const std::vector<CrossSection> sections = [] {
        constexpr float spacing = 5, kerb_height = 0.05f;  // m
        // Rounding the count keeps all gaps equal: a lap of 1002 m would get 200 gaps of 5.01 m.
        const float count = std::round(lap_length() / spacing);
        std::vector<CrossSection> result;
        for (float i = 0; i <= count; ++i) {
            const float distance = i * lap_length() / count;
            // Taking the last one at 0 puts its points exactly on the first one's, while its
            // distance remains a full lap.
            const RoadNode node = road_at(i == count ? 0 : distance);
            CrossSection section = {distance, {}};
            for (const float across : strip_columns) {
                Point point = across_road(node, across);
                // Only the column in the middle of each kerb is raised; the tolerance absorbs
                // rounding.
                const bool is_on_kerb = std::abs(std::abs(across) - (road_width + kerb_width) / 2) < 0.01f;
                if (is_on_kerb) point[1] += kerb_height;
                section.points.push_back(point);
            }
            result.push_back(std::move(section));
        }
        return result;
    }();
    return sections;
}

float distance_to_yard(float x, float z) {
    // It is 0 inside the yard. The point (70, 90) is 10 m off along both axes, so about 14.1 m
    // away.
    return std::hypot(std::max({yard_low[0] - x, x - yard_high[0], 0.f}),
                      std::max({yard_low[1] - z, z - yard_high[1], 0.f}));
}

float land_height(float x, float z) {
    const float from_road = distance_to_road(x, z);
    const float near_road = 1 - smooth_step(30, 130, std::abs(from_road));
    // Hills close the view all around, and the yard is flat.
    constexpr float rim_height = 30;
    const float rim = smooth_step(80, 220, from_road) * rim_height;
    // The road's height fades out between 30 and 130 m, and the rim counts only on the positive
    // side: at 150 m it is half of 30 m. The last factor brings everything to 0 at the yard and
    // lets it rise over 40 m.
    return (near_road * height_of_road_near(x, z) + rim) * smooth_step(0, 40, distance_to_yard(x, z));
}

const Ground& ground() {
    static const Ground whole = [] {
        Ground result;
        add_strip(result);
        add_land(result);
        return result;
    }();
    return whole;
}

std::vector<BarrierProfile> barrier() {
    constexpr float height = 1, thickness = 0.4f, depth = 1;  // m; it reaches below the ground
    std::vector<BarrierProfile> profiles;
    for (const CrossSection& section : cross_sections()) {
        const RoadNode node = road_at(section.distance);
        const Point outwards = left_of(node.heading);
        Point front = across_road(node, barrier_distance);
        front[1] = land_height(front[0], front[2]);
        const Point back = front + thickness * outwards;
        const Point foot = {0, -depth, 0}, top = {0, height, 0};
        profiles.push_back({front + foot, front + top, back + top, back + foot});
    }
    // The last section's distance is a whole lap, where rounding could leave a small gap; the copy
    // closes the ring exactly.
    profiles.back() = profiles.front();
    return profiles;
}

std::vector<IslandProfile> island_profiles() {
    constexpr float kerb = 0.8f, height = 0.15f, sunk = 0.02f, tip = 0.1f;  // m
    constexpr int steps = 32;
    std::vector<IslandProfile> profiles;
    for (int i = 0; i <= steps; ++i) {
        // The steps are shorter near the tips, which are round.
        const float share = (1 - cos(std::numbers::pi_v<float> * static_cast<float>(i) / steps)) / 2;
        const float distance = std::lerp(island.from, island.to, share);
        // Half a width of 2 m gives a top of 1.2 m. Below 1.6 m the top is half the edge instead,
        // so it never shrinks to nothing, and `tip` does the same for the ends.
        const float edge = std::max(tip, island.half_width_at(distance)), top = std::max(edge / 2, edge - kerb);
        const RoadNode node = road_at(distance);
        const auto at = [&](float to_the_left, float up) {
            return node.position + to_the_left * left_of(node.heading) + Point{0, up, 0};
        };
        const float rise = std::min(edge / kerb, 1.f) * height;
        profiles.push_back({at(-edge, -sunk), at(-top, rise), at(top, rise), at(edge, -sunk)});
    }
    return profiles;
}

}  // namespace demo
