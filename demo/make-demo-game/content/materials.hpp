#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "make-demo-game/content/shaders.hpp"
#include "writers/archive.hpp"
#include "writers/models.hpp"

namespace demo {

// What a material looks like. It decides in which render passes its models are drawn.
enum class Look {
    solid,      // lit by the sun, and casts a shadow
    moving,     // the same, and goes with the bones of a power play's model
    cutout,     // the same, but not where its texture is transparent
    lamplit,    // solid, with light of its own where its texture's alpha says so
    decal,      // lies on another surface and blends with it
    glowing,    // as bright as its texture, by day and by night
    halo,       // light in the air, added to what is behind
    billboard,  // a picture that stands in the air
    bodywork,   // of cars: takes their paint and livery instead of a texture
    polished,   // of cars: lit, and mirrors as much as its texture's alpha says
    sky,

    // Of models that are seen only in the cars' paint, and of the sun in the camera's lens.
    reflected_place,
    reflected_sky,
    reflected_sun,
    sun_glare,
};

// A material by the name that models use. Its texture bears the same name unless another one is given.
struct SceneMaterial {
    std::string name;
    Look look = Look::solid;
    shaders::Range range = shaders::Range::always;  // of solid things and cutouts
    std::string texture = {};
};

// All materials of the demo game. Their textures lie in the containers that textures.cpp fills.
const std::vector<SceneMaterial>& level_materials();
const std::vector<SceneMaterial>& car_materials();
const std::vector<SceneMaterial>& powerplay_materials();
const std::vector<SceneMaterial>& menu_materials();  // the menus also use those of the level

// An empty part of a model, to be drawn in one of these materials: also in its shadow pass, if it casts a shadow. All
// solid things cast theirs in the material "shadow".
//   ModelPart house = part_in("bricks");
//   house.box({0, 3, 0}, {5, 3, 5});
ModelPart part_in(std::string_view material);
ModelPart part_in(const SceneMaterial& material);

// An empty part that is not seen but casts a shadow: for simpler shapes than those of the parts that it stands for.
ModelPart shadow_part();

// The records of these materials and of all that draws them. They belong into the archive that holds the models.
std::vector<ArchiveEntry> material_records(const std::vector<SceneMaterial>& materials);

// The light that falls on every scene, for the resident archive.
ArchiveEntry light_records();

}  // namespace demo
