/*
 * Checks the parts of a race's picture, first by drawing and then by calculation. The drawing
 * tests fill or draw into targets of a few texels, submit the work and read single texels back;
 * their expected values follow from the camera and the light given. The later tests need no
 * drawing: they check where wheels, the sun and a mirrored camera stand, how model files are read
 * and what the environment map holds. Several of them share the camera `ahead`, so moving it
 * changes their numbers.
 */
#include "qv-scene/tests/scene_fixture.hpp"
#include "qv-world/car_box.hpp"
#include "qv-world/car_look.hpp"
#include "qv-world/envmap.hpp"
#include "qv-world/model_file.hpp"
#include "qv-world/planar.hpp"
#include "qv-world/resolve.hpp"
#include "qv-world/sun_flare.hpp"
#include "race_files.hpp"

using namespace qv_world;
using qv_math::M4;
using qv_math::V3;

namespace {

void expect_near(const V3& actual, const V3& expected, const char* what = "") {
    EXPECT_LT(length(actual - expected), 1e-5f) << what << ": " << actual.x << " " << actual.y << " " << actual.z;
}

// It stands 3 m high and looks along +z. The angle of 1 is the whole height of the view in
// radians, so the upper edge lies at tan(0.5) times the distance.
const qv_scene::Camera ahead = qv_scene::Camera::looking_at({0, 3, -10}, {0, 3, 0}, 1, 1, 0.1f, 100);

}  // namespace

// ---- What is drawn

class Pictures : public GpuTest {
protected:
    void fill(const qv_gpu::TextureView& view, double grey) {
        qv_gpu::CommandEncoder encoder = device.create_encoder("fill");
        // Clearing is all that this pass does. The pass object is gone at the end of the
        // statement, before the encoder is moved into submit.
        encoder.begin_pass({.colors = {{.view = &view, .clear = qv_gpu::Color{grey, grey, grey, 1}}}});
        device.submit(std::move(encoder));
    }

    qv_scene::Targets targets{device, 8, 8};
};

TEST_F(Pictures, AreExposedByHowBrightTheSceneIs) {
    const Luminance luminance(device);
    const qv_gpu::Texture screen = create_target(8, 8);
    const Resolve resolve(device, screen.format());
    const auto grey = [&](double light, Shown shown, float key) {
        fill(targets.color.view(), light);
        qv_gpu::CommandEncoder encoder = device.create_encoder("resolve");
        // The brightness has to be measured before the picture is resolved, as resolve.draw takes
        // its exposure from `luminance`.
        luminance.encode(device, encoder, targets);
        resolve.draw(device, encoder, targets, luminance, screen.view(), shown, key);
        device.submit(std::move(encoder));
        // Texel 27 is column 3 of row 3, and its green stands for the grey.
        return texels_of(screen)[27][1];
    };
    // 255 * (0.19 / brightness * light) ^ (1 / 2.2), where the brightness is at most 5
    EXPECT_EQ(grey(1, Shown::Exposed, Resolve::usual_key), 120);
    // Half the light is exposed twice as strongly, so the picture stays the same. With a light of
    // 10 the limit of 5 holds, and 0.19 / 5 * 10 = 0.38 gives 164.
    EXPECT_EQ(grey(0.5, Shown::Exposed, Resolve::usual_key), 120);
    EXPECT_EQ(grey(10, Shown::Exposed, Resolve::usual_key), 164);
    // A negative number has no real root of this kind, so such light has to end as black.
    EXPECT_EQ(grey(-1, Shown::Exposed, Resolve::usual_key), 0);
    // The brightness must not count here: it would cancel the light and give 255, whereas 255 *
    // 0.5 ^ (1 / 2.2) is 186.
    EXPECT_EQ(grey(0.5, Shown::Lit, 1), 186) << "a fixed exposure";
}

TEST_F(Pictures, ShowABoxForACarWithoutAModel) {
    fill(targets.g_color_0.view(), 0);
    qv_gpu::CommandEncoder encoder = device.create_encoder("box");
    {
        // The block ends this pass before the box is drawn with the same encoder, which can have
        // only one pass open at a time. Without the clear, the box would be tested against
        // whatever depth the target held.
        qv_gpu::RenderPass clears_depth = encoder.begin_pass(
            {.depth = qv_gpu::DepthTarget{.view = &targets.g_depth.view(), .clear = 1, .has_stencil = true}});
    }
    CarBox(device).draw(device, encoder, targets, ahead, M4::translation({0, 3, 0}), {0, 0, 0}, {1, 1, 1});
    device.submit(std::move(encoder));
    const auto texels = texels_of(targets.g_color_0);
    // At 10 m a texel is about 2 * 10 * tan(0.5) / 8 = 1.37 m wide, so the middle of this one is
    // 0.68 m off the axis and the box covers it. The corner keeps the black of the fill.
    EXPECT_EQ(texels[4 * 8 + 4], (Texel{191, 13, 13, 255}));
    EXPECT_EQ(texels[0], (Texel{0, 0, 0, 255}));
}

