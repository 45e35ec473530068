#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "qvark/archive.hpp"

// Names for the entries of an archive, for people who look into one. The game itself knows its paths.
namespace qvark {

using NamesByHash = std::unordered_map<std::uint32_t, std::string>;  // the last name of a hash counts

// Some archives begin with a list of their own paths.
std::optional<std::vector<std::string>> name_table(std::span<const std::uint8_t> archive,
                                                   std::span<const ArkEntry> entries);
NamesByHash names_by_hash(std::span<const std::string> names);

// Lines of a hexadecimal hash, a tab and a name; other lines are skipped.
NamesByHash load_names(std::string_view text);

// A file extension for contents without a name, by how they begin.
std::string_view ext_for(std::span<const std::uint8_t> contents);

}  // namespace qvark
