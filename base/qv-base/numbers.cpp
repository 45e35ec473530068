#include "qv-base/numbers.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

namespace qv_base {
namespace {

// std::from_chars knows no "+". It goes only when no second sign follows, so that "+-3" stays wrong.
std::string_view without_plus(std::string_view text) {
    return text.starts_with('+') && !text.starts_with("+-") ? text.substr(1) : text;
}

template <typename Integer>
std::optional<Integer> parse_integer(std::string_view text, int base = 10) {
    text = without_plus(text);
    Integer value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
    if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
    return value;
}

// Of a number that no float can hold: is it too large (and not too small)? Both are so far from 1 that counting the
// digits before the point, or the zeros behind it, is enough.
bool is_too_large(std::string_view number) {
    const auto mantissa = number.substr(0, number.find_first_of("eE"));
    const auto point = static_cast<double>(std::min(mantissa.find('.'), mantissa.size()));
    const auto first_digit = static_cast<double>(mantissa.find_first_of("123456789"));
    const double exponent = mantissa.size() < number.size() ? *parse_f64(number.substr(mantissa.size() + 1)) : 0;
    return point - first_digit + exponent > 0;
}

template <typename Float>
std::optional<Float> parse_float(std::string_view text) {
    text = without_plus(text);
    if (text.ends_with(')')) return std::nullopt;  // std::from_chars also takes "nan(7)"
    Float value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error == std::errc::invalid_argument || end != text.data() + text.size()) return std::nullopt;
    if (error == std::errc::result_out_of_range) {
        value = is_too_large(text) ? std::numeric_limits<Float>::infinity() : Float{0};
        if (text.starts_with('-')) value = -value;
    }
    return value;
}

template <typename Float>
std::string shortest_digits(Float value) {
    if (std::isnan(value)) return "NaN";
    if (std::isinf(value)) return value < 0 ? "-inf" : "inf";

    // The fixed form of std::to_chars writes large values exactly, with more digits than it takes to read them back.
    // The scientific form, "-1.25e+02", has just the digits; the point moves to its place here.
    std::array<char, 32> buffer;
    const char* end =
        std::to_chars(buffer.data(), buffer.data() + buffer.size(), std::abs(value), std::chars_format::scientific).ptr;
    const std::string_view scientific(buffer.data(), end);
    const auto e = scientific.find('e');
    const int exponent = *parse_i32(scientific.substr(e + 1));
    std::string digits(scientific.substr(0, e));
    if (digits.size() > 1) digits.erase(1, 1);

    const int point = exponent + 1;  // digits before the point
    const int count = static_cast<int>(digits.size());
    if (point <= 0) {
        digits.insert(0, "0." + std::string(-point, '0'));
    } else if (point < count) {
        digits.insert(point, 1, '.');
    } else {
        digits.append(point - count, '0');
    }
    return std::signbit(value) ? "-" + digits : digits;
}

}  // namespace

std::optional<std::uint32_t> parse_u32(std::string_view text) {
    return parse_integer<std::uint32_t>(text);
}
std::optional<std::uint64_t> parse_u64(std::string_view text) {
    return parse_integer<std::uint64_t>(text);
}
std::optional<std::int32_t> parse_i32(std::string_view text) {
    return parse_integer<std::int32_t>(text);
}
std::optional<std::int64_t> parse_i64(std::string_view text) {
    return parse_integer<std::int64_t>(text);
}
std::optional<std::uint32_t> parse_hex_u32(std::string_view text) {
    return parse_integer<std::uint32_t>(text, 16);
}

std::optional<float> parse_f32(std::string_view text) {
    return parse_float<float>(text);
}
std::optional<double> parse_f64(std::string_view text) {
    return parse_float<double>(text);
}

std::string shortest(float value) {
    return shortest_digits(value);
}
std::string shortest(double value) {
    return shortest_digits(value);
}

std::string fixed(double value, int decimals) {
    return std::isfinite(value) ? fmt::format("{:.{}f}", value, decimals) : shortest(value);
}

}  // namespace qv_base
