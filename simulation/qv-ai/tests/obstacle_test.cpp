/*
 * Checks the grid of road cells in which a driver looks for gaps, and the functions that sweep a
 * point against a box, pick rivals and yield to them. Some grid tests block cells by hand through
 * grid(), which keeps road geometry out of the expected numbers; the others let update() mark
 * cells from bodies on the straight road of roads::strip(). Sweeping and picking need no road,
 * while yielding takes its room from the strip's width and racing line.
 */
#include "qv-ai/obstacle.hpp"

#include <gmock/gmock.h>

#include "roads.hpp"

using namespace qv_ai;
using testing::ElementsAre;

namespace {

constexpr std::array<V3, 3> upright = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};

// A grid with these cells blocked.
struct Blocked {
    std::size_t row, column;
    std::uint32_t id;
};
Grid grid(std::initializer_list<Blocked> blocked) {
    std::vector<Grid::Cell> cells(Grid::rows * Grid::columns);
    // Cells lie row by row, so row 2, column 6 is entry 2 * 15 + 6 = 36. Cells that are not named
    // stay unmarked.
    for (const auto& [row, column, id] : blocked) cells[row * Grid::columns + column] = {true, id};
    return Grid::with_cells(cells, false);
}

TEST(Grid, FindsTheWayPastACar) {
    const Grid one = grid({{2, 6, 7}, {2, 7, 7}, {2, 8, 7}, {3, 6, 7}, {3, 7, 7}, {3, 8, 7}});
    EXPECT_EQ(one.free_lanes().size(), 12u);
    // The car fills columns 6 to 8. With false the way past is sought in the lower columns and
    // ends in the middle of column 5, 5.5 / 15 = 0.3667; with true it is column 9, 9.5 / 15 =
    // 0.6333.
    EXPECT_FLOAT_EQ(one.pass(7, false), 0.36666667f);
    EXPECT_FLOAT_EQ(one.pass(7, true), 0.6333333f);
    EXPECT_EQ(one.pass(8, false), 1) << "no such car";
    EXPECT_EQ(one.pass(8, true), 0);

    const Grid neighbours = grid({{2, 5, 7}, {2, 4, 8}});
    EXPECT_FLOAT_EQ(neighbours.pass(7, false), Grid::centre(3)) << "another car's cells are skipped";
    const Grid at_the_edge = grid({{1, 0, 7}, {1, 1, 7}});
    // The car stands in column 0, so there is no column below it to pass in. The answer is 1, the
    // same as for a car that is not in the grid.
    EXPECT_EQ(at_the_edge.pass(7, false), 1);
    EXPECT_FLOAT_EQ(at_the_edge.pass(7, true), Grid::centre(2));
}

TEST(Grid, HasCellsFrom10MetresBehindTo100MetresAhead) {
    const Grid marked = grid({{0, 14, 7}, {9, 0, 8}});
    EXPECT_EQ(marked.cell(-5, 1)->id, 7u);
    EXPECT_EQ(marked.cell(99, -1)->id, 8u);
    EXPECT_EQ(marked.cell(-10, 0), nullptr);
    EXPECT_EQ(marked.cell(100, 0), nullptr);
    const qv_base::FatalThrows throws;
    // Ten rows of 15 columns need 150 cells, so 149 is one short. Column 15 below is one past the
    // last.
    EXPECT_THROW(Grid::with_cells(std::vector<Grid::Cell>(149), false), qv_base::FatalError);
    EXPECT_THROW(static_cast<void>(marked.cell_at(0, 15)), qv_base::FatalError);
}

TEST(Grid, SeesCarsOnTheRoadAndForgetsThem) {
    const Lane strip = roads::strip();
    Grid seen;
    // The third member holds half sizes: the car reaches from x = -1 to 1. Counted from the left
    // edge at -6 that is 5 / 0.8 to 7 / 0.8, so it touches columns 6, 7 and 8 and leaves 12 of 15
    // free.
    const Body car = {{0, 0, 35}, upright, {1, 1, 2}, 3};  // 12 m wide road: columns are 0.8 m
    seen.update(strip, {}, {&car, 1}, {0, 0.1f, 0});
    EXPECT_TRUE(seen.cell_at(3, 7).marked);
    EXPECT_EQ(seen.cell_at(3, 7).id, 3u);
    EXPECT_FALSE(seen.cell_at(2, 7).marked);
    EXPECT_EQ(seen.free_lanes().size(), 12u);
    seen.update(strip, {}, {}, {0, 0.1f, 0});
    EXPECT_EQ(seen.free_lanes().size(), 15u);
}

