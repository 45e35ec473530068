/*
 * Feeds events and hand-made pads through the input code and compares the resulting states. The
 * joystick test translates one pad and then reads all its bindings from that single state, so its
 * expected values depend on each other.
 */
#include "qv-engine/input.hpp"

#include <gtest/gtest.h>

#include "qv-engine/joystick.hpp"

namespace qv_engine {
namespace {

TEST(EventInput, KeepsTheStateOfConnectedPads) {
    EventInput input;
    input.push({5, PadEvent::Axis{PadAxis::LeftX, 1}});  // not connected yet
    input.push({1000, PadEvent::Connected{}});
    input.push({5, PadEvent::Connected{}});
    // Beyond the range, so it is stored as 1.
    input.push({5, PadEvent::Axis{PadAxis::LeftY, 1.7f}});
    input.push({5, PadEvent::Axis{PadAxis::RightTrigger, -0.4f}});
    input.push({5, PadEvent::Button{mask_of(West) | mask_of(North), true}});
    input.push({5, PadEvent::Button{mask_of(North), false}});
    input.push({5, PadEvent::Connected{}});  // known already
    // Pad 5 comes first although 1000 connected earlier. Its x is still 0, as the early event was
    // dropped, and the second connection has not reset it.
    EXPECT_EQ(input.poll().pads, (std::vector<Pad>{{.ly = 1, .buttons = mask_of(West)}, {}}));
    input.push({5, PadEvent::Disconnected{}});
    EXPECT_EQ(input.poll().pads, std::vector<Pad>{{}});
}

TEST(DeadZone, KeepsTheDirectionAndTheFullRange) {
    using Stick = std::pair<float, float>;
    // The length is about 0.14, inside the dead zone, although neither axis is zero.
    EXPECT_EQ(input::dead_zone({0.1f, 0.1f}, 0.2f), Stick(0, 0));
    EXPECT_EQ(input::dead_zone({1, 0}, 0.2f), Stick(1, 0));
    EXPECT_FLOAT_EQ(input::dead_zone({0, -0.6f}, 0.2f).second, -0.5f);
}

TEST(Joystick, SeesThePadAndItsBindings) {
    const Pad pad{.ly = 1, .lt = 1, .rt = 0.5f, .buttons = mask_of(DpadUp) | mask_of(DpadRight) | mask_of(East)};
    const auto state = DiState::of(pad);
    // The triggers give (1 - 0.5) * 32767 = 16383.5, rounded to 16384. Buttons holds East alone,
    // since the d-pad went into the hat.
    EXPECT_EQ(state, (DiState{.axes = {0, -32767, 16384}, .buttons = 2, .pov = 4500}));
    EXPECT_EQ(DiState::of({}).pov, DiState::centred);

    // Index 3 is the negative half of axis 1, which is where a stick pushed up lands.
    const Binding bindings[] = {{.action = 1, .index = 1},
                                {.action = 2, .index = 3, .kind = Binding::Kind::HalfAxis},
                                {.angle = 90, .action = 3, .kind = Binding::Kind::Hat},
                                {.angle = 180, .action = 4, .kind = Binding::Kind::Hat}};
    EXPECT_TRUE(joystick::action_pressed(bindings, state, 1, 0));
    // Full deflection falls just short of 1, hence the tolerance.
    EXPECT_NEAR(joystick::action_value(bindings, state, 2, 0.2f), 1, 1e-4f);
    // The hat stands at 45 degrees, the inclusive edge of the range from 45 to 135; the binding at
    // 180 begins at 135.
    EXPECT_TRUE(joystick::action_pressed(bindings, state, 3, 0));
    EXPECT_FALSE(joystick::action_pressed(bindings, state, 4, 0));
    EXPECT_FALSE(joystick::action_pressed(bindings, state, 9, 0));
}

}  // namespace
}  // namespace qv_engine
