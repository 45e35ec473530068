// A world between its steps: bodies come and go, sleep and wake, and answer to rays and phantoms.
#include "qv-physics/world.hpp"

#include <gmock/gmock.h>

#include <string>

#include "qv-base/fatal.hpp"

namespace qv_physics {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Every face lies 0.5 from the centre, which the distances in the tests below count on.
BodyDesc fixed_box(const V3& place, std::uint32_t filter_info = 0) {
    return {.shape = {Box{{0.5f, 0.5f, 0.5f}}}, .transform = {{}, place}, .filter_info = filter_info};
}

// Mass 6 with edge 1 gives an inverse mass of 1/6 and an inertia of 6 * (1 + 1) / 12 = 1, so
// results can be worked out by hand.
BodyDesc loose_box(const V3& place) {
    BodyDesc desc = fixed_box(place);
    desc.motion = MotionType::Dynamic;
    desc.mass = 6;
    return desc;
}

TEST(World, NeverUsesAnIdAgain) {
    World world;
    EXPECT_EQ(world.add_body(fixed_box({0, 0, 0})), 0);
    // The centres are 0.99 apart and the half edges add up to 1, so the boxes overlap by 0.01 and
    // touch in the first step.
    EXPECT_EQ(world.add_body(loose_box({0, 0.99f, 0})), 1);
    world.step();
    ASSERT_TRUE(world.manifold(0, 1));
    EXPECT_EQ(world.manifold(0, 1), world.manifold(1, 0));

    world.remove_body(1);
    // A second removal does nothing, because the body is no longer present.
    world.remove_body(1);
    EXPECT_FALSE(world.is_present(1));
    EXPECT_FALSE(world.manifold(0, 1));
    EXPECT_EQ(world.body(1).inv_mass, 1.0f / 6);
    // An id is a place in a list that does not shrink, so the freed 1 is passed over.
    EXPECT_EQ(world.add_body(loose_box({0, 9, 0})), 2);
    world.step();

    const qv_base::FatalThrows fatal_throws;
    // Ids 0 to 2 were given out, so 3 is the first unknown one. Removed ids, by contrast, stay
    // readable.
    EXPECT_THROW(world.body(3), qv_base::FatalError);
    EXPECT_THROW(world.set_velocity(3, {}, {}), qv_base::FatalError);
    EXPECT_THROW(world.remove_constraint(0), qv_base::FatalError);
    EXPECT_THROW(world.phantom_overlaps(0), qv_base::FatalError);
}

TEST(World, PushesABodyWhereTheImpulseHits) {
    World world;
    const BodyId loose = world.add_body(loose_box({0, 5, 0}));
    const BodyId fixed = world.add_body(fixed_box({0, 0, 0}));
    // The impulse goes through the centre: no lever arm, so no spin, and 12 / 6 = 2 m/s.
    world.apply_impulse(loose, {12, 0, 0}, {0, 5, 0});
    EXPECT_EQ(world.body(loose).linear_velocity, (V3{2, 0, 0}));
    EXPECT_EQ(world.body(loose).angular_velocity, V3{});
    world.apply_impulse(loose, {0, 0, 1}, {0.5f, 5, 0});  // the cube's inertia is 1 kg m2
    // The arm (0.5, 0, 0) crossed with (0, 0, 1) is (0, -0.5, 0), and an inertia of 1 leaves it
    // unchanged.
    EXPECT_FLOAT_EQ(world.body(loose).angular_velocity.y, -0.5f);
    world.apply_impulse(fixed, {12, 0, 0}, {0, 5, 0});
    EXPECT_EQ(world.body(fixed).linear_velocity, V3{});
}

TEST(World, WakesABodyWithAllThatHangsTogetherWithIt) {
    WorldSettings settings;
    // Without a value here nothing would ever fall asleep.
    settings.sleep_time = 0.1f;
    World world(settings, CollisionFilter::shipped());
    // The floor's top is at y = 0, so lower starts resting on it and upper on lower.
    world.add_body({.shape = {Box{{50, 0.5f, 50}}}, .transform = {{}, {0, -0.5f, 0}}});
    const BodyId lower = world.add_body(loose_box({0, 0.5f, 0}));
    const BodyId upper = world.add_body(loose_box({0, 1.5f, 0}));
    const BodyId joined = world.add_body(loose_box({3, 0.5f, 0}));
    const BodyId apart = world.add_body(loose_box({9, 0.5f, 0}));
    // Both anchors fall on (0, 0.5, 0), 3 to the left of joined and 1 below upper, so the joint
    // starts without strain.
    world.add_constraint(joined, upper, {Point{{-3, 0, 0}, {0, -1, 0}}});

    const auto awake = [&] {
        std::vector<BodyId> ids;
        for (const BodyId id : {lower, upper, joined, apart}) {
            if (world.body(id).active) ids.push_back(id);
        }
        return ids;
    };
    // Allows 4 seconds at most, and ends as soon as all four sleep.
    for (int step = 0; step < 240 && !awake().empty(); ++step) world.step();
    ASSERT_THAT(awake(), IsEmpty());

    world.body_mut(lower).friction = 0.3f;
    EXPECT_THAT(awake(), IsEmpty());
    world.set_velocity(lower, {1, 0, 0}, {});
    // Waking goes from lower to upper by contact and on to joined by the joint. It does not cross
    // the fixed floor, so apart sleeps on.
    EXPECT_THAT(awake(), ElementsAre(lower, upper, joined));
    // Even a force of zero wakes the body.
    world.apply_force(apart, {});
    EXPECT_TRUE(world.body(apart).active);
}

TEST(World, AFixedBodyIsSolidWhereItWasMoved) {
    World world;
    const BodyId table = world.add_body(fixed_box({50, 0, 0}));
    const BodyId box = world.add_body(loose_box({0, 3, 0}));
    world.step();
    world.set_transform(table, {{}, {0, 0, 0}});
    for (int step = 0; step < 120; ++step) world.step();
    // The table's top at 0.5 plus half the box's edge makes 1. The 2 m fall takes about half a
    // second of the two.
    EXPECT_NEAR(world.body(box).transform.p.y, 1, 0.01f);
}

TEST(World, FindsTheFirstBodyOnARay) {
    constexpr std::uint32_t ghost = 1;  // a layer that only layer 0 meets
    World world;
    const BodyId gone = world.add_body(fixed_box({1, 0, 0}));
    const BodyId far = world.add_body(fixed_box({8, 0, 0}, 9));
    const BodyId near = world.add_body(fixed_box({5, 0, 0}, 9));
    // It spans y from -0.3 to 0.7, so the ray meets its face at x = 4.5, just as it does near's.
    const BodyId twin = world.add_body(fixed_box({5, 0.2f, 0}, 9));
    world.add_body(fixed_box({3, 0, 0}, ghost));
    world.remove_body(gone);

    const V3 start{0, 0, 0};
    const V3 end{10, 0, 0};
    const auto hit = world.cast_ray(start, end, 3);
    ASSERT_TRUE(hit);
    EXPECT_EQ(hit->body, near);  // the smaller id of two at the same distance
    // The face is at 5 - 0.5 = 4.5 on a segment of length 10. The removed body at 1 and the ghost
    // at 3 do not stop the ray.
    EXPECT_FLOAT_EQ(hit->fraction, 0.45f);
    EXPECT_FLOAT_EQ(hit->point.x, 4.5f);
    EXPECT_EQ(hit->normal, (V3{-1, 0, 0}));

    EXPECT_EQ(world.cast_ray(start, end, 3, near)->body, twin);
    // Unknown and removed ids in the list are passed over, and here the earlier of two equals in
    // the list wins, not the smaller id.
    EXPECT_EQ(world.cast_ray_among(std::vector<BodyId>{far, 99, gone, twin, near}, start, end, 3)->body, twin);
    EXPECT_EQ(world.cast_ray_among(std::vector<BodyId>{far, near}, start, end, 3, near)->body, far);
    // The segment ends 0.1 short of the face at 4.5.
    EXPECT_FALSE(world.cast_ray(start, {4.4f, 0, 0}, 3));
    EXPECT_FALSE(world.cast_ray({0, 1, 0}, {10, 1, 0}, 3));

    world.set_transform(far, {{0, 0.70710678f, 0, 0.70710678f}, {2, 0, 0}});  // is found in its new place at once
    const auto turned = world.cast_ray(start, end, 3);
    EXPECT_EQ(turned->body, far);
    EXPECT_NEAR(turned->normal.x, -1, 1e-6f);
}

// A sheet that only hulls meet lies just above the road, in the same mesh. Wheels must find the road below it.
TEST(World, LetsRaysThroughTrianglesThatDoNotCollideWithThem) {
    // Two triangles with the same outline, at heights 0 and 1. The filter words below follow their
    // order.
    Mesh road({{0, 0, 0}, {0, 0, 9}, {9, 0, 0}, {0, 1, 0}, {0, 1, 9}, {9, 1, 0}}, {{0, 1, 2}, {3, 4, 5}});
    const Shape shape{std::make_shared<const Mesh>(std::move(road).with_tri_filter({9, 12}))};
    World world;
    world.add_body({.shape = shape, .filter_info = CollisionFilter::mesh_decides});
    const auto height_below = [&](std::uint32_t filter_info) {
        // At x = z = 2 the line crosses both triangles from above, so the sheet hides the road
        // unless its filter word lets the ray through.
        return world.cast_ray({2, 5, 2}, {2, -5, 2}, filter_info).value().point.y;
    };
    EXPECT_EQ(height_below(8), 0);  // a wheel
    EXPECT_EQ(height_below(3), 1);  // a hull
}

// Writes down what it hears, and refuses one body.
struct Gatekeeper final : PhantomListener {
    // The world owns the listener, so the test reads the diary through a string of its own.
    std::string& heard;
    BodyId unwanted;

