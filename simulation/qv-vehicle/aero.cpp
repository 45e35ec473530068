/*
 * Turns the wind's strength and the car's speed into one force on the body, drag on the ground or
 * downforce in the air.
 */
#include "qv-vehicle/aero.hpp"

#include <algorithm>

#include "qv-vehicle/units.hpp"

namespace qv_vehicle::aero {

Wind Wind::of(float strength, float car_speed_mph) {
    // Strength 0.5 gives a pressure of 2 and 15 mph; below -0.4 the pressure stays at 0.2.
    return {std::max(2 * strength + 1, 0.2f), 30 * strength, car_speed_mph, strength};
}

V3 force(const settings::AeroDynamics& section, float speed_mph, bool in_air, const RigidBodyView& body,
         const Wind& wind) {
    const Axes axes = body.rotation_columns();
    const Curve& curve = in_air ? section.speed_to_downforce_acceleration_curve : section.speed_to_linear_drag_curve;
    const V3& direction = in_air ? axes.y : axes.z;
    const float air_speed = in_air ? speed_mph : speed_mph + wind.speed;
    // The minus sends it backwards or down, and the mass makes a force of the acceleration.
    return direction * (-curve.eval(air_speed) * mps_per_mph * body.mass());
}

}  // namespace qv_vehicle::aero
