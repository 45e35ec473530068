#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-level/read.hpp"
#include "qv-math/matrix.hpp"

// The XML of a level's files: elements and attributes. Text between tags means nothing there and is dropped.
namespace qv_level::xml {

struct Node {
    std::string name;
    std::vector<std::pair<std::string, std::string>> attributes;  // in the file's order, repeated names included
    std::vector<Node> children;

    // Names match exactly, and the first of a name counts. Values that are missing or of another form give nothing.
    const std::string* attr(std::string_view attribute) const;
    std::optional<float> f32(std::string_view attribute) const;
    // Decimal, or hexadecimal behind "0x". -1 wraps round.
    std::optional<std::uint32_t> u32(std::string_view attribute) const;
    std::optional<std::int32_t> i32(std::string_view attribute) const;  // without white space around it
    std::optional<bool> bool_(std::string_view attribute) const;        // exactly "true" or "false"
    const Node* child(std::string_view element) const;

    // From four child elements Row0 to Row3 with attributes X, Y and Z: the x, y and z axis, then the position.
    std::optional<qv_math::M4> matrix4x3() const;

    std::size_t count() const;                                       // of elements, with this one
    void walk(const std::function<void(const Node&)>& visit) const;  // parents come before their children

    friend bool operator==(const Node&, const Node&) = default;
};

// The root element. What follows it is not looked at.
read::Result<Node> parse(std::span<const std::uint8_t> file);

}  // namespace qv_level::xml
