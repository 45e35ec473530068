#include "qv-vehicle/chassis_contact.hpp"

namespace qv_vehicle {

void ChassisContacts::add(const qv_physics::ContactEvent& contact, qv_physics::BodyId car,
                          const ContactVelocities& velocities) {
    if (contact.disabled || (contact.impulse <= 0 && contact.separation > 0)) return;
    const bool car_is_a = contact.body_a == car;

    // The classes of pairs that the physics world tells apart.
    switch (contact.pair_class) {
        case 1:
            ++cars;
            break;
        case 2:
        case 5:
            ++world;
            break;
        case 9:
            ++barriers;
            break;
        default:
            break;
    }
    events.push_back({.layer = car_is_a ? contact.layer_b : contact.layer_a,
                      .position = contact.position,
                      .normal = car_is_a ? -contact.normal : contact.normal,
                      .velocities = velocities});
}

void ChassisContacts::clear() {
    events.clear();
    cars = world = barriers = 0;
}

}  // namespace qv_vehicle
