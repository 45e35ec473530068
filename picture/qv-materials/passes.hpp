#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "qv-base/hashes.hpp"

// Models name the pass in which something is drawn by the hash of its name.
namespace qv_materials::passes {

constexpr std::uint32_t pass_key(std::string_view name) {
    return qv_base::crc32_register(name);
}

// The name behind a key, when it is one that the game uses.
std::optional<std::string_view> pass_name(std::uint32_t key);

}  // namespace qv_materials::passes
