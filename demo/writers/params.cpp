/*
 * Writes parameter groups as text, one entry to a line, with each value in a form that shows its
 * type. std::visit hands every value to a write_entry overload, which takes the value's text from
 * value_text; a curve has its own overload that splits it into three plain entries.
 */
#include "writers/params.hpp"

#include <array>
#include <charconv>
#include <cmath>
#include <stdexcept>

namespace demo::params {

namespace {

// Readers keep 32 bits of a number, so it gets as many digits as those need, and never an exponent.
std::string shortest(double value) {
    if (!std::isfinite(value)) throw std::invalid_argument("parameter texts have no word for infinity or not-a-number");
    std::array<char, 64> digits;
    // Going through float gives the shortest digits that read back as the same float. The 64
    // characters suffice for fixed notation: the largest float has 39 digits.
    const auto end = std::to_chars(digits.begin(), digits.end(), static_cast<float>(value), std::chars_format::fixed);
    return {digits.begin(), end.ptr};
}

std::string quoted(std::string_view text) {
    std::string result = "'";
    for (const char c : text) {
        // It's becomes 'It\'s'.
        if (c == '\'' || c == '\\') result += '\\';
        result += c;
    }
    return result + "'";
}

std::string value_text(bool value) {
    return value ? "true" : "false";
}
std::string value_text(int value) {
    return std::to_string(value);
}
std::string value_text(const std::string& value) {
    return quoted(value);
}

std::string value_text(double value) {
    const std::string digits = shortest(value);
    // A whole number comes out of `shortest` without a point, so 5.0 would look like the integer
    // 5.
    return digits.find('.') == std::string::npos ? digits + ".0" : digits;
}

template <class Number>
std::string value_text(const std::vector<Number>& values) {
    std::string result = "[";
    // Anything longer than the bracket means that a value came before, so a space goes between. No
    // values give "[]".
    for (const Number value : values) result += (result.size() > 1 ? " " : "") + value_text(value);
    return result + "]";
}

using Range = std::optional<ParameterRange>;

template <class Value>
void write_entry(ByteBuilder& out, const std::string& name, const Value& value, const Range& range = {}) {
    out.text("\t").text(quoted(name)).text(" = ").text(value_text(value));
    // Limits skip value_text and so get no ".0": a range from 0 to 1 is written as (0, 1),
    // whatever the type of the value.
    if (range) out.text(" (" + shortest(range->minimum) + ", " + shortest(range->maximum) + ")");
    out.text(";\n");
}

// Chosen over the template for curves, as a plain function wins when both match. The range applies
// to the samples only.
void write_entry(ByteBuilder& out, const std::string& name, const ParameterCurve& curve, const Range& range) {
    write_entry(out, name, curve.samples, range);
    write_entry(out, name + "_" + curve.x_label + "Max", curve.x_max);
    write_entry(out, name + "_" + curve.y_label + "Scale", curve.y_scale);
}

}  // namespace

Bytes write(std::string_view directory, const std::vector<ParameterGroup>& groups) {
    ByteBuilder out;
    out.text("!directory: ").text(directory).text("\n");
    for (const ParameterGroup& group : groups) {
        // A group with an empty path is headed by the directory itself, without a slash.
        out.text("\n").text(directory).text(group.path.empty() ? "" : "/").text(group.path).text(":\n");
        for (const ParameterEntry& entry : group.entries) {
            std::visit([&](const auto& value) { write_entry(out, entry.name, value, entry.range); }, entry.value);
        }
    }
    return out.bytes;
}

}  // namespace demo::params
