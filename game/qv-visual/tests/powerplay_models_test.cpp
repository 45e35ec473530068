#include "qv-visual/powerplay_models.hpp"

#include <gmock/gmock.h>

#include "demo_game.hpp"
#include "qv-gpu/tests/gpu_fixture.hpp"
#include "qv-visual/offscreen.hpp"

using namespace qv_visual;

namespace {

TEST(PowerplayModels, GiveShadersThreeRowsForEachBone) {
    using qv_math::V4;
    const qv_powerplay::Affine bone = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}, {10, 11, 12}};
    EXPECT_THAT(powerplay_models::rows(std::array{bone}, 2),
                testing::ElementsAre(V4{1, 4, 7, 10}, V4{2, 5, 8, 11}, V4{3, 6, 9, 12},  //
                                     V4{1, 0, 0, 0}, V4{0, 1, 0, 0}, V4{0, 0, 1, 0}));
    EXPECT_TRUE(powerplay_models::rows({}, 0).empty());
}

class DrawnPowerPlay : public GpuTest {};

// Seen from aside: the gas tank that stands beside the road, falls, and lies there.
TEST_F(DrawnPowerPlay, MovesFromItsStartOn) {
    const DemoGame game({demo::add_car, demo::add_cameras, demo::add_drivers, demo::add_level, demo::add_collision,
                         demo::add_textures, demo::add_materials, demo::add_models, demo::add_sky, demo::add_lighting,
                         demo::add_powerplays, demo::add_season});
    constexpr qv_render::Caps caps = {.depth = qv_gpu::TextureFormat::Depth24Plus, .hdr = true, .r32f = true};
    const auto changes = [&](std::optional<std::uint64_t> start) {
        const offscreen::Request request = {
            .width = 96,
            .height = 54,
            .frames = 420,
            .every = 140,
            .powerplay = offscreen::PowerplayRequest{
                .name = "gas", .start = start, .camera = offscreen::PowerplayRequest::Camera{20, 40, 8}}};
        std::vector<bool> changed;
        const auto look = [&](const offscreen::Shot& shot) -> std::expected<void, std::string> {
            changed.push_back(shot.mean_change > 0.5f);
            return {};
        };
        const auto done =
            offscreen::run(device, caps, game.archives, {}, qv_sandbox::Script::first_lap(), request, look);
        if (!done) throw std::runtime_error(done.error());
        return changed;
    };
    EXPECT_THAT(changes(std::nullopt), testing::ElementsAre(false, false, false));
    EXPECT_THAT(changes(20), testing::ElementsAre(false, true, false));
}

}  // namespace
