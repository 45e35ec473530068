#pragma once

#include <expected>
#include <string>

#include "qv-assets/ark.hpp"
#include "qv-scene/lighting.hpp"

namespace qv_world {

// The lighting pass with the game's own shader for the light on everything. QV_NO_LS leaves out the haze.
std::expected<qv_scene::LightPass, std::string> load_lighting(const qv_assets::ark::ArkSource& resident,
                                                              const qv_gpu::Device& device,
                                                              const qv_scene::LightRig& rig, bool shadows);

}  // namespace qv_world
