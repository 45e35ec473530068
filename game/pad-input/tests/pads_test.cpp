/*
 * Checks pad translation at two levels. Single hand-made events go straight through translate and
 * std_events, while a scripted source queues connections and presses that info, pump_full and pump
 * then read. No real pad is needed, and the order of connecting and sending is the order of the
 * expected results.
 */
#include "pad-input/pads.hpp"

#include <gtest/gtest.h>

#include "qv-gamepad/scripted.hpp"

namespace qv_pad {
namespace {

using qv_engine::PadEvent;
using qv_gamepad::Control;
using qv_gamepad::EventKind;

// An axis of the D-pad becomes two buttons, and both are told at every change: -1 presses 4096 and
// releases 8192, 0 releases both. That way the opposite direction can't stay pressed.
TEST(PadTranslation, GivesTheChangesOfAStandardPad) {
    const struct {
        qv_gamepad::Event event;
        std::vector<PadEvent> events;
    } cases[] = {
        {{EventKind::Pressed, 4, Control::West}, {{4, PadEvent::Button{4, true}}}},
        {{EventKind::AxisValue, 4, Control::DpadX, 0, -1},
         {{4, PadEvent::Button{4096, true}}, {4, PadEvent::Button{8192, false}}}},
        {{EventKind::AxisValue, 4, Control::DpadX, 0, 0},
         {{4, PadEvent::Button{4096, false}}, {4, PadEvent::Button{8192, false}}}},
        {{EventKind::AxisValue, 4, Control::LeftStickY, 0, 0.5f},
         {{4, PadEvent::Axis{qv_engine::PadAxis::LeftY, 0.5f}}}},
        {{EventKind::Pressed, 4, Control::RightTrigger}, {}},  // its value tells it
        {{EventKind::ButtonValue, 4, Control::RightTrigger, 0, 0.7f},
         {{4, PadEvent::Axis{qv_engine::PadAxis::RightTrigger, 0.7f}}}},
        {{EventKind::Pressed, 4, Control::Mode}, {}},
    };
    for (const auto& [event, events] : cases) {
        EXPECT_EQ(translate(event), events) << static_cast<int>(event.control);
        // The raw events must match in number, so a control that one translation drops has to be
        // dropped by the other too.
        EXPECT_EQ(std_events(event).size(), events.size());
    }
}

// A pad counts as known unless it says otherwise, and the list keeps the order of connection.
TEST(PadTranslation, TellsWhichPadsNeedBindings) {
    qv_gamepad::ScriptedGamepads gamepads;
    gamepads.connect({.name = "pad", .id = 1});
    gamepads.connect({.name = "wheel", .id = 2, .known_layout = false});
    const auto pads = info(gamepads);
    EXPECT_TRUE(pads.at(0).known_layout);
    EXPECT_FALSE(pads.at(1).known_layout);
}

TEST(PadTranslation, NumbersControlsByThePadAndByThePlace) {
    qv_gamepad::ScriptedGamepads gamepads;
    gamepads.connect({.name = "pad", .id = 2});
    gamepads.send({EventKind::Pressed, 2, Control::South, 65540});
    // The pad's own numbering keeps this a button, 65541, while the standard numbering makes it
    // axis 4.
    gamepads.send({EventKind::ButtonValue, 2, Control::LeftTrigger, 65541, 1});  // a trigger that is a plain button
    const auto pumped = pump_full(gamepads);
    EXPECT_EQ(pumped.connected, std::vector<std::uint32_t>{2});
    ASSERT_EQ(pumped.native.size(), 2u);
    EXPECT_EQ(pumped.native[0].key, qv_settings::RawKey::button(65540));
    EXPECT_EQ(pumped.native[1].key, qv_settings::RawKey::button(65541));
    EXPECT_EQ(pumped.standard[0].key, qv_settings::RawKey::button(0));
    EXPECT_EQ(pumped.standard[1].key, qv_settings::RawKey::axis(4));
}

TEST(PadTranslation, FillsTheStateOfAStandardPad) {
    qv_gamepad::ScriptedGamepads gamepads;
    gamepads.connect({.name = "pad", .id = 2});
    gamepads.send({EventKind::Pressed, 2, Control::South, 65540});
    qv_engine::EventInput input;
    pump(gamepads, input);
    // South is button 0, so its press sets the lowest bit: 1.
    EXPECT_EQ(input.poll().pads, std::vector<qv_engine::Pad>{{.buttons = 1}});
}

}  // namespace
}  // namespace qv_pad
