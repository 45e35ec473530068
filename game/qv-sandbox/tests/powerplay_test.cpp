/*
 * Runs the demo game's power plays inside the real simulation, from a single blast to whole races
 * with drivers, and checks what they leave on the road. Archives are built once and shared, while
 * every test creates its own simulation and power play state from them. In a tick the simulation
 * goes first and the power plays follow, as they act on the cars and bodies where these now are.
 * Further tests cover the bodies that stand in the world before a power play and the texts with
 * its chances. Races are bounded by simulated time, so a failure ends in a check.
 */
#include "qv-sandbox/powerplay.hpp"

#include <gmock/gmock.h>

#include <ranges>

#include "make-demo-game/content/town.hpp"
#include "make-demo-game/content/track.hpp"
#include "qv-sandbox/rest.hpp"
#include "qv-sandbox/testing/demo_race.hpp"
#include "writers/powerplay_bodies.hpp"

// The demo game's power plays: a gas tank falls over behind the barrier, and its blast sweeps over the road; before
// that, a crane swings its load across.
namespace qv_sandbox {
namespace {

using qv_math::V3;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// The demo game again, with what its power plays need.
struct Game {
    // The archives point into this object, so it must not be copied or moved once built. The bytes
    // are declared before the archives made from them and are therefore destroyed after them.
    demo::Bytes resident, level, plays;
    std::optional<qv_assets::ark::MemArk> resident_ark, level_ark, plays_ark;
    Archives archives = {};

