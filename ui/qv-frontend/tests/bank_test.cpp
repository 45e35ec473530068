/*
 * Checks how a Bank takes pictures from texture containers, finds them by name and decodes them.
 * The containers are built in memory, with and without a companion that holds larger images.
 * Pictures of differing widths tell which source a result came from.
 */
#include "qv-frontend/bank.hpp"

#include <gmock/gmock.h>

#include "qv-base/testing/damage.hpp"
#include "writers/textures.hpp"

namespace qv_frontend {
namespace {

using demo::Bytes;
using demo::DdsHeader;
using testing::ElementsAre;

Bytes picture(std::uint32_t width, demo::Colour colour) {
    const auto painted = demo::Picture::paint(width, 4, [&](auto, auto) { return colour; });
    return demo::textures::dds(painted, demo::Pixels::plain);
}

TEST(TextureBank, FindsPicturesByStem) {
    Bank bank;
    const Bytes container = demo::textures::container({
        {1, "Car_Select_DXT5", picture(4, {30, 20, 10, 40})},
        {2, "logo_dxt2", picture(8, {1, 2, 3, 4})},
        {3, "sky", demo::textures::dds(DdsHeader{.cube = true}, Bytes(48))},
        {4, "dot", demo::textures::dds(DdsHeader{.width = 1, .height = 1}, Bytes(8))},
    });
    // The cube map and the picture of one pixel are passed over, which leaves two of four. Adding
    // the same container again counts the same two, while skipped() sums over both calls.
    EXPECT_EQ(bank.add_sxet(container), 2u);
    EXPECT_EQ(bank.add_sxet(container), 2u);
    EXPECT_EQ(bank.skipped(), 4u);

    const auto car = bank.get("CAR_select");
    ASSERT_TRUE(car);
    EXPECT_EQ(car->width, 4);
    EXPECT_EQ(car->height, 4);
    EXPECT_THAT(std::span(car->rgba).first(4), ElementsAre(30, 20, 10, 40));
    EXPECT_EQ(bank.get("car_select"), car);  // decoded once for all who show it
    EXPECT_TRUE(bank.get("logo_dxt2"));
    // The ending _DXT5 has been cut from its name, so asking with it fails; logo_dxt2 has kept its
    // ending and is not found without it.
    for (const char* name : {"car_select_dxt5", "logo", "sky", "dot"}) EXPECT_FALSE(bank.get(name)) << name;
    EXPECT_FALSE(bank.add_sxet(Bytes{'S', 'X', 'E', 'T'}));
}

TEST(TextureBank, PrefersFullSizeImages) {
    // (With one identifier for all, the container lists them in the order that interface textures have, too.)
    const auto texture = [](std::string name) {
        // The container holds the picture 4 wide, the companion the one 16 wide.
        return demo::textures::StreamedTexture{{1, std::move(name), picture(4, {})}, picture(16, {})};
    };
    const auto files = demo::textures::streamed_container({texture("a"), texture("b")});
    Bank bank;
    EXPECT_EQ(bank.add_sxet(files.container, files.companion), 2u);
    EXPECT_EQ(bank.get("a")->width, 16);

    const auto shorter = demo::textures::streamed_container({texture("a")});
    // This companion has the data of one texture for a container that lists two. The one left
    // without is skipped and does not fall back to its small picture.
    EXPECT_EQ(bank.add_sxet(files.container, shorter.companion), 1u);
    EXPECT_EQ(bank.skipped(), 1u);

    EXPECT_EQ(bank.add_sxet(files.container, Bytes{1, 2, 3}), 2u);  // a broken companion counts as none
    // The picture added last replaces the one 16 wide that had the same name.
    EXPECT_EQ(bank.get("a")->width, 4);
}

TEST(TextureBank, UndoesPremultipliedAlpha) {
    // Colours are divided by alpha and rounded down: 64 * 255 / 128 gives 127. 200 at alpha 100
    // would be 510 and stops at 255. With alpha 0 there is nothing to divide by, so the colours
    // just change their order.
    const Bytes blue_green_red_alpha{0, 32, 64, 128, 0, 0, 200, 100, 9, 8, 7, 0, 9, 8, 7, 255};
    const auto image = bank::decode_dds({.payload = blue_green_red_alpha,
                                         .width = 4,
                                         .height = 1,
                                         .format = qv_assets::texture::Format::Bgra8,
                                         .premultiplied = true});
    ASSERT_TRUE(image);
    EXPECT_THAT(image->rgba, ElementsAre(127, 63, 0, 128, 255, 0, 0, 100, 7, 8, 9, 0, 7, 8, 9, 255));
}

TEST(TextureBank, SurvivesDamage) {
    const auto files = demo::textures::streamed_container({{{1, "a", picture(4, {})}, picture(8, {})}});
    const auto reads = [](const Bytes& container, const Bytes& companion) {
        Bank bank;
        const auto added = bank.add_sxet(container, companion);
        // Asking for the picture makes the damaged bytes go through decoding, too.
        return added == 1 && bank.get("a");
    };
    qv_base::expect_survives_damage(files.container, [&](auto file) {
        return reads({file.begin(), file.end()}, files.companion);
    });
    qv_base::expect_survives_damage(files.companion, [&](auto file) {
        return reads(files.container, {file.begin(), file.end()});
    });
}

}  // namespace
}  // namespace qv_frontend
