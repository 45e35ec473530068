#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qv-physics/shape.hpp"

namespace qv_driving {

// A piece of a level's ground and walls that is made of one material.
struct Subpart {
    std::vector<qv_math::V3> vertices;
    std::vector<qv_physics::Mesh::Triangle> triangles;
    std::uint32_t filter_info = 0;  // says what collides with it
    std::uint32_t material = 0;

    // What the file says of the piece beside its triangles.
    struct Listed {
        std::int32_t triangles = 0, vertices = 0;
        bool flips_alternate_triangles = false;  // as strips need it
        std::int32_t first_triangle = 0;
    };
    Listed listed;
};

// A mesh that the world can hold, and what each of its triangles is made of.
struct SurfaceMesh {
    qv_physics::SharedMesh mesh;
    std::vector<std::uint32_t> materials;
};

// What a collision file holds.
struct MeshPack {
    std::string name;
    std::vector<Subpart> subparts;
    float friction = 0.5f;
    float restitution = 0.4f;

    // All subparts in one, without the triangles that lie wholly beyond one side of `region`. Nothing when none is
    // left.
    std::optional<SurfaceMesh> to_surface(const std::optional<qv_math::Aabb>& region = {}) const;
};

namespace mesh {

// Nothing for a file without a mesh.
std::expected<std::optional<MeshPack>, std::string> parse(std::span<const std::uint8_t> file);

}  // namespace mesh

}  // namespace qv_driving
