#include "qv-vehicle/chassis_contact.hpp"

namespace qv_vehicle {

void ChassisContacts::add(const qv_physics::ContactEvent& contact, qv_physics::BodyId car,
                          const ContactVelocities& velocities, float friction) {
    if (contact.disabled || (contact.impulse <= 0 && contact.separation > 0)) return;
    const bool car_is_a = contact.body_a == car;

    using enum qv_physics::PairClass;
    const qv_physics::PairClass pair = contact.pair_class;
    touching_ |= pair == Vehicles || pair == VehicleAndEnvironment || pair == VehicleAndKeyframed;

    events.push_back({.layer = car_is_a ? contact.layer_b : contact.layer_a,
                      .gives_way = (car_is_a ? contact.mass_b : contact.mass_a) > 0,
                      .position = contact.position,
                      .normal = car_is_a ? -contact.normal : contact.normal,
                      .velocities = velocities,
                      .friction = friction});
}

bool ContactEvent::is_vehicle() const {
    return layer == layer::car || layer == layer::traffic || layer == layer::truck || layer == layer::other_car;
}

void ChassisContacts::clear() {
    events.clear();
    touching_ = false;
}

}  // namespace qv_vehicle
