/*
 * Runs the real programs: one writes the demo game to a temporary folder, once for all tests, and
 * the other drives its car and prints telemetry. drive() turns that output into rows, and each
 * test checks the motion in them, at 60 ticks a second.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <sstream>
#include <string>
#include <vector>

#include "qv-base/testing/program.hpp"

// The demo game's car on its level, from the files on disk to the last tick.
namespace {

struct Row {  // of the telemetry
    float tick, x, y, z, qx, qy, qz, qw, mph, forward_mph, wheels;
};

class DriveFlat : public testing::Test {
protected:
    static void SetUpTestSuite() { ASSERT_EQ(qv_base::run_program(MAKE_DEMO_GAME " " + game()).status, 0); }
    static void TearDownTestSuite() { std::filesystem::remove_all(game()); }
    // The process id keeps test runs at the same time out of each other's folder.
    static std::string game() { return testing::TempDir() + "drive-flat-game-" + std::to_string(getpid()); }

    // By tick, from 1 on.
    static std::vector<Row> drive(const std::string& arguments) {
        const auto run = qv_base::run_program(DRIVE_FLAT " " + game() + " " + arguments);
        EXPECT_EQ(run.status, 0) << run.errors;
        std::istringstream lines(run.output);
        std::string line;
        std::getline(lines, line);
        EXPECT_EQ(line, "tick\tx\ty\tz\tqx\tqy\tqz\tqw\tmph\tforward_mph\twheels\tsteer_angle\tsteer\tthrottle\tbrake");
        // An empty row for tick 0 makes the index equal to the tick, so 300 ticks give 301 rows.
        std::vector<Row> rows(1);
        while (std::getline(lines, line)) {
            std::istringstream fields(line);
            Row row{};
            // The order must be that of the header; the columns after `wheels` are not read.
            for (float* field : {&row.tick, &row.x, &row.y, &row.z, &row.qx, &row.qy, &row.qz, &row.qw, &row.mph,
                                 &row.forward_mph, &row.wheels}) {
                fields >> *field;
            }
            rows.push_back(row);
        }
        return rows;
    }
};

TEST_F(DriveFlat, StandsStill) {
    const auto rows = drive("--drive stand --ticks 300");
    ASSERT_EQ(rows.size(), 301u);
    EXPECT_EQ(rows[300].tick, 300);
    EXPECT_NEAR(rows[300].y, -0.0377f, 0.001f);  // the springs give by this much
    // Exactly equal: once the springs have settled, the car must not creep at all.
    EXPECT_EQ(rows[300].x, rows[60].x);
    EXPECT_EQ(rows[300].z, rows[60].z);
    EXPECT_EQ(rows[300].wheels, 4);
    EXPECT_EQ(rows[300].mph, 0);
}

TEST_F(DriveFlat, AcceleratesStraightAhead) {
    const auto rows = drive("--script 0:0,1,0 --ticks 240");
    EXPECT_NEAR(rows[60].forward_mph, 18.5f, 0.9f);
    EXPECT_NEAR(rows[120].forward_mph, 37.0f, 1.8f);
    EXPECT_NEAR(rows[240].x, rows[1].x, 0.02f);
    EXPECT_GT(rows[240].z, rows[1].z + 50);
}

TEST_F(DriveFlat, SteersToTheDriversRight) {
    // Steering begins at 2 s, which is tick 120. With y up, the right of a driver facing +z is
    // towards -x.
    const auto rows = drive("--script '0:0,1,0; 2:0.4,0.5,0' --ticks 200");
    EXPECT_LT(rows[200].x, rows[120].x - 2);  // it drives towards +z
}

TEST_F(DriveFlat, StaysInsideTheBarrierThatItLeansOn) {
    const auto rows = drive("--script '0:0,1,0; 1:-1,1,0; 1.4:0,1,0' --ticks 1300");
    for (std::size_t i = 1; i < rows.size(); ++i) {
        // The height of the car's up axis after its rotation: 1 when level, 0 when on its side.
        // 0.65 is a tilt of about 49 degrees.
        const float upright = 1 - 2 * (rows[i].qx * rows[i].qx + rows[i].qz * rows[i].qz);
        ASSERT_GT(upright, 0.65f) << "tick " << i;
    }
}

TEST_F(DriveFlat, ClimbsTheRamp) {
    const auto rows = drive("--drive climb");
    EXPECT_GT(rows.back().y, 1);
    EXPECT_GT(rows.back().forward_mph, 20);
}

TEST_F(DriveFlat, IsStoppedByTheWall) {
    const auto rows = drive("--drive crash");
    float fastest = 0;
    for (const auto& row : rows) fastest = std::max(fastest, row.forward_mph);
    // Shows that the car was fast before, so that its low speed at the end comes from the wall.
    EXPECT_GT(fastest, 50);
    EXPECT_LT(rows.back().forward_mph, 5);
}

}  // namespace
