#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qv-physics/shape.hpp"

namespace qv_driving {

// A body that stands or lies in a level.
struct PropBody {
    std::string name;
    std::optional<qv_physics::Shape> shape;  // none when it cannot be built
    std::string shape_class;                 // what the file calls the shape
    qv_math::Tf transform;
    float friction = 0;
    float restitution = 0;
    float mass = 0;  // kg; 0 for a body that nothing can push
    bool is_dynamic() const { return mass > 0; }
};

namespace props {

// The rigid bodies of a file, in its order. Those that are made of triangles have a shape only with the second one.
std::expected<std::vector<PropBody>, std::string> parse_bodies(std::span<const std::uint8_t> file);
std::expected<std::vector<PropBody>, std::string> parse_bodies_meshes(std::span<const std::uint8_t> file);

// The class of shapes made of triangles.
inline constexpr const char* mesh_class = "hkpMoppBvTreeShape";

}  // namespace props

}  // namespace qv_driving
