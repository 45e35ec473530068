/*
 * Checks that scripted pads and their events come out as they were put in, and that taking the
 * events empties the queue.
 */
#include "qv-gamepad/scripted.hpp"

#include <gmock/gmock.h>

namespace qv_gamepad {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(ScriptedGamepads, HandsOutEachEventOnceInOrder) {
    ScriptedGamepads gamepads;
    const Event press{EventKind::Pressed, 3, Control::South, native_code(InputKind::Button, 0)};
    gamepads.connect({.name = "Test pad", .id = 3});
    gamepads.send(press);
    EXPECT_EQ(gamepads.pads().at(0).name, "Test pad");
    EXPECT_THAT(gamepads.take_events(), ElementsAre(Event{EventKind::Connected, 3}, press));

    gamepads.disconnect(3);
    // The pad is gone by now, so this second call must add no event.
    gamepads.disconnect(3);
    EXPECT_THAT(gamepads.pads(), IsEmpty());
    EXPECT_THAT(gamepads.take_events(), ElementsAre(Event{EventKind::Disconnected, 3}));
    EXPECT_THAT(gamepads.take_events(), IsEmpty());
}

}  // namespace
}  // namespace qv_gamepad
