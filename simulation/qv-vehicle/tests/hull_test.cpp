/*
 * Feeds hand-written contacts to the code that sorts, flattens and filters what a car's hull
 * touches, and checks the small body types that take forces. HullHits gathers a whole list of
 * events per update and carries timers and the side from one update to the next, so the order of
 * calls matters there. The filter judges one contact at a time from a HullState. The last tests
 * follow commands and forces into bodies, wheels and a SimpleMotion.
 */
#include <gmock/gmock.h>

#include "qv-vehicle/body_command.hpp"
#include "qv-vehicle/contact_frame.hpp"
#include "qv-vehicle/hull_hits.hpp"
#include "qv-vehicle/hull_response.hpp"
#include "test_car.hpp"

namespace qv_vehicle {
namespace {

using hull_response::Verdict;
using qv_physics::PairClass;

constexpr float dt = 1.0f / 60;

// The order of the events matters: `last` is the car beside, although the wall is approached
// faster, at 0.8 * 10 = 8 against 3. The side agrees with the first event, which lies at x = 0.5,
// and positive x is the car's left.
TEST(HullHits, TellWhatWasTouchedAndHowHard) {
    const SimpleBody body = test_car_body();
    const ContactEvent wall_ahead{.layer = layer::environment,
                                  .position = body.position + V3{0.5f, 0, 2},
                                  .normal = {-0.6f, 0, -0.8f},
                                  .velocities = {.car = {0, 0, 10}, .other = {}}};
    const ContactEvent car_beside{.layer = layer::car,
                                  .position = body.position + V3{-1, 0, 0},
                                  .normal = {1, 0, 0},
                                  .velocities = {.car = {-3, 0, 0}, .other = {}}};
    const ContactEvent floor{.layer = layer::environment, .normal = {0, 1, 0}, .velocities = {}};
    HullHits hits;
    hits.update(std::array{wall_ahead, car_beside, floor}, false, false, body, dt);
    EXPECT_EQ(hits.world.contacts, 2);
    EXPECT_EQ(hits.vehicles.contacts, 1);
    EXPECT_GT(hits.barriers.since, 1000);
    EXPECT_FALSE(hits.hit_while_crashing);
    EXPECT_EQ(hits.impacts, 2) << "the floor only carries the car";
    EXPECT_FLOAT_EQ(hits.heaviest, 0.8f);
    EXPECT_FLOAT_EQ(hits.weight, 0.8f);
    ASSERT_TRUE(hits.last);
    EXPECT_EQ(hits.last->speed_change, (V3{3, 0, 0}));
    EXPECT_NEAR(hits.last->point.x, -1, 1e-6f);
    EXPECT_EQ(hits.first_side, 1) << "it began on the left of the nose";

    // An empty update clears the count of impacts, while `since` grows by dt with each update that
    // has no such contact.
    hits.update({}, false, false, body, dt);
    EXPECT_EQ(hits.impacts, 0);
    EXPECT_FLOAT_EQ(hits.world.since, dt);
    // Together with the update above this makes 62 ticks, a little over a second without a hit. By
    // then the old side is forgotten, so the next hit can set its own.
    for (int tick = 0; tick < 61; ++tick) hits.update({}, false, false, body, dt);
    EXPECT_EQ(hits.first_side, 0);
    hits.update(std::array{car_beside}, true, false, body, dt);
    EXPECT_TRUE(hits.hit_while_crashing);
    EXPECT_EQ(hits.first_side, -1);
}

TEST(HullHits, CountPiecesOnlyWhileTheyAreLive) {
    using enum Piece::Type;
    const SimpleBody body = test_car_body();
    const V3 place{4, 5, 6}, back{0, 0, -1};
    const auto hits = [&](std::uint32_t layer, const Piece& car, const Piece& other) {
        HullHits found;
        const ContactEvent slow{.layer = layer, .position = place, .normal = back, .car = car, .other = other};
        found.update(std::array{slow}, false, false, body, dt);
        return found;
    };
    for (const auto type : {Hazard, OtherHazard}) {
        EXPECT_EQ(hits(layer::loose_prop, {}, {.type = type, .live = true}).impacts, 1);
        EXPECT_EQ(hits(layer::loose_prop, {}, {.type = type}).impacts, 0);
    }
    EXPECT_EQ(hits(layer::loose_prop, {}, {.type = Loose, .live = true}).impacts, 0);

    // Layer and piece decide together: on the barrier layer a piece that names itself a barrier
    // must be live, while one that names nothing counts by its layer alone.
    const Piece live_barrier{.type = Barrier, .live = true};
    EXPECT_EQ(hits(layer::barrier, {}, live_barrier).barriers.contacts, 1);
    EXPECT_EQ(hits(layer::barrier, {}, {.type = Barrier}).barriers.contacts, 0);
    EXPECT_EQ(hits(layer::barrier, {}, {}).barriers.contacts, 1) << "it says nothing of itself";
    const HullHits in_the_level = hits(layer::environment, {}, live_barrier);
    EXPECT_EQ(in_the_level.barrier_point, place);
    EXPECT_EQ(in_the_level.barrier_normal, back);
    EXPECT_EQ(in_the_level.world.contacts, 1);

    // Here the car's own piece decides; the layer alone is not enough.
    EXPECT_EQ(hits(layer::wreck, {.type = Wreckage, .live = true}, {}).as_wreckage.contacts, 1);
    EXPECT_EQ(hits(layer::wreck, {}, {}).as_wreckage.contacts, 0);
}

// reject_unit drops the part along the axis and rescales the rest: {3, 5, 0} becomes {3, 0, 0},
// then {1, 0, 0}. If nothing is left it gives zero, as there is no direction to scale. flatten
// does so just for normals under the limit: 0.6 is below 0.7, but 0.8 is not and stays as it is.
TEST(ContactFrame, LaysNormalsAcrossTheCar) {
    const V3 up{0, 1, 0};
    EXPECT_EQ(contact_frame::reject_unit(up, {3, 5, 0}), (V3{1, 0, 0}));
    EXPECT_EQ(contact_frame::reject_unit(up, {0, 5, 0}), V3());
    EXPECT_EQ(contact_frame::flatten({0.8f, 0.6f, 0}, up, 0.7f), (V3{1, 0, 0}));
    EXPECT_EQ(contact_frame::flatten({0.6f, 0.8f, 0}, up, 0.7f), (V3{0.6f, 0.8f, 0}));
}

// By default a fast car glides over a kerb; every rule of that can be another one for a car.
TEST(HullFilter, MayBeACarsOwn) {
    const V3 low{0, 0.2f, 1.5f}, back{0, 0, -1}, from_above{0, 1, 0};
    const auto verdict = [&](PairClass pair, const V3& normal, auto change) {
        HullState car{.speed = 20};
        change(car);
        return hull_response::filter(car, pair, low, normal);
    };
    using enum PairClass;
    EXPECT_EQ(verdict(VehicleAndEnvironment, back, [](auto&) {}), Verdict::Refuse);
    EXPECT_EQ(verdict(VehicleAndEnvironment, back, [](auto& car) { car.filter.glides = false; }), Verdict::Keep);
    // Taken as metres per second, 20 is about 44.7 mph, so the car is too slow to glide under this
    // limit.
    EXPECT_EQ(verdict(VehicleAndEnvironment, back, [](auto& car) { car.filter.least_glide_speed_mph = 50; }),
              Verdict::Keep);
    EXPECT_EQ(verdict(VehicleAndEnvironment, back, [](auto& car) { car.filter.kind_limit = 14; }), Verdict::Keep);
    EXPECT_EQ(verdict(VehicleAndEnvironment, back, [](auto& car) { car.crash = HullState::Crash{.remote = true}; }),
              Verdict::Keep);
    // The contact is 0.2 high. With the plane lowered to 0.1 it lies above the plane, so it is no
    // longer glided over.
    EXPECT_EQ(verdict(VehicleAndEnvironment, back,
                      [](auto& car) {
                          for (V3& corner : car.filter.glide_plane) corner.y = 0.1f;
                      }),
              Verdict::Keep);

    EXPECT_EQ(verdict(Vehicles, from_above, [](auto&) {}), Verdict::Keep);
    EXPECT_EQ(verdict(Vehicles, from_above, [](auto& car) { car.filter.meets_vehicles = false; }), Verdict::Refuse);
    // The shove alone does not refuse a contact: the same speed with a normal that points back is
    // kept below.
    EXPECT_EQ(verdict(Vehicles, from_above, [](auto& car) { car.shove_speed = 0.4f; }), Verdict::RefuseWhilePushed);
    EXPECT_EQ(verdict(Vehicles, back, [](auto& car) { car.shove_speed = 0.4f; }), Verdict::Keep);
    EXPECT_EQ(verdict(VehicleAndKeyframed, back, [](auto& car) { car.filter.meets_nothing = true; }), Verdict::Refuse);
}

TEST(Command, DoesWhatTheBodysOwnCallsDo) {
    const V3 vector{30, 40, 50}, point{1, 1, 1};
    const Quat turn = tyre::axis_angle_quat({0, 1, 0}, 1);
    struct Case {
        Command command;
        void (*call)(SimpleBody& body, const Command& command);
    };
    using enum Command::Kind;
    const Case cases[] = {
        {{SetPosition, vector}, [](SimpleBody& body, const Command& c) { body.set_position(c.vector); }},
        {{ApplyImpulse, vector}, [](SimpleBody& body, const Command& c) { body.apply_impulse(c.vector); }},
        {{SetOrientation, {}, {}, 0, turn}, [](SimpleBody& body, const Command& c) { body.set_orientation(c.turn); }},
        {{ApplyForceAtPoint, vector, point, dt},
         [](SimpleBody& body, const Command& c) { body.apply_force_at_point(c.dt, c.vector, c.point); }},
        {{ApplyForce, vector, {}, dt}, [](SimpleBody& body, const Command& c) { body.apply_force(c.dt, c.vector); }},
        {{ApplyTorque, vector, {}, dt}, [](SimpleBody& body, const Command& c) { body.apply_torque(c.dt, c.vector); }},
        {{SetLinearVelocity, vector}, [](SimpleBody& body, const Command& c) { body.set_linear_velocity(c.vector); }},
        {{SetAngularVelocity, vector}, [](SimpleBody& body, const Command& c) { body.set_angular_velocity(c.vector); }},
    };
    for (const auto& [command, call] : cases) {
        SimpleBody ordered = test_car_body(), called = test_car_body();
        const SimpleBody before = called;
        command.apply(ordered);
        call(called, command);
        const auto state = [](const SimpleBody& body) {
            return std::tuple(body.position, body.rotation, body.velocity, body.spin);
        };
        EXPECT_EQ(state(ordered), state(called)) << static_cast<int>(command.kind);
        // Two calls that both did nothing would pass the comparison above. For this check the
        // vectors and the turn must differ from the state the test car starts in.
        EXPECT_NE(state(ordered), state(before)) << static_cast<int>(command.kind);
    }
}

TEST(Wheeled, TakesItsWheelsAlong) {
    SimpleBody body = test_car_body();
    std::array<Wheel, 4> wheels;
    wheels[0].forward = wheels[1].forward = {0.6f, 0, 0.8f};  // steered
    wheels[2].forward = wheels[3].forward = {0, 0, 1};
    // The vector acts as an acceleration: 60 * 1/60 adds 1 to the velocity. Each wheel gains the
    // part of that change along its own forward, so a steered one gets 1 * 0.8 and a straight one
    // the full 1.
    Wheeled{body, wheels}.force_and_spin({0, 0, 60}, dt);
    EXPECT_NEAR(body.velocity.z, 1, 1e-5f);
    EXPECT_NEAR(wheels[1].spin, 0.8f, 1e-5f);
    EXPECT_NEAR(wheels[3].spin, 1, 1e-5f);
}

// Both calls return what they added, not the new velocity: 8 * 0.5 * 0.5 = 2 on top of 1 makes 3,
// and 3 * 0.5 * 2 = 3 about y.
TEST(SimpleMotion, TellsTheChange) {
    SimpleMotion ball{.linear_velocity = {1, 0, 0}, .inverse_mass = 0.5f, .inverse_inertia = 2};
    EXPECT_EQ(ball.apply_force(0.5f, {8, 0, 0}), (V3{2, 0, 0}));
    EXPECT_EQ(ball.linear_velocity, (V3{3, 0, 0}));
    EXPECT_EQ(ball.apply_torque(0.5f, {0, 3, 0}), (V3{0, 3, 0}));
    EXPECT_EQ(ball.angular_velocity, (V3{0, 3, 0}));
}

}  // namespace
}  // namespace qv_vehicle
