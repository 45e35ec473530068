#pragma once

#include <string>
#include <vector>

#include "writers/materials.hpp"

// The demo game's shaders. They agree among themselves on what the three targets of the G-buffer hold:
//
//     0  colour as on the screen
//     1  normal, halved and moved to 0 … 1; alpha 1 where no light falls: the sky, lamps
//     2  red: how much it shines in the sun; the rest: what it mirrors, or a lamp's light
//
// The engine gives them the constants that they name: matrices, distances, the textures of the car.
namespace demo::shaders {

// Small things fade in as they come near, so that the engine may leave them out farther away.
enum class Range { always, middle, near };

enum class Kind {
    plain,
    with_holes,  // where the texture is transparent
    lamplit,     // with light of its own as far as the texture's alpha says
};
ShaderPair surface(const std::string& name, Kind kind, Range range);
ShaderPair decal(const std::string& name);      // blends with the surface below it
ShaderPair glow(const std::string& name);       // no light falls on it
ShaderPair halo(const std::string& name);       // light in the air round a lamp
ShaderPair billboard(const std::string& name);  // a picture that stands in the air
ShaderPair sky(const std::string& name);        // behind everything
ShaderPair bodywork(const std::string& name);   // a car's paint under its livery, with what it mirrors
ShaderPair polished(const std::string& name);   // mirrors as much as its texture's alpha says; at 0 it is a lamp
ShaderPair shadow(const std::string& name, bool has_holes);

// For what power plays move: a surface without holes whose points go with the bones of a skeleton, and its shadow.
ShaderPair moving_surface(const std::string& name);
ShaderPair moving_shadow(const std::string& name);

// For models that only mirrors show, as a disk with the car in its middle. It bends them at their corners only, so
// their triangles have to be small.
ShaderPair reflection(const std::string& name);
// The sun as the lens sees it.
ShaderPair glare(const std::string& name);

// The light that falls on everything, in the four forms that the engine asks for.
std::vector<ShaderPair> lights();

}  // namespace demo::shaders
