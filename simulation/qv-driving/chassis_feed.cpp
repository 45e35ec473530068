#include "qv-driving/chassis_feed.hpp"

namespace qv_driving {

using qv_physics::MotionType;
using qv_physics::PairClass;
namespace hull_response = qv_vehicle::hull_response;

namespace {

// Scraping along what does not give way makes sparks; along bodies of power plays only heavy vehicles do.
bool makes_sparks(PairClass pair, float car_mass, MotionType other) {
    constexpr float heavy = 2000;  // kg
    return pair != PairClass::Vehicles && !is_loose_piece(pair) &&
           (pair != PairClass::VehicleAndCustom || car_mass >= heavy) && other != MotionType::Dynamic;
}

}  // namespace

void ChassisListener::contact_added(qv_physics::ContactEvent& contact) {
    const bool car_is_a = contact.body_a == car_;
    if (!car_is_a && contact.body_b != car_) return;

    const qv_math::V3 normal = car_is_a ? -contact.normal : contact.normal;
    const PairClass pair = contact.pair_class;

    const auto verdict = hull_response::filter(record_->car, pair, contact.position, normal, contact.touching);
    if (verdict == hull_response::Verdict::RefuseWhilePushed) ++record_->pushed_contacts;
    if (verdict != hull_response::Verdict::Keep) {
        contact.disabled = true;
        return;
    }

    if (const auto surface = hull_response::surface(record_->car, pair, normal)) {
        // Mixed with themselves they keep their values, on the steps that the world counts in.
        contact.friction = qv_physics::contact::mix_friction(surface->friction, surface->friction);
        contact.restitution = qv_physics::contact::mix_restitution(surface->restitution, surface->restitution);
    }

    // Loose pieces fly out of a car's way and hardly slow it.
    if (is_loose_piece(pair)) {
        (car_is_a ? contact.scale_a : contact.scale_b) = 0.1f;
        (car_is_a ? contact.scale_b : contact.scale_a) = 2000;
        ++record_->loose_pieces;
    }

    const float car_mass = car_is_a ? contact.mass_a : contact.mass_b;
    const MotionType other_motion = car_is_a ? contact.motion_b : contact.motion_a;
    if (makes_sparks(pair, car_mass, other_motion) && record_->sparks.size() < ChassisRecord::max_sparks) {
        record_->sparks.push_back({contact.position, normal, car_is_a ? contact.body_b : contact.body_a});
    }
}

}  // namespace qv_driving