TEST(Grid, KnowsABlockedRoadFromAFreeOne) {
    const Lane strip = roads::strip();
    Grid seen;
    // With half sizes of 20 and 100 m the wall covers the road's full width and z from -50 to 150,
    // so no column stays free.
    const Body wall = {{0, 0, 50}, upright, {20, 5, 100}, 3};
    seen.update(strip, {}, {&wall, 1}, {0, 0.5f, 0});
    EXPECT_TRUE(seen.free_lanes().empty());
    seen.clear();
    EXPECT_EQ(seen.free_lanes().size(), 15u);
}

TEST(Obstacle, TellsWhereAPointRunsIntoABox) {
    // The box spans z from 8 to 12. A move of 16 m from z = 0 meets the near face after 8 m, which
    // is the fraction 0.5.
    const Body box = {{0, 0, 10}, upright, {1, 1, 2}, 0};
    struct Case {
        V3 point, displacement;
        float fraction;
    };
    for (const Case& c : std::initializer_list<Case>{
             {{0, 0, 0}, {0, 0, 16}, 0.5f},
             {{0, 0, 20}, {0, 0, -16}, 0.5f},
             {{0, 0, 10}, {0, 0, 50}, 0},  // starts inside
             {{0, 0, 0}, {0, 0, 8}, 1},    // ends on the face
             {{0, 0, 0}, {0, 0, 7}, obstacle::no_hit},
             {{3, 0, 0}, {0, 0, 20}, obstacle::no_hit},
             {{3, 0, 10}, {-4, 0, 0}, 0.5f},
         }) {
        EXPECT_FLOAT_EQ(obstacle::sweep(box, c.point, c.displacement), c.fraction);
    }
}

TEST(Obstacle, PicksTheThreeNearestRivalsAhead) {
    const std::optional<Rival> racers[] = {Rival{100, 0}, Rival{100, 0}, Rival{124.9f, 0}, Rival{125, 0}, {},
                                           Rival{110, 0}, Rival{99, 0},  Rival{105, 0}};
    // Number 1 is the driver itself, 4 is an empty place and 6 is behind. Number 0 is level and
    // counts as ahead with a gap of 0, then come 7 with 5 m and 5 with 10 m; 2 and 3 are farther
    // off.
    const auto picked = obstacle::pick_rivals({.racers = racers, .own_number = 1}, 100);
    EXPECT_THAT(std::vector(picked.begin(), picked.end()), ElementsAre(0, 7, 5));
}

TEST(Obstacle, YieldsToTheSideThatIsNearerToTheLine) {
    Lane strip = roads::strip();  // room from the racing line: 2.7 m to the left, 8.1 m to the right
    const auto yield = [&](std::vector<std::optional<Rival>> rivals, float desired, float offset) {
        // The driver itself takes index 0, its own number in the call below, so the rivals start
        // at index 1.
        rivals.insert(rivals.begin(), Rival{0, 0});
        return obstacle::yield_lookahead(strip, {1, 0.5f, 0}, false, 0, desired, offset, {{}, rivals, 0});
    };
    EXPECT_EQ(yield({}, 3, 3), 3);
    // Passing keeps 2.5 m from the rival's offset: 3 + 2.5 = 5.5 for a wish to the right of it,
    // and 3 - 2.5 = 0.5 below for a wish to the left.
    EXPECT_EQ(yield({Rival{10, 3}}, 3.5f, 3), 5.5f);
    EXPECT_EQ(yield({Rival{10, 3}}, 2, 3), 0.5f);
    EXPECT_EQ(yield({Rival{10, -1}}, -1, -1), 1.5f) << "no room between the rival and the left edge";
    // The first rival moves the wish to 5.5, the second moves it back to 6 - 2.5 = 3.5. That is
    // close to the first again, which is not looked at twice.
    EXPECT_EQ(yield({Rival{10, 3}, Rival{12, 6}}, 3.5f, 3), 3.5f) << "each rival is passed once";
    EXPECT_EQ(yield({Rival{10, 0}, Rival{12, 4}, Rival{14, 8}}, 0, 0), -2.5f);
    for (Node& node : strip.nodes) node.width = 9.9f;
    EXPECT_EQ(yield({Rival{10, 3}}, 3, 3), 3) << "narrow roads have no room for it";
}

}  // namespace
