// The step with other settings than the game's: the island pipeline, and the classic integrator alone.
#include <gtest/gtest.h>

#include <cmath>

#include "qv-base/fatal.hpp"
#include "qv-physics/motion.hpp"
#include "qv-physics/row_solver.hpp"
#include "qv-physics/world.hpp"
#include "scenes.hpp"

namespace qv_physics {
namespace {

WorldSettings islands() {
    WorldSettings settings;
    settings.island_pipeline = true;
    return settings;
}

WorldSettings classic() {
    WorldSettings settings;
    settings.classic_integration = true;
    return settings;
}

World world_with(const WorldSettings& settings) {
    return {settings, CollisionFilter::shipped()};
}

// Its top is at y = 0.
BodyDesc ground() {
    return {.shape = {Box{{40, 1, 40}}}, .transform = {{}, {0, -1, 0}}, .friction = 0.5f};
}

TEST(Islands, BodiesFallByTheirOwnGravity) {
    expect_bodies_fall_by_their_own_gravity(islands());
    expect_bodies_fall_by_their_own_gravity(classic());
}

// Runs both integrators on a box floor and a mesh floor, with masses that differ by a factor of
// 15000.
TEST(Islands, CubeRestsWithoutCreepingAndItsContactsCarryIt) {
    for (const WorldSettings& settings : {islands(), classic()}) {
        for (const BodyDesc& floor : {ground(), BodyDesc{.shape = floor_mesh(), .friction = 0.5f}}) {
            for (const float mass : {0.1f, 1.0f, 1500.0f}) {
                World world = world_with(settings);
                const BodyId below = world.add_body(floor);
                const BodyId id = world.add_body(dynamic(cube(), {0.3f, 0.5f, 0.2f}, mass));
                // The first 60 steps let the cube settle; creeping is measured over the 600 after
                // that.
                run(world, 60);
                const Tf start = world.body(id).transform;
                run(world, 600);
                const Tf end = world.body(id).transform;
                EXPECT_NEAR(end.p.y, 0.5f, 1e-3f) << mass;
                EXPECT_LT(length(end.p - start.p), 1e-4f) << mass;
                EXPECT_LT(length(end.q.rotate({1, 0, 0}) - start.q.rotate({1, 0, 0})), 1e-6f) << mass;

                float load = 0;
                // The manifold must exist by now, since the pointer is used unchecked. Over one
                // step the contacts have to cancel gravity's 16 m/s2 for 1/60 s, which is 0.267
                // for 1 kg and 400 for 1500 kg.
                for (const ContactPoint& point : world.manifold(below, id)->points()) load += point.impulse;
                EXPECT_NEAR(load, mass * 16 / 60, mass * 0.01f) << mass;
            }
        }
    }
}

TEST(Islands, FrictionStopsASlidingBox) {
    World world = world_with(islands());
    world.add_body(ground());
    const BodyId id = world.add_body(dynamic(cube(), {-10, 0.5f, 0}));
    world.set_velocity(id, {4, 0, 0}, {});
    // At 8.2 m/s2 the box needs about half a second, some 30 of the 120 steps.
    run(world, 120);
    // v^2 / (2 mu g), with mu = 0.514
    EXPECT_NEAR(world.body(id).transform.p.x, -10 + 16 / (2 * 0.514f * 16), 0.1f);
    // Compared exactly: the box has to stand still, not just be slow.
    EXPECT_EQ(world.body(id).linear_velocity, V3{});
}

TEST(Islands, BallBouncesOnlyWhenItArrivesFastEnough) {
    // Arrival speed and speed afterwards. The two fast balls keep about 0.71 of their speed, the
    // slow one nothing.
    for (const auto& [speed, left] : {std::pair{10.0f, 7.11f}, {3.0f, 2.13f}, {0.5f, 0.0f}}) {
        EXPECT_NEAR(speed_after_bounce(islands(), ground(), speed), left, 0.1f) << speed;
    }
}

TEST(Islands, JointCarriesWhatHangsFromIt) {
    World world = world_with(islands());
    const BodyId hook = world.add_body({.shape = {Box{{0.1f, 0.1f, 0.1f}}}});
    const BodyId id = world.add_body(dynamic(cube(), {0, -1, 0}, 20));
    // The pivot is the hook's centre and a point 1 m above the cube's, which coincide at the
    // start. Whatever distance is measured later is therefore sag or drift.
    world.add_constraint(hook, id, {Point{{}, {0, 1, 0}}});
    run(world, 300);
    EXPECT_LT(length(world.body(id).transform.p - V3{0, -1, 0}), 1e-2f);
}

TEST(Islands, FastBodyThatSlidesOnTheGroundPassesNoThinWall) {
    World world = world_with(islands());
    world.add_body(ground());
    const BodyId wall = world.add_body({.shape = {Box{{0.05f, 3, 9}}}});
    BodyDesc car = dynamic(cube(), {-12, 0.5f, 0}, 1000);
    car.ccd = true;
    const BodyId id = world.add_body(car);
    run(world, 2);  // until it touches the ground
    // 100 m/s is 1.67 m in a step of 1/60 s, more than the cube and the wall together (1.1 m), so
    // a step could carry the cube from one side to the other without an overlap at either end.
    world.set_velocity(id, {100, 0, 0}, {});
    std::size_t told = 0;
    for (int step = 0; step < 60; ++step) {
        world.step();
        for (const World::ToiEvent& event : world.toi_events()) {
            // Each matching event adds 1. It must name this body and this wall, with a normal
            // almost along x, so contacts with the ground do not count.
            told += event.body == id && event.other == wall && event.normal.x > 0.9f && event.time <= 1;
        }
    }
    EXPECT_GE(told, 1u);
    // The wall's near face is at -0.05 and the cube reaches 0.5 ahead of its centre, so -0.55 is
    // contact and this bound leaves 5 cm. The lower bound below makes sure the cube did reach the
    // wall's neighbourhood from -12.
    EXPECT_LT(world.body(id).transform.p.x, -0.5f);
    EXPECT_GT(world.body(id).transform.p.x, -5);
}

TEST(Islands, SameStartGivesTheSameBytes) {
    const auto tumble = [] {
        World world = world_with(islands());
        world.add_body({.shape = floor_mesh(), .friction = 0.5f});
        for (int index = 0; index < 8; ++index) {
            BodyDesc desc =
                dynamic(cube(), {0.3f * static_cast<float>(index % 3), 1 + 1.2f * static_cast<float>(index), 0});
            // A different turn for each cube makes them tumble in many contacts, where a change in
            // the order of the work would show.
            desc.transform.q = Quat{0.1f * static_cast<float>(index), 0.2f, 0, 1}.normalised();
            world.add_body(desc);
        }
        run(world, 200);
        std::vector<Tf> places;
        for (BodyId id = 0; id < world.body_count(); ++id) places.push_back(world.body(id).transform);
        return places;
    };
    // The whole scene is built and run twice, and the placements are compared without tolerance.
    EXPECT_EQ(tumble(), tumble());
}

TEST(RowSolver, ModesCalmSlowBodiesMoreOrLess) {
    const row_solver::Calming game = row_solver::calming(2, {0, -16, 0}, 8);
    EXPECT_FLOAT_EQ(game.factor, 0.984f);
    EXPECT_FLOAT_EQ(game.standstill, 0.025f);
    // The slow speed follows gravity, as a hundredth of its number: 0.16 for 16, and 0.0981 for
    // the earth's 9.81 when gravity is zero.
    EXPECT_FLOAT_EQ(game.inv_linear, 1 / 0.16f);
    EXPECT_FLOAT_EQ(row_solver::calming(2, {}, 8).inv_linear, 1 / 0.0981f);
    // A squared distance: 0.08 m between two looks. The turn below is likewise about 0.04 squared.
    EXPECT_FLOAT_EQ(game.ways[1], 0.0064f);
    EXPECT_NEAR(game.turns[0], 0.0016f, 5e-5f);

    const qv_base::FatalThrows throws;
    EXPECT_THROW(row_solver::calming(6, {}, 8), qv_base::FatalError);
}

TEST(Islands, TellsWhatFrictionCarries) {
    World world = world_with(islands());
    const BodyId floor = world.add_body(ground());
    const BodyId id = world.add_body(dynamic(cube(), {0, 0.5f, 0}));
    run(world, 30);
    world.set_velocity(id, {4, 0, 0}, {});
    // Friction takes about 0.14 m/s in each step, so after five the cube still slides at over 3
    // m/s and friction is at its limit.
    run(world, 5);
    const V3 friction = world.manifold(floor, id)->friction_impulse;
    // The length over both tangents is used, so the test does not depend on how they lie in the
    // plane.
    EXPECT_NEAR(std::hypot(friction.x, friction.y), 0.514f * 16 / 60, 0.02f);  // mu m g dt
}

// A plank of 2 m that comes down on two points, more on one than on the other.
class PlankOnTwoPoints : public testing::Test {
protected:
    static constexpr V3 from_floor_to_plank{0, 1, 0};

