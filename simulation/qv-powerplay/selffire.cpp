/*
 * Starts power plays by where the player's car is and where it will soon be. build turns requests
 * into entries once and marks each danger zone with its distance along the route. step then goes
 * over the entries, moves their states on and returns what starts, asking check only about zones
 * close ahead. Distances of zones, player and car are compared directly, so they must all come
 * from the same route data.
 */
#include "qv-powerplay/selffire.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "qv-ai/obstacle.hpp"
#include "qv-base/text.hpp"

namespace qv_powerplay {

using qv_ai::Index;
using qv_ai::Lane;
using selffire::Again;
using selffire::Meeting;

namespace {

// The first power play of that name, with or without the folder in front of it.
std::optional<std::size_t> definition_named(const Library& library, std::string_view name) {
    const auto found = std::ranges::find_if(library.definitions, [&](const PowerplayDef& definition) {
        return qv_base::equal_ignoring_case(definition.name, name) ||
               qv_base::equal_ignoring_case(library::short_name(definition), name);
    });
    if (found == library.definitions.end()) return std::nullopt;
    return static_cast<std::size_t>(found - library.definitions.begin());
}

}  // namespace

// Returns the distance from the start line as a share of the distances from both ends: 30 m and 10
// m give 0.75. A sum under 1 m gives 0, which also avoids dividing by 0. A point outside the link
// can give less than 0 or more than 1; distance clamps that.
float RouteDistance::along(const Lane& lane, Index link, const V3& point) {
    const float from_start = dot(lane.link(link).start_normal, point - lane.left(link));
    const float from_end = dot(lane.link(link).end_normal, point - lane.right(link));
    constexpr float shortest = 1;  // m
    return from_start + from_end < shortest ? 0 : from_start / (from_start + from_end);
}

float RouteDistance::distance(const Lane& lane, Index link, const V3& point) const {
    // Comparisons with a value that is no number fail, so a zone marked this way never sets
    // anything off in step.
    if (link >= starts.size()) return std::numeric_limits<float>::quiet_NaN();
    const float inside = std::clamp(along(lane, link, point), 0.0f, 1.0f) * lane.link(link).length;
    const float distance = starts[link] + inside + offset;
    // With an offset of -50 m, a point 20 m into a lap of 4000 m comes out at 3970 m.
    return distance < 0 ? distance + total : distance;
}

std::vector<Starter::Entry> selffire::build(const Library& library, const Lane& lane, const RouteDistance& route,
                                            std::span<const Request> requests) {
    constexpr float near = 100;  // m
    std::vector<Starter::Entry> entries;
    for (const Request& request : requests) {
        const auto definition = definition_named(library, request.name);
        const auto trigger = std::ranges::find(library.definition_of, definition);
        // A request is dropped when no definition has its name, or when no trigger leads to that
        // definition.
        if (!definition || trigger == library.definition_of.end()) continue;
        Starter::Entry& entry = entries.emplace_back();
        entry.definition = *definition;
        entry.trigger = static_cast<std::size_t>(trigger - library.definition_of.begin());
        entry.shift = request.shift;
        entry.route_changing = library.definitions[*definition].route_changing;
        entry.repeat = request.repeat;
        for (const DangerZone& zone : zones::danger_zones(library, *definition, {})) {
            const auto link = lane.locate_point(zone.transform.t);
            const float at = link ? route.distance(lane, *link, zone.transform.t) : 0;
            // The shift is left out of these marks; step and check add it.
            entry.zones.push_back({zone, at, at - near});
        }
    }
    return entries;
}

std::vector<selffire::Start> selffire::step(Starter& starter, const Lane& lane, const SelfFireCar& player,
                                            const std::function<Again(std::size_t)>& query) {
    std::vector<Start> starts;
    for (Starter::Entry& entry : starter.entries) {
        if (entry.state == Starter::Entry::Finished) continue;
        if (entry.state == Starter::Entry::Repeating) {
            // After the first start neither bar nor zones matter. The answer alone starts it again
            // or ends it, and NotYet leaves it for the next step.
            const Again again = query(entry.definition);
            if (again == Again::Now) starts.push_back({entry.definition, entry.trigger});
            if (again == Again::Never) entry.state = Starter::Entry::Finished;
            continue;
        }
        const bool bar_fits = starter.bar_min <= player.bar && player.bar <= starter.bar_max;
        if (!bar_fits && !(entry.route_changing && starter.route_changers_anyway)) continue;
        // With a mark at 350 m and a shift of 20 m, the player must be between 270 m and 370 m.
        // This is tested first, so check runs for close zones only. Near sets the power play off
        // as well as Hit.
        const bool goes_off = std::ranges::any_of(entry.zones, [&](const ZoneMark& mark) {
            return mark.begin + entry.shift < player.distance && player.distance < mark.at + entry.shift &&
                   check(lane, starter.route, player.car, mark, entry.shift) != Meeting::None;
        });
        if (!goes_off) continue;
        starts.push_back({entry.definition, entry.trigger});
        entry.state = entry.repeat ? Starter::Entry::Repeating : Starter::Entry::Finished;
    }
    return starts;
}

Meeting selffire::check(const Lane& lane, const RouteDistance& route, const CarOnLane& car, const ZoneMark& mark,
                        float shift) {
    const Index link =
        lane.quad_contains(car.link, car.position) ? car.link : link_in_section(lane, car.link, car.position);
    const float lateral = lane.lateral(link, car.position);
    const auto after = [&](float seconds) {
        return estimate::advance(lane, {car.position, link}, lateral, seconds, car.speed, car.target_speed);
    };
    const DangerZone& zone = mark.zone;
    // This is 35% of the way through the zone's time: from 2 s to 4 s gives 2.7 s. A car that has
    // not reached the zone by then does not meet it.
    const estimate::Place later = after(0.65f * zone.from + 0.35f * zone.to);
    if (mark.at + shift > route.distance(lane, later.link, later.position)) return Meeting::None;

    const V3 start = after(zone.from).position;
    const auto& [x, y, z] = zone.half_extents;
    const qv_ai::Body box = {
        .centre = zone.transform.t, .axes = {zone.transform.x, zone.transform.y, zone.transform.z}, .half = {x, y, z}};
    // The path is the straight line from where the car is when the zone's time begins to where it
    // is at the later moment. Missing the box still counts as Near.
    const float entry = qv_ai::obstacle::sweep(box, start, later.position - start);
    return entry < qv_ai::obstacle::no_hit ? Meeting::Hit : Meeting::Near;
}

Index selffire::link_in_section(const Lane& lane, Index link, const V3& point) {
    constexpr float inside = 1e-6f;
    const qv_ai::Section& section = lane.section(lane.link(link).section);
    Index best = section.first;
    float best_distance = lane.dist2(best, point);
    Index next = section.first;
    // The walk follows the first successor of each link, so other branches are not searched. The
    // last link is measured too, because the test comes before the step to it. The step count ends
    // a chain that loops without reaching it.
    for (std::size_t steps = 0; steps < lane.links.size() && next != section.last && best_distance >= inside; ++steps) {
        // A chain that breaks off goes on with its last link.
        next = lane.link(next).next.empty() ? section.last : lane.link(next).next.front();
        const float distance = lane.dist2(next, point);
        if (distance >= best_distance) continue;
        best = next;
        best_distance = distance;
    }
    return best;
}

}  // namespace qv_powerplay
