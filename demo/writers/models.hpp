#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "writers/point.hpp"

namespace demo {

struct ModelVertex {
    Point position;
    Point normal = {0, 1, 0};
    std::array<float, 2> texture = {};  // place in the texture: 0, 0 is its upper left corner
    float bone = 0;                     // the number of the one that it goes with
};

// A render pass, and the material in which a part is drawn there.
struct ModelPass {
    std::string pass;
    std::string material;
};

// What is drawn at once.
struct ModelPart {
    std::string material;
    std::string pass = "opaque";
    std::vector<ModelVertex> vertices = {};
    std::vector<std::uint16_t> indices = {};     // three for each triangle, anti-clockwise for who looks at its front
    std::vector<ModelPass> further_passes = {};  // where the same triangles are drawn again, such as their shadows
    std::uint32_t group = 0;                     // levels are drawn with group 0 alone from farther away

    // Adds a flat piece: from `corner` along `side` and `other_side`, its front where side × other_side points. The
    // texture fills it `repeat` times along each of them.
    ModelPart& patch(Point corner, Point side, Point other_side, std::array<float, 2> repeat = {1, 1});
    // Adds the six sides of a box.
    ModelPart& box(Point center, Point half_extents);
};

enum class VertexFields { position, position_normal_texture, position_normal_texture_bone };

namespace models {

// By this a model names a material.
std::uint32_t material_hash(std::string_view name);

// A model entry. Its vertices and indices are part of it.
Bytes write(const std::vector<ModelPart>& parts, VertexFields fields = VertexFields::position_normal_texture);

// The same with the vertices and indices in a companion entry, whose name is the model's with ".stream" behind it.
struct Streamed {
    Bytes model;
    Bytes companion;
};
Streamed write_streamed(const std::vector<ModelPart>& parts);

// The points at which a car's body gives way in a crash.
Bytes deform_points(const std::vector<std::array<float, 4>>& points);

}  // namespace models
}  // namespace demo
