/*
 * Builds the lap of a track from the level's files and follows one car round it. `Track` holds two
 * sets of points: one for every usable road node, linked by number, and a route that runs once
 * round the lap with rising distances. In each tick `Race::update` moves the clock, then finds the
 * car's place, then looks whether it crossed the line; this order matters, because the lap test
 * uses the distance just brought up to date. The score, the place and the display are worked out
 * from that state.
 */
#include "qv-sandbox/race.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <set>
#include <utility>

#include "qv-base/numbers.hpp"
#include "qv-level/names.hpp"
#include "qv-sandbox/loading.hpp"
#include "qv-sandbox/options.hpp"

namespace qv_sandbox {

using qv_level::names::LevelFile;

namespace {

constexpr float ticks_per_second = 60;
constexpr float shortest_step = 0.001f;  // m: nearer points have no direction between them

// With a length of 1000, -10 becomes 990 and 2300 becomes 300. The length must be above zero,
// which `Track::load` makes sure of.
float wrapped(float distance, float length) {
    float rest = std::fmod(distance, length);
    // The remainder has the sign of the distance, so one behind the line comes out negative.
    if (rest < 0) rest += length;
    return rest < length ? rest : 0;  // the sum may round up to the length
}

V3 direction_between(const V3& from, const V3& to, const V3& fallback) {
    const V3 way = to - from;
    // For points that nearly coincide the caller's own direction is more use than one made of
    // rounding errors.
    return length(way) > shortest_step ? direction_or(way, fallback) : fallback;
}

// A lap's way over the roads. All nodes that are asked for must have a link that leads on.
struct Lap {
    // Both members are references, so a lap must not be kept longer than the roads and the set it
    // was made from.
    const qv_level::track::Lip& roads;
    const std::set<std::uint32_t>& closed;  // sections

