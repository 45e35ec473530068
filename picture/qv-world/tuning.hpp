#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "qv-assets/params_table.hpp"

// Values of the game's tuning texts, as the picture reads them.
namespace qv_world {

using Rgb = std::array<float, 3>;

namespace tuning {

using qv_assets::params::Table;

// An archive entry as a text. Without an entry there is no table.
std::optional<Table> read(const std::optional<std::vector<std::uint8_t>>& entry);

// Nothing when the value is missing or no number.
std::optional<float> number(const Table& table, std::string_view group, std::string_view key);

// How often a pass over the whole picture is repeated: as the file says, but not so often that a frame would never end.
std::uint32_t repetitions(float number);

// The channels of a colour are three numbers: "Tone_r" or "Toner" for the key "Tone". Missing ones are 0.
Rgb colour(const Table& table, std::string_view group, std::string_view key);

// The text, or an empty one.
std::string_view text(const Table& table, std::string_view group, std::string_view key);

}  // namespace tuning
}  // namespace qv_world
