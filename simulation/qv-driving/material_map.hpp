#pragma once

#include <cstdint>

#include "qv-physics/body.hpp"

namespace qv_driving {

// What the things in a world are made of, triangle by triangle, as levels number their materials.
class MaterialMap {
public:
    virtual ~MaterialMap() = default;
    virtual std::uint32_t material_type(qv_physics::BodyId body, std::uint32_t triangle) const = 0;
};

}  // namespace qv_driving