    bool is_open(std::uint32_t link) const {
        // A link number outside the table counts as closed.
        return link < roads.links.size() && !closed.contains(roads.links[link].section());
    }
    // Where the road forks, the lap takes the first way that is open.
    std::uint32_t way_on(std::size_t node) const {
        const auto& ways = roads.nodes[node].links_out;
        const auto open = std::ranges::find_if(ways, [&](std::uint32_t link) { return is_open(link); });
        // If every way is closed the first one is taken all the same, so that the road still leads
        // on.
        return open == ways.end() ? ways[0] : *open;
    }
    std::uint32_t next_node(std::size_t node) const { return roads.links[way_on(node)].end_node(); }
};

// How far along the scale of the link origins a lap begins.
float start_of_lap(const qv_level::track::Checkpoint& line, std::span<const float> link_origins,
                   const qv_level::track::Lip& roads) {
    if (line.link >= link_origins.size()) return 0;
    const float start = link_origins[line.link];
    // Usually the next one in the file, but not where a section ends.
    std::uint32_t next = line.link + 1;
    if (line.link < roads.links.size() && !roads.links[line.link].next.empty()) next = roads.links[line.link].next[0];
    if (next >= link_origins.size()) return start;
    // With origins 400 and 440 and a fraction of 0.25 the lap starts at 410. Where the next origin
    // is smaller, because the scale begins again there, the fraction is left out.
    return start + line.hit_fraction * std::max(link_origins[next] - start, 0.0f);
}

// A point for each node from which the road leads on.
std::vector<TrackPoint> points_of(const Lap& lap, std::span<const float> link_origins, float start, float length) {
    constexpr auto nowhere = std::numeric_limits<std::size_t>::max();
    const std::vector<qv_level::track::Node>& nodes = lap.roads.nodes;
    std::vector<TrackPoint> points;
    // Nodes that are skipped get no point, so the numbers of points and nodes drift apart and this
    // table leads from one to the other.
    std::vector<std::size_t> point_of_node(nodes.size(), nowhere);
    for (std::size_t node = 0; node < nodes.size(); ++node) {
        if (nodes[node].links_out.empty()) continue;
        const std::uint32_t link = lap.way_on(node);
        // The link is checked first, since `next_node` looks it up in the table of links.
        if (link >= std::min(link_origins.size(), lap.roads.links.size()) || lap.next_node(node) >= nodes.size())
            continue;
        const V3 position = nodes[node].position;
        const V3 direction = direction_between(position, nodes[lap.next_node(node)].position, nodes[node].forward());
        point_of_node[node] = points.size();
        // An origin of 50 with a start at 410 and a lap of 1000 gives a distance of 640. For now
        // each point is its own successor, and stays so if no point follows it.
        points.push_back({.position = position,
                          .direction = direction,
                          .distance = wrapped(link_origins[link] - start, length),
                          .passing = direction,
                          .next = points.size(),
                          .node = node});
    }
    // This needs a second pass, because a road may lead to a node whose point is made later than
    // its own.
    for (TrackPoint& point : points) {
        const std::size_t next = point_of_node[lap.next_node(point.node)];
        if (next == nowhere) continue;
        point.next = next;
        // The plane in which a point is passed faces halfway between the road that arrives and the
        // one that leaves. If the two cancel out, the leaving direction is used; where several
        // roads arrive, the last one handled decides.
        points[next].passing = direction_or(point.direction + points[next].direction, points[next].direction);
    }
    return points;
}

// Once round the lap, from the first point behind the start line.
std::vector<TrackPoint> route_through(const std::vector<TrackPoint>& points, const Lap& lap) {
    if (points.empty()) return {};
    // A closed road beside the line may have a point that is nearer.
    const auto rank = [&](const TrackPoint& point) {
        // False sorts before true, so points with an open way come first, and among them the one
        // with the smallest distance.
        return std::pair(!lap.is_open(lap.way_on(point.node)), point.distance);
    };
    const TrackPoint* here = &*std::ranges::min_element(points, {}, rank);

    // The way between a fork and where the roads meet again may be longer or shorter than the lap counts: its points
    // are spread over that.
    std::vector<TrackPoint> route;
    std::optional<std::size_t> fork;  // of the route's points
    // The number of steps is limited, so the walk ends even if the roads lead in a smaller circle
    // or a point is its own successor.
    for (std::size_t steps = 0; steps < points.size(); ++steps, here = &points[here->next]) {
        const qv_level::track::Node& node = lap.roads.nodes[here->node];
        // The roads have met again when a node has several links in and lies further along than
        // the fork.
        if (fork && node.links_in.size() > 1 && here->distance > route[*fork].distance) {
            const float begin = route[*fork].distance;
            const float way = route.back().distance + length(here->position - route.back().position) - begin;
            // Take a fork at 100, a last point at 330 and a meeting point at 300 that is 70 m
            // away. The way is then 300 m for 200 m of lap, so the last point moves to 100 + 230 *
            // 200 / 300 = 253. Left at 330, it would keep the meeting point out of the route.
            for (TrackPoint& between : std::span(route).subspan(*fork + 1))
                between.distance =
                    begin + (between.distance - begin) * (here->distance - begin) / std::max(shortest_step, way);
            fork.reset();
        }
        // A point that does not lie further along than the last is left out, also after the walk
        // has passed the start line again. The distances therefore rise strictly, which the search
        // in `Track::at` relies on.
        if (!route.empty() && !(here->distance > route.back().distance)) continue;
        // The copy's `next` still counts in the list of all points, not in the route.
        route.push_back(*here);
        // A new fork replaces one whose roads have not met yet.
        if (node.links_out.size() > 1) fork = route.size() - 1;
    }
    return route;
}

}  // namespace

std::expected<Track, std::string> Track::load(const Archives& archives, std::string_view level, char32_t subtrack) {
    using namespace qv_level::track;
    const auto read = [&](LevelFile::Kind kind, std::string_view name, auto parse) {
        return read_level_file(archives, level, {kind, subtrack}, name, parse);
    };
    const auto fault = [&](LevelFile::Kind kind, std::string_view what) {
        return std::unexpected(fault_of(level, {kind, subtrack}, what));
    };
    const auto checkpoints = read(LevelFile::TrackCheckpoints, "checkpoints", parse_checkpoints);
    if (!checkpoints) return std::unexpected(checkpoints.error());
    if (checkpoints->empty()) return fault(LevelFile::TrackCheckpoints, "checkpoints: no start line");
    const auto info = read(LevelFile::TrackLogicInfo, "logicinfo", parse_logic_info);
    if (!info) return std::unexpected(info.error());
    const float length = info->lap_length();
    // All places are wrapped to this length, so zero, negative or infinite values cannot be used.
    if (!(length > 0 && std::isfinite(length)))
        return fault(LevelFile::TrackLogicInfo, "logicinfo: the lap has no length");
    const auto origins = read(LevelFile::TrackLinkOrigins, "linkorigins", parse_link_origins);
    if (!origins) return std::unexpected(origins.error());
    const auto roads = read(LevelFile::TrackLip, "lip", parse_lip);
    if (!roads) return std::unexpected(roads.error());

    std::vector<float> link_origins;
    // The file's words hold the bits of floats, so they are reinterpreted and not converted.
    for (const std::uint32_t word : *origins) link_origins.push_back(std::bit_cast<float>(word));
    std::set<std::uint32_t> closed;
    if (const auto switches = read(LevelFile::TrackNis, "nis", parse_nis)) {  // without them all are open
        for (const Route& section : *switches) {
            // Sections whose flag is not set are closed to the lap.
            if (!section.flag) closed.insert(section.id);
        }
    }
    // The first checkpoint is the start line.
    return Track(checkpoints->front(), length, link_origins, *roads, closed);
}

// The route is made from the finished points, so these must be initialised before it.
Track::Track(const qv_level::track::Checkpoint& line, float length, std::span<const float> link_origins,
             const qv_level::track::Lip& roads, const std::set<std::uint32_t>& closed)
    : line_{line.position, line.normal, {line.axes[0], line.axes[1]}, {line.size.y, line.size.z}},
      length_(length),
      points_(points_of({roads, closed}, link_origins, start_of_lap(line, link_origins, roads), length)),
      route_(route_through(points_, {roads, closed})) {}

std::optional<Track::Place> Track::at(float distance) const {
    if (route_.empty()) return {};
    distance = wrapped(distance, length_);
    // The first point strictly beyond the distance; the one before it is at or behind the
    // distance.
    const auto behind = std::ranges::upper_bound(route_, distance, {}, &TrackPoint::distance);
    // Before the first and after the last point the route closes on itself. With a lap of 1000 and
    // points at 980 and 20, distance 5 lies 25 of 40 m along, a share of 0.625.
    const TrackPoint& from = behind == route_.begin() ? route_.back() : *std::prev(behind);
    const TrackPoint& to = behind == route_.end() ? route_.front() : *behind;
    const float along = wrapped(distance - from.distance, length_);
    const float whole = wrapped(to.distance - from.distance, length_);
    // A route of a single point has no way to go, and the share stays 0.
    const float share = whole > 0 ? std::clamp(along / whole, 0.0f, 1.0f) : 0;
    return Place{from.position + share * (to.position - from.position),
                 direction_between(from.position, to.position, from.direction)};
}

// Gives how far the car is past the point along the road, in lap distance, and less than zero
// while it is still before it.
float Track::beyond(std::size_t point, const V3& position) const {
    std::size_t start = point;
    // Which side of the point's plane the car is on decides whether the road behind or the road
    // ahead is measured.
    if (dot(position - points_[point].position, points_[point].passing) < 0) {
        // It is still on its way to the point: of the roads that meet there, on the nearest.
        float best = std::numeric_limits<float>::infinity();
        for (std::size_t i = 0; i < points_.size(); ++i) {
            if (points_[i].next != point || i == point) continue;
            const float squared = length_squared(points_[i].position - position);
            if (squared < best) best = squared, start = i;
        }
    }
    const TrackPoint &from = points_[start], &to = points_[points_[start].next];
    // Along the road between the two, from the planes that cut it at each of them.
    const auto way_from = [&](const TrackPoint& end) {
        constexpr float flattest = 0.1f;
        // Dividing by the cosine turns the distance to the plane into one along the road. The
        // lower bound keeps it within ten times where the road runs nearly in the plane.
        return dot(position - end.position, end.passing) / std::max(dot(from.direction, end.passing), flattest);
    };
    // With 30 m done and 10 m left on a way of 40 m the share is 0.75. That is 30 m beyond if the
    // road starts at the point, and -10 m if it ends there.
    const float done = way_from(from), left = -way_from(to);
    const float share = done + left > 0 ? std::clamp(done / (done + left), 0.0f, 1.0f) : 0.0f;
    // The remainder takes the way across the start line: from 990 to 10 on a lap of 1000 is 20. A
    // step backwards along the lap counts as no way at all.
    const float way = std::max(std::remainder(to.distance - from.distance, length_), 0.0f);
    return start == point ? share * way : (share - 1) * way;
}

Track::LineSide Track::line_side(const V3& position) const {
    const V3 from_line = position - line_.position;
    // The distance is negative behind the line and positive after it. The gate is a rectangle
    // around the line's position, measured along its two axes.
    return {.distance = dot(line_.normal, from_line),
            .inside_gate = std::abs(dot(line_.axes[0], from_line)) <= line_.half_extents[0] &&
                           std::abs(dot(line_.axes[1], from_line)) <= line_.half_extents[1]};
}

void Race::update(const Track& track, const V3& position) {
    // The clock goes first, so the tick in which the race starts already counts as running when
    // the line is watched.
    const bool running = run_clock();
    find_nearest(track, position);
    watch_line(track, position, running);
}

// Waits, counts down and starts. Returns whether the race runs in this tick.
bool Race::run_clock() {
    // Counting comes before the start below, so the tick count is still 0 in the tick that starts
    // the race.
    if (phase == Phase::Running) ++ticks;
    if (phase == Phase::Waiting) {
        const bool waited = wait > 0;
        if (waited) --wait;
        // A flying start runs as soon as the wait is used up, a standing one first counts down
        // from the tick after. With a wait of 2 and a countdown of 3 the flying race runs in the
        // second tick and the standing one in the fifth.
        if (flying) {
            if (wait == 0) phase = Phase::Running;
        } else if (!waited) {
            if (countdown > 0) --countdown;
            if (countdown == 0) phase = Phase::Running;
        }
    }
    return phase == Phase::Running;
}

// Looks at the points around the last place first: where roads cross, another one may be nearer. Those next to the last
// one on its road always count: where a shortcut ends, the distance along the lap leaps.
void Race::find_nearest(const Track& track, const V3& position) {
    constexpr float window = 250;   // m along the lap, to either side
    constexpr float on_track = 60;  // m
    const std::vector<TrackPoint>& points = track.points();
    const auto search = [&](auto admits) {
        std::optional<std::size_t> best;
        float best_squared = std::numeric_limits<float>::infinity();
        for (std::size_t i = 0; i < points.size(); ++i) {
            if (!admits(i)) continue;
            const float squared = length_squared(points[i].position - position);
            // The first point admitted is always taken, so the search fails only if none was
            // admitted.
            if (best && !(squared < best_squared)) continue;
            best = i;
            best_squared = squared;
        }
        if (!best) return false;
        // `put_at` sets `beyond` to 0, so the finer measure has to follow it.
        put_at(track, points[*best].distance);
        beyond = track.beyond(*best, position);
        // A car far from the road still gets its progress, but the point whose neighbours are
        // admitted next time stays the last one that was within 60 m.
        if (best_squared <= on_track * on_track) nearest = *best;
        return true;
    };
    const float before = progress.value_or(0);
    const std::size_t last = nearest;
    const auto in_window = [&](std::size_t i) {
        const float apart = std::abs(points[i].distance - before);
        // The distance is taken the shorter way round, so 990 and 10 on a lap of 1000 are 20
        // apart.
        return std::min(apart, track.length() - apart) <= window || i == points[last].next || points[i].next == last;
    };
    // All points are searched at the first tick, and whenever the window holds none.
    if (!progress || !search(in_window)) search([](std::size_t) { return true; });
}

void Race::put_at(const Track& track, float distance) {
    const float length = track.length();
    // From 990 to 10 on a lap of 1000 adds 20 and not -980. The first place is measured from 0, so
    // a car that starts at 980 begins with -20, behind the line.
    way += std::remainder(distance - progress.value_or(0), length);  // the shorter way round
    progress = distance;
    beyond = 0;
    if (way > 1.25f * length) way -= length;  // passed the line beside its gate: that lap is lost
}

void Race::watch_line(const Track& track, const V3& position, bool running) {
    const auto [now, inside_gate] = track.line_side(position);
    // The car must have been behind the line in the tick before and be inside the gate now. In the
    // first tick there is no earlier side, and so no crossing.
    const bool crossing = side && *side < 0 && now >= 0 && inside_gate;
    // The side is kept outside the gate too. Who passes beside it and then drives in has not
    // crossed, and must go back behind the line first.
    side = now;
    if (!crossing) return;
    // In the run-up to a flying start the line may be passed, but no lap can end.
    if (running || (flying && phase == Phase::Waiting)) crossed = true;
    // Half a lap must have been driven. Crossing at the start, or backing over the line and coming
    // again, therefore ends no lap.
    if (running && way > track.length() / 2) {
        // One length moves from the way to the count of laps, so the score does not jump.
        way -= track.length();
        end_lap();
    }
}

void Race::end_lap() {
    lap_ticks.push_back(ticks - last_lap_tick);
    last_lap_tick = ticks;
    // Once the race is finished the clock no longer counts, and the race time stands still.
    if (++laps_done >= laps) phase = Phase::Finished;
}

float Race::score(const Track& track) const {
    // Two laps of 1000 m, a way of 340 and 5 m still to the nearest point make 2335.
    return track.length() * static_cast<float>(laps_done) + way + beyond;
}

std::uint32_t Race::place(const Track& track, std::span<const float> others) const {
    const float own = score(track);
    // Only those strictly ahead count, so equal scores share the better place. Against 500, 500
    // and 300, a score of 500 is first and one of 400 third.
    return 1 + static_cast<std::uint32_t>(std::ranges::count_if(others, [&](float other) { return other > own; }));
}

float Race::race_time() const {
    return static_cast<float>(ticks) / ticks_per_second;
}

Hud Race::hud(std::uint32_t others, std::uint32_t place) const {
    const auto seconds = [](std::uint32_t time) { return static_cast<float>(time) / ticks_per_second; };
    // The lap shown stops at the last one once all are done. "Go" stands for the first 60 ticks, a
    // second, of a standing start.
    Hud hud{.lap = std::min(laps_done + 1, laps),
            .laps = laps,
            .race_time = race_time(),
            .place = place,
            .racers = others + 1,
            .go = phase == Phase::Running && ticks < 60 && !flying,
            .finished = phase == Phase::Finished};
    // Seconds are rounded up: 180 and 121 ticks both show 3, 120 shows 2, and the last tick still
    // shows 1.
    if (phase == Phase::Waiting && wait == 0 && !flying) hud.countdown = (countdown + 59) / 60;
    if (phase != Phase::Waiting) hud.lap_time = seconds(ticks - last_lap_tick);
    // The smallest of an empty list is not defined, so both times stay unset until a lap is done.
    if (!lap_ticks.empty()) {
        hud.last_lap = seconds(lap_ticks.back());
        hud.best_lap = seconds(std::ranges::min(lap_ticks));
    }
    return hud;
}

std::optional<std::string> Hud::start_signal() const {
    // The countdown takes precedence over the start call.
    if (countdown) return fmt::format("{}", *countdown);
    return go ? std::optional<std::string>("GO") : std::nullopt;
}

std::string Hud::line() const {
    const auto time = [](float seconds) {
        // 63.25 seconds give "1:03.250": the seconds are padded to six characters, so that the
        // columns keep their width.
        return fmt::format("{}:{:06.3f}", qv_base::to_int<std::uint32_t>(std::floor(seconds / 60)),
                           std::fmod(seconds, 60.0f));
    };
    const std::string of_laps = laps == Options::no_lap_limit ? "" : fmt::format("/{}", laps);
    // During the countdown and the start call the signal takes the place of the lap and its time.
    const std::string lead = start_signal().value_or(fmt::format("lap {}{} {}", lap, of_laps, time(lap_time)));
    return fmt::format("{} | pos {}/{} | race {} | best {}{}", lead, place, racers, time(race_time),
                       best_lap ? time(*best_lap) : "-", finished ? " | finished" : "");
}

}  // namespace qv_sandbox
