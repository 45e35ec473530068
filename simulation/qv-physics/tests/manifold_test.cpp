/*
 * Checks how a manifold carries contact points from one update to the next: which live on, which
 * four stay, which endings are reported, and where a point lies once its bodies have moved. The
 * fixture's tests pass raw contacts to update, which also fills the list of changes, and call
 * report in between where listeners should already know the points. The tests of contact tables
 * need no manifold.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "qv-physics/contact.hpp"

namespace qv_physics {
namespace {

RawContact touch(float x, float z, float separation = -0.01f, std::uint32_t key_b = 0) {
    return {.position = {x, 0, z}, .normal = {0, 1, 0}, .separation = separation, .key_a = 0, .key_b = key_b};
}

std::vector<std::uint32_t> ids(std::span<const ContactPoint> points) {
    std::vector<std::uint32_t> result;
    for (const ContactPoint& point : points) result.push_back(point.id);
    return result;
}

struct ManifoldTest : testing::Test {
    Manifold manifold;
    ManifoldChanges changes;

    void update(const std::vector<RawContact>& contacts) { manifold.update(contacts, {}, {}, 0.5f, 0.25f, changes); }

    // As the world does once it has told everybody.
    void report() {
        for (ContactPoint& point : manifold.points()) point.is_new = false;
    }
};

TEST_F(ManifoldTest, PointLivesOnWhileItIsFoundNearItsOldPlace) {
    struct Case {
        float moved;
        std::uint32_t key_b;
        bool lives_on;
    };
    // A point survives a shift of 19 mm but not one of 21 mm, and another key ends it even where
    // it stands.
    for (const auto& [moved, key_b, lives_on] : {Case{0.019f, 7, true}, Case{0.021f, 7, false}, Case{0, 8, false}}) {
        // A new manifold counts ids from 0 again, so id 1 below means a new point. The changes are
        // not reset here: update must start its list afresh, or the third case would count two
        // removals.
        manifold = {};
        update({touch(0, 0, -0.01f, 7)});
        manifold.points()[0].impulse = 5;
        report();

        update({touch(moved, 0, -0.01f, key_b)});
        ASSERT_EQ(manifold.points().size(), 1u);
        EXPECT_EQ(manifold.points()[0].id, lives_on ? 0u : 1u) << moved;
        EXPECT_EQ(manifold.points()[0].impulse, lives_on ? 5 : 0) << moved;
        EXPECT_FLOAT_EQ(manifold.points()[0].local_a.x, moved);
        EXPECT_EQ(changes.removed.size(), lives_on ? 0u : 1u) << moved;
    }
}

TEST_F(ManifoldTest, SixContactsLeaveTheFourThatAreDeepAndSpreadOut) {
    // Contacts 1 and 2 lie 0.1 apart, and so do 4 and 5, so one of each two can go while the
    // square stays covered. All six use up an id, even the dropped ones.
    update({touch(-1, -1), touch(1, -1), touch(0.9f, -1), touch(1, 1), touch(-1, 1), touch(-1, 0.9f)});
    EXPECT_EQ(manifold.next_id, 6u);
    EXPECT_THAT(ids(manifold.points()), testing::ElementsAre(0, 2, 3, 5));
    EXPECT_TRUE(changes.removed.empty());  // nobody had heard of the two
}

TEST_F(ManifoldTest, ListenersNeverHearOfTheEndOfADisabledPoint) {
    update({touch(0, 0), touch(1, 0)});
    report();
    manifold.points()[0].disabled = true;
    update({});
    EXPECT_TRUE(manifold.points().empty());
    EXPECT_THAT(ids(changes.removed), testing::ElementsAre(1));
}

TEST_F(ManifoldTest, PointMovesWithItsBodies) {
    const Tf a{.q = {}, .p = {0, 1, 0}}, b{.q = {0, 0, 0.70710678f, 0.70710678f}, .p = {2, 0, 0}};
    const RawContact contact = touch(3, 4, 0.02f);
    manifold.update({&contact, 1}, a, b, 0, 0, changes);
    const ContactPoint& point = manifold.points()[0];
    const WorldPoint now = Manifold::eval(point, a, b);
    EXPECT_LT(length(now.position - contact.position), 1e-5f);
    EXPECT_NEAR(now.separation, 0.02f, 1e-5f);

    // The normal points from a to b, so lifting b by 0.5 widens the gap from 0.02 to 0.52. The
    // position lies midway between the surfaces and rises by half of that.
    const WorldPoint apart = Manifold::eval(point, a, {b.q, b.p + V3{0, 0.5f, 0}});
    EXPECT_NEAR(apart.separation, 0.52f, 1e-5f);
    EXPECT_NEAR(apart.position.y, 0.25f, 1e-5f);
}

TEST(ContactTables, MixTheSurfacesOfAPair) {
    struct Case {
        float a, b, friction, restitution;
    };
    // Restitution is the root of the product in steps of 1/128: 0.5 and 1 give 0.7071, or 90.5
    // steps, which becomes 91.
    const Case cases[] = {
        {0.5f, 0.5f, 0.514f, 64 / 128.0f}, {1, 1, 1.067f, 1}, {0, 9, 0, 0},      {0.3f, 0.3f, 0.302f, 38 / 128.0f},
        {0.5f, 1, 0.716f, 91 / 128.0f},    {-1, 1, 0, 0},     {2, 2, 2.072f, 0},  // a restitution of 2 no longer fits
    };
    for (const auto& [a, b, friction, restitution] : cases) {
        EXPECT_EQ(contact::mix_friction(a, b), friction) << a << " " << b;
        EXPECT_EQ(contact::mix_restitution(a, b), restitution) << a << " " << b;
    }
    EXPECT_EQ(contact::mix_friction(2e6f, 2e6f), 1000002);
}

TEST(ContactTables, ClassesOfLayersDoNotDependOnTheOrder) {
    struct Case {
        std::uint32_t a, b;
        int expected;
    };
    for (const auto& [a, b, expected] :
         {Case{2, 9, 11}, Case{3, 19, 5}, Case{26, 31, 9}, Case{3, 3, 1}, Case{3, 5, 0}}) {
        EXPECT_EQ(static_cast<int>(pair_class(a, b)), expected);
        EXPECT_EQ(static_cast<int>(pair_class(b, a)), expected);
    }
}

}  // namespace
}  // namespace qv_physics
