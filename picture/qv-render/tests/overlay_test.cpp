/*
 * Checks how the overlay's two layers, one that covers and one that adds light, change known
 * pixels, and which parts of an upload are taken over.
 */
#include "qv-render/overlay.hpp"

#include "qv-render/tests/off_screen.hpp"

namespace qv_render {
namespace {

using Bytes = std::vector<std::uint8_t>;

class OverlayTest : public OffScreen {};

TEST_F(OverlayTest, CoversAndAddsLightButKeepsTheAlpha) {
    auto overlay = Overlay::create(*device_, qv_gpu::TextureFormat::Rgba8Unorm);
    ASSERT_TRUE(overlay) << overlay.error();
    const Bytes before{200, 100, 50, 77, 200, 100, 50, 77, 200, 100, 50, 77};
    const auto target = create_target(3, 1);
    const auto draw = [&] {
        // The overlay blends with what is there, so each draw starts from the same pixels again.
        device_->write_texture(target, std::as_bytes(std::span(before)));
        auto encoder = device_->create_encoder("frame");
        overlay->draw(encoder, target.view());
        device_->submit(std::move(encoder));
        return device_->read_rgba8(target).value();
    };
    EXPECT_EQ(draw(), before);  // nothing uploaded yet

    const Bytes over{0, 0, 0, 0, 0, 0, 0, 128, 10, 20, 30, 255};
    const Bytes add{0, 0, 0, 0, 0, 0, 0, 255, 5, 5, 250, 0};
    overlay->upload(*device_, 3, 1, {over, {}}, {add, {}});
    // Alpha 128 leaves 127 / 255 of the picture: 200 becomes 100. In the last pixel 30 + 250 stops
    // at 255.
    EXPECT_EQ(draw(), (Bytes{200, 100, 50, 77, 100, 50, 25, 77, 15, 25, 255, 77}));

    // From then on only what is said to have changed is looked at.
    const Bytes white(12, 255);
    const qv_math::Area middle{1, 0, 1, 1};
    // The second layer is white too but names no changed area; were it taken over, all three
    // pixels would turn white.
    overlay->upload(*device_, 3, 1, {white, {&middle, 1}}, {white, {}});
    EXPECT_EQ(draw(), (Bytes{200, 100, 50, 77, 255, 255, 255, 77, 15, 25, 255, 77}));
}

}  // namespace
}  // namespace qv_render