class Mirrors : public SceneTest {};

TEST_F(Mirrors, ShowWhatStandsOnTheFloorUpsideDown) {
    add_shaders({{"0tinted", plain_vertices, tinted}});
    add_materials({tinted_material("red", {1, 0, 0, 1})});
    qv_scene::Scene scene(device);
    ASSERT_EQ(add(scene, {square("red", "opaque_reflection", 5, {0, 1})}).drawn, 1);
    scene.finish();

    // From a height of 1 m the upper edge, 2 m high, is mirrored 3 m below the eye: 5 m away that is at -0.6 /
    // tan(0.75).
    const auto camera = qv_scene::Camera::looking_at({0, 1, 0}, {0, 1, 5}, 1.5f, 1, 0.1f, 100);
    const Planar floor(device, 64, 64, {{0, 1, 0}, 0}, {.blur_amount = 0.1f});
    const Planar::Placed placed[] = {{&scene, {}}};
    floor.render(device, placed, camera);

    const qv_gpu::Texture screen = create_target(16, 16);
    // textureLoad copies texel by texel without scaling. The rows checked below count on a view
    // that is 16 texels high, a quarter of the 64 asked for.
    const qv_gpu::RenderPipeline show = create_pipeline(full_screen + R"(
        @group(0) @binding(0) var mirror: texture_2d<f32>;
        @fragment fn fs(@builtin(position) at: vec4f) -> @location(0) vec4f { return textureLoad(mirror, vec2i(at.xy), 0); })",
                                                        {.targets = {{.format = screen.format()}}});
    const qv_gpu::TextureView mirror = floor.view();
    GpuTest::draw({.colors = {{.view = &screen.view(), .clear = qv_gpu::Color{}}}}, show, {{0, &mirror}});
    const auto texels = texels_of(screen);
    const auto red_in_the_middle = [&](std::size_t row) { return texels[row * 16 + 8][0]; };
    EXPECT_EQ(red_in_the_middle(4), 0);
    // Seen directly, the square would cover this row. Mirrored, it begins at the floor, -0.2 /
    // tan(0.75), near row 9.7, and ends near row 13.1, so 11 is red and 14 is not.
    EXPECT_EQ(red_in_the_middle(8), 0);
    EXPECT_EQ(red_in_the_middle(11), 255);
    EXPECT_EQ(red_in_the_middle(14), 0);
}

// ---- Where things stand

TEST(CarLook, TurnsWheelsAsTheyStandAndRoll) {
    const V3 centre = {-0.8f, 0.4f, 1.5f}, rim = {1, 0, 0}, tread = {0, 1, 0};
    const M4 left = car_look::wheel_matrix(true, centre, 0, 0), right = car_look::wheel_matrix(false, centre, 0, 0);
    expect_near(left.point({}), centre);
    expect_near(left.direction(rim), {1, 0, 0}, "the rim of a left wheel");
    // A right wheel is the same model turned half round, so its rim looks the other way.
    expect_near(right.direction(rim), {-1, 0, 0}, "the rim of a right wheel");
    for (const bool is_left : {true, false}) {
        constexpr float little = 0.01f;
        // The top moves by sin(0.01) towards +z and sinks to cos(0.01). Both sides are tried, as
        // the half turn of the right wheel would otherwise make it roll backwards.
        expect_near(car_look::wheel_matrix(is_left, centre, 0, little).direction(tread), {0, 0.99995f, 0.0099998f},
                    "its upper side rolls forward");
        // Forward is +z in a left wheel's own space and -z in a right one's. In the world, right
        // is towards -x for a driver who looks along +z.
        EXPECT_LT(car_look::wheel_matrix(is_left, centre, little, 0).direction({0, 0, is_left ? 1.0f : -1.0f}).x, 0)
            << "it steers to the driver's right";
    }
}

