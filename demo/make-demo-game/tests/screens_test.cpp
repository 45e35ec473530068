/*
 * Runs the demo's movies, texts, pictures and menu map through the engine's own frontend code. The
 * DemoScreens fixture fills a Game and finds files in the resident archive by the hash of their
 * path. The table of screens lists, for each movie, the calls and variable changes that the engine
 * makes; one test replays them in a virtual machine, and another uses the same table to find the
 * pictures that the movies refer to. The remaining tests check the five languages against the font
 * and the menu screens against the map.
 */
#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "make-demo-game/content/content.hpp"
#include "qv-frontend/bank.hpp"
#include "qv-frontend/dict.hpp"
#include "qv-frontend/map.hpp"
#include "qv-gfx-vm/vm.hpp"
#include "qv-hud/movie.hpp"

namespace demo {
namespace {

using qv_gfx_vm::Arg;
using qv_gfx_vm::Vm;

class DemoScreens : public testing::Test {
protected:
    DemoScreens() {
        add_texts(game_);
        add_hud(game_);
        add_menu_movies(game_);
        add_menu_map(game_);
    }

    // Hashes the path of each entry until one fits, so a test can ask for a file of which it knows
    // the hash alone. It returns a reference into game_, valid as long as the archive is not
    // changed; with nothing to refer to when the file is missing, it throws and so ends the test.
    const Bytes& file(std::uint32_t hash) {
        for (const ArchiveEntry& entry : game_.archives[resident_archive])
            if (archive::path_hash(entry.path) == hash) return entry.contents;
        throw std::runtime_error("a file is missing");
    }
    const Bytes& file(const std::string& path) { return file(archive::path_hash(path)); }

