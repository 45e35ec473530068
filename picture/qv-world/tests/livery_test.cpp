/*
 * Checks how a car's livery is put together from stickers, and the drawing and shrinking of
 * pictures beneath that. Each sticker has its own shade of red, so one red value tells which
 * sticker reached a place. The fixture's paint writes all files, composes a livery and returns one
 * shade for each of the four slots, with 0 where nothing was drawn. The last tests do without
 * files and work on small even pictures.
 */
#include "qv-world/livery.hpp"

#include <gmock/gmock.h>

#include "race_files.hpp"
#include "writers/textures.hpp"

using namespace qv_world;
using testing::ElementsAre;

namespace {

using Pixel = std::array<int, 4>;

Image plain(std::uint32_t width, std::uint32_t height, std::array<std::uint8_t, 4> colour) {
    Image image = {width, height, {}};
    for (std::uint32_t i = 0; i < width * height; ++i)
        image.rgba.insert(image.rgba.end(), colour.begin(), colour.end());
    return image;
}

Pixel pixel(const Image& image, std::uint32_t x, std::uint32_t y) {
    // Rows follow each other without gaps, with four bytes to a pixel. The row is widened first so
    // that the product is not worked out in 32 bits.
    const std::uint8_t* at = &image.rgba[(std::size_t{y} * image.width + x) * 4];
    return {at[0], at[1], at[2], at[3]};
}

// A sticker that is known by its shade of red.
demo::textures::Texture sticker(const std::string& name, std::uint8_t shade) {
    // The whole sticker has one opaque colour, so it does not matter which of its pixels a sample
    // meets.
    const auto colour = [&](auto, auto) { return demo::Colour{shade, 0, 0, 255}; };
    return {0, name, demo::textures::dds(demo::Picture::paint(4, 4, colour), demo::Pixels::plain)};
}

// A sticker over a quarter of the livery: the first one in the upper right, the next ones clockwise.
demo::ParameterGroup slot(int number, const std::string& achievement, bool placeholder = false) {
    // Positions run from -1 to 1 with y up, and sizes reach out from the middle: 0.5 - 0.5 = 0 to
    // 0.5 + 0.5 = 1 is one half of the livery each way.
    const double x = number < 2 ? 0.5 : -0.5, y = number == 0 || number == 3 ? 0.5 : -0.5;
    return {"GameCompositingInfo/COUPE/StickerSlots/Slot_0" + std::to_string(number),
            {{"Achievement", achievement},
             {"Being Used", true},
             {"Force Placeholder", placeholder},
             {"Position X", x},
             {"Position Y", y},
             {"Size X", 0.5},
             {"Size Y", 0.5}}};
}

class Liveries : public testing::Test {
protected:
    // The shades in the middle of the four slots.
    std::vector<int> paint(const std::vector<demo::ParameterGroup>& slots, int number = 0, std::uint32_t stage = 1) {
        const auto generic = [](const std::string& n, const std::string& name, const std::string& texture) {
            return demo::ParameterGroup{"Achievements/Achievement_" + n,
                                        {{"a;Valid", true},
                                         {"b;Name", name},
                                         {"c;Generic Achievement", true},
                                         {"d;Texture for Stage 1", texture}}};
        };
        const RaceFiles files(
            {{"vehicles/compositing/stickers.textures",
              demo::textures::container({sticker("Number_4", 40), sticker("Number_2", 20), sticker("Badge_3", 30),
                                         sticker("placeholder", 99), sticker("A", 1), sticker("B", 2), sticker("C", 3),
                                         sticker("Fast_2", 70)})},
             {"vehicles/compositing/gamecompositinginfo.params", demo::params::write("/VehicleCompositor", slots)},
             {"vehicles/compositing/achievementsdatabase.params",
              demo::params::write("/VehicleCompositor", {generic("00", "first", "A"),
                                                         generic("02", "second", "B"),
                                                         generic("03", "third", "C"),
                                                         {"Achievements/Achievement_05",
                                                          {{"a;Valid", true},
                                                           {"b;Name", "fast"},
                                                           {"d;Texture for Stage 1", "none such"},
                                                           {"e;Texture for Stage 2", "fast_2"}}}})}});
        // The slots are written for COUPE and asked for as coupe, so the case of a car's name must
        // not matter.
        const auto painter = LiveryPainter::create(files.resident_ark, "coupe");
        // Every achievement is reported at the same stage.
        const Image livery = painter.value().compose(number, [&](std::string_view) { return stage; });
        std::vector<int> shades;
        for (const auto& [x, y] : {std::pair{768u, 512u}, {768u, 1536u}, {256u, 1536u}, {256u, 512u}}) {
            // Two digits share a slot, and its middle is where they meet. A hundred pixels to the
            // left, at 668 in a slot from 512 to 1024, the sample lies well within the tens.
            shades.push_back(pixel(livery, x - 100, y)[0]);
        }
        return shades;
    }
};

}  // namespace

