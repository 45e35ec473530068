/*
 * Builds a level's physics world out of its mesh files and its prop files. Each mesh file yields
 * at most one fixed body, whose materials are noted triangle by triangle under the body's id, and
 * each prop with a usable shape yields a body of its own. SurfaceMaterials later answers from
 * those notes when asked about a body and triangle. The first file that cannot be read ends the
 * build, and the half-built level is dropped.
 */
#include "qv-driving/level.hpp"

#include "qv-driving/mesh.hpp"
#include "qv-driving/props.hpp"

namespace qv_driving {

namespace {

using qv_physics::BodyDesc;
using qv_physics::MotionType;
namespace layer = qv_physics::layer;

constexpr float angular_damping = 0.05f;  // per second

void add_mesh(Level& level, const MeshPack& pack, SurfaceMesh surface) {
    // Counted first, because the mesh is moved into the body below.
    level.stats.triangles += surface.mesh->triangles.size();
    const qv_physics::BodyId body = level.world.add_body({
        .shape = {std::move(surface.mesh)},
        .friction = pack.friction,
        .restitution = pack.restitution,
        .angular_damping = angular_damping,
        .filter_info = layer::environment,
    });
    level.meshes.push_back(body);
    // The list is looked up by triangle index, so it must keep the order in which to_surface() put
    // the triangles.
    level.materials.add(body, std::move(surface.materials));
}

void add_prop(Level& level, PropBody prop) {
    if (!prop.shape) {
        // What is made of triangles is part of the level's meshes already.
        if (prop.shape_class != props::mesh_class) ++level.stats.skipped_shapes[prop.shape_class];
        return;
    }
    // Decides the motion, the layer, the continuous collision and the count together, so that
    // these cannot disagree.
    const bool is_dynamic = prop.is_dynamic();
    level.stats.dynamic_props += is_dynamic;
    level.props.push_back(level.world.add_body({
        .shape = std::move(*prop.shape),
        .transform = prop.transform,
        .motion = is_dynamic ? MotionType::Dynamic : MotionType::Fixed,
        .mass = prop.mass,
        .friction = prop.friction,
        .restitution = prop.restitution,
        .angular_damping = angular_damping,
        .filter_info = is_dynamic ? layer::loose_prop : layer::environment,
        .ccd = is_dynamic,  // a thin one that comes down spinning would sink through the ground
    }));
}

}  // namespace

std::uint32_t SurfaceMaterials::material_type(qv_physics::BodyId body, std::uint32_t triangle) const {
    const auto found = by_body_.find(body);
    // An index past the end of a mesh's list gets the prop material too: with three entries,
    // triangles 0 to 2 have their own and triangle 3 gets 25.
    return found != by_body_.end() && triangle < found->second.size() ? found->second[triangle] : prop_material;
}

std::expected<Level, std::string> level::build(const LevelFiles& files, const std::optional<qv_math::Aabb>& region) {
    Level level;
    for (const auto file : files.meshes) {
        const auto pack = mesh::parse(file);
        if (!pack) return std::unexpected(pack.error());
        // Two kinds of nothing: an error above ends the build, while a readable file without a
        // mesh shape is just skipped.
        if (!*pack) continue;
        // Empty when the region leaves no triangle of this file, and then no body is added.
        if (auto surface = (*pack)->to_surface(region)) add_mesh(level, **pack, std::move(*surface));
    }
    for (const auto file : files.props) {
        auto bodies = props::parse_bodies(file);
        if (!bodies) return std::unexpected(bodies.error());
        // The region is not applied here: props are added wherever they stand.
        for (PropBody& body : *bodies) add_prop(level, std::move(body));
    }
    return level;
}

}  // namespace qv_driving
