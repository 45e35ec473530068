/*
 * Looks up textures by name hash across four archives built in memory, and checks when scenes
 * share a GPU copy. Each picture has one shade of grey, so comparing the returned bytes tells
 * which container they came from. The archives are wrapped in a source that counts full reads,
 * which shows that the resident index is built from tables alone and that a failed read is
 * remembered. The last test needs the device of the GPU fixture.
 */
#include "qv-scene/textures.hpp"

#include <gmock/gmock.h>

#include "qv-gpu/tests/gpu_fixture.hpp"
#include "qv-scene/material.hpp"
#include "writers/archive.hpp"
#include "writers/textures.hpp"

using namespace qv_scene;
using qv_assets::ark::MemArk;

namespace {

// An image that is known by its colour.
demo::Bytes image(std::uint8_t shade) {
    const auto colour = [&](auto, auto) { return demo::Colour{shade, shade, shade, 255}; };
    return demo::textures::dds(demo::Picture::paint(4, 4, colour), demo::Pixels::plain);
}

// Hands every call on to a MemArk and counts full reads only; head() is left out, so reading a
// table keeps the count at zero. `bytes` has to be declared before `ark`: members are initialised
// in that order, and the MemArk is created from the member, as the parameter has been moved from
// by then.
struct CountingArk final : qv_assets::ark::ArkSource {
    explicit CountingArk(demo::Bytes archive) : bytes(std::move(archive)), ark(*MemArk::create(bytes)) {}

    std::span<const qv_assets::ark::ArkEntry> entries() const override { return ark.entries(); }
    std::optional<std::vector<std::uint8_t>> read(const qv_assets::ark::ArkEntry& entry) const override {
        ++reads;
        return ark.read(entry);
    }
    std::optional<std::vector<std::uint8_t>> head(const qv_assets::ark::ArkEntry& entry,
                                                  std::uint32_t count) const override {
        return ark.head(entry, count);
    }

    demo::Bytes bytes;
    MemArk ark;
    // Mutable since read() is const, and so that a test can set it back on a const archive.
    mutable int reads = 0;
};

constexpr std::uint32_t road = 1, wall = 2, sign = 3, car = 4, broken = 5;

}  // namespace

TEST(Textures, AreFoundWhereverTheyLie) {
    using demo::textures::container;
    demo::Bytes cut_short = container({{broken, "broken", image(90)}});
    // The hash in the one record survives the cut, so the name still gets into the index although
    // its picture is gone.
    cut_short.resize(40 + 64);  // the table without an image

    const CountingArk resident(
        demo::archive::write({{"a.textures", container({{road, "road", image(10)}, {car, "car", image(40)}})},
                              {"cars/red.textures", container({{car, "car", image(50)}})},
                              {"cut.textures", cut_short}}));
    const auto streamed = demo::textures::streamed_container({{{sign, "sign", image(30)}, image(35)}});
    const CountingArk level(
        demo::archive::write({{"level.textures", container({{road, "road", image(20)}, {wall, "wall", image(25)}})},
                              {"signs.textures", streamed.container}}));
    const CountingArk sectors(demo::archive::write({}));
    const demo::Bytes full_size = image(35);
    // An entry of its own has the image's size in four bytes in front, which Textures::dds() takes
    // off again; what comes back must equal `full_size`.
    const CountingArk streams(demo::archive::write(
        {{"1.bin", demo::ByteBuilder().u32(static_cast<std::uint32_t>(full_size.size())).append(full_size).bytes}}));

    Textures textures({&resident, &level, &sectors, &streams});
    EXPECT_EQ(resident.reads, 0) << "the tables are enough";
    EXPECT_EQ(textures.dds(road), image(20)) << "the level's own comes first";
    EXPECT_EQ(textures.dds(wall), image(25));
    EXPECT_EQ(textures.dds(sign), full_size) << "not the small one in the container";
    EXPECT_EQ(textures.dds(77), std::nullopt);

    resident.reads = 0;
    EXPECT_EQ(textures.dds(broken), std::nullopt);
    EXPECT_EQ(textures.dds(broken), std::nullopt);
    EXPECT_EQ(resident.reads, 1) << "a broken container is read once";

    EXPECT_THAT(textures.dds(car), testing::AnyOf(image(40), image(50))) << "whichever container the table lists first";
    ScopedTextures red_car(textures, "cars/red.textures");
    EXPECT_EQ(red_car.dds(car), image(50));
    EXPECT_EQ(red_car.dds(wall), image(25));
    // There is no such container, so the lookup goes straight on to the level's textures.
    EXPECT_EQ(ScopedTextures(textures, "cars/blue.textures").dds(wall), image(25));
}

using SharedTextures = GpuTest;

TEST_F(SharedTextures, LieOnTheGpuOnceForAllScenes) {
    const CountingArk resident(
        demo::archive::write({{"a.textures", demo::textures::container({{road, "road", image(10)}})}}));
    const CountingArk empty(demo::archive::write({}));
    Textures textures({&resident, &empty, &empty, &empty});
    ScopedTextures of_a_car(textures, "a.textures");
    // Each call has a MaterialTextures of its own, as a separate scene would, and drops it on
    // return. The pointer stays valid because `textures` holds the other reference.
    const auto loaded = [&](TextureLoader& loader, bool srgb) {
        MaterialTextures of_a_scene(device);
        of_a_scene.load(road, loader, srgb);
        return of_a_scene.find(road);  // lives on in what is shared
    };
    const GpuTexture* const first = loaded(textures, false);
    ASSERT_TRUE(first);
    EXPECT_EQ(loaded(textures, false), first);
    // The sRGB flag is part of the key, so the same name is uploaded a second time.
    EXPECT_NE(loaded(textures, true), first);

    MaterialTextures car(device);
    car.load(road, of_a_car, false);
    // ScopedTextures leaves uploaded() at its null default, so even the same picture is uploaded
    // anew.
    EXPECT_NE(car.find(road), first) << "cars look into containers of their own";
}
