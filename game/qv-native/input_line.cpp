/*
 * Sums up the first pad and the controls in one line of text, and gets a heading from an
 * orientation.
 */
#include "qv-native/input_line.hpp"

#include <fmt/format.h>

#include <cmath>

#include "qv-math/units.hpp"

namespace qv_native {

std::string input_line(std::span<const qv_engine::Pad> pads, const Controls& controls, float mph, float heading) {
    // A default pad stands in for none, since front() needs an element.
    const qv_engine::Pad first = pads.empty() ? qv_engine::Pad{} : pads.front();
    return fmt::format(
        "pads {} (keyboard included) | stick {:+.2f} {:+.2f} | triggers L {:.2f} R {:.2f} | steer {:+.2f} throttle "
        "{:.2f} brake {:.2f} | {:.1f} mph heading {:.1f} deg",
        pads.size(), first.lx, first.ly, first.lt, first.rt, controls.steer, controls.throttle, controls.brake, mph,
        heading);
}

float heading_degrees(const qv_math::Quat& q) {
    // Where +z is turned to: a quarter turn about y has y = w = 0.707, so atan2(1, 0) gives 90.
    return std::atan2(2 * (q.x * q.z + q.y * q.w), 1 - 2 * (q.x * q.x + q.y * q.y)) * qv_math::degrees_per_radian;
}

}  // namespace qv_native
