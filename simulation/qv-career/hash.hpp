#pragma once

#include <cstdint>
#include <string_view>

// How the game's own save names its values and nodes: by a checksum of the name.
namespace qv_career::hash {

std::uint32_t crc(std::string_view name);   // of a value
std::uint32_t node(std::string_view name);  // of a node: "Foo Bar" and "Foo_Bar" are the same one

}  // namespace qv_career::hash
