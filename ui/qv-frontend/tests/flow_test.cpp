/*
 * Drives a Flow with keys alone and checks the stage, the selection and the race that come out.
 * Accept leads from the title to the main menu and on, either through episodes and events or
 * through mode and track, to the choice of a car and the race. The main menu's first entry is the
 * season when set_career() was given episodes, so the same keys lead elsewhere without them.
 */
#include "qv-frontend/flow.hpp"

#include <gmock/gmock.h>

#include <initializer_list>

namespace qv_frontend {
namespace {

using enum Key;
using testing::ElementsAre;
using testing::Optional;

void press(Flow& flow, std::initializer_list<Key> keys) {
    for (const Key key : keys) flow.key(key);
}

const std::vector<std::string> tracks{"downtown", "docks"}, cars{"a", "b", "c"};

// Two episodes: the first with an open event, one for car "c", a locked one and one on an unknown track.
std::vector<EpisodeView> season() {
    return {{.name = "First",
             .events = {{.line = "", .track = "downtown", .playable = true},
                        {.line = "", .track = "docks", .forced_vehicle = "c", .playable = true},
                        {.line = "", .track = "docks", .playable = false},
                        {.line = "", .track = "", .playable = true}},
             .unlocked = true},
            {.name = "Second", .events = {}, .unlocked = false}};
}

TEST(ScreenFlow, StepsRoundTheMainMenu) {
    Flow flow(tracks, cars, 1);
    press(flow, {Accept, Up});
    EXPECT_EQ(flow.selected().main_menu, 2u);
    flow.set_career(season(), {});
    // With a season the menu has four entries instead of three: from 2 the keys lead to 3, round
    // to 0 and back to 3.
    press(flow, {Down, Down, Left});
    EXPECT_EQ(flow.selected().main_menu, 3u);
    EXPECT_FALSE(flow.quits());
    press(flow, {Accept});
    EXPECT_TRUE(flow.quits());
    EXPECT_EQ(flow.stage(), Stage::MainMenu);
}

TEST(ScreenFlow, PassesOverLockedVehicles) {
    Flow flow(tracks, cars, 1);
    flow.set_career({}, {true, false, true});
    press(flow, {Accept, Accept, Accept, Accept});
    ASSERT_EQ(flow.stage(), Stage::Vehicle);
    std::vector<std::size_t> passed;
    // Car 1 is locked: Right goes to 2, Right again round to 0, and Left back round to 2.
    for (const Key key : {Right, Right, Left}) {
        flow.key(key);
        passed.push_back(flow.selected().vehicle);
    }
    EXPECT_THAT(passed, ElementsAre(2, 0, 2));
}

TEST(ScreenFlow, QuickPlayBeginsWithACarThatIsThere) {
    Flow flow(tracks, cars, 1);
    flow.set_career({}, {false, true, false});
    press(flow, {Accept, Accept, Accept, Down, Accept});
    EXPECT_EQ(flow.selected().vehicle, 1u);
    press(flow, {Accept});
    // A race outside the season carries no event.
    EXPECT_THAT(flow.selection(), Optional(Choice{.track = "docks", .vehicle = "b"}));
}

TEST(ScreenFlow, LeadsThroughTheSeasonToARace) {
    struct Case {
        std::size_t event;
        Stage stage;
        std::size_t vehicle;
    };
    // An open event asks for a car, while one with a car of its own goes straight to the race with
    // it. Event 2 is locked and event 3 has no track although it is playable, so Accept leaves
    // both where they are.
    for (const auto& [event, stage, vehicle] :
         {Case{0, Stage::Vehicle, 1}, Case{1, Stage::Race, 2}, Case{2, Stage::Event, 0}, Case{3, Stage::Event, 0}}) {
        Flow flow(tracks, cars, 1);
        flow.set_career(season(), {});
        press(flow, {Accept, Accept, Accept});
        for (std::size_t i = 0; i < event; ++i) flow.key(Down);
        press(flow, {Accept});
        EXPECT_EQ(flow.stage(), stage) << event;
        EXPECT_EQ(flow.selected().vehicle, vehicle) << event;
    }
}

TEST(ScreenFlow, KeepsALockedEpisodeClosed) {
    Flow flow(tracks, cars, 1);
    flow.set_career(season(), {});
    press(flow, {Accept, Accept, Down, Accept});
    EXPECT_EQ(flow.stage(), Stage::Episode);
}

TEST(ScreenFlow, GivesEachRaceOutOnce) {
    Flow flow(tracks, cars, 1);
    flow.set_career(season(), {});
    press(flow, {Accept, Accept, Accept, Accept});
    // Four times Accept leads to the cars; there is no race to give out before one is accepted.
    EXPECT_FALSE(flow.selection());
    press(flow, {Accept});
    const Choice first{.event = {{0, 0}}, .track = "downtown", .vehicle = "b"};
    EXPECT_THAT(flow.selection(), Optional(first));
    EXPECT_FALSE(flow.selection());
    // Keys do nothing during a race; it ends with leave_race().
    press(flow, {Accept, Back, Down});
    EXPECT_EQ(flow.stage(), Stage::Race);

    flow.leave_race();
    EXPECT_EQ(flow.stage(), Stage::Event);
    // Starting again needs no keys: the event, track and car are still selected.
    flow.start_race();
    EXPECT_THAT(flow.selection(), Optional(first));
}

TEST(ScreenFlow, NeverRacesWithoutATrackOrACar) {
    Flow no_tracks({}, cars, 1), no_cars(tracks, {}, 1);
    // The third Accept reaches the list of tracks, which is empty, and the others cannot leave it.
    press(no_tracks, {Accept, Accept, Accept, Accept, Accept});
    EXPECT_EQ(no_tracks.stage(), Stage::Track);
    press(no_cars, {Accept, Accept, Accept, Accept, Down, Accept});
    EXPECT_EQ(no_cars.stage(), Stage::Vehicle);
    no_tracks.start_race();
    EXPECT_EQ(no_tracks.stage(), Stage::Track);
}

TEST(ScreenFlow, GoesBackTheWayItCame) {
    Flow flow(tracks, cars, 1);
    flow.set_career(season(), {});
    // Presses Back before it notes the stage, so the list begins with the stage behind the current
    // one and ends with the title.
    const auto stages_back = [&] {
        std::vector<Stage> stages;
        while (flow.stage() != Stage::Title) stages.push_back((flow.key(Back), flow.stage()));
        return stages;
    };
    press(flow, {Accept, Accept, Accept, Accept});
    EXPECT_THAT(stages_back(), ElementsAre(Stage::Event, Stage::Episode, Stage::MainMenu, Stage::Title));
    press(flow, {Accept, Down, Accept, Accept, Accept});
    EXPECT_THAT(stages_back(), ElementsAre(Stage::Track, Stage::Mode, Stage::MainMenu, Stage::Title));
    press(flow, {Accept, Down, Accept});
    EXPECT_THAT(stages_back(), ElementsAre(Stage::MainMenu, Stage::Title));
}

TEST(ScreenFlow, PreselectsOnlyWhatIsThere) {
    Flow flow(tracks, cars, 1);
    flow.set_career({}, {true, false, true});
    flow.preselect("docks", "c");
    // Neither half has an effect: there is no such track, and car "b" is locked. The choice made
    // before stays.
    flow.preselect("harbour", "b");
    EXPECT_EQ(flow.selected().track, 1u);
    EXPECT_EQ(flow.selected().vehicle, 2u);
}

TEST(ScreenFlow, KnowsTheGamesScreensAndMovieKeys) {
    EXPECT_EQ(flow::screen(9)->name, "FE_main_menu");
    EXPECT_EQ(flow::screen(56)->class_name, "cConfigureControlsPC");
    EXPECT_EQ(flow::screen(8), nullptr);
    // Not every held key has a code of its own in the answer: eight flags give five codes here,
    // and two give one below.
    EXPECT_THAT(flow::flash_keys({true, true, true, true, true, true, true, true}), ElementsAre(38, 13, 32, 16, 17));
    EXPECT_THAT(flow::flash_keys({false, false, false, false, true, true, false, false}), ElementsAre(37));
}

}  // namespace
}  // namespace qv_frontend
