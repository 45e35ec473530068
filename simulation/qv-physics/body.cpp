/*
 * Sets up a body's mass and bounds from its description and keeps the short list of hits that a
 * fast body took in a step. A hit goes through `accepts` before `push`, which has room for four.
 */
#include "qv-physics/body.hpp"

#include <algorithm>

#include "qv-base/fatal.hpp"

namespace qv_physics {

bool ToiHistory::accepts(const V3& normal, float time) const {
    constexpr float same_direction = 0.8f;  // cosine
    constexpr float slack = 0.004f;         // share of the step by which hits may be out of order
    if (count == hits.size()) return false;
    return std::none_of(hits.begin(), hits.begin() + count, [&](const Hit& hit) {
        // Refuses a direction within about 37 degrees of an earlier hit, and a time too far before
        // one: after a hit at 0.5, 0.497 passes and 0.49 does not.
        return dot(hit.normal, normal) > same_direction || hit.time - time > slack;
    });
}

void ToiHistory::push(const Hit& hit) {
    qv_base::at(hits, count, "hit") = hit;
    ++count;
}

Body::Body(BodyDesc desc)
    : shape(std::move(desc.shape)),
      transform(desc.transform),
      friction(desc.friction),
      restitution(desc.restitution),
      linear_damping(desc.linear_damping),
      angular_damping(desc.angular_damping),
      filter_info(desc.filter_info),
      user_word(desc.user_word),
      ccd(desc.ccd),
      motion(desc.motion),
      local_box(shape.local_aabb()) {
    radius = length(local_box.half_extents());
    // Other bodies keep an inverse mass and inertia of 0, as if infinitely heavy.
    if (motion == MotionType::Dynamic) {
        const V3 inertia = desc.inertia_override ? *desc.inertia_override : shape.inertia_diag(desc.mass);
        inv_mass = 1 / desc.mass;
        inv_inertia = {1 / inertia.x, 1 / inertia.y, 1 / inertia.z};
    }
}

Aabb Body::aabb() const {
    // A ball's box does not grow when it turns.
    if (shape.kind() == ShapeKind::Sphere) return {transform.p + local_box.min, transform.p + local_box.max};
    return local_box.transformed(transform);
}

V3 Body::inv_inertia_mul(const V3& v) const {
    const M3 rotation = transform.q.matrix();
    // Turns v into local axes, where the inertia is diagonal, and back.
    return rotation * multiply(inv_inertia, rotation.transposed() * v);
}

}  // namespace qv_physics
