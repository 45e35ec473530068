#pragma once

#include <array>
#include <cstdint>

#include "qv-physics/body.hpp"

namespace qv_physics {

struct Velocity {
    V3 linear;   // m/s
    V3 angular;  // rad/s
};

namespace motion {

// Turns a body by its angular velocity for `dt` seconds and carries it along its velocity for the last `travel_time`
// of them. Speeds that are too high are cut; senseless ones stop the body.
void step(Body& body, float dt, float travel_time);

// The integrator of the island pipeline and of classic_integration. The body travels with a velocity that may differ
// from the one it has afterwards, and keeps a spin that is faster than one step can turn.
void step_classic(Body& body, Velocity travel, float dt, float travel_time);

// Puts `replacement` in the place of both velocities when one of them is no number or beyond all reason.
void replace_senseless(Velocity& velocity, const V3& replacement);

// What step_classic goes on with: a body that visibly drifts away is a fault that somebody will find.
inline constexpr V3 classic_replacement{1, 0, 0};

}  // namespace motion

// One body by itself, without a world: its forces, its damping and its way.
namespace single_step {

enum class Kind : std::uint8_t {
    Damped = 1,
    Free = 2,
    Still = 3,   // stays where it is
    Pushed = 4,  // gets the given velocity first, then the damping
};

struct Damping {
    float linear = 0, angular = 0;  // per second
};

void step(Body& body, float dt, Kind kind, const V3& push = {}, const Damping& damping = {});

}  // namespace single_step

// An orientation in four bytes, a hundredth exact: to tell whether a body has turned since.
namespace island {

std::uint32_t pack_quat(const Quat& orientation);
Quat unpack_quat(std::uint32_t packed);  // not normalised

// Counts for how long a body has hardly moved, by a narrow and by a wide measure. Only each fourth step is looked at.
class Inactivity {
public:
    static constexpr std::uint8_t most = 127;

    // After each step, with the squares of the ways (m) and turns that count as none. The larger of the two counts.
    std::uint8_t update(const Tf& place, const std::array<float, 2>& ways, const std::array<float, 2>& turns);

private:
    struct Measure {
        V3 position;
        std::uint32_t orientation = 0;
        std::uint8_t count = 0;
    };
    std::array<Measure, 2> measures_;
    std::uint8_t steps_ = 0;
};

}  // namespace island

}  // namespace qv_physics
