#pragma once

#include <array>
#include <string>
#include <vector>

#include "qv-level/read.hpp"
#include "qv-math/math.hpp"

// The named places of a subtrack, the start grid among them.
namespace qv_level::entities {

using qv_math::V3;

struct Entity {
    std::string name;
    V3 position;
    V3 vector;
    std::array<V3, 3> matrix;  // the place's x, y and z axis
    float order = 0;           // among the places of the start grid

    V3 up() const { return matrix[1]; }
    V3 forward() const { return matrix[2]; }
};

struct Entities {
    std::vector<Entity> entities;

    static read::Result<Entities> parse(std::span<const std::uint8_t> file);

    // The places where cars start, the first one in front. They point into this list.
    std::vector<const Entity*> start_grid() const;
};

}  // namespace qv_level::entities
