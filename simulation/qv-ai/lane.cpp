/*
 * Measures and moves places on the road, converting between world points and a link with two
 * fractions. The fractions come from distances to the planes at a link's sides, and lengths and
 * widths are mixed from its edges and nodes. Longer moves build on each other: advance() goes from
 * section to section along a route, set_in_section() finds the link at a part of a section, and
 * advance_in_section() goes from link to link. The road itself stays unchanged; only the position
 * passed in is altered.
 */
#include "qv-ai/lane.hpp"

#include <algorithm>
#include <cmath>

namespace qv_ai {

namespace {

// More links and sections than anything on the road passes at once. They end the walk over those that have no length.
constexpr int most_links = 10'000, most_sections = 100;

// The racing fraction that offsets are measured from.
float line_fraction(const Node& node) {
    // A node without width would divide by zero, so its line counts as the middle.
    return node.width == 0 ? 0.5f : std::abs(node.racing_fraction * node.width) / node.width;
}

// How far between two planes a point lies that is so far in front of each.
float fraction_between(float from_first, float from_second) {
    // Distances of 2 and 6 give 0.25. A point behind the first plane has a negative distance: -1
    // and 9 give -0.125, which is how places outside a link get fractions beyond 0 to 1.
    const float sum = from_first + from_second;
    return sum == 0 ? 0 : from_first / sum;
}

}  // namespace

V3 Node::edge(float widths) const {
    return position + orientation.rotate({1, 0, 0}) * (widths * width);
}

V3 Node::point_at(float fraction) const {
    return mix(edge(-0.5f), edge(0.5f), fraction);
}

V3 Node::racing_point() const {
    return point_at(racing_fraction);
}

V3 Lane::left(Index i) const {
    return start(i).edge(-0.5f);
}

V3 Lane::right(Index i) const {
    return end(i).edge(0.5f);
}

// Two opposite corners are enough for all four planes: left() lies on the start and left planes,
// right() on the end and right planes.
float Lane::along(Index i, const V3& point) const {
    return fraction_between(dot(point - left(i), link(i).start_normal), dot(point - right(i), link(i).end_normal));
}

float Lane::lateral(Index i, const V3& point) const {
    return fraction_between(dot(point - left(i), link(i).left_normal), dot(point - right(i), link(i).right_normal));
}

V3 Lane::world(const LanePos& position) const {
    const Node &from = start(position.link), &to = end(position.link);
    const V3 on_left = mix(from.edge(-0.5f), to.edge(-0.5f), position.along);
    const V3 on_right = mix(from.edge(0.5f), to.edge(0.5f), position.along);
    return mix(on_left, on_right, position.lateral);
}

float Lane::width_at(const LanePos& position) const {
    return mix(start(position.link).width, end(position.link).width, position.along);
}

// Beside the road the nearer edge's length counts, so a far-off lateral cannot stretch a link or
// make its length negative.
float Lane::length_at(Index i, float lateral) const {
    return mix(link(i).left_length, link(i).right_length, std::clamp(lateral, 0.0f, 1.0f));
}

// Leaves out link i itself; callers add what remains of it. In a section of four 10 m links, the
// second one gives 20.
float Lane::rest_of_section(Index i, float lateral) const {
    const Index last = section(link(i).section).last;
    if (i == last) return 0;
    float length = 0;
    // The step limit ends the walk if the chain runs in a circle without meeting the last link.
    for (std::size_t steps = 0; steps < links.size() && !link(i).next.empty(); ++steps) {
        i = link(i).next.front();
        if (i == last) break;
        length += length_at(i, lateral);
    }
    return length + length_at(last, lateral);
}

float Lane::distance_in_section(const LanePos& position) const {
    return length_at(position.link, position.lateral) * position.along + link(position.link).start_distance;
}

// With the line at 0.5, a lateral of 0.75 on a 12 m wide road gives 3 m.
float Lane::offset_m(const LanePos& position) const {
    const float line = mix(line_fraction(start(position.link)), line_fraction(end(position.link)), position.along);
    return (position.lateral - line) * width_at(position);
}

// Reverses offset_m() to find the target fraction. On a 10 m road with the line at 0.5, an offset
// of 2 m means 0.7; from 0.5 with weight 0.25 the position gets to 0.55.
void Lane::set_offset(LanePos& position, float weight, float offset) const {
    constexpr float near = 0.01f;
    const float line = mix(line_fraction(start(position.link)), line_fraction(end(position.link)), position.along);
    const float width = width_at(position);
    const float target = width == 0 ? line : offset / width + line;
    // Within a hundredth of the width it snaps to the target, since partial weights would only
    // ever come closer to it.
    const bool arrives = weight == 1 || std::abs(position.lateral - target) < near;
    position.lateral = arrives ? target : mix(position.lateral, target, weight);
}

// Walks from the nearer end of the section. In 100 m made of 20 m links, fraction 0.75 means 75 m:
// from the back, the link at 80 m is passed over, the one at 60 m suits, and the remaining 15 m
// put along at 0.75.
void Lane::set_in_section(LanePos& position, Index section_index, float lateral, float fraction) const {
    const Section& in = section(section_index);
    const float distance = in.length * fraction;

    // From one end of the section to the other, or to the first link that suits.
    const auto walk = [&](Index i, Index far_end, IndexList Link::*neighbours, auto suits) {
        for (std::size_t steps = 0; steps < links.size() && i != far_end && !suits(i); ++steps) {
            const IndexList& onwards = link(i).*neighbours;
            // A chain that breaks off early continues at the far end, where the walk stops.
            i = onwards.empty() ? far_end : onwards.front();
        }
        return i;
    };
    const auto ends_behind = [&](Index i) { return distance < length_at(i, lateral) + link(i).start_distance; };
    const auto starts_before = [&](Index i) { return link(i).start_distance < distance; };
    const Index i = fraction < 0.5f ? walk(in.first, in.last, &Link::next, ends_behind)
                                    : walk(in.last, in.first, &Link::prev, starts_before);
    position = {i, lateral, 0};
    const float rest = distance - link(i).start_distance;
    // The link's length at this lateral can be shorter than the rest, so this may carry on into
    // the next link.
    if (rest > 0) advance_in_section(position, rest);
}

void Lane::advance_in_section(LanePos& position, float distance) const {
    if (!std::isfinite(distance)) return;
    const Section& in = section(section_of(position));
    const IndexList& before = link(in.first).prev;
    // A section whose last link leads back to its first is a loop, and moving on past the last
    // link is then allowed.
    const bool is_closed = !before.empty() && before.front() == in.last;
    const auto goes_on = [&](Index i) { return (i != in.last || is_closed) && !link(i).next.empty(); };

    float length = length_at(position.link, position.lateral);
    const float rest = (1 - position.along) * length;
    if (distance <= rest || !goes_on(position.link)) {
        // On the last link of an open section along can pass 1, as the link does not change.
        // Negative distances also stay on the link.
        if (length > 0) position.along = (position.along * length + distance) / length;
        return;
    }

    // With 10 m links, 18 m from along 0.5 uses 5 m here and 10 m on the next link, and ends at
    // 0.3 of the one after.
    distance -= rest;
    for (int steps = 0; steps < most_links; ++steps) {
        position.link = link(position.link).next.front();
        length = length_at(position.link, position.lateral);
        if (distance <= length || !goes_on(position.link)) break;
        distance -= length;
    }
    position.along = length > 0 ? distance / length : 0;
}

void Lane::advance(LanePos& position, float distance, Route route) const {
    // Written as a negation so that a distance that is not a number is turned away too.
    if (!(distance > 0) || !std::isfinite(distance + position.lateral + position.along)) return;
    for (int steps = 0; steps < most_sections; ++steps) {
        const float length = length_at(position.link, position.lateral);
        const float rest = rest_of_section(position.link, position.lateral) + (1 - position.along) * length;
        if (distance <= rest) return advance_in_section(position, distance);

        const Index here = section_of(position);
        // The first match counts, so a section should be in the route only once, as lap_route()
        // ensures.
        const auto place = std::ranges::find(route, here);
        if (place == route.end() || place + 1 == route.end())
            return set_in_section(position, here, position.lateral, 1);
        // With 30 m left here, a move of 45 m starts the next section with 15 m to go.
        set_in_section(position, *(place + 1), position.lateral, 0);
        distance -= rest;
    }
}

std::vector<Index> Lane::lap_route(Index i) const {
    std::vector<Index> route = {i};
    while (!section(route.back()).next.empty()) {
        const Index next = section(route.back()).next.front();
        // Stopping at any section already listed, not just the first, ends the walk even when the
        // way circles without returning to the start.
        if (std::ranges::find(route, next) != route.end()) break;
        route.push_back(next);
    }
    return route;
}

}  // namespace qv_ai
