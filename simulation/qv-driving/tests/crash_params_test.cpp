/*
 * Checks that a crash text overrides single values of a CrashConfig while the others keep their
 * defaults, and that one bad line refuses the whole text. The parsed text goes to load, which
 * returns the config together with the values that the text did not give.
 */
#include "qv-driving/crash_params.hpp"

#include <gmock/gmock.h>

namespace qv_driving {
namespace {

using qv_vehicle::CrashConfig;

TEST(CrashText, ReplacesTheDefaultsThatItNames) {
    const auto text = CrashText::parse(
        "/Vehicles/CrashState/Config/Generic/Common::\r\n"
        "\t'Centre of mass.y' = 0.75;\r\n"
        "\n"
        "/Vehicles/CrashState/Config/Generic/Explosion yaw then roll 2:\n"
        "\t'Number of yaw half rotations' = 2.9 (1, 5);\n"
        "\t'Use ground up for yaw' = false;\n"
        "/Vehicles/CrashState/Config/Generic/Backward flip/RevLimits:\n"
        "\t'Change time.z' = 4;\n");
    ASSERT_TRUE(text);
    const auto [config, missing] = CrashConfig::load(*text);
    EXPECT_EQ(config.common.center_of_mass, (qv_math::V3{0, 0.75f, 0}));
    // The 2.9 is cut to 2, not rounded. The group whose name ends in 2 lands at index 4, and index
    // 3 keeps its default.
    EXPECT_EQ(config.yaw_then_roll[4].yaw_half_rotations, 2);
    EXPECT_FALSE(config.yaw_then_roll[4].yaw_about_ground_up);
    EXPECT_TRUE(config.yaw_then_roll[3].yaw_about_ground_up);
    EXPECT_EQ(config.flips[1].revs_limits.z.change_time, 4);
    // Parts of a vector count one by one: y of the centre of mass and z of the change time are two
    // of the four given.
    EXPECT_EQ(missing.size(), 2289 - 4);
}

TEST(CrashText, IsReadWholeOrNotAtAll) {
    const std::string group = "/Vehicles/CrashState/Config/Generic/Common:\n";
    EXPECT_TRUE(CrashText::parse(group));
    // The refused texts have, in turn, a group outside the crash directory, a line without an
    // equals sign and a value that is no number.
    EXPECT_FALSE(CrashText::parse("/Vehicles/Config/Common:\n\t'a' = 1;\n"));
    EXPECT_FALSE(CrashText::parse(group + "\t'a' 1;\n"));
    EXPECT_FALSE(CrashText::parse(group + "\t'a' = one;\n"));
}

}  // namespace
}  // namespace qv_driving
