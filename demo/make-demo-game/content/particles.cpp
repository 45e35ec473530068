#include "writers/particles.hpp"

#include "make-demo-game/content/content.hpp"

// What flies about: smoke of tyres and sparks of hulls in every level, and what the power plays raise.
namespace demo {

namespace {

using namespace particles;

// Clouds get the sun's full light everywhere, also in the shadow and from a low sun. Lighter ones would glow there.
constexpr Colour grey = {0.24f, 0.26f, 0.3f};

Envelope constant(float value) {
    return {value, value, value};
}
ColourEnvelope constant(const Colour& colour) {
    return {colour, colour, colour};
}

// ---- Smoke: soft clouds that grow, turn slowly, drift with the wind and thin out.

struct Smoke {
    std::string name;
    float rate, life;      // in a second, s
    float size, growth;    // m at birth, and how many times as large it gets
    float speed;           // m/s away from the ground
    float thickness;       // alpha at its thickest
    Colour colour = grey;  // in white light
};

Class smoke(const Smoke& look) {
    return {.name = look.name,
            .life = look.life,
            .life_randomness = 0.35f,
            .rate = look.rate,
            .volume = Volume::sphere,
            .volume_size = {0.3f * look.size, 0.1f * look.size, 0.3f * look.size},
            .least_speed = 0.5f * look.speed,
            .speed_range = look.speed,
            .emitter_velocity = 0.2f,
            .spread = {0.9f, 0.9f},
            .width = {0.5f * look.size, 1.4f * look.size},  // no two are alike
            .height = {0.5f * look.size, 1.4f * look.size},
            .rotation = {0, 6.28f},
            .acceleration = {0, 0.5f, 0},
            .wind = {0.5f, 0, 0.3f},
            .drag = -0.12f,
            .width_factor = {1, look.growth, look.growth, 1, 1, 1},
            .height_factor = {1, look.growth, look.growth, 1, 1, 1},
            .turned = constant(0.8f),
            .alpha = {0, look.thickness, 0, 0.12f, 0.2f, 1},
            .colour = constant(look.colour),
            .light = Light::volumetric,
            .soft = true,
            .soft_scale = 0.35f};
}

// Tyres smoke the more the further they slide, and not at all while the car stands or its tyres hold.
Class tyre_smoke(const Smoke& look, std::uint32_t source, float least, float full) {
    constexpr std::uint32_t speed = 1;
    const Envelope from_least_to_full = {0, 0, 1, least, least, full};
    Class particle = smoke(look);
    particle.influences = {{speed, rate, {0, 0, 1, 0.002f, 0.002f, 0.015f}},
                           {source, rate, from_least_to_full},
                           {source, alpha_held, {0.4f, 0.4f, 1, least, least, full}}};
    return particle;
}

// ---- Sparks: thin streaks that glow, fall and go out.

struct Sparks {
    std::string name;
    float life;                      // s
    float least_speed, speed_range;  // m/s
    float thickness, length;         // m
};

Class sparks(const Sparks& look) {
    return {.name = look.name,
            .life = look.life,
            .life_randomness = 0.6f,
            .least_speed = look.least_speed,
            .speed_range = look.speed_range,
            .emitter_velocity = 0.55f,
            .spread = {1.2f, 1.2f},
            .width = {0.7f * look.thickness, 1.3f * look.thickness},
            .height = {0.4f * look.length, 1.4f * look.length},
            .acceleration = {0, -9.81f, 0},
            .drag = -0.06f,
            .alpha = {1, 1, 0, 0, 0.5f, 1},
            .colour = {{1, 0.86f, 0.6f}, {1, 0.55f, 0.18f}, {0.8f, 0.16f, 0.03f}, 0.25f, 0.5f, 1},
            .emissivity = {14, 9, 2, 0.2f, 0.4f, 1},
            .blend = Blend::additive,
            .facing = Facing::along_way};
}

// ---- The gas tank

// Smoke that glows from within until it has burnt out.
Class fireball() {
    Class fire = smoke(
        {.name = "fireball", .rate = 320, .life = 1.3f, .size = 2.4f, .growth = 2.6f, .speed = 9, .thickness = 0.85f});
    fire.volume_size = {4, 2, 4};
    fire.acceleration = {0, 5, 0};
    fire.colour = {{1, 0.72f, 0.34f}, {1, 0.36f, 0.07f}, {0.05f, 0.045f, 0.04f}, 0.3f, 0.4f, 0.9f};
    fire.emissivity = {7, 3.5f, 1, 0.3f, 0.4f, 0.8f};
    fire.light = Light::none;
    return fire;
}

Class black_smoke() {
    Class cloud = smoke({.name = "black_smoke",
                         .rate = 60,
                         .life = 4.5f,
                         .size = 3.2f,
                         .growth = 3,
                         .speed = 9,
                         .thickness = 0.8f,
                         .colour = {0.03f, 0.028f, 0.025f}});
    cloud.volume_size = {2.5f, 1, 2.5f};
    cloud.spread = {0.35f, 0.35f};
    cloud.acceleration = {0, 6, 0};
    return cloud;
}

Class embers() {
    Class glow = sparks(
        {.name = "embers", .life = 1.8f, .least_speed = 8, .speed_range = 16, .thickness = 0.07f, .length = 0.7f});
    glow.rate = 600;
    return glow;
}

}  // namespace

void add_particles(Game& game) {
    const Smoke dust = {"dust", 90, 2.2f, 1.6f, 3.5f, 3, 0.45f, {0.24f, 0.225f, 0.2f}};
    constexpr std::uint32_t for_cars = 2, for_powerplays = 3;
    constexpr std::uint32_t spin = 2, slide = 3;
    // Small clouds that soon are gone: wheels may spin for long, and the car must not vanish behind them.
    const Smoke sliding = {"SMOKE_SLIDE", 80, 1.1f, 0.6f, 3, 0.6f, 0.4f};
    const Smoke spinning = {"SMOKE_SPIN", 70, 0.8f, 0.5f, 2.8f, 0.6f, 0.36f};
    game.archives[resident_archive].push_back(
        {"particles/cars.particles",
         file(for_cars, {tyre_smoke(sliding, slide, 0.06f, 0.3f), tyre_smoke(spinning, spin, 0.2f, 0.7f),
                         sparks({"CRASH_SPARKS_S", 0.5f, 3, 6, 0.02f, 0.22f}),
                         sparks({"CRASH_SPARKS_L", 0.9f, 4, 12, 0.026f, 0.38f})}),
         Packing::lzss});
    game.archives[level_archive(first_level)].push_back(
        {"particles/powerplays.particles", file(for_powerplays, {fireball(), black_smoke(), embers(), smoke(dust)}),
         Packing::lzss});
}

}  // namespace demo
