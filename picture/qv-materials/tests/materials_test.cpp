/*
 * Builds shader, material and model files in memory and checks what a lookup makes of them. A
 * lookup starts with the hash of a material's name, finds its record in a library, then the shader
 * that the record names, and at last what feeds each of the shader's registers. Other tests follow
 * a model's parts to the passes that draw them, fit vertex fields to a shader's inputs, and check
 * sampler states and pass keys. Libraries are handed over as pointers, so each test keeps them
 * alive until its last check.
 */
#include "qv-materials/materials.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "qv-materials/passes.hpp"
#include "qv-materials/render_state.hpp"
#include "qv-materials/sampler.hpp"
#include "writers/archive.hpp"
#include "writers/materials.hpp"
#include "writers/models.hpp"

namespace qv_materials {
namespace {

using testing::ElementsAre;

const std::string vertex_shader = "vs_3_0\ndcl_position o0\nmov o0, c0";

// The vertex shader is the same in all of these pairs; the register in colour tells two shaders of
// one name apart.
demo::ShaderPair shader(const std::string& name, const std::string& colour = "c0") {
    return {name, {vertex_shader}, {"ps_3_0\nmov oC0, " + colour}};
}

Library library(const std::vector<demo::ShaderPair>& shaders, const std::vector<demo::Material>& materials) {
    Library library;
    library.add(Library::Kind::Cxf, 1, demo::materials::write_shaders(shaders));
    library.add(Library::Kind::Irds, 2, demo::materials::write(materials));
    // EXPECT and not ASSERT, because ASSERT returns without a value and does not compile in a
    // function that returns a Library.
    EXPECT_TRUE(library.errors.empty());
    return library;
}

// Records are looked up by this hash of the material's name, not by the name itself.
constexpr std::uint32_t hash(std::string_view name) {
    return qv_base::crc32_register(name);
}

TEST(MaterialLibrary, FindsAMaterialsShaderInAnArchive) {
    // The text file begins with the letters CXF but is no shader file. If it were read as one,
    // there would be a second error below.
    const auto archive =
        demo::archive::write({{"a.cxf", demo::materials::write_shaders({shader("0wall", "c7")}), demo::Packing::lzss},
                              {"b.cxf", {'C', 'X', 'F', 0, 2, 0}},
                              {"c.irds", demo::materials::write({{"wall", "0wall"}})},
                              {"d.rdhs", demo::materials::write_notes({{.shader = "0wall"}})},
                              {"e.txt", demo::to_bytes("CXF in a text")}});
    const Library library = Library::from_ark(qv_assets::ark::MemArk::create(archive).value());

    const Library* const libraries[] = {&library};
    const Resolved wall = materials::resolve(libraries, hash("wall"), 0);
    ASSERT_TRUE(wall);
    EXPECT_THAT(wall->shader.ps_code(), testing::ElementsAreArray(demo::shaders::assemble("ps_3_0\nmov oC0, c7")));
    EXPECT_THAT(wall->shader.vs_code(), testing::ElementsAreArray(demo::shaders::assemble(vertex_shader)));
    // The schema comes from the notes in d.rdhs, which belong to the shader by its name.
    ASSERT_TRUE(wall->schema);
    EXPECT_EQ(wall->schema->name, "0wall");

    // Behind its tag b.cxf has only two bytes, while the version takes four from offset 4 on. Its
    // failure is noted and the other entries are loaded all the same.
    ASSERT_EQ(library.errors.size(), 1u);
    EXPECT_EQ(library.errors[0].entry, demo::archive::path_hash("b.cxf"));
    EXPECT_EQ(library.errors[0].kind, Library::Kind::Cxf);
    EXPECT_EQ(library.errors[0].text, "read past end @0x4");
}

TEST(MaterialLibrary, KeepsTheFirstOfTwo) {
    Library library;
    const auto add = [&](Library::Kind kind, demo::Bytes bytes) { library.add(kind, 0, std::move(bytes)); };
    // The second shader reads c2 instead of c1 and counts as differing. The third equals the first
    // and does not.
    add(Library::Kind::Cxf, demo::materials::write_shaders({shader("a", "c1"), shader("a", "c2"), shader("a", "c1")}));
    add(Library::Kind::Irds, demo::materials::write({{"wall", "a"}, {"door", "a"}}));
    add(Library::Kind::Irds, demo::materials::write({{"wall", "b"}, {"door", "a"}}));

    EXPECT_EQ(library.differing_shaders, 1u);
    // The second file repeats both names, but only its wall names another shader: two repeated
    // records, one of them differing. That shader b exists nowhere does not matter here.
    EXPECT_EQ(library.repeated_records, 2u);
    EXPECT_EQ(library.differing_records, 1u);
    EXPECT_EQ(library.record(hash("wall"))->shader, "a");
    // The later record is not lost: it stands behind the first among the candidates.
    EXPECT_EQ(library.candidates(hash("wall")).at(1)->shader, "b");
    EXPECT_THAT(library.shader("a", 0)->shader.ps_code(),
                testing::ElementsAreArray(demo::shaders::assemble("ps_3_0\nmov oC0, c1")));
}

TEST(MaterialLibrary, PrefersTheVariantOfAShader) {
    // The byte E9 is é in Latin-1, while the last case below asks for é as text, so names are
    // converted on reading. The a is written as an escape too, since \xE9a would be taken for one
    // long hexadecimal number.
    const Library found = library({shader("0wall"), shader("3wall"), shader("x"), shader("4"), shader("\xE9\x61")}, {});
    const struct {
        // The variant's digit replaces the first character of the name: 0wall with 3 gives 3wall,
        // and x with 4 gives 4. Variant 13 finds the same shader as 3. Where there is no such
        // shader, as for 0wall with 2, the name itself is taken and is_variant is false. The name
        // with é is found as it stands and still counts as a variant.
        const char* name;
        std::uint8_t variant;
        const char* found;
        bool is_variant;
    } cases[] = {{"0wall", 3, "3wall", true}, {"0wall", 13, "3wall", true}, {"0wall", 2, "0wall", false},
                 {"x", 4, "4", true},         {"x", 5, "x", false},         {"éa", 3, "éa", true}};
    for (const auto& [name, variant, expected, is_variant] : cases) {
        const auto shader = found.shader(name, variant);
        ASSERT_TRUE(shader) << name;
        EXPECT_EQ(shader->shader.block->name, expected);
        EXPECT_EQ(shader->is_variant, is_variant) << name;
    }
    // 0wall does not stand in for 1wall: besides the variant, only the name that was asked for
    // will do.
    EXPECT_FALSE(found.shader("1wall", 1));
    EXPECT_FALSE(found.shader("", 1));
}

TEST(Materials, AreResolvedInTheFirstLibraryThatKnowsThem) {
    const Library first = library({shader("a")}, {{"wall", "a"}, {"bare", "b"}});
    const Library second = library({shader("a"), shader("b")}, {{"wall", "b"}, {"bare", "b"}, {"door", "b"}});
    const Library* const libraries[] = {&first, &second};
    EXPECT_EQ(materials::resolve(libraries, hash("wall"), 0)->library, &first);
    EXPECT_EQ(materials::resolve(libraries, hash("door"), 0)->library, &second);
    // The first library has the record of bare but not its shader b. The second has both, yet the
    // first library with the record decides, so the search does not go on.
    EXPECT_EQ(materials::resolve(libraries, hash("bare"), 0).error(), Missing::Shader);
    EXPECT_EQ(materials::resolve(libraries, hash("gate"), 0).error(), Missing::Record);
}

TEST(Materials, BindTheirValuesToTheShadersRegisters) {
    // The pixel shader's own table says that "tint" lies elsewhere than its record says.
    const auto pixel = demo::shaders::assemble("ps_3_0\nmov oC0, c0", {{"tint", "c5", 2}, {"glow", "s3"}});
    const auto vertex = demo::shaders::assemble(vertex_shader);
    demo::ByteBuilder record;
    // Works for names of four letters only: the length 5 includes the terminator, and the two
    // filled bytes are the terminator and one byte of padding, 5 modulo 4. Behind them come the
    // register set, the register and the count.
    const auto constant = [&](std::string_view name, std::uint32_t set, std::uint32_t reg) {
        record.u32(4 + 1).text(name).fill(2).u32(set).u32(reg).u32(1);
    };
    // One block, named abc. Its length of 4, terminator included, needs no padding, as 4 modulo 4
    // is 0.
    record.nul_text("CXF").u32(2).u32(0).u32(1).u32(4).nul_text("abc");
    record.u32(2);
    constant("wave", 2, 8);
    constant("bump", 3, 0);
    record.u32(static_cast<std::uint32_t>(vertex.size())).append(vertex);
    record.u32(4);
    // Set 2 is that of the c registers, set 3 that of the samplers. So tint is c1 here but c5 in
    // the shader's table, and glow is c2 here but s3 there.
    constant("tint", 2, 1);
    constant("glow", 2, 2);
    constant("bump", 3, 0);
    constant("fire", 3, 1);
    record.u32(static_cast<std::uint32_t>(pixel.size())).append(pixel).nul_text("DNE");

    Library library;
    library.add(Library::Kind::Cxf, 0, record.bytes);
    // Both shaders have a bump, but only the vertex shader has a wave, so the pixel value of that
    // name has nothing to go to.
    library.add(Library::Kind::Irds, 0,
                demo::materials::write({{.name = "wall",
                                         .shader = "abc",
                                         .textures = {{"bump", "bumps"}},
                                         .vertex_values = {{"wave", 0, {{{1, 2, 3, 4}}}}},
                                         .pixel_values = {{"wave", 0, {{{0, 0, 0, 0}}}}}}}));
    // The text behind the assertion is evaluated only when it fails, so errors[0] is not touched
    // while the list is empty.
    ASSERT_TRUE(library.errors.empty()) << library.errors[0].text;
    const Library* const libraries[] = {&library};
    const auto bindings = materials::resolve(libraries, hash("wall"), 0)->bindings();
    ASSERT_TRUE(bindings);
    // The vertex shader's two constants come first, then the pixel shader's four, in the order of
    // the record.
    ASSERT_EQ(bindings->size(), 6u);

    const auto source = [&](std::size_t i) -> std::string {
        const auto& from = bindings->at(i).source;
        if (const auto* param = std::get_if<const irds::Param*>(&from)) return "value " + (*param)->name;
        if (const auto* sampler = std::get_if<const irds::Sampler*>(&from)) return "texture " + (*sampler)->name;
        return "engine";
    };
    EXPECT_EQ(source(0), "value wave");
    EXPECT_EQ(source(1), "engine");  // a vertex shader's texture
    // The material has no value for tint.
    EXPECT_EQ(source(2), "engine");
    EXPECT_EQ(source(4), "texture bump");
    // A sampler for which the material names no texture.
    EXPECT_EQ(source(5), "engine");
    // This vertex shader was assembled without a table of constants, so the record's register
    // stands.
    EXPECT_EQ(bindings->at(0).code_register(), 8u);
    // The shader's own table goes before the record: c5, not c1.
    EXPECT_EQ(bindings->at(2).code_register(), 5u);
    EXPECT_EQ(bindings->at(3).code_register(), 2u);  // the shader's "glow" is a sampler
    EXPECT_FALSE(bindings->at(1).pixel);
    EXPECT_TRUE(bindings->at(2).pixel);
}

TEST(Materials, TellWhatAModelDrawsInWhichPass) {
    demo::ModelPart floor = {.material = "wall"};
    floor.patch({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
    demo::ModelPart roof = floor;
    roof.material = "gate";
    roof.pass = "alphatest";
    auto model = qv_assets::model::Model::parse(demo::models::write({floor, roof})).value();
    model.index_records.push_back({});  // one that nobody draws
    const Library found = library({shader("a")}, {{"wall", "a"}});
    const Library* const libraries[] = {&found};

    const ModelMaterials result = materials::model_materials(model, libraries, 0);
    ASSERT_EQ(result.entries.size(), 2u);
    // Entries are told apart by their hash, so the test does not depend on their order.
    for (const PassEntry& entry : result.entries) {
        const bool is_floor = entry.hash == hash("wall");
        EXPECT_EQ(entry.pass_key, passes::pass_key(is_floor ? "opaque" : "alphatest"));
        // No library knows gate. Its entry is kept, just without a material.
        EXPECT_EQ(entry.material.has_value(), is_floor);
        EXPECT_EQ(entry.record_index, is_floor ? 0u : 1u);
        EXPECT_EQ(entry.range_index, is_floor ? 0u : 1u);
        // The draws point to the entries inside result, so result must outlive what by_draw
        // returns.
        EXPECT_THAT(result.by_draw().at(*entry.range_index), ElementsAre(&entry));
    }
    EXPECT_THAT(result.unmarked, ElementsAre(2));

    // With these positions the first entry no longer leads to an index record, and records 0 and 1
    // join 2 among the unmarked.
    for (auto& bound : model.bounds) {
        for (auto& pass : bound.passes) {
            for (auto& member : pass.members) member.node_position = 1;
        }
    }
    const ModelMaterials lost = materials::model_materials(model, libraries, 0);
    EXPECT_EQ(lost.entries.at(0).record_index, std::nullopt);
    EXPECT_THAT(lost.unmarked, ElementsAre(0, 1, 2));
}

TEST(VertexLayout, FindsTheFieldForEveryInput) {
    // There are five inputs. The last line declares an output, which must not be counted as one.
    const auto vertex_shader_inputs = qv_shader::parse::parse(demo::shaders::assemble(R"(vs_3_0
        dcl_position v0
        dcl_normal v2
        dcl_texcoord1 v3
        dcl_color v4
        dcl_tangent v5
        dcl_position o0)"))
                                          .value();
    qv_assets::model::Decl decl;
    // The numbers are stream, offset, type, usage and usage index. Usage 9, the transformed
    // position, has to serve the input declared as a plain position.
    decl.elements = {{0, 0, 2, 9, 0},              // three floats, a transformed position
                     {0, 0x10000 + 12, 14, 3, 0},  // a packed normal
                     {0, 16, 1, 5, 0},             // texture coordinates that the shader does not read
                     {0, 24, 15, 5, 1},            // two halves
                     {0, 28, 5, 10, 0},            // four bytes as they are: no format of a GPU
                     {0, 32, 99, 99, 3}};
    const VertexLayout layout = render_state::vertex_layout(render_state::vertex_elements(decl), vertex_shader_inputs);
    using qv_gpu::VertexFormat;
    // Of the six fields three become attributes, one is unsupported and two are spare. Of the five
    // inputs three are fed, the tangent is missing, and the colour counts as unsupported but not
    // as missing too.
    ASSERT_EQ(layout.attributes.size(), 3u);
    const auto attribute = [&](std::size_t i) {
        const auto& [location, format, offset] = layout.attributes[i];
        return std::tuple(location, format, offset);
    };
    EXPECT_EQ(attribute(0), std::tuple(0u, VertexFormat::Float32x3, 0u));
    // The location is the number of the input register, here v2. Of the offset only the low 16
    // bits remain: 0x1000C becomes 12.
    EXPECT_EQ(attribute(1), std::tuple(2u, VertexFormat::Unorm8x4, 12u));
    EXPECT_EQ(attribute(2), std::tuple(3u, VertexFormat::Float16x2, 24u));
    EXPECT_EQ(layout.unsupported, 1u);
    ASSERT_EQ(layout.missing.size(), 1u);
    EXPECT_EQ(layout.missing[0].usage, 6);
    EXPECT_EQ(layout.missing[0].reg, 5u);
    EXPECT_EQ(layout.spare_elements, 2u);
}

TEST(SamplerStates, AreTakenOnlyInTheirOrder) {
    // Each pair is a state's number and its value. 0xBF800000 is -1 as a float.
    const irds::Sampler sampler = {
        .states = {{{0, 2}, {1, 1}, {2, 0}, {4, 2}, {5, 3}, {6, 1}, {7, 0xBF800000}, {9, 8}}}};
    const auto states = SamplerStates::of(sampler);
    ASSERT_TRUE(states);
    EXPECT_EQ(states->address_u, 2u);
    EXPECT_EQ(states->min_filter, 3u);
    EXPECT_EQ(states->lod_bias, -1.0f);
    EXPECT_EQ(states->max_anisotropy, 8u);

    irds::Sampler shuffled = sampler;
    // The same eight pairs, but their numbers now begin with 1, 0. Read by position, the two
    // addresses would be exchanged.
    std::swap(shuffled.states[0], shuffled.states[1]);
    EXPECT_FALSE(SamplerStates::of(shuffled));
}

TEST(PassKeys, AreHashesOfNames) {
    // The keys are written out, so a change of the hash shows here even where other tests compute
    // both sides with it.
    EXPECT_EQ(passes::pass_key("opaque"), 0xF7748979u);
    EXPECT_EQ(passes::pass_key("alphatest"), 0x800C69B3u);
    EXPECT_EQ(passes::pass_key("shadow_opaque"), 0xD926C6B4u);
    EXPECT_EQ(passes::pass_key("default"), 0x1CA1FF20u);
    EXPECT_EQ(passes::pass_key(""), 0xFFFFFFFFu);
    // The way back from a key works only for known names; 1 belongs to none of them.
    EXPECT_EQ(passes::pass_name(0x1CA1FF20), "default");
    EXPECT_EQ(passes::pass_name(1), std::nullopt);
}

}  // namespace
}  // namespace qv_materials
