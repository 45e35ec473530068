/*
 * Checks the backdrop by rendering menus built in memory and comparing the pictures read back. The
 * demo archive is made once and shared, while each test has its own small target, menu and
 * backdrops. The tests of whole screens call prepare_with(), let time pass through render() and
 * compare complete pictures, so they depend on equal states giving equal pixels. Others work
 * directly on a layer, the loader, a shot or the camera's path, where places, reports and numbers
 * can be checked exactly.
 */
#include "qv-menu/backdrop.hpp"

#include <gmock/gmock.h>

#include "make-demo-game/content/content.hpp"
#include "qv-gpu/tests/gpu_fixture.hpp"
#include "writers/archive.hpp"

namespace qv_menu {
namespace {

using qv_frontend::MainMenu;
using qv_frontend::Stage;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;
using testing::StartsWith;

// The demo game's menus.
struct DemoMenus {
    demo::Bytes file = [] {
        demo::Game game;
        for (const auto add : {demo::add_level, demo::add_textures, demo::add_materials, demo::add_car_looks,
                               demo::add_liveries, demo::add_sky, demo::add_lighting, demo::add_texts,
                               demo::add_menu_movies, demo::add_menu_map, demo::add_menu_scenes})
            add(game);
        return demo::archive::write(game.archives[demo::resident_archive]);
    }();
    // Members are initialised in the order of their declaration, so `file` has to stand before the
    // archive that is created from it.
    qv_assets::ark::MemArk resident = *qv_assets::ark::MemArk::create(file);
};

class BackdropTest : public GpuTest {
protected:
    static constexpr std::uint32_t width = 160, height = 90;

    static const qv_assets::ark::ArkSource& resident() {
        // Built on first use and kept until the program ends. Setups, sources and loaders hold
        // references to the archive, so it must outlive every test.
        static const DemoMenus demo;
        return demo.resident;
    }
    Backdrop::Setup setup(bool is_slow) {
        return {.device = device,
                .resident = resident(),
                .movies = [](std::string_view) { return std::nullopt; },
                .format = target.format(),
                .caps = {.depth = qv_gpu::TextureFormat::Depth24Plus, .hdr = true, .r32f = true},
                .is_slow = is_slow};
    }
    // Moves the backdrop on by `seconds` and returns what it then shows; 0 takes a picture without
    // letting time pass. A failed render is recorded and the test goes on, whereas value() throws
    // if the picture cannot be read.
    std::vector<std::uint8_t> picture_after(Backdrop& backdrop, float seconds) {
        EXPECT_TRUE(backdrop.render(target.view(), width, height, seconds));
        return device.read_rgba8(target).value();
    }

