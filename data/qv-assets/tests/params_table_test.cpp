/*
 * Reads one short text into a table and looks its values up by group and name, including a kind
 * that does not fit and a name that is missing.
 */
#include "qv-assets/params_table.hpp"

#include <gtest/gtest.h>

namespace {

using qv_assets::params::Table;

TEST(ParamsTable, FindsValuesByGroupAndNameWithOrWithoutTheirOrder) {
    const Table table(
        "!directory: /Vehicles/Config/\n"
        "/Vehicles/Config/demo/Engine:\n"
        "\t'003;Power' = 4 (0, 10);\n"
        "\t'004;Power' = 5.5;\n"
        "\t'Curve' = [0 0.5 1];\n"
        "\tOn = true;\n"
        "\t'Name' = 'two words';\n"
        "/Other/Engine:\n"
        "\tOn = false;\n",
        "Vehicles/Config/demo");
    // Both "003;Power" and "004;Power" are shown as "Power", and the first in the text counts. The
    // full name in the next line reaches the second.
    EXPECT_EQ(table.number("Engine", "Power"), 4.0f);
    EXPECT_EQ(table.number("Engine", "004;Power"), 5.5f);
    EXPECT_EQ(table.number("Engine", "On"), 1.0f);
    EXPECT_EQ(table.boolean("Engine", "On"), true);
    EXPECT_EQ(table.text("Engine", "Name"), "two words");
    // The table reads the text as meant, so 0.5 keeps its fraction although the list begins with
    // an integer.
    EXPECT_EQ(table.numbers("Engine", "Curve"), (std::vector<float>{0, 0.5f, 1}));
    EXPECT_EQ(table.number("Engine", "Name"), std::nullopt);
    EXPECT_EQ(table.number("Engine", "Missing"), std::nullopt);
    // "/Other/Engine" lies outside the root. Otherwise it would be listed here too.
    EXPECT_EQ(table.groups(), std::vector<std::string_view>{"Engine"});
}

}  // namespace
