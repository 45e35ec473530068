/*
 * Splits directions against a unit axis and brings world points into a car's own frame.
 */
#include "qv-vehicle/contact_frame.hpp"

#include <cmath>

namespace qv_vehicle::contact_frame {

V3 reject_unit(const V3& axis, const V3& v) {
    return direction_or(v - axis * dot(v, axis), {});
}

V3 flatten(const V3& normal, const V3& axis, float limit) {
    // With a limit of 0.3, a lean of 0.2 is taken out; 0.3 stays.
    return std::abs(dot(normal, axis)) < limit ? direction_or(normal - axis * dot(normal, axis), normal) : normal;
}

V3 locate(const V3& point, const RigidBodyView& body) {
    return body.rotation_columns().to_local(point - body.center_of_mass());
}

}  // namespace qv_vehicle::contact_frame
