#pragma once

#include <array>
#include <optional>

#include "qv-vehicle/suspension.hpp"

namespace qv_vehicle {

// A long ray down from where a wheel's suspension ends, cast for wheels that hang in the air.
struct ClearanceRay {
    V3 start, end;
    std::optional<float> fraction;  // where it met the ground
};

// How high the wheels hang above the ground.
struct Ground {
    std::array<float, 4> clearance{};  // m; 0 on the ground, 50 where none was found
    float total = 0;                   // of the wheels in the air that found ground

    void update_clearance(const settings::Suspension& settings, const WheelHits& hits,
                          const std::array<ClearanceRay, 4>& rays);
};

}  // namespace qv_vehicle
