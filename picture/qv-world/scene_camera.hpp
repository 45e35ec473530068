#pragma once

#include <cstdint>

#include "qv-camera/camera.hpp"
#include "qv-scene/camera.hpp"

namespace qv_world {

// How a target of this size, in pixels, is drawn from a pose. All sizes show the same width.
qv_scene::Camera scene_camera(const qv_camera::Camera& pose, std::uint32_t width, std::uint32_t height);

}  // namespace qv_world
