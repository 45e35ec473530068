/*
 * Adds a box shape and then the rigid body that points to it, and returns the body, not the shape.
 */
#pragma once

#include "writers/havok.hpp"
#include "writers/level_collision.hpp"

namespace demo {

// Adds a fixed box that is not turned.
inline HavokObject add_fixed_box(Havok& pack, const std::string& name, const Point& center, const Point& half_extents) {
    const auto& [x, y, z] = center;
    const auto& [half_x, half_y, half_z] = half_extents;
    const HavokObject shape = pack.add("hkpBoxShape", {{"halfExtents", {half_x, half_y, half_z}}});
    // Three unit axes, so nothing is turned, then the center with a closing 1, each in a group of
    // four.
    const HavokValue transform = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1};
    return pack.add("hkpRigidBody",
                    {{"name", name},
                     {"collidable", Struct{{"shape", shape}}},
                     {"motion", Struct{{"type", "MOTION_FIXED"}, {"motionState", Struct{{"transform", transform}}}}}});
}

}  // namespace demo
