#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "qv-driving/material_map.hpp"
#include "qv-physics/world.hpp"

namespace qv_driving {

// What a level's ground and walls are made of.
class SurfaceMaterials final : public MaterialMap {
public:
    static constexpr std::uint32_t prop_material = 25;  // of everything that is no mesh

    void add(qv_physics::BodyId mesh, std::vector<std::uint32_t> by_triangle) {
        by_body_[mesh] = std::move(by_triangle);
    }
    std::uint32_t material_type(qv_physics::BodyId body, std::uint32_t triangle) const override;

private:
    std::unordered_map<qv_physics::BodyId, std::vector<std::uint32_t>> by_body_;
};

// The files that a level is built from.
struct LevelFiles {
    std::vector<std::span<const std::uint8_t>> meshes;
    std::vector<std::span<const std::uint8_t>> props;
};

struct LevelStats {
    std::size_t triangles = 0;
    std::size_t dynamic_props = 0;
    std::map<std::string, std::size_t> skipped_shapes;  // props left out because of the class of their shape
};

// A level as the cars meet it.
struct Level {
    qv_physics::World world;
    SurfaceMaterials materials;
    std::vector<qv_physics::BodyId> meshes;
    std::vector<qv_physics::BodyId> props;
    LevelStats stats;
};

namespace level {

// With a region, the ground and walls outside it are left out. The error says which kind of thing cannot be read.
std::expected<Level, std::string> build(const LevelFiles& files, const std::optional<qv_math::Aabb>& region = {});

}  // namespace level

}  // namespace qv_driving