    Game() {
        demo::Game content;
        for (const auto add : {demo::add_car, demo::add_cameras, demo::add_drivers, demo::add_level,
                               demo::add_powerplays, demo::add_collision, demo::add_modes, demo::add_season}) {
            add(content);
        }
        resident = demo::archive::write(content.archives.at(demo::resident_archive));
        level = demo::archive::write(content.archives.at(demo::level_archive(demo::first_level)));
        plays = demo::archive::write(content.archives.at(demo::powerplay_archive));
        resident_ark = qv_assets::ark::MemArk::create(resident);
        level_ark = qv_assets::ark::MemArk::create(level);
        plays_ark = qv_assets::ark::MemArk::create(plays);
        // The two empty places are for the static and stream sector archives, which the demo level
        // goes without.
        archives = {&*resident_ark, &*level_ark, nullptr, nullptr, {&*plays_ark}};
    }
};

const Archives& game() {
    // Built on first use and kept until the program ends, so the pointers handed out stay valid
    // for all tests.
    static const Game game;
    return game.archives;
}

// Throws because a function with a result cannot use ASSERT; the test framework reports the
// exception as a failure of the running test.
Sim start(const Options& options) {
    auto sim = Sim::create(game(), options);
    if (!sim) throw std::runtime_error(sim.error());
    return std::move(*sim);
}

// The name may be a part of the full one.
PowerplayLayer load(std::string_view name = "Gas") {
    auto layer = PowerplayLayer::load(game(), {}, name);
    if (!layer) throw std::runtime_error(layer.error());
    return std::move(*layer);
}

TEST(PowerplayLayer, FollowsThePowerPlayOfThatName) {
    // Part of a name is enough and case does not matter: "GAS_t" finds gas_tank. An empty name
    // takes the first.
    EXPECT_EQ(load("GAS_t").current(), 0u);
    EXPECT_EQ(load("").current(), 0u);
    EXPECT_EQ(load("Crane").current(), 1u);
    EXPECT_THAT(PowerplayLayer::names(game(), {}).value(), ElementsAre("powerplays\\gas_tank", "powerplays\\crane"));
    EXPECT_EQ(PowerplayLayer::load(game(), {}, "Tower").error(), "no powerplay named like \"Tower\" in downtown a");
}

TEST(PowerplayLayer, PushesCarsOnTheRoadWhenTheTankBursts) {
    Sim sim = start({});
    PowerplayLayer layer = load();
    const auto [x, y, z] = demo::road_at(1400).position;
    // Half a metre above the road, to settle during the second that follows. Without that wait,
    // the drop would be mixed up with the push of the blast.
    sim.car.respawn(sim.level.world, {x, y + 0.5f, z}, sim.start.orientation);
    for (int tick = 0; tick < 60; ++tick) sim.tick({});
    const V3 before = sim.car.origin(sim.level.world);

    layer.trigger();
    // The second call must change nothing: one sound is expected below, not two.
    layer.trigger();
    std::vector<AudioCue> cues;
    float fastest = 0;
    std::set<std::string> shown;
    for (int tick = 0; tick < 400; ++tick) {
        sim.tick({});
        layer.tick_alone(sim);
        // Cues are those of the latest tick, so they have to be collected as they come.
        cues.insert(cues.end(), layer.cues.begin(), layer.cues.end());
        fastest = std::max(fastest, length(sim.level.world.body(sim.car.body()).linear_velocity));
        // Cleared on every tick, so what remains after the loop is what can be seen at the end.
        shown.clear();
        for (const auto& piece : layer.output().pieces) {
            if (piece.visible) shown.insert(piece.effect->event_name);
        }
    }
    // The blast must move the car clearly without hurling it away.
    EXPECT_GT(fastest, 3);
    EXPECT_LT(fastest, 20);
    EXPECT_GT(length(sim.car.origin(sim.level.world) - before), 1);
    EXPECT_THAT(shown, ElementsAre("fallen_tank"));
    ASSERT_THAT(cues, SizeIs(1));
    EXPECT_EQ(cues[0].sound, "PowerPlays/Explosions/GAS_TANK");
    EXPECT_EQ(cues[0].outer_radius, 400);
}

// What has fallen stays there: drivers must get past it for the rest of the race.
TEST(PowerplayLayer, LeavesTheRoadPassable) {
    Sim sim = start({.ai = AiOptions{.count = 7}, .laps = 2, .race_logic = true});
    PowerplayLayer layer = load();
    layer.trigger();
    const auto has_finished = [](const AiCar& car) { return car.finish.has_value(); };
    // Five minutes at 60 ticks a second, or until all seven have finished.
    while (sim.ticks() < 5 * 60 * 60 && !std::ranges::all_of(sim.ai->cars, has_finished)) {
        sim.tick({});
        layer.tick_alone(sim);
    }
    EXPECT_TRUE(std::ranges::all_of(sim.ai->cars, has_finished)) << sim.ticks();
    const auto& tank = demo::gas_tank();
    const V3 foot = {tank.foot[0], tank.foot[1], tank.foot[2]};
    // The racing line itself must keep well clear of the tank, so that passing it is not a matter
    // of luck.
    for (const qv_ai::Node& node : sim.ai->shared.lane.nodes) EXPECT_GT(length(node.position - foot), 25);
}

TEST(PowerplayLayer, DriversFillTheirBarsAndPay) {
    Sim sim = start({.ai = AiOptions{.count = 7}, .laps = 2, .race_logic = true});
    PowerplayLayer layer = load();
    // Must come before layer.drivers() is used in the loop, as it sets up the drivers' bars.
    ASSERT_TRUE(layer.enable_race(game(), 0, sim));
    float fullest = 0;
    for (int tick = 0; tick < 100 * 60; ++tick) {
        sim.tick({});
        layer.tick(sim);
        // Seven opponents and the player.
        for (std::size_t driver = 0; driver < 8; ++driver) {
            const float power = layer.drivers()->power(driver);
            // Checked on every tick, because a bar that leaves its range for a moment would not
            // show at the end.
            ASSERT_TRUE(power >= 0 && power <= 100) << driver << ": " << power;
            fullest = std::max(fullest, power);
        }
    }
    EXPECT_GT(fullest, 5);

    Sim alone = start({});
    // Both conditions are refused with an error: a race without opponents and a difficulty for
    // which there is no file.
    EXPECT_EQ(layer.enable_race(game(), 0, alone).error(), "the sim has no AI cars");
    EXPECT_EQ(layer.enable_race(game(), 5, sim).error(), "difficulty file out of range");
}

// In the window the player sets off what would hit somebody, as soon as he comes to it.
TEST(PowerplayLayer, ThePlayerSetsItOffWhereItHitsSomebody) {
    // Starting last puts the opponents ahead of him, where a power play can hit them.
    Sim sim = start({.ai = AiOptions{.count = 7}, .slot = 8, .laps = 2, .race_logic = true});  // he starts last
    PowerplayLayer layer = load();
    std::vector<std::size_t> started;
    while (sim.ticks() < 120 * 60) {
        sim.tick({});
        layer.tick(sim);
        for (const auto& play : layer.output().started) started.push_back(play.definition);
    }
    // The indices are looked up by name, as the library lists the tank first while the lap reaches
    // the crane first. Two entries also mean that neither was set off twice.
    EXPECT_THAT(started, ElementsAre(load("crane").current(), load("tank").current())) << "in the order of the lap";
    // Definition 0 is the tank, and driver 0 the player.
    EXPECT_EQ(layer.powerplays().decider.owner_of(0), 0u);
}

TEST(PowerplayLayer, ThePlayerCannotSetOffWhatHasFallen) {
    Sim sim = start({.ai = AiOptions{.count = 7}, .slot = 8, .laps = 2, .race_logic = true});
    PowerplayLayer layer = load("crane");
    const auto tick = [&] {
        sim.tick({});
        layer.tick(sim);
    };
    while (layer.output().started.empty() && sim.ticks() < 120 * 60) tick();
    // Ten seconds, time enough for the crane to come down before it is asked for again.
    for (int i = 0; i < 600; ++i) tick();
    layer.trigger();
    tick();
    // Counted after the extra trigger and one tick. A repeated start would add a second visible
    // piece.
    const auto pieces = std::ranges::count_if(layer.output().pieces, &qv_powerplay::Piece::visible);
    EXPECT_EQ(pieces, 1) << "a second crane stands in the first";
}

TEST(PowerplayLayer, WhatPlaysAlreadyIsNotSetOffAgain) {
    Sim sim = start({.ai = AiOptions{.count = 7}, .slot = 8, .laps = 2, .race_logic = true});
    PowerplayLayer layer = load();
    // What is triggered by hand is not reported among the started ones, so the tank must not
    // appear there at all, not even in the first tick.
    layer.trigger();
    while (sim.ticks() < 120 * 60) {
        sim.tick({});
        layer.tick(sim);
        for (const auto& play : layer.output().started) ASSERT_NE(play.definition, layer.current()) << sim.ticks();
    }
}

// The same race in one object.
TEST(PpRace, ClearsAwayWhatFallsNow) {
    Sim sim = start({.ai = AiOptions{.count = 7}, .rest = RestFilter{}, .laps = 2, .race_logic = true});
    auto race = PpRace::create(game(), {}, 0, sim);
    ASSERT_TRUE(race) << race.error();
    ASSERT_EQ(sim.rest->body_count(), 3u);
    // Forcing takes chance out of the test: both power plays go off in the race, whatever the
    // drivers would decide.
    for (const auto& play : race->powerplays.library().definitions)
        race->powerplays.decider.forced.insert(play.id_crc);  // whoever comes by does it
    while (race->drivers.fired().size() < 2 && sim.ticks() < 180 * 60) {
        sim.tick({});
        race->tick(sim);
    }
    ASSERT_THAT(race->drivers.fired(), SizeIs(2));
    // The simulation stands still for these two ticks; they give the race time to take the bodies
    // away.
    for (int i = 0; i < 2; ++i) race->tick(sim);
    EXPECT_EQ(sim.rest->body_count(), 0u) << "what falls no longer stands there";
    // The drivers are part of this object, so it cannot be made for a race without opponents,
    // unlike the layer.
    EXPECT_EQ(PpRace::create(game(), {}, 0, start({})).error(), "the sim has no AI");
}

TEST(Rest, TakesThePlaceOfWhatLayThere) {
    Sim sim = start({.rest = RestFilter{}});
    const auto bodies = [&] {  // that are still there
        const qv_physics::World& world = sim.level.world;
        // Goes through all ids and asks for presence, since the ids of removed bodies are still
        // counted by the world.
        const auto ids = std::views::iota(qv_physics::BodyId{0}, static_cast<qv_physics::BodyId>(world.body_count()));
        return std::ranges::count_if(ids, [&](qv_physics::BodyId id) { return world.is_present(id); });
    };
    const auto with_rest = bodies();
    // Attaching again must first take away the three old bodies; otherwise the count would grow by
    // three.
    ASSERT_TRUE(sim.attach_rest(game(), {}, RestFilter{}));
    EXPECT_EQ(sim.rest->body_count(), 3u);
    EXPECT_EQ(bodies(), with_rest);
    const GameInMemory other({{"x", demo::to_bytes("y")}});
    // These archives have nothing to attach. The failure must leave the bodies that stood there
    // before.
    EXPECT_FALSE(sim.attach_rest(other.archives, {}, {.frees_racing_line = true}));
    EXPECT_EQ(bodies(), with_rest);
    // A name that fits nothing is no error: the old bodies go and none come, hence three fewer.
    ASSERT_TRUE(sim.attach_rest(game(), {}, RestFilter{"tower"}));
    EXPECT_EQ(bodies(), with_rest - 3);
}

TEST(Rest, StandsInTheWorldWhereItIsAskedFor) {
    const auto bodies = [](const std::optional<RestFilter>& filter) -> std::size_t {
        const Sim sim = start({.rest = filter});
        // 99 means that there is no rest at all, as opposed to one with 0 bodies.
        return sim.rest ? sim.rest->body_count() : 99;
    };
    EXPECT_EQ(bodies(std::nullopt), 99u);
    EXPECT_EQ(bodies(RestFilter{}), 3u);
    // Matches a part of the name without regard to case, and leaves out one of the three bodies.
    EXPECT_EQ(bodies(RestFilter{"TANK"}), 2u);
    EXPECT_EQ(bodies(RestFilter{"tower"}), 0u);
    // The demo road has ground under the whole racing line, so nothing has to make way.
    EXPECT_EQ(bodies(RestFilter{.frees_racing_line = true}), 3u);  // the racing line has no gaps
}

// A tank that stands on the road, in a world without any ground: the racing line leads over nothing everywhere.
TEST(Rest, FreesTheRacingLineWhereItHasNoGround) {
    const auto [x, y, z] = demo::road_at(1400).position;
    // The body is placed at the road point, one below its surface, right where the racing line
    // passes.
    const demo::AnimatedModel tank = {.path = std::string("powerplays/animations/") + demo::first_level + "/gas_tank",
                                      .animation = {.bones = {{.name = "joint_tank", .poses = {{}}}}},
                                      .bodies = {{"tank", {x, y - 1, z}, {9, 1, 9}}}};
    demo::Game content;
    demo::add_level(content);
    std::vector<demo::ArchiveEntry>& entries = content.archives.at(demo::level_archive(demo::first_level));
    entries.push_back(
        {std::string("subtracks/a/") + demo::first_level + ".hkpps", demo::powerplay_bodies({}, {}, {tank})});
    const demo::Bytes bytes = demo::archive::write(entries);
    const auto level = qv_assets::ark::MemArk::create(bytes);
    // A copy, so the shared archives keep their own level. The new level and its bytes are locals
    // of the test and outlive the calls below.
    Archives archives = game();
    archives.level = &*level;

    const auto bodies = [&](const RestFilter& filter) {
        // A new and empty world for each filter, so no ground can be found under the line and no
        // body is left from the call before.
        qv_physics::World world;
        std::optional<qv_powerplay::Rest> remains;
        EXPECT_TRUE(rest::bind(remains, world, archives, {}, filter));
        return remains->body_count();
    };
    EXPECT_EQ(bodies({.frees_racing_line = false}), 1u);
    EXPECT_EQ(bodies({.frees_racing_line = true}), 0u);
}

// Texts are known by what stands in them, and by their size.
TEST(PowerplayRules, FindTheTextsOfTheLevel) {
    const auto text = [](std::string contents) {
        // The head goes in front and spaces fill the text up to 3000 bytes; a longer text is not
        // cut.
        contents.insert(0, "!directory: /RaceSetupOverlay/\n");
        contents.resize(std::max<std::size_t>(contents.size(), 3000), ' ');
        return demo::to_bytes(contents);
    };
    const std::string group = "/RaceSetupOverlay/AI/PowerplayChances/";
    // Entry d names the tank but is not padded, so its size rules it out. Entry b is the one to
    // find although it is written in capitals, and c has the scoring. Entry e has the size but
    // neither content.
    const demo::Bytes bytes =
        demo::archive::write({{"a", text(group + "Tower:\n" + group + "Crane:\n" + group + "Bridge:\n")},
                              {"b", text(group + "GAS_TANK:\r\n")},
                              {"c", text("/RaceSetup/Scoring/Drifting:\nType = Race;")},
                              {"d", demo::to_bytes("!directory: /" + group + "gas_tank:")},
                              {"e", text("nothing")}});
    const auto archive = qv_assets::ark::MemArk::create(bytes);
    const auto [chances, scoring] = pp_race::setup_texts(*archive, load().library());
    ASSERT_TRUE(chances && scoring);
    EXPECT_TRUE(chances->contains("GAS_TANK"));
    EXPECT_TRUE(scoring->contains("Drifting"));
}

}  // namespace
}  // namespace qv_sandbox
