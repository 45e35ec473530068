#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-math/random.hpp"

// Which engines the computer drivers' cars sound like.
namespace qv_audio::ai_engine {

// So many of the game's 22 engines, each once, or all that are not excluded.
std::vector<std::string> pick_names(qv_math::Random& random, std::span<const std::string> excluded, std::size_t count);

std::string event_path(std::string_view name);  // of the engine's sound

}  // namespace qv_audio::ai_engine
