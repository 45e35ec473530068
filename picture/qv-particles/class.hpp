#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "qv-math/math.hpp"
#include "qv-particles/data.hpp"

// What a class of particles is like: where they come from, how they move, and how they look while they live.
namespace qv_particles {

using qv_math::V3;

// A value that goes from `start` to `hold_value`, stays there, and goes on to `end`. When it does so is told by three
// places on the way: of a particle's life, from 0 to 1, or of whatever else changes the value.
struct Envelope {
    float start = 0, hold_value = 0, end = 0;
    float attack = 0, hold = 0, decay = 0;

    float at(float place) const {
        if (place <= attack) return attack > 0 ? between(start, hold_value, place / attack) : hold_value;
        if (place <= hold) return hold_value;
        return place < decay ? between(hold_value, end, (place - hold) / (decay - hold)) : end;
    }

    // The same with its three values multiplied.
    float at(float place, const std::array<float, 3>& factors) const {
        return Envelope{start * factors[0], hold_value * factors[1], end * factors[2], attack, hold, decay}.at(place);
    }

private:
    static float between(float from, float to, float share) {
        return from + (to - from) * (share < 0 ? 0 : share > 1 ? 1 : share);
    }
};

// What an oscillator or the state of a car can change.
namespace destination {
enum : std::uint32_t {
    off,
    life_span,
    rate,
    emitter_surface_variance,
    initial_velocity_base,
    initial_velocity_rand,
    velocity_from_emitter,
    spread,
    lfo_rate_1,
    lfo_amount_1,
    lfo_rate_2,
    lfo_amount_2,
    lfo_rate_3,
    lfo_amount_3,
    size_range_x,
    size_range_y,
    rotation_range,
    accel,
    fixed_velocity,
    drag,
    drag_direction,
    size_envelope_x,  // each envelope has three: its start, hold and end values
    size_envelope_y = size_envelope_x + 3,
    rotation_envelope = size_envelope_y + 3,
    alpha_envelope = rotation_envelope + 3,
    emissivity_envelope = alpha_envelope + 3,
    tint_amount = emissivity_envelope + 3,
    count = tint_amount + 3
};
}  // namespace destination

// A slow wave that changes a value: it multiplies it with 1 + amplitude * amount * wave.
struct Lfo {
    enum class Wave : std::uint32_t { Sine, Sawtooth, Triangle, Square, Noise, SteppedNoise };  // others are noise

    std::uint32_t destination = destination::off;
    Wave wave = Wave::Sine;
    float rate = 0;  // in a second
    float amount = 0, amplitude = 0;
    float phase_offset = 0;  // from 0 to 1
};

// A value that the state of the car changes.
struct Modulation {
    std::uint32_t source = 0;  // 1 to 5: the values of Inputs, in their order
    std::uint32_t destination = destination::off;
    Envelope factor;  // by the source's value
};

enum class VolumeType : std::uint32_t { Point, Box, Sphere };  // others are points
enum class RotationDirection : std::uint32_t { Random, Clockwise, CounterClockwise, Velocity };
enum class LightMode : std::uint32_t { None, NormalBased, Volumetric, UnlitTinted, EmissiveTinted };
enum class BlendMode : std::uint8_t { Alpha, AlphaTest, Additive, Subtractive };
enum class SpriteType : std::uint8_t {
    ViewplaneAligned,
    ViewpointAligned,
    AxisAligned,
    ControllerAligned,
    WorldVelocityAligned,
    WorldVelocityAligned3d,
    ScreenVelocityAligned,
    ScreenSpace
};

// One class. The values are as the file holds them, also where they make no sense; only the blend mode and the type of
// the sprite are certain to be among those above. Angles are in radians.
struct Params {
    std::string name;

    // Coming into being.
    float life_span = 0, life_span_randomise = 0;  // s, and the share of it by which lives differ
    float rate = 0;                                // particles in a second
    bool emit_on_construction = false;
    VolumeType emitter_volume_type{};
    V3 emitter_volume;  // m: the sides of the box, the radii of the sphere
    std::uint32_t emitter_surface_velocity = 0;
    float emitter_surface_variance = 0;
    float initial_velocity_base = 0, initial_velocity_rand = 0;  // m/s: the least, and how much more it may be
    float velocity_from_emitter = 0;                             // share of the emitter's own velocity
    std::array<float, 2> spread{};                               // to each side of the normal
    std::array<float, 2> size_range_x{}, size_range_y{};         // m, least and most
    std::array<float, 2> rotation_range{};
    RotationDirection rotation_direction{};

    // Moving.
    V3 acceleration;    // m/s2
    V3 fixed_velocity;  // m/s, on top of its own
    float drag = 0;     // below 0 it slows the particle
    V3 drag_direction;  // how much of it each axis feels

    // What changes the values.
    std::array<Lfo, 3> lfos;
    std::vector<Modulation> modulations;  // at most five

    // Looks, by the share of its life that has passed.
    Envelope size_envelope_x, size_envelope_y, rotation_envelope, alpha_envelope, emissivity_envelope;
    std::array<Envelope, 3> colour;  // red, green, blue
    std::uint32_t tint_mode = 0;
    Envelope tint_amount;

    // Drawing.
    LightMode light_mode{};
    float light_amount = 0;
    float fade_in_distance = 0, fade_out_distance = 0;  // m
    float near_clip_distance = 0, far_clip_distance = 0;
    std::uint32_t sort_type = 0;
    bool animated_texture_over_life = false;
    bool soft_rendered = false, render_low_res = false;
    float soft_scale = 0;
    BlendMode blend_mode{};
    SpriteType sprite_type{};

    static std::vector<Params> all(const ClassFile& file);
    static Params from_record(std::uint32_t version, std::span<const std::uint8_t> record);
};

}  // namespace qv_particles
