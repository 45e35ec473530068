/*
 * Moves rigid bodies along with animated bones, and throws loose bodies out of a box. bodies::bind
 * adds the bodies to the world once and returns a Link for each; after that, Link::drive turns
 * each new palette into a velocity, and the world's next step does the moving. A Link keeps the id
 * of its body, so it must be driven in the world that it was bound in.
 */
#include "qv-powerplay/bodies.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/fatal.hpp"
#include "qv-driving/orientation.hpp"

namespace qv_powerplay {

using qv_math::Tf;

namespace {

// Turns a way into the speed that covers it in one step: 0.1 m become 6 m/s. It holds only if the
// world steps at this rate.
constexpr float steps_per_second = 59.999996f;

}  // namespace

Tf bodies::tf_of(const Affine& transform) {
    return {qv_driving::quat_from_m3(qv_math::M3{{transform.x, transform.y, transform.z}}.transposed()), transform.t};
}

// The result points into library.props, so it is good only as long as that list stays as it is.
const qv_driving::PropBody* bodies::prop_of(const Library& library, const AnimatedBody& body) {
    const auto prop = std::ranges::find_if(library.props, [&](const qv_driving::PropBody& candidate) {
        return candidate.name == body.name && candidate.transform.p == body.start.t;
    });
    return prop != library.props.end() && prop->shape ? &*prop : nullptr;
}

std::vector<Link> bodies::bind(World& world, const Library& library, std::size_t system, const Affine& piece,
                               std::span<const Affine> rest_palette) {
    const AnimatedSystem& animated = qv_base::at(library.pack.systems, system, "animated system");
    std::vector<Link> links;
    const std::optional<Skeleton>& skeleton = animated.animation->skeleton;
    if (!skeleton) return links;
    const std::vector<std::string>& bones = skeleton->bones;
    for (const AnimatedBody& body : library.pack.bodies) {
        if (body.system != animated.event_name) continue;
        // Of "a|b|knee" this looks for "joint_knee". Without a "|" rfind gives npos, which plus 1
        // is 0, so the whole name is used.
        const auto bone = std::ranges::find(bones, "joint_" + body.name.substr(body.name.rfind('|') + 1));
        const qv_driving::PropBody* prop = bone == bones.end() ? nullptr : prop_of(library, body);
        if (!prop) continue;
        const auto index = static_cast<std::size_t>(bone - bones.begin());
        const BodyId id = world.add_body({.shape = *prop->shape,
                                          .transform = prop->transform,
                                          .motion = qv_physics::MotionType::Keyframed,
                                          .friction = prop->friction,
                                          .restitution = prop->restitution,
                                          .filter_info = qv_physics::layer::keyframed});
        links.push_back({qv_base::at(rest_palette, index, "bone").inverse(), piece, index, id, prop->transform});
    }
    return links;
}

// The bone's way since the start of the animation, made by the body in the level.
Tf Link::target(std::span<const Affine> palette) const {
    // With the rest palette this is the identity, so the body's target is then its own rest place.
    const Affine in_model = qv_base::at(palette, bone, "bone").after(inverse_rest);
    const Tf way = bodies::tf_of(piece.after(in_model).after(piece.inverse()));
    return {(way.q * rest.q).normalised(), way.apply(rest.p)};
}

void Link::drive(World& world, std::span<const Affine> palette) const {
    const Tf aim = target(palette);
    const Tf& now = world.body(body).transform;
    const qv_math::Quat& q = now.q;
    // The conjugate undoes the present turn, which leaves the turn from now to the aim.
    const qv_math::Quat turn = aim.q * qv_math::Quat{-q.x, -q.y, -q.z, q.w};
    // Of the two ways round the shorter one, at twice the sine of half the angle.
    const float sign = turn.w < 0 ? -1.0f : 1.0f;
    // For small turns twice the sine of half the angle is nearly the angle itself: 10° give 0.1743
    // instead of 0.1745 rad.
    world.set_velocity(body, (aim.p - now.p) * steps_per_second,
                       V3{turn.x, turn.y, turn.z} * (sign * 2 * steps_per_second));
}

float Area::depth(const V3& point) const {
    const V3 way = point - centre;
    // The axis on which the point is farthest out decides: shares of 0.5, 0.75 and 0 give 0.75.
    return std::max({0.0f, std::abs(dot(way, axes[0])) / half_extents.x, std::abs(dot(way, axes[1])) / half_extents.y,
                     std::abs(dot(way, axes[2])) / half_extents.z});
}

std::size_t Area::push(World& world, std::span<const BodyId> bodies) const {
    std::size_t pushed = 0;
    for (const BodyId id : bodies) {
        const qv_physics::Body& body = world.body(id);
        if (body.motion != qv_physics::MotionType::Dynamic) continue;
        const V3 place = body.transform.p;
        const float out = depth(place);
        if (!(out <= 1)) continue;
        // Linear from middle to boundary: impulses of 100 and 20 give 60 halfway out.
        const float strength = out * (boundary_impulse - center_impulse) + center_impulse;
        // A body exactly in the middle has no direction away from it, so it is pushed along +y.
        world.apply_impulse(id, qv_math::direction_or(place - centre, {0, 1, 0}) * strength, place);
        ++pushed;
    }
    return pushed;
}

}  // namespace qv_powerplay
