#include "qv-vehicle/chassis_contact.hpp"

namespace qv_vehicle {

void ChassisContacts::add(const qv_physics::ContactEvent& contact, qv_physics::BodyId car,
                          const ContactVelocities& velocities) {
    if (contact.disabled || (contact.impulse <= 0 && contact.separation > 0)) return;
    const bool car_is_a = contact.body_a == car;

    // Classes of pairs, as the physics world numbers them.
    constexpr int with_car = 1, with_level = 2, with_moving_level = 5;
    const int pair = contact.pair_class;
    touching_ |= pair == with_car || pair == with_level || pair == with_moving_level;

    events.push_back({.layer = car_is_a ? contact.layer_b : contact.layer_a,
                      .position = contact.position,
                      .normal = car_is_a ? -contact.normal : contact.normal,
                      .velocities = velocities});
}

void ChassisContacts::clear() {
    events.clear();
    touching_ = false;
}

}  // namespace qv_vehicle
