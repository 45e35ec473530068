/*
 * Drives a survival run with made-up ticks, without a level or a car. The setups are parsed from
 * text, `Ride` feeds the run one tick after another, and the tests look at the place, the respot
 * and the end that come out.
 */
#include "qv-sandbox/survival.hpp"

#include <gtest/gtest.h>

namespace qv_sandbox {
namespace {

using qv_modes::setup::Setup;

constexpr const char* two_lives = R"(/RaceSetup/Logic/Lives:
	'Enabled' = true;
	'Starting Number of Lives' = 2;
/RaceSetup/Logic/Countdown:
	'Enabled' = true;
/RaceSetup/WreckSequence:
	'Post-crash rolling start speed' = 60;
)";
constexpr const char* trucks = R"(/RaceSetup/Nemesis/Demolition:
	'0 Initial distance from racing line' = 150;
	'5 Initial distance from racing line' = 700;
)";

struct Ride {
    survival::Run run;
    float distance = 0;

    explicit Ride(const std::string& setup) : run(Setup::parse(setup), Setup::parse(""), {0, 500}, {}) {}

    // 5 m/s are 11.2 mph, which is why the run is told 11. 120 ticks move the car by 10 m.
    void tick(bool crashing) {
        constexpr float dt = 1.0f / 60, speed = 5;  // slower than any truck
        distance += speed * dt;
        run.update(
            {.loop_length = 1000, .race_distance = distance, .mph = 11, .height = 0, .dt = dt, .crashing = crashing});
    }

    // Wrecks the car until it is put back; the seconds until then.
    float wreck() {
        // The tick that ends the wreck is not counted. A run that never ends it stops at 1000
        // ticks, and the 16.7 s that gives fail the test's check for 3 s.
        int ticks = 0;
        do tick(true);
        while (!run.respot_request() && !run.finished() && ++ticks < 1000);
        return static_cast<float>(ticks) / 60;
    }
};

TEST(SurvivalRun, GoesOnBehindTheNextTruckUntilNoLifeIsLeft) {
    Ride ride(std::string(two_lives) + trucks);
    EXPECT_EQ(ride.run.place(), 7u);
    for (int i = 0; i < 120; ++i) ride.tick(false);
    EXPECT_EQ(ride.run.place(), 1u);
    ASSERT_EQ(ride.run.rules()->convoy.trucks.size(), 2u);

    EXPECT_NEAR(ride.wreck(), 3, 0.1f);  // the shot of the wreck
    const auto respot = ride.run.respot().value();
    EXPECT_NEAR(respot.distance, ride.run.rules()->convoy.trucks[0].pos - 80, 1);
    // The rolling start speed of 60 mph from the setup, in m/s.
    EXPECT_NEAR(respot.speed, 26.8f, 0.1f);
    ride.tick(false);
    EXPECT_FALSE(ride.run.respot_request());

    for (int i = 0; i < 120; ++i) ride.tick(false);
    EXPECT_FALSE(ride.run.finished());
    // The second wreck takes the last of the two lives, so it ends the run where the first one led
    // to a respot.
    ride.wreck();
    EXPECT_TRUE(ride.run.finished());
    EXPECT_EQ(ride.run.outcome()->order[1], 0u);
}

// With no truck distances in the setup the run still asks for a respot but names no place for it.
TEST(SurvivalRun, PutsTheCarBackWhereItIsWithoutTrucks) {
    Ride ride(two_lives);
    ride.wreck();
    EXPECT_TRUE(ride.run.respot_request());
    EXPECT_FALSE(ride.run.respot());
}

}  // namespace
}  // namespace qv_sandbox
