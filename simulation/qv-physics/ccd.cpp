#include "qv-physics/ccd.hpp"

#include <algorithm>
#include <cmath>

#include "qv-physics/gjk.hpp"
#include "qv-physics/mesh_patch.hpp"

// An impact is when the core of the box, which lies a skin's thickness under its surface, would enter an obstacle. A
// body that slides over the ground is in it by a millimetre, and would otherwise run into the edge of every triangle
// that comes next. Once an impact is certain, its time is set back to when the surfaces themselves met.
//
// The core may be in the obstacle already: of a body that something pressed into the ground, or that is much smaller
// than the box around it. Its heart, a ball in the middle, must still not get to the other side.
namespace qv_physics::ccd {

namespace {

constexpr float skin_thickness = 0.05f;  // m, or half of a box that is thinner than that

struct Core {
    gjk::Solid solid, heart;
    float skin = 0;

    explicit Core(const V3& half_extents) {
        const float thinnest = std::min({half_extents.x, half_extents.y, half_extents.z});
        skin = std::min(skin_thickness, thinnest / 2);
        solid = gjk::Solid::of({Box{half_extents - V3{skin, skin, skin}}});
        heart = gjk::Solid::of({Sphere{thinnest / 2}});
    }

    // How much farther the surface of the box reaches along a direction than its core.
    float lead(const Tf& placement, const V3& direction) const {
        const V3 local = placement.q.rotate_inverse(direction);
        return skin * (std::abs(local.x) + std::abs(local.y) + std::abs(local.z));
    }
};

// Conservative advancement: when the moving solid enters the obstacle; `starts_inside` tells that it was there from the
// beginning.
std::optional<Impact> advance(const gjk::Solid& moving, const Tf& start, const V3& motion, const gjk::Solid& obstacle,
                              const Tf& placement, bool& starts_inside) {
    // Nothing of the obstacle lies before the plane at its nearest point, so the solid may advance to that plane at
    // once.
    constexpr float touching = 1e-3f;  // m
    constexpr int max_rounds = 32;
    const float way = length(motion);
    Impact impact;
    for (int round = 0; round < max_rounds; ++round) {
        const Tf reached{start.q, start.p + motion * impact.share};
        const auto contact = gjk::convex_contact(moving, reached, obstacle, placement, way, impact.normal);
        if (!contact) return std::nullopt;
        if (contact->distance <= touching) {
            starts_inside = round == 0;
            return starts_inside ? std::nullopt : std::optional(impact);
        }
        impact.normal = contact->normal;
        impact.point = contact->on_b;
        const float approach = dot(motion, impact.normal);
        if (approach <= 0) return std::nullopt;
        impact.share += contact->distance / approach;
        if (!(impact.share <= 1)) return std::nullopt;
    }
    return impact;
}

std::optional<Impact> impact_on_solid(const MovingBox& box, const Core& core, const V3& motion, const gjk::Solid& solid,
                                      const Tf& placement) {
    bool starts_inside = false;
    auto impact = advance(core.solid, box.placement, motion, solid, placement, starts_inside);
    if (starts_inside) return advance(core.heart, box.placement, motion, solid, placement, starts_inside);
    if (!impact) return std::nullopt;
    const float surfaces_met = impact->share - core.lead(box.placement, impact->normal) / dot(motion, impact->normal);
    impact->share = std::max(surfaces_met, 0.0f);
    return impact;
}

void keep_earlier(std::optional<Impact>& first, const std::optional<Impact>& impact) {
    if (impact && (!first || impact->share < first->share)) first = impact;
}

std::optional<Impact> impact_on_mesh(const MovingBox& box, const Core& core, const V3& motion, const Mesh& mesh,
                                     const Obstacle& obstacle, const CollisionFilter& filter) {
    thread_local MeshPatch patch;
    const Aabb start = Aabb{-box.half_extents, box.half_extents}.transformed(box.placement);
    const Aabb swept = start.united({start.min + motion, start.max + motion});
    patch.fill(mesh, obstacle.placement, swept, {filter, box.filter_info, obstacle.filter_info});

    std::optional<Impact> first;
    for (const PlacedTriangle& triangle : patch.triangles()) {
        const auto impact = impact_on_solid(box, core, motion, gjk::Solid::triangle(triangle.corners), {});
        if (impact && !patch.find_cover(triangle, impact->point, -impact->normal, box.placement.p)) {
            keep_earlier(first, impact);
        }
    }
    return first;
}

}  // namespace

std::optional<Impact> first_impact(const MovingBox& box, const V3& motion, const Obstacle& obstacle,
                                   const CollisionFilter& filter) {
    const Core core(box.half_extents);
    if (const auto* mesh = std::get_if<SharedMesh>(&obstacle.shape.form)) {
        return impact_on_mesh(box, core, motion, **mesh, obstacle, filter);
    }
    if (const auto* children = std::get_if<Compound>(&obstacle.shape.form)) {
        std::optional<Impact> first;
        for (const Child& child : *children) {
            const Obstacle part{child.shape, obstacle.placement.mul(child.placement), obstacle.filter_info};
            keep_earlier(first, first_impact(box, motion, part, filter));
        }
        return first;
    }
    return impact_on_solid(box, core, motion, gjk::Solid::of(obstacle.shape), obstacle.placement);
}

}  // namespace qv_physics::ccd
