#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "writers/bytes.hpp"

// Writes the texts of one language. The file holds no identifiers, only their hashes.
namespace demo::dictionary {

using Texts = std::vector<std::pair<std::string, std::string>>;  // identifier, text in UTF-8

Bytes write(const Texts& texts, std::uint32_t seed = 0);

std::uint32_t identifier_hash(std::string_view identifier, std::uint32_t seed);  // upper and lower case are one

}  // namespace demo::dictionary
