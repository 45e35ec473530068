#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace qv_window {

// A key by its place on the keyboard, whatever the layout prints on it: KeyW is above KeyS everywhere.
enum class Key : std::uint8_t {
#define QV_KEY(name, scan_code) name,
#include "qv-window/key_list.inc"
};

// The key's W3C `code` name: "KeyA", "ArrowLeft", "NumpadEnter".
std::string_view key_name(Key key);
std::optional<Key> key_from_name(std::string_view name);  // exact, case-sensitive

}  // namespace qv_window
