/*
 * Measures how far each wheel hangs above the ground, from its suspension hit or else its long
 * ray.
 */
#include "qv-vehicle/ground.hpp"

namespace qv_vehicle {

void Ground::update_clearance(const settings::Suspension& settings, const WheelHits& hits,
                              const std::array<ClearanceRay, 4>& rays) {
    constexpr float unknown = 50;  // m, the length of the rays
    total = 0;
    for (int i = 0; i < 4; ++i) {
        if (hits[i]) {
            clearance[i] = 0;
        } else if (const ClearanceRay& ray = rays[i]; ray.fraction) {
            // With 10 m between the ends, a fraction of 0.2 and a radius of 0.5 m, 1.5 m remain.
            clearance[i] = length((ray.end - ray.start) * *ray.fraction) - settings.axle(i).wheel_radius;
            total += clearance[i];
        } else {
            clearance[i] = unknown;
        }
    }
}

}  // namespace qv_vehicle
