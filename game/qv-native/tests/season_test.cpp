/*
 * Plays a career to its end without a window and checks how a menu choice becomes a race. The menu
 * gives a selection, menu_race() turns it into race options and a career entry, the simulation
 * drives it on autopilot, and finish_race() brings the outcome back to the career. Further tests
 * check the defaults for opponents and the start place.
 */
#include <gtest/gtest.h>

#include "make-demo-game/content/content.hpp"
#include "qv-menu/menu_data.hpp"
#include "qv-native/menu_race.hpp"
#include "qv-sandbox/sim.hpp"
#include "qv-sandbox/testing/game_in_memory.hpp"
#include "writers/places.hpp"

namespace qv_native {
namespace {

using qv_career::career::EventState;
using qv_career::career::Outcome;
using qv_frontend::Menu;
using qv_frontend::Stage;
using qv_settings::Key;

// A player's way through the demo game's season, with the computer at the wheel.
class SeasonTest : public testing::Test {
protected:
    static qv_sandbox::GameInMemory demo_game() {
        demo::Game game;
        for (const auto add :
             {demo::add_car, demo::add_second_car, demo::add_cameras, demo::add_drivers, demo::add_level,
              demo::add_collision, demo::add_modes, demo::add_season, demo::add_texts, demo::add_menu_movies})
            add(game);
        return qv_sandbox::GameInMemory(game.archives.at(demo::resident_archive),
                                        game.archives.at(demo::level_archive(demo::first_level)));
    }

    Outcome drive(qv_sandbox::Options race) const {
        // The autopilot is a part of the `ai` options, which may be empty. The race is a copy, so
        // the caller's options stay as they are.
        if (!race.ai) race.ai.emplace();
        race.ai->autopilot = true;
        auto sim = qv_sandbox::Sim::create(game.archives, race);
        if (!sim) throw std::runtime_error(sim.error());
        // At 60 ticks a second, 600 seconds are 36000 ticks.
        constexpr std::uint64_t ten_minutes = 36000;
        while (!sim->outcome() && sim->ticks() < ten_minutes) sim->tick({});
        // Without an outcome after that time value() throws, which fails the test.
        return sim->outcome().value();
    }

    // The order matters: resident refers into game and source is made from resident, and members
    // are initialised in the order of declaration.
    const qv_sandbox::GameInMemory game = demo_game();
    const qv_assets::ark::ArkSource& resident = *game.archives.resident;
    const qv_frontend::ResidentSource source{resident};
    const sandbox::Args args{.slot = 1, .ai = 2, .laps = 1};  // among three, every championship opens the next
};

TEST_F(SeasonTest, CanBePlayedToItsEnd) {
    auto profile = std::make_unique<qv_settings::MemoryStorage>();
    // Taken before the pointer moves into the menu. The storage object itself stays where it is,
    // so the test can read at the end what was saved.
    qv_settings::MemoryStorage& stored = *profile;
    Menu menu =
        Menu::create(source, 0, qv_menu::menu_data(resident), {}, {}, std::make_unique<qv_settings::MemoryStorage>())
            .value();
    auto loaded = qv_menu::load_career(resident, stored).value();
    ASSERT_TRUE(menu.attach_career(source, std::move(loaded.career), std::move(profile)));

    const auto press = [&](Key key) { menu.key(key); };
    press(Key::Accept);  // the title
    press(Key::Accept);  // the season
    const auto& episodes = menu.career()->season().episodes;
    ASSERT_GT(episodes.size(), 1u);
    for (std::size_t episode = 0; episode < episodes.size(); ++episode) {
        ASSERT_EQ(menu.flow().stage(), Stage::Episode);
        press(Key::Accept);
        for (std::size_t event = 0; event < episodes[episode].events.size(); ++event) {
            ASSERT_EQ(menu.flow().stage(), Stage::Event) << episode << " " << event;
            press(Key::Accept);
            // Not every event needs to stop at the choice of a car; where one does, the car
            // already selected is taken.
            if (menu.flow().stage() == Stage::Vehicle) press(Key::Accept);
            const auto choice = menu.selection();
            ASSERT_TRUE(choice) << episode << " " << event;

            const MenuRace race = menu_race(args, resident, menu.career(), *choice);
            menu.finish_race(source, race.entry, drive(race.options));
            EXPECT_EQ(menu.career()->event_state(episode, event).kind, EventState::Finished) << episode << " " << event;
            ASSERT_TRUE(menu.results());
            // Back leaves the results for the list of events and Down goes on to the next; the
            // stage check at the top of the loop depends on both.
            press(Key::Back);
            press(Key::Down);
        }
        press(Key::Back);
        press(Key::Down);
    }
    EXPECT_EQ(menu.career()->finished_episodes(), episodes.size());
    EXPECT_GT(menu.career()->total_credits(), 0);
    EXPECT_EQ(menu.career()->unlocked_cars().size(), 2u);
    // Reads the career anew from the same storage. The test never saves by itself, so the progress
    // must have been stored along the way.
    EXPECT_EQ(qv_menu::load_career(resident, stored)->career.profile(), menu.career()->profile());  // after a restart
}

TEST_F(SeasonTest, RacesFromTheMenusHaveOpponents) {
    const qv_frontend::Choice quick_play{.event = {}, .track = "docks", .vehicle = "coupe_01"};
    const auto race = [&](const sandbox::Args& asked_for) {
        return menu_race(asked_for, resident, nullptr, quick_play).options;
    };
    const qv_sandbox::Options usual = race({.laps = 2});
    EXPECT_EQ(usual.level, "docks");
    EXPECT_EQ(usual.car, "coupe_01");
    EXPECT_EQ(usual.laps, 2u);
    // With neither slot nor opponents asked for, the player gets place 5 and seven opponents.
    // Asked values win, and with no opponents the place is 1.
    EXPECT_EQ(usual.slot, 5u);
    EXPECT_EQ(usual.ai->count, 7u);  // however many places the level has
    EXPECT_FALSE(usual.ai->autopilot);
    EXPECT_EQ(race({.slot = 3, .ai = 2}).slot, 3u);
    EXPECT_EQ(race({.ai = 2}).ai->count, 2u);
    EXPECT_EQ(race({.ai = 0}).slot, 1u);
}

TEST_F(SeasonTest, PlayersStartOnTheLastPlaceOfAShortGrid) {
    const qv_sandbox::GameInMemory small(
        {{"empty", demo::to_bytes("x")}},
        {{"subtracks/b/docks.entities", demo::entities({{.name = "Entity_StartPosition1", .position = {}},
                                                        {.name = "Entity_StartPosition2", .position = {}}})}});
    const auto place = [&](std::uint64_t slot) {
        qv_sandbox::Options race{.level = "docks"};
        // Must match the folder b above, which holds the start positions.
        race.subtrack = 'b';
        race.slot = slot;
        return place_on_grid(small.archives, race);
    };
    EXPECT_EQ(place(1), 1u);
    // The grid has two places, so 5 becomes 2, while 1 is kept.
    EXPECT_EQ(place(5), 2u);
}

}  // namespace
}  // namespace qv_native
