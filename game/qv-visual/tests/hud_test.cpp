/*
 * The tests here replace the display's movies with one that shows a red lamp, and a small script
 * lights it when the game calls a given function with a given value. A red pixel therefore proves
 * that a call with that argument reached the movie. A test changes files, builds a game in memory
 * from them, makes a HudLayer over its resident archive, passes in a race with update and looks at
 * the picture. Some draw through a graphics device and read the target back, while the headless
 * ones look at a single pixel of the canvas. update has to come before the picture, since it is
 * what hands the race over.
 */
#include "qv-visual/hud.hpp"

#include <algorithm>

#include "make-demo-game/content/content.hpp"
#include "qv-gpu/tests/gpu_fixture.hpp"
#include "qv-sandbox/testing/demo_race.hpp"
#include "writers/dictionary.hpp"
#include "writers/movie_sheet.hpp"

using namespace qv_visual;
using qv_sandbox::GameInMemory;
using qv_sandbox::Options;

// Displays over races of the demo game, in which dials and timer are no more than a red lamp.
class DisplayOfARace : public GpuTest {
protected:
    static constexpr std::size_t german = 2;
    static constexpr std::uint32_t width = 1280, height = 720;

    // The lamp has 100 x 100 pixels and hangs from the middle of the dials' stage.
    static std::vector<demo::ArchiveEntry> files_with(const std::string& script) {
        // The square starts at its own origin, so placing the clip at 512, 256 puts its top left
        // corner, and not its centre, on the middle of the 1024 x 512 stage. The script finds the
        // clip by the name "lamp" given here.
        demo::MovieSheet sheet;
        const auto square = sheet.shape({{demo::Colour{255, 0, 0, 255}, {{{0, 0}, {100, 0}, {100, 100}, {0, 100}}}}});
        const auto lamp = sheet.clip({demo::at(0, 0, square)});
        const demo::Bytes movie = sheet.movie({1024, 512}, {demo::at(512, 256, lamp, "lamp")}, script);
        demo::Game game;
        demo::add_texts(game);
        demo::add_hud(game);
        auto& files = game.archives[demo::resident_archive];
        for (demo::ArchiveEntry& file : files) {
            // Dials and timer share one movie, so a call into either can light the lamp. The power
            // movie becomes a frame with nothing in it, so that it adds nothing to the picture.
            if (file.path == "ui/hud/dialsinfo.gfx" || file.path == "ui/hud/timeroverlay.gfx") file.contents = movie;
            if (file.path == "ui/hud/dialspower.gfx") file.contents = demo::movie({}, demo::MovieTags().frame());
        }
        return files;
    }

    // Lights the lamp when the game calls this function with this value.
    static std::string lit_by(const std::string& function, const std::string& value) {
        // The lamp goes dark as soon as the script runs, so it stays dark if the function is never
        // called or is called with another value. The value is put between single quotes as it is
        // and must not contain one itself.
        return "lamp._visible = false; function " + function + "(value) { lamp._visible = value == '" + value + "'; }";
    }

    // Failures come back as text and not as exceptions. Tests that need a layer call value(),
    // which throws if there is none, and the test of missing files reads error().
    std::expected<HudLayer, std::string> create(const GameInMemory& game, const std::optional<std::string>& mode) {
        return HudLayer::create(device, qv_gpu::TextureFormat::Rgba8Unorm, *game.archives.resident, {mode, german});
    }

    // The rows and columns of the picture that are wholly red.
    struct Lit {
        // The box starts inside out, so the first red pixel replaces all four bounds through min
        // and max. A picture without red leaves it as it is, which is why comparing with Lit()
        // asks whether the lamp is dark.
        std::uint32_t left = width, right = 0, top = height, bottom = 0;

