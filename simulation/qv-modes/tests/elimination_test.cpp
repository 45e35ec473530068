/*
 * Runs simulated eliminations of eight racers at constant speeds and checks who goes out, when,
 * and what the player hears on the way. A mode text is parsed into a setup, a session is created
 * from it, and a helper feeds the session one distance per racer for each tick while logging
 * eliminations and sounds. The expected update numbers therefore depend on tick length, speeds and
 * interval together. The last two tests need no race: they call the sound and ranking functions
 * directly with small tables.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <vector>

#include "qv-modes/session.hpp"
#include "qv-modes/sound.hpp"

namespace qv_modes {
namespace {

using session::Session;
using ModeSetup = setup::Setup;  // the tests have a Setup of their own
using sound::Cue;
using testing::ElementsAre;
using testing::Pair;

constexpr float tick = 1.0f / 60;

constexpr const char* elimination_mode =
    "/RaceSetup/Game Mode:\n"
    "\tType = Elimination;\n"
    "/RaceSetup/Logic/Elimination/Time Based:\n"
    "\tEnabled = true;\n"
    "/RaceSetup/Logic/Ranking/Ranking 0:\n"
    "\t'Rank By' = Disqualified;\n"
    "\t'Sort By' = 'Lowest First';\n"
    "/RaceSetup/Logic/Ranking/Ranking 1:\n"
    "\t'Rank By' = 'Distance Raced';\n"
    "\t'Sort By' = 'Highest First';\n"
    "/RaceSetup/Logic/EndGame:\n";
// These bare keys belong to whichever section was opened last, so they only work appended to a
// text that ends in the EndGame header, as elimination_mode does.
constexpr const char* both_ends =
    "\t'End Condition Elimination' = true;\n\t'End Condition Last x Num Player' = true;\n";

// Racer 0 is the player; the others get slower with their number, from 49 m/s for racer 1 to 43
// m/s for racer 7. The mode must be one that Session::create accepts, since the constructor
// dereferences its result.
struct Race {
    Session session;
    std::vector<float> speeds;  // m/s
    std::vector<std::pair<int, std::uint32_t>> out;
    std::vector<std::pair<int, Cue>> cues;
    int update = 0;

    // The player at `player` m/s, the others at 49, 48 and so on.
    Race(const std::string& mode, float player) : session(*Session::create(ModeSetup::parse(mode), 8)), speeds{player} {
        for (int i = 1; i < 8; ++i) speeds.push_back(static_cast<float>(50 - i));
    }

    // Update numbers start at 1 and carry on between calls, so a test may advance in several
    // steps. The loop also stops once the session is over, which leaves update at the final tick.
    void run_to(int last) {
        while (update < last && !session.over()) {
            ++update;
            std::vector<float> progress;
            // The distance comes from the update number instead of a running sum, so rounding does
            // not build up over thousands of ticks: at 50 m/s, update 120 gives 100 m.
            for (const float speed : speeds) progress.push_back(speed * static_cast<float>(update) / 60);
            const std::size_t before = session.eliminated().size();
            session.update(tick, progress);
            for (std::size_t i = before; i < session.eliminated().size(); ++i)
                out.emplace_back(update, session.eliminated()[i]);
            if (session.cue(0) != Cue::None) cues.emplace_back(update, session.cue(0));
        }
    }
};

TEST(Elimination, TakesTheLastRacerOutAfterEachInterval) {
    Race race(std::string(elimination_mode) + both_ends, 50);
    race.run_to(20000);
    // The slowest goes first. The first elimination takes 1862 updates and the later ones 1801 or
    // 1802 each, just over 30 s.
    EXPECT_THAT(race.out, ElementsAre(Pair(1862, 7), Pair(3664, 6), Pair(5465, 5), Pair(7266, 4), Pair(9068, 3),
                                      Pair(10870, 2), Pair(12672, 1)));
    // With both end conditions on, the session ends one update after the last elimination; 12673 /
    // 60 gives the 211.21 s expected below.
    EXPECT_EQ(race.update, 12673);
    EXPECT_THAT(race.session.order(), ElementsAre(0, 1, 2, 3, 4, 5, 6, 7));
    const auto outcome = race.session.outcome();
    EXPECT_NEAR(outcome.time, 211.21, 0.01);
    EXPECT_EQ(outcome.score, -1);
    EXPECT_TRUE(outcome.scores.empty());
}

// Displays round up: the least more than 30 s would show as 31.
TEST(Elimination, AnIntervalNeverHasMoreLeftThanItsTime) {
    Race race(std::string(elimination_mode) + both_ends, 50);
    float most = 0;
    for (int update = 1; update < 12000; ++update) {
        race.run_to(update);
        most = std::max(most, race.session.time_left(0));
    }
    EXPECT_EQ(most, 30);
}

TEST(Elimination, WarnsThePlayerWhoIsLast) {
    Race race(std::string(elimination_mode) + both_ends, 40);
    // The cues from Danger on are 60 updates apart, one per full second: Danger at ten seconds
    // left, then nine beeps that change in three stages.
    race.run_to(1862);
    // A new interval sounds as if somebody had just gone out.
    EXPECT_THAT(race.cues,
                ElementsAre(Pair(1, Cue::Eliminated), Pair(1202, Cue::Danger),  //
                            Pair(1262, Cue::Beep1), Pair(1322, Cue::Beep1), Pair(1382, Cue::Beep1),
                            Pair(1442, Cue::Beep1), Pair(1502, Cue::Beep2), Pair(1562, Cue::Beep2),
                            Pair(1622, Cue::Beep2), Pair(1682, Cue::Beep3), Pair(1742, Cue::Beep3), testing::_));
    EXPECT_THAT(race.out, ElementsAre(Pair(1862, 0)));
    EXPECT_TRUE(race.session.finished(0));
    // Seven racers are still in, so going out finishes the player but not the session.
    EXPECT_FALSE(race.session.over());
}

TEST(Elimination, EndsWhenOneRacerIsLeftWhateverTheEndConditionsAre) {
    // Without the last-player condition the session ends in the very update of the last
    // elimination, 12672, one earlier than with both.
    for (const char* end : {"", "\t'End Condition Elimination' = true;\n"}) {
        Race race(std::string(elimination_mode) + end, 50);
        race.run_to(20000);
        EXPECT_TRUE(race.session.over()) << end;
        EXPECT_EQ(race.update, 12672) << end;
        EXPECT_THAT(race.session.order(), ElementsAre(0, 1, 2, 3, 4, 5, 6, 7)) << end;
    }
}

TEST(Elimination, IsOnlyRunByTheClock) {
    const std::string mode = elimination_mode;
    EXPECT_TRUE(Session::create(ModeSetup::parse(mode), 2));
    EXPECT_FALSE(Session::create(ModeSetup::parse(mode), 1)) << "it would be won in its first tick";
    // Sections may be named with or without the RaceSetup prefix and a later value replaces an
    // earlier one, so each of these texts changes one setting of a mode that is otherwise
    // accepted.
    for (const char* other : {"/Logic/Elimination/Position Based:\n\tEnabled = true;\n",
                              "/Logic/Elimination:\n\t'Lapped Car Elimination Enabled' = true;\n",
                              "/Logic/Elimination/Time Based:\n\tEnabled = false;\n", "/Game Mode:\n\tType = Race;\n"})
        EXPECT_FALSE(Session::create(ModeSetup::parse(mode + other), 8)) << other;
}

TEST(Elimination, CuesFullSeconds) {
    struct Case {
        float previous, left;
        bool in_zone;
        Cue cue;
    };
    // A cue needs a step across a full second: 5.01 to 4.99 has one, 4.9 to 4.8 has none. A jump
    // from 0 to 30 is a new interval and sounds like an elimination, except for a racer in the
    // zone.
    const Case cases[] = {
        {10.2f, 9.9f, true, Cue::Danger},   {10.2f, 9.9f, false, Cue::None}, {5.01f, 4.99f, false, Cue::Counter},
        {5.01f, 4.99f, true, Cue::Beep2},   {0, 30, false, Cue::Eliminated}, {0, 30, true, Cue::None},
        {0.01f, 0, false, Cue::Eliminated}, {4.9f, 4.8f, true, Cue::None},
    };
    for (const auto& [previous, left, in_zone, cue] : cases)
        EXPECT_EQ(sound::cue(previous, left, in_zone), cue) << previous << " to " << left;
}

TEST(Ranking, GoesOnToTheNextCriterionWhereRacersAreEqual) {
    const rank::Criterion by_looks{rank::Key::TugOfWar, true}, by_score{rank::Key::Score, true},
        by_time{rank::Key::TotalRaceTime, false};
    // All tie on the first criterion. Racer 2 leads with a score of 6, then racers 1 and 3 beat
    // racer 0 with a time of 7 against 9; equal in everything, they stay in index order.
    const rank::RankStats racers[] = {{0, 9, 5}, {0, 7, 5}, {0, 8, 6}, {0, 7, 5}};
    EXPECT_THAT(rank::order(std::vector{by_looks, by_score, by_time}, racers), ElementsAre(2, 1, 3, 0));
    EXPECT_THAT(rank::order({}, racers), ElementsAre(0, 1, 2, 3));
}

}  // namespace
}  // namespace qv_modes
