// One step of the world, from forces to new places.
#include <algorithm>
#include <cmath>
#include <utility>

#include "qv-physics/ccd.hpp"
#include "qv-physics/contact_rows.hpp"
#include "qv-physics/motion.hpp"
#include "qv-physics/narrow.hpp"
#include "qv-physics/world.hpp"

namespace qv_physics {

void World::step() {
    expect_no_telling();
    toi_events_.clear();
    if (settings_.island_pipeline) return step_islands();
    apply_forces();
    update_broadphase();
    sync_pairs();
    narrow_phase();
    build_rows();
    solver::solve(bodies_, scratch_.rows, settings_.iterations, settings_.relaxation, scratch_.solver);
    store_impulses();
    integrate();
    border();
    deactivate();
    update_phantoms();
    ++steps_;
}

void World::apply_forces() {
    const auto damping = [](float per_second) { return std::max(0.0f, 1.0f - per_second * dt); };
    for (BodyId id = 0; id < bodies_.size(); ++id) {
        Body& body = bodies_[id];
        if (!present_[id] || !body.is_moving()) continue;
        // The solver hands on to everything that touches a body what it has in its velocity, also what is no number.
        const auto make_sense = [&] {
            Velocity velocity{body.linear_velocity, body.angular_velocity};
            motion::replace_senseless(velocity, is_classic() ? motion::classic_replacement : V3{});
            body.linear_velocity = velocity.linear;
            body.angular_velocity = velocity.angular;
        };
        if (body.motion == MotionType::Keyframed) {
            make_sense();
            continue;
        }
        const V3 gravity = body.fall_acceleration(settings_.gravity);
        const V3 push = body.inv_mass * body.force;
        const float kept = damping(body.linear_damping);
        if (is_classic()) {  // gravity is not damped
            body.linear_velocity = (body.linear_velocity + push * dt) * kept + gravity * dt;
        } else {
            body.linear_velocity = (body.linear_velocity + (gravity + push) * dt) * kept;
        }
        body.angular_velocity =
            (body.angular_velocity + body.inv_inertia_mul(body.torque) * dt) * damping(body.angular_damping);
        body.force = body.torque = {};
        make_sense();
    }
}

// The broadphase hears only of real movement. Boxes are wider than contacts need by half of the margin on each side, so
// a box that lags behind by less still meets all that it must; and everything on a level ground trembles at one height,
// where a thousand boxes would change places all the time.
void World::update_broadphase() {
    broadphase_.sort_in_newest();
    const float lag = settings_.margin / 4;
    const auto has_moved = [lag](const V3& from, const V3& to) {
        return !(std::abs(to.x - from.x) <= lag && std::abs(to.y - from.y) <= lag && std::abs(to.z - from.z) <= lag);
    };
    for (BodyId id = 0; id < bodies_.size(); ++id) {
        if (!present_[id] || !bodies_[id].is_moving()) continue;
        const Aabb box = boxes_[id].widened(settings_.margin);
        const Aabb& known = *broadphase_.box(id);
        if (has_moved(known.min, box.min) || has_moved(known.max, box.max)) broadphase_.update(id, box);
    }
}

// Looks again at every pair whose boxes met or parted, or one of whose bodies has changed, and at no other.
void World::sync_pairs() {
    std::vector<BodyPair>& changed = scratch_.changed_pairs;
    changed.assign(broadphase_.removed.begin(), broadphase_.removed.end());
    changed.insert(changed.end(), broadphase_.added.begin(), broadphase_.added.end());
    broadphase_.removed.clear();
    broadphase_.added.clear();
    for (const BodyId id : changed_bodies_) broadphase_.pairs_of(id, changed);
    changed_bodies_.clear();
    std::ranges::sort(changed);
    const auto repeated = std::ranges::unique(changed);
    changed.erase(repeated.begin(), repeated.end());

    // A heap has tens of thousands of pairs: what parted goes in one sweep, and what met comes in one merge.
    std::vector<Pair>& opened = scratch_.opened_pairs;
    bool parted = false;
    for (const BodyPair& bodies : changed) {
        const auto place = std::ranges::lower_bound(pairs_, bodies, {}, &Pair::bodies);
        const bool is_open = place != pairs_.end() && place->bodies == bodies;
        // A box that jumped past another has met it and parted in one go: only what the boxes do now counts.
        const bool should_be_open = broadphase_.holds(bodies) && may_collide(bodies);
        if (should_be_open && is_open) place->is_settled = false;
        if (should_be_open && !is_open) opened.push_back({bodies, {{take_manifold()}}});
        if (!should_be_open && is_open) {
            close_pair(*place);
            parted = true;
        }
    }
    if (parted) std::erase_if(pairs_, [](const Pair& pair) { return pair.sides.count == 0; });
    merge_in(opened);
}

// Both lists are in order. Goes from the back, so that it needs no memory beside them, and empties the list.
void World::merge_in(std::vector<Pair>& opened) {
    std::size_t old = pairs_.size();
    std::size_t place = old + opened.size();
    pairs_.resize(place);
    while (!opened.empty()) {
        if (old > 0 && opened.back().bodies < pairs_[old - 1].bodies) {
            pairs_[--place] = pairs_[--old];
        } else {
            pairs_[--place] = opened.back();
            opened.pop_back();
        }
    }
}

bool World::may_collide(const BodyPair& bodies) const {
    const Body& a = bodies_[bodies.first];
    const Body& b = bodies_[bodies.second];
    return present_[bodies.first] && present_[bodies.second] &&
           (a.motion == MotionType::Dynamic || b.motion == MotionType::Dynamic) &&
           filter_.is_collision_enabled(a.filter_info, b.filter_info);
}

// Leaves it without sides, to be taken out of the list.
void World::close_pair(Pair& pair) {
    for (const std::uint32_t side : pair.sides) {
        for (const ContactPoint& point : std::as_const(manifolds_[side]).points()) {
            if (!listeners_.empty() && !point.disabled) {
                tell([&] { listeners_.contact_removed(event_of(point, pair.bodies)); });
            }
        }
        release_manifold(side);
    }
    pair.sides.count = 0;
}

std::uint32_t World::take_manifold() {
    if (free_manifolds_.empty()) {
        free_manifolds_.push_back(static_cast<std::uint32_t>(manifolds_.size()));
        manifolds_.emplace_back();
    }
    const std::uint32_t place = free_manifolds_.back();
    free_manifolds_.pop_back();
    return place;
}

void World::release_manifold(std::uint32_t place) {
    manifolds_[place] = {};
    free_manifolds_.push_back(place);
}

ContactEvent World::event_of(const ContactPoint& point, const BodyPair& bodies) const {
    return contact::event_of(point, bodies.first, bodies_[bodies.first], bodies.second, bodies_[bodies.second]);
}

// Whether the contacts of a pair have to be looked for again. What rests trembles by less than this.
bool World::has_moved(const Pair& pair) const {
    constexpr float still = 2e-5f;   // m
    constexpr float steady = 1e-5f;  // of a quaternion's parts
    const auto differs = [](const Tf& seen, const Tf& now) {
        const V3 way = now.p - seen.p;
        return !(std::abs(way.x) <= still && std::abs(way.y) <= still && std::abs(way.z) <= still &&
                 std::abs(now.q.x - seen.q.x) <= steady && std::abs(now.q.y - seen.q.y) <= steady &&
                 std::abs(now.q.z - seen.q.z) <= steady && std::abs(now.q.w - seen.q.w) <= steady);
    };
    return differs(pair.seen_a, bodies_[pair.bodies.first].transform) ||
           differs(pair.seen_b, bodies_[pair.bodies.second].transform);
}

void World::narrow_phase() {
    scratch_.waking.clear();
    for (Pair& pair : pairs_) {
        const Body& a = bodies_[pair.bodies.first];
        const Body& b = bodies_[pair.bodies.second];
        if (!a.is_moving() && !b.is_moving()) continue;
        const bool wakes = a.is_asleep() || b.is_asleep();
        if (pair.is_settled && !wakes && !has_moved(pair)) continue;

        find_contacts(pair);
        pair.is_settled = true;
        pair.seen_a = a.transform;
        pair.seen_b = b.transform;
        bool is_close = false;
        for (std::size_t side = 0; side < pair.sides.count; ++side) {
            take_side(pair, side);
            if (scratch_.side.size() > Manifold::max_points) pair.is_settled = false;  // it would choose anew each time
            is_close |= update_side(pair.bodies, manifolds_[pair.sides.places[side]]);
        }
        while (pair.sides.count > 1 && manifolds_[pair.sides.places[pair.sides.count - 1]].points().empty()) {
            release_manifold(pair.sides.places[--pair.sides.count]);
        }
        if (wakes && is_close) scratch_.waking.push_back(a.is_asleep() ? pair.bodies.first : pair.bodies.second);
    }
    for (const BodyId id : scratch_.waking) activate(id);
}

// Leaves the contacts in the scratch memory.
void World::find_contacts(const Pair& pair) {
    const Body& a = bodies_[pair.bodies.first];
    const Body& b = bodies_[pair.bodies.second];
    scratch_.known.clear();
    for (const std::uint32_t side : pair.sides) {
        for (const ContactPoint& point : std::as_const(manifolds_[side]).points()) {
            scratch_.known.push_back(Manifold::eval(point, a.transform, b.transform));
        }
    }
    scratch_.contacts.clear();
    const auto [mesh, other] = a.shape.kind() == ShapeKind::Mesh ? std::tie(a, b) : std::tie(b, a);
    narrow::collide(a.shape, a.transform, b.shape, b.transform, settings_.margin, scratch_.contacts,
                    {filter_, other.filter_info, mesh.filter_info}, scratch_.known);
}

// Moves the contacts of one side from all that were found to a list of their own. What faces another way than any side
// of the pair gets a new one; when there are as many as there can be, the last takes the rest.
void World::take_side(Pair& pair, std::size_t side) {
    std::vector<RawContact>& contacts = scratch_.contacts;
    scratch_.side.clear();
    if (contacts.empty()) return;

    const Quat& turn = bodies_[pair.bodies.first].transform.q;
    const auto known = std::as_const(manifolds_[pair.sides.places[side]]).points();
    const V3 direction = known.empty() ? contacts.front().normal : turn.rotate(known.front().local_normal);
    const bool takes_all = side + 1 == Sides::most;
    std::erase_if(contacts, [&](const RawContact& contact) {
        if (!takes_all && !narrow::is_same_side(contact.normal, direction)) return false;
        scratch_.side.push_back(contact);
        return true;
    });
    if (!contacts.empty() && side + 1 == pair.sides.count) pair.sides.places[pair.sides.count++] = take_manifold();
}

// Brings a manifold up to date with the contacts of its side. True when something is close enough to wake a sleeper.
bool World::update_side(const BodyPair& bodies, Manifold& manifold) {
    if (scratch_.side.empty() && manifold.points().empty()) return false;
    const Body& a = bodies_[bodies.first];
    const Body& b = bodies_[bodies.second];
    manifold.update(scratch_.side, a.transform, b.transform, contact::mix_friction(a.friction, b.friction),
                    contact::mix_restitution(a.restitution, b.restitution), scratch_.changes);
    report_contacts(bodies, manifold);
    if (manifold.points().empty()) manifold = {};
    return std::ranges::any_of(std::as_const(manifold).points(),
                               [&](const ContactPoint& point) { return point.separation < settings_.margin; });
}

// Tells the listener what came and went, and takes over what it changes about new points.
void World::report_contacts(const BodyPair& bodies, Manifold& manifold) {
    if (!listeners_.empty()) {
        for (const ContactPoint& point : scratch_.changes.removed) {
            tell([&] { listeners_.contact_removed(event_of(point, bodies)); });
        }
    }
    std::array<WorldPoint, Manifold::max_points> touching;
    if (!listeners_.empty()) {
        std::ranges::transform(manifold.points(), touching.begin(), [&](const ContactPoint& point) {
            return Manifold::eval(point, bodies_[bodies.first].transform, bodies_[bodies.second].transform);
        });
    }
    for (ContactPoint& point : manifold.points()) {
        if (!point.is_new) continue;
        point.is_new = false;
        if (listeners_.empty()) continue;
        ContactEvent event = event_of(point, bodies);
        event.touching = std::span(touching).first(manifold.points().size());
        tell([&] { listeners_.contact_added(event); });
        point.friction = event.friction;
        point.restitution = event.restitution;
        point.disabled = event.disabled;
        if (event.scale_a != 1 || event.scale_b != 1) manifold.mass_scales = {event.scale_a, event.scale_b};
    }
}

// The solver visits the joints first, then all friction, then all normals: what keeps bodies apart has the last word.
void World::build_rows() {
    build_joint_rows();
    find_touching();

    std::vector<SolverRow>& rows = scratch_.rows;
    auto row = static_cast<std::uint32_t>(rows.size());
    for (Touching& pair : scratch_.touching) {
        pair.friction_row = row;
        row += 3;
    }
    for (Touching& pair : scratch_.touching) {
        pair.normal_row = row;
        row += pair.normal_count;
    }

    rows.resize(row);
    const contact_rows::Settings settings{
        .dt = dt,
        .erp = settings_.erp,
        .softness = std::min(0.5f, (1.0f - settings_.erp) / settings_.erp),
        .max_push_speed = settings_.max_push_speed,
        .bounce_speed = bounce_speed(),
        .gravity = settings_.gravity,
    };
    for (const Touching& pair : scratch_.touching) {
        const auto [a, b] = pair.bodies;
        const std::span friction = std::span(rows).subspan(pair.friction_row).first<3>();
        const std::span normals = std::span(rows).subspan(pair.normal_row, pair.normal_count);
        contact_rows::fill(manifolds_[pair.manifold], a, bodies_[a], b, bodies_[b], settings, friction, normals,
                           pair.normal_row);
    }
}

void World::build_joint_rows() {
    std::vector<SolverRow>& rows = scratch_.rows;
    rows.clear();
    for (const Joint& joint : joints_) {
        if (joint.removed) continue;
        const Body& a = bodies_[joint.a];
        const Body& b = bodies_[joint.b];
        if (!a.is_asleep() && !b.is_asleep()) {
            joint.constraint.build_rows(joint.a, a, joint.b, b, dt, settings_.erp, rows);
        }
    }
}

// The pairs that take part in the solve.
void World::find_touching() {
    scratch_.touching.clear();
    for (const Pair& pair : pairs_) {
        const Body& a = bodies_[pair.bodies.first];
        const Body& b = bodies_[pair.bodies.second];
        if (a.is_asleep() || b.is_asleep() || !(a.is_moving() || b.is_moving())) continue;
        for (const std::uint32_t side : pair.sides) {
            const auto points = std::as_const(manifolds_[side]).points();
            const auto enabled = std::ranges::count(points, false, &ContactPoint::disabled);
            if (enabled == 0) continue;
            scratch_.touching.push_back(
                {.bodies = pair.bodies, .manifold = side, .normal_count = static_cast<std::uint32_t>(enabled)});
        }
    }
}

// m/s of approach from which contacts bounce.
float World::bounce_speed() const {
    return settings_.restitution_threshold.value_or(2.0f * length(settings_.gravity) * dt);
}

// Keeps the impulses, from which the next solve starts, and tells the listener which points carry a load.
void World::store_impulses() {
    for (const Touching& pair : scratch_.touching) {
        Manifold& manifold = manifolds_[pair.manifold];
        const SolverRow* const friction = &scratch_.rows[pair.friction_row];
        manifold.friction_impulse = {friction[0].impulse, friction[1].impulse, friction[2].impulse};
        const SolverRow* normal = &scratch_.rows[pair.normal_row];
        for (ContactPoint& point : manifold.points()) {
            if (!point.disabled) point.impulse = (normal++)->impulse;
        }
    }
    confirm_contacts();
}

void World::confirm_contacts() {
    if (listeners_.empty()) return;
    for (const Touching& pair : scratch_.touching) {
        for (const ContactPoint& point : manifolds_[pair.manifold].points()) {
            if (point.disabled || point.impulse <= 0) continue;
            tell([&] { listeners_.contact_confirmed(event_of(point, pair.bodies)); });
        }
    }
}

void World::integrate() {
    scratch_.starts.clear();
    for (const Body& body : bodies_) scratch_.starts.push_back(body.transform);

    for (BodyId id = 0; id < bodies_.size(); ++id) {
        Body& body = bodies_[id];
        body.toi_history.clear();  // also of what came to rest with its last impact
        if (!present_[id] || !body.is_moving()) continue;
        const bool looks_ahead = settings_.continuous && body.ccd && body.motion == MotionType::Dynamic;
        const float time_left = looks_ahead ? stop_at_impacts(id) : dt;
        if (!is_classic()) {
            motion::step(body, dt, time_left);
        } else {
            // What hit something on its way goes on as the hit left it.
            const bool was_hit = looks_ahead && body.toi_history.count > 0;
            const Velocity own{body.linear_velocity, body.angular_velocity};
            motion::step_classic(body, was_hit ? own : islands_.travel(id, body), dt, time_left);
        }
        boxes_[id] = body.aabb();
    }
}

struct World::Impact {
    BodyId other = 0;
    float time = 0;  // s from now
    V3 normal;       // from the body towards the other
};

// Moves a fast body from impact to impact and returns the time that is left of the step after the last one.
float World::stop_at_impacts(BodyId id) {
    Body& body = bodies_[id];
    const V3 half = body.local_box.half_extents();
    const float harmless_way = std::max(settings_.margin, std::min({half.x, half.y, half.z}) / 2);

    float time_left = dt;
    while (length(body.linear_velocity) * time_left > harmless_way) {
        const auto impact = first_impact(id, time_left);
        if (!impact) break;
        body.transform.p += body.linear_velocity * impact->time;
        time_left -= impact->time;

        // Held by the same thing again, or by too many: it stays here until the next step, and passes none of them.
        const float share = 1.0f - time_left / dt;
        if (!body.toi_history.accepts(impact->normal, share)) return 0;
        body.toi_history.push({impact->normal, share, impact->other});
        toi_events_.push_back({id, impact->other, share, impact->normal});
        bounce(body, *impact);
    }
    return time_left;
}

// What the body runs into first within `time` seconds. The others stand where they were before any body moved, but
// their velocity counts: what the body pushes before it is no obstacle.
std::optional<World::Impact> World::first_impact(BodyId id, float time) {
    const Body& body = bodies_[id];
    const Quat turn = body.shape.kind() == ShapeKind::Sphere ? Quat{} : body.transform.q;  // a ball's box never turns
    const Tf centred{turn, body.transform.apply(body.local_box.centre())};
    const ccd::MovingBox box{body.local_box.half_extents(), centred, body.filter_info};
    const V3 way = body.linear_velocity * time;
    const Aabb start = body.aabb();
    scratch_.in_the_way.clear();
    broadphase_.query(start.united({start.min + way, start.max + way}), scratch_.in_the_way);

    std::optional<Impact> first;
    for (const BodyId other : scratch_.in_the_way) {
        if (other == id || !may_collide(std::minmax(id, other))) continue;
        const Body& obstacle = bodies_[other];
        const V3 motion = (body.linear_velocity - obstacle.linear_velocity) * time;
        const auto impact =
            ccd::first_impact(box, motion, {obstacle.shape, scratch_.starts[other], obstacle.filter_info}, filter_);
        if (impact && (!first || impact->share * time < first->time)) {
            first = Impact{other, impact->share * time, impact->normal};
        }
    }
    return first;
}

void World::bounce(Body& body, const Impact& impact) {
    Body& other = bodies_[impact.other];
    const float closing_speed = dot(body.linear_velocity - other.linear_velocity, impact.normal);
    const float mobility = body.inv_mass + other.inv_mass;
    if (closing_speed <= 0 || mobility == 0) return;
    const float restitution =
        closing_speed > bounce_speed() ? contact::mix_restitution(body.restitution, other.restitution) : 0.0f;
    const V3 impulse = impact.normal * (closing_speed * (1.0f + restitution) / mobility);
    body.linear_velocity -= impulse * body.inv_mass;
    other.linear_velocity += impulse * other.inv_mass;
    activate(impact.other);
}

// Takes bodies out of play that have left the playable space.
void World::border() {
    for (BodyId id = 0; id < bodies_.size(); ++id) {
        Body& body = bodies_[id];
        if (!present_[id] || body.motion == MotionType::Fixed) continue;
        const V3& place = body.transform.p;
        if (std::max({std::abs(place.x), std::abs(place.y), std::abs(place.z)}) <= settings_.border) continue;
        switch (settings_.border_mode) {
            case BorderMode::Freeze:
                body.motion = MotionType::Fixed;
                body.linear_velocity = body.angular_velocity = body.inv_inertia = {};
                body.inv_mass = 0;
                changed_bodies_.push_back(id);
                break;
            case BorderMode::Remove:
                remove_body(id);
                break;
            case BorderMode::Ignore:
                break;
        }
    }
}

// Puts bodies to sleep that have been at rest for long enough, as has everything that they touch or are joined to.
void World::deactivate() {
    if (!settings_.sleep_time || !settings_.sleeping) return;
    std::vector<std::uint8_t>& restless = scratch_.restless;
    restless.assign(bodies_.size(), 0);
    const auto is_awake = [&](BodyId id) { return bodies_[id].motion == MotionType::Dynamic && bodies_[id].active; };
    for (BodyId id = 0; id < bodies_.size(); ++id) {
        if (!is_awake(id)) continue;
        Body& body = bodies_[id];
        const float speed = length(body.linear_velocity) + length(body.angular_velocity) * body.radius;
        body.rest_time = speed < settings_.rest_speed ? body.rest_time + dt : 0.0f;
        restless[id] = body.rest_time < *settings_.sleep_time;
    }

    bool has_spread = true;
    const auto spread = [&](BodyId a, BodyId b) {
        if (restless[a] == restless[b] || !is_awake(a) || !is_awake(b)) return;
        restless[a] = restless[b] = 1;
        has_spread = true;
    };
    while (has_spread) {
        has_spread = false;
        for (const Pair& pair : pairs_) {
            const bool touch =
                std::ranges::any_of(pair.sides, [&](auto side) { return !manifolds_[side].points().empty(); });
            if (touch) spread(pair.bodies.first, pair.bodies.second);
        }
        for (const Joint& joint : joints_) {
            if (!joint.removed) spread(joint.a, joint.b);
        }
    }

    for (BodyId id = 0; id < bodies_.size(); ++id) {
        if (restless[id] || !is_awake(id)) continue;
        bodies_[id].active = false;
        bodies_[id].linear_velocity = bodies_[id].angular_velocity = {};
    }
}

}  // namespace qv_physics
