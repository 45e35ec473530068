/*
 * Checks the values that scripts work with, without playing a movie: how numbers are written as
 * text and read back, how members are found by interned names, and how long names stay in their
 * table. The two directions of number conversion are tested apart, as they don't mirror each
 * other: infinity and exponents can be read, but the text NaN is no number.
 */
#include "qv-gfx-vm/value.hpp"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "qv-gfx-vm/heap.hpp"

namespace qv_gfx_vm {
namespace {

TEST(Numbers, AreWrittenWithFifteenDigits) {
    // Rounding to fifteen digits hides the error in 0.1 + 0.2. An exponent appears from 1e15
    // upwards and at 1e-6 and below, and negative zero loses its sign.
    const std::pair<double, std::string_view> cases[] = {
        {0.1 + 0.2, "0.3"},
        {1.0 / 3, "0.333333333333333"},
        {2.0 / 3, "0.666666666666667"},
        {100, "100"},
        {-2.5, "-2.5"},
        {-0.0, "0"},
        {1e-5, "0.00001"},
        {1e-6, "1e-6"},
        {1.5e-7, "1.5e-7"},
        {999999999999999, "999999999999999"},
        {1e15, "1e+15"},
        {9007199254740992, "9.00719925474099e+15"},
        {123456789012345.67, "123456789012346"},
        {100000000000000.5, "100000000000000.5"},
        {std::numeric_limits<double>::max(), "1.79769313486232e+308"},
        {5e-324, "4.94065645841247e-324"},
        {std::numeric_limits<double>::infinity(), "Infinity"},
        {std::nan(""), "NaN"},
    };
    for (const auto& [number, text] : cases) EXPECT_EQ(num_to_string(number), text);
}

TEST(Numbers, AreReadFromWholeTexts) {
    // A hexadecimal number takes its minus sign only before 0x, while a plus may also follow it.
    const std::pair<std::string_view, double> numbers[] = {
        {"  12\t", 12},
        {"\t\n12\r", 12},
        {"+5", 5},
        {".5", 0.5},
        {"5.", 5},
        {"1e3", 1000},
        {"0x1F", 31},
        {"0X1f", 31},
        {"-0x10", -16},
        {"0x+A", 10},
        {"1e400", std::numeric_limits<double>::infinity()},
        {"-Infinity", -std::numeric_limits<double>::infinity()},
        {"0x000000000000000000001", 1},
    };
    for (const auto& [text, number] : numbers) EXPECT_EQ(str_to_num(text), number) << text;
    // A vertical tab is not skipped as a blank. The last text is 2^64, one more than 64 bits hold,
    // and is refused, whereas the decimal 1e400 becomes infinity.
    for (const std::string_view text : {"", "  ", "\v12", "1e", "e5", "+-1", "1,000", "12px", "infinity", "inf", "NaN",
                                        "0x-A", "0x+", "0x", "0xG", "00x10", "0x10000000000000000"})
        EXPECT_TRUE(std::isnan(str_to_num(text))) << text;
}

TEST(Members, AreFoundWhetherFewOrMany) {
    Names names;
    Members members;
    const auto name = [&](int i) -> Text& { return names.intern("m" + std::to_string(i)); };
    for (int i = 0; i < 100; ++i) members.set(name(i), static_cast<double>(i));
    // Removes 0, 3, up to 99, which is 34 of the 100; the other 66 must still be found.
    for (int i = 0; i < 100; i += 3) members.erase(name(i));
    for (int i = 0; i < 100; ++i) {
        const Value* found = members.find(name(i));
        ASSERT_EQ(found != nullptr, i % 3 != 0) << i;
        EXPECT_TRUE(!found || found->as_number() == i);
    }
    // Stops before 99, which is already gone as a multiple of 3. Erasing a missing member changes
    // nothing.
    for (int i = 0; i < 99; ++i) members.erase(name(i));
    EXPECT_EQ(members.entries().size(), 0U);
    members.set(name(5), 5.0);
    EXPECT_NE(members.find(name(5)), nullptr);
}

TEST(Names, LiveAsLongAsSomebodyUsesThem) {
    Names names;
    const std::size_t own = names.size();
    // Adds a use next to the one that the table holds, and so survives the sweep; dropped has the
    // table's use only.
    const TextRef kept(&names.intern("kept"));
    names.intern("dropped");
    names.sweep();
    EXPECT_EQ(names.size(), own + 1);
    EXPECT_EQ(names.find("kept"), kept.get());
    EXPECT_EQ(names.find("dropped"), nullptr);
    // A plus sign and leading zeros are allowed in an index. The next text is 2^64, too large to
    // be read as one.
    EXPECT_EQ(names.intern("+007").index, 7U);
    EXPECT_EQ(names.intern("18446744073709551616").index, Text::not_an_index);
}

}  // namespace
}  // namespace qv_gfx_vm
