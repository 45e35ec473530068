/*
 * Plays through the whole Menu with keys, on a small game built in memory, and checks the stages,
 * the career, the stored texts, the sounds and the drawn pictures. A test makes a menu, may attach
 * a career to it, and presses keys until selection() gives out a race. It then reports the outcome
 * with finish_race() or race_failed(), which leads back into the menus. While results are shown,
 * keys go to them first, so they must be closed before the lists react again.
 */
#include "qv-frontend/menu.hpp"

#include <gmock/gmock.h>

#include <initializer_list>

#include "small_game.hpp"

namespace qv_frontend {
namespace {

using enum Key;
using qv_career::career::Outcome;
using qv_career::data::Event;
using qv_settings::MemoryStorage;
using testing::ElementsAre;
using testing::Optional;

// Has nothing to load and fails at every attempt to save; the message must reach the player as a
// notice.
struct BrokenStorage final : qv_settings::Storage {
    std::optional<std::string> load() override { return {}; }
    std::expected<void, std::string> store(std::string_view) override { return std::unexpected("disk full"); }
};

const demo::dictionary::Texts texts = {{"TEXT_EPISODE1_NAME_LINE1", "HIGH"},  {"TEXT_EPISODE1_NAME_LINE2", "BLANK"},
                                       {"TEXT_EPISODE1_NAME_LINE3", "NOON"},  {"TEXT_EPISODE2_NAME_LINE1", "BLANK"},
                                       {"TEXT_EPISODE2_NAME_LINE2", "BLANK"}, {"TEXT_EPISODE2_NAME_LINE3", "BLANK"}};

// nem_storm is a level but not among the tracks to choose from, so only an event can lead there.
MenuData two_cars() {
    return {.modes = {"TEXT_GAMEMODE_NAME_RACE"},
            .tracks = {{"downtown", "DOWNTOWN"}},
            .levels = {"downtown", "nem_storm"},
            .vehicles = {{"coupe", "COUPE"}, {"truck", "TRUCK"}}};
}

Menu make(const Source& files, MenuData data = two_cars(),
          std::unique_ptr<qv_settings::Storage> storage = std::make_unique<MemoryStorage>()) {
    auto menu = Menu::create(files, 0, std::move(data), {}, {}, std::move(storage));
    // An exception, because the assertions that end a test work only in functions that return
    // nothing.
    if (!menu) throw std::runtime_error("the small game lacks something");
    return *std::move(menu);
}

void press(Menu& menu, std::initializer_list<Key> keys) {
    for (const Key key : keys) menu.key(key);
}

// An episode with a race and a championship race, and one that opens behind it. The truck costs what the first win
// pays.
qv_career::career::Career small_career() {
    const auto event = [](std::string mode, std::string track, Event::Kind kind = Event::Normal) {
        return Event{.game_mode = std::move(mode), .track = std::move(track), .sub_track = "A", .kind = kind};
    };
    // Event 1 is on a track that the menu's data does not have, so it cannot be raced. The names
    // differ in case from those in two_cars() and must match all the same.
    std::vector<Event> first = {event("QuickRace", "Downtown"), event("Nemesis", "elsewhere"),
                                event("Nemesis", "NEM_STORM"),  event("QuickRace", "Downtown"),
                                event("QuickRace", "Downtown"), event("ChampRace", "Downtown", Event::Championship)};
    first[2].fixed_car = "Truck";
    return {qv_career::data::Season{.episodes = {{1, std::move(first)}, {2, {event("QuickRace", "Downtown")}}},
                                    .initial_cars = {"Coupe"},
                                    .basic_cars = {{"truck", 500}},
                                    .championship_rewards = {10, 8},
                                    .event_rewards = {500, 300}},
            qv_career::profile::Profile::named("Ann")};
}

Outcome first_place() {
    // The player is number 0, and comes in first of eight.
    return {.order = {0, 1, 2, 3, 4, 5, 6, 7}, .time = 60};
}

TEST(Menu, KeepsTheProgressOfASecondProgram) {
    struct SharedStorage final : MemoryStorage {
        std::vector<std::string> copies;

        // Keeps what the storage holds at the moment of the call, which must come before the new
        // text is written. value() throws if nothing has been stored yet.
        std::optional<std::string> keep_copy() override { return copies.emplace_back(text.value()); }
    };
    const Files files = small_game(texts);
    Menu menu = make(files);
    auto owned = std::make_unique<SharedStorage>();
    // Taken before the pointer is moved: the object stays where it is and lives as long as the
    // menu that owns it.
    SharedStorage& storage = *owned;
    ASSERT_TRUE(menu.attach_career(files, small_career(), std::move(owned)));
    const auto race = [&] { menu.record_outcome(0, 0, first_place()); };
    race();
    race();
    EXPECT_THAT(storage.copies, ElementsAre());
    // Stands for another program that saves to the same place. The menu finds a text that it did
    // not write and has it copied before it overwrites it; after its own saves there was no reason
    // to.
    storage.text = "of the second program";
    race();
    EXPECT_THAT(storage.copies, ElementsAre("of the second program"));
}

TEST(Menu, LeadsThroughASeason) {
    const Files files = small_game(texts);
    Menu menu = make(files);
    auto storage = std::make_unique<MemoryStorage>();
    const MemoryStorage& stored = *storage;
    ASSERT_TRUE(menu.attach_career(files, small_career(), std::move(storage)));
    // Lines that say BLANK are left out and the rest joined with spaces, so the second episode,
    // which has nothing else, ends up without a name.
    EXPECT_EQ(menu.flow().episodes().at(0).name, "HIGH NOON");
    EXPECT_EQ(menu.flow().episodes().at(1).name, "");
    EXPECT_THAT(menu.flow().available(), ElementsAre(true, false));

    press(menu, {Accept, Accept, Accept});
    ASSERT_EQ(menu.flow().stage(), Stage::Event);
    // The end of the line is kept for the position, which is empty until the event has been raced.
    EXPECT_EQ(menu.flow().events().at(0).line, "1  QUICKRACE  DOWNTOWN A  ");
    EXPECT_FALSE(menu.flow().events().at(1).can_be_raced());

    // Plays a race from the choice to the outcome. A choice is given out once, so this must be
    // called exactly once for each race that the keys have started.
    const auto race = [&] {
        const auto choice = menu.selection();
        if (!choice) throw std::runtime_error("no race was chosen");
        const auto summary = menu.finish_race(files, {.event = choice->event}, first_place());
        return std::pair(*choice, summary ? summary->reward.credits : 0);
    };
    press(menu, {Accept, Accept});
    EXPECT_EQ(race(), std::pair(Choice{.event = {{0, 0}}, .track = "downtown", .vehicle = "coupe"}, 500));
    EXPECT_EQ(menu.flow().stage(), Stage::Event);
    EXPECT_EQ(menu.flow().events().at(0).line, "1  QUICKRACE  DOWNTOWN A  P1");
    // The 500 credits of the win are the price of the truck, which is thereby open.
    EXPECT_THAT(menu.flow().available(), ElementsAre(true, true));

    // One page; then the event that wants the truck.
    ASSERT_TRUE(menu.results());
    press(menu, {Accept});
    EXPECT_FALSE(menu.results());
    press(menu, {Down, Down, Accept});
    // The event brings its own car, so a single Accept starts the race without the list of cars.
    EXPECT_EQ(race().first, (Choice{.event = {{0, 2}}, .track = "nem_storm", .vehicle = "truck"}));

    // The championship has a second page, and opens the next episode.
    press(menu, {Back, Down, Down, Down, Accept, Accept});
    // Back closed the results of the race before, three times Down led from event 2 to event 5,
    // and the two Accepts chose the event and the car.
    EXPECT_EQ(race().first.event, (qv_career::finish::EventId{0, 5}));
    press(menu, {Accept});
    EXPECT_TRUE(menu.results());
    press(menu, {Accept});
    EXPECT_FALSE(menu.results());
    // The win in the championship is enough: events 1, 3 and 4 have not been raced.
    EXPECT_TRUE(menu.flow().episodes().at(1).unlocked);

    ASSERT_TRUE(stored.text);
    // What was saved must read back as the very profile in use, or progress would be lost at the
    // next start.
    EXPECT_EQ(qv_career::profile::Profile::parse(*stored.text).profile, menu.career()->profile());
    EXPECT_EQ(menu.career()->profile().episodes[0].events[5].position, 0);
    EXPECT_THAT(menu.take_notices(), ElementsAre());
}

// Else the keys would choose something other than what is highlighted.
TEST(Menu, OffersNoSeasonWithoutEpisodes) {
    const Files files = small_game();
    Menu menu = make(files);
    ASSERT_TRUE(menu.attach_career(files, {{}, {}}, std::make_unique<MemoryStorage>()));
    // Up goes round from the first entry to the last, which quits.
    press(menu, {Accept, Up, Accept});
    EXPECT_TRUE(menu.flow().quits());
    // The flow and the drawn menu count their entries separately, so both must leave out the
    // season.
    EXPECT_EQ(menu.main_menu().selected() + 1, menu.main_menu().count());
}

TEST(Menu, RacesAgainFromTheResults) {
    const Files files = small_game();
    Menu menu = make(files);
    ASSERT_TRUE(menu.attach_career(files, small_career(), std::make_unique<MemoryStorage>()));
    // Down passes the season; the four Accepts after it choose race, mode, track and car.
    press(menu, {Accept, Down, Accept, Accept, Accept, Accept});
    const auto first = menu.selection();
    ASSERT_TRUE(first);
    ASSERT_TRUE(menu.finish_race(files, {.track = "downtown"}, first_place()));
    EXPECT_EQ(menu.flow().stage(), Stage::MainMenu);
    // Up goes round from the first choice to the third. Down twice then passes the first, which
    // would close the results, and stops at the second, which races again.
    press(menu, {Up, Accept, Down, Down, Accept});  // the third choice does nothing
    EXPECT_FALSE(menu.results());
    EXPECT_EQ(menu.selection(), first);
}

TEST(Menu, ComesBackFromARaceWithoutACareerOrAnOutcome) {
    const Files files = small_game();
    Menu menu = make(files);
    const auto choose = [&] {
        press(menu, {Accept, Accept, Accept, Accept, Accept});
        EXPECT_EQ(menu.flow().stage(), Stage::Race);
    };
    choose();
    // Without a career there is nothing to record or to show, but the menu must leave the race
    // nonetheless.
    EXPECT_FALSE(menu.finish_race(files, {.track = "downtown"}, first_place()));
    EXPECT_EQ(menu.flow().stage(), Stage::MainMenu);
    EXPECT_FALSE(menu.results());

    // Back to the title, where choose() begins.
    press(menu, {Back});
    choose();
    menu.race_failed("docks: no such level");
    EXPECT_EQ(menu.flow().stage(), Stage::MainMenu);
    // Reads the line of help from the movie itself, so that the test sees what the player would.
    // The failure stays there until the next key.
    const auto help = [&] { return menu.main_menu().bar.movie->vm.get_path("main.bar_mc.help_mc.helpText1_txt.text"); };
    EXPECT_THAT(help(), Optional(qv_gfx_vm::Arg("docks: no such level")));
    press(menu, {Down});
    EXPECT_THAT(help(), Optional(qv_gfx_vm::Arg("")));
}

TEST(Menu, RemembersARaceWhoseResultsCannotBeShown) {
    Files files = small_game();
    Menu menu = make(files);
    ASSERT_TRUE(menu.attach_career(files, small_career(), std::make_unique<MemoryStorage>()));
    // The file goes missing after the menu was made, as the movie of the results is read when a
    // race ends.
    files.all.erase("ui/ingame/raceresults.gfx");
    EXPECT_TRUE(menu.finish_race(files, {.event = {{0, 0}}}, first_place()));
    EXPECT_FALSE(menu.results());
    EXPECT_EQ(menu.results_fault(), "data/resident.ark: ui/ingame/raceresults.gfx: not in the archive");
    // The position is recorded although nothing can be shown: progress must not depend on a
    // picture.
    EXPECT_EQ(menu.career()->profile().episodes[0].events[0].position, 0);
}

TEST(Menu, AsksForASoundWithEachKey) {
    const Files files = small_game(texts);
    Menu menu = make(files);
    ASSERT_TRUE(menu.attach_career(files, small_career(), std::make_unique<MemoryStorage>()));
    press(menu, {Up, Accept, Down, Right, Up, Left, Accept, Down, Accept, Back});
    // Ten keys but nine sounds: Up does nothing on the title. The Accept before the last key meets
    // the second episode, which is still locked, and so asks for the sound of a refusal.
    EXPECT_THAT(menu.take_sounds(),
                ElementsAre("Menu/Menu/PromptConfirm", "Menu/Menu/Menu_down", "Menu/Menu/Menu_right",
                            "Menu/Menu/Menu_up", "Menu/Menu/Menu_left", "Menu/Menu/PromptConfirm",
                            "Menu/Menu/Menu_down", "Menu/Menu/Locked", "Menu/Menu/PromptBack"));
    EXPECT_THAT(menu.take_sounds(), ElementsAre());
}

TEST(Menu, KeepsChangedSettingsAndTellsWhenTheyCannotBeSaved) {
    const Files files = small_game();
    Menu menu = make(files, two_cars(), std::make_unique<BrokenStorage>());
    press(menu, {Accept, Down, Accept});
    ASSERT_EQ(menu.flow().stage(), Stage::Settings);
    press(menu, {Accept});
    // The switch has been flipped on the screen only; settings() gives the new value once Back has
    // closed it.
    EXPECT_FALSE(menu.settings().fullscreen);
    press(menu, {Back});
    EXPECT_TRUE(menu.settings().fullscreen);
    EXPECT_EQ(menu.flow().stage(), Stage::MainMenu);
    // The change holds for this session even though it could not be saved.
    EXPECT_THAT(menu.take_notices(), ElementsAre("disk full"));
}

TEST(Menu, BindsAPedalThatWasMovedBeforeTheSettingsOpened) {
    using qv_settings::RawKey;
    const Files files = small_game();
    Menu menu = make(files);
    menu.set_env({.pads = {{.name = "Wheel", .id = 7}}});
    // A pedal can rest at the end of its axis. The menu must note this value before the settings
    // open, or it could not tell that -1 is the pedal being pressed.
    menu.raw({RawKey::axis(2), 7, 1});                                    // let go
    press(menu, {Accept, Down, Accept, Up, Up, Accept, Accept, Accept});  // bind every control of the wheel
    menu.raw({RawKey::axis(2), 7, -1});
    // Throttle is asked for first and has its pedal; Accept passes over each of the other actions.
    for (std::size_t skipped = 1; skipped < qv_settings::action_count; ++skipped) menu.key(Accept);
    press(menu, {Back, Back, Back});
    EXPECT_THAT(menu.settings().bindings_for("name:wheel").get(qv_settings::Action::Throttle),
                ElementsAre(qv_settings::Source{RawKey::axis(2), 1, false}));
}

// The rows of text on a canvas: where each begins, and whether it is highlighted.
std::vector<std::pair<int, bool>> lines(const qv_hud::Canvas& canvas) {
    // Scans from top to bottom: rows of pixels with ink that follow each other make one line, and
    // a row without ink ends it. The first inked pixel of a line's top row decides whether it is
    // highlighted, by its third component.
    std::vector<std::pair<int, bool>> lines;
    bool in_line = false;
    for (int y = 0; y < canvas.height(); ++y) {
        const auto row = canvas.normal().subspan(static_cast<std::size_t>(y) * canvas.width(), canvas.width());
        const auto ink = std::ranges::find_if(row, [](const auto& pixel) { return pixel[3] > 0.9f; });
        if (ink != row.end() && !in_line) lines.emplace_back(y, (*ink)[2] > 0.9f);
        in_line = ink != row.end();
    }
    return lines;
}

TEST(Menu, ScrollsLongLists) {
    // A blank heading leaves no ink that lines() would count as a tenth line.
    const Files files = small_game({{"TEXT_CHOOSE_TRACK", " "}});
    MenuData data = two_cars();
    // Letters without a gap between top and bottom, so that each entry is found as one line.
    data.tracks.assign(30, {"downtown", "II"});
    Menu menu = make(files, data);
    press(menu, {Accept, Accept, Accept});
    menu.update(0);
    struct Case {
        int selected, highlighted_line;  // of the nine that are shown
    };
    int selected = 0;
    for (const auto& [wanted, highlighted_line] : {Case{0, 0}, Case{3, 3}, Case{20, 4}, Case{28, 7}}) {
        for (; selected < wanted; ++selected) menu.key(Down);
        qv_hud::Canvas canvas(1280, 720);
        menu.draw(canvas);
        const auto shown = lines(canvas);
        ASSERT_EQ(shown.size(), 9u) << wanted;
        for (int line = 0; line < 9; ++line) {
            // Lines are 48.6 pixels apart at this size but begin on whole pixels, hence the
            // tolerance of one.
            EXPECT_NEAR(shown[line].first - shown[0].first, 48.6 * line, 1) << wanted;
            EXPECT_EQ(shown[line].second, line == highlighted_line) << wanted << ", line " << line;
        }
    }
}

TEST(Menu, ShowsWhereThePlayerIsAmongLockedLines) {
    const Files files = small_game();
    Menu menu = make(files, {});  // without a track no event can be raced
    ASSERT_TRUE(menu.attach_career(files, small_career(), std::make_unique<MemoryStorage>()));
    const auto picture = [&] {
        qv_hud::Canvas canvas(320, 180);
        menu.draw(canvas);
        return std::vector(canvas.normal().begin(), canvas.normal().end());
    };
    press(menu, {Accept, Accept, Accept});
    const auto first_line = picture();
    press(menu, {Down});
    // Locked lines can be selected too, and the picture has to show which one is.
    EXPECT_NE(picture(), first_line);
}

TEST(Menu, IsDrawnOnlyWhenSomethingChanged) {
    const Files files = small_game();
    Menu menu = make(files);
    qv_hud::Canvas canvas(320, 180);
    // One frame as a program would run it: time passes first, then the canvas is drawn again only
    // if needed, since it keeps its picture.
    const auto draws = [&] {
        menu.update(1 / 30.0);
        const bool changed = menu.has_changed(false);
        if (changed) menu.draw(canvas);
        return changed;
    };
    EXPECT_TRUE(draws());
    EXPECT_FALSE(draws());
    menu.key(Accept);
    EXPECT_TRUE(draws());
    EXPECT_FALSE(draws());
    // With true the answer is yes even though nothing has changed since the last drawing.
    EXPECT_TRUE(menu.has_changed(true));
}

}  // namespace
}  // namespace qv_frontend
