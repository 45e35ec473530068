#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "qv-ai/difficulty_gen.hpp"
#include "qv-assets/ark.hpp"

namespace qv_ai::difficulty {

struct Loaded {
    DifficultySetting settings;
    std::vector<std::string> refused;  // names that mean nothing here, or with a value that is none or of another kind
    std::size_t applied = 0;
};

// Reads a difficulty text (gamelogic/difficultymodifiers/) over the settings, whatever groups it has. Of entries with
// the same name the last one counts.
Loaded apply(DifficultySetting settings, std::string_view text);
Loaded load(std::string_view text);  // over the defaults

// One of the game's five: 0 the usual one, 1 and 2 harder, 3 for championships, 4 for eliminations. The error is for
// people.
std::expected<DifficultySetting, std::string> load_numbered(const qv_assets::ark::ArkSource& resident,
                                                            std::uint64_t number);

}  // namespace qv_ai::difficulty
