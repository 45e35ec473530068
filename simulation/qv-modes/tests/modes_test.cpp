/*
 * Checks the rules of the time trial, wrecks, the survival run and the helicopter modes by feeding
 * them small inputs tick by tick and comparing states, scores and finishing orders. Settings come
 * from short mode, template and overlay texts, often completed by appending keys to a shared text
 * whose last section is still open. Random draws use fixed seeds, so both the values and the
 * number of draws are part of what is tested. In the result tables slot 0 belongs to the player
 * and slots 1 to 7 to the opponents.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <string>

#include "qv-modes/heli.hpp"
#include "qv-modes/run.hpp"
#include "qv-modes/timetrial.hpp"
#include "qv-modes/wreck.hpp"

namespace qv_modes {
namespace {

using ModeSetup = setup::Setup;  // the tests have a Setup of their own
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

constexpr float tick = 1.0f / 60;

TEST(TimeTrial, DrawsSevenTimes) {
    qv_math::ModeRandom random{0x5EED1234};
    // With a spread of 14 the opponents after the first lie 3, 5, 7, 9, 11 and 13 s behind the
    // base, plus up to 2 s of chance: a first draw of 0.292 gives 100 + 3 + 0.584. The base time
    // itself takes no draw.
    EXPECT_THAT(timetrial::ai_times(100, 14, 2, random),
                Pointwise(FloatNear(0.001f), {-1.0, 100.0, 103.584, 106.592, 107.135, 110.572, 112.016, 114.997}));

    // Without randomness the bare steps remain. A time of 104 is behind 100 and 103 only, hence
    // place 2 counted from zero.
    const timetrial::TimeTable times = timetrial::ai_times(100, 14, 0, random);
    EXPECT_THAT(times, ElementsAre(-1, 100, 103, 105, 107, 109, 111, 113));
    EXPECT_EQ(timetrial::place(104, times), 2u);
    EXPECT_THAT(timetrial::order(104, times), ElementsAre(1, 2, 0, 3, 4, 5, 6, 7));
    EXPECT_THAT(timetrial::order(100, times), ElementsAre(0, 1, 2, 3, 4, 5, 6, 7)) << "a tie goes to the player";
}

TEST(TimeTrial, ReadsTheOverlayOfItsTrack) {
    EXPECT_EQ(timetrial::overlay_path("Dam", "A", 1), "gamelogic/tracks/dam/params/racesetupoverlay_a.params");
    EXPECT_EQ(timetrial::overlay_path("Dam", "A", 2), "gamelogic/tracks/dam/params/racesetupoverlay_a2.params");

    const ModeSetup overlay = ModeSetup::parse(
        "/RaceSetupOverlay/DCB/TimeTrial:\n"
        "\t'000;Time difference for last AI vs DCB' = [0 10];\n"
        "\t'000;Time difference for last AI vs DCB_AbscissaMax' = 2;\n"
        "\t'002;Time to beat in Season Mode (in seconds)' = 83.5;\n");
    // The two points are spread over 0 to 2, the AbscissaMax, so 0.5 gives 10 * 0.5 / 2 = 2.5.
    // Outside that range the curve holds its end values.
    const auto spread = timetrial::spread_curve(overlay);
    ASSERT_TRUE(spread);
    EXPECT_EQ(spread->eval(-1), 0);
    EXPECT_EQ(spread->eval(0.5f), 2.5f);
    EXPECT_EQ(spread->eval(3), 10);
    EXPECT_EQ(timetrial::time_to_beat(overlay), 83.5f);
    EXPECT_EQ(timetrial::randomness(overlay), std::nullopt);
}

// The first update in which a player who stays wrecked is put back on the track.
int restart_of_wreck(wreck::Wreck& wreck, wreck::WreckInput input) {
    for (int update = 1; update < 1000; ++update)
        if (wreck.update(input).due) return update;
    // Zero stands for never, which cannot be mistaken for a result because updates count from 1.
    return 0;
}

TEST(Wreck, LastsAsLongAsItsShot) {
    // The restart comes at update 182, about 3 s, for each of these wreck times, so the setting
    // does not move it here.
    for (const char* seconds : {"0", "1", "10"}) {
        const ModeSetup setup =
            ModeSetup::parse("/WreckSequence:\n\t'Wreck time in seconds' = " + std::string(seconds) +
                             ";\n\t'Wreck time scale for Position 1' = 1;\n");
        wreck::Wreck wreck{wreck::WreckTimes::from_setup(setup)};
        const wreck::WreckInput wrecked{.dt = tick, .wrecked = true, .human = true};
        EXPECT_EQ(restart_of_wreck(wreck, wrecked), 182) << seconds;

        const wreck::WreckInput driving{.dt = tick, .human = true};
        EXPECT_EQ(wreck.update(driving).state, wreck::Rider::Restarting);
        // Counts the updates flagged as in restart until the rider drives again. Exactly one is
        // expected, and the camera must be idle by then.
        int safe_ticks = 0;
        while (wreck.rider.state != wreck::Rider::Driving) safe_ticks += wreck.update(driving).in_restart;
        EXPECT_EQ(safe_ticks, 1);
        EXPECT_EQ(wreck.camera.state, wreck::Camera::Idle);
    }
}

TEST(Wreck, EndsAtOnceBelowTheLevelAndForGoodWithoutLives) {
    wreck::Wreck wreck;
    // This height alone makes the restart due in the first update, with no wait for the wreck to
    // run its course.
    wreck::WreckInput input{.dt = tick, .height = -201, .wrecked = true, .human = true};
    EXPECT_EQ(restart_of_wreck(wreck, input), 1);
    // Once the rider may finish and is in the zone, finishing wins over restarting: the rider is
    // still wrecked below the level, yet nothing is due any more.
    input.rider_in_zone = input.rider_may_finish = true;
    EXPECT_EQ(wreck.update(input).state, wreck::Rider::Finished);
    EXPECT_FALSE(wreck.update(input).due);
}

TEST(Rider, StandsStillInAPauseAndDoesNotComeBackOnceGone) {
    wreck::Rider rider{.state = wreck::Rider::Restarted, .in_restart = true};
    // A pause keeps the state but clears the restart flag, so the flag does not outlast the update
    // that set it.
    rider.step(tick, {.is_paused = true});
    EXPECT_EQ(rider.state, wreck::Rider::Restarted);
    EXPECT_FALSE(rider.in_restart);
    // Leaving is reported by a return value of 1. After that Gone is final: even a wreck with a
    // restart due returns 0 and changes nothing.
    EXPECT_EQ(rider.step(tick, {.has_left = true}), 1);
    EXPECT_EQ(rider.step(tick, {.wrecked = true, .due = true}), 0);
    EXPECT_EQ(rider.state, wreck::Rider::Gone);
}

TEST(Wreck, TimesDependOnThePlace) {
    // Places count from zero, so place 1 takes the scale 2 and a human waits 3 * 2 = 6 s. At place
    // 8 the computer's 5 s stay unscaled.
    const wreck::WreckTimes times{.position_scale = {1, 2}, .wreck_time = 3, .ai_wreck_time = 5};
    EXPECT_EQ(times.time(1, wreck::Driver::Human), 6);
    EXPECT_EQ(times.time(8, wreck::Driver::Computer), 5);
    // Force beats hold, and it also beats the clock, as 1 s is well short of the 6 s for this
    // place.
    EXPECT_TRUE(wreck::human_due(times, 1, 1, {.is_held = true, .is_forced = true}));
    // The computer's limit at place 1 is 5 * 2 = 10 s and has to be exceeded: exactly 10 is not
    // yet timed out.
    EXPECT_FALSE(wreck::timed_out(times, wreck::Driver::Computer, 1, 10, {}));
    EXPECT_TRUE(wreck::timed_out(times, wreck::Driver::Computer, 1, 10.1f, {}));
}

TEST(AiGate, OpensOnceEveryWaitIsOver) {
    wreck::AiGate gate;
    const wreck::AiGate::Config config{.near_distance = 10, .patience = 0.04f, .waits_nearby = true};
    // Every other condition is already met, so the distance of 5, below the near distance of 10,
    // is what keeps the gate shut at first.
    wreck::AiGate::Input input{
        .distance = 5, .may_wait = true, .open = true, .nearby = true, .ready = true, .impatient = true};
    EXPECT_FALSE(gate.update(config, input, tick));
    input.distance = 10;
    // At exactly the near distance only patience is left to wait for. Two ticks make 0.033 s and
    // three make 0.05 s, the first total above 0.04, so three calls refuse and the fourth opens.
    int waited = 0;
    while (!gate.update(config, input, tick)) ++waited;
    EXPECT_EQ(waited, 3);

    // The two differ in kind alone: with the same value, kind 2 shuts the gate again and kind 1
    // does not.
    const wreck::AiGate::Other close{.kind = 2, .value = 0.2f}, harmless{.kind = 1, .value = 0.2f};
    input.others = {&close, 1};
    EXPECT_FALSE(gate.update(config, input, tick));
    input.others = {&harmless, 1};
    EXPECT_TRUE(gate.update(config, input, tick));
}

// The text ends inside the DistanceRaced section, so a key appended to it lands there and replaces
// the earlier value.
constexpr const char* survival_mode =
    "/RaceSetup/Logic/Lives:\n"
    "\tEnabled = true;\n"
    "\t'Show DNF If Out Of Lives' = true;\n"
    "/RaceSetup/Logic/Lives/Sudden Death:\n"
    "\t'Disable Component When Countdown Time Left' = true;\n"
    "\t'Maximum Sudden Death Duration' = 10;\n"
    "/RaceSetup/Logic/Countdown:\n"
    "\tEnabled = true;\n"
    "\t'Initial Countdown' = 60;\n"
    "/RaceSetup/Logic/Countdown/Truck Overtake:\n"
    "\tEnabled = true;\n"
    "\t'Time Increase Per Overtake' = 10;\n"
    "\t'Percentage Time Award Reduction' = 0.9;\n"
    "\t'Round time up to nearest' = 5;\n"
    "/RaceSetup/Scoring/TrucksOvertaken:\n"
    "\t'Enabled (Score)' = true;\n"
    "\t'Base Value' = 1000;\n"
    "\t'Per Overtake Increase (multiple of base value)' = 0.5;\n"
    "/RaceSetup/Scoring/DistanceRaced:\n"
    "\t'Enabled (Score)' = true;\n"
    "\t'Earn X Score' = 10;\n"
    "\t'Every Y Meters' = 100;\n";

// Distance follows from the update number at 50 m/s, while time advances by dt per call. Tests
// must pass consecutive numbers, or the two drift apart.
run::SurvivalInput drive(int update) {
    return {.dt = tick, .distance = 50 * static_cast<float>(update) / 60, .speed = 111.85f};
}

TEST(Survival, ScoresTrucksAndDistance) {
    const float distances[] = {100, 250, 400};
    auto survival = run::Survival::create(ModeSetup::parse(survival_mode), {}, 2000, 0, distances);
    ASSERT_TRUE(survival);
    std::vector<int> overtakes;
    for (int update = 1; update <= 1800; ++update)
        if (survival->update(drive(update)) > 0) overtakes.push_back(update);
    // The trucks move on while being chased: the first starts at 100 m but is passed at update
    // 167, when the player is at about 139 m.
    EXPECT_THAT(overtakes, Pointwise(FloatNear(1), {167, 514, 1008}));
    // The trucks pay 1000, 1500 and 2000, each half a base value more than the one before. The
    // other 140 points are for distance, at 10 per 100 m.
    EXPECT_EQ(survival->score, 4640);
    EXPECT_EQ(survival->awards, 3);
    EXPECT_EQ(survival->last_award, 2000);
    // Thirty seconds have gone and three overtakes have each paid 10 s. The reduction makes them
    // 10, 9 and 8.1, but rounding up to a multiple of 5 restores 10 each time.
    EXPECT_NEAR(survival->countdown.left, 60, 0.01);

    // The player's own 4640 replaces the value in slot 0. Opponent 2 has the same score and is
    // ranked behind the player.
    const auto outcome = survival->outcome({0, 9000, 4640, 4000, 8000, 100, 200, 300});
    EXPECT_THAT(outcome.order, ElementsAre(1, 4, 0, 2, 3, 7, 6, 5));
    EXPECT_THAT(outcome.scores, ElementsAre(4640, 9000, 4640, 4000, 8000, 100, 200, 300));
    EXPECT_NEAR(outcome.time, 30, 0.01);
}

TEST(Survival, EndsWhenSuddenDeathHasLastedItsTime) {
    // With no trucks there are no time awards: the countdown runs out at 60 s, sudden death
    // starts, and its limit of 10 s ends the run at 70 s.
    auto survival = run::Survival::create(ModeSetup::parse(survival_mode), {}, 2000, 0, {});
    for (int update = 1; !survival->finished() && update < 6000; ++update) survival->update(drive(update));
    ASSERT_TRUE(survival->sudden_started);
    EXPECT_NEAR(*survival->sudden_started, 60, 0.05);
    EXPECT_NEAR(survival->elapsed, 70, 0.05);
    EXPECT_TRUE(survival->lives.dnf);
}

TEST(Survival, CountsWrecksAsLivesOnlyInSuddenDeath) {
    auto survival = run::Survival::create(ModeSetup::parse(survival_mode), {}, 2000, 0, {});
    // A wreck takes two updates, one in the wrecked state and one out of it again, so the caller
    // has to skip a number: updates 1 and 2 are used here and the loop goes on from 3.
    const auto wreck_once = [&](int update) {
        run::SurvivalInput input = drive(update);
        input.wreck_state = 1;
        survival->update(input);
        survival->update(drive(update + 1));
    };
    wreck_once(1);
    // The last of these updates is at 3609 / 60 = 60.15 s, just after the countdown of 60 s, so
    // the first wreck falls before sudden death and the second inside it.
    for (int update = 3; update < 3610; ++update) survival->update(drive(update));
    EXPECT_EQ(survival->lives.left, 3);
    wreck_once(3610);
    EXPECT_EQ(survival->lives.left, 2);
}

TEST(Survival, NeedsLivesAndACountdown) {
    // Lives are enabled but there is no countdown section, which is enough for create to return
    // nothing.
    const ModeSetup lives = ModeSetup::parse("/Logic/Lives:\n\tEnabled = true;\n");
    EXPECT_FALSE(run::Survival::create(lives, {}, 2000, 0, {}));
}

TEST(Survival, SurvivesATrackWithoutLengthAndStepsOfNothing) {
    const float distances[] = {100};
    // Both the track length and the distance step are zero here, values that would otherwise be
    // divisors; the run has to come out with zeros instead of failing.
    const ModeSetup mode = ModeSetup::parse(std::string(survival_mode) + "\t'Every Y Meters' = 0;\n");
    auto survival = run::Survival::create(mode, {}, 0, 0, distances);
    for (int update = 1; update < 100; ++update) survival->update(drive(update));
    EXPECT_EQ(survival->score, 0);
    EXPECT_EQ(survival->convoy.trucks[0].pos, 0);
}

TEST(Survival, SurvivesATemplateThatTakesMoreLevelsThanCanBeCounted) {
    // 9e9 does not fit in 32 bits, so the number of levels to lose has to be limited before it is
    // counted.
    const ModeSetup trucks = ModeSetup::parse(
        "/GameLogic/Nemesis/TruckTemplate/cNemesisLevelComponent/Player Wrecked:\n"
        "\t'Levels To Lose When Player Wrecked' = 9e9;\n");
    const float distances[] = {100, 250, 400};
    auto survival = run::Survival::create(ModeSetup::parse(survival_mode), trucks, 2000, 0, distances);
    for (int update = 1; update < 1800; ++update) {
        run::SurvivalInput input = drive(update);
        // One update in 300 is a wreck, six in all. However many levels each may take, the total
        // stays at the number gained.
        input.wreck_state = update % 300 == 299 ? 1 : 0;
        survival->update(input);
    }
    EXPECT_EQ(survival->levels_lost, 3);  // of three that were overtaken
}

TEST(Countdown, PaysEveryOvertakeAtTheRateOfTheLast) {
    survival::Countdown countdown(
        {.enabled = true, .initial = 100, .overtake = true, .per_overtake = 100, .reduction = 0.5f, .round_to = 10});
    // All three overtakes are paid at that last rate: 100 + 3 * 30 = 190.
    countdown.update({.overtakes = 3, .running = true});  // 100 * 0.5 * 0.5 = 25, rounded up to 30
    EXPECT_EQ(countdown.left, 190);
    // A negative count must not take time away.
    countdown.update({.overtakes = -1, .running = true});
    EXPECT_EQ(countdown.left, 190);
    // A step longer than the time left stops at zero, and a suppressed overtake does not bring the
    // countdown back from there.
    countdown.update({.dt = 200, .running = true});
    EXPECT_EQ(countdown.left, 0);
    countdown.update({.overtakes = 1, .running = true, .suppress = true});
    EXPECT_EQ(countdown.left, 0);
}

TEST(Convoy, CountsATruckOncePerSecondAndOnlyInOrder) {
    const float distances[] = {100, 300, 500};
    convoy::TruckSpeedConfig standing;
    // Trucks that stand still keep their starting distances, so the positions below can be chosen
    // relative to them.
    standing.drive = 0;
    convoy::Convoy convoy(1000, 0, distances, standing);
    // Moves the player from 15 m before a truck to 2 m past it in two steps of a second each, and
    // returns what the second step counted.
    const auto drive_past = [&](float truck) {
        convoy.update(1, truck - 15, 0, 1, false);
        const auto overtakes = convoy.update(1, truck + 2, 0, 1, false);
        return std::pair(overtakes.in_order, overtakes.out_of_order);
    };
    // The truck at 300 m is not next while the one at 100 m is still ahead in the sequence, so it
    // counts as out of order. Passed again after that one, it is in order.
    EXPECT_EQ(drive_past(300), std::pair(0u, 1u));
    EXPECT_EQ(drive_past(100), std::pair(1u, 0u));
    EXPECT_EQ(drive_past(300), std::pair(1u, 0u));
    EXPECT_EQ(convoy.last, 1);

    convoy.update(1, 285, 0, 1, false);
    // The repeat below comes only 0.2 s after this overtake and is ignored; the passes above were
    // at least a second apart.
    EXPECT_EQ(convoy.update(0.1f, 302, 0, 1, false).out_of_order, 1u);
    convoy.update(0.1f, 285, 0, 1, false);
    EXPECT_EQ(convoy.update(0.1f, 302, 0, 1, false).out_of_order, 0u) << "again within a second";
}

TEST(Convoy, ReadsItsTemplate) {
    const ModeSetup truck = ModeSetup::parse(
        "/GameLogic/Nemesis/TruckTemplate/cNemesisThrowDebrisComponent/Barrels/Number To Throw:\n"
        "\t'Initial Amount' = 2;\n\t'Increase Rate (per overtake)' = 0.5;\n\tMaximum = 4;\n"
        "/GameLogic/Nemesis/TruckTemplate/cNemesisTruckAIComponent:\n\t'Drive Speed' = 80;\n");
    const auto barrels = convoy::Pool::from_template(truck, "Barrels");
    // The first overtake throws the initial 2 and each further one adds 0.5, so the third gives 2
    // + 2 * 0.5 = 3. A huge count stops at the maximum of 4.
    EXPECT_EQ(barrels.number_to_throw(1), 2);
    EXPECT_EQ(barrels.number_to_throw(3), 3);
    EXPECT_EQ(barrels.number_to_throw(4000000000), 4);

    const auto speeds = convoy::TruckSpeedConfig::from_template(truck);
    EXPECT_EQ(truck_speed(speeds, convoy::Mode::SpeedUp, -5, 0.5f, false), 40);
    EXPECT_EQ(truck_speed(speeds, convoy::Mode::SlowDown, 0, 0.5f, false), 48);
    EXPECT_EQ(truck_speed(speeds, convoy::Mode::Drive, 0, 0.5f, true), 92);
}

// Writes eight scores, 8000 for player 1 down to 1000 for player 8. Keys count up from first
// behind two fixed zeros, so first may be at most 2 to keep them at three digits. The section is
// left open for the caller to add more keys.
std::string score_table(const char* section, const char* name, int first) {
    std::string text = std::string("/RaceSetupOverlay/DCB/") + section + ":\n";
    for (int player = 1; player <= 8; ++player)
        text += "\t'00" + std::to_string(first + player - 1) + ";" + name + " Score for player " +
                std::to_string(player) + "' = " + std::to_string(9000 - 1000 * player) + ";\n";
    return text;
}

TEST(Survival, DrawsTheScoresOfTheOpponents) {
    // The episode key follows the second table directly and so belongs to it: episode 3 takes
    // Scores2, any other Scores1. Without a first table the overlay is refused.
    const std::string tables = score_table("Survival/Scores2", "Survival", 1) +
                               "\t'000;Episode where this scores apply' = 3;\n" +
                               "/RaceSetupOverlay/DCB/Survival:\n\t'000;Survival max randomness (in points)' = 0;\n";
    const std::string complete = score_table("Survival/Scores1", "Survival", 1) + tables;
    auto places = survival::PlaceTables::from_overlay(ModeSetup::parse(complete));
    ASSERT_TRUE(places);
    EXPECT_FALSE(survival::PlaceTables::from_overlay(ModeSetup::parse(tables)));

    // Only slot 1 matters: its 1050 must come out of generate rounded to 1000.
    places->scores1 = {1, 1050, 1, 1, 1, 1, 1, 1};
    qv_math::ModeRandom random{7};
    EXPECT_THAT(places->generate(3, random), ElementsAre(0, 7000, 6000, 5000, 4000, 3000, 2000, 1000));
    EXPECT_EQ(places->generate(4, random)[1], 1000);

    places->randomness = 100;
    random.state = 0x5EED1234;
    places->scores1.fill(1000);  // the draws of the time trial above: 0.292, 0.796, 0.067, 0.786 ...
    EXPECT_THAT(places->generate(4, random), ElementsAre(0, 1000, 1000, 1000, 1000, 1000, 1000, 1000));
    // A second generator with the same seed proves that one call takes exactly seven draws, one
    // per opponent. A change in that number would shift everything drawn later.
    qv_math::ModeRandom again{0x5EED1234};
    for (int draw = 0; draw < 7; ++draw) again.next();
    EXPECT_EQ(random, again);

    EXPECT_EQ(survival::round_score(-250, 100), -200);
    // A score too large for 32 bits becomes the smallest 32-bit integer, not the largest.
    EXPECT_EQ(survival::round_score(3e9f, 10), -2147483648.0f);
}

constexpr const char* helicopter =
    "/GameLogic/Nemesis/HelicopterSurvival/cNemesisPlayerTriggerableComponent:\n"
    "\tHelicopterLife = 16;\n\tIsDestroyable = true;\n";

TEST(Helicopter, IsDestroyedByFourShotsOfLevelTwo) {
    heli::Session session(true, {}, ModeSetup::parse(helicopter));
    std::vector<float> health;
    for (int shot = 0; shot < 4; ++shot) {
        // The mark has to be set anew for every shot. A marked hit takes 4 of the 16 lives, hence
        // steps of 0.25, while the repeated hit after it takes nothing.
        session.mark_level_two();
        health.push_back(session.update({.dt = tick, .hits = 1}).health);
        session.update({.dt = tick, .hits = 1});  // the same shot again
    }
    EXPECT_THAT(health, ElementsAre(0.75f, 0.5f, 0.25f, 0.0f));
    EXPECT_TRUE(session.destroyed);
}

TEST(Helicopter, ShowsItsDamageInStages) {
    heli::Session session(false, {}, ModeSetup::parse(helicopter));
    std::vector<int> stages;
    // Each plain hit takes one life. Stages change after every fourth: health 0.75 is still stage
    // 0, and the fifth hit begins stage 1.
    for (int hit = 1; hit <= 16; ++hit) {
        const auto status = session.update({.dt = tick, .hits = 1});
        stages.push_back(status.stage);
        EXPECT_EQ(status.destroyed_now, hit == 16);
    }
    EXPECT_THAT(stages, ElementsAre(0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3));
}

TEST(Helicopter, SurvivesATemplateWhoseHitsMendIt) {
    heli::Session session(
        true, {}, ModeSetup::parse(std::string(helicopter) + "\tDamageForLevelOnePowerplay = -9000000000.0;\n"));
    heli::HeliStatus status;
    // Negative damage would raise the health, but it stays capped at 1, and stage -1 means no
    // damage shown.
    for (int hit = 0; hit < 3; ++hit) status = session.update({.dt = tick, .hits = 1});
    EXPECT_EQ(status.health, 1);
    EXPECT_EQ(status.stage, -1);
}

TEST(Helicopter, IsWorthLessTheLongerItLives) {
    // Damage pays 50 once. After 1 s of the 2 s fade the value is halfway between 1000 and 500, so
    // the destruction pays 750.
    heli::DestroyedScore score{.high = 1000, .low = 500, .fade = 2, .damaged = 50, .enabled = true};
    EXPECT_EQ(score.update(0.5f, 0, true).damaged, 50);
    EXPECT_EQ(score.update(0.5f, 0, true).damaged, 0);
    EXPECT_EQ(score.update(0.5f, 1, true).destroyed, 750);
    EXPECT_FALSE(score.update(0.5f, 1, false).was_destroyed);
}

constexpr const char* helicopter_mode =
    "/Logic/Lives:\n\tEnabled = true;\n\t'Starting Number of Lives' = 1;\n"
    "/Logic/EndGame:\n\t'End Condition Lives' = true;\n\t'End Condition Nemesis Destroyed' = true;\n"
    "\t'Wait Time Before Ending Game' = 0.5;\n";
constexpr std::array<float, 8> revenge_table = {-1, 60, 70, 80, 90, 100, 110, 120};

TEST(AirRevenge, IsWonByDestroyingTheHelicopterOnly) {
    heli::Session lost(true, ModeSetup::parse(helicopter_mode), ModeSetup::parse(helicopter));
    // The only life is lost at update 1200, 20 s in, and the wait of 0.5 s before the end makes
    // 20.5 s. A loser gets a negative time and the last place.
    for (int update = 1; !lost.finished() && update < 6000; ++update)
        lost.update({.dt = tick, .wreck_state = update < 1200 ? 0u : 2u});
    ASSERT_TRUE(lost.finished());
    EXPECT_NEAR(lost.elapsed, 20.5, 0.1);
    EXPECT_THAT(lost.finish(revenge_table).order, ElementsAre(1, 2, 3, 4, 5, 6, 7, 0));
    EXPECT_LT(lost.finish(revenge_table).time, 0);

    heli::Session won(true, ModeSetup::parse(helicopter_mode), ModeSetup::parse(helicopter));
    while (!won.finished()) won.update({.dt = tick, .hits = won.elapsed < 20 ? 0 : 16});
    EXPECT_EQ(won.finish(revenge_table).order.front(), 0u);
    EXPECT_NEAR(won.finish(revenge_table).time, 20.5, 0.1);
}

// This mode has no countdown, so sudden death begins at once: 5 s of it and the 0.5 s wait give
// 5.5 s. The limit of 60 s only keeps a broken session from looping forever.
TEST(AirStrike, KeepsItsLivesUntilSuddenDeathIsOver) {
    const std::string mode = std::string(helicopter_mode) +
                             "/Logic/Lives/Sudden Death:\n"
                             "\t'Disable Component When Countdown Time Left' = true;\n"
                             "\t'Maximum Sudden Death Duration' = 5;\n";
    heli::Session session(false, ModeSetup::parse(mode), ModeSetup::parse(helicopter));
    while (!session.finished() && session.elapsed < 60) session.update({.dt = tick});
    EXPECT_NEAR(session.elapsed, 5.5, 0.1);

    // The score ties with opponent 3, and the tie goes to the player.
    session.score = 5000;
    const auto outcome = session.finish({0, 7000, 6000, 5000, 4000, 3000, 2000, 1000});
    EXPECT_THAT(outcome.order, ElementsAre(1, 2, 0, 3, 4, 5, 6, 7));
    EXPECT_EQ(outcome.score, 5000);
}

TEST(AirRevenge, DrawsItsTimesLikeATimeTrial) {
    // The text breaks off before the value of the curve so that each case can supply its own. [0
    // 28] at 0.5 gives a spread of 14 and thus the steps of the time trial; a single point is no
    // curve and yields no times.
    const std::string overlay =
        "/RaceSetupOverlay/DCB/AirRevenge:\n"
        "\t'001;Air Revenge max randomness (in seconds)' = 0;\n"
        "\t'002;Air Revenge Time to beat in Season Mode (in seconds)' = 100;\n"
        "\t'000;Air Revenge  times vs DCB' = ";
    qv_math::ModeRandom random;
    const auto times = heli::revenge_times(ModeSetup::parse(overlay + "[0 28];\n"), 0.5f, random);
    ASSERT_TRUE(times);
    EXPECT_THAT(*times, ElementsAre(-1, 100, 103, 105, 107, 109, 111, 113));
    EXPECT_FALSE(heli::revenge_times(ModeSetup::parse(overlay + "[28];\n"), 0.5f, random));
}

TEST(AirStrike, NeedsAllScoresOfItsTable) {
    const std::string scores = score_table("AirStrike", "Air Strike", 0);
    // The eight scores use the keys 000 to 007; without the randomness under 008 the table is
    // refused.
    EXPECT_FALSE(heli::StrikeTable::from_overlay(ModeSetup::parse(scores)));
    const auto table = heli::StrikeTable::from_overlay(
        ModeSetup::parse(scores + "\t'008;Air Strike max randomness (in points)' = 50;\n"));
    ASSERT_TRUE(table);
    EXPECT_EQ(table->scores[0], 8000);
    EXPECT_EQ(table->randomness, 50);
}

}  // namespace
}  // namespace qv_modes
