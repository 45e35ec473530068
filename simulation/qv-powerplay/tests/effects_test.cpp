/*
 * Runs power plays against small levels built in memory and checks what they do to cars, bodies
 * and the level. A racer in a trigger pays in one step and the play starts in the next; from then
 * on its timeline sets off blasts, marks danger and moves the bodies of animated models. Where
 * bodies move, the power plays step comes before the world step, which carries the bodies to the
 * places the tests expect. The last tests cover what stands in the level apart from a running
 * play, and when it is taken away.
 */
#include "qv-powerplay/effects.hpp"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "qv-base/fatal.hpp"
#include "qv-powerplay/rest.hpp"
#include "test_level.hpp"

namespace qv_powerplay {
namespace {

using demo::powerplay::event;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// Danger for the first second in a box of 1 m to each side of z. Who stands in it decides whether
// a play is worth offering.
demo::powerplay::Effect danger_box(float z) {
    return {.name = "danger",
            .type = 13,
            .start = 0,
            .end = 1,
            .position = {0, 0, z},
            .more = {demo::powerplay::matrix("Transform", {}),
                     demo::XmlElement("HalfExtents", {{"X", "1"}, {"Y", "1"}, {"Z", "1"}})}};
}

// A trigger around the origin; danger and a blast 20 m further on.
TestLevel tower_level() {
    // The event name "blast" picks the level's blast whose name ends the same way.
    const demo::powerplay::Effect push = {.name = "x", .type = 9, .start = 0, .end = 0.1f, .event = "blast"};
    return {.plays = {{.id = "tower", .timelines = {"plays/tower"}}},
            .triggers = {{.id = "at_tower", .powerplay = "tower", .timelines = {"plays/tower"}}},
            .timelines = {{.id = "tower", .seconds = 1, .effects = {push, danger_box(20)}}},
            .boxes = {{"at_tower", {0, 0, 0}, {5, 5, 5}}},
            .blasts = {{{"area,tower,blast", {0, 10, 20}, {4, 4, 4}}, 20, 10, 0.5f}}};
}

// Stands at the origin, inside the trigger, with exactly the price of a small power play and the
// small one asked for.
Racer player(float bar = 33) {
    return {.bar = bar, .is_player = true, .wants_small = true};
}
// By default stands in the danger box at 20 m and counts as a victim.
Racer rival(float z = 20) {
    return {.progress = 20, .key = 1, .position = {0, 0, z}};
}

// Without gravity any speed a body has comes from the power play, so it can be compared with exact
// numbers.
World weightless() {
    qv_physics::WorldSettings settings;
    settings.gravity = {};
    return World(settings, qv_physics::CollisionFilter::shipped());
}

// The mass of 2 halves a blast's impulse: 20 in the middle gives 10 m/s, and 10 at the edge gives
// 5 m/s.
BodyId add_ball(World& world, const V3& place) {
    return world.add_body({.shape = {qv_physics::Sphere{0.1f}},
                           .transform = {{}, place},
                           .motion = qv_physics::MotionType::Dynamic,
                           .mass = 2});
}

TEST(Powerplays, PlayerPaysAndTheBlastComes) {
    Powerplays powerplays(tower_level().library());
    World world = weightless();
    // The blast reaches 4 m: one ball at its centre, one right on its edge, one 0.1 m beyond.
    const BodyId middle = add_ball(world, {0, 10, 20}), edge = add_ball(world, {4, 10, 20}),
                 outside = add_ball(world, {0, 10, 24.1f});
    const BodyId cars[] = {middle, edge, outside};

    const Racer racers[] = {player(), rival()};
    // The first step takes the price but starts nothing yet; the start comes with the second.
    Output output = powerplays.step(world, racers, cars);
    EXPECT_EQ(output.player_cost, 33);
    EXPECT_THAT(output.started, IsEmpty());
    EXPECT_THAT(powerplays.decider.offers, SizeIs(1));
    Racer content = player();
    // The player lets go of the button, so that no second request mixes with the first.
    content.wants_small = false;
    for (int step = 2; step <= 32; ++step) {
        // Looked at before the step, so the ball must still rest when step 32 begins. The play
        // starts in step 2 and the push comes 30 ticks later, which is the blast's 0.5 s.
        EXPECT_EQ(world.body(middle).linear_velocity, V3{}) << step;
        output = powerplays.step(world, std::array{content, rival()}, cars);
        EXPECT_EQ(output.started.size(), step == 2 ? 1u : 0u);
        EXPECT_EQ(output.player_cost, 0);
        world.step();
    }
    // The ball at the very centre has no direction away from it and goes straight up; the one at
    // the edge is driven outwards along x.
    EXPECT_NEAR(world.body(middle).linear_velocity.y, 10, 1e-3f);
    EXPECT_NEAR(world.body(edge).linear_velocity.x, 5, 1e-3f);
    EXPECT_EQ(world.body(outside).linear_velocity, V3{});
    // The owner is the index in racers, here the player.
    EXPECT_EQ(powerplays.decider.owner_of(0), 0u);
}

TEST(Decider, OffersOnlyWhatFitsThePlayer) {
    // The price taken in the first step tells whether the play was offered and accepted; 0 means
    // refused. Each call builds its own Powerplays, since one that has been used remembers it.
    const auto offers = [](const TestLevel& level, const Racer& asking, const Racer& other, auto prepare) {
        Powerplays powerplays(level.library());
        prepare(powerplays.decider);
        World world;
        return powerplays.step(world, std::array{asking, other}, {}).player_cost;
    };
    const auto nothing = [](Decider&) {};
    Racer outside = player();
    // The trigger ends 5 m from the origin.
    outside.position = {6, 0, 0};
    TestLevel last_lap = tower_level(), dear = tower_level();
    // A play of level 2 costs 66, twice the small price.
    dear.plays[0].power_level = 2;
    Racer wants_big = player(66);
    // The small one stays asked for as well, so the last case also shows that asking for both gets
    // the big one.
    wants_big.wants_big = true;

    EXPECT_EQ(offers(tower_level(), player(), rival(), nothing), 33);
    // A bar just short of the price buys nothing.
    EXPECT_EQ(offers(tower_level(), player(32.9f), rival(), nothing), 0);
    EXPECT_EQ(offers(tower_level(), outside, rival(), nothing), 0);
    // The box spans 19 m to 21 m, so a rival at 22 m is out of it.
    EXPECT_EQ(offers(tower_level(), player(), rival(22), nothing), 0);  // nobody would be hit
    EXPECT_EQ(offers(tower_level(), player(), rival(22), [](Decider& d) { d.switches.victims_not_required = true; }),
              33);
    EXPECT_EQ(offers(tower_level(), player(), rival(), [](Decider& d) { d.switches.levels[0] = false; }), 0);
    EXPECT_EQ(offers(tower_level(), player(), rival(), [](Decider& d) { d.rules.gauge = 1; }), 0);
    EXPECT_EQ(offers(tower_level(), player(), rival(), [](Decider& d) { d.rules.restricted = true; }), 0);
    EXPECT_EQ(offers(dear, player(66), rival(), nothing), 0);  // asks for a small one
    EXPECT_EQ(offers(dear, wants_big, rival(), nothing), 66);
}

// Runs some ticks with all cars in the trigger, and tells when something started.
std::vector<int> starts(Powerplays& powerplays, std::span<const Racer> racers, int ticks) {
    World world;
    std::vector<int> starts;
    for (int tick = 1; tick <= ticks; ++tick) {
        // Adds the tick once for each play started, so two starts in the same tick would show up
        // as a doubled number.
        for (std::size_t i = powerplays.step(world, racers, {}).started.size(); i > 0; --i) starts.push_back(tick);
    }
    return starts;
}

TEST(Decider, StartsOncePerTriggerHoweverManyCarsAreInIt) {
    // All three stand within the trigger's 5 m, and a start for each of them would be the mistake
    // to catch.
    const Racer racers[] = {player(), rival(0), rival(1)};
    for (const bool repeatable : {false, true}) {
        for (const bool names_timelines : {true, false}) {
            TestLevel level = tower_level();
            // An automatic trigger starts its play by itself when a car is in it.
            level.triggers[0].automatic = true;
            level.plays[0].repeatable = repeatable;
            // A trigger that names no timelines must behave just like one that names those of its
            // play.
            if (!names_timelines) level.triggers[0].timelines.clear();
            Powerplays powerplays(level.library());
            powerplays.decider.ai.emplace(qv_ai::DifficultySetting{}, Chances{});
            // It plays for a second; the step after that sees it, and the next one starts it anew.
            const auto expected = repeatable ? std::vector{2, 63} : std::vector{2};
            EXPECT_EQ(starts(powerplays, racers, 100), expected) << repeatable << names_timelines;
        }
    }
}

TEST(Decider, ComputersDriversPayWhatTheyHave) {
    Powerplays powerplays(tower_level().library());
    // With a chance of 1 the driver's first roll succeeds, so a single step is enough for the
    // charge.
    powerplays.decider.ai.emplace(qv_ai::DifficultySetting{}, Chances{.ordinary = {1, 1}});
    Racer target = player();
    // The target stands in the danger box, while the driver keeps the default place in the
    // trigger.
    target.position = {0, 0, 20};
    target.wants_small = false;
    Racer driver = {.key = 1, .skill = 1, .race_share = 0.5f};
    World world;
    powerplays.step(world, std::array{target, driver}, {});
    ASSERT_THAT(powerplays.decider.charges, SizeIs(1));
    // Computer drivers are charged through this list, by their index in racers; player_cost is for
    // the player.
    EXPECT_EQ(powerplays.decider.charges[0].car, 1u);
    EXPECT_EQ(powerplays.decider.charges[0].cost, 33);
    // As with the player, the start follows one step after the charge.
    EXPECT_THAT(powerplays.step(world, std::array{target, driver}, {}).started, SizeIs(1));
    EXPECT_EQ(powerplays.decider.owner_of(0), 1u);
}

// ---- Animated models

constexpr float quarter = std::numbers::sqrt2_v<float> / 2;

// A model whose arm turns a quarter about z in a second, with a body at its tip.
TestLevel arm_level(bool looping) {
    // The body is placed in the level, not relative to the play: 12 is 2 m from the joint, as the
    // play stands at 10.
    demo::AnimatedModel arm = {.path = "props/arm",
                               .animation = {.bones = {{.name = "joint_arm"}}},
                               .bodies = {{"arm", {12, 0, 0}, {1, 1, 1}}}};
    // 31 poses span one second at 30 a second. A quaternion holds half the angle, so a half angle
    // that ends at pi/4 makes a quarter turn.
    for (int frame = 0; frame <= 30; ++frame) {
        const float half = std::numbers::pi_v<float> / 4 * static_cast<float>(frame) / 30;
        arm.animation.bones[0].poses.push_back({{}, {0, 0, std::sin(half), std::cos(half)}});
    }
    // The model is shown for 1.1 s and the timeline runs for 1.2 s, both longer than the
    // animation, so the last pose has to be held.
    return {.plays = {{.id = "arm", .position = {10, 0, 0}, .timelines = {"plays/arm"}}},
            .timelines = {{.id = "arm",
                           .seconds = 1.2f,
                           .effects = {{.name = "props/arm", .type = 5, .start = 0, .end = 1.1f}},
                           .looping = looping}},
            .models = {arm}};
}

TEST(Powerplays, BodiesGoWithTheirBones) {
    Powerplays powerplays(arm_level(false).library());
    World world = weightless();
    // Started directly, without trigger, racers or price, to leave the decider out of it.
    powerplays.runner.start(0);
    // Four ticks more than the animation's 60, to cover the change from moving to holding.
    for (int tick = 1; tick <= 64; ++tick) {
        // This has to come before the world step: after tick 1 the body is expected at the angle
        // for 1/60 s, not at its first place.
        powerplays.step(world, {}, {});
        world.step();
        ASSERT_EQ(world.body_count(), 1u);
        // 2 m from the joint, which is at 10, 0, 0.
        const float angle = std::numbers::pi_v<float> / 2 * std::min(1.0f, static_cast<float>(tick) / 60);
        const V3 expected = {10 + 2 * std::cos(angle), 2 * std::sin(angle), 0};
        EXPECT_LT(length(world.body(0).transform.p - expected), 1e-3f) << tick;
        // The body must turn with the bone too, not just travel along the arc: its own x axis
        // points along the arm.
        EXPECT_NEAR(world.body(0).transform.q.rotate({1, 0, 0}).y, std::sin(angle), 1e-3f) << tick;
    }
    // It stays where it came to rest.
    for (int tick = 0; tick < 10; ++tick) {
        powerplays.step(world, {}, {});
        world.step();
    }
    EXPECT_LT(length(world.body(0).transform.p - V3{10, 2, 0}), 1e-3f);
    EXPECT_EQ(world.body(0).linear_velocity, V3{});
}

TEST(Powerplays, ARepeatedModelTakesItsOldBodiesAway) {
    Powerplays powerplays(arm_level(true).library());
    World world = weightless();
    powerplays.runner.start(0);
    // 300 ticks are 5 s, enough for four full rounds of 1.2 s and the start of a fifth.
    for (int tick = 0; tick < 300; ++tick) {
        powerplays.step(world, {}, {});
        world.step();
    }
    // body_count() goes on counting bodies that were taken away, so those still there have to be
    // counted through is_present(). The large total proves that new bodies were really made in
    // each round.
    std::size_t present = 0;
    for (BodyId id = 0; id < world.body_count(); ++id) present += world.is_present(id);
    EXPECT_EQ(present, 1u);
    EXPECT_GT(world.body_count(), 3u);
}

// A damaged file may have fewer places than bones, fewer bones than tracks, and so on.
TEST(Powerplays, PlayModelsWhoseListsDoNotMatch) {
    // Lets a fatal error arrive at EXPECT_NO_THROW below as an exception.
    const qv_base::FatalThrows fatal_throws;
    TestLevel level = {.plays = {{.id = "lift", .timelines = {"plays/lift"}}},
                       .timelines = {{.id = "lift",
                                      .seconds = 1,
                                      .effects = {{.name = "props/lift", .type = 5, .start = 0, .end = 1}}}},
                       .models = {lift("props/lift")}};
    level.models[0].bodies = {{"cabin", {2, 1, 0}, {1, 1, 1}}};
    const demo::Bytes plays = level.files().powerplays;
    const auto plays_ark = qv_assets::ark::MemArk::create(plays);

    // The file is written correctly once, then damaged in one place at a time.
    demo::Bytes bodies = demo::powerplay_bodies({}, {}, level.models);
    int played = 0;
    for (std::uint8_t& count : bodies) {
        // Any byte equal to the number of bones may be one of the counts, so all of them are tried
        // in turn, including those that match by chance.
        if (count != level.models[0].animation.bones.size()) continue;
        --count;
        const demo::Bytes archive = demo::archive::write({{"subtracks/a/docks.hkpps", bodies}});
        // Put back once the archive is written, so that the next round again differs from a good
        // file in a single byte.
        ++count;
        const auto level_ark = qv_assets::ark::MemArk::create(archive);
        const auto library =
            Library::build({.level_name = "docks", .level = &*level_ark, .powerplays = {&*plays_ark}}, U'a');
        // Refusing the damaged file is a fair answer too; what must not happen is that it loads
        // and then fails while playing.
        if (!library) continue;
        World world = weightless();
        Powerplays powerplays(*library);
        powerplays.runner.start(0);
        EXPECT_NO_THROW(powerplays.step(world, {}, {})) << "byte " << &count - bodies.data();
        ++played;
    }
    // Guards against a test that passes because every file was refused or no byte matched.
    EXPECT_GT(played, 10);
}

// ---- Remains

TEST(Rest, StandsInTheLevelUntilItIsReleased) {
    const auto library = arm_level(false).library();
    const auto everything = [](std::size_t) { return true; };
    // The function picks the plays by index; with none picked, nothing stands.
    EXPECT_THAT(Rest::pieces_of(*library, [](std::size_t) { return false; }).pieces(), IsEmpty());

    World world;
    // Unlike pieces_of(), bind() also puts the pieces' bodies into the world.
    Rest rest = Rest::bind(world, *library, everything);
    ASSERT_THAT(rest.pieces(), SizeIs(1));
    EXPECT_EQ(rest.pieces()[0].model, "props/arm.model");
    EXPECT_EQ(rest.pieces()[0].transform.t, (V3{10, 0, 0}));
    ASSERT_EQ(rest.body_count(), 1u);
    EXPECT_EQ(world.body(0).transform.p, (V3{12, 0, 0}));

    // The body's upper side is at 1 m.
    EXPECT_THAT(rest.keep_carrying(world, std::array{V3{12, 2.6f, 0}, V3{12, -0.6f, 0}, V3{20, 1, 0}}, 1.5f),
                IsEmpty());
    // 1.4 m above the upper side is near enough. The body is taken out of the world and its name
    // returned.
    EXPECT_THAT(rest.keep_carrying(world, std::array{V3{12, 2.4f, 0}}, 1.5f), ElementsAre("arm.model/body|arm"));
    EXPECT_FALSE(world.is_present(0));

    // The body removed before keeps its id, so the one added here gets id 1.
    Rest other = Rest::bind(world, *library, everything);
    // Release goes by the model's path, and another model's path must leave everything standing.
    other.release(world, "props/other.model");
    EXPECT_EQ(other.body_count(), 1u);
    other.release(world, "props/arm.model");
    EXPECT_EQ(other.body_count(), 0u);
    EXPECT_THAT(other.pieces(), IsEmpty());
    EXPECT_FALSE(world.is_present(1));
}

TEST(Rest, LeavesOutWhatATimelineShowsByItself) {
    TestLevel level = arm_level(false);
    // The effect's event name is what Model0 refers to. As the timeline shows that model itself,
    // leaving a piece for it would show it twice.
    level.timelines[0].effects[0].event = "arm";
    level.timelines[0].effects.push_back({.name = "show",
                                          .type = 0,
                                          .start = 0,
                                          .end = 1,
                                          .more = {event("ShowStandardTimelineModels", {{"Model0", "arm"}})}});
    EXPECT_THAT(Rest::pieces_of(*level.library(), [](std::size_t) { return true; }).pieces(), IsEmpty());
}

}  // namespace
}  // namespace qv_powerplay
