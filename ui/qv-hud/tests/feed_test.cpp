/*
 * Checks what HudMovies tells its movies by giving it movies whose script functions trace their
 * own name and arguments. calls() takes those traces out of a movie, so an expectation covers what
 * was sent since the last look; tests that care only about later calls empty the traces of the
 * set-up first. TestHud bundles three such movies with the functions that the HUD calls, and the
 * countdown test attaches a fourth as overlay. The last test draws real squares instead and looks
 * at pixels.
 */
#include "qv-hud/feed.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "qv-base/text.hpp"
#include "writers/movie.hpp"

namespace qv_hud {
namespace {

using demo::MovieTags;
using testing::ElementsAre;
using testing::IsEmpty;

using Calls = std::vector<std::string>;

// A movie that offers these functions, each of which traces its name and arguments.
qv_gfx_formats::GfxFile tracing(std::string_view functions) {
    std::string script;
    for (const std::string_view name : qv_base::words(functions)) {
        // A call of SetLap with 1 traces "SetLap 1". An argument that is not given leaves nothing,
        // while an empty string still leaves its space, as in "SetActionScore ". A third argument
        // would not show.
        script += "function " + std::string(name) + "(a, b) { trace('" + std::string(name) +
                  "' + (a === undefined ? '' : ' ' + a) + (b === undefined ? '' : ' ' + b)); } ";
    }
    return qv_gfx_formats::GfxFile::parse(demo::movie({}, MovieTags().run(script).frame())).value();
}

// Takes what a movie was told since the last time.
Calls calls(Movie& movie) {
    Calls calls;
    // The exchange leaves an empty list behind, so a second call returns only newer traces. Events
    // of other kinds are dropped with them.
    for (const auto& [tick, event] : std::exchange(movie.vm.host.events, {}))
        if (const auto* trace = std::get_if<qv_gfx_vm::Event::Trace>(&event.what)) calls.push_back(trace->message);
    return calls;
}

// The three lists belong to the dials, the power bar and the main movie, in this order. A function
// that is not listed is refused and turns up in new_diags() instead of calls(), so a new call of
// the HUD needs its name here before a test can see it.
struct TestHud : HudMovies {
    explicit TestHud(const HudLayout& layout = {}, Labels labels = Labels::english())
        : HudMovies(
              tracing("SetMode SwitchOnDials ComboHide ScoreHide SecondaryScoreHide TimerHide TimerTargetHide "
                      "TargetBarrelHide TargetPlayerNameHide LivesHide ElimTimerHide ElimPosHide DemoPosHide "
                      "DemoTimerHide DistanceTravelledHide DistanceTravelledTargetHide NemesisMultiplierHide "
                      "LargeTimerHide LargeScoreHide ActionHide SetPositionPositionOverride "
                      "SetLapPositionOverride SetActionPositionOverride SetTargetTimePositionOverride "
                      "TimerTargetShow LargeTimerPositionOverride LargeTimerShow InfoBarShow PositionShow LapShow "
                      "LapHide SetNumRacers SetPosition SetNumLaps SetLap SetActionText SetActionScore ActionShow "
                      "ActionIn LargeTimerSetMins LargeTimerSetSecs LargeTimerSetHundreths SetLargeScore "
                      "LargeScorePositionOverride LargeScoreShow SetTargetTime"),
              tracing("SetMode SwitchOnDials PowerBarShow ChaseCamPowerBarShow SetPowerLevel1 SetPowerLevel2 "
                      "SetPowerLevel3"),
              tracing("WarmUp PostWarmUp DebugHide ProfileHide HideTutorialSubtitle InstantHideWrongWay "
                      "CameraIconInstantHide ConfigureTextFields Set2DMessageText SetIsPositiveMessage "
                      "Show2DMessage Hide2DMessage"),
              {}, std::move(labels), layout) {}
};

TEST(HudFeed, TellsWhatAMovieRefuses) {
    const auto nothing = tracing("");
    // The dials know just SetMode, so their second call, SwitchOnDials, is the first to be
    // refused. The other two movies know nothing, but their refusals come later.
    HudMovies hud(tracing("SetMode"), nothing, nothing, {}, Labels::english(), {});
    const Calls told = hud.new_diags();
    ASSERT_FALSE(told.empty());
    EXPECT_EQ(told.front(), "dials: no function SwitchOnDials");
}

TEST(HudFeed, SetsTheMoviesUpOnce) {
    TestHud hud({.position = {0.1375, 0.5}});
    // Nothing was called on the HUD yet, so these traces all stem from its constructor.
    const Calls dials = calls(hud.dials);
    EXPECT_EQ(dials.size(), 26U);
    EXPECT_EQ(dials.front(), "SetMode 0");
    EXPECT_EQ(dials[20], "SetPositionPositionOverride 0.1375 0.5");
    EXPECT_EQ(dials.back(), "LapShow");
    EXPECT_THAT(calls(hud.power), ElementsAre("SetMode 0", "SwitchOnDials", "PowerBarShow", "ChaseCamPowerBarShow"));
    EXPECT_EQ(calls(hud.main).size(), 8U);

    TestHud time_trial(
        {.target_time = {{0.7, 0.5}}, .large_timer = {{0.6, 0.1}}, .show_lap = false, .power_bar = false});
    // The first 23 calls are skipped. In the layout above three more follow them, which makes its
    // 26; here the target time and the large timer add two each, which makes seven.
    const Calls more = calls(time_trial.dials);
    EXPECT_THAT(
        Calls(more.begin() + 23, more.end()),
        ElementsAre("SetTargetTimePositionOverride 0.7 0.5", "TimerTargetShow", "LargeTimerPositionOverride 0.6 0.1",
                    "LargeTimerShow", "InfoBarShow", "PositionShow", "LapHide"));
    // Without the power bar its movie is still set up, but never told to show anything.
    EXPECT_THAT(calls(time_trial.power), ElementsAre("SetMode 0", "SwitchOnDials"));
}

TEST(HudFeed, SendsOnlyWhatHasChanged) {
    TestHud hud;
    // Drops the traces of the set-up, so that the expectations below see the updates alone.
    calls(hud.dials), calls(hud.power), calls(hud.main);
    RaceHud race{.position = 2, .racers = 8, .lap = 1, .laps = 3, .power = {0, 0.5F, 1}};
    hud.update(race, 0);
    // The first update sends every value, and ActionHide although there never was an action. A
    // missing message, in contrast, sends nothing to the main movie.
    EXPECT_THAT(calls(hud.dials),
                ElementsAre("SetNumRacers 8", "SetPosition 2 ND", "SetNumLaps 3", "SetLap 1", "ActionHide"));
    EXPECT_THAT(calls(hud.power), ElementsAre("SetPowerLevel1 0", "SetPowerLevel2 0.5", "SetPowerLevel3 1"));
    EXPECT_THAT(calls(hud.main), IsEmpty());
    // The same state again must stay silent in all three movies.
    hud.update(race, 0);
    EXPECT_THAT(calls(hud.dials), IsEmpty());
    EXPECT_THAT(calls(hud.power), IsEmpty());
    EXPECT_THAT(calls(hud.main), IsEmpty());

    race.laps = 4;
    race.power[1] = 0.25F;
    race.message = "GO";
    hud.update(race, 0);
    // Values are compared one by one: the number of laps goes out without the current lap, and one
    // power level without its neighbours.
    EXPECT_THAT(calls(hud.dials), ElementsAre("SetNumLaps 4"));
    EXPECT_THAT(calls(hud.power), ElementsAre("SetPowerLevel2 0.25"));
    // The text and its kind are set before the message is shown.
    EXPECT_THAT(calls(hud.main), ElementsAre("Set2DMessageText GO", "SetIsPositiveMessage false", "Show2DMessage"));

    race.message.reset();
    race.action = "DRIFT";
    hud.update(race, 0);
    EXPECT_THAT(calls(hud.main), ElementsAre("Hide2DMessage"));
    // An action without a score sends an empty one, hence the space at the end.
    EXPECT_THAT(calls(hud.dials), ElementsAre("SetActionText DRIFT", "SetActionScore ", "ActionShow", "ActionIn"));
    // The repeated action is not checked by itself: were it sent again, its calls would stand
    // before ActionHide in the next expectation.
    hud.update(race, 0);
    race.action.reset();
    hud.update(race, 0);
    EXPECT_THAT(calls(hud.dials), ElementsAre("ActionHide"));
}

TEST(HudFeed, NamesEveryPlace) {
    TestHud hud({}, Labels::french());
    std::string suffixes;
    for (const std::uint32_t position : {1, 2, 3, 4, 12, 0}) {
        // Needed before the first update too, since SetPositionPositionOverride from the set-up
        // also begins with "SetPosition" and would pass the filter below.
        calls(hud.dials);
        hud.update({.position = position}, 0);
        // The text is cut at its first space, which is kept: "SetPosition 1 ER" adds " 1 ER".
        for (const std::string& call : calls(hud.dials))
            if (call.starts_with("SetPosition")) suffixes += call.substr(call.find(' '));
    }
    // Only the first place has a suffix of its own in French. The places 12 and 0 lie outside the
    // four suffixes of a language and must still get one.
    EXPECT_EQ(suffixes, " 1 ER 2 E 3 E 4 E 12 E 0 E");
    EXPECT_EQ(Labels::english().suffix, (std::array<std::string, 4>{"ST", "ND", "RD", "TH"}));
}

TEST(HudFeed, CountsDown) {
    const auto overlay = tracing(
        "SetMinutesEnabled SetMillisecondsEnabled HideRaceEnds ShowRaceEnds SetTimerString "
        "PlayElimCountAnimation EnableFlashAnimation SetRaceEndsSec");
    TestHud hud;
    hud.set_countdown("OUT IN", 5);  // nobody is there to show it
    hud.attach_overlay(overlay, {});
    // Just the set-up of the overlay: the countdown of 5 seconds from before is not sent later.
    EXPECT_THAT(calls(*hud.overlay),
                ElementsAre("SetMinutesEnabled false", "SetMillisecondsEnabled false", "HideRaceEnds"));
    // Seconds are rounded up: 11.5 shows 12, 10.1 shows 11, 9.9 and 9.2 both show 10, which is
    // sent once, and 8.3 shows 9. The animation starts on reaching 10 and is not started again at
    // 9. The text goes out once, with the first of them.
    for (const float seconds : {11.5F, 10.1F, 9.9F, 9.2F, 8.3F}) hud.set_countdown("OUT IN", seconds);
    EXPECT_THAT(calls(*hud.overlay),
                ElementsAre("ShowRaceEnds", "SetTimerString OUT IN", "SetRaceEndsSec 12", "SetRaceEndsSec 11",
                            "PlayElimCountAnimation", "SetRaceEndsSec 10", "SetRaceEndsSec 9"));
    // Going back above ten ends the flashing. The two calls after it send nothing: -1.5 is too far
    // past the end, and a survival countdown of 0 is not shown.
    hud.set_countdown("OUT IN", 11);
    hud.set_countdown("OUT IN", -1.5F);
    hud.set_survival_countdown("OUT IN", 0);
    EXPECT_THAT(calls(*hud.overlay), ElementsAre("EnableFlashAnimation false", "SetRaceEndsSec 11"));
    // After the return to 11 the animation plays anew. 0.2 is rounded up to 1, and -0.5 to 0,
    // which is still shown, unlike the -1.5 above.
    hud.set_survival_countdown("OUT IN", 0.2F);
    hud.set_countdown("OUT IN", -0.5F);
    EXPECT_THAT(calls(*hud.overlay), ElementsAre("PlayElimCountAnimation", "SetRaceEndsSec 1", "SetRaceEndsSec 0"));
}

TEST(HudFeed, ShowsTimesAndScores) {
    TestHud hud;
    // Empties the traces first, so that the result holds what this one time has sent.
    const auto sent = [&](float seconds) {
        calls(hud.dials);
        hud.set_race_time(seconds);
        return calls(hud.dials);
    };
    // 75.456 seconds are 1 minute, 15 seconds and 45 hundredths; the rest is cut off, not rounded.
    EXPECT_THAT(sent(75.456F), ElementsAre("LargeTimerSetMins 1", "LargeTimerSetSecs 15", "LargeTimerSetHundreths 45"));
    // One second later the minutes and hundredths are the same and are not sent again.
    EXPECT_THAT(sent(76.456F), ElementsAre("LargeTimerSetSecs 16"));
    // A negative time shows as zero in all three fields.
    EXPECT_THAT(sent(-3), ElementsAre("LargeTimerSetMins 0", "LargeTimerSetSecs 0", "LargeTimerSetHundreths 0"));
    hud.set_target_time("01:05.07");
    // The repeated time leaves no second trace below.
    hud.set_target_time("01:05.07");
    hud.show_large_score(0.25, 0.5);
    hud.set_large_score(-40);
    // An overtake goes through the same four calls as an action, here with a score.
    hud.show_overtake("OVERTAKE", 250);
    EXPECT_THAT(calls(hud.dials), ElementsAre("SetTargetTime 01:05.07", "LargeScorePositionOverride 0.25 0.5",
                                              "LargeScoreShow", "SetLargeScore -40", "SetActionText OVERTAKE",
                                              "SetActionScore 250", "ActionShow", "ActionIn"));
}

// Each movie is one square; the main movie's lies in the corner, the others' where the dials are.
TEST(HudFeed, DrawsAllMoviesOnOneCanvas) {
    // A movie of two nodes, the square and a text field. The name of the square is what set_path
    // uses below to move it.
    const auto square = [] {
        MovieTags tags;
        tags.shape(1, {255, 0, 0, 255}, {{{0, 0}, {4, 0}, {4, 4}, {0, 4}}}).text_field(2, {.text = "TICK"});
        tags.place({.depth = 1, .character = 1, .name = "square"}).place({.depth = 2, .character = 2});
        return qv_gfx_formats::GfxFile::parse(demo::movie({}, tags.frame())).value();
    };
    for (const bool with_power : {true, false}) {
        HudMovies hud(square(), square(), square(), {}, {}, {.power_bar = with_power});
        EXPECT_THAT(hud.overlay_texts(), IsEmpty());
        hud.attach_overlay(square(), {});
        EXPECT_THAT(hud.overlay_texts(), ElementsAre("TICK"));
        // A HUD that was never drawn counts as changed.
        EXPECT_TRUE(hud.has_changed());
        Canvas canvas(20, 20);
        const auto stats = hud.render(canvas, {1, 0, 0, 1, 10, 10}, {1, 0, 0, 1, 10, 16}, {});
        // Two nodes for each of four movies, or of three when the power bar is off.
        EXPECT_EQ(stats.nodes, with_power ? 8U : 6U);
        // Pixels are indexed by column + 20 * row, and [3] is the alpha. (1, 1) lies in the main
        // movie's square, (11, 11) in the one moved to (10, 10), and (11, 17) in the power bar's,
        // which the second matrix moves to (10, 16).
        EXPECT_EQ(canvas.normal()[1 + 20 * 1][3], 1);
        EXPECT_EQ(canvas.normal()[11 + 20 * 11][3], 1);
        EXPECT_EQ(canvas.normal()[11 + 20 * 17][3], with_power ? 1 : 0);
        EXPECT_FALSE(hud.has_changed());
        hud.power.vm.set_path("square._x", 1);
        // A change in a power bar that is not drawn must not cause a new rendering. The overlay's
        // change below counts either way.
        EXPECT_EQ(hud.has_changed(), with_power);
        hud.overlay->vm.set_path("square._x", 1);
        EXPECT_TRUE(hud.has_changed());
    }
}

}  // namespace
}  // namespace qv_hud