    const qv_gpu::Texture target = create_target(width, height);
    // Each of these members is made from the ones above it, so their order matters.
    const qv_frontend::ResidentSource source{resident()};
    const qv_frontend::Assets assets = qv_frontend::Assets::load(source, 0).value();
    // Two entries, so that the tests can move the selection from 0 to 1.
    MainMenu menu = MainMenu::create(assets, source, {{"TEXT_SEASON", ""}, {"TEXT_QUICKPLAY", ""}}).value();
};

TEST_F(BackdropTest, EachScreenShowsItsScene) {
    auto backdrop = Backdrop::create(setup(false));
    ASSERT_TRUE(backdrop) << backdrop.error();
    EXPECT_FALSE(backdrop->render(target.view(), width, height, 0));  // no screen yet
    // Prepares a screen, checks that nothing is left to load for it, and lets one second pass, so
    // that pictures are compared after the camera has had time to arrive.
    const auto show = [&](Stage stage, const std::optional<std::string>& vehicle = {}) {
        backdrop->prepare_with(width, height, stage, vehicle, menu);
        EXPECT_FALSE(backdrop->needs_load(stage, vehicle));
        return picture_after(*backdrop, 1);
    };
    const auto title = show(Stage::Title);
    EXPECT_FALSE(backdrop->shows_menu());
    const auto cards = show(Stage::MainMenu);
    EXPECT_TRUE(backdrop->shows_menu());
    EXPECT_NE(title, cards);
    show(Stage::Mode);
    EXPECT_FALSE(backdrop->needs_load(Stage::Track, {}));       // they share one
    EXPECT_EQ(show(Stage::Race), picture_after(*backdrop, 1));  // a race keeps the scene before

    // Kept in a variable so that this car is surely drawn first: the order in which the arguments
    // of one call are evaluated is not fixed. The last check needs the coupe to be the car loaded
    // most recently.
    const auto first_car = show(Stage::Vehicle, "musclecar_12");
    EXPECT_NE(first_car, show(Stage::Vehicle, "coupe_01"));
    EXPECT_TRUE(backdrop->needs_load(Stage::Vehicle, "musclecar_12"));  // only one has a scene at a time
}

TEST_F(BackdropTest, TheCameraTurnsBackFromWhereItIs) {
    const auto half_way_to_title = [&](float seconds_in_menu, float seconds_on_way) {
        // A new backdrop for each call, so that both runs begin at the title with no movement left
        // over.
        auto backdrop = Backdrop::create(setup(false)).value();
        const std::pair<Stage, float> steps[] = {{Stage::Title, 1.0f}, {Stage::Mode, seconds_in_menu}};
        for (const auto& [stage, seconds] : steps) {
            backdrop.prepare_with(width, height, stage, {}, menu);
            picture_after(backdrop, seconds);
        }
        backdrop.prepare_with(width, height, Stage::Title, {}, menu);
        return picture_after(backdrop, seconds_on_way);
    };
    // One camera goes half a second towards the menu and is turned round at once; the other goes a
    // full second and then half a second back. Both should stand at the same point of the way. A
    // camera that first jumped to either end would give different pictures.
    EXPECT_EQ(half_way_to_title(0.5f, 0), half_way_to_title(1, 0.5f));
}

TEST_F(BackdropTest, CardsFollowTheSelection) {
    for (const bool is_slow : {false, true}) {
        auto backdrop = Backdrop::create(setup(is_slow)).value();
        // The menu outlives the backdrop of each turn and ends the first one at entry 1, so the
        // selection is put back before the second.
        menu.select(0);
        backdrop.prepare_with(width, height, Stage::MainMenu, {}, menu);
        const auto before = picture_after(backdrop, 0);
        EXPECT_EQ(before, picture_after(backdrop, 1)) << is_slow;  // nothing moves

        menu.select(1);
        backdrop.prepare_with(width, height, Stage::MainMenu, {}, menu);
        // The two pictures are taken in the order written. After 0.125 s the cards are between
        // their places, after 0.25 s they have arrived, and the further second below must change
        // nothing.
        const auto on_the_way = picture_after(backdrop, 0.125f), arrived = picture_after(backdrop, 0.125f);
        EXPECT_NE(before, on_the_way) << is_slow;
        EXPECT_NE(on_the_way, arrived) << is_slow;
        EXPECT_EQ(arrived, picture_after(backdrop, 1)) << is_slow;
    }
}

TEST_F(BackdropTest, EachRowOfCardsMovesByItself) {
    using qv_math::M4;
    // A row has a place for the selected card at x = 0 and one on each side at x = 2 and x = -2; y
    // tells the rows apart.
    const auto row_at = [](float y, std::uint64_t max_left = 9) {
        return qv_frontend::map::DynamicMenu{.items = {{"selected", M4::translation({0, y, 0})},
                                                       {"right", M4::translation({2, y, 0})},
                                                       {"left", M4::translation({-2, y, 0})}},
                                             .model = qv_frontend::map::Model{},
                                             .max_left = max_left,
                                             .max_right = 9};
    };
    const qv_frontend::map::Layer layer = {.menus = {row_at(0), row_at(5, 0)}};  // no place on the left in the second
    // Only places are checked, so all cards share one empty model, each with a twin of its scene.
    // The scene is finished before twins are made of it.
    const auto nothing = std::make_shared<LoadedModel>(qv_scene::Scene(device));
    nothing->scene.finish();
    Layer3d shown;
    // Two entries with the first selected give four cards, two in each row: entry 0 at x = 0 and
    // entry 1 at x = 2.
    for (const Inst& card : instances(layer, 2, 0)) {
        shown.items.push_back({.instance = card,
                               .model = nothing,
                               .scene = qv_scene::Scene::twin_of(nothing->scene),
                               .move = {card.world, card.world}});
    }
    const auto places = [&] {
        std::vector<std::pair<float, float>> all;
        for (const Item& item : shown.items) all.emplace_back(item.world(0).rows[3].x, item.world(0).rows[3].y);
        return all;
    };
    EXPECT_FALSE(shown.items[0].shows_entry());  // the model has no texture for it
    shown.items[0].swaps = {{0, {.replacement = "FE_MediaModule01_Movie.gfx"}}};
    EXPECT_FALSE(shown.items[0].shows_entry());
    // The name of the replacement decides: module 01 does not count as the entry, module 03 does.
    // Case makes no difference, as the loader's test below has the same name with capitals.
    shown.items[0].swaps = {{0, {.replacement = "fe_mediamodule03_movie.gfx"}}};
    EXPECT_TRUE(shown.items[0].shows_entry());
    EXPECT_THAT(places(), ElementsAre(Pair(0, 0), Pair(2, 0), Pair(0, 5), Pair(2, 5)));
    // Entry 1 is now selected, so in the first row the cards go from 0 to -2 and from 2 to 0. The
    // second row has no place on the left: its entry 0 stays at 0 while entry 1 comes to the same
    // spot.
    shown.retarget(instances(layer, 2, 1));
    shown.advance(0.125f);
    // Half of the 0.25 s has passed, so each moving card is half way: -1 and 1 in the first row, 0
    // and 1 in the second.
    EXPECT_THAT(places(), ElementsAre(Pair(-1, 0), Pair(1, 0), Pair(0, 5), Pair(1, 5)));
    shown.advance(0.125f);
    EXPECT_THAT(places(), ElementsAre(Pair(-2, 0), Pair(0, 0), Pair(0, 5), Pair(0, 5)));
}

TEST_F(BackdropTest, ACardShowsItsEntryWhereItsModelHasATextureForIt) {
    Loader loader(device, resident());
    for (const auto& [file, shows_entry] : {std::pair("fe_card", true), std::pair("fe_shade", false)}) {
        // Both cards ask for the same swap of the same texture, so the different results can only
        // come from the models.
        const Inst card = {
            .model = {.file_name = file, .swaps = {{.target = "fe_card", .replacement = "FE_MediaModule03_Movie.gfx"}}},
            .path = std::string("ui/frontend/models/") + file,
            .slot = Inst::Slot{}};
        const auto no_picture = [](const auto&, const auto&) { return std::nullopt; };
        const Layer3d loaded = loader.load({}, {card}, no_picture, width, height);
        // An assertion, because the next line reads the first item and must not run without one.
        ASSERT_EQ(loaded.items.size(), 1u);
        EXPECT_EQ(loaded.items[0].shows_entry(), shows_entry) << file;
    }
}

TEST_F(BackdropTest, AShotTellsWhatWentIntoIt) {
    const auto shot = backdrop::shot(setup(false), {.layer = "FE_main_menu", .width = width, .height = height});
    ASSERT_TRUE(shot) << shot.error();
    // The time it took to load differs from run to run, so the text is matched only before and
    // after it.
    EXPECT_THAT(shot->report, StartsWith("layer FE_main_menu from FE_main: loaded in "));
    EXPECT_THAT(shot->report,
                HasSubstr(" 0 build errors, 0 missing textures), not found [], first error None, swaps [("));
    const auto none = backdrop::shot(setup(false), {.layer = "FE_cellar"});
    ASSERT_FALSE(none);
    // A wrong layer name is answered with the names that exist, so whoever asked can choose from
    // them.
    EXPECT_THAT(none.error(), StartsWith("no layer FE_cellar; layers: FE_title_screen, FE_main_menu, "));
    EXPECT_EQ(backdrop::shot(setup(false), {.layer = "FE_main_menu", .viewpoint = "roof"}).error(),
              "no viewpoint roof");
}

TEST(Backdrop, TheCameraGlidesWithoutTilting) {
    qv_camera::Camera from = {.position = {0, 0, 0}, .fov_16_to_9 = 1}, to = {.position = {4, 0, 0}, .fov_16_to_9 = 2};
    // A quarter turn about the upright axis, so that the half-way view can be told exactly:
    // forward has equal parts of x and z, which is 45 degrees, and up has not moved.
    to.basis = {{0, 0, -1}, {0, 1, 0}, {1, 0, 0}};
    const auto half = backdrop::glide(from, to, 0.5f);
    // Position and field of view are halved in a straight line: 0 to 4 gives 2, and 1 to 2 gives
    // 1.5. These values are exact in floating point; the turned axes are not and get a tolerance.
    EXPECT_EQ(half.position, (qv_math::V3{2, 0, 0}));
    EXPECT_EQ(half.fov_16_to_9, 1.5f);
    EXPECT_EQ(half.basis.up, (qv_math::V3{0, 1, 0}));
    EXPECT_NEAR(half.basis.forward.x, half.basis.forward.z, 1e-6f);
    EXPECT_NEAR(half.basis.side.x, -half.basis.side.z, 1e-6f);
    // At the end the basis must be exactly that of the goal, with no rounding left from the turn.
    EXPECT_EQ(backdrop::glide(from, to, 1).basis, to.basis);
}

}  // namespace
}  // namespace qv_menu
