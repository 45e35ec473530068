/*
 * Pins down how the command line is read: which spellings of options are accepted, the exact error
 * text for those that are not, and what the parsed values mean for the race, the menus, the
 * language and the loose bodies. Most cases go through args_of(), which expects success, or
 * error_of(), which returns the complaint; the others call the parser or a helper directly.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "qv-native/command_line.hpp"

namespace qv_native {
namespace {

using sandbox::Args;
using sandbox::menu_key_list;
using sandbox::OrbitCamera;
using sandbox::PictureSize;

// Arguments that parse give an empty text, so a case that wrongly succeeds fails the comparison
// with its expected error.
std::string error_of(std::vector<std::string> arguments) {
    const auto line = parse_args(arguments);
    return line ? "" : line.error();
}

// value() throws when parsing fails, which makes the calling test fail instead of going on with
// defaults.
Args args_of(std::vector<std::string> arguments) {
    return parse_args(arguments).value().args;
}

TEST(CommandLine, TakesValuesAfterAnEqualsSignOrFromTheNextArgument) {
    // Each argument tries a rule: the first archive stays, the last --level wins, an empty value
    // after the equals sign does not swallow the next argument, a switch counts even with a value
    // attached, and a number may carry a plus sign.
    const std::vector<std::string> arguments{"first.ark",  "--adapter=", "--level", "one", "--level=two",
                                             "second.ark", "--no-log=x", "--laps",  "+5"};
    const auto line = parse_args(arguments);
    ASSERT_TRUE(line) << line.error();
    EXPECT_EQ(line->archive, "first.ark");
    EXPECT_EQ(line->adapter, "");
    EXPECT_EQ(line->args.level, "two");
    EXPECT_EQ(line->args.laps, 5u);
    EXPECT_TRUE(line->no_log);
}

TEST(CommandLine, HelpIsOneScreen) {
    // Help is granted although an unknown option follows it.
    EXPECT_TRUE(parse_args(std::vector<std::string>{"--laps=3", "--help", "--nonsense"})->help);
    const std::string text = help();
    for (const char* part : {"  --laps N                 laps of the race", " --adapter WHICH ", " --camtrace "})
        EXPECT_TRUE(text.contains(part)) << part << "\n" << text;
    EXPECT_LT(std::ranges::count(text, '\n'), 25);
}

TEST(CommandLine, SaysWhatIsWrong) {
    // The texts are compared in full. 4294967296 is 2^32, one more than 32 unsigned bits hold; "3
    // " fails for its trailing space, 800X600 for its capital letter and 0x600 for its width of
    // zero.
    const struct {
        std::vector<std::string> arguments;
        const char* error;
    } cases[] = {
        {{"--display-rate"}, "--display-rate needs a value"},
        {{"--level"}, "--level needs a value"},
        {{"--speed=9"}, "unknown option --speed=9"},
        {{"--"}, "unknown option --"},
        {{"--laps", "-3"}, "--laps: not a number: -3"},
        {{"--laps", "4294967296"}, "--laps: not a number: 4294967296"},
        {{"--slot", "3 "}, "--slot: not a number: 3 "},
        {{"--size", "800X600"}, "--size WxH"},
        {{"--size", "800x"}, "--size WxH"},
        {{"--size", "0x600"}, "--size WxH"},
        {{"--pp-cam", "1,2"}, "--pp-cam yaw,distance,height"},
        {{"--audio-test", "long"}, "--audio-test: not a number"},
    };
    for (const auto& [arguments, error] : cases) EXPECT_EQ(error_of(arguments), error);
}

TEST(Args, ReadStructuredValues) {
    EXPECT_EQ(args_of({"--size", "800x600"}).size, (PictureSize{800, 600}));
    // Spaces around a number do no harm, and a part that is no number is left out, so the 5 moves
    // up to third place.
    EXPECT_EQ(args_of({"--pp-cam", "1, 50 ,x,5"}).pp_cam, (OrbitCamera{1, 50, 5}));
    EXPECT_EQ(args_of({"--subtrack", "bc"}).subtrack, U'b');
    EXPECT_EQ(args_of({"--subtrack", ""}).subtrack, std::nullopt);
}

TEST(Args, MakeARace) {
    const auto free_drive = Args{}.options();
    EXPECT_EQ(free_drive.level, "downtown");
    EXPECT_FALSE(free_drive.race_logic);
    EXPECT_TRUE(args_of({"--hud"}).options().race_logic);
    const auto race = args_of({"--ai", "0", "--camera", "bonnet", "--laps", "7"}).options();
    EXPECT_TRUE(race.race_logic);
    EXPECT_EQ(race.ai->count, 0u);
    EXPECT_EQ(race.laps, 7u);
    EXPECT_EQ(race.camera, qv_sandbox::DrivingCamera::Bonnet);
    // A capital letter is enough to miss the name, and the result is the chase camera, not an
    // error.
    EXPECT_EQ(args_of({"--camera", "Bumper"}).options().camera, qv_sandbox::DrivingCamera::Chase);
}

TEST(Args, OpenTheMenusUnlessARaceIsNamed) {
    // Laps alone do not name a race, but a level or opponents do. --menu outweighs both.
    EXPECT_TRUE(args_of({"--laps", "2"}).opens_menus());
    EXPECT_FALSE(args_of({"--level", "docks"}).opens_menus());
    EXPECT_FALSE(args_of({"--ai", "3"}).opens_menus());
    EXPECT_TRUE(args_of({"--menu", "--level", "docks"}).opens_menus());
}

TEST(Args, ChooseTheLanguage) {
    // The numbers 1 to 5 become the indices 0 to 4, so "5" gives 4. Numbers outside that range and
    // words fall back to 0.
    const std::pair<const char*, std::size_t> languages[] = {{"0", 0}, {"1", 0}, {"+2", 1},
                                                             {"5", 4}, {"6", 0}, {"de", 0}};
    for (const auto& [qv_lang, language] : languages) EXPECT_EQ(sandbox::language(qv_lang), language) << qv_lang;
    EXPECT_EQ(sandbox::language({}), 0u);
}

TEST(Args, ReadMenuKeys) {
    using enum qv_settings::Key;
    // Empty pieces between commas are skipped, but spaces are kept: the piece " enter" is unknown,
    // which is why the error has two spaces.
    EXPECT_EQ(menu_key_list("up,,down,"), (std::vector{Up, Down}));
    EXPECT_EQ(menu_key_list("")->size(), 0u);
    EXPECT_EQ(menu_key_list("down, enter").error(), "--menu-keys: unknown key  enter");
}

TEST(RestFilter, KeepsLooseBodiesWhereTheyAreNeeded) {
    using qv_sandbox::RestFilter;
    using sandbox::rest_filter;
    // Without a setting this level gets a filter of its own, which "0" switches off. Other words
    // than "1" and "all" are taken as the filter's text.
    EXPECT_EQ(rest_filter("airport_test_03", {}), RestFilter{"rca00"});
    EXPECT_EQ(rest_filter("airport_test_03", "0"), std::nullopt);
    EXPECT_EQ(rest_filter("downtown", ""), std::nullopt);
    EXPECT_EQ(rest_filter("downtown", "1"), (RestFilter{"", true}));
    EXPECT_EQ(rest_filter("downtown", "all"), RestFilter{});
    EXPECT_EQ(rest_filter("downtown", "crane"), RestFilter{"crane"});
}

}  // namespace
}  // namespace qv_native
