#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-gpu/gpu.hpp"
#include "qv-scene/textures.hpp"

// Colour cubes: which colour takes the place of each. A level has a set of them.
namespace qv_world::colour_cubes {

// The set of this name if it has a default cube, else the other one.
std::string choose_set(const qv_level::RaceArchives& archives, std::string_view preferred, std::string_view fallback);

// A cube of the set; without a name, or when there is no such cube, the set's default or the game's.
std::optional<qv_gpu::Texture> load(const qv_gpu::Device& device, const qv_level::RaceArchives& archives,
                                    std::string_view set, const std::optional<std::string>& cube = {});

// The cube of a post-processing state, if the set has one.
std::optional<qv_gpu::Texture> load_for_state(const qv_gpu::Device& device, const qv_level::RaceArchives& archives,
                                              std::string_view set, std::string_view state);

}  // namespace qv_world::colour_cubes
