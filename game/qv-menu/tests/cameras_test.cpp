/*
 * Checks how camera values and camera poses are looked up, against a small archive built in
 * memory. The XML names a data section for each camera and behaviour, and the second text holds
 * those sections. The fixture packs both and builds one Cameras from them. The tests then ask it
 * for single values, for poses at viewpoints of a map layer, and for the view of a car from
 * placeholders.
 */
#include "qv-menu/cameras.hpp"

#include <gmock/gmock.h>

#include <numbers>

#include "writers/archive.hpp"

namespace qv_menu {
namespace {

using qv_frontend::map::Layer;
using qv_math::M4;
using qv_math::V3;

// "Hall" names a section that does not exist. The last camera has "Shake" before the wanted
// behaviour, so a lookup that stops at the first behaviour would read "room" instead of "aside".
constexpr const char* camera_file = R"(<Cameras>
<Camera FriendlyName="Room" Data="room"></Camera>
<Camera FriendlyName="Hall" Data="nowhere"></Camera>
<Camera FriendlyName="VehicleSelectCamera" Data="room">
  <Behavior Type="Shake" Data="room"/><Behavior Type="OffsetPositionRelativeToCamera" Data="aside"/>
</Camera></Cameras>)";
// The two sections differ on purpose: one has CRLF line ends and a path without a leading slash,
// the other has LF, a leading slash, tabs, a quoted key, semicolons and a range after the value.
constexpr const char* camera_values =
    "!directory: /Cameras/Data/\r\nCameras/Data/room:\r\n  FieldOfView16To9 = 45.0 degrees\r\n"
    "Wide=1\r\nSlow = fast\r\nSlow = 2\r\n"
    "!directory: /Cameras/Data/\n/Cameras/Data/aside:\n\tXOffset = 2;\n\t'YOffset' = 0.5 (-10, 10);\n";

// Each member is built from the one before it, so their order of declaration must stay as it is.
struct CamerasTest : testing::Test {
    const demo::Bytes file = demo::archive::write({{"ui/frontend/cameras/cameras.xml", demo::to_bytes(camera_file)},
                                                   {"anything", demo::to_bytes(camera_values), demo::Packing::lzss}});
    const qv_assets::ark::MemArk archive = *qv_assets::ark::MemArk::create(file);
    const Cameras cameras{archive};
};

TEST_F(CamerasTest, ValuesStandInTheSectionThatTheCameraNames) {
    const struct {
        const char* camera;
        std::optional<std::string_view> behaviour;
        const char* value;
        std::optional<float> expected;
    } cases[] = {{"Room", {}, "FieldOfView16To9", 45},
                 {"VehicleSelectCamera", "OffsetPositionRelativeToCamera", "XOffset", 2},
                 {"VehicleSelectCamera", "Roll", "XOffset", {}},
                 {"Room", {}, "XOffset", {}},           // of another section
                 {"Room", {}, "Wide", {}},              // without blanks round "="
                 {"Room", {}, "Slow", {}},              // the first line counts
                 {"Hall", {}, "FieldOfView16To9", {}},  // no such section
                 {"Attic", {}, "FieldOfView16To9", {}}};
    for (const auto& [camera, behaviour, value, expected] : cases)
        EXPECT_EQ(cameras.camera_value(camera, behaviour, value), expected) << camera << " " << value;
}

TEST_F(CamerasTest, ViewpointsLookAsTheMapSays) {
    // "Attic" has a viewpoint but no camera in the XML, while "Cellar" has neither.
    const Layer layer = {.viewpoints = {{"Room", {0, 2, 0, 0}, {1, 2, 3}}, {"Attic", {}, {}}}};
    const auto room = cameras.viewpoint_pose(layer, "Room");
    ASSERT_TRUE(room);
    EXPECT_EQ(room->position, (V3{1, 2, 3}));
    EXPECT_EQ(room->basis.forward, (V3{0, 0, -1}));  // half a turn, from a quaternion of length 2
    EXPECT_FLOAT_EQ(room->fov_16_to_9, std::numbers::pi_v<float> / 4);
    // Without a camera value the pose still exists, with a field of view of 60 degrees. Only a
    // missing viewpoint gives no pose.
    EXPECT_FLOAT_EQ(cameras.viewpoint_pose(layer, "Attic")->fov_16_to_9, std::numbers::pi_v<float> / 3);
    EXPECT_FALSE(cameras.viewpoint_pose(layer, "Cellar"));
}

TEST_F(CamerasTest, TheCarIsSeenFromItsOwnPlaceAndALittleAside) {
    const Layer layer = {.placeholders = {{"car", M4::translation({0, 1, 0})},
                                          {"camPosPlaceholder", M4::translation({0, 1, -5})},
                                          {"camPosPlaceholderTruck", M4::translation({0, 1, -9})}}};
    const auto view = cameras.vehicle_pose(layer, "coupe_01");
    ASSERT_TRUE(view);
    EXPECT_EQ(view->basis, (qv_camera::Basis{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}));
    // The camera's place (0, 1, -5) plus the offsets of section "aside", 2 in x and 0.5 in y,
    // gives (2, 1.5, -5). The basis above stays square to the axes, so the shift does not turn the
    // view back to the car.
    EXPECT_EQ(view->position, (V3{2, 1.5f, -5}));
    // These take the truck's placeholder at z = -9: one has "truck" in its name in another case,
    // the other two have no such hint in their names.
    for (const char* large : {"Big_TRUCK_2", "unique_03", "unique_04"})
        EXPECT_EQ(cameras.vehicle_pose(layer, large)->position.z, -9) << large;
    EXPECT_FALSE(cameras.vehicle_pose({}, "coupe_01"));
}

}  // namespace
}  // namespace qv_menu
