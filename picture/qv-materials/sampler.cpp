/*
 * Turns a sampler's list of numbered states into named fields by position, once the numbers have
 * proved to stand in the one order which that relies on.
 */
#include "qv-materials/sampler.hpp"

#include <bit>

namespace qv_materials {

std::optional<SamplerStates> SamplerStates::of(const irds::Sampler& sampler) {
    constexpr std::array<std::uint32_t, 8> expected = {0, 1, 2, 4, 5, 6, 7, 9};
    for (std::size_t i = 0; i < expected.size(); ++i) {
        if (sampler.states[i].first != expected[i]) return std::nullopt;
    }
    const auto value = [&](std::size_t i) { return sampler.states[i].second; };
    // The seventh value holds the bits of a float.
    return SamplerStates{value(0), value(1), value(2), value(3), value(4), value(5), std::bit_cast<float>(value(6)),
                         value(7)};
}

}  // namespace qv_materials
