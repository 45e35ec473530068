/*
 * Checks how key presses and scripted gamepad events become driving controls, or menu keys while a
 * menu is open. Keys enter through key(), pad events wait in the scripted gamepads until pump(),
 * and poll() gives the controls of one frame. A null menu pointer means that no menu listens. What
 * is held is remembered across the change between race and menu, so many cases turn on the order
 * of press, release and race_started().
 */
#include <gtest/gtest.h>

#include <cmath>

#include "qv-gamepad/scripted.hpp"
#include "qv-native/input_line.hpp"
#include "qv-native/input_routing.hpp"
#include "qv-settings/screen.hpp"

namespace qv_native {
namespace {

using qv_gamepad::Control;
using qv_gamepad::EventKind;
using qv_window::Key;

// A menu that is nothing but its settings screen.
class FakeMenu final : public MenuInput {
public:
    explicit FakeMenu(qv_settings::Settings settings = {}) : screen(std::move(settings), {}) {}
    // Notes the key before passing it on. Keys that a test gives straight to `screen` leave no
    // trace in `keys`, so the list tells what the routing sent.
    void key(qv_settings::Key key) override {
        keys.push_back(key);
        screen.key(key);
    }
    void start() override { ++starts; }
    void raw(const qv_settings::RawEvent& event) override {
        raw_names.push_back(event.key.name);
        screen.raw(event);
    }
    bool is_capturing() const override { return screen.is_capturing(); }
    void set_pads(const std::vector<qv_settings::PadInfo>& pads) override { screen.set_pads(pads); }
    const qv_settings::Settings& settings() const override { return screen.settings(); }

    qv_settings::SettingsScreen screen;
    std::vector<qv_settings::Key> keys;
    std::vector<std::string> raw_names;
    int starts = 0;
};

class InputRoutingTest : public testing::Test {
protected:
    void button(EventKind kind, Control control, std::uint32_t code) { gamepads_->send({kind, 7, control, code}); }

