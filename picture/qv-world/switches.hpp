#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Environment variables through which developers look into the picture. One that exists counts as set, even if it is
// empty; a value that is no number counts as none.
namespace qv_world::switches {

bool is_set(const char* name);
std::optional<std::string> text(const char* name);  // nothing for what is no UTF-8
std::optional<float> number(const char* name);

// Whether a piece of a list may have blanks around it.
enum class Blanks { Allowed, Refused };

// The numbers in a list like "1,2.5,3". Pieces that are none are passed over.
std::vector<float> numbers_in(std::string_view text, Blanks blanks);

std::vector<float> numbers(const char* name, Blanks blanks);

// Nothing unless there are exactly so many.
template <std::size_t count>
std::optional<std::array<float, count>> numbers(const char* name, Blanks blanks) {
    const std::vector<float> all = numbers(name, blanks);
    if (all.size() != count) return std::nullopt;
    std::array<float, count> values;
    std::ranges::copy(all, values.begin());
    return values;
}

}  // namespace qv_world::switches
