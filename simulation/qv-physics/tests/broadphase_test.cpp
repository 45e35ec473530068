/*
 * Checks the broadphase through the pairs it reports, lists and finds. Its `added` and `removed`
 * lists keep growing until the caller empties them, so the tests clear them between the steps they
 * want to tell apart. A small scene pins down exact reports, a long random run is compared with
 * testing every pair directly, and the rest covers coordinates that are not numbers and wrong ids.
 */
#include "qv-physics/broadphase.hpp"

#include <gmock/gmock.h>

#include <limits>
#include <map>
#include <random>

#include "qv-base/fatal.hpp"

namespace qv_physics {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

Aabb unit_box_at(const V3& corner) {
    return {corner, corner + V3{1, 1, 1}};
}

TEST(Broadphase, PairsTouchingBoxesAndReportsEachChange) {
    Broadphase broadphase;
    broadphase.add(4, unit_box_at({0, 0, 0}));
    broadphase.add(2, unit_box_at({1, 0, 0}));  // touches
    broadphase.add(3, unit_box_at({2.5f, 0, 0}));
    // A slab whose top lies at y = 0, where the other boxes begin: it touches all three, and
    // touching counts as overlap.
    broadphase.add(0, {{-9, -9, -9}, {9, 0, 9}});
    EXPECT_THAT(broadphase.added, ElementsAre(BodyPair(2, 4), BodyPair(0, 2), BodyPair(0, 3), BodyPair(0, 4)));
    EXPECT_TRUE(broadphase.holds({2, 4}));
    EXPECT_FALSE(broadphase.holds({2, 3}));

    broadphase.added.clear();
    broadphase.update(2, unit_box_at({1, 0, 0}));
    EXPECT_THAT(broadphase.added, IsEmpty());
    // Now spans 1.5 to 2.5: it parts from body 4, which ends at 1, and just reaches body 3. The
    // slab is still touched and must not be reported again.
    broadphase.update(2, unit_box_at({1.5f, 0, 0}));
    EXPECT_THAT(broadphase.added, ElementsAre(BodyPair(2, 3)));
    EXPECT_THAT(broadphase.removed, ElementsAre(BodyPair(2, 4)));

    broadphase.removed.clear();
    broadphase.remove(2);
    EXPECT_THAT(broadphase.removed, ElementsAre(BodyPair(0, 2), BodyPair(2, 3)));
    EXPECT_THAT(broadphase.pairs(), ElementsAre(BodyPair(0, 3), BodyPair(0, 4)));
    std::vector<std::uint32_t> found;
    // The query spans x from 1 to 2, so it touches body 4 and the slab, but not body 3 at 2.5.
    // Body 2 is gone.
    broadphase.query(unit_box_at({1, 0, 0}), found);
    EXPECT_THAT(found, ElementsAre(0, 4));
}

TEST(Broadphase, ReportsAddUpToTheOverlappingPairsHoweverTheBoxesJump) {
    constexpr std::uint32_t count = 40;
    // A fixed seed, so that a failing round can be repeated.
    std::mt19937 random(3);
    // Whole numbers on a small grid: many ends fall on the same value.
    const auto somewhere = [&] {
        const auto coordinate = [&] { return static_cast<float>(random() % 6); };
        return unit_box_at({coordinate(), coordinate(), coordinate()});
    };
    std::vector<std::optional<Aabb>> boxes(count);
    std::map<BodyPair, int> meetings;  // of each pair, less its partings
    Broadphase broadphase;
    for (int round = 0; round < 3000; ++round) {
        const std::uint32_t id = random() % count;
        if (!boxes[id]) {
            boxes[id] = somewhere();
            broadphase.add(id, *boxes[id]);
        } else if (random() % 8 == 0) {
            boxes[id].reset();
            broadphase.remove(id);
        } else {
            boxes[id] = somewhere();
            broadphase.update(id, *boxes[id]);
        }

        // Only the balance counts: a pair may be reported as added and removed within one round,
        // as long as the sum is right.
        for (const BodyPair& pair : broadphase.added) ++meetings[pair];
        for (const BodyPair& pair : broadphase.removed) --meetings[pair];
        broadphase.added.clear();
        broadphase.removed.clear();

        for (std::uint32_t a = 0; a < count; ++a) {
            for (std::uint32_t b = a + 1; b < count; ++b) {
                const bool overlap = boxes[a] && boxes[b] && boxes[a]->overlaps(*boxes[b]);
                // The flag compares as 0 or 1, so a pair reported twice fails just like one that
                // was missed.
                ASSERT_EQ(meetings[BodyPair(a, b)], overlap) << "round " << round;
            }
        }
    }
}

TEST(Broadphase, KeepsItsOrderWhenABoxIsNotANumber) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    Broadphase broadphase;
    for (std::uint32_t id = 0; id < 50; ++id) {
        // NaN compares false with everything, which can upset a sorted order. Every third box
        // starts that way.
        const float place = id % 3 == 0 ? nan : static_cast<float>(id);
        broadphase.add(id, unit_box_at({place, 0, 0}));
    }
    // Unit boxes two apart leave gaps of 1, so pairs left over from the bad start would show. Box
    // 7 then moves to 15 to 16 and meets only box 8, which begins at 16.
    for (std::uint32_t id = 0; id < 50; ++id) broadphase.update(id, unit_box_at({static_cast<float>(2 * id), 0, 0}));
    EXPECT_THAT(broadphase.pairs(), IsEmpty());
    broadphase.update(7, unit_box_at({15, 0, 0}));
    EXPECT_THAT(broadphase.pairs(), ElementsAre(BodyPair(7, 8)));
}

TEST(Broadphase, EndsTheProgramForAnIdThatIsTakenOrUnknown) {
    const qv_base::FatalThrows fatal_throws;
    Broadphase broadphase;
    broadphase.add(5, unit_box_at({}));
    // Taken even though the box is the same. The unknown ids below lie on either side of the known
    // one.
    EXPECT_THROW(broadphase.add(5, unit_box_at({})), qv_base::FatalError);
    EXPECT_THROW(broadphase.update(4, unit_box_at({})), qv_base::FatalError);
    EXPECT_THROW(broadphase.remove(6), qv_base::FatalError);
}

}  // namespace
}  // namespace qv_physics
