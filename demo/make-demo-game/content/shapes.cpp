/*
 * Adds walls, blocks and curved surfaces to a ModelPart, behind whatever it already holds. Flat
 * faces go through its patch; add_skin writes vertices and triangles itself and works out smooth
 * normals. add_turned lays out rings of points and leaves the rest to add_skin.
 */
#include "make-demo-game/content/shapes.hpp"

#include <numbers>
#include <utility>

#include "writers/functions.hpp"

namespace demo {

void add_wall(ModelPart& part, const Point& foot, const Point& front, float half_width, float height,
              std::array<float, 2> repeat) {
    // Its length scales the wall's width, so front has to be horizontal and one unit long.
    const Point right = cross({0, 1, 0}, front);
    part.patch(foot - half_width * right, 2 * half_width * right, {0, height, 0}, {repeat[0], -repeat[1]});
}

void add_block(ModelPart& part, const Stance& stance, const Point& half_extents, float texture_size) {
    const auto [side, half_height, on] = half_extents;
    const float height = 2 * half_height;
    for (const float sign : {-1.f, 1.f}) {
        add_wall(part, stance.at(sign * side, 0, 0), stance.direction(sign, 0, 0), on, height,
                 {2 * on / texture_size, height / texture_size});
        add_wall(part, stance.at(0, 0, sign * on), stance.direction(0, 0, sign), side, height,
                 {2 * side / texture_size, height / texture_size});
    }
    part.patch(stance.at(-side, height, -on), stance.direction(0, 0, 2 * on), stance.direction(2 * side, 0, 0),
               {2 * on / texture_size, 2 * side / texture_size});
}

void add_skin(ModelPart& part, const Rows& rows, const TextureAt& texture_at, const Pieces& has) {
    // Indices have 16 bits and count from the part's start, which limits all its vertices together
    // to 65536. At least one row is needed, and each must be as long as the first.
    const auto first = static_cast<std::uint16_t>(part.vertices.size());
    const auto width = static_cast<std::uint16_t>(rows.front().size());
    for (const auto& row : rows) {
        for (const Point& point : row) part.vertices.push_back({point, {}, texture_at(point)});
    }
    const auto add_triangle = [&](int a, int b, int c, bool is_seen) {
        ModelVertex* corners[] = {&part.vertices[static_cast<std::size_t>(a)],
                                  &part.vertices[static_cast<std::size_t>(b)],
                                  &part.vertices[static_cast<std::size_t>(c)]};
        // Twice the triangle's area long, so large triangles count for more in the normals.
        const Point front =
            cross(corners[1]->position - corners[0]->position, corners[2]->position - corners[0]->position);
        // Triangles without area, as at a ring of radius 0, give no direction and are dropped.
        if (length(front) < 1e-6f) return;
        for (ModelVertex* corner : corners) corner->normal = corner->normal + front;
        if (!is_seen) return;
        for (const int corner : {a, b, c}) part.indices.push_back(static_cast<std::uint16_t>(corner));
    };
    for (int row = 0; row + 1 < static_cast<int>(rows.size()); ++row) {
        for (int column = 0; column + 1 < width; ++column) {
            // With first 0 and width 3, row 1 and column 1 give here 4 and ahead 7: triangles 4,
            // 7, 8 and 4, 8, 5.
            const int here = first + row * width + column, ahead = here + width;
            const bool is_seen = !has || has(static_cast<std::size_t>(row), static_cast<std::size_t>(column));
            add_triangle(here, ahead, ahead + 1, is_seen);
            add_triangle(here, ahead + 1, here + 1, is_seen);
        }
    }
    for (std::size_t i = first; i < part.vertices.size(); ++i) {
        Point& normal = part.vertices[i].normal;
        const float size = length(normal);
        // A point that no triangle added to would cause a division by zero; it gets a normal
        // straight up.
        normal = size > 0 ? (1 / size) * normal : Point{0, 1, 0};
    }
}

// The axis must be horizontal and of unit length, else the rings are no circles. Each ring has
// corners + 1 points, the last back at the first, which closes the surface.
void add_turned(ModelPart& part, const Point& middle, const Point& axis, const std::vector<Ring>& rings, int corners,
                const TextureAt& texture_at) {
    const Point up = {0, 1, 0}, right = cross(up, axis);
    Rows rows;
    for (const auto& [radius, along] : rings) {
        std::vector<Point>& row = rows.emplace_back();
        for (int corner = 0; corner <= corners; ++corner) {
            const float turn = 2 * std::numbers::pi_v<float> * static_cast<float>(corner) / static_cast<float>(corners);
            row.push_back(middle + along * axis + radius * (cos(turn) * up + sin(turn) * right));
        }
    }
    add_skin(part, rows, texture_at);
}

}  // namespace demo
