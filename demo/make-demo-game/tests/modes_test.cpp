/*
 * Plays through the rules of the demo season without a screen: mode files, track overlays, the
 * career and its rewards. The DemoModes fixture adds modes and season to a Game and reads their
 * texts straight from the resident archive's entries, without writing an archive. The first test
 * follows each event of the first episode to its mode file and overlay and tries what that kind of
 * mode needs. The others check the form of the files and win the six events in order to see what
 * the career opens.
 */
#include <gmock/gmock.h>

#include <set>
#include <string>

#include "make-demo-game/content/content.hpp"
#include "qv-base/text.hpp"
#include "qv-career/career.hpp"
#include "qv-career/data.hpp"
#include "qv-career/finish.hpp"
#include "qv-modes/heli.hpp"
#include "qv-modes/run.hpp"
#include "qv-modes/session.hpp"
#include "qv-modes/timetrial.hpp"

namespace demo {
namespace {

using qv_modes::setup::Kind;
using ModeSetup = qv_modes::setup::Setup;

class DemoModes : public testing::Test {
protected:
    DemoModes() {
        add_modes(game_);
        add_season(game_);
    }

    // Gives the contents of the first entry with exactly this path. A missing one is reported as a
    // failure and gives an empty text, so the test goes on and later checks may fail as well. The
    // lookup by [] may add an archive to the map, which is why this is not const.
    std::string text(const std::string& path) {
        for (const ArchiveEntry& entry : game_.archives[resident_archive])
            if (entry.path == path) return {entry.contents.begin(), entry.contents.end()};
        ADD_FAILURE() << path << " is missing";
        return {};
    }
    ModeSetup setup(const std::string& path) { return ModeSetup::parse(text(path)); }

    Game game_;
};

TEST_F(DemoModes, CanAllBePlayedInTheFirstEpisode) {
    const auto season = qv_career::data::Season::parse(text("ui/logic/season.xml"));
    ASSERT_EQ(season.episodes.size(), 2u);
    // A set, so two events of the same kind count once in the final check.
    std::set<Kind> kinds;
    for (const qv_career::data::Event& event : season.episodes[0].events) {
        const ModeSetup mode = setup(qv_modes::setup::file_of(event.game_mode));
        const auto kind = mode.kind();
        ASSERT_TRUE(kind) << event.game_mode;
        // The kind is found in two ways, from the contents of the mode file and from the name in
        // the season, and the two must agree.
        EXPECT_EQ(kind, qv_modes::setup::kind_of_season_mode(event.game_mode)) << event.game_mode;
        kinds.insert(*kind);

        // Overlays belong to the event's track and subtrack, so each event loads its own even when
        // it shares a mode with another.
        const ModeSetup overlay = setup(qv_modes::timetrial::overlay_path(event.track, event.sub_track, 1));
        qv_math::ModeRandom random;
        switch (*kind) {
            case Kind::Race:
                EXPECT_EQ(event.kind, qv_career::data::Event::Championship);
                break;
            case Kind::Elimination:
                EXPECT_TRUE(qv_modes::session::Session::create(mode, 8));
                break;
            case Kind::TimeTrial:
                EXPECT_TRUE(qv_modes::timetrial::time_to_beat(overlay));
                EXPECT_TRUE(qv_modes::timetrial::spread_curve(overlay));
                EXPECT_TRUE(qv_modes::timetrial::randomness(overlay));
                break;
            case Kind::Survival: {
                const auto places = qv_modes::survival::PlaceTables::from_overlay(overlay);
                ASSERT_TRUE(places);
                // Each side generates its own table, so the entry at 1 has to beat the entry at 7
                // across separate draws as well.
                EXPECT_GT(places->generate(0, random)[1], places->generate(0, random)[7]);
                const ModeSetup truck = setup("gamelogic/nemesis/trucktemplate.params");
                EXPECT_EQ(qv_modes::convoy::TruckSpeedConfig::from_template(truck).drive, 55);
                EXPECT_TRUE(qv_modes::run::Survival::create(mode, truck, 1000, 0, {}));
                break;
            }
            case Kind::AirStrike:
                EXPECT_TRUE(qv_modes::heli::StrikeTable::from_overlay(overlay));
                break;
            case Kind::AirRevenge: {
                EXPECT_TRUE(qv_modes::heli::revenge_times(overlay, 0, random));
                // The mode file names its helicopter. The name is put in lower case to match the
                // path, and no ending is added, so it must bring its own.
                const std::string name(mode.get("Nemesis", "Selection0").value());
                const ModeSetup helicopter = setup("gamelogic/nemesis/" + qv_base::ascii_lower(name));
                EXPECT_TRUE(qv_modes::heli::DamageConfig::from_template(helicopter).destroyable);
                break;
            }
            case Kind::Other:
                // Other has no rules to try here, so an event that ends up with it is a fault in
                // the content.
                ADD_FAILURE() << event.game_mode;
        }
    }
    // One for each kind handled above apart from Other, so the first episode has to offer them
    // all.
    EXPECT_EQ(kinds.size(), 6u);
}

TEST_F(DemoModes, AreFoundByWhatTheyHold) {
    for (const char* path :
         {"gamelogic/gamemodes/quickrace.params", "gamelogic/tracks/downtown/params/racesetupoverlay_a.params"}) {
        EXPECT_TRUE(text(path).starts_with("!directory: /"));
        // The lower bound is included and the upper is not: 3000 bytes pass, 95000 do not.
        EXPECT_GE(text(path).size(), 3000u);
        EXPECT_LT(text(path).size(), 95000u);
    }
    EXPECT_THAT(text("gamelogic/gamemodes/quickrace.params"), testing::HasSubstr("Type = Race;"));
}

TEST_F(DemoModes, MakeACareerThatMovesOn) {
    using namespace qv_career;
    // One career is carried through the whole loop, so each race builds on the results of those
    // before it.
    career::Career career(data::Season::parse(text("ui/logic/season.xml")), profile::Profile::named("Player"));
    career.boards = records::Boards::parse(text("ui/network/leaderboard_def.xml"));
    const career::Outcome won{.order = {0, 1, 2, 3, 4, 5, 6, 7}, .time = 60};
    for (std::size_t event = 0; event < 6; ++event) {
        const auto summary = finish::finish_race(career, {.event = {{0, event}}}, won);
        EXPECT_EQ(summary.reward.credits, 500);
        EXPECT_TRUE(summary.board) << event;
        // Winning events 0 to 4 must open nothing yet; the sixth win, at index 5, opens the next
        // episode.
        EXPECT_EQ(summary.opened_episode.has_value(), event == 5);
    }
    // ElementsAre checks the order too: the first car comes before the second, and no third may be
    // there.
    EXPECT_THAT(career.unlocked_cars(), testing::ElementsAre(first_car, second_car));
    // The vehicle database must list the same cars in the same order, so nothing is left locked
    // after the six wins.
    EXPECT_EQ(data::car_ids(text("vehicles/vehicledatabase.xml")), career.unlocked_cars());
    EXPECT_EQ(data::Catalog::parse(text("ui/logic/trackfiltration.xml")).single_player.size(), 6u);
    EXPECT_EQ(data::DcbInfo::parse(text("ui/logic/seasondcbinfo.params")).per_episode.size(), 12u);
}

}  // namespace
}  // namespace demo
