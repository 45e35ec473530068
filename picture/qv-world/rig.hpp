#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-math/math.hpp"
#include "qv-math/matrix.hpp"
#include "qv-scene/lighting.hpp"
#include "qv-scene/shadow.hpp"
#include "qv-scene/textures.hpp"
#include "qv-world/tuning.hpp"

// Light rigs: how a level is lit at one time of day. And the colours of cars.
namespace qv_world {

using qv_level::RaceArchives;

// Light from all around.
struct Ambience {
    Rgb ambient = {}, sky = {}, ground = {};
};

// A second light from one side, on cars only.
struct Kicker {
    Rgb diffuse = {};
    qv_math::V3 travel;  // the direction in which it shines
};

// What car paint mirrors.
struct ReflectionRig {
    std::string environment, sky_dome, sun_light;  // names of models
    float emissive_scale = 0;
    qv_math::V4 contributions;  // of the sun, of lamps, of the sky and of the place
    Rgb sun_diffuse = {};
    float sun_elevation = 0;  // quarter turns
    float sun_rotation = 0;   // turns
    float sun_scale = 0;
    float sigmoid_offset = 0;
    bool vehicle_paint = false;
};

struct Rig {
    std::string name;
    qv_scene::LightRig light;
    std::string sky;         // name of the dome's model
    float sky_rotation = 0;  // degrees
    float sky_height = 0;    // m above the eye
    qv_math::V4 radiosity;
    qv_scene::ShadowRig shadow;
    std::string cube_set;   // colour cubes
    std::string post_file;  // post-processing
    Ambience ambience_vehicle, ambience;
    Kicker kicker;
    ReflectionRig reflection;

    // A level lists its rigs by the letters of its subtracks. The index of one of them: with this letter and the wanted
    // name; else the first with the letter; else the first. Without a wish the name is "default". QV_RIG wins.
    static std::optional<std::size_t> index_requested(const RaceArchives& archives, std::string_view level,
                                                      char32_t subtrack, const std::optional<std::string>& wanted = {});
    static std::optional<Rig> load_requested(const RaceArchives& archives, std::string_view level, char32_t subtrack,
                                             const std::optional<std::string>& wanted = {});

    // What the parameters lack is 0 or empty.
    static Rig from_params(std::string name, const tuning::Table& params);
};
std::string debug(const Rig& rig);

struct PaintColours {
    Rgb paint = {}, lacquer = {}, flake = {};
};
struct SurfaceColours {
    Rgb dirt = {}, undercoat = {}, base_metal = {};
};

namespace rig {

// The direction of light that comes from this side and height; both in radians.
qv_math::V3 direction(float rotation, float elevation);

// The game has several palettes for each car, each with a number. Without one the car's first counts.
std::optional<PaintColours> palette(const RaceArchives& archives, std::string_view car,
                                    std::optional<std::size_t> number = {});
std::optional<SurfaceColours> surface_colours(const RaceArchives& archives);

}  // namespace rig
}  // namespace qv_world
