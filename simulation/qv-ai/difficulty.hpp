#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "qv-ai/difficulty_gen.hpp"

namespace qv_ai::difficulty {

struct Loaded {
    DifficultySetting settings;
    std::vector<std::string> refused;  // names that mean nothing here, or with a value of the wrong kind
    std::size_t applied = 0;
};

// Reads a difficulty text (gamelogic/difficultymodifiers/) over the settings, whatever groups it has. Of entries with
// the same name the last one counts.
Loaded apply(DifficultySetting settings, std::string_view text);
Loaded load(std::string_view text);  // over the defaults

}  // namespace qv_ai::difficulty
