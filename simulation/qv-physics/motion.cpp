#include "qv-physics/motion.hpp"

#include <algorithm>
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
    if (length_squared(velocity) <= top_speed * top_speed) return velocity;
    return velocity * (top_speed / length(velocity));
}

// Turns `orientation` for `dt` seconds, and slows `omega` to what one step can turn.
Quat turned(const Quat& orientation, V3& omega, float dt) {
    V3 half_turn = omega * (0.5f * dt);
    float p = length_squared(half_turn) * 0.4052847f;  // in quarter turns, squared
    const float limit = std::min(largest_turn, dt * contact::value_table[speed_code]);
    if (p > limit * limit) {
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
