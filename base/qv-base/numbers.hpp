#pragma once

#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>

namespace qv_base {

// Numbers from text. The whole text must be the number: digits after an optional sign ("+" for all, "-" where the type
// has negative values), no blanks, no overflow, and the same answer whatever the user's locale is.
std::optional<std::uint32_t> parse_u32(std::string_view text);
std::optional<std::uint64_t> parse_u64(std::string_view text);
std::optional<std::int32_t> parse_i32(std::string_view text);
std::optional<std::int64_t> parse_i64(std::string_view text);

// Hexadecimal digits of either case, after an optional "+" and without a "0x".
std::optional<std::uint32_t> parse_hex_u32(std::string_view text);

// Decimal numbers with an optional fraction and exponent ("1.", ".5", "2e-3"), and "inf", "infinity" and "nan" in any
// case. The nearest value is taken, so what is too large becomes an infinity and what is too small a zero.
std::optional<float> parse_f32(std::string_view text);
std::optional<double> parse_f64(std::string_view text);

// The fewest digits that read back as the same value, never with an exponent: "1", "0.6", "-0", "inf", "NaN".
std::string shortest(float value);
std::string shortest(double value);

// Rounded to a number of decimals, of which none is left out: 2.5 with two decimals is "2.50".
std::string fixed(double value, int decimals);

// Cuts the fraction off. What lies outside the range of T becomes the nearest bound, and not-a-number becomes 0.
template <std::integral T>
constexpr T to_int(double value) {
    constexpr T lowest = std::numeric_limits<T>::min();
    constexpr T highest = std::numeric_limits<T>::max();
    if (value != value) return 0;
    if (value <= static_cast<double>(lowest)) return lowest;
    if (value >= static_cast<double>(highest)) return highest;
    return static_cast<T>(value);
}

}  // namespace qv_base
