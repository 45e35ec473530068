/*
 * Renders whole races of the demo game, by way of the offscreen renderer or a Visual driven by
 * hand, and checks what can be seen in them. DrawnRace::run drives a scripted first lap and
 * gathers its shots and load statistics; other tests build a Visual, give it a frame and read the
 * target back. Most expectations compare two pictures or look for one exact colour, so no
 * reference images are needed. A few settings come from environment variables, which must be set
 * before the code that reads them runs and removed again for the tests that follow.
 */
#include "qv-visual/visual.hpp"

#include <algorithm>

#include "demo_game.hpp"
#include "qv-gpu/tests/gpu_fixture.hpp"
#include "qv-system/testing/environment.hpp"
#include "qv-visual/offscreen.hpp"
#include "writers/materials.hpp"
#include "writers/models.hpp"
#include "writers/places.hpp"

using namespace qv_visual;

namespace {

// Car looks and liveries are absent on purpose: the test for a car without a model builds its game
// from this list alone.
const std::vector<DemoGame::Subject> race = {
    demo::add_car,      demo::add_cameras,   demo::add_drivers, demo::add_level, demo::add_collision,
    demo::add_textures, demo::add_materials, demo::add_models,  demo::add_sky,   demo::add_lighting,
    demo::add_scenery,  demo::add_trucks,    demo::add_modes,   demo::add_season};

const DemoGame& whole_game() {
    // Building the game is done once, on first use, and the tests share the result. It is const,
    // so none of them can change it for the others.
    static const DemoGame game = [] {
        auto subjects = race;
        subjects.insert(subjects.end(),
                        {demo::add_car_looks, demo::add_liveries, demo::add_particles, demo::add_texts, demo::add_hud});
        return DemoGame(subjects);
    }();
    return game;
}

}  // namespace

class DrawnRace : public GpuTest {
protected:
    static constexpr qv_render::Caps caps = {.depth = qv_gpu::TextureFormat::Depth24Plus, .hdr = true, .r32f = true};

    struct Drive {
        std::vector<offscreen::Shot> shots;
        LoadStats stats;
    };
    Drive run(const DemoGame& game, const offscreen::Request& request, std::uint64_t opponents = 0) {
        qv_sandbox::Options options;
        // Zero leaves the option unset, which is not the same as asking for opponents and giving a
        // count of zero.
        if (opponents > 0) options.ai = qv_sandbox::AiOptions{.count = opponents};
        Drive drive;
        const auto keep = [&](offscreen::Shot shot) -> std::expected<void, std::string> {
            drive.shots.push_back(std::move(shot));
            return {};
        };
        const auto stats =
            offscreen::run(device, caps, game.archives, options, qv_sandbox::Script::first_lap(), request, keep);
        if (!stats) throw std::runtime_error(stats.error());
        drive.stats = *stats;
        return drive;
    }
};

TEST_F(DrawnRace, LooksTheSameEveryTime) {
    // Six frames at an interval of three give two shots, at ticks 3 and 6. Both runs have two
    // opponents, so the drivers must also behave alike for the files to match byte for byte.
    const offscreen::Request request = {.width = 96, .height = 54, .frames = 6, .every = 3};
    const auto first = run(whole_game(), request, 2), second = run(whole_game(), request, 2);
    // The double negative comes down to this: the statistics must contain "first_error: None".
    // They are printed in full if they don't.
    EXPECT_EQ(debug(first.stats).find("first_error: None") == std::string::npos, false) << debug(first.stats);
    ASSERT_EQ(first.shots.size(), 2);
    EXPECT_EQ(first.shots[1].tick, 6);
    EXPECT_GT(first.shots[1].lit, 0.99f);
    for (std::size_t i = 0; i < 2; ++i) EXPECT_EQ(first.shots[i].png, second.shots[i].png);
}

TEST_F(DrawnRace, ShowsABoxWhereACarHasNoModel) {
    const DemoGame without_cars(race);
    qv_sandbox::Options options;
    auto session = without_cars.start(options);
    const qv_gpu::Texture target = create_target(160, 90);
    Visual visual(device, {target.format(), 160, 90, caps}, without_cars.archives, options, 1);
    constexpr std::uint32_t plain_colours = 5;
    visual.render(target.view(), session.frame(1), {}, plain_colours);
    // In this mode the box has one exact colour. Over 100 of the 14400 pixels must have it, so a
    // few stray matches are not enough.
    EXPECT_GT(std::ranges::count(texels_of(target), Texel{191, 13, 13, 255}), 100);
}

