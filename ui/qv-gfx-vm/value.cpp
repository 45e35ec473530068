/*
 * Converts between numbers and texts as scripts expect, and compares values strictly. Reading a
 * text settles blanks, hexadecimal and infinity itself and leaves plain decimals to the base
 * library; what cannot be read gives not-a-number instead of an error. Writing picks between an
 * exponent, a whole number and a rounded decimal by the number's size. Nothing here keeps state.
 */
#include "qv-gfx-vm/value.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "qv-base/numbers.hpp"

namespace qv_gfx_vm {
namespace {

constexpr double not_a_number = std::numeric_limits<double>::quiet_NaN();

// The result looks into the same letters, so it lives no longer than they do.
std::string_view trim_ascii(std::string_view text) {
    constexpr std::string_view blanks = " \t\n\f\r";
    const auto first = text.find_first_not_of(blanks);
    if (first == std::string_view::npos) return {};
    return text.substr(first, text.find_last_not_of(blanks) + 1 - first);
}

// The digits after "0x". One "+" may stand before them.
double hexadecimal(std::string_view digits) {
    if (digits.starts_with('+')) digits.remove_prefix(1);
    if (digits.empty()) return not_a_number;
    std::uint64_t value = 0;
    for (const char letter : digits) {
        const int digit = letter >= '0' && letter <= '9'   ? letter - '0'
                          : letter >= 'a' && letter <= 'f' ? letter - 'a' + 10
                          : letter >= 'A' && letter <= 'F' ? letter - 'A' + 10
                                                           : -1;
        // With any of the top four bits in use, another shift would lose them. So 16 digits fit,
        // not counting leading zeros, and a 17th gives not-a-number.
        if (digit < 0 || value >> 60 != 0) return not_a_number;
        value = value << 4 | static_cast<std::uint64_t>(digit);
    }
    return static_cast<double>(value);
}

// "1.500" is "1.5", "2.000" is "2".
void drop_trailing_zeros(std::string& text) {
    // Without this check "100" would become "1".
    if (!text.contains('.')) return;
    text.erase(text.find_last_not_of('0') + 1);
    if (text.ends_with('.')) text.pop_back();
}

std::string with_exponent(double number) {
    // One digit before the point and 14 after it make 15.
    const std::string scientific = fmt::format("{:.14e}", number);
    const auto e = scientific.find('e');
    std::string mantissa = scientific.substr(0, e);
    drop_trailing_zeros(mantissa);
    // Parsing the exponent drops its padding: 1.5e-7 is first written "1.50000000000000e-07" and
    // ends as "1.5e-7".
    const int exponent = *qv_base::parse_i32(std::string_view(scientific).substr(e + 1));
    return fmt::format("{}e{}{}", mantissa, exponent < 0 ? '-' : '+', std::abs(exponent));
}

}  // namespace

double str_to_num(std::string_view text) {
    text = trim_ascii(text);
    // An empty or blank text is not-a-number, not 0.
    if (text.empty()) return not_a_number;
    const bool is_negative = text.front() == '-';
    // Skips one sign at most; hexadecimal and infinity get theirs back below, so "-0x10" is -16.
    const std::string_view unsigned_text = text.substr(is_negative || text.front() == '+');
    if (unsigned_text.starts_with("0x") || unsigned_text.starts_with("0X")) {
        const double value = hexadecimal(unsigned_text.substr(2));
        return is_negative ? -value : value;
    }
    if (unsigned_text == "Infinity") {
        const double infinity = std::numeric_limits<double>::infinity();
        return is_negative ? -infinity : infinity;
    }
    // Lets only characters of decimal numbers through, so no word that parse_f64 might know gets a
    // meaning here.
    if (unsigned_text.find_first_not_of("0123456789+-.eE") != std::string_view::npos) return not_a_number;
    return qv_base::parse_f64(text).value_or(not_a_number);
}

std::string num_to_string(double number) {
    if (std::isnan(number)) return "NaN";
    if (std::isinf(number)) return number > 0 ? "Infinity" : "-Infinity";
    // Catches negative zero too, which would otherwise get a sign or an exponent.
    if (number == 0) return "0";
    const double size = std::abs(number);
    if (size < 1e-5 || size >= 1e15) return with_exponent(number);
    // Below 1e15 the cast to 64 bits is exact.
    if (number == std::trunc(number)) return std::to_string(static_cast<std::int64_t>(number));

    const std::string shortest = qv_base::shortest(number);
    const auto digits = std::ranges::count_if(shortest, [](char letter) { return letter >= '0' && letter <= '9'; });
    if (digits <= 16) return shortest;
    // Leaves 15 significant digits. 0.1 + 0.2 has the shortest form 0.30000000000000004, which is
    // too long; its logarithm rounds down to -1, so 15 decimals are written and trimmed to "0.3".
    const int decimals = std::clamp(14 - static_cast<int>(std::floor(std::log10(size))), 0, 20);
    std::string rounded = qv_base::fixed(number, decimals);
    drop_trailing_zeros(rounded);
    return rounded;
}

double to_num(const Value& value) {
    switch (value.kind()) {
        case Value::Kind::null:
            return 0;
        case Value::Kind::boolean:
            return value.as_boolean();
        case Value::Kind::number:
            return value.as_number();
        case Value::Kind::string:
            return str_to_num(value.view());
        // Undefined ends here as well, unlike null, which counts as 0.
        default:
            return not_a_number;
    }
}

bool is_same(const Value& left, const Value& right) {
    if (left.kind() != right.kind()) return false;
    switch (left.kind()) {
        case Value::Kind::undefined:
        case Value::Kind::null:
            return true;
        case Value::Kind::boolean:
            return left.as_boolean() == right.as_boolean();
        case Value::Kind::number:
            return left.as_number() == right.as_number();
        case Value::Kind::string:
            return left.view() == right.view();
        // Objects and clips are equal only if they are the same one; their content is not looked
        // at.
        default:
            return left.id() == right.id();
    }
}

}  // namespace qv_gfx_vm
