/*
 * Checks how the text of a scripted drive becomes controls: each text is parsed once, then asked
 * for the controls at a tick, or must be refused with an error that quotes it.
 */
#include "qv-sandbox/script.hpp"

#include <gtest/gtest.h>

namespace qv_sandbox {
namespace {

TEST(Script, TheLastSegmentThatHasBegunHolds) {
    // Times are in seconds and there are 60 ticks in one, so 4 begins at tick 240 and 1.5 at tick
    // 90. Before the first segment all controls are zero.
    const struct {
        const char* text;
        std::uint64_t tick;
        CarControls expected;
    } cases[] = {
        {"0:0,1,0;4:0.4,1,0", 239, {.throttle = 1}},
        {"0:0,1,0;4:0.4,1,0", 240, {.steer = 0.4f, .throttle = 1}},
        {" 1.5 : 0 , 1 , 0 ;; ", 89, {}},
        {" 1.5 : 0 , 1 , 0 ;; ", 90, {.throttle = 1}},
        {"5:0,1,0;1:0,0,1", 400, {.brake = 1}},  // out of order: the one written last
        {"-2:0,1,0", 0, {.throttle = 1}},
    };
    for (const auto& [text, tick, expected] : cases) {
        const auto script = Script::parse(text);
        ASSERT_TRUE(script) << text;
        const CarControls controls = script->at(tick);
        EXPECT_EQ(controls.steer, expected.steer) << text << " at " << tick;
        EXPECT_EQ(controls.throttle, expected.throttle) << text << " at " << tick;
        EXPECT_EQ(controls.brake, expected.brake) << text << " at " << tick;
    }
}

TEST(Script, RefusesWhatIsNoScript) {
    // Stray semicolons are allowed beside a segment, but not alone.
    for (const char* text :
         {"", ";;", "0:0,1", "0:0,1,0,0", "x:0,1,0", "0;0,1,0", "0:0,one,0", "nan:0,1,0", "0:0,inf,0"}) {
        const auto script = Script::parse(text);
        ASSERT_FALSE(script) << text;
        EXPECT_EQ(script.error(),
                  "--script: expected t:steer,throttle,brake segments, got \"" + std::string(text) + "\"");
    }
}

}  // namespace
}  // namespace qv_sandbox
