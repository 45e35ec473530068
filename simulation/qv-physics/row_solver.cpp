/*
 * Solves the velocities of bodies joined by joints and touches, one row after another, with
 * impulses. Each row measures how much speed it still lacks and pushes both bodies at once, so the
 * next row already sees the change. Every round runs its passes over the joints first and the
 * touches after, adds its share to the mean velocity, and then lets gravity and the calming of
 * slow bodies act on the current one. The thresholds for calming are worked out beforehand from
 * the solver mode.
 */
#include "qv-physics/row_solver.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "qv-base/fatal.hpp"

namespace qv_physics::row_solver {

namespace {

// Adds to the row's total and changes both velocities at once. B gets the opposite linear push,
// but both angular parts are added: the sign for B is already in its arm, as it is where the speed
// is measured. The scales act on the bodies only, not on the recorded impulse.
void push(Row& row, const Link& link, std::span<Mover> movers, float impulse) {
    row.impulse += impulse;
    Mover& a = movers[link.a];
    Mover& b = movers[link.b];
    const float on_a = impulse * link.scales.a;
    const float on_b = impulse * link.scales.b;
    a.now.linear += row.direction * (a.inv_mass * on_a);
    a.now.angular += multiply(a.inv_inertia, row.arm_a) * on_a;
    b.now.linear -= row.direction * (b.inv_mass * on_b);
    b.now.angular += multiply(b.inv_inertia, row.arm_b) * on_b;
}

float missing_speed(const Row& row, const Link& link, std::span<const Mover> movers) {
    return row.target - speed_along(row, movers[link.a].now, movers[link.b].now);
}

void solve_joint(Joint& joint, std::span<Mover> movers) {
    const float impulse =
        joint.row.impulse + missing_speed(joint.row, joint.link, movers) * joint.row.gain * joint.factor;
    // The limits hold for the total, so only the difference is applied, and it may be negative.
    // With 5 given, 3 more wanted and a limit of 6, the push is 1.
    push(joint.row, joint.link, movers, std::clamp(impulse, joint.lo, joint.hi) - joint.row.impulse);
}

// Contacts push and never pull, nor do they take back what an earlier round gave.
void solve_normal(Touch& touch, std::size_t point, std::span<Mover> movers) {
    Row& row = touch.normals[point];
    const float missing = missing_speed(row, touch.link, movers);
    // What is left up to the point's strength bounds the push: with 8 of 10 given and 5 wanted, 2
    // are applied.
    if (missing > 0) push(row, touch.link, movers, std::min(missing * row.gain, touch.strength[point] - row.impulse));
}

// Two points at once, when both have to push. True when that was so.
bool solve_pair(Touch& touch, std::size_t point, const Touch::Pair& pair, std::span<Mover> movers) {
    Row &first = touch.normals[point], &second = touch.normals[point + 1];
    const float missing_first = missing_speed(first, touch.link, movers);
    const float missing_second = missing_speed(second, touch.link, movers);
    // Pushing at one point changes the speed at the other, which the cross term takes into
    // account. Both speeds must therefore be measured before either push.
    const float on_first = pair.first * missing_first + pair.cross * missing_second;
    const float on_second = pair.cross * missing_first + pair.second * missing_second;
    // Nothing has been pushed yet, so the caller can go on to solve the points singly.
    if (on_first <= 0 || on_second <= 0) return false;
    push(first, touch.link, movers, on_first);
    push(second, touch.link, movers, on_second);
    return true;
}

void solve_normals(Touch& touch, std::span<Mover> movers) {
    for (std::size_t point = 0; point < touch.count; ++point) {
        // Pairs are points 0 and 1, 2 and 3, and so on; of three points the last is alone. When a
        // pair fails, its second point has an odd index and is solved singly as well.
        const bool begins_pair = point % 2 == 0 && point + 1 < touch.count && touch.pairs[point / 2];
        if (begins_pair && solve_pair(touch, point, *touch.pairs[point / 2], movers)) {
            ++point;
        } else {
            solve_normal(touch, point, movers);
        }
    }
}

void solve_friction(Friction& friction, const Link& link, std::span<Mover> movers) {
    // Without a limit there is no grip, neither for sliding nor for twisting. It also keeps the
    // bounds of the clamp below in order.
    if (friction.limit <= 0) return;
    auto& [first, second] = friction.slide;
    const float missing_first = missing_speed(first, link, movers);
    const float missing_second = missing_speed(second, link, movers);
    float along_first = first.gain * missing_first + friction.cross_gain * missing_second;
    float along_second = friction.cross_gain * missing_first + second.gain * missing_second;
    const float squared = along_first * along_first + along_second * along_second;
    if (squared > friction.limit * friction.limit) {
        // Shortens the push without turning it, so grip is equal in all directions: (3, 4) with a
        // limit of 2.5 becomes (1.5, 2). The limit bounds this push, not the row's total.
        const float share = friction.limit / std::sqrt(squared);
        along_first *= share;
        along_second *= share;
    }
    push(first, link, movers, along_first);
    push(second, link, movers, along_second);

    const float turning = missing_speed(friction.twist, link, movers) * friction.twist.gain;
    push(friction.twist, link, movers, std::clamp(turning, -friction.limit, friction.limit));
}

void calm(Velocity& velocity, const Calming& calming) {
    motion::replace_senseless(velocity, motion::classic_replacement);
    // Linear and angular speed on one axis together, as a share of the slow threshold; above 1 on
    // any axis the body is left alone.
    const auto pace = [&](float linear, float angular) {
        return std::abs(linear) * calming.inv_linear + std::abs(angular) * calming.inv_angular;
    };
    const auto& [linear, angular] = velocity;
    const float fastest = std::max({pace(linear.x, angular.x), pace(linear.y, angular.y), pace(linear.z, angular.z)});
    if (fastest > 1) return;
    // Below the standstill share the body stops dead; between that and 1 it is only slowed.
    const float factor = fastest <= calming.standstill ? 0 : calming.factor;
    velocity = {velocity.linear * factor, velocity.angular * factor};
}

// To the upper half of its bits.
float shortened(float value) {
    // Keeps the sign, the exponent and seven bits of the fraction, so it cuts towards zero: 1.01
    // becomes 1.0078125.
    return std::bit_cast<float>(std::bit_cast<std::uint32_t>(value) & 0xFFFF0000u);
}

}  // namespace

Calming calming(std::uint8_t solver_mode, const V3& gravity, std::uint32_t rounds, float tolerance) {
    struct Mode {
        float slow;     // share of gravity, as m/s
        float braking;  // 0: slow bodies stand still at once
    };
    static constexpr float barely = std::numeric_limits<float>::epsilon();
    static constexpr Mode modes[] = {{barely, 0},    {barely, 0},   {0.01f, 0.08f},
                                     {0.017f, 0.2f}, {0.02f, 0.3f}, {0.025f, 0.4f}};
    const Mode& mode = qv_base::at(std::span(modes), solver_mode, "solver mode");

    // Without gravity the thresholds would be zero and their inverses infinite, so the usual
    // weight stands in.
    const float weight = gravity == V3{} ? 9.81f : length(gravity);
    const float slow = mode.slow * weight;
    Calming result{.inv_linear = 1 / slow,
                   .inv_angular = 1 / (0.1f * weight * slow),
                   .standstill = std::numeric_limits<float>::infinity(),
                   .ways = {tolerance * tolerance, 16 * tolerance * tolerance}};
    const float turn = shortened(2 * tolerance);
    // Each product is cut again before the next uses it; another order of multiplying and cutting
    // could give other bits.
    result.turns[0] = shortened(turn * turn);
    result.turns[1] = shortened(result.turns[0] * shortened(8 * tolerance));
    // Modes without braking keep the infinite standstill, so every slow body stops. For mode 2
    // with 4 rounds the factor is 1 - 0.016 * 8 / 4 = 0.968 and the standstill 0.016 / 0.32 =
    // 0.05. Both depend on the number of rounds because calming runs once in each.
    if (mode.braking > 0) {
        const auto count = static_cast<float>(rounds);
        result.factor = 1 - 0.016f * (mode.braking / mode.slow) / count;
        result.standstill = 0.016f / (mode.braking * count);
    }
    return result;
}

// A push with a positive impulse raises this speed for positive scales; the signs here and there
// must agree.
float speed_along(const Row& row, const Velocity& a, const Velocity& b) {
    return dot(row.direction, a.linear - b.linear) + dot(row.arm_a, a.angular) + dot(row.arm_b, b.angular);
}

void solve(std::span<Mover> movers, std::span<Joint> joints, std::span<Touch> touches, std::uint32_t rounds,
           const Calming& calming, std::uint32_t passes) {
    // There must be at least one round.
    const float share = 1.0f / static_cast<float>(rounds);
    // One portion of fall comes before the first round and one after each round but the last: with
    // four rounds 1 + 3, so four in all.
    for (Mover& mover : movers) mover.now.linear += mover.fall;
    for (std::uint32_t round = 1; round <= rounds; ++round) {
        for (std::uint32_t pass = 0; pass < passes; ++pass) {
            for (Joint& joint : joints) solve_joint(joint, movers);
            for (Touch& touch : touches) {
                solve_normals(touch, movers);
                for (Friction& friction : std::span(touch.own_friction).first(touch.count))
                    solve_friction(friction, touch.link, movers);
                solve_friction(touch.friction, touch.link, movers);
            }
        }
        for (Mover& mover : movers) {
            // The mean takes the velocity as the rows left it, before the next fall and the
            // calming change it. It is added to what the mean already holds.
            mover.mean.linear += mover.now.linear * share;
            mover.mean.angular += mover.now.angular * share;
            if (round < rounds) mover.now.linear += mover.fall;
            // Bodies without inverse mass are not calmed, so a slow one that is driven from
            // outside keeps its speed.
            if (mover.inv_mass > 0) calm(mover.now, calming);
        }
    }
}

}  // namespace qv_physics::row_solver
