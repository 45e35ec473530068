/*
 * Checks how Layout reads mapping text and what events it makes of raw changes, without SDL or a
 * device. One test runs axes through different directions and halves, the other covers buttons and
 * hats, on a known pad and an unknown one.
 */
#include "qv-gamepad/layout.hpp"

#include <gmock/gmock.h>

namespace qv_gamepad {
namespace {

using testing::ElementsAre;
using testing::FloatEq;
using testing::IsEmpty;

// Moves axis 2 to one position under different mappings. The last two cases name both directions
// of a d-pad on the same axis and must still give a single event.
TEST(Layout, PlacesAxesWhereverTheyRun) {
    struct Case {
        const char* mapping;
        float position;
        EventKind kind;
        Control control;
        float value;
    };
    // The trigger at 0.5 shows the scaling: (0.5 + 1) / 2 = 0.75. The one on "-a2" at 0.5 is on
    // the unused half and stays at 0.
    const Case cases[] = {
        {"leftx:a2", -0.5f, EventKind::AxisValue, Control::LeftStickX, -0.5f},
        {"lefty:a2", -0.5f, EventKind::AxisValue, Control::LeftStickY, 0.5f},
        {"righty:a2~", -0.5f, EventKind::AxisValue, Control::RightStickY, -0.5f},
        {"lefttrigger:a2", -1.f, EventKind::ButtonValue, Control::LeftTrigger, 0.f},
        {"lefttrigger:a2", 0.5f, EventKind::ButtonValue, Control::LeftTrigger, 0.75f},
        {"lefttrigger:a2~", -1.f, EventKind::ButtonValue, Control::LeftTrigger, 1.f},
        {"righttrigger:+a2", 0.f, EventKind::ButtonValue, Control::RightTrigger, 0.f},
        {"righttrigger:-a2", -0.5f, EventKind::ButtonValue, Control::RightTrigger, 0.5f},
        {"righttrigger:-a2", 0.5f, EventKind::ButtonValue, Control::RightTrigger, 0.f},
        {"dpup:-a2,dpdown:+a2", -1.f, EventKind::AxisValue, Control::DpadY, 1.f},
        {"dpleft:-a2,dpright:+a2", -1.f, EventKind::AxisValue, Control::DpadX, -1.f},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.mapping);
        // The constructor skips the first two fields, and the platform field must not become a
        // place.
        const Layout layout("030000,Test pad," + std::string(c.mapping) + ",platform:Linux,");
        std::vector<Event> events;
        layout.axis_changed(7, native_code(InputKind::Axis, 2), c.position, events);
        // Has to stop the test on failure, since events[0] is read next.
        ASSERT_EQ(events.size(), 1u);
        EXPECT_EQ(events[0].kind, c.kind);
        EXPECT_EQ(events[0].control, c.control);
        EXPECT_THAT(events[0].value, FloatEq(c.value));
    }
}

TEST(Layout, ReportsEachControlOnce) {
    // A pad whose triggers also close switches 6 and 7.
    const Layout known("030000,Test pad,a:b0,lefttrigger:a2,righttrigger:a5,dpleft:h0.8,paddle1:b9,");
    // Gives each press a fresh list, so that a result holds the events of that press alone.
    const auto press = [](const Layout& layout, InputKind kind, std::uint32_t index) {
        std::vector<Event> events;
        layout.button_changed(7, native_code(kind, index), true, events);
        return events;
    };
    const auto pressed = [](Control control, std::uint32_t code) {
        return Event{EventKind::Pressed, 7, control, code};
    };
    // The kind is in the bits above the lower 16 and the index below: button 0 is 0x1'0000, and
    // "h0.8" is hat button 3, 0x2'0003.
    EXPECT_THAT(press(known, InputKind::Button, 0), ElementsAre(pressed(Control::South, 0x1'0000)));
    EXPECT_THAT(press(known, InputKind::Button, 9), ElementsAre(pressed(Control::Other, 0x1'0009)));
    EXPECT_THAT(press(known, InputKind::HatButton, 3), ElementsAre(pressed(Control::DpadLeft, 0x2'0003)));
    // Switch 6 has no place in a known layout and is dropped, whereas the empty layout on the next
    // line reports the same switch as `Other`.
    EXPECT_THAT(press(known, InputKind::Button, 6), IsEmpty());
    EXPECT_THAT(press(Layout(), InputKind::Button, 6), ElementsAre(pressed(Control::Other, 0x1'0006)));
}

}  // namespace
}  // namespace qv_gamepad
