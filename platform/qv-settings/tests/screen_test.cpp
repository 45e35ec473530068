/*
 * Works the settings screen as a player would, through key() and raw(), and reads the result from
 * title() and rows(). The helpers open a screen with one pad and one resolution, walk to a row by
 * its label and read its value. Saving is tried on a storage in memory and on one that refuses
 * everything. No test needs a window or a real pad.
 */
#include "qv-settings/screen.hpp"

#include <gtest/gtest.h>

namespace qv_settings {
namespace {

using qv_display::RateSetting;

const PadInfo pad{.name = "Pad", .id = 3, .vendor = 1, .product = 2};

SettingsScreen open_screen(Settings settings = {}) {
    return {std::move(settings),
            {.facts = {.present_modes = {}, .monitor_mhz = 144000}, .resolutions = {{1600, 900}}, .pads = {pad}}};
}

void press(SettingsScreen& screen, std::initializer_list<Key> keys) {
    for (const auto key : keys) screen.key(key);
}

// Presses Down until the row with this label is selected, and gives up after 20 presses. FAIL
// returns from this helper only, so the calling test goes on after it.
void select(SettingsScreen& screen, std::string_view label) {
    for (int i = 0; i < 20; ++i, screen.key(Key::Down)) {
        for (const auto& row : screen.rows()) {
            if (row.selected && row.label == label) return;
        }
    }
    FAIL() << label;
}

std::string value(const SettingsScreen& screen, std::string_view label) {
    for (const auto& row : screen.rows()) {
        if (row.label == label) return row.value;
    }
    // A missing row turns up as this text in the failed comparison.
    return "no such row";
}

// Each case opens a fresh screen, presses one key on one row and compares the text shown. A value
// that is not offered stands behind the first choice: 75 Hz lies between 30 and 60, so Left gives
// 30 Hz and Right 60 Hz. The rate wraps from uncapped to 30 Hz, while the touch size stops at 200
// %.
TEST(SettingsScreen, ValuesStepThroughTheirChoices) {
    const struct {
        const char* row;
        Settings settings;
        Key key;
        const char* value;
    } cases[] = {
        {"Fullscreen", {}, Key::Left, "on"},
        {"Resolution", {}, Key::Left, "window size"},  // 1280 x 720 is not offered: it stands behind the first
        {"Resolution", {}, Key::Right, "1600 x 900"},
        {"Display rate", {}, Key::Right, "60 Hz"},
        {"Display rate", {.rate = {RateSetting::Uncapped{}}}, Key::Right, "30 Hz (original)"},
        {"Display rate", {.rate = {RateSetting::Hz{75}}}, Key::Left, "30 Hz (original)"},
        {"Display rate", {.rate = {RateSetting::Hz{75}}}, Key::Right, "60 Hz"},
        {"Graphics adapter", {.adapter = {qv_display::Pref::Index{4}}}, Key::Right, "automatic (discrete first)"},
        {"Touch controller", {}, Key::Left, "off"},
        {"Touch size", {.touch = {.scale = 2}}, Key::Right, "200 %"},
        {"Touch size", {}, Key::Left, "90 %"},
        {"Touch opacity", {}, Key::Right, "70 %"},
    };
    for (const auto& [row, settings, key, expected] : cases) {
        auto screen = open_screen(settings);
        select(screen, row);
        screen.key(key);
        EXPECT_EQ(value(screen, row), expected) << row;
    }
}

// The program keeps its rate and its graphics card until it ends.
TEST(SettingsScreen, TellsWhatHasToWaitForARestart) {
    // The second argument holds the rate and adapter in use. The 60 Hz setting differs from that
    // rate and gets the suffix at once; the adapter gets it only when changed.
    SettingsScreen screen({.rate = {RateSetting::Hz{60}}},
                          {.adapters = {{.name = "Card"}}, .rate = RateSetting{}, .adapter = qv_display::Pref{}});
    EXPECT_EQ(value(screen, "Display rate"), "60 Hz, after restart");
    EXPECT_EQ(value(screen, "Graphics adapter"), "automatic (discrete first)");
    select(screen, "Graphics adapter");
    screen.key(Key::Right);
    EXPECT_EQ(value(screen, "Graphics adapter"), "Card, after restart");
}

TEST(SettingsScreen, SavesOnlyChangesAndTriesAgainAfterAFailure) {
    struct FullDisk : Storage {
        std::optional<std::string> load() override { return {}; }
        std::expected<void, std::string> store(std::string_view) override { return std::unexpected("disk full"); }
    } full_disk;
    MemoryStorage storage;
    auto screen = open_screen();
    // Nothing has changed yet, so save() reports no error even here: the storage is not asked to
    // store.
    EXPECT_EQ(screen.save(full_disk), std::nullopt);
    screen.key(Key::Right);
    EXPECT_EQ(screen.save(full_disk), "disk full");
    // The failed attempt must leave the change marked as unsaved, or this save would write nothing
    // and the comparison below would fail.
    EXPECT_EQ(screen.save(storage), std::nullopt);
    EXPECT_EQ(storage::load(storage).settings, screen.settings());
    EXPECT_TRUE(screen.settings().fullscreen);
}

TEST(SettingsScreen, BackLeadsTheSameWayOutAsIn) {
    auto screen = open_screen();
    select(screen, "Controllers");
    press(screen, {Key::Accept, Key::Accept});
    EXPECT_EQ(screen.title(), "Pad");
    EXPECT_EQ(screen.rows().size(), 19u);
    // Up on the first row wraps round to Back, the last of 19: 16 actions and three commands. When
    // the pad goes, the action rows go too, and the selection has to stay on Back although its
    // index drops from 18 to 2.
    press(screen, {Key::Up});
    screen.set_pads({});
    EXPECT_EQ(screen.rows(),
              (std::vector<Row>{{"Rebind every action", ""}, {"Reset to default", ""}, {"Back", "", true}}));
    press(screen, {Key::Accept});
    EXPECT_EQ(screen.title(), "Controllers");
    press(screen, {Key::Back});
    // Leaving the list selects the row that led into it, Controllers, and not the first one.
    EXPECT_TRUE(screen.rows()[9].selected);
    EXPECT_FALSE(screen.done());
    press(screen, {Key::Down, Key::Accept});
    EXPECT_TRUE(screen.done());
}

TEST(SettingsScreen, RebindsAPad) {
    auto screen = open_screen();
    select(screen, "Controllers");
    press(screen, {Key::Accept, Key::Accept, Key::Accept});
    EXPECT_EQ(screen.rows()[0].value, "press a control for Throttle (1/16); Enter skips, Esc cancels");
    // This number does not fit in 16 bits, where it would become 1; the profile text below shows
    // that it is kept whole.
    screen.raw({RawKey::button(65537), pad.id, 1});
    EXPECT_EQ(screen.rows()[0].value, "press a control for Brake / reverse (2/16); Enter skips, Esc cancels");
    // One action of 16 is bound, so 15 presses of Accept skip the rest. Skipped actions end up
    // without a binding; they do not fall back to the defaults.
    for (int i = 0; i < 15; ++i) {
        EXPECT_TRUE(screen.is_capturing());
        screen.key(Key::Accept);
    }
    EXPECT_FALSE(screen.is_capturing());
    EXPECT_EQ(screen.settings().profile(pad.key())->to_text(), "name = Pad\nbind.throttle = btn:65537\n");
    press(screen, {Key::Back});
    EXPECT_EQ(screen.rows()[0].value, "custom bindings");
    // Opens the pad again, moves down to "Reset to default", runs it and returns to the list.
    press(screen, {Key::Accept, Key::Down, Key::Accept, Key::Back});
    EXPECT_EQ(screen.rows()[0].value, "default bindings");
}

}  // namespace
}  // namespace qv_settings
