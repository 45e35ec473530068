/*
 * Moves bodies through one step and tells how long they have lain still. step moves a body by its
 * own velocity, step_classic by a separate one that it is handed; both first replace senseless
 * speeds. single_step puts push and damping before step. Orientations are packed into 32 bits,
 * which Inactivity keeps to compare later places with.
 */
#include "qv-physics/motion.hpp"

#include <algorithm>
#include <bit>
#include <cmath>

#include "qv-physics/contact.hpp"

namespace qv_physics::motion {

namespace {

constexpr int speed_code = 127;       // the place of both speed limits in the value table: 202.8 m/s and rad/s
constexpr float largest_turn = 0.9f;  // rad, half the angle of one step
constexpr float senseless_speed = 1e6f;

bool makes_sense(const V3& velocity) {
    return std::abs(velocity.x) < senseless_speed && std::abs(velocity.y) < senseless_speed &&
           std::abs(velocity.z) < senseless_speed;  // not-a-number fails as well
}

V3 limited(const V3& velocity) {
    const float top_speed = contact::value_table[speed_code];
    // A zero velocity leaves here, so the division below cannot meet a length of 0.
    if (length_squared(velocity) <= top_speed * top_speed) return velocity;
    return velocity * (top_speed / length(velocity));
}

// Turns `orientation` for `dt` seconds, and slows `omega` to what one step can turn.
Quat turned(const Quat& orientation, V3& omega, float dt) {
    V3 half_turn = omega * (0.5f * dt);
    // The factor is (2 / pi) squared: p is 1 when half_turn is pi / 2 long, where the scalar part
    // below comes to nearly 0.
    float p = length_squared(half_turn) * 0.4052847f;  // in quarter turns, squared
    const float limit = std::min(largest_turn, dt * contact::value_table[speed_code]);
    if (p > limit * limit) {
        // At p = 3.24 and a limit of 0.9 the factor is 0.9 / 1.8 = 0.5. Turn and omega are halved
        // together, so the body keeps the speed at which it really turned.
        const float factor = limit / std::sqrt(p);
        half_turn = half_turn * factor;
        omega = omega * factor;
        p = limit * limit;
    }
    // half_turn / tan(half_turn): with it as the scalar part, normalising gives the exact rotation.
    const float scalar = 1.0f - 0.822948f * p - 0.130529f * p * p - 0.044408f * p * p * p;
    return (Quat{half_turn.x, half_turn.y, half_turn.z, scalar} * orientation).normalised();
}

}  // namespace

void step(Body& body, float dt, float travel_time) {
    Velocity velocity{body.linear_velocity, body.angular_velocity};
    replace_senseless(velocity, {});
    body.linear_velocity = limited(velocity.linear);
    body.transform.p += body.linear_velocity * travel_time;
    // turned also slows velocity.angular, so it must run before that is stored.
    body.transform.q = turned(body.transform.q, velocity.angular, dt);
    body.angular_velocity = velocity.angular;
}

void step_classic(Body& body, Velocity travel, float dt, float travel_time) {
    replace_senseless(travel, classic_replacement);
    body.transform.p += limited(travel.linear) * travel_time;
    body.transform.q = turned(body.transform.q, travel.angular, dt);

    Velocity velocity{body.linear_velocity, body.angular_velocity};
    replace_senseless(velocity, classic_replacement);
    body.linear_velocity = limited(velocity.linear);
    body.angular_velocity = limited(velocity.angular);
}

void replace_senseless(Velocity& velocity, const V3& replacement) {
    if (!makes_sense(velocity.linear) || !makes_sense(velocity.angular)) velocity = {replacement, replacement};
}

}  // namespace qv_physics::motion

namespace qv_physics {

void single_step::step(Body& body, float dt, Kind kind, const V3& push, const Damping& damping) {
    if (kind == Kind::Still) return;
    if (kind == Kind::Pushed) body.linear_velocity += push;
    if (kind != Kind::Free) {
        // The push is damped along with the rest. At a damping of 0.5 and 0.02 s, 0.99 of the
        // speed stays; the floor of 0 keeps strong damping from turning it round.
        body.linear_velocity = body.linear_velocity * std::max(0.0f, 1 - damping.linear * dt);
        body.angular_velocity = body.angular_velocity * std::max(0.0f, 1 - damping.angular * dt);
    }
    motion::step(body, dt, dt);
}

namespace {

constexpr float packed_unit = 0.00859375f;  // of one step of a byte: 1.1 / 128

// Added to a number that is small beside it, this moves the number's whole part to bits 6 to 13 of the sum.
constexpr float packing_offset = 196608 + 128 + 0.5f;

}  // namespace

std::uint32_t island::pack_quat(const Quat& orientation) {
    const auto byte_of = [](float part) {
        // From 131072 to 262144 a float counts in 64ths, so its whole part begins at bit 6. A part
        // of 1 gives 116.36 + 128.5, so byte 244, and unpacks to 116 * packed_unit = 0.997. Parts
        // beyond about 1.1 would wrap.
        return std::bit_cast<std::uint32_t>(part * 116.36363f + packing_offset) >> 6 & 0xFF;
    };
    return byte_of(orientation.x) | byte_of(orientation.y) << 8 | byte_of(orientation.z) << 16 |
           byte_of(orientation.w) << 24;
}

Quat island::unpack_quat(std::uint32_t packed) {
    const auto part = [&](int byte) { return (static_cast<float>(packed >> 8 * byte & 0xFF) - 128) * packed_unit; };
    return {part(0), part(1), part(2), part(3)};
}

std::uint8_t island::Inactivity::update(const Tf& place, const std::array<float, 2>& ways,
                                        const std::array<float, 2>& turns) {
    // Three calls of four only return the counts as they stand.
    const bool looks = ++steps_ % 4 == 0;
    for (std::size_t i = 0; looks && i < measures_.size(); ++i) {
        Measure& measure = measures_[i];
        const Quat known = unpack_quat(measure.orientation);
        const Quat turn{place.q.x - known.x, place.q.y - known.y, place.q.z - known.z, place.q.w - known.w};
        const float turned = turn.x * turn.x + turn.y * turn.y + turn.z * turn.z + turn.w * turn.w;
        // Compared with the place where the measure began, not with the last look, so a slow drift
        // adds up and is noticed. ways holds squared distances.
        if (length_squared(place.p - measure.position) > ways[i] || turned > turns[i]) {
            measure = {place.p, pack_quat(place.q)};
        } else if (measure.count < most) {
            ++measure.count;
        }
    }
    return std::max(measures_[0].count, measures_[1].count);
}

}  // namespace qv_physics
