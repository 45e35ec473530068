/*
 * Runs whole simulations tick by tick and checks them from outside, through tick reports, the HUD,
 * the race state and the outcome. A test gets its Options from race() for a free race or from
 * event() for one of the career, hands them to demo_sim and ticks until a count, a phase or the
 * end is reached. tick() passes controls alone, tick_with() adds the buttons. The last test takes
 * away or spoils files instead and compares the errors that Sim::create gives.
 */
#include "qv-sandbox/sim.hpp"

#include <gmock/gmock.h>

#include <cstring>
#include <functional>
#include <map>
#include <set>
#include <sstream>

#include "qv-base/text.hpp"
#include "qv-sandbox/elimination.hpp"
#include "qv-sandbox/heli.hpp"
#include "qv-sandbox/mode.hpp"
#include "qv-sandbox/replay.hpp"
#include "qv-sandbox/session.hpp"
#include "qv-sandbox/testing/demo_race.hpp"

// Races of the demo game, from its files to their end.
namespace qv_sandbox {
namespace {

using qv_math::V3;
using testing::ElementsAre;
using testing::StartsWith;

// Buttons are passed as a state, not as presses: the same one in successive ticks is a button held
// down, and a tick without it lets go.
constexpr Buttons rewind_button{.rewind = true}, respawn_button{.respawn = true};

// The AI options are set even for no opponents, because their autopilot drives the player's car
// while run_to_end passes empty controls. Tests that drive themselves switch it off.
Options race(std::uint64_t opponents, std::uint32_t laps) {
    return {.ai = AiOptions{.count = opponents}, .laps = laps, .race_logic = true};
}

V3 origin(const Sim& sim, const qv_driving::Car& car) {
    return car.origin(sim.level.world);
}

// Ticks until the race is over and all opponents have finished; calls `look` after each.
void run_to_end(
    Sim& sim, const std::function<void()>& look = [] {}) {
    // Twenty minutes at 60 ticks a second, 72,000 ticks. A race that hangs becomes a failed test
    // and not an endless loop.
    constexpr std::uint64_t longest = 20 * 60 * 60;
    // The outcome may be there while opponents are still driving, so these are waited for until
    // each has finished or been thrown out.
    const auto is_done = [&] {
        const auto has_finished = [](const AiCar& car) { return car.finish || car.eliminated; };
        return sim.outcome() && (!sim.ai || std::ranges::all_of(sim.ai->cars, has_finished));
    };
    while (!is_done() && sim.ticks() < longest) {
        sim.tick({});
        look();
    }
    // An ASSERT leaves only this function; the calling test runs on after it.
    ASSERT_TRUE(is_done()) << "the race does not end";
}

// Everybody drives a copy of the player's car, and no car gets further in a tick than a fast one drives.
TEST(Sim, EightDriversFinishThreeLapsTheSameWayEveryTime) {
    // Drives a whole race and returns the positions of all cars after each tick as one string of
    // bytes.
    const auto drive = [] {
        Sim sim = demo_sim(race(7, 3));
        std::string ways;
        std::vector<V3> before;
        int jumps = 0;
        run_to_end(sim, [&] {
            std::vector<V3> now = {origin(sim, sim.car)};
            for (const AiCar& opponent : sim.ai->cars) now.push_back(origin(sim, opponent.car));
            // On the first tick there is nothing to compare with, as `before` is empty. 2 m in a
            // tick are 120 m/s, more than a car drives, so a longer step counts as a jump.
            for (std::size_t i = 0; i < before.size(); ++i) jumps += length(now[i] - before[i]) > 2;
            before = now;
            // Raw bytes, so that two runs have to agree to the last bit and no rounding hides a
            // difference.
            ways.append(reinterpret_cast<const char*>(now.data()), now.size() * sizeof(V3));
        });
        EXPECT_LE(jumps, 2);  // cars that were put back on the road
        const auto outcome = sim.outcome().value();
        EXPECT_THAT(outcome.order, testing::UnorderedElementsAre(0, 1, 2, 3, 4, 5, 6, 7));
        return ways;
    };
    // EXPECT_EQ would print both strings on a failure, which are the bytes of a whole race.
    EXPECT_TRUE(drive() == drive());  // all positions of all ticks
}

TEST(Sim, APlayerRacesAgainstDriversWithoutAnAutopilotOfHisOwn) {
    Options options = race(7, 1);
    options.ai->autopilot = false;
    options.slot = 8;  // nobody behind him, who would push him along
    Sim sim = demo_sim(options);
    // The 400 ticks reach well past the countdown of 180, so a car that an autopilot drove would
    // have left its slot by then.
    const V3 start = origin(sim, sim.car);
    while (sim.ticks() < 400) sim.tick({});
    EXPECT_LT(length(origin(sim, sim.car) - start), 0.1f);
    EXPECT_EQ(sim.hud()->place, 8u);
    while (sim.ticks() < 600) sim.tick({.throttle = 1});
    EXPECT_GT(length(origin(sim, sim.car) - start), 30);
}

// ---- The scripted drive ----

// A column of the telemetry, by row; row 0 holds the names.
std::vector<std::string> column(const std::string& telemetry, std::string_view name) {
    std::vector<std::string> values;
    std::size_t place = 0;
    for (const std::string_view line : qv_base::lines(telemetry)) {
        const auto fields = qv_base::split(line, '\t');
        // The index is looked up in the first line, while there are no values yet, and then holds
        // for all rows. For an unknown name it lies past the last field, and at() throws.
        if (values.empty()) place = static_cast<std::size_t>(std::ranges::find(fields, name) - fields.begin());
        values.emplace_back(fields.at(place));
    }
    return values;
}

TEST(Replay, WritesARowForEveryTick) {
    const auto drive = [](const Options& options) {
        Sim sim = demo_sim(options);
        return replay::run(sim, Script::first_lap(), 720, qv_game::LoopKind::Hz60, 60);
    };
    const std::string free_drive = drive({});
    EXPECT_THAT(free_drive, StartsWith("tick\tx\ty\tz\tqx\tqy\tqz\tqw\tmph\tforward_mph\twheels\tsteer_angle\tsteer\t"
                                       "throttle\tbrake\n1\t"));
    const auto ticks = column(free_drive, "tick"), steer = column(free_drive, "steer");
    // The names and one row for each of the 720 ticks.
    ASSERT_EQ(ticks.size(), 721u);
    EXPECT_EQ(ticks[720], "720");
    // Row 1 is driven with the script's controls for tick 0. A change at 4 s, which is tick 240,
    // therefore shows first in row 241, and those at 6 and 8 s in rows 361 and 481.
    EXPECT_EQ(steer[240], "0.00");
    EXPECT_EQ(steer[241], "0.40");
    EXPECT_EQ(steer[361], "-0.40");
    EXPECT_EQ(column(free_drive, "brake")[481], "1.00");
    EXPECT_EQ(drive({}), free_drive);

    // A race holds the car until it starts.
    const auto standing = column(drive({.race_logic = true}), "forward_mph");
    // The countdown takes 180 ticks: the car still stands in row 180 and moves ten rows later.
    EXPECT_LT(std::stof(standing[180]), 0.5f);
    EXPECT_GT(std::stof(standing[190]), 1);
    const auto flying = column(drive({.race_logic = true, .flying_start = true}), "forward_mph");
    // With a flying start the car is let go earlier, between rows 150 and 160.
    EXPECT_LT(std::stof(flying[150]), 0.5f);
    EXPECT_GT(std::stof(flying[160]), 1);
}

// ---- Back on the road ----

TEST(Sim, WindsTheCarBackTheWayItCame) {
    Sim sim = demo_sim({.race_logic = true});
    const CarControls bend{.steer = 0.1f, .throttle = 0.5f};
    std::vector<TickReport> way;  // by tick
    while (way.size() < 500) way.push_back(sim.tick(bend));
    // The way is gone back report by report: i = 1 gives way[499], the last one, and i = 180 gives
    // way[320]. After these three seconds the rewind ends by itself, and the next tick drives on
    // to way[321].
    for (std::size_t i = 1; i <= 180; ++i) {
        const TickReport report = sim.tick_with(bend, rewind_button);
        EXPECT_TRUE(report.rewinding);
        // Only the first tick of a rewind is reported as a jump.
        EXPECT_EQ(report.respawned, i == 1);
        ASSERT_LT(length(report.origin - way[500 - i].origin), 0.001f) << i;
    }
    const TickReport on = sim.tick_with(bend, rewind_button);  // held: it counts once
    EXPECT_FALSE(on.rewinding);
    EXPECT_LT(length(on.origin - way[321].origin), 0.01f);  // it drives on from there, as fast as it was
    EXPECT_NEAR(on.car.mph, way[321].car.mph, 0.5f);

    // A second press leads back to that moment only.
    for (int i = 0; i < 19; ++i) sim.tick(bend);
    int wound_back = 0;
    while (sim.tick_with(bend, rewind_button).rewinding) ++wound_back;
    // The tick `on` and the 19 after it. Those 19 were driven without the button, which lets this
    // press count as a new one.
    EXPECT_EQ(wound_back, 20);
}

TEST(Sim, TellsToGoOnlyWhoCan) {
    Sim sim = demo_sim({.race_logic = true});
    while (!sim.hud()->go) sim.tick({});
    ASSERT_TRUE(sim.tick_with({}, rewind_button).rewinding);
    int calls = 0;
    for (int i = 0; i < 300; ++i) {
        // The HUD is read before the tick it speaks for: where it says go, the throttle of that
        // tick has to get through. The reverse is not asked, as the throttle may work without the
        // call.
        const bool is_called = sim.hud()->go;
        const bool goes = sim.tick({.throttle = 1}).controls.throttle > 0;
        EXPECT_TRUE(goes || !is_called) << "tick " << i;
        // Counted because the check above would also hold if the HUD never said go.
        calls += is_called;
    }
    EXPECT_GT(calls, 0) << "once it has been wound back";
}

TEST(Sim, PutsTheCarBackOnTheRoadOncePerPress) {
    Sim sim = demo_sim({.race_logic = true});
    EXPECT_FALSE(sim.tick_with({}, respawn_button).respawned);  // the countdown runs
    while (sim.ticks() < 500) sim.tick({.steer = 1, .throttle = 1});
    EXPECT_TRUE(sim.tick_with({}, respawn_button).respawned);
    // The button is still down from the tick before, so this is no second press.
    EXPECT_FALSE(sim.tick_with({}, respawn_button).respawned);
    for (int i = 0; i < 60; ++i) sim.tick_with({}, rewind_button);  // nothing leads back over the jump
    const TrackPoint& point = sim.track->points()[sim.race->nearest];
    // The car stands within 1 m of the track point nearest to it and points along the road there:
    // 0.99 is the cosine of about 8 degrees.
    EXPECT_LT(length(origin(sim, sim.car) - point.position), 1);
    const V3 forward = sim.level.world.body(sim.car.body()).transform.q.rotate({0, 0, 1});
    EXPECT_GT(dot(forward, point.direction), 0.99f);
}

TEST(Sim, PutsNobodyBackOverAGapInTheRoad) {
    Sim sim = demo_sim({.race_logic = true});
    while (sim.race->phase != Race::Phase::Running) sim.tick({});
    qv_physics::World& world = sim.level.world;
    // Takes away the ground of the level, so that the car can stand only on the two boxes added
    // below.
    for (const qv_physics::BodyId mesh : sim.level.meshes) world.remove_body(mesh);
    const V3& start = sim.start.position;
    // The track point nearest to the start has ground under it, but this ends 0.3 m further on.
    // The first box reaches 40 m to each side of its centre, which lies 40 m behind the edge and 1
    // m below it, so its top and front meet at the edge.
    const V3 edge = sim.track->points()[sim.race->nearest].position + V3{0, 0, 0.3f};  // too near for a car
    // Up to there is ground, and elsewhere only the bed of a river.
    world.add_body({.shape = {qv_physics::Box{{40, 1, 40}}}, .transform = {{}, edge - V3{0, 1, 40}}});
    // The top of this box is 6 m below the start. A car put back over the gap would end up down
    // there, which the last check tells from one on the road, within 1 m of the height of the
    // start.
    world.add_body({.shape = {qv_physics::Box{{900, 1, 900}}}, .transform = {{}, start - V3{0, 7, 0}}});

    ASSERT_TRUE(sim.respot_on_route(200, 0));
    for (int i = 0; i < 60; ++i) sim.tick({});
    EXPECT_TRUE(sim.tick_with({}, respawn_button).respawned);
    for (int i = 0; i < 120; ++i) sim.tick({});
    EXPECT_NEAR(origin(sim, sim.car).y, start.y, 1);
}

TEST(Sim, CountsTheWayFromWhereTheCarWasPut) {
    Sim sim = demo_sim({.race_logic = true});
    while (sim.ticks() < 300) sim.tick({});
    // The second place lies behind the first, so the score has to follow from where the car is put
    // and can't be a sum of the way driven.
    for (const float distance : {600.0f, 250.0f}) {
        ASSERT_TRUE(sim.respot_on_route(distance, 0));
        EXPECT_NEAR(sim.player_score(), distance, 0.1f);
        // One tick more shows that the next update of the race keeps the new score and doesn't
        // take the jump for driving.
        sim.tick({});
        EXPECT_NEAR(sim.player_score(), distance, 1);
    }
}

// ---- Events of the career ----

Options event(std::size_t number, const Options& free_race) {
    // Reads the season of the demo game, makes a career of it and lets the event with this number
    // shape the options of the free race. Number 0 is the time trial, 1 the elimination, 2 the
    // survival, 3 and 4 are against the helicopter. The event's own rules win: the time trial is
    // asked for with three laps and ends after one.
    const ArkSource& resident = *demo_game().archives.resident;
    const auto season = archives::text(demo_game().archives, "ui/logic/season.xml").value();
    const qv_career::career::Career career(qv_career::data::Season::parse(season), {});
    return mode::options(resident, &career, {true, 0, number}, free_race);
}

TEST(Event, AnEliminationThrowsOutTheLastOneByOne) {
    Options options = event(1, race(7, 3));
    EXPECT_EQ(options.ai->count, 7u);
    // Two opponents and the player make three racers, and slot 3 is the last of the grid.
    options.ai->count = 2;
    options.slot = 3;
    Sim sim = demo_sim(options);
    sim.tick({});
    EXPECT_EQ(sim.hud()->place, 3u) << "already before the start";
    // The cast to a reference throws if the event has brought other rules than these.
    const auto& rules = dynamic_cast<const Elimination&>(*sim.rules).session();
    std::set<std::string_view> heard;
    while (!rules.over() && sim.ticks() < 10000) {
        sim.tick({});
        heard.insert(sim.sounds.begin(), sim.sounds.end());
    }
    const std::vector<std::uint32_t>& out = rules.eliminated();
    const std::vector<std::uint32_t> order = sim.outcome()->order;
    // The racers are numbered 0, 1 and 2, which add up to 3, so 3 less the two thrown out is the
    // winner. If 2 goes first and then 0, the order is 1, 0, 2: whoever goes first comes last.
    EXPECT_THAT(order, ElementsAre(3 - out.at(0) - out.at(1), out[1], out[0]));
    EXPECT_THAT(heard, testing::Contains("Menu/Elimination/eliminated"));
}

TEST(Event, ATimeTrialComparesTheLapWithThoseOfOthers) {
    const Options options = event(0, race(0, 3));
    Sim sim = demo_sim(options);
    // The free race asked for no opponents; the player's time is ranked among given ones, and that
    // makes eight places.
    EXPECT_EQ(sim.hud()->racers, 8u);
    EXPECT_EQ(sim.hud()->event.target_time, options.time_trial_times->at(1));
    run_to_end(sim);
    EXPECT_EQ(sim.race->laps_done, 1u);
    EXPECT_EQ(sim.outcome()->order.size(), 8u);
    EXPECT_EQ(sim.outcome()->time, sim.race->race_time());
}

TEST(Event, ASurvivalScoresForOvertakenTrucks) {
    Sim sim = demo_sim(event(2, race(0, 3)));
    sim.tick({});
    EXPECT_EQ(sim.hud()->place, 8u);
    while (sim.race->phase != Race::Phase::Running || sim.ticks() < 200) sim.tick({});
    EXPECT_EQ(sim.truck_poses().size(), 8u);
    EXPECT_FALSE(sim.hud()->finished);
    run_to_end(sim);
    EXPECT_GT(sim.outcome()->score, 5000);
    const EventHud shown = sim.hud()->event;
    EXPECT_TRUE(sim.hud()->finished);
    // The HUD and the outcome have to agree on the score once the event is over.
    EXPECT_EQ(static_cast<std::int32_t>(shown.score.value()), sim.outcome()->score);
    EXPECT_GT(shown.overtakes, 0u);
    EXPECT_GT(shown.last_award, 0);
}

TEST(Event, AWreckThatWasWoundBackIsForgotten) {
    Options options = event(2, race(0, 3));
    options.ai->autopilot = false;
    // Full throttle without steering until the car hits something, for a minute at most.
    Sim sim = demo_sim(options);
    while (!sim.car.sim().crashing() && sim.ticks() < 3600) sim.tick({.throttle = 1});
    ASSERT_TRUE(sim.car.sim().crashing());
    EXPECT_EQ(session::post_weights(sim).back().weight, 1);  // "Crash"
    while (sim.tick_with({}, rewind_button).rewinding) continue;
    EXPECT_EQ(session::post_weights(sim).back().weight, 0);
    // The handbrake keeps the car from a new crash. If the old one were still remembered, the car
    // would be put back on the road at some point in these five seconds.
    for (int i = 0; i < 300; ++i) EXPECT_FALSE(sim.tick({.handbrake = true}).respawned) << i;
}

TEST(Event, AWreckSpinsOrRollsOver) {
    for (const auto& [crash, steer] : {std::pair("head-on at 115 mph", 0.04f), {"at 49 mph", 0.5f}}) {
        Options options = event(2, race(0, 3));
        options.ai->autopilot = false;
        Sim sim = demo_sim(options);
        while (!sim.car.sim().crashing() && sim.ticks() < 3600) sim.tick({.steer = steer, .throttle = 1});
        ASSERT_TRUE(sim.car.sim().crashing()) << crash;
        // Reads the body anew at each call, while `ahead` keeps the heading of the moment of the
        // crash.
        const auto axes = [&] { return qv_vehicle::Axes::of(sim.level.world.body(sim.car.body()).transform.q); };
        const V3 ahead = axes().z;
        float least = 1;  // cosine of the angle by which it has turned or rolled
        for (int i = 0; i < 120; ++i) {
            sim.tick({});
            // Takes the smaller of two cosines: the heading against that at the crash, and the
            // car's up axis against the vertical. Below -0.5 the car has turned or rolled by more
            // than 120 degrees.
            least = std::min({least, dot(axes().z, ahead), axes().y.y});
        }
        EXPECT_LT(least, -0.5f) << crash;
    }
}

TEST(Event, AHelicopterStopsWhoDrivesOnAsIfNothingWere) {
    Sim sim = demo_sim(event(3, race(0, 3)));
    std::size_t seen = 0, warned = 0;
    run_to_end(sim, [&] {
        // Adds up the trucks of all ticks, so this is no number of different trucks.
        seen += sim.truck_poses().size();
        warned += sim.hud()->event.damage_critical;
    });
    EXPECT_GT(seen, 1000u);
    EXPECT_NEAR(warned, 90, 1) << "ticks, before the last hit";
    // The third hit ends the run, and the player, who is number 0, comes last in the order.
    EXPECT_EQ(dynamic_cast<const heli::Run&>(*sim.rules).counters().hits, 3u);
    EXPECT_EQ(sim.outcome()->order.back(), 0u);
}

TEST(Event, DodgedMissilesGivePowerAgainstTheHelicopter) {
    Sim sim = demo_sim(event(4, race(0, 3)));
    float power = 0;
    // Keeps the highest value, since the power need not last until the end.
    run_to_end(sim, [&] { power = std::max(power, sim.hud()->event.power); });
    EXPECT_GT(power, 0);
}

// ---- Files that are missing or damaged ----

TEST(Sim, NamesTheFileThatARaceCannotDoWithout) {
    demo::Game content;
    for (const auto add : {demo::add_car, demo::add_cameras, demo::add_drivers, demo::add_level, demo::add_collision})
        add(content);
    // Works on a copy of the archives, so each case starts from whole files. The entry with this
    // path is either cut down to a single byte or taken out, and the result is the error text, or
    // an empty one if the simulation could be created.
    const auto create = [&](const std::string& path, bool damaged, Options options) {
        auto archives = content.archives;
        for (auto& [name, entries] : archives) {
            if (damaged) {
                for (auto& entry : entries) {
                    if (entry.path == path) entry.contents = demo::to_bytes("#");
                }
            } else {
                std::erase_if(entries, [&](const demo::ArchiveEntry& entry) { return entry.path == path; });
            }
        }
        const GameInMemory game(archives.at(demo::resident_archive),
                                archives.at(demo::level_archive(demo::first_level)));
        const auto sim = Sim::create(game.archives, options);
        return sim ? "" : sim.error();
    };
    const std::string car = "vehicles/handling/configs/musclecar_12.params";
    EXPECT_EQ(create(car, false, race(1, 1)), "no car musclecar_12");
    EXPECT_THAT(create(car, true, race(1, 1)), StartsWith("car params"));
    EXPECT_EQ(create("gamelogic/difficultymodifiers/001default.params", false, race(1, 1)), "no difficulty file");

    const std::string logic = "event/racing/tracklogic/a/track.";
    // One byte is less than these formats read first, so their parsers stop at offset 0.
    const std::string short_file = "Error { what: \"read past end\", at: 0 }";
    const struct {
        std::string path, missing, damage;
    } files[] = {
        {"subtracks/a/downtown.entities", "no entities file", "entities: " + short_file},
        {"physics/downtown.hkcoll", "no collision file", "collision: not a Havok packfile"},
        {logic + "checkpoints", "missing track file TrackCheckpoints('a')", "checkpoints: " + short_file},
        {logic + "logicinfo", "missing track file TrackLogicInfo('a')", "logicinfo: " + short_file},
        {logic + "linkorigins", "missing track file TrackLinkOrigins('a')", "linkorigins: " + short_file},
        {logic + "lip", "missing track file TrackLip('a')", "lip: " + short_file},
        {logic + "nis", "missing track file TrackNis('a')",
         "nis: Error { what: \"not a route identifier file\", at: 0 }"},
    };
    // Errors in files of the level name the archive and the path, unlike those about the car and
    // the difficulty above.
    for (const auto& [path, missing, damage] : files) {
        const std::string place = " (data/environments/levels/downtown/downtown.ark: " + path + ")";
        EXPECT_EQ(create(path, false, race(1, 1)), missing + place);
        EXPECT_EQ(create(path, true, race(1, 1)), damage + place);
    }
    // A slot that the grid doesn't have is refused in the same way as a bad file, with an error
    // and no simulation.
    EXPECT_EQ(create("", false, {.slot = 99}), "slot out of range");
}

}  // namespace
}  // namespace qv_sandbox
