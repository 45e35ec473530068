#pragma once

#include <span>
#include <vector>

#include "qv-physics/world.hpp"
#include "qv-powerplay/library.hpp"

// Power plays in the physics world: bodies that go with the bones of animated models, and blasts.
namespace qv_powerplay {

using qv_physics::BodyId;
using qv_physics::World;

// A body that a bone leads. Nothing pushes it; it pushes what is in its way.
struct Link {
    Affine inverse_rest;  // from the bone's place at the start of the animation, in the model
    Affine piece;         // the model's place in the level
    std::size_t bone = 0;
    BodyId body = 0;
    qv_math::Tf rest;  // of the body, at the start of the animation

    // Where the body belongs when the bones are there.
    qv_math::Tf target(std::span<const Affine> palette) const;

    // Lets the body arrive there with the world's next step.
    void drive(World& world, std::span<const Affine> palette) const;
};

// A box out of whose middle bodies are thrown.
struct Area {
    V3 centre;
    std::array<V3, 3> axes;      // unit
    V3 half_extents;             // m, along the axes
    float center_impulse = 0;    // kg m/s
    float boundary_impulse = 0;  // kg m/s
    float delay = 0;             // s

    // How far out a point is: 0 in the middle, 1 on the boundary.
    float depth(const V3& point) const;
    bool contains(const V3& point) const { return depth(point) <= 1; }

    // Pushes those of the bodies that are inside and can be pushed. Returns how many.
    std::size_t push(World& world, std::span<const BodyId> bodies) const;
};

namespace bodies {

// Adds a body for each bone of the system that has one. `rest_palette` is the start of the animation.
std::vector<Link> bind(World& world, const Library& library, std::size_t system, const Affine& piece,
                       std::span<const Affine> rest_palette);

// The level's body that an animated body stands for: of equal names the one at exactly its place. Null when there is
// none, or when its shape cannot be built.
const qv_driving::PropBody* prop_of(const Library& library, const AnimatedBody& body);

qv_math::Tf tf_of(const Affine& transform);

}  // namespace bodies
}  // namespace qv_powerplay
