/*
 * Checks how settings are looked up and evaluated, and how a turned SimpleBody with an offset
 * centre of mass answers to forces. A parameter source that knows nothing stands for missing data,
 * and the TurnedBody fixture gives all axes different inertia so that a mix-up of axes shows.
 */
#include "qv-vehicle/settings.hpp"

#include <gmock/gmock.h>

#include "qv-base/fatal.hpp"
#include "qv-vehicle/interface.hpp"

namespace qv_vehicle {
namespace {

// The second argument is the x of the last sample and the third scales the values: 0, 10, 30
// become 0, 5, 15 at x = 0, 1, 2. So 1.75 gives 5 + 0.75 * 10 = 12.5, and 7 is held at 15.
TEST(Curve, GoesStraightFromSampleToSampleAndIsHeldAtBothEnds) {
    const Curve rising({0, 10, 30}, 2, 0.5f);
    for (const auto& [x, y] : {std::pair{-1.0f, 0.0f}, {0.5f, 2.5f}, {1.0f, 5.0f}, {1.75f, 12.5f}, {7.0f, 15.0f}}) {
        EXPECT_FLOAT_EQ(rising.eval(x), y) << x;
    }
    const Curve flat({3}, 2, 2);
    EXPECT_EQ(flat.eval(1), 6);
    EXPECT_EQ(Curve().eval(1), 0);
}

class NoParams final : public Params {
public:
    std::optional<float> float_(std::string_view, std::string_view) const override { return {}; }
    std::optional<std::vector<float>> array(std::string_view, std::string_view) const override { return {}; }
    std::optional<V3> vec3(std::string_view, std::string_view) const override { return {}; }
    std::optional<std::array<float, surface_count>> materials(std::string_view) const override { return {}; }
};

TEST(Settings, AreZeroWithoutASourceAndAllMissing) {
    const auto settings = VehicleSettings::load(NoParams());
    EXPECT_EQ(settings.chassis.mass, 0);
    EXPECT_EQ(settings.engine.acceleration_vs_speed.eval(50), 0);
    // The source has nothing, so this counts the settings that are looked for; adding or removing
    // one changes the number.
    EXPECT_EQ(settings::missing(NoParams()).size(), 227);
}

TEST(Settings, SurfacesHaveSectionsOfTheirOwn) {
    EXPECT_EQ(params::surface_section(7), "handling wet metal");
    EXPECT_EQ(params::surface_section(11), "handling not driveable");
    const qv_base::FatalThrows throws;
    EXPECT_THROW(params::surface_section(12), qv_base::FatalError);
}

// A quarter turn to the left: the nose points along the world's x.
class TurnedBody : public testing::Test {
protected:
    TurnedBody() {
        body.rotation = {0, 0.70710678f, 0, 0.70710678f};
        body.offset = {0, 0, 1};
        body.set_position({10, 0, 0});
        body.inv_mass = 0.5f;
        body.inv_inertia = {1, 2, 4};
    }
    SimpleBody body;
};

void expect_near(const V3& actual, const V3& expected) {
    EXPECT_LT(length(actual - expected), 1e-5f) << actual.x << " " << actual.y << " " << actual.z;
}

TEST_F(TurnedBody, HasItsAxesAndItsCentreOfMassTurned) {
    expect_near(body.rotation_columns().z, {1, 0, 0});
    expect_near(body.rotation_columns().x, {0, 0, -1});
    expect_near(body.center_of_mass(), {11, 0, 0});

    // The body turns about its origin, so the centre of mass is what moves.
    body.set_orientation({0, 0, 0, 2});  // is normalised
    expect_near(body.origin(), {10, 0, 0});
    expect_near(body.center_of_mass(), {10, 0, 1});
}

TEST_F(TurnedBody, SpinsAsItsInertiaAllows) {
    // The impulse is 4 * 0.5 = 2, and half of it becomes speed. With an arm of 1 it turns the body
    // about the world's z, which is the car's x axis; using the inertia in world axes would give 8
    // instead of 2.
    body.apply_force_at_point(0.5f, {0, 4, 0}, {12, 0, 0});  // lifted at the nose, 1 m ahead of the centre
    expect_near(body.linear_velocity(), {0, 1, 0});
    expect_near(body.angular_velocity(), {0, 0, 2});  // about the car's x, whose inverse inertia is 1

    // This takes an acceleration: 3 * 0.5 = 1.5, with no inverse mass in it.
    body.force_and_spin({0, 0, 3}, 0.5f);
    expect_near(body.linear_velocity(), {0, 1, 1.5f});
}

}  // namespace
}  // namespace qv_vehicle
