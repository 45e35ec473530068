/*
 * Runs the SDL gamepads against SDL's virtual joysticks, so no hardware is needed. A test opens
 * the gamepads, attaches a virtual device, changes its controls and compares what take_events()
 * returns. Devices that are really plugged in may be present too, so the tests look at the end of
 * the pad list or compare its size with an earlier count.
 */
#include <SDL.h>
#include <gmock/gmock.h>

#include "qv-gamepad/gamepad.hpp"

namespace qv_gamepad {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A pad that SDL believes to be plugged in.
class VirtualPad {
public:
    // Attaches a device with one hat and opens it, since SDL's setters need an open joystick.
    // device_index_ is declared first and is therefore set before joystick_ uses it.
    explicit VirtualPad(SDL_JoystickType type)
        : device_index_(SDL_JoystickAttachVirtual(type, SDL_CONTROLLER_AXIS_MAX, SDL_CONTROLLER_BUTTON_MAX, 1)),
          joystick_(SDL_JoystickOpen(device_index_)) {}
    ~VirtualPad() { unplug(); }
    VirtualPad(const VirtualPad&) = delete;
    VirtualPad& operator=(const VirtualPad&) = delete;

    void unplug() {
        // A test may unplug the pad itself, and the destructor then calls this again. The null
        // pointer left by the exchange makes that second call do nothing.
        if (!joystick_) return;
        SDL_JoystickDetachVirtual(device_index_);
        SDL_JoystickClose(std::exchange(joystick_, nullptr));
    }
    void set_button(int button, bool pressed) { SDL_JoystickSetVirtualButton(joystick_, button, pressed); }
    void set_axis(int axis, int position) {
        SDL_JoystickSetVirtualAxis(joystick_, axis, static_cast<Sint16>(position));
    }
    void set_hat(int directions) { SDL_JoystickSetVirtualHat(joystick_, 0, static_cast<Uint8>(directions)); }
    std::uint32_t id() const { return static_cast<std::uint32_t>(SDL_JoystickInstanceID(joystick_)); }

private:
    int device_index_;
    SDL_Joystick* joystick_;
};

TEST(SdlGamepads, ReportsAPadFromPluggingInToPullingOut) {
    auto gamepads = open();
    ASSERT_TRUE(gamepads) << gamepads.error().text;
    (*gamepads)->take_events();  // of pads that this machine really has
    // Counted before the virtual pad is attached, so that the checks below hold on a machine with
    // pads of its own.
    const std::size_t real_pads = (*gamepads)->pads().size();

    VirtualPad pad(SDL_JOYSTICK_TYPE_GAMECONTROLLER);
    const std::uint32_t id = pad.id();
    // pads() already gathers the connection here, yet its event must still be waiting for
    // take_events() below.
    ASSERT_EQ((*gamepads)->pads().size(), real_pads + 1);
    EXPECT_EQ((*gamepads)->pads().back().id, id);
    EXPECT_TRUE((*gamepads)->pads().back().known_layout);
    // The axes tell their resting places right away.
    const auto first_events = (*gamepads)->take_events();
    EXPECT_EQ(first_events.front(), (Event{EventKind::Connected, id}));
    // Sticks rest in the middle and triggers at -1, and both translate to 0. Where an axis is
    // turned round, the result may be -0, which compares equal.
    for (const Event& event : first_events) EXPECT_EQ(event.value, 0);

    // B is button 1 in SDL's numbering, hence code 0x1'0001.
    pad.set_button(SDL_CONTROLLER_BUTTON_B, true);
    EXPECT_THAT((*gamepads)->take_events(), ElementsAre(Event{EventKind::Pressed, id, Control::East, 0x1'0001}));
    pad.set_button(SDL_CONTROLLER_BUTTON_B, false);
    EXPECT_THAT((*gamepads)->take_events(), ElementsAre(Event{EventKind::Released, id, Control::East, 0x1'0001}));

    // -32768 is lifted to position -1, and since up is negative on the device, the event says 1.
    pad.set_axis(SDL_CONTROLLER_AXIS_LEFTY, -32768);
    EXPECT_THAT((*gamepads)->take_events(),
                ElementsAre(Event{EventKind::AxisValue, id, Control::LeftStickY, 0x3'0001, 1.f}));
    // The right trigger is axis 5. Position 1 gives (1 + 1) / 2 = 1.
    pad.set_axis(SDL_CONTROLLER_AXIS_TRIGGERRIGHT, 32767);
    EXPECT_THAT((*gamepads)->take_events(),
                ElementsAre(Event{EventKind::ButtonValue, id, Control::RightTrigger, 0x3'0005, 1.f}));

    pad.unplug();
    // Looks at the last event alone, so changes reported ahead of the disconnection do no harm.
    EXPECT_EQ((*gamepads)->take_events().back(), (Event{EventKind::Disconnected, id}));
    EXPECT_EQ((*gamepads)->pads().size(), real_pads);
}

// Uses a wheel because SDL has no controller mapping for it, so its hat directions arrive as
// `Other` and are told apart by code.
TEST(SdlGamepads, TurnsAHatIntoFourButtons) {
    auto gamepads = open();
    ASSERT_TRUE(gamepads) << gamepads.error().text;
    VirtualPad wheel(SDL_JOYSTICK_TYPE_WHEEL);
    const std::uint32_t id = wheel.id();
    (*gamepads)->take_events();
    EXPECT_FALSE((*gamepads)->pads().back().known_layout);

    // Right and up together are bits 2 and 1. change_hat() goes through the bits from the lowest,
    // so up (index 0) comes before right (index 1).
    wheel.set_hat(SDL_HAT_RIGHTUP);
    EXPECT_THAT((*gamepads)->take_events(), ElementsAre(Event{EventKind::Pressed, id, Control::Other, 0x2'0000},
                                                        Event{EventKind::Pressed, id, Control::Other, 0x2'0001}));
    // Right is still held and must not be reported again; up alone is released.
    wheel.set_hat(SDL_HAT_RIGHT);
    EXPECT_THAT((*gamepads)->take_events(), ElementsAre(Event{EventKind::Released, id, Control::Other, 0x2'0000}));
    EXPECT_THAT((*gamepads)->take_events(), IsEmpty());
}

// The name holds a complete two-byte letter, C3 A8, and ends in a lone C3, the start of a letter
// whose second byte is missing. The first must survive, and the second must become U+FFFD, which
// is EF BF BD in UTF-8.
TEST(SdlGamepads, NamesArePlainTextWhateverTheDeviceSays) {
    auto gamepads = open();
    ASSERT_TRUE(gamepads) << gamepads.error().text;
    // Zeroed first, so that fields not set here, callbacks among them, count as absent. SDL checks
    // the version before it accepts the description.
    SDL_VirtualJoystickDesc device{};
    device.version = SDL_VIRTUAL_JOYSTICK_DESC_VERSION;
    device.type = SDL_JOYSTICK_TYPE_GAMECONTROLLER;
    device.name = "Man\xC3\xA8tte \xC3";
    const int index = SDL_JoystickAttachVirtualEx(&device);
    // The index is needed to detach the device, and a negative one means that SDL refused it.
    ASSERT_GE(index, 0) << SDL_GetError();
    EXPECT_EQ((*gamepads)->pads().back().name, "Man\xC3\xA8tte \xEF\xBF\xBD");
    SDL_JoystickDetachVirtual(index);
}

}  // namespace
}  // namespace qv_gamepad
