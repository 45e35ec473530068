/*
 * Looks up key names in a table made from the same list as the enum, so a key's number is its
 * index, and the position of a found name is turned back into the key.
 */
#include "qv-window/keys.hpp"

#include <algorithm>
#include <array>

namespace qv_window {

namespace {

constexpr auto names = std::to_array<std::string_view>({
#define QV_KEY(name, scan_code) #name,
#include "qv-window/key_list.inc"
});

}  // namespace

std::string_view key_name(Key key) {
    return names[static_cast<std::size_t>(key)];
}

std::optional<Key> key_from_name(std::string_view name) {
    const auto found = std::ranges::find(names, name);
    if (found == names.end()) return std::nullopt;
    return static_cast<Key>(found - names.begin());
}

}  // namespace qv_window
