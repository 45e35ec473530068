#pragma once

#include <cstdint>
#include <optional>

#include "qv-materials/irds.hpp"

namespace qv_materials {

// How a material reads one of its textures, in codes of Direct3D 9; those of addresses are one lower.
struct SamplerStates {
    std::uint32_t address_u = 0;  // 2 is clamp
    std::uint32_t address_v = 0;
    std::uint32_t address_w = 0;
    std::uint32_t mag_filter = 0;  // 2 and above is linear
    std::uint32_t min_filter = 0;
    std::uint32_t mip_filter = 0;
    float lod_bias = 0;
    std::uint32_t max_anisotropy = 0;

    // Nothing when the sampler's states are not these eight in this order.
    static std::optional<SamplerStates> of(const irds::Sampler& sampler);
};

}  // namespace qv_materials
