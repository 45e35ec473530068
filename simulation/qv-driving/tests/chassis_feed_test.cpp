/*
 * Checks how a chassis listener rewrites the contacts of one car, and what it notes in the record
 * that it shares with the test. Feed takes a contact by value, passes it through contact_added and
 * hands the changed copy back, so the same input can be used again. The listener reads the car's
 * state from that record too, which is why tests set the speed or the pushed flag there between
 * two calls.
 */
#include "qv-driving/chassis_feed.hpp"

#include <gtest/gtest.h>

namespace qv_driving {
namespace {

using qv_math::V3;
using qv_physics::MotionType;
using qv_physics::PairClass;

constexpr qv_physics::BodyId car = 5, other = 2;

// A contact on the car's front, as the world reports it when the other body has the smaller id.
qv_physics::ContactEvent front_hit(PairClass pair, const V3& position = {0, 0.8f, 2}) {
    qv_physics::ContactEvent contact;
    contact.body_a = other;
    contact.body_b = car;
    contact.position = position;
    contact.normal = {0, 0, -1};
    // Both start at 1, so a lower value in the answer can only come from the listener.
    contact.friction = contact.restitution = 1;
    contact.mass_b = 1500;
    contact.pair_class = pair;
    return contact;
}

struct Feed {
    std::shared_ptr<ChassisRecord> record = std::make_shared<ChassisRecord>();
    // Has to stay below record: members are initialised in the order they are declared, and the
    // listener is built from that pointer.
    ChassisListener listener{record, car};

    qv_physics::ContactEvent answer(qv_physics::ContactEvent contact) {
        listener.contact_added(contact);
        return contact;
    }
};

TEST(ChassisListener, WallsHardlyHoldTheCarAndMakeSparks) {
    Feed feed;
    const auto contact = feed.answer(front_hit(PairClass::VehicleAndEnvironment));
    EXPECT_FALSE(contact.disabled);
    EXPECT_LT(contact.friction, 0.2f);
    EXPECT_LT(contact.restitution, 0.3f);
    ASSERT_EQ(feed.record->sparks.size(), 1);
    EXPECT_EQ(feed.record->sparks[0].other, other);
    EXPECT_EQ(feed.record->sparks[0].normal, (V3{0, 0, -1}));
}

TEST(ChassisListener, LeavesContactsOfOtherBodiesAlone) {
    Feed feed;
    auto contact = front_hit(PairClass::VehicleAndEnvironment);
    // The pair is now 2 and 9, so neither body is the car.
    contact.body_b = 9;
    EXPECT_EQ(feed.answer(contact).friction, 1);
    EXPECT_TRUE(feed.record->sparks.empty());
}

TEST(ChassisListener, AMovingCarGlidesOverLowEdges) {
    Feed feed;
    // The hit is at a height of 0.3 instead of front_hit's 0.8. A car at rest is still held by it.
    const auto kerb = front_hit(PairClass::VehicleAndEnvironment, {0, 0.3f, 2});
    EXPECT_FALSE(feed.answer(kerb).disabled);
    feed.record->car.speed = 10;
    EXPECT_TRUE(feed.answer(kerb).disabled);
    const std::array touching{qv_physics::WorldPoint{.position = {0, 0.3f, 2}},
                              qv_physics::WorldPoint{.position = {0, 1.4f, 2}}};
    auto foot_of_a_wall = kerb;
    // The points now reach from 0.3 up to 1.4, so the same low contact counts as a wall and holds
    // the car despite its speed.
    foot_of_a_wall.touching = touching;
    EXPECT_FALSE(feed.answer(foot_of_a_wall).disabled);
    EXPECT_FALSE(feed.answer(front_hit(PairClass::VehicleAndEnvironment)).disabled);
}

TEST(ChassisListener, LoosePiecesFlyOutOfTheWay) {
    Feed feed;
    const auto contact = feed.answer(front_hit(PairClass::PropAndPiece));
    // The piece is body_a, since front_hit puts the car in body_b.
    EXPECT_EQ(contact.scale_a, 2000);
    EXPECT_EQ(contact.scale_b, 0.1f);
    EXPECT_EQ(feed.record->mass_scales.size(), 1);
    feed.listener.contact_removed(contact);
    EXPECT_EQ(feed.record->ended, std::vector{PairClass::PropAndPiece});
}

TEST(ChassisListener, APushedCarMeetsNoOtherCars) {
    Feed feed;
    EXPECT_FALSE(feed.answer(front_hit(PairClass::Vehicles)).disabled);
    feed.record->car.pushed = true;
    EXPECT_TRUE(feed.answer(front_hit(PairClass::Vehicles)).disabled);
    // The count is 1 and not 2, because the first contact came before the flag was set.
    EXPECT_EQ(feed.record->pushed_contacts, 1);
}

}  // namespace
}  // namespace qv_driving