        bool operator==(const Lit&) const = default;
    };
    Lit draw(HudLayer& hud) {
        const qv_gpu::Texture target = create_target(width, height);
        hud.draw(device, target.view(), width, height);
        const std::vector<Texel> texels = texels_of(target);
        Lit lit;
        for (std::uint32_t i = 0; i < texels.size(); ++i) {
            const auto [r, g, b, a] = texels[i];
            // Only pure red counts. Edge pixels mixed with the background are left out, and alpha
            // is not looked at.
            if (r != 255 || g != 0 || b != 0) continue;
            // Texels come row by row from the top: index 716160 is 559 * 1280 + 640, hence column
            // 640 of row 559.
            const std::uint32_t x = i % width, y = i / width;
            lit = {std::min(lit.left, x), std::max(lit.right, x), std::min(lit.top, y), std::max(lit.bottom, y)};
        }
        return lit;
    }
};

TEST_F(DisplayOfARace, HasItsDialsBesideTheCar) {
    // With no script the lamp is always lit, so red depends only on whether the display shows its
    // dials at all.
    const GameInMemory game(files_with(""));
    HudLayer hud = create(game, {}).value();
    hud.update(qv_sandbox::demo_sim({}), 0);
    EXPECT_EQ(draw(hud), Lit()) << "a free drive has nothing to tell";
    hud.update(qv_sandbox::demo_sim({.race_logic = true}), 0);
    // The bounds are inclusive: 79 columns and 78 rows for a lamp of 100 units, about 0.78 pixels
    // a unit. Its left edge is at 640, half of 1280, because its corner is on the middle of the
    // stage.
    EXPECT_EQ(draw(hud), (Lit{640, 718, 559, 636}));
}

TEST_F(DisplayOfARace, TellsWhatItsModeIsAbout) {
    // 65.07 seconds are one minute and 5.07 seconds, which the display has to write as 01:05.07.
    const qv_sandbox::PlaceTable table = {0, 65.07f};
    const struct {
        Options options;
        std::string function, value;
    } cases[] = {
        {{.mode = "TimeTrial", .time_trial_times = table, .race_logic = true}, "SetTargetTime", "01:05.07"},
        {{.mode = "HelicopterRevenge", .heli_table = table, .race_logic = true}, "SetTargetTime", "01:05.07"},
        {{.mode = "HelicopterSurvival", .heli_table = table, .race_logic = true}, "SetLargeScore", "0"},
        {{.mode = "Elimination", .ai = qv_sandbox::AiOptions{.count = 1}}, "SetTimerString", "AUS IN"},
    };
    for (const auto& [options, function, value] : cases) {
        const GameInMemory game(files_with(lit_by(function, value)));
        HudLayer hud = create(game, options.mode).value();
        qv_sandbox::Sim race = qv_sandbox::demo_sim(options);
        // A race without a countdown gives 0 here and counts at once. Only a negative countdown
        // keeps the loop below ticking after the waiting phase.
        const auto counts = [&] { return race.hud()->event.countdown.value_or(0) >= 0; };
        while (race.race->phase == qv_sandbox::Race::Phase::Waiting || !counts()) race.tick({});
        hud.update(race, 0);
        EXPECT_NE(draw(hud), Lit()) << *options.mode;
    }
}

TEST_F(DisplayOfARace, WritesShortWordsWhateverTheTextsSay) {
    constexpr std::size_t french = 1;
    // The expected suffixes for second place depend on the language alone: E in French, ND in
    // German.
    for (const auto& [language, second] : {std::pair(french, "E"), std::pair(german, "ND")}) {
        auto files = files_with(std::string("lamp._visible = false; function SetPosition(place, suffix) { "
                                            "lamp._visible = suffix == '") +
                                second + "'; }");
        for (demo::ArchiveEntry& file : files) {
            // Every text file gets the same table, whatever its language. It has a suffix for
            // first place only, so neither expected word can come from it.
            if (file.path.starts_with("ui/text/"))
                file.contents = demo::dictionary::write({{"TEXT_LAP", "Tour %d"}, {"TEXT_POSITION_1_SUFFIX", "er"}});
        }
        const GameInMemory game(files);
        HudLayer hud = HudLayer::headless(*game.archives.resident, {{}, language}).value();
        hud.update(qv_sandbox::Hud{.place = 2, .racers = 8}, 0);
        // Column 700 of row 600 lies inside the lamp, which covers columns 640 to 718 and rows 559
        // to 636. Channels of the canvas run from 0 to 1 and not to 255.
        EXPECT_EQ(hud.canvas(width, height).normal()[600 * width + 700], (qv_hud::Canvas::Pixel{1, 0, 0, 1})) << second;
    }
}

