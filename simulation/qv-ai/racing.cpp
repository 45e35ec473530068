/*
 * Plans a driver's way: it lays a short path from the car over to a lateral target, turns it into
 * samples with speed limits, and reads the aim and the wanted speed from those. The lateral target
 * is computed on every update that has a position, while path, samples and the view of the traffic
 * stay until must_replan asks for new ones. The steps of a replan must keep their order, since
 * each reads what the one before left in the members. A sidestep chosen in a replan reaches the
 * lateral target on the next update.
 */
#include "qv-ai/racing.hpp"

#include <algorithm>
#include <cmath>

#include "qv-ai/numbers.hpp"
#include "qv-math/units.hpp"

namespace qv_ai {

namespace {

constexpr float advance_step = 10;  // m between two points of the path

// A uniform cubic B-spline through four control points; t runs from 0 to 1.
V3 spline(std::span<const Follower::PathPoint> points, float t) {
    // The weights add up to 1. At t = 0 they are 1/6, 4/6, 1/6 and 0, so the curve runs near its
    // control points, not through them, unless points coincide.
    const float t2 = t * t, t3 = t2 * t, u = 1 - t;
    return points[0].position * (u * u * u / 6) + points[1].position * ((3 * t3 - 6 * t2 + 4) / 6) +
           points[2].position * ((-3 * t3 + 3 * t2 + 3 * t + 1) / 6) + points[3].position * (t3 / 6);
}

// The speed at which the car takes a bend.
float corner_mph(const CornerSpeeds& speeds, float radius) {
    // Interpolates over the 20 m between two radii, hence the 0.05. With the default speeds 30 m
    // gives 50 + 50 * 10 * 0.05 = 75 mph; radii below 20 m or above 60 m extend the same lines.
    const float mph = radius < 40 ? speeds.at_20 + (speeds.at_40 - speeds.at_20) * (radius - 20) * 0.05f
                                  : speeds.at_40 + (speeds.at_60 - speeds.at_40) * (radius - 40) * 0.05f;
    constexpr float slowest = 30, fastest = 180, fallback = 60;
    if (mph < slowest) return fallback;
    return std::min(mph, fastest);
}

}  // namespace

FollowTarget Follower::update(const Lane& lane, Route route, const std::optional<LanePos>& position,
                              const FollowCar& car, const FollowParams& params, float desired_offset,
                              const Traffic& traffic) {
    if (!position) return {.lateral_target = lateral_target_};

    compute_lookahead(lane, *position, car, params.band, desired_offset, traffic);
    if (must_replan(car)) {
        look_at_traffic(lane, route, *position, car, traffic.cars);
        lay_path(lane, route, *position, car, qv_base::at(params.blend_distances, car.blend, "blend distance"));
        sample_path(car);
        limit_speeds(car, params.corner_speeds);
        brake_in_time(car.top_mph, params.braking());
    }
    return {aim_point(*position, car, params), dest_speed(car, params), lateral_target_};
}

void Follower::compute_lookahead(const Lane& lane, const LanePos& position, const FollowCar& car, const LineBand& band,
                                 float desired_offset, const Traffic& traffic) {
    // A sidestep around traffic overrides both the racing line and yielding until the next replan
    // drops or renews it.
    if (avoidance_offset_) {
        lateral_target_ = *avoidance_offset_;
        return;
    }
    float wanted = desired_offset;
    if (!(car.start_distance > car.race_distance && car.start_count < 2)) {
        // Skilled drivers keep to a narrow band around the racing line.
        const float offset = lane.offset_m(position);
        // With the default band a skill of 0.5 gives 0.75 * 0.75 = 0.5625, so on a road 12 m wide
        // the reach is 3.375 m. At skill 1 it is zero.
        const float share = (1 - car.skill * car.skill) * (band.skill_0 - band.skill_1) + band.skill_1;
        const float reach = 0.5f * lane.width_at(position) * share;
        // Takes off the desired offset what the car is outside the band: at 5 m with a reach of
        // 3.375 m, a desired 5 m becomes 3.375 m. Inside the band it stays as it is.
        wanted = std::max(-reach, std::min(reach, offset)) + desired_offset - offset;
    }
    lateral_target_ =
        obstacle::yield_lookahead(lane, position, car.no_obstacles, car.race_distance, desired_offset, wanted, traffic);
}

// The car has passed the first sample, or is far from it.
bool Follower::must_replan(const FollowCar& car) const {
    // Squared, so about 4.2 m. Sample 1 is the one to watch, because sample 0 is the car's own
    // place at the last replan.
    constexpr float far2 = 18;  // m2
    const V3 to_first = samples_[1].position - car.position;
    return replan_count_ == 0 || dot(to_first, car.forward) < 0 || length_squared(to_first) > far2;
}

void Follower::look_at_traffic(const Lane& lane, Route route, const LanePos& position, const FollowCar& car,
                               std::span<const ObstacleSource> cars) {
    constexpr float reach = 100;  // m
    const auto& [min_x, max_x, min_z, max_z] = car.footprint;
    const float radius = 0.5f * length(V3{max_x - min_x, 0, max_z - min_z});
    near_.clear();
    for (const ObstacleSource& other : cars) {
        if (length_squared(other.position - car.position) < reach * reach)
            near_.push_back(obstacle::record(other, radius));
    }
    // Goes backwards, so that erasing an entry does not shift those still to be checked.
    for (std::size_t i = tracked_.size(); i-- > 0;) {
        if (std::ranges::find(near_, tracked_[i].id, &Body::id) == near_.end()) tracked_.erase(i);
    }

    avoidance_offset_.reset();
    // lay_path reads the grid even when there is nothing to avoid, so old marks have to go.
    if (near_.empty() || car.no_obstacles) return grid_.clear();
    grid_.update(lane, route, near_, position);
    choose_free_lane(lane, position);
}

// Makes for the free lane that is nearest, and passes every car on that side of it.
void Follower::choose_free_lane(const Lane& lane, const LanePos& position) {
    const auto free = grid_.free_lanes();
    // Either way the avoidance offset stays empty, and tracked_ keeps the sides from an earlier
    // replan.
    if (free.empty() || free.is_full()) return;
    const float nearest =
        *std::ranges::min_element(free, {}, [&](float lateral) { return std::abs(lateral - position.lateral); });
    avoidance_offset_ = (nearest - 0.5f) * lane.width_at(position) * 0.5f;

    tracked_.clear();
    for (const Body& body : near_) {
        const auto link = lane.locate_point(body.centre);
        const float lateral = link ? lane.lateral(*link, body.centre) : 0.5f;
        // Lateral grows to the right, so a chosen lane with the larger value means passing on the
        // right. A car on no link counts as being in mid-road.
        tracked_.push_back({body.id, nearest > lateral});
    }
}

// Points along the lanes that blend from where the car is over to its lateral target. The ends stand three times, so
// that the spline begins and ends there.
void Follower::lay_path(const Lane& lane, Route route, const LanePos& position, const FollowCar& car,
                        float blend_distance) {
    ++replan_count_;
    const V3 ahead = unit(level(car.forward));
    const float offset = lane.offset_m(position);
    path_.clear();
    for (int i = 0; i < 3; ++i) path_.push_back({lane.world(position), ahead});

    LanePos walk = position;
    for (std::size_t step = 1; step <= advances; ++step) {
        const float distance = advance_step * static_cast<float>(step);
        lane.advance(walk, advance_step, route);
        // With a blend distance of 30 m the points at 10, 20 and 30 m have gone a third, two
        // thirds and all of the way. The offset is set afresh at each step, so a sidestep by
        // keep_clear does not carry over to the next point.
        lane.set_offset(walk, 1, mix(offset, lateral_target_, std::min(distance / blend_distance, 1.0f)));
        keep_clear(lane, step, walk);
        path_.push_back({lane.world(walk), ahead});
    }

    // Needs a second pass, because a direction averages the way in and the way out. Point 0 keeps
    // the car's heading, which sample_path hands to sample 0.
    for (std::size_t i = 1; i < path_.size(); ++i) {
        const V3 arriving = unit(path_[i].position - path_[i - 1].position);
        const bool is_last = i + 1 == path_.size();
        path_[i].direction =
            is_last ? arriving : unit((arriving + unit(path_[i + 1].position - path_[i].position)) * 0.5f);
    }
    // Comes after the directions, so that the last real point is still treated as the last.
    for (int i = 0; i < 2; ++i) path_.push_back(PathPoint(path_.back()));
}

// Moves a point of the path beside the car that is in its way.
void Follower::keep_clear(const Lane& lane, std::size_t row, LanePos& position) const {
    const Grid::Cell& cell = grid_.cell_at(row, Grid::column_at(position.lateral));
    if (!cell.marked) return;
    // Cars without a recorded side are passed on the right.
    const auto tracked = std::ranges::find(tracked_, cell.id, &Tracked::id);
    const float beside = grid_.pass(cell.id, tracked == tracked_.end() || tracked->pass_on_right);
    lane.set_offset(position, 1, lane.offset_m({position.link, beside, position.along}));
}

void Follower::sample_path(const FollowCar& car) {
    constexpr float spacing = 3;  // m
    // A segment takes four neighbouring points, so the 12 points of a path make 9 segments, and a
    // step is 0.09 of one.
    const std::size_t segments = path_.size() - 3;
    const float step = 0.01f * static_cast<float>(segments);
    const std::span<const PathPoint> points(path_);

    samples_[0] = {car.position, path_[0].direction, car.mph, 0};
    float place = 0;  // in segments
    for (std::size_t next = 1; next < samples_.size();) {
        place += step;
        // Keeps the segment at 8 or below for 12 points, so that subspan finds its four.
        if (!(place < static_cast<float>(segments))) {
            samples_[next].position = path_.back().position;
            return;
        }
        const auto segment = static_cast<std::size_t>(place);
        const V3 point = spline(points.subspan(segment, 4), place - static_cast<float>(segment));
        if (length_squared(point - samples_[next - 1].position) >= spacing * spacing) samples_[next++].position = point;
    }
}

void Follower::limit_speeds(const FollowCar& car, const CornerSpeeds& corner_speeds) {
    constexpr float straight = qv_math::radians_per_degree;
    constexpr float slowest = 60;  // mph
    for (std::size_t i = 1; i < samples_.size(); ++i) {
        const Sample& previous = samples_[i - 1];
        Sample& sample = samples_[i];
        const V3 way = sample.position - previous.position;
        sample.direction = unit(level(way));

        // Rounding can push the product of unit vectors past 1, where acos yields NaN. Turns
        // beyond 90 degrees count as 90.
        const float facing = std::clamp(dot(previous.direction, sample.direction), 0.0f, 1.0f);
        const auto turn = static_cast<float>(std::acos(static_cast<double>(facing)));
        // The radius follows from way and turn: 3 m with a turn of 0.1 rad make about 30 m, which
        // is about 75 mph at the default speeds. Turns under one degree skip the division by a
        // sine near zero.
        const float mph = turn < straight ? car.top_mph : corner_mph(corner_speeds, length(way) / qv_math::sine(turn));
        sample.mph = mph < slowest ? slowest : std::min(mph, car.top_mph);
        sample.time = previous.time + length(way) / std::max(slowest, car.mph);
    }
}

// Lowers the limits in front of each slow sample, so that the brakes can meet it.
void Follower::brake_in_time(float top_mph, float braking) {
    constexpr std::size_t last = 19;
    constexpr float stretch = 3;  // m between two samples
    for (std::size_t i = 1; i <= last; ++i) {
        if (!(samples_[i + 1].mph < top_mph)) continue;
        // Stops at sample 1, since sample 0 holds the speed the car has already.
        for (std::size_t j = i; j >= 1; --j) {
            float mph = samples_[j + 1].mph;
            const float speed = mph * qv_math::game_units::mps_per_mph;
            // Finds the speed 3 m earlier from the braking time: with 15 m/s2, a limit of 60 mph
            // allows about 64 mph one sample before. A negative term would make the root NaN, so a
            // speed that low is passed on unchanged.
            const float under_root = speed * speed - 2 * stretch * braking;
            if (under_root >= 0) {
                const float time = (speed - std::sqrt(under_root)) / braking;
                mph = (speed + std::abs(time) * braking) * qv_math::game_units::mph_per_mps;
            }
            samples_[j].mph = std::min(samples_[j].mph, mph);
        }
    }
}

V3 Follower::aim_point(const LanePos& position, const FollowCar& car, const FollowParams& params) const {
    const bool is_on_road = position.lateral >= 0 && position.lateral <= 1;
    if (!is_on_road && !car.no_obstacles) return qv_base::at(samples_, params.off_lane_sample, "sample").position;
    const Sample& sample = qv_base::at(samples_, params.aim_sample, "sample");
    return sample.position + sample.direction * params.lookahead.eval(car.skill);
}

float Follower::dest_speed(const FollowCar& car, const FollowParams& params) const {
    // Uses the sample that also sets the aim on the road; later bends are already worked into its
    // limit by brake_in_time.
    return params.speed_factor.eval(car.skill) * qv_base::at(samples_, params.aim_sample, "sample").mph;
}

}  // namespace qv_ai
