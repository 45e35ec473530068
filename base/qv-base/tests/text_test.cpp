/*
 * Compares number parsing and printing, debug output, UTF-8 helpers and the fatal error path with
 * literal expected values. Larger cases sit in tables that map a text to its counterpart, and the
 * loops apply one function to each row. The text tests lean on take_character and
 * append_character, so a change in decoding shows up in several of them at once. The death tests
 * run their statements in a child process, so the handlers they install do not reach the other
 * tests.
 */
#include "qv-base/text.hpp"

#include <gmock/gmock.h>

#include <cmath>
#include <map>
#include <optional>
#include <span>
#include <stdexcept>
#include <thread>

#include "qv-base/debug.hpp"
#include "qv-base/fatal.hpp"
#include "qv-base/numbers.hpp"

namespace qv_base {
namespace {

using testing::ElementsAre;
using testing::Optional;

constexpr double infinity = std::numeric_limits<double>::infinity();

TEST(Numbers, AreReadFromTheWholeTextOrNotAtAll) {
    // Each text breaks a rule that all four parsers share: no digits, white space at either end, a
    // prefix, a fraction, a second sign, an exponent, or a digit outside ASCII.
    for (const char* text : {"", "+", "-", "3 ", " 3", "0x3", "3.0", "+-3", "++3", "1e2", "3\n", "٣"}) {
        EXPECT_EQ(parse_u32(text), std::nullopt) << text;
        EXPECT_EQ(parse_u64(text), std::nullopt) << text;
        EXPECT_EQ(parse_i32(text), std::nullopt) << text;
        EXPECT_EQ(parse_i64(text), std::nullopt) << text;
    }
    EXPECT_EQ(parse_u32("+3"), 3);
    EXPECT_EQ(parse_u32("-3"), std::nullopt);
    // Leading zeros do not count towards the limit; the value is 2^32 - 1, the largest that fits.
    EXPECT_EQ(parse_u32("0004294967295"), 4294967295);
    // One more than the largest value gives nothing instead of wrapping round to 0.
    EXPECT_EQ(parse_u32("4294967296"), std::nullopt);
    EXPECT_EQ(parse_u64("18446744073709551615"), 18446744073709551615u);
    EXPECT_EQ(parse_u64("18446744073709551616"), std::nullopt);
    EXPECT_EQ(parse_i32("-2147483648"), -2147483648);
    EXPECT_EQ(parse_i32("2147483648"), std::nullopt);
    EXPECT_EQ(parse_i64("-9223372036854775808"), std::numeric_limits<std::int64_t>::min());
    EXPECT_EQ(parse_hex_u32("+fFfFfFfF"), 0xFFFFFFFF);
    // 100000000 in hexadecimal is 2^32, one past the largest value.
    for (const char* text : {"100000000", "0x1", "-1", "g", ""}) EXPECT_EQ(parse_hex_u32(text), std::nullopt) << text;
}

TEST(Numbers, WithAFractionAreReadAsTheNearestValue) {
    // A value out of range is still a number and reads as infinity or zero. Digits and exponent
    // count together: 0.0001e400 is 1e396, above the largest double of about 1.8e308. The
    // twenty-digit exponents would not even fit a 64-bit integer.
    const std::map<std::string, double> values = {
        {"1.", 1},
        {".5", 0.5},
        {"+2e-3", 0.002},
        {"-1.5E+2", -150},
        {"-infinity", -infinity},
        {"INF", infinity},
        {"1e999", infinity},
        {"1e-999", 0},
        {"-1e999", -infinity},
        {"0.0001e400", infinity},
        {"1000e-400", 0},
        {"1e99999999999999999999", infinity},
        {"1e-99999999999999999999", 0},
    };
    for (const auto& [text, value] : values) EXPECT_EQ(parse_f64(text), value) << text;
    for (const char* text : {"", ".", "e5", "1e", "1 ", "0x10", "1,5", "nan(1)", "+-1", "infinit", "1f"}) {
        EXPECT_EQ(parse_f64(text), std::nullopt) << text;
    }
    EXPECT_TRUE(std::isnan(parse_f64("NaN").value()));
    // Zero and minus zero compare equal, so only the sign bit shows that the minus survived.
    EXPECT_TRUE(std::signbit(parse_f64("-1e-999").value()));

    // Just above the middle between 1 and the next float: rounding to a double first would lose the last digit.
    EXPECT_EQ(parse_f32("1.00000005960464477540"), 1.00000011920928955f);
    // Fits a double, but lies above the largest float, about 3.4e38.
    EXPECT_EQ(parse_f32("1e39"), std::numeric_limits<float>::infinity());
}

TEST(Numbers, AreWrittenWithTheFewestDigitsAndNoExponent) {
    // The key is the expected output. The sum 0.1 + 0.2 needs all 17 digits to differ from 0.3,
    // while 1e23 gets zeros although the nearest double is not exactly that number.
    const std::map<std::string, double> doubles = {
        {"0", 0.0},
        {"1", 1},
        {"59.94", 59.94},
        {"0.30000000000000004", 0.1 + 0.2},
        {"120", 120},
        {"-0.00001234", -1.234e-5},
        {"100000000000000000000000", 1e23},
        {"-inf", -infinity},
        {"NaN", std::nan("")},
    };
    for (const auto& [text, value] : doubles) EXPECT_EQ(shortest(value), text);
    EXPECT_EQ(shortest(-0.0), "-0");
    // A float is written at its own precision; widened to a double first, it would give
    // 0.6000000238418579.
    EXPECT_EQ(shortest(0.6f), "0.6");
    EXPECT_EQ(shortest(1.0f), "1");
    EXPECT_EQ(shortest(16777216.0f), "16777216");

    EXPECT_EQ(fixed(2.5, 2), "2.50");
    EXPECT_EQ(fixed(0.125, 2), "0.12");  // a tie goes to the even digit
    EXPECT_EQ(fixed(1234567.891, 0), "1234568");
    EXPECT_EQ(fixed(std::nan(""), 1), "NaN");
}

TEST(Numbers, BecomeTheNearestInteger) {
    // The fraction is dropped towards zero. Values beyond the type stop at its limits, and NaN
    // becomes 0.
    EXPECT_EQ(to_int<int>(-2.9), -2);
    EXPECT_EQ(to_int<int>(3e9), 2147483647);
    EXPECT_EQ(to_int<int>(-infinity), -2147483648);
    EXPECT_EQ(to_int<int>(std::nan("")), 0);
    EXPECT_EQ(to_int<std::uint32_t>(-1), 0);
    // As a float this literal is already 4294967296, one past the limit.
    EXPECT_EQ(to_int<std::uint32_t>(4294967295.5f), 4294967295);
    EXPECT_EQ(to_int<std::uint8_t>(255.9), 255);
    // The largest int64 has no exact double and converts to 2^63, so a check for "greater than the
    // maximum" made in doubles would let this value through.
    EXPECT_EQ(to_int<std::int64_t>(0x1p63), std::numeric_limits<std::int64_t>::max());
    EXPECT_EQ(to_int<std::uint64_t>(0x1p64), std::numeric_limits<std::uint64_t>::max());
}

namespace other_library {
struct Gear {
    int number;
};
std::string debug(const Gear& gear) {
    // Within this namespace the plain name finds the overload for Gear and hides the outer ones,
    // so the call for the int has to be qualified.
    return debug_record("Gear", {{"number", qv_base::debug(gear.number)}});
}
}  // namespace other_library

TEST(Debug, ShowsWhatKindOfValueItIs) {
    EXPECT_EQ(debug(3u), "3");
    // An eight-bit integer must not be taken for a character, although both are one byte wide.
    EXPECT_EQ(debug(std::uint8_t{65}), "65");
    EXPECT_EQ(debug('A'), "'A'");
    EXPECT_EQ(debug('\''), "'\\''");
    EXPECT_EQ(debug(true), "true");
    // Double quotes are escaped inside a string but single quotes are not; for a character it is
    // the single quote that needs the backslash.
    EXPECT_EQ(debug("say \"it's\"\n\x1b\\"), R"("say \"it's\"\n\u{1b}\\")");
    EXPECT_EQ(debug(std::optional(3)), "Some(3)");
    EXPECT_EQ(debug(std::optional<std::string>()), "None");
    EXPECT_EQ(debug(std::vector<std::optional<std::string>>{"a", {}}), R"([Some("a"), None])");
    // Elements of this vector are proxy objects, not real bools, and must still print as bools.
    EXPECT_EQ(debug(std::vector<bool>{true, false}), "[true, false]");
    EXPECT_EQ(debug(std::array{1.0f, 0.5f}), "[1.0, 0.5]");
    EXPECT_EQ(debug(std::tuple(1, "two", 3.0)), R"((1, "two", 3.0))");
    // The overload for Gear is declared after the header, so the vector's output can reach it only
    // through the namespace of its argument.
    EXPECT_EQ(debug(std::vector{other_library::Gear{2}}), "[Gear { number: 2 }]");
}

// The change of notation falls between 1e-5 and 0.0001 at the lower end and between 1e15 and 1e16
// at the upper. Without an exponent a whole number keeps its ".0".
TEST(Debug, WritesVeryLargeAndSmallNumbersWithAnExponent) {
    EXPECT_EQ(debug(0.0001f), "0.0001");
    EXPECT_EQ(debug(1e-5f), "1e-5");
    EXPECT_EQ(debug(-2.5e16f), "-2.5e16");
    EXPECT_EQ(debug(1e15), "1000000000000000.0");
    EXPECT_EQ(debug(1e16), "1e16");
    EXPECT_EQ(debug(1.5e-300), "1.5e-300");
    EXPECT_EQ(debug(-0.0), "-0.0");
    EXPECT_EQ(debug(infinity), "inf");
}

TEST(Text, IsCutAtUnicodeWhiteSpace) {
    EXPECT_EQ(trim("\u3000\t a b\u00a0\r\n"), "a b");
    EXPECT_EQ(trim(" \u2003 "), "");
    EXPECT_EQ(trim_start(" a "), "a ");
    EXPECT_EQ(trim_end(" \u200b\u0085"), " \u200b");  // the zero-width space is not white
    EXPECT_EQ(trim_end("\x85"), "\x85");              // a stray byte is no character
    EXPECT_THAT(words(" 1\t\u20282.5  é "), ElementsAre("1", "2.5", "é"));
    EXPECT_THAT(words(" "), ElementsAre());
    // Three separators make four pieces, and the space before b stays.
    EXPECT_THAT(split("a,, b,", ','), ElementsAre("a", "", " b", ""));
    EXPECT_THAT(split("", ','), ElementsAre(""));
}

TEST(Text, IsSplitIntoLines) {
    // A lone "\r" does not end a line, and the final "\n" does not begin another one.
    EXPECT_THAT(lines("a\r\n\nb\rc\n"), ElementsAre("a", "", "b\rc"));
    EXPECT_THAT(lines("\n\r\nend"), ElementsAre("", "", "end"));
    EXPECT_THAT(lines(""), ElementsAre());
}

TEST(Text, ReplacesEachBrokenCharacterOnce) {
    // A byte that cannot continue a character is read again as a new start: 0xE0 refuses 0x9F, so
    // that row yields three replacements. The last row's literal is in two parts because "\xC2b"
    // would be read as a single hexadecimal escape.
    const std::map<std::string, std::string> repaired = {
        {"a\xF0\x9F\x8F", "a\uFFFD"},                      // breaks off at the end
        {"\xE2\x82z", "\uFFFDz"},                          // breaks off before a letter
        {"\xC0\x80", "\uFFFD\uFFFD"},                      // longer than needed
        {"\xE0\x9F\xBF", "\uFFFD\uFFFD\uFFFD"},            // longer than needed
        {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},            // a surrogate
        {"\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},  // past the last character
        {"\xF1\x80\x80\xE1\x80\xC2"
         "b\x80",
         "\uFFFD\uFFFD\uFFFDb\uFFFD"},
    };
    for (const auto& [bytes, text] : repaired) {
        EXPECT_EQ(repair_utf8(bytes), text);
        EXPECT_FALSE(is_utf8(bytes)) << text;
    }
    EXPECT_TRUE(is_utf8("aß\uFFFD€\U0010FFFF"));
    EXPECT_EQ(characters("ß€\U0001F3C1"), U"ß€\U0001F3C1");
    EXPECT_EQ(from_characters(U"ß€\U0001F3C1"), "ß€\U0001F3C1");
    EXPECT_EQ(from_characters(std::u32string{0xD800, 0x110000}), "\uFFFD\uFFFD");
    EXPECT_EQ(from_latin1("caf\xE9"), "café");
}

TEST(Text, ChangesItsCase) {
    EXPECT_EQ(to_upper("Straße ÿ ŉ ā ǆ ﬃ я 𐐨 1"), "STRASSE Ÿ ʼN Ā Ǆ FFI Я 𐐀 1");
    // The Kelvin sign U+212A becomes a plain k, so a text can shrink from three bytes to one.
    EXPECT_EQ(to_lower("ÀÉ Ā Я İ 𐐀 ẞ \u212A"), "àé ā я i\u0307 𐐨 ß k");
    // Sigma takes its final form only after a letter and before a non-letter; standing alone it
    // stays σ.
    EXPECT_EQ(to_lower("ΟΔΟΣ Σ ΣΟΣ."), "οδος σ σος.");
    EXPECT_EQ(ascii_lower("ÀBC[Z"), "Àbc[z");
    EXPECT_EQ(ascii_upper("àbc{z"), "àBC{Z");
    EXPECT_TRUE(equal_ignoring_case("Data/É.ARK", "data/É.ark"));
    EXPECT_FALSE(equal_ignoring_case("é", "É"));
    EXPECT_FALSE(equal_ignoring_case("a", "ab"));
}

TEST(Fatal, CanBeSeenByATest) {
    // With this object in place a fatal error arrives as an exception that the test can catch.
    const FatalThrows throws;
    const std::vector<int> gears = {1, 2};
    EXPECT_EQ(at(gears, 1, "gear"), 2);
    EXPECT_THAT([&] { at(gears, 2, "gear"); }, testing::ThrowsMessage<FatalError>("gear 2 of 2"));
}

TEST(FatalDeathTest, TellsTheHandlerAndEndsTheProgram) {
    // The handler gets the message with its source position, before the program writes its own
    // line. The dot before the file name matches any character.
    EXPECT_EXIT(
        {
            set_fatal_handler(
                [](std::string_view message) { fprintf(stderr, "log: %s; ", std::string(message).c_str()); });
            fatal("no road");
        },
        testing::ExitedWithCode(3), "log: no road .text_test.cpp:.+; no road");
    // A handler that fails itself must not call itself for ever; both messages appear, the first
    // one first.
    EXPECT_EXIT(
        {
            set_fatal_handler([](std::string_view) { fatal("no log"); });
            fatal("no road");
        },
        testing::ExitedWithCode(3), "no road.*\n.*no log");
    // An exception that leaves a thread's function cannot be caught by the thread that joins it,
    // so it has to be turned into a fatal error on the way to termination.
    EXPECT_EXIT(
        {
            set_fatal_handler(
                [](std::string_view message) { fprintf(stderr, "log: %s; ", std::string(message).c_str()); });
            end_on_uncaught_exceptions();
            std::thread([] { throw std::out_of_range("lap 4 of 3"); }).join();
        },
        testing::ExitedWithCode(3), "log: uncaught exception: lap 4 of 3; uncaught exception: lap 4 of 3");
}

}  // namespace
}  // namespace qv_base