TEST_F(DisplayOfARace, CanBeHadWithoutAGraphicsCard) {
    const GameInMemory game(
        files_with("lamp._visible = false; function SetPosition(place) { lamp._visible = place == 3; }"));
    HudLayer hud = HudLayer::headless(*game.archives.resident, {}).value();
    const auto is_lit = [&] {
        return hud.canvas(width, height).normal()[600 * width + 700] == qv_hud::Canvas::Pixel{1, 0, 0, 1};
    };
    // One layer gets both places in turn, so the second update must reach the movie as a change
    // and not just as a first value.
    hud.update(qv_sandbox::Hud{.place = 2, .racers = 8}, 0);
    EXPECT_FALSE(is_lit());
    hud.update(qv_sandbox::Hud{.place = 3, .racers = 8}, 0);
    EXPECT_TRUE(is_lit());
}

// In all modes: messages across the picture, and the power bar.
TEST_F(DisplayOfARace, TellsWhatCountsNow) {
    const struct {
        qv_sandbox::Hud race;
        std::string function, value;
    } cases[] = {
        {{.countdown = 3}, "Set2DMessageText", "3"},
        {{.go = true}, "Set2DMessageText", "GO"},
        {{.event = {.damage_critical = true}}, "Set2DMessageText", "DAMAGE CRITICAL"},
        {{.event = {.power = 49.5f}}, "SetPowerLevel2", "0.5"},
    };
    for (const auto& [race, function, value] : cases) {
        auto files = files_with(lit_by(function, value));
        // This is a copy of the movie, taken before the loop below overwrites entries of the same
        // list.
        const auto dials = std::ranges::find(files, "ui/hud/dialsinfo.gfx", &demo::ArchiveEntry::path)->contents;
        for (demo::ArchiveEntry& file : files) {
            // files_with gives the lamp to dials and timer only. Messages and power may go to
            // other movies, so these two get it as well, and the empty power movie is replaced.
            if (file.path == "ui/hud/hud.gfx" || file.path == "ui/hud/dialspower.gfx") file.contents = dials;
        }
        HudLayer hud = create(GameInMemory(files), {}).value();
        hud.update(race, 0);
        EXPECT_NE(draw(hud), Lit()) << value;
    }
}

TEST_F(DisplayOfARace, ShowsThePlaceFromTheFirstFrameOn) {
    const GameInMemory game(
        files_with("lamp._visible = false; function SetPosition(place) { lamp._visible = place == 2; }"));
    HudLayer hud = create(game, {}).value();
    // One opponent and slot 2 put the driver in second place before anything has moved.
    qv_sandbox::Sim race = qv_sandbox::demo_sim({.ai = qv_sandbox::AiOptions{.count = 1}, .slot = 2});
    hud.update(race, 0);
    // The display is refreshed between the two updates, before the race's first tick. The place
    // must still show after that, even though it has been 2 all along and no change announces it.
    hud.refresh(device, width, height);  // while the race loads
    race.tick({});
    hud.update(race, 1.0 / 60);
    EXPECT_NE(draw(hud), Lit());
}

TEST_F(DisplayOfARace, NamesWhatTheGameLacks) {
    EXPECT_EQ(create(GameInMemory({{"x", {1}}}), {}).error(), "ui/fonts/gfxfontlib.gfx: not in the archive");
    auto files = files_with("");
    // Without texts a display for no particular mode can still be made, but one for TimeTrial
    // cannot, so missing texts are an error only where a mode needs them.
    std::erase_if(files, [](const demo::ArchiveEntry& file) { return file.path.starts_with("ui/text/"); });
    const GameInMemory without_texts(files);
    EXPECT_TRUE(create(without_texts, {}));
    EXPECT_EQ(create(without_texts, "TimeTrial").error(), "no string table");
}
