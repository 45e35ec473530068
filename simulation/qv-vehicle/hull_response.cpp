#include "qv-vehicle/hull_response.hpp"

#include <algorithm>
#include <cmath>

namespace qv_vehicle::hull_response {

using qv_physics::PairClass;

namespace {

// On the side of the plane towards which its corners run clockwise: below it, as the plane of a hull is given.
bool lies_below(const std::array<V3, 3>& plane, const V3& point) {
    const V3 down = direction_or(cross(plane[2] - plane[1], plane[2] - plane[0]), {});
    return dot(point - plane[0], down) > 0;
}

// The foot of a wall is no low edge: the car touches the wall above it as well.
bool glides_over(const HullState& car, const V3& position, float up, std::span<const qv_physics::WorldPoint> touching) {
    const HullFilter& filter = car.filter;
    const bool upright_or_level = up < filter.upright || up > filter.level;
    const bool catches = (car.crash && (car.crash->from_hit || car.crash->remote)) ||
                         (filter.kind_limit >= 14 && filter.kind_limit <= 23);
    const auto is_low = [&](const V3& point) { return lies_below(filter.glide_plane, car.pose.apply_inv(point)); };
    return filter.glides && !catches && !car.floors_only && car.speed * mph_per_mps > filter.least_glide_speed_mph &&
           upright_or_level && is_low(position) &&
           std::ranges::all_of(touching, is_low, &qv_physics::WorldPoint::position);
}

}  // namespace

Verdict filter(const HullState& car, PairClass pair, const V3& position, const V3& normal,
               std::span<const qv_physics::WorldPoint> touching) {
    if (car.filter.meets_nothing) return Verdict::Refuse;
    const float up = dot(normal, car.pose.q.rotate({0, 1, 0}));
    if (pair == PairClass::VehicleAndEnvironment)
        return glides_over(car, position, up, touching) ? Verdict::Refuse : Verdict::Keep;
    if (car.floors_only && up < car.filter.least_floor) return Verdict::Refuse;
    const bool with_trailer = pair == PairClass::TruckAndTrailer;
    if (car.pushed && (pair == PairClass::Vehicles || with_trailer)) return Verdict::RefuseWhilePushed;
    if (pair == PairClass::Vehicles) {
        if (!car.filter.meets_vehicles) return Verdict::Refuse;
        const bool shoved_over =
            car.shove_speed > car.filter.most_shove_speed && std::abs(up) > car.filter.most_shove_up;
        if (shoved_over) return Verdict::RefuseWhilePushed;
    }
    if (car.crushed && with_trailer) return Verdict::Refuse;
    return Verdict::Keep;
}

std::optional<HullSurfaces::Surface> surface(const HullState& car, PairClass pair, const V3& normal) {
    const HullSurfaces& surfaces = car.surfaces;
    if (pair == PairClass::Vehicles) return surfaces.vehicle;
    if (is_loose_piece(pair)) return surfaces.loose_piece;
    if (pair != PairClass::VehicleAndEnvironment && pair != PairClass::VehicleAndKeyframed) return std::nullopt;
    if (car.crash)
        return HullSurfaces::Surface{car.crash->friction, car.crash->from_hit ? 0.0f : car.crash->restitution};

    // A little less than for a floor: a slope of 45 degrees must not change its friction with each rounding.
    constexpr float least_up = 0.7f;
    const bool on_floor = normal.y >= least_up || dot(normal, car.pose.q.rotate({0, 1, 0})) >= least_up;
    const HullSurfaces::Ground& ground = pair == PairClass::VehicleAndKeyframed ? surfaces.keyframed : surfaces.level;
    return on_floor ? ground.floor : ground.wall;
}

}  // namespace qv_vehicle::hull_response