TEST_F(DrawnRace, ShowsSmokeAndSparksOnDemand) {
    constexpr std::uint32_t frame = 46;  // soon after a burst of sparks
    // An interval as long as the run leaves a single shot, the one of frame 46.
    const offscreen::Request request = {.width = 96, .height = 54, .frames = frame, .every = frame};
    const auto clear = run(whole_game(), request);
    // The variables are set after the clear run and removed after the smoky one, so the two runs
    // differ in nothing else.
    for (const char* name : {"QV_FX", "QV_FX_DEMO"}) qv_system::set_environment(name, "1");
    const auto smoky = run(whole_game(), request);
    for (const char* name : {"QV_FX", "QV_FX_DEMO"}) qv_system::unset_environment(name);
    EXPECT_NE(clear.shots.at(0).png, smoky.shots.at(0).png);
}

TEST_F(DrawnRace, HasADisplayOnDemand) {
    const auto picture = [&](bool hud) {
        // One frame is enough, as both pictures come from the same race and differ only in the hud
        // switch.
        return run(whole_game(), {.width = 96, .height = 54, .frames = 1, .hud = hud}, 1).shots.at(0).png;
    };
    EXPECT_NE(picture(true), picture(false));
}

// What leaves no depth, such as smoke, would be gone if the sky were drawn later.
TEST_F(DrawnRace, ShowsWhatFliesBeforeTheSky) {
    auto subjects = race;
    subjects.push_back([](demo::Game& game) {
        auto& resident = game.archives[demo::resident_archive];
        // Four dot products with c0 to c3 take a vertex to the screen. The constant table asks for
        // TransViewProj from c0 on in four registers, which must match the registers used in the
        // assembly.
        const demo::ShaderStage placed = {.assembly = R"(vs_3_0
            dcl_position v0
            dcl_position o0
            dp4 o0.x, v0, c0
            dp4 o0.y, v0, c1
            dp4 o0.z, v0, c2
            dp4 o0.w, v0, c3)",
                                          .constants = {{"TransViewProj", "c0", 4}}};
        const demo::ShaderStage red = {.assembly = "ps_3_0\ndef c0, 1, 0, 0, 1\nmov oC0, c0"};
        resident.push_back({"red.cxf", demo::materials::write_shaders({{"0red", placed, red}})});
        resident.push_back({"red.irds", demo::materials::write({{.name = "red", .shader = "0red"}})});
        // The box is drawn in a pass for things that leave no depth. A sky drawn afterwards would
        // find nothing in its way and paint over it.
        demo::ModelPart smoke = {.material = "red", .pass = "decal_alphatest"};
        smoke.box({0, 0, 0}, {5, 5, 5});
        // The helicopter's model is swapped for the red box, so whatever places a helicopter in
        // the frame now places the box.
        std::ranges::find_if(resident, [](const auto& entry) {
            return entry.path.ends_with("helicopter_bell206b_01.model");
        })->contents = demo::models::write({smoke});
    });
    const DemoGame game(subjects);
    const qv_sandbox::Options options = {.mode = "HelicopterSurvival"};
    Visual visual(device, {qv_gpu::TextureFormat::Rgba8Unorm, 64, 36, caps}, game.archives, options, 1);
    // The session is a free drive and has no helicopter of its own. The frame is altered by hand
    // below, while the mode given to Visual makes it load the model.
    qv_sandbox::FrameView frame = game.start({}).frame(1);
    frame.camera.basis = {{1, 0, 0}, {0, 0, -1}, {0, 1, 0}};  // looks up
    // The box hangs 20 units straight above the camera, which looks up at it, so it must cover the
    // middle of the picture.
    frame.placement.trucks = {qv_math::M4::translation(frame.camera.position + qv_math::V3{0, 20, 0})};
    const qv_gpu::Texture target = create_target(64, 36);
    constexpr std::uint32_t plain_colours = 5;
    visual.render(target.view(), frame, {}, plain_colours);
    // Row 18 of 36 and column 32 of 64 are the middle of the picture.
    EXPECT_EQ(texels_of(target)[18 * 64 + 32], (Texel{255, 0, 0, 255}));
}

