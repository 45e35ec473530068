/*
 * Checks the particle system from outside: a test builds a `System` from particle classes, starts
 * emitters or bursts, steps it and compares counts or sprites with known numbers. One step is a
 * sixtieth of a second. An emitter makes its particles during steps, while a burst makes them at
 * once, so sprites can be looked at before time has passed. The tests begin with `still()` and
 * change the fields they are about, so that movement or a changed size comes from those fields.
 */
#include "qv-particles/sim.hpp"

#include <gmock/gmock.h>

#include <limits>

namespace qv_particles {
namespace {

using testing::ElementsAre;

constexpr float infinite = std::numeric_limits<float>::infinity();

// Stands still and does not change.
Params still(float rate = 60, float life_span = 100) {
    constexpr Envelope always_1{1, 1, 1, 0, 1, 1};
    return {.name = "Dust",
            .life_span = life_span,
            .rate = rate,
            .size_range_x = {1, 1},
            .size_range_y = {1, 1},
            .size_envelope_x = always_1,
            .size_envelope_y = always_1,
            .alpha_envelope = always_1};
}

// Gives the net growth in each tick. A death would lower the number, and more deaths than births
// would wrap the unsigned difference, so callers need particles that outlive the ticks counted.
std::vector<std::size_t> counts_by_tick(System& system, int ticks) {
    std::vector<std::size_t> emitted;
    for (int i = 0; i < ticks; ++i) {
        const std::size_t before = system.particle_count();
        system.step();
        emitted.push_back(system.particle_count() - before);
    }
    return emitted;
}

TEST(Particles, ComeAtTheRateOfTheirClass) {
    // At 60 ticks a second, a rate of 90 is 1.5 a tick: the running totals 1.5, 3, 4.5 and 6 have
    // the whole parts 1, 3, 4 and 6, hence 1, 2, 1, 2. The fraction must be carried over, or a
    // rate of 30 would never emit. Negative and infinite rates emit nothing.
    const struct {
        float rate;
        std::vector<std::size_t> in_ticks;
    } cases[] = {{90, {1, 2, 1, 2}}, {30, {0, 1, 0, 1}}, {-60, {0, 0, 0, 0}}, {infinite, {0, 0, 0, 0}}};
    for (const auto& [rate, in_ticks] : cases) {
        System system({still(rate)}, 100);
        system.spawn_emitter(0, 0, {});
        EXPECT_EQ(counts_by_tick(system, 4), in_ticks) << rate;
    }
}

// The values were worked out apart from this program.
TEST(Particles, StartAsTheEmittersSeedSays) {
    Params spray = still(60, 2);
    spray.life_span_randomise = 0.5f;
    spray.initial_velocity_base = 10;
    spray.initial_velocity_rand = 4;
    spray.spread = {0.5f, 0.5f};
    System system({spray}, 1000);
    const std::uint32_t id = system.spawn_emitter(0, 0, {});
    EXPECT_EQ(id, 1u);
    system.step();
    const auto sprites = system.sprites({});
    ASSERT_EQ(sprites.size(), 1u);
    EXPECT_NEAR(sprites[0].velocity.x, 1.6360f, 1e-4f);
    EXPECT_NEAR(sprites[0].velocity.y, 9.9862f, 1e-4f);
    EXPECT_NEAR(sprites[0].velocity.z, -5.0088f, 1e-4f);
    // One tick of a life that the seed drew as 2.46108 seconds.
    EXPECT_NEAR(sprites[0].life_fraction, 1 / 60.0f / 2.46108f, 1e-6f);

    EXPECT_EQ(system.stop(id), 0u);
    // Together with the step above this makes 147 ticks, or 2.45 seconds, just short of the life
    // span. The 148th reaches 2.467 seconds and ends the particle.
    for (int tick = 2; tick < 148; ++tick) system.step();
    EXPECT_EQ(system.particle_count(), 1u);
    system.step();
    EXPECT_EQ(system.particle_count(), 0u);
}

TEST(Particles, WithoutRoomAreCountedAndNeverMade) {
    // 3e9 a second is 50 million a tick, of which 50 fit and the rest are counted as dropped.
    System system({still(3e9f)}, 50);
    system.spawn_emitter(0, 0, {});
    system.step();
    EXPECT_EQ(system.particle_count(), 50u);
    EXPECT_NEAR(static_cast<double>(system.dropped()), 3e9 / 60 - 50, 10);

    const std::uint64_t dropped = system.dropped();
    // The system is still full, so the whole burst of 60 adds to the count.
    system.burst(0, 1, {}, {}, 60);
    EXPECT_EQ(system.particle_count(), 50u);
    EXPECT_EQ(system.dropped(), dropped + 60);
}

TEST(Particles, LiveForOneTickAtLeast) {
    System system({still(0, 0)}, 10);
    // A life span of 0 must not remove the particles before they could be drawn once; the first
    // step does.
    system.burst(0, 0, {}, {}, 3);
    EXPECT_EQ(system.particle_count(), 3u);
    system.step();
    EXPECT_EQ(system.particle_count(), 0u);
}

TEST(Particles, FallSlowDownAndDriftWithTheWind) {
    Params leaf = still();
    leaf.initial_velocity_base = 6;
    leaf.acceleration = {0, -60, 0};
    leaf.fixed_velocity = {3, 0, 0};
    leaf.drag = -0.1f;
    leaf.drag_direction = {0, 1, 0};
    System system({leaf}, 1);
    system.burst(0, 0, {.position = {0, 10, 0}, .normal = {0, 0, 0}}, {}, 1);
    system.step();
    const Sprite sprite = system.sprites({}).front();
    // Gravity takes 60 / 60 = 1 from the speed of 6 before drag shrinks the rest to about 4.917.
    // Drag first would give about 4.901, which the tolerance tells apart. The position then moves
    // by the new speed, not the old one.
    const float fall = (6 - 1) * std::exp(-1 / 60.0f);  // without a normal it started upwards
    // The drag direction has no x part, so the drift keeps its full 3.
    EXPECT_NEAR(sprite.velocity.x, 3, 1e-5f);
    EXPECT_NEAR(sprite.velocity.y, fall, 1e-5f);
    EXPECT_NEAR(sprite.position.x, 3 / 60.0f, 1e-5f);
    EXPECT_NEAR(sprite.position.y, 10 + fall / 60, 1e-5f);
}

TEST(Particles, FillTheVolumeThatStandsOnTheNormal) {
    Params cloud = still();
    cloud.emitter_volume = {2, 10, 4};
    for (const VolumeType type : {VolumeType::Box, VolumeType::Sphere}) {
        cloud.emitter_volume_type = type;
        System system({cloud}, 1000);
        // The normal points along z and is not of unit length. The volume's y extent of 10 turns
        // onto z and its z extent of 4 onto y, which is why the expected values below swap them.
        system.burst(0, 7, {.position = {5, 0, 0}, .normal = {0, 0, 3}}, {}, 1000);
        V3 low{9, 9, 9}, high{-9, -9, -9};
        for (const Sprite& sprite : system.sprites({})) {
            low = min(low, sprite.position - V3{5, 0, 0});
            high = max(high, sprite.position - V3{5, 0, 0});
        }
        // A box is as wide as its volume says, a sphere reaches as far to each side.
        const float scale = type == VolumeType::Box ? 0.5f : 1;
        // Random points seldom touch the very edge, so the tolerances grow with the extent.
        EXPECT_NEAR(high.x, 2 * scale, 0.3f);
        EXPECT_NEAR(high.y, 4 * scale, 0.6f);
        EXPECT_NEAR(high.z, 10 * scale, 1.5f);
        EXPECT_NEAR(low.z, -10 * scale, 1.5f);
    }
}

TEST(Particles, FollowTheStateOfTheCar) {
    Params smoke = still(0);
    smoke.rate = 60;
    constexpr std::uint32_t sliding = 3;
    // Without sliding the rate is multiplied by 0. With a slide of 1 it is tripled, 60 x 3 / 60 =
    // 3 a tick, and alpha is halved. The entry for 39 leaves both results as they are.
    smoke.modulations = {{sliding, destination::rate, {0, 3, 3, 1, 1, 1}},
                         {sliding, destination::alpha_envelope + 1, {0, 0.5f, 0.5f, 1, 1, 1}},
                         {sliding, 39, {0, 0, 0, 0, 0, 0}}};
    System system({smoke}, 100);
    const std::uint32_t id = system.spawn_emitter(0, 0, {});
    system.step();
    EXPECT_EQ(system.particle_count(), 0u);
    system.set(id, {}, {.wheel_slide = 1});
    system.step();
    EXPECT_EQ(system.particle_count(), 3u);
    EXPECT_FLOAT_EQ(system.sprites({}).front().alpha, 0.5f);
}

TEST(Particles, OfWavyClassesComeAndGo) {
    Params puffs = still(120);
    puffs.lfos[0] = {destination::rate, Lfo::Wave::Square, 15, 1, 1, 0};  // a period of four ticks
    // At frequency 0 the wave stays at its phase of 0.75, where a sawtooth from -1 to 1 stands at
    // 0.5: 1 + 0.5 x 0.5 = 1.25.
    puffs.lfos[1] = {destination::size_range_x, Lfo::Wave::Sawtooth, 0, 1, 0.5f, 0.75f};
    System system({puffs}, 100);
    system.spawn_emitter(0, 0, {});
    EXPECT_THAT(counts_by_tick(system, 6), ElementsAre(4, 4, 0, 0, 4, 4));
    EXPECT_FLOAT_EQ(system.sprites({}).front().size[0], 1.25f);
}

TEST(Sprites, AreSortedFromFarToNearAndKeepTheirOrderOtherwise) {
    System system({still()}, 10);
    // Seen from the origin, -3 and 3 are equally far, so the one made first must stay first.
    const float places[] = {1, -3, 3, 2};
    for (const float x : places) system.burst(0, 0, {.position = {x, 0, 0}}, {}, 1);
    std::vector<float> seen;
    for (const Sprite& sprite : system.sprites({})) seen.push_back(sprite.position.x);
    EXPECT_THAT(seen, ElementsAre(-3, 3, 2, 1));
}

TEST(Sprites, FadeWithTheDistance) {
    Params far = still();
    far.fade_in_distance = 10;
    far.fade_out_distance = 20;
    far.far_clip_distance = 18;
    System system({far}, 1);
    system.burst(0, 0, {}, {}, 1);
    // Between 10 and 20 alpha falls in a straight line, (20 - 17) / 10 = 0.3. At 19 that would be
    // 0.1, but the clip distance of 18 makes it 0. The sprite stays in the list even then.
    const std::pair<float, float> alphas[] = {{5, 1}, {15, 0.5f}, {17, 0.3f}, {19, 0}};
    for (const auto& [distance, alpha] : alphas)
        EXPECT_NEAR(system.sprites({0, 0, distance}).front().alpha, alpha, 1e-5f) << distance;
}

}  // namespace
}  // namespace qv_particles
