#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "writers/bytes.hpp"
#include "writers/point.hpp"

// Files of particle classes: smoke, sparks and whatever else flies about.
namespace demo::particles {

// A value over a particle's life: it goes from `start` to `held` until `attack`, keeps that until `hold`, and goes on
// to `end` until `decay`. The three places are shares of the life.
struct Envelope {
    float start = 1, held = 1, end = 1;
    float attack = 0, hold = 1, decay = 1;
};

struct Colour {
    float red = 1, green = 1, blue = 1;
};

// The colours at birth, in between and at the end.
struct ColourEnvelope {
    Colour start, held, end;
    float attack = 0, hold = 1, decay = 1;
};

// What waves and the state of a car can change; there are more.
enum Target : std::uint32_t {
    nothing = 0,
    life = 1,
    rate = 2,
    least_speed = 4,
    speed_range = 5,
    spread = 7,
    width = 14,
    height = 15,
    drag = 19,
    width_at_start = 21,
    alpha_at_start = 30,
    alpha_held = 31,
    alpha_at_end = 32
};

// Multiplies its target with 1 + amplitude * amount * wave.
struct Wave {
    Target target = nothing;
    std::uint32_t shape = 0;  // sine, sawtooth, triangle, square, noise
    float rate = 0, amount = 0, amplitude = 0, phase = 0;
};

// The state of the car that lets the particles out multiplies a target: the places of the envelope are its values.
struct Influence {
    std::uint32_t source = 0;  // 1 the wheel's speed, 2 how it spins, 3 how it slides, 4 the engine, 5 its boost
    Target target = nothing;
    Envelope factor;
};

enum class Volume : std::uint32_t { point, box, sphere };
enum class Turning : std::uint32_t { random, clockwise, counter_clockwise, velocity };
enum class Light : std::uint32_t { none, by_normal, volumetric };
enum class Blend : std::uint32_t { alpha, alpha_test, additive, subtractive };
enum class Facing : std::uint32_t { camera = 0, along_way = 4, along_screen_way = 6 };

struct Class {
    std::string name;                     // at most 32 letters
    float life = 1, life_randomness = 0;  // s, and a share of it
    float rate = 0;                       // in a second
    bool starts_full = false;
    Volume volume = Volume::point;
    Point volume_size = {};  // m; y lies along the emitter's normal
    std::uint32_t surface_velocity = 0;
    float surface_variance = 0;
    float least_speed = 0, speed_range = 0;  // m/s
    float emitter_velocity = 0;              // share of the emitter's own that it takes along
    std::array<float, 2> spread{};           // radians to each side
    std::array<Wave, 3> waves{};
    std::array<float, 2> width = {1, 1}, height = {1, 1};  // m, from and to
    std::array<float, 2> rotation{};                       // radians, from and to
    Turning turning = Turning::random;
    Point acceleration = {}, wind = {};  // m/s2, m/s
    float drag = 0;                      // -0.1 leaves 1/e of the speed after a second
    Point drag_direction = {1, 1, 1};
    Envelope width_factor, height_factor, turned, alpha;
    ColourEnvelope colour;
    Envelope emissivity;
    std::uint32_t tint_mode = 0;
    Envelope tint;
    std::vector<Influence> influences;  // at most five; version 3 has none
    Light light = Light::none;
    bool animated = false;
    float light_amount = 1;
    float fade_in = 0, fade_out = 0, near_clip = 0, far_clip = 0;  // m
    bool soft = false;
    float soft_scale = 0.5f;
    bool low_resolution = false;
    Blend blend = Blend::alpha;
    std::uint32_t sorting = 1;  // far to near
    Facing facing = Facing::camera;
};

// Version 2 for cars, 3 for power plays. Throws for a name or influences that have no room.
Bytes file(std::uint32_t version, const std::vector<Class>& classes);

}  // namespace demo::particles
