/*
 * Tests the particle effects of cars and of power plays with small particle files written in
 * memory. The car tests push a body in a demo race and look at the sprites that come of it. The
 * power-play test feeds start and end events by hand and follows each sprite by its place.
 */
#include "qv-visual/fx.hpp"

#include <gmock/gmock.h>

#include <numbers>

#include "qv-sandbox/testing/demo_race.hpp"
#include "writers/particles.hpp"

namespace qv_visual {
namespace {

using qv_math::V3;
using qv_sandbox::GameInMemory;
using qv_sandbox::Sim;
using qv_scene::Sprite;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
namespace written = demo::particles;

// Three different values, so that a mixed-up channel would show.
constexpr V3 dim = {0.5f, 0.25f, 0.125f};

// The same colour in all three parts of the envelope, so a sprite's age does not change what the
// tests compare.
written::ColourEnvelope only(const written::Colour& colour) {
    return {colour, colour, colour};
}
constexpr written::Colour red = {1, 0, 0}, green = {0, 1, 0}, white = {1, 1, 1};

// Tyres smoke once they slide; small sparks are green, large ones red.
GameInMemory game_with(std::uint32_t version) {
    written::Class smoke{.name = "smoke_slide", .life = 100, .rate = 60, .colour = only(white)};
    smoke.influences = {{3, written::rate, {0, 0, 1, 0.2f, 0.2f, 0.21f}}};  // the wheel slides
    smoke.light = written::Light::volumetric;
    written::Class small{.name = "crash_sparks_s", .life = 100, .colour = only(green)};
    // Lifts the sparks' colour to 3, which the test of the hull expects.
    small.emissivity = {3, 3, 3};
    written::Class large = small;
    large.name = "crash_sparks_l";
    large.colour = only(red);
    const auto file = written::file(version, {smoke, small, large});
    // The same file goes into both archives, the resident one for Fx and the level's for PpFx.
    return GameInMemory({{"anything", file}}, {{"anything", file}});
}

std::array<float, 3> colour(const Sprite& sprite) {
    return {sprite.colour[0], sprite.colour[1], sprite.colour[2]};
}

class CarEffects : public testing::Test {
protected:
    // Declared before `effects`, which is created from its resident archive.
    const GameInMemory game = game_with(2);
    Sim sim = qv_sandbox::demo_sim({});
    Fx effects = Fx::create(*game.archives.resident, dim).value();

