#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

// The cameras' tuning texts, line by line: group after group in the order of the text, because the order of shots and
// of repeated groups counts.
namespace qv_camera {

using Value = std::variant<double, std::int64_t, bool, std::string, std::vector<float>>;

struct Group {
    std::string name;  // the whole path: "/Cameras/Data/Intro"
    std::vector<std::pair<std::string, Value>> entries = {};

    const Value* get(std::string_view key) const;  // the first of that name, or null

    // Its value, when it is of the right kind.
    float number(std::string_view key) const;             // else 0
    bool flag(std::string_view key) const;                // else false
    const std::string* text(std::string_view key) const;  // else null
};

namespace params_text {

std::optional<float> number(const Value& value);  // whole numbers are numbers, too

// Passes over what it cannot read. There are no comments, no escapes and no ranges: "(0, 10)" behind a value is cut
// off.
std::vector<Group> parse(std::string_view text);

Value parse_value(std::string_view text);  // what is nothing else is a text

}  // namespace params_text
}  // namespace qv_camera
