/*
 * Foretells whether a car meets a danger zone while that zone is active, and for how long.
 * `estimate` moves the car along the lane with `advance`, to where it is when the zone's time
 * begins and to where it is when that ends. The straight line between the two places is then swept
 * against the zone, as a sphere or as a box. Crossings are given in parts of that line, which
 * `estimate` turns back into seconds to pick the zone with the longest time.
 */
#include "qv-powerplay/estimate.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

namespace qv_powerplay {

using estimate::Crossing;
using estimate::Place;
using qv_ai::Lane;

namespace {

constexpr float acceleration = 10;  // m/s2
// Below this, a movement counts as none, which also keeps the sweeps from dividing by almost
// nothing.
constexpr float no_way = 1e-6f;     // m

// A car that speeds up to a target, and then keeps it.
struct SpeedingUp {
    // `time` and `distance` are worked out from the fields above them, so the order of the fields
    // matters. They only make sense for a target above the speed: from 10 to 30 m/s takes 2 s and
    // 40 m.
    float speed, target;  // m/s
    float time = (target - speed) / acceleration;
    float distance = speed * time + acceleration / 2 * time * time;

    // Within the stretch of speeding up, this solves way = speed * t + acceleration / 2 * t² for
    // t. From 10 to 30 m/s, 15 m take 1 s; 70 m take 2 s for the first 40 m and 1 s for the rest.
    float time_for(float way) const {
        if (way > distance) return (way - distance) / target + time;
        return (std::sqrt(speed * speed + 2 * acceleration * way) - speed) / acceleration;
    }
    float speed_after(float seconds) const { return std::min(speed + acceleration * seconds, target); }
    // The inverse of `time_for`.
    float way_in(float seconds) const {
        return seconds < time ? speed * seconds + acceleration / 2 * seconds * seconds
                              : (seconds - time) * target + distance;
    }
};

qv_ai::Index next_link(const Lane& lane, const qv_ai::Link& link) {
    constexpr float closed = 0.001f;
    for (const qv_ai::Index next : link.next) {
        if (lane.section(lane.link(next).section).weight > closed) return next;
    }
    // With every way closed, the last one is taken. `link.next` must not be empty; `advance`
    // checks that before it calls.
    return link.next.back();
}

}  // namespace

Place estimate::advance(const Lane& lane, const Place& start, float lateral, float seconds, float speed,
                        float target_speed) {
    Place place = start;
    // A time of zero or less leaves the car where it is, which `estimate` relies on when a zone's
    // time begins before now.
    if (!(seconds > 0) || !(speed > 0 || target_speed > 0)) return place;
    // No car gets round more than once; roads without a length would otherwise never end.
    for (std::size_t steps = 0; steps < lane.links.size(); ++steps) {
        const V3 target = lane.end(place.link).point_at(lateral);
        const V3 way = target - place.position;
        const float distance = length(way);
        const bool speeds_up = target_speed > speed;
        const SpeedingUp car = {speed, target_speed};
        // A link without length takes no time; dividing could give 0 / 0 here.
        const float time = distance == 0 ? 0 : speeds_up ? car.time_for(distance) : distance / target_speed;
        if (seconds <= time) {
            const float driven = speeds_up ? car.way_in(seconds) : seconds * speed;
            if (distance > 0) place.position += way * (driven / distance);
            return place;
        }
        seconds -= time;
        // The speed reached is carried over to the next link.
        if (speeds_up) speed = car.speed_after(time);

        const qv_ai::Link& link = lane.link(place.link);
        // The road ends here, and the seconds that remain are dropped.
        if (link.next.empty()) return {lane.end(place.link).position, place.link};
        place.link = next_link(lane, link);
        place.position = lane.start(place.link).point_at(lateral);
    }
    return place;
}

std::optional<Crossing> estimate::sweep_sphere(const V3& start, const V3& way, const V3& centre, float radius) {
    const V3 from_centre = start - centre;
    const bool starts_inside = length_squared(from_centre) <= radius * radius;
    const float distance = length(way);
    // Something that stands still inside stays there: the huge exit makes `estimate` see a time
    // far beyond half a second.
    if (distance < no_way) {
        constexpr float never = 9e30f;
        return starts_inside ? std::optional(Crossing{never, never}) : std::nullopt;
    }
    const V3 direction = way * (1 / distance);
    const float nearest = -dot(from_centre, direction);  // m along the way
    const float apart = length_squared(from_centre + direction * nearest);
    // A miss if the line passes outside the sphere, or if the sphere lies behind a start that is
    // outside it.
    if (apart > radius * radius || (nearest < 0 && !starts_inside)) return std::nullopt;
    const bool ends_inside = length_squared(from_centre + way) <= radius * radius;
    if (nearest > distance && !ends_inside) return std::nullopt;
    // By Pythagoras: a sphere of radius 5 passed 3 m from its centre has a half chord of 4 m. If
    // the nearest point is 10 m along a way of 20 m, entry is 0.3 and exit 0.7. Entry is below 0
    // for a start inside, and exit above 1 for an end inside.
    const float half_chord = std::sqrt(radius * radius - apart);
    return Crossing{(nearest - half_chord) / distance, (nearest + half_chord) / distance};
}

// The way is inside where it is between all three pairs of sides.
std::optional<Crossing> estimate::sweep_box(const V3& start, const V3& way, const Affine& box, const V3& half_extents) {
    float entry = 0, exit = std::numeric_limits<float>::max();
    const V3 from_centre = start - box.t;
    const std::pair<const V3&, float> sides[] = {
        {box.x, half_extents.x}, {box.y, half_extents.y}, {box.z, half_extents.z}};
    for (const auto& [axis, half] : sides) {
        // Projections on the box's axes, which have to be of unit length for the half extents to
        // be in metres.
        const float at = dot(axis, from_centre), along = dot(axis, way);
        // Parallel to this pair of sides: either outside for the whole way, or not limited by
        // them.
        if (std::abs(along) < no_way) {
            if (std::abs(at) > half) return std::nullopt;
            continue;
        }
        // From -10 with a way of 20 and a half extent of 2, the sides are met at 0.4 and 0.6. A
        // way in the other direction swaps the two, hence the min and max below.
        const float low = (-half - at) / along, high = (half - at) / along;
        entry = std::max(entry, std::min(low, high));
        exit = std::min(exit, std::max(low, high));
    }
    // The last entry comes after the first exit, or the box lies beyond the end of the way.
    if (entry > exit || entry > 1) return std::nullopt;
    return Crossing{entry, exit <= 1 ? std::optional(exit) : std::nullopt};
}

std::optional<Reach> estimate::estimate(const Lane& lane, const CarOnLane& car, std::span<const DangerZone> zones) {
    constexpr float farthest = 1000;  // m
    constexpr float earlier = 0.5f;   // s, where there are several zones
    constexpr V3 height = {0, 0.5f, 0};
    const float lateral = std::clamp(lane.lateral(car.link, car.position), 0.0f, 1.0f);
    const auto drive = [&](const Place& from, float seconds) {
        return advance(lane, from, lateral, seconds, car.speed, car.target_speed);
    };

    std::optional<Reach> longest;
    for (std::size_t i = 0; i < zones.size(); ++i) {
        const DangerZone& zone = zones[i];
        if (length_squared(zone.transform.t - car.position) > farthest * farthest) continue;
        const float from = zone.from - (zones.size() > 1 ? earlier : 0);
        const Place first = drive({car.position, car.link}, from);
        const Place last = drive(first, zone.to - from);
        // Bends of the road between the two places are cut straight.
        const V3 start = first.position + height, way = last.position - first.position;

        std::optional<Crossing> crossing;
        if (zone.is_box) {
            // Takes the size of each half extent without its sign, as a negative one would turn
            // the box inside out.
            const V3 half = max(zone.half_extents, -zone.half_extents);
            // The half diagonal grows by the radius, so each side grows by less: (3, 4, 0) with a
            // radius of 1 becomes (3.6, 4.8, 0).
            const V3 wider = half + qv_math::direction_or(half, {}) * car.radius;
            crossing = sweep_box(start, way, zone.transform, wider);
        } else {
            crossing = sweep_sphere(start, way, zone.transform.t, zone.radius + car.radius);
        }
        if (!crossing) continue;
        const float time = (zone.to - from) * crossing->exit.value_or(0);
        // On a tie the earlier zone stays. A time of 0.3 s gives a share of 0.3, and 0.6 s gives
        // 1.
        if (!longest || time > longest->time) longest = Reach{i, time > 0.5f ? 1 : time, time};
    }
    return longest;
}

}  // namespace qv_powerplay
