/*
 * Drives the crash machine tick by tick on a bare rigid body and checks which crash is chosen, how
 * the body moves and what the loaders read. The fixture holds machine, input, body, air and random
 * state, which all go into every step; a test describes a contact in the input, steps, and then
 * reads back the mode and the body. Choosing a crash draws from the shared random state, so
 * expected modes depend on its starting value and on how many draws came before. Tests on the
 * configuration and on saved images need no fixture.
 */
#include <gmock/gmock.h>

#include <cstring>
#include <set>

#include "qv-base/fatal.hpp"
#include "qv-vehicle/crash_machine.hpp"
#include "qv-vehicle/crash_spin.hpp"

namespace qv_vehicle {
namespace {

using testing::ElementsAre;

class NoCrashParams final : public CrashParams {
public:
    std::optional<float> value(std::string_view, std::string_view) const override { return {}; }
};

TEST(CrashConfig, MissesEveryNameOfAnEmptySource) {
    // An empty source is no error: loading still succeeds, and each name that was looked up
    // without success lands in the list of missing ones.
    const auto missing = CrashConfig::load(NoCrashParams()).missing;
    EXPECT_EQ(missing.size(), 2289);
    EXPECT_EQ(missing.front(), "Selection - Human/Simple/Simple");
    // A set drops duplicates, so equal sizes mean that no two parameters share a name.
    EXPECT_EQ(std::set(missing.begin(), missing.end()).size(), missing.size());
}

TEST(CrashConfig, RampsHoldThenChange) {
    // The ramp stays at 2 for 1 s and then takes 4 s to reach 6. At 2 s a quarter of the change is
    // done, 2 + 4 * 1/4 = 3; from 5 s on the value stays at 6.
    const Ramp ramp{2, 6, 1, 4};
    for (const auto& [time, value] : {std::pair{0.0f, 2.0f}, {1.0f, 2.0f}, {2.0f, 3.0f}, {5.0f, 6.0f}, {9.0f, 6.0f}}) {
        EXPECT_FLOAT_EQ(ramp.at(time), value) << time;
    }
}

// A car of 1000 kg that drives at 20 m/s along z; its top speed is 20 m/s as well.
class CrashTest : public testing::Test {
protected:
    CrashTest() {
        body.inv_mass = 0.001f;
        body.inv_inertia = {0.0005f, 0.0004f, 0.002f};
        // Both velocities start out equal, so the first step finds no sudden change of speed
        // between two ticks.
        body.velocity = machine.state.last_velocity = {0, 0, 20};
        body.undo_gravity = 9.81f;
        input.top_speed = 20 * mph_per_mps;
        input.grounded_wheels = 4;
        input.half_width = 0.9f;
        input.half_length = 2;
        input.dt = 1 / 60.0f;
    }

    void collide(const V3& point, const V3& normal) {
        input.cause = CrashCause::Collision;
        input.point = point;
        input.push = normal;
        input.relative_velocity = body.velocity;
    }

    // The cause is cleared after the first tick. Over several ticks a contact therefore counts
    // once, and the rest of them play out the crash that it began.
    void step(int ticks = 1) {
        for (int tick = 0; tick < ticks; ++tick) {
            machine.step(input, air, body, world, random);
            input.cause = CrashCause::None;
        }
    }