    // Must stay declared before routing_: members are initialised in this order, and routing_
    // takes this pointer into its unique_ptr. Tests keep the raw pointer to send events while
    // routing_ lives.
    qv_gamepad::ScriptedGamepads* gamepads_ = new qv_gamepad::ScriptedGamepads;  // the routing owns it
    InputRouting routing_{pads::PadRouter({}), std::unique_ptr<qv_gamepad::Gamepads>(gamepads_)};
};

TEST_F(InputRoutingTest, TheKeyboardDrives) {
    routing_.key(Key::KeyW, true, nullptr);  // no race yet
    EXPECT_EQ(routing_.poll(), Controls{});
    routing_.race_started();
    routing_.key(Key::KeyW, true, nullptr);
    routing_.key(Key::ArrowLeft, true, nullptr);
    routing_.key(Key::Space, true, nullptr);
    EXPECT_EQ(routing_.poll(), (Controls{.steer = -1, .throttle = 1, .handbrake = true}));
    routing_.key(Key::Space, false, nullptr);
    routing_.key(Key::KeyC, true, nullptr);
    EXPECT_EQ(routing_.poll(), (Controls{.steer = -1, .throttle = 1, .next_camera = true}));
}

TEST_F(InputRoutingTest, ATapBetweenTwoFramesCountsOnce) {
    routing_.race_started();
    // Both changes come before the first poll, so the press has to be kept until a poll takes it,
    // and that poll uses it up.
    for (const bool pressed : {true, false}) routing_.key(Key::KeyC, pressed, nullptr);
    EXPECT_TRUE(routing_.poll().next_camera);
    EXPECT_FALSE(routing_.poll().next_camera);
    // Ends with the key down. Throttle follows the held key and is not used up by a poll.
    for (const bool pressed : {true, false, true}) routing_.key(Key::KeyW, pressed, nullptr);
    for (int frame = 0; frame < 3; ++frame) EXPECT_EQ(routing_.poll().throttle, 1);
}

TEST_F(InputRoutingTest, AKeyHeldIntoTheMenuDoesNotDriveTheNextRace) {
    routing_.race_started();
    routing_.key(Key::KeyW, true, nullptr);
    FakeMenu menu;
    // The release must be noted although a menu is open, or W would still count as down and the
    // new race would begin with throttle 1.
    routing_.key(Key::KeyW, false, &menu);  // released where no race hears it
    routing_.race_started();
    EXPECT_EQ(routing_.poll(), Controls{});
}

// Who holds the gas or the handbrake over the finish must still see the results, and reach the list's end in one press.
TEST_F(InputRoutingTest, OnlyDirectionsRepeatAndOnlyWhenTheyBeganInTheMenu) {
    using enum qv_settings::Key;
    routing_.race_started();
    const Key held[] = {Key::Space, Key::ArrowUp};
    for (const Key key : held) routing_.key(key, true, nullptr);
    FakeMenu menu;
    // No release came in between, so these count as repeats of presses that began in the race.
    for (const Key key : held) routing_.key(key, true, &menu);
    EXPECT_TRUE(menu.keys.empty());
    for (const Key key : held) {
        routing_.key(key, false, &menu);
        // The first round is a fresh press, the other two are repeats: Space gives one Accept,
        // ArrowUp gives Up three times.
        for (int i = 0; i < 3; ++i) routing_.key(key, true, &menu);
    }
    EXPECT_EQ(menu.keys, (std::vector{Accept, Up, Up, Up}));

    // ArrowUp is still down from the first menu. After a race in between it no longer counts as
    // begun in the menu, so its repeat is dropped.
    routing_.race_started();
    FakeMenu next;
    routing_.key(Key::ArrowUp, true, &next);
    EXPECT_TRUE(next.keys.empty());
}

TEST_F(InputRoutingTest, EscapeAndStartPauseARaceAndStartOpensTheMenus) {
    routing_.race_started();
    routing_.key(Key::Escape, true, nullptr);
    EXPECT_TRUE(routing_.poll().pause);
    routing_.key(Key::Escape, false, nullptr);
    gamepads_->connect({.name = "Pad", .id = 7});
    button(EventKind::Pressed, Control::Start, 65543);
    routing_.pump(nullptr);
    EXPECT_TRUE(routing_.poll().pause);
    FakeMenu menu;
    routing_.pump(&menu);
    EXPECT_EQ(menu.starts, 0);  // still the same press
    for (const auto kind : {EventKind::Released, EventKind::Pressed}) {
        button(kind, Control::Start, 65543);
        // The second pump brings no new event, so a Start that stays down must not count again.
        for (int i = 0; i < 2; ++i) routing_.pump(&menu);
    }
    EXPECT_EQ(menu.starts, 1);
}

TEST_F(InputRoutingTest, AGamepadAtRestDrivesStraight) {
    gamepads_->connect({.name = "Pad", .id = 7});
    const auto drive_with = [&](float stick, float trigger) {
        gamepads_->send({EventKind::AxisValue, 7, Control::LeftStickX, 0, stick});
        gamepads_->send({EventKind::ButtonValue, 7, Control::LeftTrigger, 1, trigger});
        routing_.pump(nullptr);
        return routing_.poll();
    };
    EXPECT_EQ(drive_with(-0.1f, 0.04f), Controls{});
    // Beyond the dead zone the travel is stretched to the full range. A dead zone of 0.12 fits the
    // numbers: (0.56 - 0.12) / (1 - 0.12) = 0.5.
    EXPECT_NEAR(drive_with(0.56f, 1).steer, 0.5f, 1e-6f);
    EXPECT_EQ(drive_with(-1, 1), (Controls{.steer = -1, .brake = 1}));
}

TEST_F(InputRoutingTest, TellsWhatTheDevicesDo) {
    EXPECT_EQ(
        input_line(routing_.pads(), {}, 0, 0),
        "pads 0 (keyboard included) | stick +0.00 +0.00 | triggers L 0.00 R 0.00 | steer +0.00 throttle 0.00 brake "
        "0.00 | 0.0 mph heading 0.0 deg");
    routing_.race_started();
    routing_.key(Key::KeyA, true, nullptr);
    routing_.key(Key::KeyS, true, nullptr);
    gamepads_->connect({.name = "Pad", .id = 7});
    gamepads_->send({.kind = EventKind::AxisValue, .pad = 7, .control = Control::LeftStickY, .value = 0.5f});
    routing_.pump(nullptr);
    const auto pads = routing_.pads();
    // The keyboard is told as a pad of its own after the real one: A pushes its left stick to -1,
    // S its left trigger to 1.
    EXPECT_EQ(pads, (std::vector<qv_engine::Pad>{{.ly = 0.5f}, {.lx = -1, .lt = 1}}));
    // A quaternion holds the sine and cosine of half the angle. sqrt(0.5) is both for 45 degrees,
    // so this is a turn of 90 degrees about the y axis.
    const float east = heading_degrees({0, std::sqrt(0.5f), 0, std::sqrt(0.5f)});
    // The count covers both pads, but stick and triggers come from the first, so the keyboard's -1
    // and 1 do not show.
    EXPECT_EQ(
        input_line(pads, {.steer = 0.25f, .throttle = 1}, 61.04f, east),
        "pads 2 (keyboard included) | stick +0.00 +0.50 | triggers L 0.00 R 0.00 | steer +0.25 throttle 1.00 brake "
        "0.00 | 61.0 mph heading 90.0 deg");
}

TEST_F(InputRoutingTest, LettingGoOfOneKeyLeavesTheOther) {
    routing_.race_started();
    routing_.key(Key::KeyA, true, nullptr);
    routing_.key(Key::KeyD, true, nullptr);
    // Opposite keys cancel out, -1 + 1 = 0. Both stay tracked, so releasing A leaves the 1 of D.
    EXPECT_EQ(routing_.poll().steer, 0);
    routing_.key(Key::KeyA, false, nullptr);
    EXPECT_EQ(routing_.poll().steer, 1);
}

TEST_F(InputRoutingTest, AWheelWithoutBindingsLeavesTheRaceToOthers) {
    routing_.race_started();
    routing_.key(Key::KeyW, true, nullptr);
    gamepads_->connect({.name = "Wheel", .id = 3, .vendor = 1, .product = 2, .known_layout = false});
    routing_.pump(nullptr);
    EXPECT_EQ(routing_.poll().throttle, 1);
    gamepads_->connect({.name = "Pad", .id = 7});
    button(EventKind::Pressed, Control::West, 1);
    routing_.pump(nullptr);
    // A usable pad is there now and takes over: W is still down, yet the throttle is 0.
    EXPECT_EQ(routing_.poll(), Controls{.handbrake = true});
}

TEST_F(InputRoutingTest, AMenuHearsOfPadsThatCameWhileItWasClosed) {
    gamepads_->connect({.name = "Pad", .id = 7});
    // This pump takes the connect event while no menu is open, so the menu below learns of the pad
    // only if the routing hands over the pads it already knows.
    routing_.pump(nullptr);
    FakeMenu menu;
    routing_.pump(&menu);
    EXPECT_EQ(menu.screen.rows()[9].value, "1 detected");
}

TEST_F(InputRoutingTest, AGamepadGoesBeforeTheKeyboard) {
    routing_.race_started();
    gamepads_->connect({.name = "Pad", .id = 7});
    gamepads_->send({EventKind::AxisValue, 7, Control::LeftStickX, 0, 1});
    button(EventKind::Pressed, Control::East, 1);
    routing_.pump(nullptr);
    EXPECT_EQ(routing_.poll(), (Controls{.steer = 1, .brake = 1}));
    for (const Key key : {Key::KeyW, Key::Escape}) routing_.key(key, true, nullptr);
    // W adds no throttle while the pad drives, but Escape still pauses.
    EXPECT_EQ(routing_.poll(), (Controls{.steer = 1, .brake = 1, .pause = true}));
}

TEST_F(InputRoutingTest, MenusGetKeysAndEveryControl) {
    FakeMenu menu;
    for (const bool pressed : {true, false}) {
        routing_.key(Key::Enter, pressed, &menu);
        routing_.key(Key::KeyP, pressed, &menu);
    }
    // Only the press of Enter makes a menu key, and P has none. The raw events below carry presses
    // and releases alike.
    EXPECT_EQ(menu.keys, std::vector{qv_settings::Key::Accept});
    EXPECT_EQ(menu.raw_names, (std::vector<std::string>{"Enter", "KeyP", "Enter", "KeyP"}));
}

// A player binds the whole pad and leaves the settings with the button that now brakes: it must come free again.
TEST_F(InputRoutingTest, APadThatIsReboundWhileAButtonIsDownLetsItGo) {
    constexpr std::uint32_t first_button = 65536;
    gamepads_->connect({.name = "Pad", .id = 7, .vendor = 1, .product = 2});
    FakeMenu menu;
    button(EventKind::Pressed, Control::East, first_button + 1);  // still without bindings: goes in directly
    routing_.pump(&menu);
    EXPECT_EQ(routing_.poll().brake, 1);

    qv_settings::Settings settings;
    qv_settings::Profile profile;
    profile.set(qv_settings::Action::Brake, {*qv_settings::Source::parse("btn:65537")});
    // The name is made of the pad's vendor 1 and product 2, padded to four digits; under another
    // name the pad would stay without bindings.
    settings.set_profile("0001:0002", profile);
    FakeMenu changed(settings);
    routing_.pump(&changed);  // takes the new settings
    routing_.pump(&changed);
    EXPECT_EQ(routing_.poll().brake, 1);  // held, and now read through its binding
    button(EventKind::Released, Control::East, first_button + 1);
    routing_.pump(nullptr);
    // The press went in directly, the release came through the binding. Were the direct press not
    // cleared at the change, the brake would stay on.
    EXPECT_EQ(routing_.poll(), Controls{});

    // And back to its own layout while the button is down.
    button(EventKind::Pressed, Control::East, first_button + 1);
    routing_.pump(nullptr);
    EXPECT_EQ(routing_.poll().brake, 1);
    // Default settings hold no profile, so the pad falls back to its own layout.
    FakeMenu reset;
    routing_.pump(&reset);
    routing_.pump(&reset);
    button(EventKind::Released, Control::East, first_button + 1);
    routing_.pump(nullptr);
    EXPECT_EQ(routing_.poll(), Controls{});
}

TEST_F(InputRoutingTest, AButtonHeldFromTheRaceIntoTheMenuPressesNoKey) {
    gamepads_->connect({.name = "Pad", .id = 7});
    button(EventKind::Pressed, Control::South, 65536);  // the throttle; in a menu it accepts
    routing_.pump(nullptr);
    FakeMenu menu;
    routing_.pump(&menu);
    EXPECT_TRUE(menu.keys.empty());
    for (const auto kind : {EventKind::Released, EventKind::Pressed}) {
        button(kind, Control::South, 65536);
        routing_.pump(&menu);
    }
    EXPECT_EQ(menu.keys, std::vector{qv_settings::Key::Accept});
}

TEST_F(InputRoutingTest, RebindingTakesThePadAndTheLettersButNotTheArrows) {
    using enum qv_settings::Key;
    gamepads_->connect({.name = "Pad", .id = 7});
    FakeMenu menu;
    routing_.pump(&menu);
    // These keys go straight to the screen and stay out of menu.keys. Nine Downs and three Accepts
    // are the way to the capture of controls.
    for (int i = 0; i < 9; ++i) menu.screen.key(Down);
    for (int i = 0; i < 3; ++i) menu.screen.key(Accept);
    ASSERT_TRUE(menu.is_capturing());
    // During a capture the arrows still arrive as menu keys, while a letter arrives only as a raw
    // event.
    routing_.key(Key::ArrowUp, true, &menu);
    routing_.key(Key::KeyK, true, &menu);
    EXPECT_EQ(menu.raw_names.back(), "KeyK");
    EXPECT_EQ(menu.keys, std::vector{Up});
    button(EventKind::Pressed, Control::South, 65536);
    routing_.pump(&menu);
    EXPECT_EQ(menu.keys, std::vector{Up});  // bound, not a menu key
    EXPECT_TRUE(menu.screen.rows()[0].value.starts_with("press a control for Brake"));

    // The button that is bound last, to "back", must not lead out of the page at once.
    button(EventKind::Released, Control::South, 65536);
    for (int i = 0; i < 14; ++i) menu.screen.key(Accept);
    button(EventKind::Pressed, Control::North, 65539);
    // North is still down when the capture has ended. Pumping on must not turn the held button
    // into a menu key.
    for (int i = 0; i < 3; ++i) routing_.pump(&menu);
    EXPECT_FALSE(menu.is_capturing());
    EXPECT_EQ(menu.keys, std::vector{Up});
}

}  // namespace
}  // namespace qv_native
