#include "qv-vehicle/aero.hpp"

#include "qv-vehicle/units.hpp"

namespace qv_vehicle::aero {

V3 force(const settings::AeroDynamics& section, float speed_mph, bool in_air, const RigidBodyView& body) {
    const Axes axes = body.rotation_columns();
    const Curve& curve = in_air ? section.speed_to_downforce_acceleration_curve : section.speed_to_linear_drag_curve;
    const V3& direction = in_air ? axes.y : axes.z;
    return direction * (-curve.eval(speed_mph) * mps_per_mph * body.mass());
}

}  // namespace qv_vehicle::aero
