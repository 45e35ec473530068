/*
 * Builds the debug form of texts, characters, numbers and records. Texts and characters share one
 * escaping routine, which is told the quote that surrounds them. Both number overloads share one
 * template, which marks the value as a float by a point or an exponent. Records expect field
 * values already in debug form and only join them.
 */
#include "qv-base/debug.hpp"

#include <fmt/format.h>

#include <cmath>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_base {
namespace {

void append_escaped(std::string& out, char32_t character, char32_t quote) {
    const bool is_control = character < 0x20 || (character >= 0x7F && character < 0xA0);
    // Only the surrounding quote is escaped: an apostrophe stays bare inside a text but not as a
    // character.
    if (character == quote || character == '\\') {
        out += '\\';
        out += static_cast<char>(character);
    } else if (character == '\n') {
        out += "\\n";
    } else if (character == '\r') {
        out += "\\r";
    } else if (character == '\t') {
        out += "\\t";
    } else if (character == '\0') {
        out += "\\0";
    } else if (is_control) {
        out += fmt::format("\\u{{{:x}}}", static_cast<unsigned>(character));
    } else {
        append_character(out, character);
    }
}

template <typename Float>
std::string number(Float value) {
    const Float size = std::abs(value);
    if (!std::isfinite(value)) return shortest(value);
    // Zero has to be let in by name, as it lies below 1e-4. Negative zero keeps its sign: "-0.0".
    if (size == 0 || (size >= Float(1e-4) && size < Float(1e16))) {
        const std::string digits = shortest(value);
        return digits.contains('.') ? digits : digits + ".0";
    }
    // fmt writes at least two digits of the exponent, and its sign: "1e-05", "2.5e+16".
    const std::string scientific = fmt::format("{}", value);
    const auto exponent = scientific.find('e') + 1;
    // Going through an integer drops the plus and the padding: "1e-05" becomes "1e-5", "2.5e+16"
    // becomes "2.5e16".
    return scientific.substr(0, exponent) + std::to_string(*parse_i32(std::string_view(scientific).substr(exponent)));
}

}  // namespace

std::string debug_text(std::string_view text) {
    std::string quoted = "\"";
    while (!text.empty()) append_escaped(quoted, take_character(text), '"');
    return quoted + '"';
}

std::string debug_character(char32_t character) {
    std::string quoted = "'";
    append_escaped(quoted, character, '\'');
    return quoted + '\'';
}

std::string debug_number(float value) {
    return number(value);
}
std::string debug_number(double value) {
    return number(value);
}

std::string debug_record(std::string_view type, std::initializer_list<DebugField> fields) {
    std::string text(type);
    // The first field opens the brace, later ones follow a comma. Without fields the bare type
    // name is left.
    const char* separator = " { ";
    for (const auto& [name, value] : fields) {
        text += fmt::format("{}{}: {}", separator, name, value);
        separator = ", ";
    }
    return fields.size() == 0 ? text : text + " }";
}

}  // namespace qv_base
