#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <optional>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "qv-assets/model.hpp"
#include "qv-materials/library.hpp"
#include "qv-shader/parse.hpp"

namespace qv_materials {

// A constant or sampler of a material's shader, and what the material puts there. It borrows from the library.
struct Binding {
    // Nothing: the engine supplies the value or the texture, by the constant's name.
    std::variant<std::monostate, const irds::Param*, const irds::Sampler*> source;
    std::optional<qv_shader::CtabConst> table;  // what the shader itself says about the constant
    std::string_view name;
    std::uint32_t register_set = 2;  // 0 booleans, 1 integers, 2 floats, 3 samplers
    std::uint32_t reg = 0;           // as the material's records say; the shader knows better: code_register()
    std::uint32_t count = 0;         // of registers
    bool pixel = false;              // else it belongs to the vertex shader

    bool is_sampler() const { return register_set == 3; }
    std::uint32_t code_register() const { return table ? table->index : reg; }
};

// A material with all that draws it. It borrows from the library.
struct Material {
    const rdhs::Block* schema = nullptr;  // null when nothing is noted down about the shader
    const Library* library = nullptr;
    const irds::Record* record = nullptr;
    ShaderRef shader;
    bool variant = false;  // the shader is the variant that was asked for
    std::uint32_t hash = 0;

    // The constants of the vertex shader, then those of the pixel shader.
    std::expected<std::vector<Binding>, qv_shader::ParseError> bindings() const;
};

enum class Missing : std::uint8_t { Record, Shader };  // no such material; a material without its shader
using Resolved = std::expected<Material, Missing>;

// What is to be drawn of a model: a piece of it, in a material, in a pass.
struct PassEntry {
    std::optional<std::size_t> record_index;  // the piece: an index into Model::nodes
    std::optional<std::size_t> range_index;   // its indices: an index into Model::index_records
    Resolved material;
    std::uint32_t pass_key = 0;
    std::uint32_t decl = 0;  // index of its vertex declaration
    std::uint32_t hash = 0;  // of the material's name
};

struct ModelMaterials {
    std::vector<PassEntry> entries;
    std::vector<std::size_t> unmarked;  // index ranges that no entry draws, ascending

    // The entries that draw each index range.
    std::map<std::size_t, std::vector<const PassEntry*>> by_draw() const;
};

namespace materials {

// Libraries are searched in order; the first that knows the material decides. For the variant see Library::shader.
Resolved resolve(std::span<const Library* const> libraries, std::uint32_t hash, std::uint8_t variant);

ModelMaterials model_materials(const qv_assets::model::Model& model, std::span<const Library* const> libraries,
                               std::uint8_t variant);

}  // namespace materials
}  // namespace qv_materials
