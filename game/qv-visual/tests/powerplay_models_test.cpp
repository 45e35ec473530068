/*
 * Runs the demo game's gas tank through the offscreen renderer and compares the pictures it gives
 * before, during and after its fall. Each test describes a change to the game's archives, which is
 * put after the standard content, and then looks at differences between shots or between two
 * games. Comparing pictures keeps the tests free of stored reference images. Two tests do without
 * pictures: one checks the bone rows meant for shaders, the other counts the models that were
 * loaded.
 */
#include "qv-visual/powerplay_models.hpp"

#include <gmock/gmock.h>

#include <algorithm>

#include "demo_game.hpp"
#include "qv-gpu/tests/gpu_fixture.hpp"
#include "qv-visual/offscreen.hpp"
#include "writers/powerplay.hpp"
#include "writers/powerplay_bodies.hpp"

using namespace qv_visual;

namespace {

TEST(PowerplayModels, GiveShadersThreeRowsForEachBone) {
    using qv_math::V4;
    const qv_powerplay::Affine bone = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}, {10, 11, 12}};
    // A bone holds three axes and a position, and a row takes one coordinate from each: the x
    // values 1, 4, 7, 10 make the first. Two bones are asked for but one is given, so the second
    // is filled up with the identity.
    EXPECT_THAT(powerplay_models::rows(std::array{bone}, 2),
                testing::ElementsAre(V4{1, 4, 7, 10}, V4{2, 5, 8, 11}, V4{3, 6, 9, 12},  //
                                     V4{1, 0, 0, 0}, V4{0, 1, 0, 0}, V4{0, 0, 1, 0}));
    EXPECT_TRUE(powerplay_models::rows({}, 0).empty());
}

// The gas tank that stands beside the road, seen from aside.
class DrawnPowerPlay : public GpuTest {
protected:
    // The change comes last in the list because it edits entries that the subjects before it have
    // added.
    static DemoGame game_with(DemoGame::Subject change) {
        return DemoGame({demo::add_car, demo::add_cameras, demo::add_drivers, demo::add_level, demo::add_collision,
                         demo::add_textures, demo::add_materials, demo::add_models, demo::add_sky, demo::add_lighting,
                         demo::add_powerplays, demo::add_season, change});
    }

    // Three pictures, after so many frames each.
    std::vector<offscreen::Shot> shots(const DemoGame& game, std::uint32_t every, std::optional<std::uint64_t> start) {
        constexpr qv_render::Caps caps = {.depth = qv_gpu::TextureFormat::Depth24Plus, .hdr = true, .r32f = true};
        // With frames at three times every, the shots fall on every, twice every and the last
        // frame: an interval of 20 gives frames 20, 40 and 60.
        const offscreen::Request request = {
            .width = 96,
            .height = 54,
            .frames = 3 * every,
            .every = every,
            .powerplay = offscreen::PowerplayRequest{
                .name = "gas", .start = start, .camera = offscreen::PowerplayRequest::Camera{20, 40, 8}}};
        std::vector<offscreen::Shot> shots;
        // An empty result tells the renderer to go on; an error returned here would be a failure
        // of the run.
        const auto keep = [&](offscreen::Shot shot) -> std::expected<void, std::string> {
            shots.push_back(std::move(shot));
            return {};
        };
        const auto done =
            offscreen::run(device, caps, game.archives, {}, qv_sandbox::Script::first_lap(), request, keep);
        // Throwing ends the test with the renderer's own message, where an empty list would only
        // fail later at an index.
        if (!done) throw std::runtime_error(done.error());
        return shots;
    }
};

constexpr auto nothing = [](demo::Game&) {};

// It stands, falls, and lies there.
TEST_F(DrawnPowerPlay, MovesFromItsStartOn) {
    const DemoGame game = game_with(nothing);
    const auto changes = [&](std::optional<std::uint64_t> start) {
        std::vector<bool> changed;
        // mean_change compares a shot with the one before it. The first has none and therefore
        // counts as unchanged.
        for (const offscreen::Shot& shot : shots(game, 140, start)) changed.push_back(shot.mean_change > 0.5f);
        return changed;
    };
    EXPECT_THAT(changes(std::nullopt), testing::ElementsAre(false, false, false));
    // The shots are at frames 140, 280 and 420. With a start at 20 the tank still moves after 140
    // and has come to rest by 280, so only the middle shot differs from its predecessor.
    EXPECT_THAT(changes(20), testing::ElementsAre(false, true, false));
}

const std::string models_folder = std::string("powerplays/animations/") + demo::first_level + "/";

