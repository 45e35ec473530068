/*
 * Checks what contacts do to a car: when a hit becomes a crash, what speed and spin a scrape
 * leaves, how CollisionState slows and straightens the car over several ticks, and how raw physics
 * contacts become events seen from the car. Most tests build events by hand, run them through
 * contact::process_events or CollisionState::update on a SimpleBody, and look at the result or the
 * body. Normals point from the obstacle towards the car, so a wall ahead has -z.
 */
#include "qv-vehicle/collision.hpp"

#include <gtest/gtest.h>

#include "qv-vehicle/units.hpp"
#include "test_car.hpp"

namespace qv_vehicle {
namespace {

constexpr float dt = 1.0f / 60;

// The limits differ from one another, so that a test can tell from a speed which of them was used.
// They are in miles per hour.
const settings::Collision section{.area_of_effect_vulnerability = 2,
                                  .keyframed_is_environment_below = 5,
                                  .keyframed_forward_speed_change = 60,
                                  .keyframed_lateral_speed_change = 60,
                                  .custom_forward_speed_change = 90,
                                  .custom_lateral_speed_change = 90,
                                  .environment_forward_speed_change = 30,
                                  .environment_lateral_speed_change = 20};

// The reason of the crash, 0 without one. Speeds in miles per hour.
int crash(std::uint32_t layer, const V3& normal, const V3& car_mph, const V3& other_mph = {},
          ContactInput input = {.air_state = AirState::Grounded}) {
    // The speeds travel in the event, converted to m/s; the body itself is built without any.
    const ContactEvent event{
        .layer = layer, .normal = normal, .velocities = {car_mph * mps_per_mph, other_mph * mps_per_mph}};
    SimpleBody body = moving_car({});
    const auto result = contact::process_events(section, input, std::array{event}, body);
    return result.crash ? static_cast<int>(result.crash->reason) : 0;
}

TEST(Crash, StartsWhenAHitIsHardEnoughForWhatWasHit) {
    const V3 ahead{0, 0, -1}, right{1, 0, 0}, ground{0, 1, 0};

    EXPECT_EQ(crash(layer::traffic, ahead, {0, 0, 49}, {0, 0, -91}), 1);
    // The two close faster here than above, at 142 instead of 140 mph, and still there is no
    // crash: the closing speed alone does not decide.
    EXPECT_EQ(crash(layer::traffic, ahead, {0, 0, 51}, {0, 0, -91}), 0);
    EXPECT_EQ(crash(layer::traffic, ahead, {0, 0, 49}, {0, 0, -89}), 0);

    // One mph to either side of the forward limit of 30.
    EXPECT_EQ(crash(layer::environment, ahead, {0, 0, 31}), 2);
    EXPECT_EQ(crash(layer::environment, ahead, {0, 0, 29}), 0);
    EXPECT_EQ(crash(layer::environment, ahead, {0, 0, -50}), 0);   // away from it
    // The wall lies on the -x side, so only the 21 mph across count against the lateral limit of
    // 20. The 80 mph along the wall do not, as the next case shows with 19.
    EXPECT_EQ(crash(layer::environment, right, {-21, 0, 80}), 2);  // what counts is the speed towards the wall
    EXPECT_EQ(crash(layer::environment, right, {-19, 0, 80}), 0);
    // Landing is no crash, however hard: 80 mph straight down onto level ground.
    EXPECT_EQ(crash(layer::environment, ground, {0, -80, 0}, {}, {.air_state = AirState::Airborne}), 0);

    // An object slower than 5 mph is measured by the environment's limit of 30, yet the reason
    // stays that of a keyframed object.
    EXPECT_EQ(crash(layer::keyframed, ahead, {0, 0, 40}), 3);  // at rest it counts as a wall
    // At 10 mph the object has its own limit of 60, and the closing speed is only 40 + 10 = 50.
    EXPECT_EQ(crash(layer::keyframed, ahead, {0, 0, 40}, {0, 0, -10}), 0);
    EXPECT_EQ(crash(layer::custom, ahead, {0, 0, 91}), 3);
    // A layer without a rule starts no crash at any speed tried here.
    EXPECT_EQ(crash(2, ahead, {0, 0, 200}), 0);
}

TEST(Crash, StartsEarlierInAnAreaEffectAndNeverTwice) {
    // 11 mph lies below the lateral limit of 20 but passes once the vulnerability of 2 is counted,
    // as 2 * 11 = 22.
    const V3 right{1, 0, 0}, speed{-11, 0, 0};
    EXPECT_EQ(crash(layer::environment, right, speed), 0);
    EXPECT_EQ(crash(layer::environment, right, speed, {}, {.air_state = AirState::Grounded, .vulnerable = true}), 2);
    // 99 mph would be plenty, but a car that is already crashing does not start another crash.
    EXPECT_EQ(crash(layer::environment, right, speed * 9, {}, {.air_state = AirState::Grounded, .crashing = true}), 0);
}

TEST(Scrape, AHullKeepsItsSpeedAlongAWall) {
    const V3 before{-2.5f, 0, 20};
    const ContactEvent wall{.layer = layer::environment, .normal = {1, 0, 0}, .velocities = {before, {}}};
    const ContactEvent wall_ahead{.layer = layer::environment, .normal = {0, 0, -1}, .velocities = {before, {}}};
    const ContactEvent floor{.layer = layer::environment, .normal = {0, 1, 0}, .velocities = {before, {}}};
    // Crashes are off because the wall ahead is met at 20 m/s, about 45 mph, which is above the
    // limit of 30.
    const ContactInput input{.velocity_before = before, .air_state = AirState::Grounded, .can_crash = false};
    const V3 after{1, 3, 17};  // thrown back and up, and slowed by friction

    const auto left_with = [&](std::initializer_list<ContactEvent> events) {
        SimpleBody body = moving_car(after);
        contact::process_events(section, input, std::span(events.begin(), events.size()), body);
        return body.velocity;
    };
    // The wall gives back the 20 m/s along it and takes away the 3 m/s upwards; of the 1 m/s away
    // from it 0.5 is left.
    EXPECT_EQ(left_with({wall}), (V3{0.5f, 0, 20}));
    EXPECT_EQ(left_with({wall, floor}), (V3{0.5f, 0, 20}));
    // Ground alone takes only the upward throw. The sideways and forward speeds stay as the
    // physics left them.
    EXPECT_EQ(left_with({floor}), (V3{1, 0, 17}));
    EXPECT_EQ(left_with({wall, wall_ahead}), (V3{0.5f, 0, 17}));  // in a corner there is no way on
    EXPECT_EQ(left_with({}), after);
}

TEST(Scrape, ARoughWallCostsSpeedForHowHardTheCarLeansOnIt) {
    // The limit is in mph and the speeds below are in m/s: 20 m/s is about 45 mph, 5 m/s only
    // about 11.
    const settings::Collision from_15_mph{.min_speed_to_apply_speed_loss_and_yaw_correction = 15};
    const auto speed_after = [&](const V3& before) {
        const ContactEvent wall{
            .layer = layer::environment, .normal = {1, 0, 0}, .velocities = {before, {}}, .friction = 0.5f};
        SimpleBody body = moving_car({0, 0, before.z});
        contact::process_events(from_15_mph, {.velocity_before = before, .can_crash = false}, std::array{wall, wall},
                                body);
        return body.velocity.z;
    };
    // The loss is friction times the speed into the wall: 0.5 * 1 = 0.5 m/s here, and 0.5 * 4 = 2
    // m/s in the next case.
    EXPECT_FLOAT_EQ(speed_after({-1, 0, 20}), 19.5f) << "touched twice, paid once";
    EXPECT_FLOAT_EQ(speed_after({-4, 0, 20}), 18);
    EXPECT_FLOAT_EQ(speed_after({-4, 0, 5}), 5) << "a slow car gets away";
}

TEST(Scrape, GroundLeadsACarUphillAndDoesNotThrowItOff) {
    // uphill is what remains of before without its part into the slope. The normal is (0, 3, -1) /
    // sqrt(10), so that part is 20 / sqrt(10), and removing it gives (0, 0, 20) + 2 * (0, 3, -1) =
    // (0, 6, 18).
    const V3 before{0, 0, 20}, uphill{0, 6, 18};  // along a slope of one in three
    const ContactEvent slope{
        .layer = layer::environment, .normal = qv_math::direction_or({0, 3, -1}, {}), .velocities = {before, {}}};
    // Once with the speed already along the slope, once with 3 m/s off it, which has to be taken
    // away again.
    for (const V3& thrown : {V3{}, slope.normal * 3}) {
        SimpleBody body = moving_car(uphill + thrown);
        contact::process_events(section, {.velocity_before = before}, std::array{slope}, body);
        EXPECT_LT(length(body.velocity - uphill), 1e-4f);
    }
}

TEST(Scrape, AWallCarriesNoCar) {
    const V3 before{-1, -2, 20}, held{0, 0, 20};  // the wall's friction takes the fall away
    const ContactEvent wall{.layer = layer::environment, .normal = {1, 0, 0}, .velocities = {before, {}}};
    const ContactEvent roof{.layer = layer::car, .gives_way = true, .normal = {0, 1, 0}, .velocities = {before, {}}};
    const auto fall = [&](std::initializer_list<ContactEvent> events) {
        SimpleBody body = moving_car(held);
        contact::process_events(section, {.velocity_before = before, .can_crash = false, .dt = dt},
                                std::span(events.begin(), events.size()), body);
        return body.velocity.y;
    };
    // The car gets back its fall of 2 m/s and one tick of gravity on top, as if the wall had not
    // held it.
    EXPECT_FLOAT_EQ(fall({wall}), -2 - 9.81f / 60);
    EXPECT_EQ(fall({wall, roof}), 0) << "it lies on another car";
}

TEST(Scrape, AWallTurnsNoCarOver) {
    const ContactEvent wall{.layer = layer::environment, .normal = {0, 0, -1}, .velocities = {{0, 0, 20}, {}}};
    SimpleBody body = moving_car({});
    body.spin = {8, -3, 0.5f};
    contact::process_events(section, {.velocity_before = {0, 0, 20}, .can_crash = false}, std::array{wall}, body);
    // The turns about x and y come down to a size of 1 and keep their signs; the 0.5 about z is
    // small enough to stay.
    EXPECT_LT(length(body.spin - V3{1, -1, 0.5f}), 1e-5f);
}

TEST(Scrape, WhatGivesWayKeepsItsShareOfTheBlow) {
    const V3 before{0, 0, 20}, after{0, 0, 12};
    ContactEvent hit{.layer = layer::car, .gives_way = true, .normal = {0.6f, 0, -0.8f}, .velocities = {before, {}}};
    SimpleBody body = moving_car(after);
    const auto result = contact::process_events(section, {.velocity_before = before}, std::array{hit}, body);
    // Against a wall the speed before the hit would count again. Here the 8 m/s that the blow cost
    // stay lost.
    EXPECT_EQ(body.velocity, after);
    EXPECT_TRUE(result.obstacle && result.obstacle->is_vehicle);
}

TEST(Collision, ACarDoesNotTurnIntoTheWallThatItScrapes) {
    settings::Collision settings;
    settings.time_to_apply_yaw_correction_on_world_collisions = 0.1f;
    // Shared by all calls below, while each call gets a new body: what carries over from tick to
    // tick is the state's memory of the wall.
    CollisionState state;
    const auto yaw_after = [&](float yaw, std::optional<Obstacle> obstacle) {
        SimpleBody body = moving_car({0, 0, 20});
        body.spin.y = yaw;
        state.update(settings, {.obstacle = obstacle, .dt = dt}, body);
        return body.spin.y;
    };
    // With the obstacle on side 1 a positive yaw is stopped at once; the negative one in the next
    // line turns away and is left alone.
    EXPECT_EQ(yaw_after(1, Obstacle{.side = 1}), 0);
    EXPECT_EQ(yaw_after(-1, Obstacle{.side = 1}), -1);
    EXPECT_EQ(yaw_after(1, {}), 0);  // a little later
    // Together with the call above, seven ticks have passed without a wall, about 0.117 s. That is
    // more than the 0.1 s for which the correction lasts.
    for (int tick = 0; tick < 6; ++tick) yaw_after(0, {});
    EXPECT_EQ(yaw_after(1, {}), 1);
}

TEST(Collision, RubbingAlongAnotherCarCostsSpeedByTheSecond) {
    settings::Collision settings;
    settings.friction_speed_loss_per_second = Curve({10}, 1, 1);
    CollisionState state;
    SimpleBody body = moving_car({0, 0, 20});
    // Half a tick is taken off the bound so that rounding in the summed time cannot add a 31st
    // step. 30 ticks are 0.5 s, and at 10 mph per second they cost 5 mph.
    for (float time = 0; time < 0.5f - dt / 2; time += dt)
        state.update(settings, {.obstacle = Obstacle{.side = 1, .is_vehicle = true}, .dt = dt}, body);
    EXPECT_NEAR(body.velocity.z, 20 - 5 * mps_per_mph, 1e-3);
}

TEST(Collision, LooseObjectsCostAtMostTheFullDeceleration) {
    settings::Collision settings;
    settings.speed_to_max_deceleration_curve = Curve({10}, 1, 1);
    settings.light_object_effect_for_full_deceleration = 4;
    // Full deceleration is 10 mph at an effect of 4. An effect of 1 costs a quarter of it, 2.5
    // mph, and 9 costs no more than 4 does.
    for (const auto& [effect, mph_lost] : {std::pair{1.0f, 2.5f}, {4.0f, 10.0f}, {9.0f, 10.0f}}) {
        CollisionState state;
        state.light.effect = effect;
        SimpleBody body = moving_car({0, 0, 20});
        state.update(settings, {.dt = dt}, body);
        EXPECT_NEAR(body.velocity.z, 20 - mph_lost * mps_per_mph, 1e-4) << effect;
        state.update(settings, {.dt = dt}, body);  // each hit costs once
        EXPECT_NEAR(body.velocity.z, 20 - mph_lost * mps_per_mph, 1e-4) << effect;
    }
}

TEST(ChassisContacts, AreSeenFromTheCar) {
    qv_physics::ContactEvent contact;
    contact.body_a = 7;
    contact.body_b = 3;
    contact.layer_a = 3;
    contact.layer_b = layer::environment;
    contact.normal = {0, 0, 1};
    contact.separation = 0.03f;
    contact.pair_class = qv_physics::PairClass::VehicleAndEnvironment;

    ChassisContacts contacts;
    // The car is body_a here. A positive separation is a gap, so the contact must not be recorded
    // yet.
    contacts.add(contact, 7, {{0, 0, 10}, {0, 0, 4}});  // still 3 cm away
    EXPECT_FALSE(contacts.touching());
    contact.separation = -0.01f;
    contacts.add(contact, 7, {{0, 0, 10}, {0, 0, 4}});
    ASSERT_TRUE(contacts.touching());
    EXPECT_EQ(contacts.events[0].layer, layer::environment);
    // The car does 10 and the other 4 in the same direction, which leaves 6.
    EXPECT_EQ(contacts.events[0].closing_speed(), 6);

    // Now the car is body_b. The layers are swapped so that the environment is again the other
    // side, and with the normal seen from the other end the same velocities give -6.
    std::swap(contact.layer_a, contact.layer_b);
    contacts.add(contact, 3, {{0, 0, 10}, {0, 0, 4}});
    EXPECT_EQ(contacts.events[1].layer, layer::environment);
    EXPECT_EQ(contacts.events[1].closing_speed(), -6);
}

TEST(ChassisContacts, TellWhatPiecesSayOfThemselves) {
    using enum Piece::Type;
    using enum qv_physics::PairClass;
    struct Case {
        qv_physics::PairClass pair;
        std::uint32_t touched;
        Piece car, other;
        std::uint32_t layer;
        int part;
    };
    // Each row gives the pair class, the touched layer and what both pieces say, then the expected
    // layer and part. A part of 200 passes through on a keyframed object, while part 7 of the
    // environment comes out as 3. The last two rows differ only in whether the car's wreckage is
    // live, and that decides between wreck and piece.
    const Case cases[] = {
        {VehicleAndKeyframed, layer::keyframed, {}, {}, layer::keyframed, 3},
        {VehicleAndKeyframed, layer::keyframed, {}, {.part = 200}, layer::keyframed, 200},
        {VehicleAndEnvironment, layer::environment, {}, {.has_parts = true}, layer::environment, 2},
        {VehicleAndEnvironment, layer::environment, {}, {.has_parts = true, .part = 7}, layer::environment, 3},
        {PropAndPiece, layer::piece, {}, {.type = Hazard, .live = true}, layer::loose_prop, 3},
        {PieceAndRemains, layer::piece, {}, {}, layer::remains, 3},
        {PieceAndWreck, layer::piece, {.type = Wreckage, .live = true}, {}, layer::wreck, 3},
        {PieceAndWreck, layer::piece, {.type = Wreckage}, {}, layer::piece, 3},
    };
    for (const Case& c : cases) {
        qv_physics::ContactEvent contact;
        // The car is body 1, so the other side's layer and word go into the _a fields and the
        // car's own word into user_b.
        contact.body_b = 1;
        contact.pair_class = c.pair;
        contact.layer_a = c.touched;
        contact.user_a = c.other.word();
        contact.user_b = c.car.word();
        ChassisContacts contacts;
        contacts.add(contact, 1, {});
        // at() throws when the contact was dropped, so a missing event fails the test instead of
        // reading past the end.
        const ContactEvent& event = contacts.events.at(0);
        const auto label = ::testing::Message() << "case " << &c - cases;
        EXPECT_EQ(event.layer, c.layer) << label;
        EXPECT_EQ(event.part, c.part) << label;
        EXPECT_EQ(event.other.type, c.other.type) << label;
        EXPECT_EQ(event.other.live, c.other.live) << label;
    }
}

TEST(Crash, NamesThePartThatWasHitWhenThatIsCertain) {
    // These speeds are in m/s, unlike those given to crash(): 40 is about 89 mph, far above the
    // limit for an object at rest. That matters because value() below throws without a crash.
    ContactEvent hit{.layer = layer::keyframed, .normal = {0, 0, -1}, .velocities = {{0, 0, 40}, {}}, .part = 7};
    const auto part = [&](bool one_impact) {
        SimpleBody body = moving_car({});
        return contact::process_events(section, {.one_impact = one_impact}, std::array{hit}, body).crash.value().part;
    };
    EXPECT_EQ(part(true), 7);
    // With more than one impact the part of a keyframed object is in doubt and -1 stands for
    // unknown. A barrier, below, names its part even then.
    EXPECT_EQ(part(false), -1);
    hit.layer = layer::barrier;
    EXPECT_EQ(part(false), 7);
}

}  // namespace
}  // namespace qv_vehicle