    Gatekeeper(std::string& diary, BodyId refused) : heard(diary), unwanted(refused) {}
    void collidable_added(BodyId body, bool& accept) override {
        heard += "+" + std::to_string(body);
        accept = body != unwanted;
    }
    void collidable_removed(BodyId body) override { heard += "-" + std::to_string(body); }
};

TEST(Phantoms, KnowWhichBodiesOverlapThem) {
    World world;
    // Bodies 0 to 3 stand at x = 0, 2, 4 and 6, each reaching 0.5 to either side.
    for (int x = 0; x < 4; ++x) world.add_body(fixed_box({static_cast<float>(2 * x), 0, 0}, x == 3 ? 1 : 9));
    std::string heard;
    const PhantomId phantom = world.add_phantom({{1.5f, -1, -1}, {9, 1, 1}}, 3, std::make_unique<Gatekeeper>(heard, 2));
    const PhantomId own = world.add_phantom({{-9, -1, -1}, {9, 1, 1}}, 3, std::make_unique<RejectBody>(1));
    const auto inside = [&](PhantomId id) {
        // Copied, since the span only looks into the world's own list.
        const auto ids = world.phantom_overlaps(id);
        return std::vector<BodyId>(ids.begin(), ids.end());
    };

    EXPECT_THAT(inside(phantom), IsEmpty());  // until the next update
    world.update_phantoms();
    EXPECT_THAT(inside(phantom), ElementsAre(1));  // 2 is refused, 3 on a layer that it does not meet
    EXPECT_THAT(inside(own), ElementsAre(0, 2));
    world.update_phantoms();
    EXPECT_EQ(heard, "+1+2");  // nobody is asked twice

    // The new box ends at 0.5, where body 0 ends too: touching is enough to overlap.
    world.set_phantom_aabb(phantom, {{-9, -1, -1}, {0.5f, 1, 1}});
    world.update_phantoms();
    // Departures are told before arrivals.
    EXPECT_EQ(heard, "+1+2-1+0");  // a refused body leaves in silence
    world.set_phantom_aabb(phantom, {{-9, -1, -1}, {9, 1, 1}});
    world.remove_body(0);
    world.update_phantoms();
    // Removal counts as leaving. Body 2 is asked again, because its refusal was forgotten when it
    // left the box.
    EXPECT_EQ(heard, "+1+2-1+0-0+1+2");
    EXPECT_THAT(inside(phantom), ElementsAre(1));
}

}  // namespace
}  // namespace qv_physics
