#pragma once

#include <functional>
#include <vector>

#include "writers/models.hpp"
#include "writers/route.hpp"

// Shapes that stand somewhere and look somewhere.
namespace demo {

// A place with a heading. Its own directions: left, up and ahead.
struct Stance {
    Point foot;
    float heading = 0;

    Point direction(float to_the_left, float up, float on) const {
        return to_the_left * left_of(heading) + Point{0, up, 0} + on * ahead_of(heading);
    }
    Point at(float to_the_left, float up, float on) const { return foot + direction(to_the_left, up, on); }
};

// An upright wall over the middle of its foot, with its front where `front` points. The texture stands upright on it.
void add_wall(ModelPart& part, const Point& foot, const Point& front, float half_width, float height,
              std::array<float, 2> repeat = {1, 1});

// The sides and the top of a block that stands on the ground. The texture fills `texture_size` metres.
void add_block(ModelPart& part, const Stance& stance, const Point& half_extents, float texture_size);

// A smooth surface through rows of points. Who looks at its front, with the next row above, sees each row run from
// right to left. `has` may leave out pieces, by their row and column; the others look as if those were there.
using Rows = std::vector<std::vector<Point>>;
using TextureAt = std::function<std::array<float, 2>(const Point&)>;
using Pieces = std::function<bool(std::size_t row, std::size_t column)>;
void add_skin(ModelPart& part, const Rows& rows, const TextureAt& texture_at, const Pieces& has = {});

// A round thing, as from a lathe: its rings, with their radius and how far they lie along the axis. Its front is seen
// from where the axis points, and from outside while the rings go that way.
struct Ring {
    float radius, along;
};
void add_turned(ModelPart& part, const Point& middle, const Point& axis, const std::vector<Ring>& rings, int corners,
                const TextureAt& texture_at);

}  // namespace demo
