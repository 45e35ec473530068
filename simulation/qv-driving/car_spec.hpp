#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "qv-vehicle/settings.hpp"

namespace qv_driving {

// The middle of each wheel, in the car frame.
using WheelCentres = std::array<qv_math::V3, 4>;

// Reads them from the file that lies beside a car's handling text. Nothing if it is another kind of file, or if a wheel
// is nowhere near the car.
std::optional<WheelCentres> wheel_centres(std::span<const std::uint8_t> file);

// A model of car: everything that is needed to put one on the road. Copies share the tuning values.
struct CarSpec {
    std::shared_ptr<const qv_vehicle::VehicleSettings> settings;
    std::optional<WheelCentres> wheel_centres;  // none: common ones

    float mass = 0;                 // kg
    qv_math::V3 center_of_mass;     // car frame
    qv_math::V3 inertia;            // kg m2, about the car's axes
    qv_math::V3 hull_half_extents;  // m

    // `wheels` is the file of the wheel centres, or empty. What the text lacks is 0, so that not every car can drive.
    static CarSpec from_params(const qv_vehicle::Params& params, std::span<const std::uint8_t> wheels = {});

    std::string fault() const;  // why the car cannot drive; empty when it can
    bool can_drive() const { return fault().empty(); }
};

}  // namespace qv_driving
