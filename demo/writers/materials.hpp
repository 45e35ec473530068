#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "writers/bytes.hpp"
#include "writers/shaders.hpp"

namespace demo {

// A shader pair under the name by which materials ask for it. Names that begin with "0" may have variants that begin
// with another digit.
struct ShaderStage {
    std::string assembly;  // see shaders::assemble
    std::vector<ShaderConstant> constants = {};
};
struct ShaderPair {
    std::string name;
    ShaderStage vertex;
    ShaderStage pixel;
};

// What the game's tools note down about a shader. The engine only passes it on.
struct ShaderNotes {
    struct Registers {
        std::uint32_t first;
        std::uint32_t count;
        std::string name;
    };
    std::string shader;
    std::array<std::vector<Registers>, 4> groups = {};
    std::array<std::vector<std::pair<std::uint32_t, std::string>>, 4> lists = {};
    std::vector<std::pair<std::string, std::array<std::uint32_t, 3>>> inputs = {};
};

struct MaterialValue {
    std::string constant;  // of the shader
    std::uint32_t first_register = 0;
    std::vector<std::array<float, 4>> vectors = {};  // one or two
};

struct MaterialTexture {
    enum Address : std::uint32_t { repeat = 0, clamp = 2 };
    enum Filter : std::uint32_t { nearest = 1, linear = 2, anisotropic = 3 };

    std::string sampler;  // the constant of the pixel shader
    std::string texture;  // its name in a texture container
    Address address = repeat;
    Filter filter = linear;
    std::uint32_t anisotropy = 1;
};

struct Material {
    std::string name;  // models refer to it: ModelPart::material
    std::string shader;
    std::vector<MaterialTexture> textures = {};
    std::vector<MaterialValue> vertex_values = {};
    std::vector<MaterialValue> pixel_values = {};
};

namespace materials {

// The three kinds of material records, each an archive entry of its own.
Bytes write_shaders(const std::vector<ShaderPair>& shaders);
Bytes write_notes(const std::vector<ShaderNotes>& notes);
Bytes write(const std::vector<Material>& materials);

}  // namespace materials
}  // namespace demo
