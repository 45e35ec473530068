/*
 * Carries the body's vector work between world and car axes, and keeps the origin in place when
 * rotation or centre of mass changes.
 */
#include "qv-vehicle/interface.hpp"

namespace qv_vehicle {

Axes Axes::of(const Quat& orientation) {
    const M3 matrix = orientation.matrix();
    return {matrix.col(0), matrix.col(1), matrix.col(2)};
}

V3 SimpleBody::inverse_inertia_mul(const V3& v) const {
    const Axes axes = rotation_columns();
    return axes.to_world(multiply(inv_inertia, axes.to_local(v)));
}

void SimpleBody::apply_point_impulse(const V3& impulse, const V3& point) {
    apply_impulse(impulse);
    angular_impulse(cross(point - position, impulse));
}

void SimpleBody::set_orientation(const Quat& orientation) {
    // Read before the rotation changes and put back after it, so the car turns about its origin
    // and not its centre of mass.
    const V3 kept = origin();
    rotation = orientation.normalised();
    set_position(kept);
}

void SimpleBody::set_center_of_mass_local(const V3& center) {
    const V3 kept = origin();
    offset = center;
    set_position(kept);
}

}  // namespace qv_vehicle
