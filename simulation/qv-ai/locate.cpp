// Where points are on the road. Of equal links the first one wins.

#include <algorithm>
#include <cmath>
#include <limits>

#include "qv-ai/lane.hpp"

namespace qv_ai {

namespace {

constexpr float square(float x) {
    return x * x;
}

bool is_fraction(float x) {
    return x >= 0 && x <= 1;
}

// Keeps the link with the smallest score.
struct Best {
    // Stays empty until a candidate is below the greatest float, so infinite scores and those that
    // are not a number never win.
    std::optional<Index> link;
    float score = std::numeric_limits<float>::max();

    void offer(Index i, float candidate) {
        if (!(candidate < score)) return;
        link = i;
        score = candidate;
    }
};

float dist2_to_segment(const V3& point, const V3& a, const V3& b) {
    const V3 way = b - a;
    const float length2 = length_squared(way);
    // Clamping keeps the nearest point between the ends; a segment without length is treated as
    // the point a.
    const float t = length2 > 0 ? std::clamp(dot(point - a, way) / length2, 0.0f, 1.0f) : 0.0f;
    return length_squared(point - (a + way * t));
}

// Whether a line from the point towards higher x crosses the edge from a to b, seen from above.
bool crosses(const V3& point, const V3& a, const V3& b) {
    // The lower end does not count but the upper one does. For edges from z 0 to 5 and from 5 to
    // 10, a point at z 5 meets only the first, so their shared corner is not counted twice.
    if (!(point.z > std::min(a.z, b.z)) || !(point.z <= std::max(a.z, b.z)) || a.z == b.z) return false;
    if (!(point.x <= std::max(a.x, b.x))) return false;
    // For an edge from x 0, z 0 to x 4, z 8, a point at z 2 meets it at x 1, so any x up to 1
    // crosses.
    return a.x == b.x || point.x <= a.x + (b.x - a.x) * (point.z - a.z) / (b.z - a.z);
}

}  // namespace

// An odd number of crossed sides means inside, which is what the chained exclusive or yields.
// Heights play no part.
bool Lane::quad_contains(Index i, const V3& point) const {
    const V3 start_left = start(i).edge(-0.5f), start_right = start(i).edge(0.5f);
    const V3 end_left = end(i).edge(-0.5f), end_right = end(i).edge(0.5f);
    return crosses(point, start_left, start_right) ^ crosses(point, start_right, end_right) ^
           crosses(point, end_right, end_left) ^ crosses(point, start_left, end_left);
}

bool Lane::is_below(Index i, const V3& point) const {
    const auto& [low, high] = link(i).box;
    return point.x >= low.x && point.x <= high.x && point.z >= low.z && point.z <= high.z && quad_contains(i, point);
}

std::vector<Index> Lane::seed(const V3& point) const {
    std::vector<Index> found;
    for (Index i = 0; i < links.size(); ++i) {
        if (is_below(i, point)) found.push_back(i);
    }
    return found;
}

// Needs the point within the height of the link's box as well, which tells a bridge from the road
// beneath it. A link where both fractions lie strictly inside beats any other, however close that
// one is.
std::optional<Index> Lane::locate_point(const V3& point) const {
    Best inside, fallback;
    for (Index i = 0; i < links.size(); ++i) {
        if (!(point.y >= links[i].box.min.y && point.y <= links[i].box.max.y) || !is_below(i, point)) continue;
        const float a = along(i, point), l = lateral(i, point);
        if (a > 0 && a < 1 && l > 0 && l < 1) {
            inside.offer(i, dist2_to_segment(point, start(i).position, end(i).position));
        } else {
            // Scored by the distance from the link's centre in fractions: along 1.1 and lateral
            // 0.4 give 0.36 + 0.01 = 0.37.
            fallback.offer(i, square(a - 0.5f) + square(l - 0.5f));
        }
    }
    return inside.link ? inside.link : fallback.link;
}

// The fractions are not clamped, so the position may lie outside the link. Mind the order: lateral
// comes before along.
LanePos Lane::position_on(Index i, const V3& point) const {
    return {i, lateral(i, point), along(i, point)};
}

float Lane::dist2(Index i, const V3& point) const {
    const float a = along(i, point);
    if (a < 0) return length_squared(point - start(i).position);
    if (a > 1) return length_squared(point - end(i).position);
    const float l = lateral(i, point);
    // Beside the link the distance jumps from 0 to more than half the width: at lateral 1.2 on 10
    // m it is 7 m, squared 49, where metric() has 2 m, squared 4.
    return is_fraction(l) ? 0 : square((0.5f - l) * width_at({i, l, a}));
}

// Adds the overshoot along and across: 1.1 along 20 m and 1.2 across 10 m are 2 m each, so 8.
float Lane::metric(Index i, const V3& point) const {
    const float a = along(i, point), l = lateral(i, point);
    const float nearest_along = std::clamp(a, 0.0f, 1.0f), nearest_lateral = std::clamp(l, 0.0f, 1.0f);
    return square((a - nearest_along) * length_at(i, 0.5f)) +
           square((l - nearest_lateral) * width_at({i, l, nearest_along}));
}

// Finds the closest link at the point's height and, separately, the closest at another height,
// among either open or closed sections. The radius only selects links whose boxes touch a cube
// around the point; the distance itself is not held against it.
Lane::Nearby Lane::search(const V3& point, float radius, float height_tolerance, bool open) const {
    const V3 reach = {radius, radius, radius};
    const V3 low = point - reach, high = point + reach;
    Best level, other;
    for (Index i = 0; i < links.size(); ++i) {
        const auto& [box_min, box_max] = links[i].box;
        const bool is_near = high.x > box_min.x && high.y > box_min.y && high.z > box_min.z && low.x <= box_max.x &&
                             low.y <= box_max.y && low.z <= box_max.z;
        if (!is_near || section(links[i].section).is_open() != open) continue;
        const V3 on_road = world(position_on(i, point));
        (std::abs(on_road.y - point.y) < height_tolerance ? level : other).offer(i, length_squared(on_road - point));
    }
    return {level.link, other.link};
}

Lane::Nearest Lane::nearest(const V3& point) const {
    Best best;
    for (Index i = 0; i < links.size(); ++i) {
        best.offer(i, dist2(i, point));
        // A link that holds the point cannot be beaten, so the rest are skipped.
        if (best.score < 1e-6f) break;
    }
    return {!links.empty(), best.link.value_or(0), best.score};
}

// A 10 m wide node with its line at 0.3 gives -3 and 7.
Room Lane::line_bounds(Index i) const {
    const Node& node = qv_base::at(nodes, i, "node");
    return {-node.racing_fraction * node.width, (1 - node.racing_fraction) * node.width};
}

Room Lane::room_beside_line(const LanePos& position) const {
    const Room from = line_bounds(link(position.link).start), to = line_bounds(link(position.link).end);
    return {mix(from.left, to.left, position.along), mix(from.right, to.right, position.along)};
}

float Lane::desired_offset(const LanePos& position) const {
    const V3 from = start(position.link).racing_point(), to = end(position.link).racing_point();
    const V3 line = mix(from, to, position.along), way = to - from;
    V3 beside = world(position) - line;
    // Height is dropped before measuring, so a slope does not lengthen the offset.
    beside.y = 0;
    const float distance = length(beside);
    if (!(distance > 1e-6f)) return 0;
    // The sign of the flat cross product tells the side. For a road along z, a point 2 m towards
    // +x gives a positive product and so +2, to the right.
    const float offset = way.z * beside.x < way.x * beside.z ? -distance : distance;
    const Room room = room_beside_line(position);
    return std::max(room.left, std::min(room.right, offset));
}

}  // namespace qv_ai
