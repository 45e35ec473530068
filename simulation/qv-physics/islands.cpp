/*
 * Gathers the joints and contacts of a step, has them solved together and writes speeds and
 * impulses back. begin comes first, then the adding calls, then solve; export_ and travel read
 * what it left. Bodies become movers at their first mention, with place 0 for whatever is fixed.
 * Touches, manifolds and pair memories share one index, and the memories are searched again in the
 * next step.
 */
#include "qv-physics/islands.hpp"

#include <algorithm>

#include "qv-base/fatal.hpp"

namespace qv_physics {

using jacobians::PointMemory;
using row_solver::Mover;

namespace {

constexpr float same_point = 0.02f;  // m

// A point that slides over one body stays where it is on the other: it is enough that one of them knows it.
bool is_same(const PointMemory& memory, const ContactPoint& point) {
    const auto is_near = [](const V3& a, const V3& b) { return length_squared(a - b) < same_point * same_point; };
    // A contact that slid 0.3 m over A but only 0.01 m on B still counts as the same, if both keys
    // match.
    return memory.key_a == point.key_a && memory.key_b == point.key_b &&
           (is_near(memory.local_a, point.local_a) || is_near(memory.local_b, point.local_b));
}

}  // namespace

void Islands::begin(const Settings& settings, std::size_t body_count) {
    settings_ = settings;
    // Place 0 is taken at once, so a 0 in mover_of_ can mean both fixed and not yet entered.
    movers_.assign(1, {});
    mover_bodies_.assign(1, 0);
    mover_of_.assign(body_count, 0);
    joints_.clear();
    touches_.clear();
    manifolds_.clear();
    // The swap must come before the clearing, or the last step's points would be lost.
    std::swap(memory_, previous_);
    memory_.clear();
}

std::uint32_t Islands::enter(BodyId id, const Body& body) {
    if (body.motion == MotionType::Fixed) return 0;
    std::uint32_t& place = qv_base::at(mover_of_, id, "island body");
    if (place != 0) return place;
    place = static_cast<std::uint32_t>(movers_.size());
    mover_bodies_.push_back(id);

    Mover& mover = movers_.emplace_back();
    mover.centre = body.transform.p;
    mover.to_own_frame = body.transform.q.matrix().transposed();
    mover.now = {body.linear_velocity, mover.to_own_frame * body.angular_velocity};
    if (body.motion == MotionType::Dynamic) {
        mover.inv_mass = body.inv_mass;
        mover.inv_inertia = body.inv_inertia;
        // At 10 m/s2, with a step of 0.02 s and 4 rounds, 0.2 m/s is taken off here and each round
        // gets 0.05 m/s.
        const V3 fall = body.fall_acceleration(settings_.gravity) * settings_.rows.dt;
        mover.now.linear -= fall;  // the solver adds it bit by bit
        mover.fall = fall * (1.0f / static_cast<float>(settings_.rows.rounds));
    }
    return place;
}

void Islands::add_joint(std::span<const Body> bodies, const SolverRow& row) {
    const row_solver::Link link{enter(row.body_a, bodies[row.body_a]), enter(row.body_b, bodies[row.body_b])};
    joints_.push_back(jacobians::build_joint(movers_, link, row, settings_.rows));
}

void Islands::add_contacts(std::span<const Body> bodies, const BodyPair& pair, Manifold& manifold) {
    const Body& a = bodies[pair.first];
    const Body& b = bodies[pair.second];
    const row_solver::Link link{enter(pair.first, a), enter(pair.second, b), manifold.mass_scales};

    // The binary search needs previous_ sorted by pair. It holds the last step's pairs in the
    // order of their calls, so pairs added out of order now could be missed in the next step.
    const auto before = std::ranges::lower_bound(previous_, pair, {}, &PairMemory::pair);
    const bool is_known = before != previous_.end() && before->pair == pair;
    std::span<PointMemory> remembered;
    if (is_known) remembered = std::span(before->points).first(before->count);

    PairMemory& memory = memory_.emplace_back(pair);
    std::array<jacobians::Point, Manifold::max_points> points;
    for (const ContactPoint& point : manifold.points()) {
        // Disabled points get neither row nor memory. solve skips them in the same way, so the
        // flags must not change in between, or impulses would land at the wrong points.
        if (point.disabled) continue;
        const auto old = std::ranges::find_if(remembered, [&](const auto& entry) { return is_same(entry, point); });
        const bool is_new = old == remembered.end();
        points[memory.count] = {Manifold::eval(point, a.transform, b.transform), point.friction, point.restitution,
                                is_new};
        PointMemory& entry = memory.points[memory.count++];
        if (!is_new) {
            // Copied before the swap moves it. Held depth, expected separation and load carry
            // over; places and keys are taken anew, since only one side had to be near.
            entry = *old;
            std::swap(*old, remembered.front());  // each is found once
            remembered = remembered.subspan(1);
        }
        entry.local_a = point.local_a;
        entry.local_b = point.local_b;
        entry.key_a = point.key_a;
        entry.key_b = point.key_b;
    }
    row_solver::Touch& touch = touches_.emplace_back();
    if (is_known) touch.plane = before->plane;
    jacobians::build_touch(movers_, link, std::span(points).first(memory.count),
                           std::span(memory.points).first(memory.count), settings_.rows, touch);
    memory.plane = touch.plane;
    // Only the address is kept: the manifold must stay where it is until solve has written its
    // impulses.
    manifolds_.push_back(&manifold);
}

void Islands::solve(std::span<Body> bodies) {
    const std::uint32_t rounds = settings_.rows.rounds;
    row_solver::solve(movers_, joints_, touches_, rounds,
                      row_solver::calming(settings_.solver_mode, settings_.gravity, rounds), settings_.rows.passes);

    for (std::size_t index = 1; index < movers_.size(); ++index) {
        Body& body = bodies[mover_bodies_[index]];
        if (body.motion != MotionType::Dynamic) continue;
        const Velocity& velocity = movers_[index].now;
        body.linear_velocity = velocity.linear;
        body.angular_velocity = body.transform.q.rotate(velocity.angular);
    }

    for (std::size_t index = 0; index < touches_.size(); ++index) {
        const row_solver::Touch& touch = touches_[index];
        PointMemory* memory = memory_[index].points.data();
        const row_solver::Row* row = touch.normals.data();
        const row_solver::Friction& friction = touch.friction;
        manifolds_[index]->friction_impulse = {friction.slide[0].impulse, friction.slide[1].impulse,
                                               friction.twist.impulse};
        for (ContactPoint& point : manifolds_[index]->points()) {
            if (point.disabled) continue;
            // Until here expected is this step's separation; the mean speed along the normal adds
            // the way covered. From -0.01 m, parting at 0.5 m/s for 0.02 s, it comes to 0.
            const float speed = speed_along(*row, movers_[touch.link.a].mean, movers_[touch.link.b].mean);
            memory->expected += speed * settings_.rows.dt;
            memory->load = point.impulse = row->impulse;
            ++memory;
            ++row;
        }
    }
}

void Islands::export_(const Report& report) const {
    for (const PairMemory& memory : memory_) {
        for (const PointMemory& point : std::span(memory.points).first(memory.count)) {
            report(memory.pair, point.load, point.expected);
        }
    }
}

Velocity Islands::travel(BodyId id, const Body& body) const {
    const std::uint32_t place = id < mover_of_.size() ? mover_of_[id] : 0;
    if (place == 0 || body.motion != MotionType::Dynamic) return {body.linear_velocity, body.angular_velocity};
    const Velocity& mean = movers_[place].mean;
    // The mover turns in the frame that the body had on entering, so ask before the body's
    // orientation is changed.
    return {mean.linear, body.transform.q.rotate(mean.angular)};
}

}  // namespace qv_physics
