/*
 * Checks that Settings survive being written as text and parsed again, and what parsing makes of
 * values it cannot take. Each test compares whole Settings objects, so a field that is lost on the
 * way shows up. The warnings are compared as a complete list, order included.
 */
#include "qv-settings/model.hpp"

#include <gtest/gtest.h>

#include <algorithm>

namespace qv_settings {
namespace {

TEST(Settings, DefaultsAreAShortFileThatReadsBack) {
    const auto text = Settings{}.to_text();
    EXPECT_EQ(text.size(), 279u);
    EXPECT_EQ(std::ranges::count(text, '\n'), 17);
    const auto [settings, warnings] = Settings::parse(text);
    EXPECT_EQ(settings, Settings{});
    EXPECT_TRUE(warnings.empty());
}

TEST(Settings, EverythingReadsBack) {
    Settings settings{.rate = {qv_display::RateSetting::Hz{59.94}},
                      .adapter = {qv_display::Pref::Name{"Speedster"}},
                      .width = 0,
                      .height = 0,
                      .fullscreen = true,
                      .touch = {TouchMode::Off, 1.3f, 0.1f, true, true},
                      .limiter = true};
    settings.set_profile("045e:028e", Profile::default_standard());
    settings.set_profile("name:pad", {});
    const auto [read, warnings] = Settings::parse(settings.to_text());
    EXPECT_EQ(read, settings);
    EXPECT_TRUE(warnings.empty());
}

TEST(Settings, BadValuesKeepTheirDefaultsAndAreNamed) {
    const auto [settings, warnings] = Settings::parse(
        "[meta]\nformat = 2\n"
        "[display]\nwidth = -5\nrate = fast\nfullscreen = True\ncolour = red\n"
        "[touch]\nscale = 9\nopacity = nan\n"
        "[pad a]\nbind.fly = btn:1\n");
    // scale = 9 comes back as 2, and opacity = nan leaves the default; neither is named in the
    // warnings. The pad keeps an empty profile although its one line was refused.
    Settings expected{.touch = {.scale = 2}};
    expected.set_profile("a", {});
    EXPECT_EQ(settings, expected);
    // The [display] warnings follow the order of the key names, not of the file, where width comes
    // first.
    EXPECT_EQ(warnings,
              (std::vector<std::string>{"file written by a newer version, unknown keys are dropped on save",
                                        "[display] fullscreen = True: ignored", "[display] rate = fast: ignored",
                                        "[display] width = -5: ignored", "[pad a] bind.fly: unknown action"}));
}

}  // namespace
}  // namespace qv_settings
