#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// The tags of the game's lists: season, catalogue, vehicles. These files are less strict than XML; this scanner takes
// what it can read of them.
namespace qv_career::data {

// The views point into the scanned text.
struct Tag {
    std::string_view name;
    std::vector<std::pair<std::string_view, std::string_view>> attributes;  // in order, values as they stand
    bool closing = false;                                                   // </name>
    bool self_closing = false;                                              // <name/>

    // Of the first attribute with exactly this name.
    std::optional<std::string_view> get(std::string_view attribute) const;
    std::string text(std::string_view attribute) const;      // empty when it is missing
    std::int32_t integer(std::string_view attribute) const;  // 0 for what is no whole number
};

std::vector<Tag> tags(std::string_view text);  // without comments

}  // namespace qv_career::data
