#include "qv-driving/chassis_feed.hpp"

#include <type_traits>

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

template <typename T>
void note(std::vector<T>& list, const std::type_identity_t<T>& entry) {
    if (list.size() < list.capacity()) list.push_back(entry);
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
        constexpr qv_physics::MassScales car_and_piece{0.1f, 2000};
        (car_is_a ? contact.scale_a : contact.scale_b) = car_and_piece.a;
        (car_is_a ? contact.scale_b : contact.scale_a) = car_and_piece.b;
        note(record_->mass_scales, car_and_piece);
    }

    const float car_mass = car_is_a ? contact.mass_a : contact.mass_b;
    const MotionType other_motion = car_is_a ? contact.motion_b : contact.motion_a;
    if (makes_sparks(pair, car_mass, other_motion)) {
        note(record_->sparks, {contact.position, normal, car_is_a ? contact.body_b : contact.body_a});
    }
}

void ChassisListener::contact_removed(const qv_physics::ContactEvent& contact) {
    if (contact.body_a == car_ || contact.body_b == car_) note(record_->ended, contact.pair_class);
}

}  // namespace qv_driving