void animate(demo::Game& game, const std::vector<std::string>& models) {
    std::vector<demo::AnimatedModel> animated;
    for (const std::string& model : models) {
        // The bone has two poses, the second 9 units higher, so a model that follows its animation
        // is easily told from one that stands still.
        const demo::Bone rising = {.name = "tank", .poses = {{}, {{0, 9, 0}}}};
        animated.push_back({.path = models_folder + model, .animation = {.bones = {rising}}});
    }
    for (demo::ArchiveEntry& entry : game.archives[demo::level_archive(demo::first_level)]) {
        // The whole content is replaced, so the level's bodies file holds nothing but the animated
        // models listed here.
        if (entry.path.ends_with(".hkpps")) entry.contents = demo::powerplay_bodies({}, {}, animated);
    }
}

// What stands there before may have bones, and what moves may have a form for the level's light rig only.
TEST_F(DrawnPowerPlay, LooksTheSameInEveryForm) {
    constexpr auto as_usual = [](demo::Game& game) { animate(game, {"gas_tank"}); };
    constexpr auto in_other_forms = [](demo::Game& game) {
        animate(game, {"gas_tank", "pre/gas_tank"});
        auto& entries = game.archives[demo::powerplay_archive];
        const auto model = [&](const std::string& name) {
            return std::ranges::find(entries, models_folder + name + ".model", &demo::ArchiveEntry::path);
        };
        // The copy must come before the renaming below, because the model is looked up by its path
        // and would no longer be found. With the same content in both, the form before the start
        // and the moving one look alike.
        model("pre/gas_tank")->contents = model("gas_tank")->contents;
        model("gas_tank")->path = models_folder + "gas_tank0.model";
    };
    // The start at 30 lies between the first shot at 20 and the second at 40, so index 0 shows the
    // tank before it moves and index 2, at frame 60, after its start.
    const auto usual = shots(game_with(as_usual), 20, 30), other = shots(game_with(in_other_forms), 20, 30);
    ASSERT_EQ(usual.size(), 3u);
    // Without this check the comparisons below would also hold if nothing moved in either game.
    EXPECT_FALSE(usual[0].png == usual[2].png);
    EXPECT_TRUE(usual[0].png == other[0].png) << "before it moves";
    EXPECT_TRUE(usual[2].png == other[2].png) << "when it moves";
}

// Whichever the race follows: drivers set off those that they come to.
TEST_F(DrawnPowerPlay, HasTheModelsOfAllOthersToo) {
    constexpr auto put_another_first = [](demo::Game& made) {
        for (demo::ArchiveEntry& entry : made.archives[demo::powerplay_archive]) {
            if (!entry.path.ends_with(".powerplays")) continue;
            // The tower now comes first and the gas tank second, so the one at index 0, which the
            // race follows, is not the tank.
            entry.contents = demo::powerplay::definitions({{.id = "tower", .timelines = {"powerplays/tower"}},
                                                           {.id = "gas_tank", .timelines = {"powerplays/gas_tank"}}});
        }
    };
    const DemoGame game({demo::add_level, demo::add_textures, demo::add_materials, demo::add_models,
                         demo::add_powerplays, put_another_first});
    const auto layer = qv_sandbox::PowerplayLayer::load(game.archives, {}, "");
    ASSERT_TRUE(layer) << layer.error();
    EXPECT_EQ(layer->current(), 0u);
    qv_scene::Textures textures(game.archives);
    const PowerplayModels models(device, game.archives, {}, *layer, std::nullopt, textures, nullptr);
    // The count goes beyond the followed powerplay: models of the others must be ready too, and
    // none may be reported missing.
    EXPECT_EQ(models.drawable(), 3u);
    EXPECT_TRUE(models.missing().empty());
}

// Two stand side by side. After one has fallen there must be more to see than where there is only one.
TEST_F(DrawnPowerPlay, LeavesOthersOfItsNameStanding) {
    constexpr auto add_another = [](demo::Game& game) {
        for (demo::ArchiveEntry& entry : game.archives[demo::powerplay_archive]) {
            if (!entry.path.ends_with("_powerplayinfo.dat")) continue;
            // Transforming the origin gives the place where the tank stands. It is read out before
            // the content is overwritten, and the second tank goes 0.9 units beside it under the
            // same name.
            const auto [x, y, z] = qv_level::powerplay::parse_info(entry.contents)->front().transform.point({});
            entry.contents =
                demo::powerplay::placed_models({{"gas_tank", {x, y, z}, true}, {"gas_tank", {x + 0.9f, y, z}, true}});
        }
    };
    // Set off at once: how bright a picture is hangs on what was seen before.
    const auto last_picture = [&](DemoGame::Subject change) { return shots(game_with(change), 20, 1)[2].png; };
    // The games differ only in the second tank, so equal pictures would mean that it had vanished
    // along with the first.
    EXPECT_FALSE(last_picture(nothing) == last_picture(add_another));
}

}  // namespace
