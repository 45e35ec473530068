/*
 * Feeds literal text to Ini::parse and checks the sections, entries and numbered warnings that
 * come back, also for text that opens with a byte order mark.
 */
#include "qv-settings/ini.hpp"

#include <gtest/gtest.h>

namespace qv_settings {
namespace {

TEST(Ini, ReadsSectionsAndSaysWhatItCannotRead) {
    const auto ini = Ini::parse(
        "early = 1\r\n"
        "; comment\n"
        "[display]\n"
        "  width = 800 # not a comment \n"
        "nonsense\n"
        "[pad \"045e:028e\"]\n"
        "name = a = b\n"
        "[display]\n"
        "width=900");
    EXPECT_EQ(ini.warnings,
              (std::vector<std::string>{"line 1: key outside a section", "line 5: not a section or key"}));
    ASSERT_EQ(ini.sections.size(), 3u);
    EXPECT_EQ(ini.sections[0].entries[0].second, "800 # not a comment");
    EXPECT_EQ(ini.sections[1].label, "045e:028e");
    EXPECT_EQ(ini.sections[1].entries[0].second, "a = b");
    // Both [display] blocks stay apart in sections, but section() folds them together and the
    // later line wins: 900 replaces 800.
    EXPECT_EQ(ini.section("display").at("width"), "900");
    EXPECT_TRUE(ini.section("pad").empty());  // labelled sections are not merged

    const auto with_byte_order_mark = Ini::parse("\xEF\xBB\xBF[display]\nwidth=1");
    EXPECT_EQ(with_byte_order_mark.section("display").at("width"), "1");
}

}  // namespace
}  // namespace qv_settings
