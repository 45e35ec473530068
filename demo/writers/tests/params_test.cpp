/*
 * Compares the parameter text with a full expected output, character by character, and checks that
 * a number without a written form is refused.
 */
#include "writers/params.hpp"

#include <gtest/gtest.h>

#include <limits>

namespace demo {
namespace {

TEST(Params, WritesEveryKindOfValue) {
    // A group with an empty name stands for the directory itself, while "Rules/Laps" is appended
    // to it.
    const Bytes text = params::write("/Race", {{"", {{"Title", "It's a \\ short cut"}}},
                                               {"Rules/Laps",
                                                {{"Count", 3, ParameterRange{1, 99.5}},
                                                 {"Grip", 0.1},
                                                 {"Mass", 1500.0},
                                                 {"Tiny", -0.00001},
                                                 {"01;Night", true},
                                                 {"Gates", std::vector{1, 2, 3}},
                                                 {"Times", std::vector{1.0, 2.5}},
                                                 {"None", std::vector<int>{}},
                                                 {"Drag", ParameterCurve{"Speed(mph)", "Force", {0, 10}, 150}}}}});
    // Floating-point values keep a decimal point, 1500.0 against 3, and small ones are written
    // without an exponent. A quote or backslash in a text gets a backslash in front. The curve
    // turns into three entries: its points, the upper end of the input named after "Speed(mph)",
    // and a scale named after "Force" that is 1.0 when not given.
    EXPECT_EQ(std::string(text.begin(), text.end()),
              "!directory: /Race\n"
              "\n"
              "/Race:\n"
              "\t'Title' = 'It\\'s a \\\\ short cut';\n"
              "\n"
              "/Race/Rules/Laps:\n"
              "\t'Count' = 3 (1, 99.5);\n"
              "\t'Grip' = 0.1;\n"
              "\t'Mass' = 1500.0;\n"
              "\t'Tiny' = -0.00001;\n"
              "\t'01;Night' = true;\n"
              "\t'Gates' = [1 2 3];\n"
              "\t'Times' = [1.0 2.5];\n"
              "\t'None' = [];\n"
              "\t'Drag' = [0.0 10.0];\n"
              "\t'Drag_Speed(mph)Max' = 150.0;\n"
              "\t'Drag_ForceScale' = 1.0;\n");
}

TEST(Params, RefusesNumbersThatTheTextCannotHold) {
    // The format's numbers are plain decimals, so infinity has to end in an exception instead of a
    // word in the text.
    EXPECT_THROW(params::write("/Race", {{"", {{"Grip", std::numeric_limits<double>::infinity()}}}}),
                 std::invalid_argument);
}

}  // namespace
}  // namespace demo