TEST_F(Liveries, BearTheNumber) {
    const std::vector<demo::ParameterGroup> number = {slot(0, "number"), slot(1, "number", true)};
    EXPECT_THAT(paint(number, 42), ElementsAre(40, 99, 0, 0)) << "the tens stand on the left";
    EXPECT_THAT(paint(number, -3), ElementsAre(30, 99, 0, 0)) << "a badge";
    // Nothing at all is drawn then, since a lone 4 would be a wrong number.
    EXPECT_THAT(paint(number, 41), ElementsAre(0, 99, 0, 0)) << "one digit is missing";
}

TEST_F(Liveries, ShowWhatThePlayerHasEarned) {
    // Generic slots are filled from the end of the list, C before B. At stage 2 these still show
    // their only picture, that of stage 1, while "fast" moves on to its second, which is found
    // whatever its case.
    EXPECT_THAT(paint({slot(0, "generic"), slot(1, "generic"), slot(2, "fast")}, 0, 2), ElementsAre(3, 2, 70, 0));
    // Stage 0 means not earned, so even generic slots stay empty.
    EXPECT_THAT(paint({slot(0, "generic"), slot(2, "fast")}, 0, 0), ElementsAre(0, 0, 0, 0));
    EXPECT_THAT(paint({slot(0, "fast")}, 0, 3), ElementsAre(0, 0, 0, 0)) << "there is no third stage";
}

TEST(Livery, LaysPicturesOverEachOther) {
    Image canvas = plain(8, 8, {10, 20, 30, 255});
    livery::draw(canvas, {.picture = plain(2, 2, {200, 200, 200, 0})});
    EXPECT_EQ(pixel(canvas, 4, 4), (Pixel{10, 20, 30, 255})) << "it is transparent";
    livery::draw(canvas, {.picture = plain(2, 2, {200, 0, 0, 255}), .half_size = {0, 1}});
    EXPECT_EQ(pixel(canvas, 4, 4), (Pixel{10, 20, 30, 255})) << "it has no width";

    // A wide picture, stood on end.
    livery::draw(canvas, {.picture = plain(2, 2, {200, 0, 0, 255}), .half_size = {1, 0.25f}, .angle = 1.5707964f});
    // Unturned, the picture would fill the rows 3 and 4 from side to side. Turned by a quarter it
    // fills the columns 3 and 4 from top to bottom, so (4, 0) is covered and (0, 4) is not.
    EXPECT_EQ(pixel(canvas, 4, 0)[0], 200);
    EXPECT_EQ(pixel(canvas, 0, 4)[0], 10);
}

TEST(Livery, HasAllMipLevels) {
    const auto levels = plain(1024, 2048, {1, 2, 3, 4}).smaller_levels();
    // The sides halve until both are 1: 512 x 1024 comes first, 1 x 2 is the tenth and 1 x 1 the
    // eleventh. A side that has reached 1 stays there.
    ASSERT_EQ(levels.size(), 11);
    EXPECT_EQ(levels[9].width * 10 + levels[9].height, 12);
    EXPECT_EQ(pixel(levels[10], 0, 0), (Pixel{1, 2, 3, 4}));

    Image two = plain(1, 2, {1, 0, 0, 0});
    // Byte 4 is the red of the second pixel, so the mean is (1 + 4) / 2.
    two.rgba[4] = 4;
    EXPECT_EQ(pixel(two.smaller_levels()[0], 0, 0)[0], 3) << "2.5, rounded up";
}
