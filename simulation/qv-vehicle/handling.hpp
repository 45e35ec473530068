#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "qv-vehicle/suspension.hpp"

// What the ground under the wheels does to the handling.
namespace qv_vehicle::handling {

using SurfaceValues = std::array<float, surface_count>;

// The value of the surface under each wheel; 0 in the air and on what counts as no surface.
std::array<float, 4> modifiers(const SurfaceValues& values, const SuspensionState& suspension);

// The same for wheels of which only the level's material codes are known, and whether there is a code at all.
struct Sample {
    float weight = 0;  // 1 where there is a code
    float value = 0;
};
std::array<Sample, 4> resample(const SurfaceValues& values,
                               const std::array<std::optional<std::uint32_t>, 4>& materials,
                               const std::array<bool, 4>& grounded);

}  // namespace qv_vehicle::handling