    CrashMachine machine{std::make_shared<CrashConfig>(), {}};
    CrashInput input;
    SimpleBody body;
    Air air;
    CrashRandom random;
    // Null means that there is no geometry to cast rays against; the corner test passes its own
    // walls instead.
    const CornerWorld* world = nullptr;
};

TEST_F(CrashTest, DrawsAmongTheCrashesThatFollowTheCause) {
    input.cause = CrashCause::Explosion;
    std::vector<int> modes;
    for (int i = 0; i < 8; ++i) {
        modes.push_back(crash_classify::classify(machine.state, *machine.config, input, body, nullptr, random));
    }
    // The sequence is fixed by the initial random state, so an additional draw or a different
    // order of draws inside the classification changes these numbers.
    EXPECT_THAT(modes, ElementsAre(7, 7, 21, 11, 11, 5, 6, 21));

    // Of eleven equal shares the tenth ends at 0.9091. What is drawn goes up to 0.999: 0.9095 of that lies before it.
    random.state = 105265575;
    // 0.9095 * 0.999 is 0.9086, just below 10/11 = 0.9091, so the tenth share wins. Without the
    // factor the same draw would fall into the eleventh.
    EXPECT_EQ(crash_classify::classify(machine.state, *machine.config, input, body, nullptr, random), 20);
}

TEST_F(CrashTest, CountsOnlyTheCrashesThatFitTheSpeed) {
    input.cause = CrashCause::Explosion;
    // The car still does 20 m/s while its top speed is now 42 m/s: a share of 0.476, just under
    // the half that is needed, which leaves the simple crash as the fallback.
    input.top_speed *= 2.1f;  // every explosion needs half the top speed
    step();
    EXPECT_EQ(machine.state.mode, crash_mode::simple);
    EXPECT_EQ(random.state, 123456789);  // nothing to draw
}

TEST_F(CrashTest, AWallAheadIsAHeadOnCrash) {
    collide({0, 0, 2}, {0, 0, -1});
    step();
    EXPECT_EQ(machine.state.mode, crash_mode::head_on);
    // The state keeps this speed in miles per hour, as it was before the impact, whereas the
    // body's velocity below is in metres per second and already reduced.
    EXPECT_NEAR(machine.state.collision_speed, 20 * mph_per_mps, 1e-3);
    EXPECT_NEAR(body.velocity.z, 10, 1e-4);  // half of it, by default
    EXPECT_EQ(air.state, AirState::Crashing);
    EXPECT_FALSE(body.undo_gravity);
    EXPECT_NEAR(body.offset.y, 0.6f, 1e-6);
}

TEST_F(CrashTest, AWallBesideIsAGlancingOne) {
    // The normal has length 1 and points mostly sideways, so 12 of the 20 m/s go into the wall and
    // the contact is a scrape rather than a head-on hit.
    collide({0.9f, 0, 1}, {-0.8f, 0, -0.6f});
    step();
    const int mode = machine.state.mode;
    // Three groups of three modes fit such a contact and the draw may land in any of them, so the
    // test accepts the groups and not one number.
    EXPECT_TRUE((mode >= 2 && mode < 5) || (mode >= 8 && mode < 11) || (mode >= 16 && mode < 19)) << mode;
}

// Everything with x above a limit is solid, from 2.5 m ahead on.
class WallTo final : public CornerWorld {
public:
    explicit WallTo(float limit) : limit_(limit) {}
    std::optional<V3> cast(const V3& from, const V3& to) const override {
        // Finds where the line through both points crosses the plane z = 2.5, so the two points
        // must differ in z. From z = 2 to z = 3 the factor is 0.5 and the hit lies halfway.
        const V3 hit = from + (to - from) * ((2.5f - from.z) / (to.z - from.z));
        return hit.x > limit_ ? std::optional(hit) : std::nullopt;
    }

private:
    float limit_;
};

TEST_F(CrashTest, TheEndOfAWallIsACorner) {
    const WallTo edge(0.5f), whole(-10);
    // The contact is at x = 0.8, which both walls cover. The first one ends at x = 0.5, within the
    // width of the car, while the other reaches far past its other side.
    for (const auto& [wall, is_corner] : {std::pair{&edge, true}, {&whole, false}}) {
        // The second wall needs a fresh state, or the corner flag found at the first one could
        // still be set.
        machine.state = {.last_velocity = body.velocity};
        collide({0.8f, 0, 2}, {0, 0, -1});
        crash_classify::classify(machine.state, *machine.config, input, body, wall, random);
        EXPECT_EQ(machine.state.corner, is_corner);
    }
}

TEST_F(CrashTest, ADrivingCarIsLeftAlone) {
    input.center_of_mass = {0, 0.5f, 0};
    // The body's offset already equals the centre of mass in the input, so the step has nothing to
    // shift and the velocity can be compared exactly after ten seconds.
    body.offset = {0, 0.5f, 0};
    step(600);
    EXPECT_EQ(machine.state.mode, crash_mode::none);
    EXPECT_EQ(body.velocity, (V3{0, 0, 20}));
    EXPECT_TRUE(body.undo_gravity);
}

TEST_F(CrashTest, ACarOnItsRoofIsAWreck) {
    body.velocity = {};
    input.grounded_wheels = 0;
    // The roof is not modelled by a rotation: standing still without a wheel on the ground is
    // enough. After 119 ticks, 1.98 s, the car is still no wreck; after 122 ticks, 2.03 s, it is
    // one.
    step(119);
    EXPECT_EQ(machine.state.mode, crash_mode::none);
    step(3);
    EXPECT_EQ(machine.state.mode, crash_mode::simple);
}

TEST_F(CrashTest, CrushingEndsEveryOtherCrash) {
    collide({0, 0, 2}, {0, 0, -1});
    step(30);
    input.cause = CrashCause::Crushed;
    step();
    EXPECT_EQ(machine.state.mode, crash_mode::crushed);
    EXPECT_EQ(body.velocity, V3());
}

// Whatever way a crash takes, with every manoeuvre switched on it does something to the car and never breaks it.
TEST_F(CrashTest, EveryCrashPlaysToItsEnd) {
    auto config = std::make_shared<CrashConfig>();
    const Ramp free{3, 3};
    // The pointers lead to the first element of each table, so just that variant gets its turns.
    for (auto* tumbles : {config->flips.data(), config->rolls.data()}) {
        tumbles->flip_revs = tumbles->roll_revs = 1;
        tumbles->revs_limits = {free, free, free};
    }
    config->corner_rolls[0].roll_revs = config->corner_rolls[0].linear_scale = 1;
    config->corner_rolls[0].revs_limits = {free, free, free};
    config->yaw_and_slide[0].revs_limits = {free, free, free};
    config->yaw_then_roll[0].rolling_revs_limits = {free, free, free};
    // The machine shares this object instead of copying it, so the weights that are rewritten for
    // each case below reach it without another assignment.
    machine.config = config;

    struct Case {
        int mode;
        V3 least_spin;  // revolutions per second that are reached about each of the car's axes
    };
    for (const auto& [mode, least_spin] : {
             Case{crash_mode::yaw_and_slide, {0, 0.4f, 0}},
             Case{crash_mode::yaw_then_roll, {0, 0.9f, 1.4f}},
             Case{crash_mode::forward_flip, {0.9f, 0, 0.9f}},
             Case{crash_mode::roll, {0.9f, 0, 0.9f}},
             Case{crash_mode::corner_roll, {0, 0, 0.9f}},
             Case{crash_mode::drone_takedown, {0, 0.7f, 0}},
         }) {
        // With a single weight left in every row, the draw can give no other mode, whichever row
        // belongs to the car and the cause.
        for (auto& weights : config->selection) {
            weights = {};
            weights[mode] = 1;
        }
        // All cases run on one machine and one body, so both are put back to a car at 20 m/s
        // before the next explosion.
        machine.state = {.last_velocity = {0, 0, 20}};
        body = {};
        body.inv_mass = 0.001f;
        body.inv_inertia = {0.0005f, 0.0004f, 0.002f};
        body.velocity = {0, 0, 20};
        input.cause = CrashCause::Explosion;
        input.point = {1, 0, -2};
        input.push = {-1000, 1000, 1000};

        V3 most;
        for (int tick = 0; tick < 180; ++tick) {
            step();
            // The body's spin is in world axes and in radians per second; the limits are about the
            // car's own axes and in revolutions per second.
            const V3 spin = body.rotation_columns().to_local(body.spin) * (1 / crash_spin::radians_per_rev);
            // The larger of a vector and its negative is the absolute value of each component, so
            // a turn either way counts.
            most = max(most, max(spin, -spin));
            // The test turns the body itself, since the car's axes must follow the spin for the
            // next step; normalising keeps rounding errors from adding up over 180 ticks.
            body.rotation = body.rotation.integrate(body.spin, input.dt).normalised();
        }
        EXPECT_EQ(machine.state.mode, mode);
        EXPECT_TRUE(most.x >= least_spin.x && most.y >= least_spin.y && most.z >= least_spin.z)
            << mode << ": " << most.x << " " << most.y << " " << most.z;
        EXPECT_LT(length(body.velocity), 40) << mode;  // also fails for not-a-number
    }
}

TEST(CrashSpin, AxesMayBeOffByLittle) {
    const Axes axes;
    EXPECT_TRUE(crash_spin::frame_ok(axes, 0.01f));
    // Here the axes are still at right angles and fail by their length alone; in the next case the
    // lengths are right but two axes coincide.
    EXPECT_FALSE(crash_spin::frame_ok({axes.x * 1.01f, axes.y * 1.01f, axes.z * 1.01f}, 0.01f));
    EXPECT_FALSE(crash_spin::frame_ok({axes.x, axes.x, axes.z}, 0.01f));
}

TEST_F(CrashTest, ABalancedWreckTurnsAboutTheMiddleOfItsHull) {
    for (const auto& [balanced, height] : {std::pair{false, 0.6f}, {true, 0.0f}}) {
        // Without a fresh state the second round would go on with the crash of the first instead
        // of starting its own.
        machine.state = {};
        body.set_center_of_mass_local({});
        input.cause = CrashCause::Simple;
        input.balanced = balanced;
        step();
        EXPECT_NEAR(body.offset.y, height, 1e-6f);
    }
}

// The places are those of the game's own block of 9168 bytes.
TEST(CrashConfig, ReadsTheGamesImage) {
    std::vector<std::uint8_t> image(9168);
    const auto store = [&](std::size_t offset, auto value) { std::memcpy(&image[offset], &value, sizeof value); };
    // The modes start at byte 1436 and take 180 bytes each, so entry 26 begins at 1436 + 4680 =
    // 6116.
    const std::size_t head_on = 1436 + 180, crushed = 1436 + 180 * 26, remote = 1436 + 180 * 27;
    // A row of weights takes 112 bytes, which is 28 floats. Byte 112 * 6 + 4 is therefore row 6,
    // column 1.
    store(112 * 6 + 4, 0.25f);  // the first group of computer drivers
    store(1348, 0.75f);
    store(1360, 0.3f);
    store(head_on + 148, 0.5f);
    store(head_on + 177, std::uint8_t{1});
    store(crushed + 164, 99.0f);
    store(remote + 152, 40.0f);
    store(6964 + 20, std::int32_t{2});
    // These are the last four bytes of the block, so a layout that has drifted anywhere before
    // them shows up here.
    store(9164, 3.5f);

    const CrashConfig config = CrashConfig::from_image(image);
    EXPECT_EQ(config.selection[6][1], 0.25f);
    EXPECT_EQ(config.common.center_of_mass.y, 0.75f);
    EXPECT_EQ(config.common.revs_limits.x, 0.3f);
    EXPECT_EQ(config.modes[crash_mode::head_on].restitution, 0.5f);
    EXPECT_TRUE(config.modes[crash_mode::head_on].head_on);
    EXPECT_FALSE(config.modes[crash_mode::head_on].corner);
    EXPECT_EQ(config.modes[crash_mode::crushed].max_collision_speed, 99);
    EXPECT_EQ(config.modes[crash_mode::remote].max_speed, 40);
    EXPECT_EQ(config.yaw_then_roll[0].yaw_half_rotations, 2);
    EXPECT_EQ(config.crushed.revs_limits.z.change_time, 3.5f);

    // This object must stay alive over the check below, which relies on a fatal error arriving as
    // an exception.
    const qv_base::FatalThrows throws;
    image.pop_back();
    EXPECT_THROW(CrashConfig::from_image(image), qv_base::FatalError);
}

TEST(CrashState, ReadsTheGamesImage) {
    std::vector<std::uint8_t> image(304);
    const auto store = [&](std::size_t offset, auto value) { std::memcpy(&image[offset], &value, sizeof value); };
    store(8, 2u);
    store(12, 14u);
    store(60, 0.5f);
    store(112, 2.5f);
    store(140, std::uint8_t{1});
    store(288, 70.0f);
    CrashState state = CrashState::from_image(image);
    EXPECT_EQ(state.cause, CrashCause::Collision);
    EXPECT_EQ(state.mode, crash_mode::forward_flip);
    EXPECT_EQ(state.center_of_mass, V3(0, 0.5f, 0));
    EXPECT_EQ(state.spins[2].revs, 2.5f);
    EXPECT_TRUE(state.corner);
    EXPECT_EQ(state.collision_speed, 70);
    EXPECT_EQ(state.phase, 0);

    store(129, std::uint8_t{1});
    EXPECT_EQ(CrashState::from_image(image).phase, 1);
    // Byte 129 is still set, so the later phase has to win when both flags are on.
    store(131, std::uint8_t{1});
    EXPECT_EQ(CrashState::from_image(image).phase, 2) << "or the car would be thrown once more";

    // Neither number is taken over as it stands: the cause and the mode both read back as none.
    store(8, 7u);
    store(12, 29u);
    // Sixteen bytes reach just past the cause and the mode. Such a short image is accepted, while
    // one byte more than 304 is fatal.
    state = CrashState::from_image(std::span(image).first(16));
    EXPECT_EQ(state.cause, CrashCause::None);
    EXPECT_EQ(state.mode, crash_mode::none);

    const qv_base::FatalThrows throws;
    image.push_back(0);
    EXPECT_THROW(CrashState::from_image(image), qv_base::FatalError);
}

TEST(CrashConfig, NamesTheRangesThatTheGameSets) {
    CrashConfig config;
    for (const CrashParameter& parameter : crash_parameters(config)) {
        if (parameter.key == "Centre of mass.y") {
            // Comparing the optional with a pair also fails if the parameter has no range at all.
            EXPECT_EQ(parameter.range, std::pair(-2.0f, 2.0f));
        } else if (parameter.key == "Restitution") {
            EXPECT_FALSE(parameter.range);
        }
    }
}

}  // namespace
}  // namespace qv_vehicle
