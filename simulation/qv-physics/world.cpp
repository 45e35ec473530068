#include "qv-physics/world.hpp"

#include <algorithm>
#include <cmath>
#include <utility>

#include "qv-base/fatal.hpp"

namespace qv_physics {

World::World(const WorldSettings& settings, const CollisionFilter& filter) : settings_(settings), filter_(filter) {
    // A body may go fast for the first time in the middle of a race.
    scratch_.in_the_way.reserve(64);
}

// The next step takes up the pairs that the new body makes.
BodyId World::add_body(BodyDesc desc) {
    const auto id = static_cast<BodyId>(bodies_.size());
    const Body& added = bodies_.emplace_back(std::move(desc));
    present_.push_back(1);
    boxes_.push_back(added.aabb());
    broadphase_.add(id, boxes_.back().widened(settings_.margin));
    return id;
}

void World::remove_body(BodyId id) {
    if (!is_present(id)) return;
    present_[id] = 0;
    broadphase_.remove(id);
    sync_pairs();
    for (Joint& joint : joints_) joint.removed = joint.removed || joint.a == id || joint.b == id;
}

const Body& World::body(BodyId id) const {
    return qv_base::at(bodies_, id, "body");
}

Body& World::body_mut(BodyId id) {
    Body& body = qv_base::at(bodies_, id, "body");
    if (changed_bodies_.empty() || changed_bodies_.back() != id) changed_bodies_.push_back(id);
    return body;
}

bool World::is_present(BodyId id) const {
    return qv_base::at(present_, id, "body") != 0;
}

const Aabb& World::aabb_of(BodyId id) const {
    return qv_base::at(boxes_, id, "body");
}

void World::set_velocity(BodyId id, const V3& linear, const V3& angular) {
    activate(id);
    bodies_[id].linear_velocity = linear;
    bodies_[id].angular_velocity = angular;
}

void World::set_transform(BodyId id, const Tf& transform) {
    activate(id);
    bodies_[id].transform = transform;
    boxes_[id] = bodies_[id].aabb();
}

void World::apply_force(BodyId id, const V3& force) {
    activate(id);
    bodies_[id].force += force;
}

void World::apply_impulse(BodyId id, const V3& impulse, const V3& point) {
    activate(id);
    Body& body = bodies_[id];
    body.linear_velocity += body.inv_mass * impulse;
    body.angular_velocity += body.inv_inertia_mul(cross(point - body.transform.p, impulse));
}

void World::set_filter_info(BodyId id, std::uint32_t filter_info) {
    body_mut(id).filter_info = filter_info;
    sync_pairs();
    activate(id);
}

void World::set_undo_gravity(BodyId id, std::optional<float> acceleration) {
    qv_base::at(bodies_, id, "body").undo_gravity = acceleration;
}

// Wakes the body and, from body to body, all sleepers that touch it or are joined to it.
void World::activate(BodyId first) {
    if (!body(first).is_asleep()) return;
    std::vector<BodyId> waking{first};
    while (!waking.empty()) {
        const BodyId id = waking.back();
        waking.pop_back();
        Body& body = bodies_[id];
        if (!body.is_asleep()) continue;
        body.active = true;
        body.rest_time = 0;

        const auto spread = [&](BodyId a, BodyId b) {
            if (a == id) waking.push_back(b);
            if (b == id) waking.push_back(a);
        };
        for (const Pair& pair : pairs_) {
            const auto points = manifolds_[pair.manifold].points();
            const bool touch = std::ranges::any_of(points, [](const ContactPoint& point) { return !point.disabled; });
            if (touch) spread(pair.bodies.first, pair.bodies.second);
        }
        for (const Joint& joint : joints_) {
            if (!joint.removed) spread(joint.a, joint.b);
        }
    }
}

std::uint32_t World::add_constraint(BodyId a, BodyId b, Constraint constraint) {
    activate(a);
    activate(b);
    joints_.push_back({std::move(constraint), a, b});
    return static_cast<std::uint32_t>(joints_.size() - 1);
}

void World::remove_constraint(std::uint32_t index) {
    qv_base::at(joints_, index, "joint").removed = true;
}

void World::set_listener(std::unique_ptr<ContactListener> listener) {
    listener_ = std::move(listener);
}

const Manifold* World::manifold(BodyId a, BodyId b) const {
    const BodyPair bodies(std::min(a, b), std::max(a, b));
    const auto pair = std::ranges::lower_bound(pairs_, bodies, {}, &Pair::bodies);
    if (pair == pairs_.end() || pair->bodies != bodies) return nullptr;
    const Manifold& manifold = manifolds_[pair->manifold];
    return manifold.points().empty() ? nullptr : &manifold;
}

void World::contacts_of(BodyId id, std::vector<ContactEvent>& found) const {
    found.clear();
    for (const Pair& pair : pairs_) {
        if (pair.bodies.first != id && pair.bodies.second != id) continue;
        for (const ContactPoint& point : manifolds_[pair.manifold].points()) {
            if (!point.disabled) found.push_back(event_of(point, pair.bodies));
        }
    }

    // An impact has no contact point of its own: it counts as one on that side of the body's box.
    const Body& struck = body(id);
    const Tf& placement = struck.transform;
    for (std::uint8_t index = 0; index < struck.toi_history.count; ++index) {
        const ToiHistory::Hit& hit = struck.toi_history.hits[index];
        const V3 normal = placement.q.rotate_inverse(hit.normal);
        const V3 half = struck.local_box.half_extents();
        const float reach = std::abs(normal.x) * half.x + std::abs(normal.y) * half.y + std::abs(normal.z) * half.z;
        ContactPoint point;
        point.local_normal = normal;
        point.local_a = struck.local_box.centre() + normal * reach;
        point.local_b = bodies_[hit.other].transform.apply_inv(placement.apply(point.local_a));
        found.push_back(contact::event_of(point, id, struck, hit.other, bodies_[hit.other]));
    }
}

}  // namespace qv_physics
