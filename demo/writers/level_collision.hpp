#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "writers/point.hpp"

namespace demo {

// A piece of the level's triangle mesh that is made of one material.
struct CollisionSubpart {
    std::vector<Point> vertices;
    std::vector<std::uint32_t> indices;  // three for each triangle
    std::uint32_t material = 1;          // 1 road, 10 earth, 13 what nothing drives on
    std::uint32_t filter_info = 9;       // who collides with it: 9 everything, 12 car bodies but not wheels

    // Adds a flat grid: `cells` × `cells` parallelograms of two triangles each, from `corner` along `side` and
    // `other_side`. Its front is where side × other_side points.
    CollisionSubpart& grid(Point corner, Point side, Point other_side, std::uint32_t cells = 1);
};

// One of the level's collision files: one fixed mesh, which is as rough everywhere.
Bytes level_collision(const std::vector<CollisionSubpart>& subparts, float friction = 0.5f);

struct BoxProp {
    Point half_extents;
};
struct CylinderProp {  // stands along the body's y axis
    float half_height;
    float radius;
};
struct ConvexProp {
    std::vector<Point> points;
};
struct UnknownProp {  // a shape of a class that the engine does not know
    std::string class_name;
};

enum class PropMotion { fixed, loose, keyframed };

// A body of the level beside its mesh.
struct Prop {
    std::string name;
    std::variant<BoxProp, CylinderProp, ConvexProp, UnknownProp> shape;
    Point position = {};
    PropMotion motion = PropMotion::fixed;
    float mass = 0;                                                   // kg; 0 for a body that nothing can push
    std::array<Point, 3> axes = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};  // where the body's x, y and z axes point
};

// The level's file of rigid bodies.
Bytes rigid_bodies(const std::vector<Prop>& props);

}  // namespace demo