    void solve(const jacobians::Settings& settings, std::array<jacobians::Point, 2> points) {
        // Sets only the place, normal and separation of each point; strength and friction stay as
        // the test gave them.
        for (std::size_t i = 0; i < 2; ++i) points[i].world = {{i == 0 ? -1.0f : 1.0f, 0, 0}, from_floor_to_plank, 0};
        std::array<jacobians::PointMemory, 2> memory;
        // Fresh touches and point memory for each call, so no impulse of an earlier solve carries
        // over. The movers are not reset: tests that solve repeatedly restore them.
        touches.assign(1, {});
        jacobians::build_touch(movers, {0, 1}, points, memory, settings, touches[0]);
        row_solver::solve(movers, {}, touches, settings.rounds, row_solver::calming(0, {}, 1), settings.passes);
    }
    float speed_at(std::size_t point) const {
        // Mover 0, the floor, is A and the plank is B, in the order of the link built above. Needs
        // a solve() first, since that creates the touch.
        return row_solver::speed_along(touches[0].normals[point], movers[0].now, movers[1].now);
    }

    const jacobians::Settings one_round{.dt = 1 / 60.0f, .rounds = 1, .tau = 1, .bounce_speed = 1};
    // The first mover has no inverse mass and stays put. The plank has mass 1 and inertia 1/3,
    // that of a thin rod of 2 m. Falling at 2 m/s and turning at 1 rad/s, it comes down at 3 m/s
    // at point 0 and 1 m/s at point 1.
    std::vector<row_solver::Mover> movers{
        {}, {.now = {{0, -2, 0}, {0, 0, 1}}, .inv_mass = 1, .inv_inertia = {3, 3, 3}, .to_own_frame = Quat{}.matrix()}};
    std::vector<row_solver::Touch> touches;
};

TEST_F(PlankOnTwoPoints, IsHeldInOneRoundWhenTheyAreSolvedTogether) {
    const auto start = movers;
    solve(one_round, {});
    // An impulse p changes the speed at its own point by 4p and at the other by -2p. Stopping
    // point 0 takes 0.75 and drives point 1 to 2.5 m/s; stopping that brings 1.25 m/s back to
    // point 0.
    const float one_by_one = std::max(std::abs(speed_at(0)), std::abs(speed_at(1)));
    movers = start;
    auto more_passes = one_round;
    // Going back and forth leaves a quarter of the error each time, so eight passes get well below
    // a tenth.
    more_passes.passes = 8;
    solve(more_passes, {});
    EXPECT_LT(std::max(std::abs(speed_at(0)), std::abs(speed_at(1))), one_by_one / 10);
    movers = start;
    auto together = one_round;
    // Solved as one 2x2 system, impulses of 7/6 and 5/6 stop both points at once.
    together.in_pairs = true;
    solve(together, {});
    EXPECT_LT(std::max(std::abs(speed_at(0)), std::abs(speed_at(1))), one_by_one / 10);
}

TEST_F(PlankOnTwoPoints, BreaksThroughAWeakOne) {
    const auto start = movers;
    for (const bool in_pairs : {false, true}) {
        movers = start;
        auto settings = one_round;
        settings.in_pairs = in_pairs;
        // Point 0 can gather no more than 0.1, far below what it needs, so the plank keeps falling
        // there.
        solve(settings, {jacobians::Point{.strength = 0.1f}, jacobians::Point{}});
        EXPECT_FLOAT_EQ(touches[0].normals[0].impulse, 0.1f);
        // Alone, point 1 would need 1 / 4 = 0.25. The push of 0.1 at the other end adds 0.2 m/s
        // there, so it has to carry 1.2 / 4 = 0.3.
        EXPECT_GT(touches[0].normals[1].impulse, 0.25f);
    }
}

TEST_F(PlankOnTwoPoints, IsBrakedWhereAPointRubsByItself) {
    const auto speed_left = [&](bool rubs_alone) {
        // Falls flat and slides along z. Setting the velocity here makes the two runs independent
        // of each other.
        movers[1].now = {{0, -2, 3}, {}};
        solve(one_round, {jacobians::Point{.friction = 0.2f, .rubs_alone = rubs_alone}, jacobians::Point{}});
        return movers[1].now.linear.z;
    };
    EXPECT_LT(speed_left(true), speed_left(false) - 0.01f);
}

TEST(SingleStep, MovesABodyByItsKind) {
    using single_step::Kind;
    // Over a step of 1 s the way in metres equals the speed that was used: damping of 0.5 leaves 5
    // of the 10, and a free body keeps them all.
    for (const auto& [kind, way] :
         {std::pair{Kind::Damped, 5.0f}, {Kind::Free, 10.0f}, {Kind::Still, 0.0f}, {Kind::Pushed, 7.0f}}) {
        Body body(dynamic(cube(), {}));
        body.linear_velocity = {10, 0, 0};
        single_step::step(body, 1, kind, {4, 0, 0}, {.linear = 0.5f});
        EXPECT_FLOAT_EQ(body.transform.p.x, way) << static_cast<int>(kind);
    }
}

TEST(PackedOrientation, IsAHundredthExact) {
    EXPECT_EQ(island::pack_quat({}), 0xF4808080u);
    const Quat turn = Quat{0.3f, -0.5f, 0.1f, -0.7f}.normalised();
    const Quat back = island::unpack_quat(island::pack_quat(turn));
    // Compared component by component, so the sign has to survive as well, although the negated
    // quaternion would be the same turn.
    for (const auto& [a, b] : {std::pair{turn.x, back.x}, {turn.y, back.y}, {turn.z, back.z}, {turn.w, back.w}})
        EXPECT_NEAR(a, b, 0.005f);
}

TEST(Inactivity, CountsTheLooksAtWhichABodyHasHardlyMoved) {
    const row_solver::Calming game = row_solver::calming(2, {0, -16, 0}, 8);
    island::Inactivity inactivity;
    // The record is captured by reference, so each call continues the count of the one before and
    // returns its last value.
    const auto after = [&](int steps, const V3& place) {
        int count = 0;
        while (steps-- > 0) count = inactivity.update({{}, place}, game.ways, game.turns);
        return count;
    };
    EXPECT_EQ(after(4, {5, 0, 0}), 0);
    // One look falls on every fourth step: 12 steps give three looks, each adding 1 while the body
    // stays.
    EXPECT_EQ(after(12, {5, 0, 0}), 3);
    // 0.05 squared is 0.0025, within the wider 0.0064. The next move, of at least 0.15, exceeds it
    // and starts the count anew.
    EXPECT_EQ(after(4, {5.05f, 0, 0}), 4) << "by the wide measure";
    EXPECT_EQ(after(4, {5.2f, 0, 0}), 0);
    // 500 looks, but the count stops at 127.
    EXPECT_EQ(after(2000, {5.2f, 0, 0}), 127);
}

TEST(Islands, ReportsWhatHoldsEachPoint) {
    std::vector<Body> bodies{Body(ground()), Body(dynamic(cube(), {0, 0.5f, 0}))};
    Manifold manifold;
    ManifoldChanges changes;
    const std::array below{RawContact{.position = {0, 0, 0}, .normal = {0, 1, 0}}};
    manifold.update(below, bodies[0].transform, bodies[1].transform, 0.5f, 0, changes);
    const V3 gravity{0, -16, 0};
    // The speed that gravity gives in one step, which the single point below the centre has to
    // take away: 16 / 60 for a mass of 1.
    bodies[1].linear_velocity = gravity * (1 / 60.0f);
    Islands islands;
    islands.begin({.rows = {.dt = 1 / 60.0f, .rounds = 8, .tau = 0.9f}, .gravity = gravity}, bodies.size());
    // Contacts go in between begin() and solve(), and the results are read last.
    islands.add_contacts(bodies, {0, 1}, manifold);
    islands.solve(bodies);
    int points = 0;
    islands.export_([&](const BodyPair& pair, float impulse, float separation) {
        ++points;
        EXPECT_EQ(pair, BodyPair(0, 1));
        EXPECT_NEAR(impulse, 16 / 60.0f, 0.01f);
        EXPECT_NEAR(separation, 0, 1e-3f);
    });
    // Without this count the checks in the callback would pass if it were never called.
    EXPECT_EQ(points, 1);
}

TEST(Motion, ClassicIntegratorKeepsSpinsThatOneStepCannotTurn) {
    World world = world_with(classic());
    const BodyId id = world.add_body(dynamic(cube(), {}));
    world.set_undo_gravity(id, 0.0f);
    world.set_velocity(id, {0, 0, 500}, {0, 200, 0});
    world.step();
    // The speed is cut from 500 to 202.8, while the spin below keeps its full value and only the
    // turn it causes is limited.
    EXPECT_NEAR(world.body(id).linear_velocity.z, 202.8f, 1e-3f);
    EXPECT_EQ(world.body(id).angular_velocity, (V3{0, 200, 0}));
    // Half of the angle is 0.9 quarter turns.
    EXPECT_NEAR(std::abs(world.body(id).transform.q.y), std::sin(0.9f * 1.5707963f), 1e-3f);

    // A single component that is not a number is enough to have the whole velocity replaced.
    world.set_velocity(id, {NAN, 0, 0}, {0, 1, 0});
    world.step();
    EXPECT_EQ(world.body(id).linear_velocity, motion::classic_replacement);
}

}  // namespace
}  // namespace qv_physics
