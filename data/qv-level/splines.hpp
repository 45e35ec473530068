#pragma once

#include <cstdint>
#include <vector>

#include "qv-level/xml.hpp"

// The curves along which a level's cameras travel.
namespace qv_level::splines {

struct ControlPoint {
    std::uint32_t id = 0;
    float segment_length = 0;  // m
    qv_math::M4 transform;
};

struct Spline {
    std::uint32_t id = 0;
    float length = 0;  // m
    qv_math::M4 transform;
    std::vector<ControlPoint> points;
};

read::Result<std::vector<Spline>> parse(std::span<const std::uint8_t> file);

}  // namespace qv_level::splines
