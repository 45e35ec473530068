#pragma once

#include <vector>

#include "make-demo-game/content/track.hpp"
#include "make-demo-game/content/triangulation.hpp"

// The demo level's ground: the road with kerbs and verges, the land around it, and a yard for tricks in its middle.
// Cars drive on the same triangles that are drawn.
namespace demo {

enum class Surface { road, kerb, verge, land, yard };

struct Ground {
    std::vector<Point> points;
    struct Piece {
        Triangle corners;  // of `points`
        Surface surface;
    };
    std::vector<Piece> pieces;  // without gaps between them
};
const Ground& ground();

// The road and what runs beside it consist of cross-sections, each a row of points from the right to the left. The
// first ground().points are these, row after row.
struct CrossSection {
    float distance;  // m along the lap
    std::vector<Point> points;
};
// The last one lies where the first one does, a lap later.
const std::vector<CrossSection>& cross_sections();

// Where the points of a cross-section lie, in m to the left of the road's middle. A wider road is so between the
// innermost columns; the lines that are painted outside of these stay straight.
inline constexpr float kerb_width = 1.2f, verge_end = 17, lane_begin = 4;
inline constexpr float strip_columns[] = {-verge_end,
                                          -road_width / 2 - kerb_width,
                                          -road_width / 2 - kerb_width / 2,
                                          -road_width / 2,
                                          -lane_begin,
                                          0,
                                          lane_begin,
                                          road_width / 2,
                                          road_width / 2 + kerb_width / 2,
                                          road_width / 2 + kerb_width,
                                          verge_end};

// The yard: flat, at height 0.
inline constexpr float yard_low[] = {-60, -60}, yard_high[] = {60, 80};  // x and z
float distance_to_yard(float x, float z);

// How high the land lies, off the road and its verges. Between the points of the ground it is nearly this.
float land_height(float x, float z);

}  // namespace demo