TEST(SunFlare, BringsTheSunToWhereTheCameraSeesIt) {
    const auto params = [](const std::vector<demo::ParameterGroup>& groups) {
        return SunFlareParams::read(table_of(demo::params::write("/PostProcess/QVLensFlare", groups)));
    };
    const demo::ParameterGroup sun = {"Sun",
                                      {{"a1; Sun Flare Scale", 100.0},
                                       {"a2; Sun Flare Dist", 5000},
                                       {"a3; Sun Flare Elevation", 1.0},
                                       {"a4; Sun Flare Rotation", 0.3}}};
    const auto flare = params({sun, {"Config", {{"a5; Num Blur Passes", 3}}}, {"Pass1", {{"c1; Y RGB_g", 0.5}}}});
    ASSERT_TRUE(flare);
    // The sun is brought to nine tenths of the far distance and shrunk alike, 100 * 900 / 5000 =
    // 18, so it looks as large as before. For 9000 the limit would be 8100, and its own 5000 m
    // stay.
    EXPECT_FLOAT_EQ(flare->within(1000).distance, 900);
    EXPECT_FLOAT_EQ(flare->within(1000).scale, 18);
    EXPECT_FLOAT_EQ(flare->within(9000).distance, 5000);
    // Straight up, the rotation of 0.3 no longer matters. QV_FLARE_DIR must not be set in the
    // environment, since it wins over the file.
    expect_near(flare->direction(), {0, 1, 0}, "a quarter turn above the horizon");
    EXPECT_EQ(flare->flare.blur_passes, 3);
    // The file gives only the green of this tint; red 1 and blue 0 are there without it.
    EXPECT_EQ(flare->flare.ghosts[0].tints[2], (Rgb{1, 0.5f, 0}));
    EXPECT_FALSE(params({{"Config", {{"a5; Num Blur Passes", 3}}}})) << "no sun, no flare";

    const auto [x, y] = sun_flare::sun_ndc(ahead, {0, 8, 0});
    EXPECT_NEAR(x, 0, 1e-6f);
    // The point is 5 m above the eye and 10 m away.
    EXPECT_NEAR(y, 0.5f / std::tan(0.5f), 1e-5f);
}

TEST(Planar, SeesTheWorldFromBelowTheFloor) {
    const auto mirrored = planar::mirrored(ahead, {{0, 1, 0}, 0});
    expect_near(mirrored.position, {0, -3, -10});
    // A point must appear where its mirror image appears to the ordinary camera, so that mirror
    // and picture share their coordinates, left and right included.
    const auto seen = mirrored.view_proj().project({1, 2, 0}), above = ahead.view_proj().project({1, -2, 0});
    EXPECT_NEAR(seen.x, above.x, 1e-4f);
    EXPECT_NEAR(seen.y, above.y, 1e-4f);
    // Flattening takes the length from the floor's upward direction, so there is nothing to
    // normalise and straight up is used.
    expect_near(MirrorPlane::of(M4::scale({1, 0, 1})).normal, {0, 1, 0}, "a floor without a direction");
    // Points on the floor give normal * point + offset = 0, which at a height of 2 is 2 - 2.
    EXPECT_FLOAT_EQ(MirrorPlane::of(M4::translation({0, 2, 0})).offset, -2);
}

TEST(ModelFile, HasItsBufferDataInTheSameEntryOrInACompanion) {
    demo::ModelPart square = {.material = "any"};
    square.patch({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
    const auto streamed = demo::models::write_streamed({square});
    // half.model has no companion and cut.model has one that is too short; both count as missing
    // data. empty.model has no companion either, but needs none.
    const RaceFiles files({{"whole.model", demo::models::write({square})},
                           {"streamed.model", streamed.model},
                           {"streamed.model.stream", streamed.companion},
                           {"half.model", streamed.model},
                           {"cut.model", streamed.model},
                           {"cut.model.stream", {1, 2, 3}},
                           {"text.model", demo::to_bytes("no model")},
                           {"empty.model", demo::models::write_streamed({}).model}});
    const auto read = [&](const char* path) { return ModelFile::read(files.resident_ark, path); };
    const auto whole = read("whole.model"), in_companion = read("streamed.model");
    ASSERT_TRUE(whole && in_companion);
    EXPECT_TRUE(std::ranges::equal(whole->data(), in_companion->data()));
    EXPECT_TRUE(read("empty.model")) << "it lacks nothing";
    using enum ModelFile::Missing;
    for (const auto& [path, missing] :
         {std::pair{"none.model", Entry}, {"text.model", Model}, {"half.model", Data}, {"cut.model", Data}})
        EXPECT_EQ(read(path).error(), missing) << path;
}

TEST(EnvMap, ShowsTheRigsColoursWithoutThePlace) {
    Rig rig;
    rig.ambience_vehicle = {.sky = {0, 0, 0.5f}, .ground = {0.4f, 0, 0}};
    const Image picture = envmap::build(rig);
    const auto pixel = [&](std::uint32_t x, std::uint32_t y) {
        const std::uint8_t* at = &picture.rgba[(std::size_t{y} * picture.width + x) * 4];
        return std::array<int, 4>{at[0], at[1], at[2], at[3]};
    };
    // 512 x 256 pixels with four bytes each: two disks side by side, with their middles at (128,
    // 128) and (384, 128).
    ASSERT_EQ(picture.rgba.size(), 524288);
    EXPECT_EQ(pixel(0, 0), (std::array{0, 0, 0, 255})) << "outside the disk";
    // 0.4 * 255 = 102, so the colour is stored without a screen curve.
    EXPECT_EQ(pixel(384, 128), (std::array{102, 0, 0, 255})) << "the ground in the middle of the right one";
    EXPECT_GT(pixel(128, 40)[2], 100) << "the sky on the left one";
}