    void run(int ticks) {
        for (; ticks > 0; --ticks) effects.tick(sim, sim.tick({}));
    }
};

TEST_F(CarEffects, SmokeRisesFromTyresThatSlide) {
    run(60);
    EXPECT_THAT(effects.sprites({}), IsEmpty()) << "the car stands";

    // The car's own sideways axis in the world, so that the tyres slide whichever way it faces.
    const V3 side = sim.level.world.body(sim.car.body()).transform.q.rotate({1, 0, 0});
    sim.level.world.set_velocity(sim.car.body(), side * 12, {});
    run(10);
    const V3 origin = sim.car.origin(sim.level.world);
    const auto smoke = effects.sprites({});
    // More than 30 after 10 ticks means more than three new sprites a tick.
    EXPECT_GT(smoke.size(), 30u);
    for (const Sprite& sprite : smoke) {
        EXPECT_LT(std::abs(sprite.position.y - origin.y), 0.25f) << "it comes from the road";
        EXPECT_LT(length(sprite.position - origin), 5);
        // White smoke takes on the light as it is: 1 * 0.5, 1 * 0.25, 1 * 0.125.
        EXPECT_THAT(colour(sprite), ElementsAre(dim.x, dim.y, dim.z));
    }
}

// The car falls on its roof.
TEST_F(CarEffects, SparksFlyWhereTheHullIsHit) {
    // A soft touch gives nothing, 6 m/s the small green sparks and 25 m/s the large red ones.
    // Their colours are 3 times the class's own, without `dim`, as they glow by themselves.
    const struct {
        float speed;  // m/s
        std::array<float, 3> colour;
        std::size_t least, most;  // sparks, of one or two points
    } cases[] = {{1, {}, 0, 0}, {6, {0, 3, 0}, 24, 64}, {25, {3, 0, 0}, 60, 120}};
    const V3 start = sim.car.origin(sim.level.world);
    for (const auto& [speed, expected, least, most] : cases) {
        // New effects for each case, so that no sparks of the case before are counted.
        Fx fresh = Fx::create(*game.archives.resident, dim).value();
        // Half a turn about the z axis, 2 m above the start.
        sim.level.world.set_transform(sim.car.body(), {{0, 0, 1, 0}, start + V3{0, 2, 0}});
        std::vector<Sprite> sparks;
        for (int tick = 0; tick < 100 && sparks.empty(); ++tick) {
            // Set again before each tick, so that gravity does not build up speed and the hull
            // hits at about the speed of the case. The loop ends at the first sparks; the slowest
            // case has to run all 100 ticks without any.
            sim.level.world.set_velocity(sim.car.body(), {0, -speed, 0}, {});
            fresh.tick(sim, sim.tick({}));
            sparks = fresh.sprites({});
        }
        EXPECT_GE(sparks.size(), least) << speed;
        EXPECT_LE(sparks.size(), most) << speed;
        for (const Sprite& spark : sparks) EXPECT_EQ(colour(spark), expected);
    }
}

// Both games differ in nothing but the version: cars want 2, power plays 3.
TEST(RaceEffects, AreTakenFromFilesOfTheRightVersion) {
    const GameInMemory cars = game_with(2), powerplays = game_with(3);
    EXPECT_TRUE(Fx::create(*cars.archives.resident, dim));
    EXPECT_FALSE(Fx::create(*powerplays.archives.resident, dim));
    EXPECT_TRUE(PpFx::create(*powerplays.archives.level, dim));
    EXPECT_FALSE(PpFx::create(*cars.archives.level, dim));
}

TEST(PowerplayEffects, LastFromTheStartOfAnEffectToItsEnd) {
    using qv_powerplay::Event;
    qv_powerplay::Library library;
    // Names come with folders, either kind of slash and mixed case. The first finds its class; the
    // second, which ends in ".Cat", is reported missing below, without its folder but with its
    // ending.
    library.timelines = {
        {.path = "fall", .effects = {{.name = "effects\\Smoke_Slide.cat"}, {.name = "effects/smoke_slide.Cat"}}}};
    written::Class smoke{.name = "SMOKE_SLIDE", .life = 100, .rate = 60};
    // The resident archive holds no particles at all, since PpFx reads the level's. The class is
    // there twice, yet each tick adds just one sprite.
    const GameInMemory game({{"x", demo::to_bytes("x")}}, {{"anything", written::file(3, {smoke, smoke})}});
    PpFx effects = PpFx::create(*game.archives.level, dim).value();

    // All events share one timeline and instance, so only the effect and the copy tell them apart.
    const auto event = [](Event::Kind kind, std::size_t effect, float x, std::size_t copy = 0) {
        return Event{.kind = kind,
                     .id = {.timeline = 0, .instance = 4, .effect = effect},
                     .transform = {.t = {x, 0, 0}},
                     .copy = copy};
    };
    // Returns the x of each sprite, which tells the start it came from.
    const auto run = [&](std::vector<Event> events, int ticks) {
        effects.events(library, events);
        for (; ticks > 0; --ticks) effects.step();
        std::vector<float> places;
        for (const Sprite& sprite : effects.sprites({})) places.push_back(sprite.position.x);
        return places;
    };
    // Two ticks make two sprites at 5. The second effect, at 6, has no class and adds none.
    EXPECT_THAT(run({event(Event::Kind::Start, 0, 5), event(Event::Kind::Start, 1, 6)}, 2), ElementsAre(5, 5));
    // The same effect and copy again: it goes on at 7 and no longer at 5, but the sprites already
    // there live on.
    EXPECT_THAT(run({event(Event::Kind::Start, 0, 7)}, 1), ElementsAre(7, 5, 5)) << "it started anew";
    // Copy 1 starts at 9 beside copy 0, so this tick adds one sprite at 9 and one at 7.
    EXPECT_THAT(run({event(Event::Kind::Start, 0, 9, 1)}, 1), ElementsAre(9, 7, 7, 5, 5)) << "and burns there, too";
    // Copy 1 has ended and its sprite stays, while copy 0 adds a third at 7.
    EXPECT_THAT(run({event(Event::Kind::End, 0, 0, 1)}, 1), ElementsAre(9, 7, 7, 7, 5, 5));
    // With both ended, five more ticks add nothing to the six sprites.
    EXPECT_THAT(run({event(Event::Kind::End, 0, 0)}, 5), SizeIs(6));
    // Counts starts, not classes: those at 5, 7 and 9.
    EXPECT_EQ(effects.tally().matched, 3u);
    EXPECT_THAT(effects.tally().missing, ElementsAre("smoke_slide.cat"));
}

}  // namespace
}  // namespace qv_visual
