/*
 * Writes shaders, the notes on them and materials as three separate kinds of binary records. All
 * are flat streams: a list is preceded by its count and a text by its length, so a reader can only
 * go from front to back, and the order of the calls is the format. The three writers share
 * append_text; shaders are built from stages, materials from values and textures.
 */
#include "writers/materials.hpp"

#include "writers/models.hpp"

namespace demo::materials {

namespace {

std::uint32_t count(const auto& list) {
    return static_cast<std::uint32_t>(list.size());
}

// The length counts the closing zero. Behind that follow as many zeros as the length modulo 4 says.
void append_text(ByteBuilder& out, std::string_view text) {
    const auto length = static_cast<std::uint32_t>(text.size()) + 1;
    out.u32(length).nul_text(text).fill(length % 4);
}

void append_stage(ByteBuilder& out, const ShaderStage& stage) {
    out.u32(count(stage.constants));
    for (const ShaderConstant& constant : stage.constants) {
        // The register is split into a set and a number within it, and both are written.
        const shaders::Register place = shaders::constant_register(constant.first_register);
        append_text(out, constant.name);
        out.u32(place.set).u32(place.number).u32(constant.count);
    }
    // The code is assembled with the same constants that the table above lists, so the two agree
    // on the registers.
    const Bytes code = shaders::assemble(stage.assembly, stage.constants);
    out.u32(count(code)).append(code);
}

void append_values(ByteBuilder& out, const std::vector<MaterialValue>& values) {
    // The sum over all values stands before the first of them, hence a loop of its own: values
    // with one and two vectors write 2, then 3.
    std::uint32_t vectors = 0;
    for (const MaterialValue& value : values) vectors += count(value.vectors);
    out.u32(count(values)).u32(vectors);
    for (const MaterialValue& value : values) {
        append_text(out, value.constant);
        out.u32(2).u32(value.first_register).u32(count(value.vectors));
        for (const auto& vector : value.vectors) {
            for (const float number : vector) out.f32(number);
        }
    }
}

// Behind the 8 stand eight pairs of a key and a value: 0 to 2 carry the address mode, 4 to 6 the
// filter, 7 a float and 9 the anisotropy. The texture is referred to by the hash of its name, not
// by the name.
void append_texture(ByteBuilder& out, const MaterialTexture& texture, std::uint32_t index) {
    append_text(out, texture.sampler);
    out.u32(3).u32(index).u32(models::material_hash(texture.texture)).u32(8);
    out.u32(0).u32(texture.address).u32(1).u32(texture.address).u32(2).u32(texture.address);
    out.u32(4).u32(texture.filter).u32(5).u32(texture.filter).u32(6).u32(texture.filter);
    out.u32(7).f32(0).u32(9).u32(texture.anisotropy);
}

}  // namespace

Bytes write_shaders(const std::vector<ShaderPair>& shaders) {
    ByteBuilder out;
    out.nul_text("CXF").u32(2).u32(0).u32(count(shaders));
    for (const ShaderPair& pair : shaders) {
        append_text(out, pair.name);
        append_stage(out, pair.vertex);
        append_stage(out, pair.pixel);
    }
    return out.nul_text("DNE").bytes;
}

Bytes write_notes(const std::vector<ShaderNotes>& notes) {
    ByteBuilder out;
    out.text("RDHS").u32(0).u32(count(notes));
    for (const ShaderNotes& note : notes) {
        append_text(out, note.shader);
        out.text("BRDH");
        // There are always four groups and four lists, so their number is not written, only the
        // length of each, even if it is 0.
        for (const auto& group : note.groups) {
            std::uint32_t registers = 0;
            for (const auto& entry : group) registers += entry.count;
            out.u32(count(group)).u32(registers);
            // The numbers are written while the argument is evaluated, so they come before the
            // name.
            for (const auto& entry : group) append_text(out.u32(entry.first).u32(entry.count), entry.name);
        }
        for (const auto& list : note.lists) {
            out.u32(count(list));
            for (const auto& [value, name] : list) append_text(out.u32(value), name);
        }
        out.u32(count(note.inputs));
        for (const auto& [name, words] : note.inputs) {
            append_text(out, name);
            for (const std::uint32_t word : words) out.u32(word);
        }
        out.text("ERDH").text("SRDS").u32(0).text("ERDS").text("SRDS").u32(0).text("ERDS");
    }
    return out.nul_text("DNE").bytes;
}

Bytes write(const std::vector<Material>& materials) {
    ByteBuilder out;
    out.text("IRDS").u32(0).text("SSNI").u32(count(materials));
    for (const Material& material : materials) {
        out.u32(models::material_hash(material.name));
        append_text(out, material.name);
        append_text(out, material.shader);
        append_values(out, material.vertex_values);
        append_values(out, material.pixel_values);
        out.u32(0).u32(count(material.textures));
        // The index is the texture's place in the material's own list and starts at 0 for each
        // material.
        for (std::uint32_t i = 0; i < material.textures.size(); ++i) append_texture(out, material.textures[i], i);
    }
    return out.text("ESNI").bytes;
}

}  // namespace demo::materials
