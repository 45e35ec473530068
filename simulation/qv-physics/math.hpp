#pragma once

#include "qv-math/math.hpp"

// The engine's vectors under the names by which the physics code calls them.
namespace qv_physics {

using namespace qv_math;

}  // namespace qv_physics
