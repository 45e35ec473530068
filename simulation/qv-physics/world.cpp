/*
 * Changes a world between its steps and answers questions about its bodies and contacts. Ids are
 * places in bodies_, present_ and boxes_, which grow together and do not shrink, so a removed body
 * keeps its record. Each change first makes sure that no listener is being told something; those
 * that push or move a body do so through activate, which also checks the id and wakes sleepers
 * along pairs_ and joints_. Removals and new filter words bring pairs_ up to date at once through
 * sync_pairs, while a new body waits for the next step. The contact queries read pairs_ and the
 * manifolds that its sides point to.
 */
#include "qv-physics/world.hpp"

#include <algorithm>
#include <cmath>
#include <utility>

#include "qv-base/fatal.hpp"
#include "qv-physics/ccd.hpp"
#include "qv-physics/narrow.hpp"
#include "qv-physics/ray_shape.hpp"

namespace qv_physics {

namespace {

// The collision tests make their working lists when they are first needed. That must not be in the middle of a race.
void make_working_lists() {
    // A floor triangle at y = 0 and a box of half height 1 at 0.9 overlap by 0.1, so the tests
    // have a real contact to work on. The results are dropped.
    const Shape floor{std::make_shared<const Mesh>(std::vector<V3>{{-9, 0, -9}, {0, 0, 9}, {9, 0, -9}},
                                                   std::vector<Mesh::Triangle>{{0, 1, 2}})};
    const V3 half{1, 1, 1};
    const Tf in_floor{{}, {0, 0.9f, 0}};
    std::vector<RawContact> contacts;
    narrow::collide({Box{half}}, in_floor, floor, {}, 0, contacts);
    ccd::first_impact({half, in_floor}, {0, -1, 0}, {floor, {}}, {});
    ray_shape(floor, {0, 1, 0}, {0, -2, 0}, 1);
}

}  // namespace

World::World(const WorldSettings& settings, const CollisionFilter& filter) : settings_(settings), filter_(filter) {
    make_working_lists();
}

void World::expect_no_telling() const {
    // A listener that added a body, for instance, could make bodies_ move in memory while the step
    // still holds references into it.
    if (is_telling_) qv_base::fatal("a listener changes the physics world in the middle of its work");
}

// The next step takes up the pairs that the new body makes.
BodyId World::add_body(BodyDesc desc) {
    expect_no_telling();
    const auto id = static_cast<BodyId>(bodies_.size());
    const Body& added = bodies_.emplace_back(std::move(desc));
    present_.push_back(1);
    boxes_.push_back(added.aabb());
    // The broadphase gets the box widened by the margin, so that a pair is known before it
    // touches; boxes_ keeps the exact one.
    broadphase_.add(id, boxes_.back().widened(settings_.margin));
    return id;
}

void World::remove_body(BodyId id) {
    expect_no_telling();
    if (!is_present(id)) return;
    present_[id] = 0;
    broadphase_.remove(id);
    // Must follow the broadphase removal, so that the body's pairs are gone at once and not only
    // after the next step.
    sync_pairs();
    // Joints are marked and not erased, because their indices are the callers' handles.
    for (Joint& joint : joints_) joint.removed = joint.removed || joint.a == id || joint.b == id;
}

const Body& World::body(BodyId id) const {
    return qv_base::at(bodies_, id, "body");
}

Body& World::body_mut(BodyId id) {
    expect_no_telling();
    Body& body = qv_base::at(bodies_, id, "body");
    // The caller may change the filter word or motion type through the reference, so sync_pairs
    // has to look at this body again. Only the last entry is compared: a run of edits to one body
    // is noted once, alternating edits several times.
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
    // Comes first: it stops on an unknown id, so the plain indexing below needs no check.
    activate(id);
    bodies_[id].linear_velocity = linear;
    bodies_[id].angular_velocity = angular;
}

void World::set_transform(BodyId id, const Tf& transform) {
    activate(id);
    Body& body = bodies_[id];
    body.transform = transform;
    // The old box is kept, since sleepers that lay on the body there lose their support.
    const Aabb before = std::exchange(boxes_[id], body.aabb());
    if (body.is_moving() || !present_[id]) return;

    // The step looks only at what moves by itself.
    broadphase_.update(id, boxes_[id].widened(settings_.margin));
    if (!settings_.sleep_time) return;
    std::vector<BodyId> near;
    // The united box also covers the way between: a table moved from x = 50 to 0 wakes what is
    // near anywhere along it.
    broadphase_.query(before.united(boxes_[id]), near);
    for (const BodyId other : near) activate(other);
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
    // This notes the body for sync_pairs, so it must come first. Waking comes last and follows the
    // pairs as the new word leaves them.
    body_mut(id).filter_info = filter_info;
    sync_pairs();
    activate(id);
}

void World::set_undo_gravity(BodyId id, std::optional<float> acceleration) {
    expect_no_telling();
    qv_base::at(bodies_, id, "body").undo_gravity = acceleration;
}

// Wakes the body and, from body to body, all sleepers that touch it or are joined to it.
void World::activate(BodyId first) {
    expect_no_telling();
    if (!body(first).is_asleep()) return;
    // A list in place of recursion, so a long chain of bodies does not deepen the stack.
    std::vector<BodyId> waking{first};
    while (!waking.empty()) {
        const BodyId id = waking.back();
        waking.pop_back();
        Body& body = bodies_[id];
        // A body can be listed more than once, and fixed or waking neighbours end the spread here.
        if (!body.is_asleep()) continue;
        body.active = true;
        // Otherwise the rest gathered before would count towards its next sleep.
        body.rest_time = 0;

        const auto spread = [&](BodyId a, BodyId b) {
            if (a == id) waking.push_back(b);
            if (b == id) waking.push_back(a);
        };
        for (const Pair& pair : pairs_) {
            const bool touch = std::ranges::any_of(pair.sides, [&](std::uint32_t side) {
                // Disabled points do not pass the waking on, nor do pairs whose boxes merely
                // overlap.
                return std::ranges::count(manifolds_[side].points(), false, &ContactPoint::disabled) > 0;
            });
            if (touch) spread(pair.bodies.first, pair.bodies.second);
        }
        for (const Joint& joint : joints_) {
            if (!joint.removed) spread(joint.a, joint.b);
        }
    }
}

std::uint32_t World::add_constraint(BodyId a, BodyId b, Constraint constraint) {
    // Waking both also checks both ids before the joint is stored.
    activate(a);
    activate(b);
    joints_.push_back({std::move(constraint), a, b});
    return static_cast<std::uint32_t>(joints_.size() - 1);
}

void World::remove_constraint(std::uint32_t index) {
    expect_no_telling();
    qv_base::at(joints_, index, "joint").removed = true;
}

void World::add_listener(std::unique_ptr<ContactListener> listener) {
    expect_no_telling();
    listeners_.add(std::move(listener));
}

const Manifold* World::manifold(BodyId a, BodyId b) const {
    // Pairs are kept in order with the smaller id first, so the search needs the same form, and
    // the order of the arguments does not matter.
    const BodyPair bodies(std::min(a, b), std::max(a, b));
    const auto pair = std::ranges::lower_bound(pairs_, bodies, {}, &Pair::bodies);
    if (pair == pairs_.end() || pair->bodies != bodies) return nullptr;
    for (const std::uint32_t side : pair->sides) {
        // Disabled points count here too, unlike in contacts_of.
        if (!manifolds_[side].points().empty()) return &manifolds_[side];
    }
    return nullptr;
}

void World::contacts_of(BodyId id, std::vector<ContactEvent>& found) const {
    found.clear();
    const Body& struck = body(id);
    const Tf& placement = struck.transform;
    const auto start_of = [&](BodyId other) {
        // A body added since the last step has no start noted, so its present place stands in.
        return other < scratch_.starts.size() ? scratch_.starts[other] : bodies_[other].transform;
    };
    const Tf start = start_of(id);
    for (const Pair& pair : pairs_) {
        const auto& [a, b] = pair.bodies;
        if (a != id && b != id) continue;
        for (const std::uint32_t side : pair.sides) {
            for (const ContactPoint& point : manifolds_[side].points()) {
                if (point.disabled) continue;
                const WorldPoint pushed = Manifold::eval(point, start_of(a), start_of(b));
                ContactEvent& event = found.emplace_back(event_of(point, pair.bodies));
                // The point is taken into the body's space at its start and out again where it is
                // now: if the body went from x = 0 to 2 without turning, a contact at 0.5 is told
                // at 2.5.
                event.position = placement.apply(start.apply_inv(pushed.position));
                event.normal = pushed.normal;
                event.separation = pushed.separation;
            }
        }
    }

    // An impact has no contact point of its own: it counts as one on that side of the body's box.
    for (std::uint8_t index = 0; index < struck.toi_history.count; ++index) {
        const ToiHistory::Hit& hit = struck.toi_history.hits[index];
        const V3 normal = placement.q.rotate_inverse(hit.normal);
        const V3 half = struck.local_box.half_extents();
        // How far the box reaches along the normal: half extents (1, 0.5, 2) and normal (0.6, 0.8,
        // 0) give 0.6 + 0.4 = 1.
        const float reach = std::abs(normal.x) * half.x + std::abs(normal.y) * half.y + std::abs(normal.z) * half.z;
        ContactPoint point;
        point.local_normal = normal;
        point.local_a = struck.local_box.centre() + normal * reach;
        // The same world point seen from the other body, so the two points coincide.
        point.local_b = bodies_[hit.other].transform.apply_inv(placement.apply(point.local_a));
        found.push_back(contact::event_of(point, id, struck, hit.other, bodies_[hit.other]));
    }
}

}  // namespace qv_physics
