#pragma once

#include <string_view>
#include <variant>

namespace qv_ai {

// A setting of the AI drivers that no file of the game changes.
struct TweakRow {
    std::string_view key;
    std::variant<int, bool, float> value;
};

namespace tweaks_gen {

const TweakRow* find(std::string_view key);  // null when there is none

// 0 and false for a key that is missing or of another kind.
float number(std::string_view key);
bool flag(std::string_view key);

}  // namespace tweaks_gen

}  // namespace qv_ai
