#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "qv-math/xorshift.hpp"
#include "qv-particles/class.hpp"

namespace qv_particles {

// Where an emitter is, and what it is fixed to.
struct Placement {
    V3 position;
    V3 normal = {0, 1, 0};  // particles leave along it; of any length
    V3 velocity;            // m/s, of the thing that emits
};

// The state of the car that emits. Modulations name the values by their places, from 1.
struct Inputs {
    float wheel_speed = 0, wheel_spin = 0, wheel_slide = 0;
    float engine_rpm = 0;
    float boost_time = 0;
};

// A particle as it is seen.
struct Sprite {
    std::size_t class_index = 0;
    V3 position, velocity;
    std::array<float, 2> size{};  // m
    float rotation = 0;           // radians
    std::array<float, 3> colour{};
    float alpha = 0, emissivity = 0;
    float life_fraction = 0;  // 0 to 1
    float soft_scale = 0;     // 0: nothing behind it makes it fade
    SpriteType sprite_type{};
    BlendMode blend_mode{};
};

// The particles of one set of classes. It advances in ticks of 1/60 s; the same calls always give the same particles.
//
//     System system(Params::all(file), 4000);
//     const auto smoke = system.spawn_emitter(*system.class_index("smoke"), seed, placement);
//     each tick:    system.set(smoke, placement, inputs);  system.step();
//     each frame:   draw(system.sprites(camera_position));
//
// A class index must be one of its own: others end the program.
class System {
public:
    System(std::vector<Params> classes, std::size_t most_particles);

    // The first class of that name, in any case.
    std::optional<std::size_t> class_index(std::string_view name) const;
    const std::vector<Params>& classes() const { return classes_; }

    // Emitters work until they are stopped. The id is never 0 and not used again.
    std::uint32_t spawn_emitter(std::size_t class_index, std::uint32_t seed, const Placement& placement);
    void set(std::uint32_t id, const Placement& placement, const Inputs& inputs);  // does nothing without the emitter
    std::size_t stop(std::uint32_t id);  // its particles live on; returns how many emitters are left

    // Emits so many particles at once.
    void burst(std::size_t class_index, std::uint32_t seed, const Placement& placement, const Inputs& inputs,
               std::uint32_t count);

    void step();

    // All particles as they look from there, the furthest first.
    std::vector<Sprite> sprites(const V3& camera) const;

    std::uint64_t steps() const { return steps_; }
    std::size_t particle_count() const { return particles_.size(); }
    std::uint64_t dropped() const { return dropped_; }  // particles for which there was no room

private:
    struct Emitter {
        std::size_t class_index = 0;
        std::uint32_t id = 0;
        Placement placement;
        Inputs inputs;
        qv_math::Xorshift random;
        float time = 0;  // s since it came into being
        float owed = 0;  // particles, less than 1 between two ticks
    };

    // What a tick moves comes first: it fits into one line of the processor's cache.
    struct Particle {
        V3 position, velocity;
        float age = 0, life = 0;  // s
        float drag_factor = 1;
        std::uint32_t class_index = 0;

        std::array<float, 2> base_size{};                        // m
        float rotation = 0;                                      // radians, at its birth
        float spin = 1;                                          // 1 or -1: the way it turns
        std::array<std::array<float, 3>, 6> envelope_factors{};  // from destination::size_envelope_x on
    };

    using Factors = std::array<float, destination::count>;  // by destination

    static Factors factors(std::span<const Modulation> modulations, const Inputs& inputs);
    void run(Emitter& emitter);
    void emit(Emitter& emitter, const Factors& by_inputs, std::uint32_t count);
    Particle create(Emitter& emitter, const Factors& by_inputs) const;
    void move(Particle& particle) const;
    Sprite sprite_of(const Particle& particle, float distance) const;

    std::vector<Params> classes_;
    std::vector<Emitter> emitters_;
    std::vector<Particle> particles_;  // in the order in which they were emitted
    std::size_t most_particles_;
    std::uint64_t steps_ = 0;
    std::uint64_t dropped_ = 0;
    std::uint32_t next_id_ = 1;
};

}  // namespace qv_particles