// The effects in the camera belong to one size of the picture.
TEST_F(DrawnRace, GoesOnInAnotherSize) {
    // The variable is set only while the Visual is built, so the effect has to be chosen there and
    // kept for later frames.
    qv_system::set_environment("QV_MB", "4");
    const qv_sandbox::Options options;
    auto session = whole_game().start(options);
    Visual visual(device, {qv_gpu::TextureFormat::Rgba8Unorm, 64, 36, caps}, whole_game().archives, options, 1);
    qv_system::unset_environment("QV_MB");
    // The first width is the one the Visual was built with; then the picture grows and shrinks.
    for (const std::uint32_t width : {64u, 128u, 32u}) {
        const qv_gpu::Texture target = create_target(width, 36);
        visual.resize(width, 36);
        // A size with a zero in it must be ignored: the frames that follow still go to a target of
        // the width set just before.
        visual.resize(0, 600);
        // The second frame follows one of the same size, so effects that use the previous picture
        // are drawn in both situations.
        for (int frame = 0; frame < 2; ++frame) visual.render(target.view(), session.frame(1));
        EXPECT_GT(offscreen::lit_share(device.read_rgba8(target).value()), 0.99f) << width;
    }
}

// Many sectors have nothing that would be added near by; their model for it is there all the same.
TEST_F(DrawnRace, MeasuresSectorsByWhatIsInThem) {
    const DemoGame houses({[](demo::Game& game) {
        const std::string level = demo::first_level;
        // The outline begins at 390 on the x axis, but the house inside it, centred on 400 and
        // reaching 5 to each side, begins at 395. Measuring from the outline would come out 5 m
        // too near.
        const demo::Corners corners = {{{390, -10}, {410, -10}, {410, 10}, {390, 10}}};
        game.archives[demo::level_archive(level)].push_back(
            {"sectors/" + level + ".sectorinfo", demo::sector_info({{"q1", corners, {}}}, 0)});
        demo::ModelPart house;
        house.box({400, 5, 0}, {5, 5, 5});
        const auto [empty, its_data] = demo::models::write_streamed({});
        game.archives[demo::static_sector_archive(level)] = {{"q1_rig0l.model", demo::models::write({house})},
                                                             {"q1_rig0md.model", empty}};
        game.archives[demo::stream_sector_archive(level)] = {{"q1_rig0md.model.stream", its_data}};
    }});
    qv_scene::Textures textures(houses.archives);
    LoadStats stats;
    const LevelScene level(device, houses.archives, {}, textures, demo::first_level, U'a', 0, stats);
    // The empty model counts as loaded too.
    EXPECT_EQ(stats.models, 2);
    // Scaling by 0.001 brings the sector at 400 to 0.4, well inside the view, so it cannot be left
    // out as unseen.
    const qv_scene::Camera everywhere = {.proj = qv_math::M4::scale({0.001f, 0.001f, 0.001f})};
    EXPECT_EQ(level.levels(everywhere), std::vector<std::uint8_t>{1}) << "395 m away";
}

TEST_F(DrawnRace, HasTrucksOrAHelicopterInSomeModes) {
    const auto& archives = whole_game().archives;
    qv_scene::Textures textures(archives);
    const auto materials = qv_materials::Library::from_ark(*archives.resident);
    const auto parts = [&](qv_modes::setup::Kind mode) {
        const auto trucks = Trucks::load(mode, device, archives, materials, textures, nullptr);
        // A mode without such vehicles yields no object at all, which counts as zero parts.
        return trucks ? trucks->part_count() : 0;
    };
    // Each truck is a body and four wheels, and 8 * 5 makes 40.
    EXPECT_EQ(parts(qv_modes::setup::Kind::Survival), 40) << "eight trucks with four wheels each";
    EXPECT_EQ(parts(qv_modes::setup::Kind::AirStrike), 1);
    EXPECT_EQ(parts(qv_modes::setup::Kind::Race), 0);
}
