/*
 * Moves a damped spring, either by its forces or steadily back to rest.
 */
#include "qv-camera/chase_state.hpp"

namespace qv_camera {

void Spring::config(float mass, float spring_strength, float damping_share, float displacement_limit,
                    float velocity_limit) {
    // The mass must not be zero.
    inverse_mass = 1 / mass;
    strength = spring_strength;
    damping = damping_share;
    max_displacement = displacement_limit;
    max_velocity = velocity_limit;
}

void Spring::step(float dt) {
    const float pull = force - (position - rest) * strength;
    // Damping ignores dt: at 0.1, a tenth of the velocity goes each step, however short.
    velocity = math::limited(velocity + pull * inverse_mass * dt - damping * velocity, max_velocity);
    position = math::limited(position + velocity * dt, max_displacement);
    // A force lasts one step.
    force = 0;
}

void Spring::relax(float rate, float dt) {
    velocity = 0;
    position = math::towards(position, rest, rate * dt);
}

}  // namespace qv_camera
