#include "qv-gamepad/layout.hpp"

#include <gmock/gmock.h>

namespace qv_gamepad {
namespace {

using testing::ElementsAre;
using testing::FloatEq;
using testing::IsEmpty;

TEST(Layout, PlacesAxesWhereverTheyRun) {
    struct Case {
        const char* mapping;
        float position;
        EventKind kind;
        Control control;
        float value;
    };
    const Case cases[] = {
        {"leftx:a2", -0.5f, EventKind::axis_value, Control::left_stick_x, -0.5f},
        {"lefty:a2", -0.5f, EventKind::axis_value, Control::left_stick_y, 0.5f},
        {"righty:a2~", -0.5f, EventKind::axis_value, Control::right_stick_y, -0.5f},
        {"lefttrigger:a2", -1.f, EventKind::button_value, Control::left_trigger, 0.f},
        {"lefttrigger:a2", 0.5f, EventKind::button_value, Control::left_trigger, 0.75f},
        {"lefttrigger:a2~", -1.f, EventKind::button_value, Control::left_trigger, 1.f},
        {"righttrigger:+a2", 0.f, EventKind::button_value, Control::right_trigger, 0.f},
        {"righttrigger:-a2", -0.5f, EventKind::button_value, Control::right_trigger, 0.5f},
        {"righttrigger:-a2", 0.5f, EventKind::button_value, Control::right_trigger, 0.f},
        {"dpup:-a2,dpdown:+a2", -1.f, EventKind::axis_value, Control::dpad_y, 1.f},
        {"dpleft:-a2,dpright:+a2", -1.f, EventKind::axis_value, Control::dpad_x, -1.f},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.mapping);
        const Layout layout("030000,Test pad," + std::string(c.mapping) + ",platform:Linux,");
        std::vector<Event> events;
        layout.axis_changed(7, native_code(InputKind::axis, 2), c.position, events);
        ASSERT_EQ(events.size(), 1u);
        EXPECT_EQ(events[0].kind, c.kind);
        EXPECT_EQ(events[0].control, c.control);
        EXPECT_THAT(events[0].value, FloatEq(c.value));
    }
}

TEST(Layout, ReportsEachControlOnce) {
    // A pad whose triggers also close switches 6 and 7.
    const Layout known("030000,Test pad,a:b0,lefttrigger:a2,righttrigger:a5,dpleft:h0.8,paddle1:b9,");
    const auto press = [](const Layout& layout, InputKind kind, std::uint32_t index) {
        std::vector<Event> events;
        layout.button_changed(7, native_code(kind, index), true, events);
        return events;
    };
    const auto pressed = [](Control control, std::uint32_t code) {
        return Event{EventKind::pressed, 7, control, code};
    };
    EXPECT_THAT(press(known, InputKind::button, 0), ElementsAre(pressed(Control::south, 0x1'0000)));
    EXPECT_THAT(press(known, InputKind::button, 9), ElementsAre(pressed(Control::other, 0x1'0009)));
    EXPECT_THAT(press(known, InputKind::hat_button, 3), ElementsAre(pressed(Control::dpad_left, 0x2'0003)));
    EXPECT_THAT(press(known, InputKind::button, 6), IsEmpty());
    EXPECT_THAT(press(Layout(), InputKind::button, 6), ElementsAre(pressed(Control::other, 0x1'0006)));
}

}  // namespace
}  // namespace qv_gamepad