    Game game_;
};

// What the engine does with a movie: it calls functions, and sets variables.
struct Step {
    // The name of a function or variable, with dots between the clips that lead to it.
    const char* path;
    // The arguments of a call, which may be none. A step that sets a variable must have one value,
    // since the test reads values[0].
    std::vector<Arg> values;
    // False by default, so a plain entry such as {"SwitchOnDials"} is a call; set() below makes
    // the other sort.
    bool sets = false;
};
Step set(const char* path, const Arg& value) {
    return {path, {value}, true};
}

struct Screen {
    const char* movie;
    std::vector<Step> steps;
};
// The steps of a movie run from top to bottom in the same machine, so their order counts.
// TimerTargetHide comes before TimerTargetShow, for example, and leaves the target shown, while
// LapShow followed by LapHide tries both. A new call that the engine makes on a movie belongs in
// this table.
const Screen screens[] = {
    {"ui/hud/dialsinfo.gfx",
     {{"SetMode", {0}},
      {"SwitchOnDials"},
      {"ComboHide"},
      {"ScoreHide"},
      {"SecondaryScoreHide"},
      {"TimerHide"},
      {"TimerTargetHide"},
      {"TargetBarrelHide"},
      {"TargetPlayerNameHide"},
      {"LivesHide"},
      {"ElimTimerHide"},
      {"ElimPosHide"},
      {"DemoPosHide"},
      {"DemoTimerHide"},
      {"DistanceTravelledHide"},
      {"DistanceTravelledTargetHide"},
      {"NemesisMultiplierHide"},
      {"LargeTimerHide"},
      {"LargeScoreHide"},
      {"ActionHide"},
      {"SetPositionPositionOverride", {0.14, 0.5}},
      {"SetLapPositionOverride", {0.7, 0.5}},
      {"SetActionPositionOverride", {0.25, 0.5}},
      {"SetTargetTimePositionOverride", {0.7, 0.55}},
      {"TimerTargetShow"},
      {"LargeTimerPositionOverride", {0.7, 0.2}},
      {"LargeTimerShow"},
      {"LargeScorePositionOverride", {0.3, 0.4}},
      {"LargeScoreShow"},
      {"InfoBarShow"},
      {"PositionShow"},
      {"LapShow"},
      {"LapHide"},
      set("Dials_Info.lapcounter.laps_txt.laps_divider_txt.text", "LAP"),
      {"SetNumRacers", {8}},
      {"SetPosition", {3, "RD"}},
      {"SetNumLaps", {3}},
      {"SetLap", {2}},
      {"SetActionText", {"OVERTAKEN!"}},
      {"SetActionScore", {""}},
      {"ActionShow"},
      {"ActionIn"},
      set("Dials_Info.action_msg_score.action_score._visible", false),
      set("Dials_Info.action_msg_score.mc_nemesisScore._visible", false),
      set("Dials_Info.action_msg_score.total_score._visible", false),
      {"LargeTimerSetMins", {1}},
      {"LargeTimerSetSecs", {5}},
      {"LargeTimerSetHundreths", {7}},
      {"SetTargetTime", {"01:05.07"}},
      {"SetLargeScore", {"1250"}}}},
    {"ui/hud/dialspower.gfx",
     {{"SetMode", {0}},
      {"SwitchOnDials"},
      {"PowerBarShow"},
      {"ChaseCamPowerBarShow"},
      {"SetPowerLevel1", {1}},
      {"SetPowerLevel2", {0.4}},
      {"SetPowerLevel3", {0}}}},
    {"ui/hud/hud.gfx",
     {{"WarmUp"},
      {"PostWarmUp"},
      {"DebugHide"},
      {"ProfileHide"},
      {"HideTutorialSubtitle"},
      {"InstantHideWrongWay"},
      {"CameraIconInstantHide"},
      {"ConfigureTextFields"},
      set("theMessage._visible", false),
      {"Set2DMessageText", {"GO"}},
      {"Set2DMessageText", {"DAMAGE CRITICAL"}},
      {"SetIsPositiveMessage", {false}},
      {"Hide2DMessage"},
      {"Show2DMessage"}}},
    {"ui/hud/timeroverlay.gfx",
     {{"SetMinutesEnabled", {false}},
      {"SetMillisecondsEnabled", {false}},
      {"HideRaceEnds"},
      {"ShowRaceEnds"},
      {"SetTimerString", {"TIME LEFT"}},
      {"SetRaceEndsSec", {11}},
      {"PlayElimCountAnimation"},
      {"SetRaceEndsSec", {10}},
      {"EnableFlashAnimation", {false}}}},
    {"ui/frontend/flash/fe_pressstart_overlay.gfx", {{"SetActive", {true}}}},
    {"ui/frontend/flash/fe_mediamodule03_movie.gfx",
     {{"SetActive", {"OPTIONS", false}}, {"SetActive", {"QUIT", true}}}},
    {"ui/commonui/prompt_bar.gfx",
     {{"main.gotoAndPlay", {"On"}},
      {"main.bar_mc.gotoAndPlay", {"ScrollOn"}},
      set("main.bar_mc.title_mc.helpText1_txt.text", "MAIN MENU"),
      set("main.bar_mc.help_mc.helpText1_txt.text", "Leave the game"),
      set("main.bar_mc.buttonA_mc.icon_mc.keyText_txt.text", "ENTER"),
      set("main.bar_mc.buttonA_mc.text_txt.text", "SELECT"),
      set("main.bar_mc.buttonA_mc._alpha", 100),
      {"main.bar_mc.buttonA_mc.icon_mc.gotoAndStop", {"PC_GenKey"}},
      set("main.bar_mc.buttonB_mc.icon_mc.keyText_txt.text", "ESC"),
      set("main.bar_mc.buttonB_mc.text_txt.text", "BACK"),
      set("main.bar_mc.buttonB_mc._alpha", 100),
      {"main.bar_mc.buttonB_mc.icon_mc.gotoAndStop", {"PC_GenKey"}}}},
    {"ui/ingame/raceresults.gfx",
     {{"HideAll"},
      {"ShowEpisodeName", {1, "FIRST", "", "LIGHT"}},
      {"HideEpisodeName"},
      {"HideResultsData"},
      {"HideChampionshipData"},
      {"HideChampionshipDeltaData"},
      {"SetStaticData", {"FIRST LIGHT", "DOWNTOWN", 1}},
      {"SetResultsData", {"TEXT_EVENT_RESULTS", "TEXT_TIME", false}},
      {"SetResultsRow", {1, "1ST", "PLAYER", "01:05:07", 1, -1, -1}},
      {"SetResultsRow", {8, "8TH", "RACER 8", "", 0, -1, -1}},
      {"SetRowVisibilty", {8, true}},
      {"ShowResultsData"},
      {"TransitionIn"},
      {"SetChampionshipData", {1, "1ST", "PLAYER", 18, 1, -2, 10}},
      {"ShowChampionshipData"},
      {"ShowChampionshipDeltaData"}}},
};

// Asks three things of each movie: that it knows what is called and set, that it shows something,
// and that it stands still in the end.
TEST_F(DemoScreens, AnswerAllThatTheEngineAsksOfThemAndComeToRest) {
    for (const auto& [path, steps] : screens) {
        // Adds the movie's path to each failure in this round, as the checks below name just the
        // step.
        SCOPED_TRACE(path);
        const auto movie = qv_gfx_formats::GfxFile::parse(file(path));
        ASSERT_TRUE(movie) << movie.error().message;
        // A fresh machine for each movie, so that nothing set by one can help or disturb the next.
        Vm vm;
        vm.load(*movie);
        for (const Step& step : steps) {
            if (step.sets) {
                // Read before it is written, to show that the movie itself has this variable and
                // that the write does not merely create it. The second read shows that the value
                // has arrived.
                EXPECT_TRUE(vm.get_path(step.path)) << step.path;
                vm.set_path(step.path, step.values[0]);
                EXPECT_EQ(vm.get_path(step.path), step.values[0]) << step.path;
            } else {
                // A failed call is reported and the remaining steps still run, so one run names
                // each function that the movie lacks.
                const auto answer = vm.invoke(step.path, step.values);
                EXPECT_TRUE(answer) << step.path << ": " << answer.error().message;
            }
        }
        // Asked before time passes, so the steps alone must have put something on the screen.
        EXPECT_FALSE(vm.render_nodes().empty());

        // Leaves 150 ticks for animations that the steps have started. After that the picture may
        // not change any more.
        for (int tick = 0; tick < 150; ++tick) vm.tick();
        const auto at_rest = vm.render_nodes();
        for (int tick = 0; tick < 10; ++tick) {
            vm.tick();
            // Each of the ten ticks is compared with the same first picture and not with the one
            // before it, so a slow drift cannot slip through.
            EXPECT_TRUE(vm.render_nodes() == at_rest) << "still moves";
        }
        // Looked at last, so that whatever the steps and the ticks left behind is included.
        EXPECT_THAT(vm.diags, testing::IsEmpty());
        EXPECT_TRUE(vm.host.events.empty());
    }
}

// The engine asks for the texts by these hashes, in the order of its languages.
TEST_F(DemoScreens, HaveTheirTextsInFiveLanguagesAndALetterForEach) {
    const auto library = qv_gfx_formats::GfxFile::parse(file(0x48533c4e));
    ASSERT_TRUE(library) << library.error().message;
    // The font has to be the first tag of its library. This is a reference into library, which
    // lives until the end of the test.
    const auto& codes = library->tags.at(0).as<qv_gfx_formats::Font3>()->codes;

    // Each hash is paired with the word that its language has for the same key, so files that were
    // swapped are noticed as well as missing ones.
    const std::pair<std::uint32_t, std::string_view> languages[] = {{0x69b0ab81, "RESULTS"},
                                                                    {0x9ffa88c5, "RÉSULTATS"},
                                                                    {0x0bbc887d, "ERGEBNIS"},
                                                                    {0x332da382, "RESULTADOS"},
                                                                    {0x5bc9e3ea, "RISULTATI"}};
    for (const auto& [hash, results] : languages) {
        const Bytes& texts = file(hash);
        const auto dict = qv_frontend::Dict::parse(texts);
        ASSERT_TRUE(dict);
        EXPECT_EQ(dict->get("TEXT_EVENT_RESULTS"), results);
        // A key that is not in the texts must give nothing, not an empty text or the key itself.
        EXPECT_EQ(dict->get("TEXT_NONE"), std::nullopt);
    }
    // A sample: both ends of the alphabet in each case, the first and last digit, punctuation, and
    // the accented letters and signs that the languages beyond English need. Wide characters are
    // used so that each accented letter is one code to look up.
    for (const char16_t letter : std::u16string_view(u"AZaz09 .,:/!ÉÜñç¡º"))
        EXPECT_THAT(codes, testing::Contains(letter));
}

TEST_F(DemoScreens, FindTheirPictures) {
    qv_frontend::Bank pictures;
    ASSERT_TRUE(pictures.add_sxet(file(0x0fd414f3)));
    // Counts the pictures, because without one the loop would check nothing and still pass.
    std::size_t asked_for = 0;
    for (const Screen& screen : screens) {
        const auto movie = qv_gfx_formats::GfxFile::parse(file(screen.movie));
        for (const auto& tag : movie.value().tags) {
            const auto* picture = tag.as<qv_gfx_formats::DefineExternalImage>();
            if (!picture) continue;
            ++asked_for;
            // Movies name a file with its ending, while the bank is asked for the bare stem.
            EXPECT_TRUE(pictures.get(qv_hud::movie::stem(picture->file_name))) << picture->file_name;
        }
    }
    EXPECT_GT(asked_for, 0u);
}

TEST_F(DemoScreens, StandInTheTown) {
    const Bytes& text = file("ui/frontend/frontendmapv2.xml");
    // The parser wants characters and the archive holds bytes, hence the cast. The length is
    // passed along because the bytes need not end in a zero. They belong to game_ and so stay
    // alive while the map is in use.
    const auto map = qv_frontend::map::Map::parse({reinterpret_cast<const char*>(text.data()), text.size()});
    ASSERT_TRUE(map) << map.error();
    for (const char* screen : {"FE_title_screen", "FE_main_menu", "FE_episode_select", "FE_event_select",
                               "FE_quick_play", "FE_options", "FE_vehicle_select"}) {
        const auto* layer = map->layer(screen);
        // A missing layer ends the test here, before the pointer is used.
        ASSERT_TRUE(layer) << screen;
        EXPECT_EQ(layer->viewpoints.size(), 1u);
        // One viewpoint exactly, but two models or more, so a screen may gain scenery without a
        // change here.
        EXPECT_GE(layer->models.size(), 2u);
    }
    const auto& cards = map->layer("FE_main_menu")->menus.at(0);
    EXPECT_EQ(cards.items.size(), 3u);
    EXPECT_EQ(cards.max_right, 3u);
    // value() and at() throw when the card has no model or no swap, which fails the test without
    // reading anything invalid.
    EXPECT_EQ(cards.model.value().swaps.at(0).target, "fe_card");
    // The vehicle screen needs a place by the name of "car".
    EXPECT_TRUE(map->layer("FE_vehicle_select")->placeholder("car"));
}

}  // namespace
}  // namespace demo
