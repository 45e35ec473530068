#pragma once

#include <array>
#include <string>
#include <vector>

#include "qv-level/read.hpp"

// The named places of a subtrack, the start grid among them.
namespace qv_level::entities {

struct Entity {
    std::string name;
    std::array<float, 3> position = {};
    std::array<float, 3> vector = {};
    std::array<float, 9> matrix = {};  // the place's x, y and z axis
    float order = 0;                   // among the places of the start grid

    std::array<float, 3> up() const { return {matrix[3], matrix[4], matrix[5]}; }
    std::array<float, 3> forward() const { return {matrix[6], matrix[7], matrix[8]}; }
};

struct Entities {
    std::vector<Entity> entities;

    static read::Result<Entities> parse(std::span<const std::uint8_t> file);

    // The places where cars start, the first one in front. They point into this list.
    std::vector<const Entity*> start_grid() const;
};

}  // namespace qv_level::entities
