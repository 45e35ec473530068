#include "qv-vehicle/hull_response.hpp"

#include <algorithm>

namespace qv_vehicle::hull_response {

using qv_physics::PairClass;

namespace {

constexpr float least_floor = 0.7071f;  // the up part of a normal that belongs to a floor

constexpr Surface wall{.friction = 0.1f, .restitution = 0.2f};
constexpr Surface floor{.friction = 0.5f, .restitution = 0.2f};
constexpr Surface loose_piece{.friction = 0.2f, .restitution = 0.2f};

// A moving car glides over low edges: its hull does not catch on upright or level faces below this height. The foot of
// a wall is none of them.
constexpr float glide_height = 0.36f;  // m above the car's origin
constexpr float least_glide_speed_mph = 5;

bool glides_over(const HullState& car, const V3& position, float up, std::span<const qv_physics::WorldPoint> touching) {
    const bool upright_or_level = up < 0.03f || up > 0.97f;
    const bool hit = car.crash && car.crash->from_hit;
    const auto is_low = [&](const V3& point) { return car.pose.apply_inv(point).y < glide_height; };
    return !hit && !car.floors_only && car.speed * mph_per_mps > least_glide_speed_mph && upright_or_level &&
           is_low(position) && std::ranges::all_of(touching, is_low, &qv_physics::WorldPoint::position);
}

}  // namespace

Verdict filter(const HullState& car, PairClass pair, const V3& position, const V3& normal,
               std::span<const qv_physics::WorldPoint> touching) {
    const float up = dot(normal, car.pose.q.rotate({0, 1, 0}));
    if (pair == PairClass::VehicleAndEnvironment)
        return glides_over(car, position, up, touching) ? Verdict::Refuse : Verdict::Keep;
    if (car.floors_only && up < least_floor) return Verdict::Refuse;
    const bool with_trailer = pair == PairClass::TruckAndTrailer;
    if (car.pushed && (pair == PairClass::Vehicles || with_trailer)) return Verdict::RefuseWhilePushed;
    if (car.crushed && with_trailer) return Verdict::Refuse;
    return Verdict::Keep;
}

std::optional<Surface> surface(const HullState& car, PairClass pair, const V3& normal) {
    if (pair == PairClass::Vehicles) return Surface{car.car_friction, car.car_restitution};
    if (is_loose_piece(pair)) return loose_piece;
    if (pair != PairClass::VehicleAndEnvironment && pair != PairClass::VehicleAndKeyframed) return std::nullopt;
    if (car.crash) return Surface{car.crash->friction, car.crash->from_hit ? 0.0f : car.crash->restitution};
    const bool on_floor = normal.y >= 0.7f || dot(normal, car.pose.q.rotate({0, 1, 0})) >= 0.7f;
    return on_floor ? floor : wall;
}

}  // namespace qv_vehicle::hull_response
