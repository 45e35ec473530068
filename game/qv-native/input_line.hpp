#pragma once

#include <span>
#include <string>

#include "qv-engine/input.hpp"
#include "qv-math/math.hpp"
#include "qv-native/input_routing.hpp"

// What the input devices do and what becomes of it, in one line: for players whose gamepad does not do what it should.
namespace qv_native {

std::string input_line(std::span<const qv_engine::Pad> pads, const Controls& controls, float mph, float heading);

float heading_degrees(const qv_math::Quat& orientation);  // 0 where a car looks along +z, growing towards +x

}  // namespace qv_native
