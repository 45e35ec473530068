/*
 * Looks up a tuning value for the surface under each wheel, either from the suspension's state or
 * from material codes that are first turned into surfaces.
 */
#include "qv-vehicle/handling.hpp"

namespace qv_vehicle::handling {

namespace {

float value_of(const SurfaceValues& values, int surface, bool grounded) {
    // The range check comes before the indexing, so a negative or too large surface gives 0
    // instead of a read outside the array.
    return grounded && surface >= 0 && surface < surface_count ? values[surface] : 0.0f;
}

}  // namespace

std::array<float, 4> modifiers(const SurfaceValues& values, const SuspensionState& suspension) {
    std::array<float, 4> factors;
    for (int wheel = 0; wheel < 4; ++wheel) {
        const SuspendedWheel& on = suspension.wheels[wheel];
        factors[wheel] = value_of(values, on.surface, on.grounded);
    }
    return factors;
}

std::array<Sample, 4> resample(const SurfaceValues& values,
                               const std::array<std::optional<std::uint32_t>, 4>& materials,
                               const std::array<bool, 4>& grounded) {
    std::array<Sample, 4> samples;
    for (int wheel = 0; wheel < 4; ++wheel) {
        if (!materials[wheel]) continue;
        // A wheel in the air that has a code still weighs 1, with value 0.
        samples[wheel] = {1, value_of(values, suspension::surface_of(*materials[wheel]), grounded[wheel])};
    }
    return samples;
}

}  // namespace qv_vehicle::handling
