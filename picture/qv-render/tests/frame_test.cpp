/*
 * Checks the camera's projection by arithmetic alone, and the test frame by drawing it off screen
 * and reading pixels back.
 */
#include "qv-render/frame.hpp"

#include "qv-render/test_frame.hpp"
#include "qv-render/tests/off_screen.hpp"

namespace qv_render {
namespace {

TEST(Camera, DepthRunsFromTheNearToTheFarPlane) {
    const Camera camera{.vertical_fov = 1.5707964f, .near = 2, .far = 10};
    const auto matrix = camera.projection({.width = 200, .height = 100, .keep = qv_engine::view::Keep::Vertical});
    const auto near_corner = matrix.project({4, 2, 2});  // twice as wide as high, 90 degrees up and down
    EXPECT_NEAR(near_corner.x / near_corner.w, 1, 1e-6f);
    EXPECT_NEAR(near_corner.y / near_corner.w, 1, 1e-6f);
    EXPECT_NEAR(near_corner.z, 0, 1e-6f);
    const auto far = matrix.project({0, 0, 10});
    EXPECT_NEAR(far.z / far.w, 1, 1e-6f);
}

class TestFrameTest : public OffScreen {};

TEST_F(TestFrameTest, ShowsATriangleOnADarkGround) {
    const auto frame = TestFrame::create(*device_, qv_gpu::TextureFormat::Rgba8Unorm);
    ASSERT_TRUE(frame) << frame.error();
    const auto target = create_target(64, 64);
    // The depth texture is a temporary that lives until this statement ends, which is long enough
    // because draw submits before it returns.
    frame->draw(*device_, target.view(), create_depth(*device_, 64, 64).view());
    const auto pixels = device_->read_rgba8(target).value();
    const auto pixel = [&](std::size_t x, std::size_t y) {
        // Rows follow each other without padding, 64 pixels of four bytes: pixel (2, 2) starts at
        // byte (2 * 64 + 2) * 4 = 520.
        const auto* at = pixels.data() + (y * 64 + x) * 4;
        return std::vector<std::uint8_t>(at, at + 4);
    };
    EXPECT_EQ(pixel(32, 32), (std::vector<std::uint8_t>{242, 115, 26, 255}));  // 0.95, 0.45, 0.1
    EXPECT_EQ(pixel(2, 2), (std::vector<std::uint8_t>{5, 8, 20, 255}));        // 0.02, 0.03, 0.08
    // Low in the middle column the ground shows again, so the triangle ends above row 60.
    EXPECT_EQ(pixel(32, 60), pixel(2, 2));
}

}  // namespace
}  // namespace qv_render
