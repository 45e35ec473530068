/*
 * Checks the parsers of the three record formats, for shaders, materials and notes about shaders.
 * Three helpers write one sound file of each kind; the first tests read them back field by field,
 * and the last one hands them over to be damaged. In between, short inputs made by hand pin down
 * how texts are stored and which error is reported at which offset.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "qv-base/hashes.hpp"
#include "qv-base/testing/damage.hpp"
#include "qv-materials/cxf.hpp"
#include "qv-materials/irds.hpp"
#include "qv-materials/rdhs.hpp"
#include "writers/materials.hpp"

namespace qv_materials {
namespace {

using demo::ByteBuilder;
using demo::Bytes;
using testing::ElementsAre;

// Covers both kinds of constants: TransViewProj takes four registers from c0 on, and tex is a
// sampler.
Bytes shaders() {
    return demo::materials::write_shaders({{"0wall",
                                            {"vs_3_0\ndcl_position o0\nmov o0, c0", {{"TransViewProj", "c0", 4}}},
                                            {"ps_3_0\nmov oC0, c1", {{"tint", "c1"}, {"tex", "s0"}}}}});
}

Bytes notes() {
    // The first of the two lists stays empty, so a parser that mixes them up is noticed when the
    // test looks for tex in the second.
    return demo::materials::write_notes({{.shader = "0wall",
                                          .groups = {{{{0, 4, "TransViewProj"}, {4, 1, "tint"}}}},
                                          .lists = {{{}, {{0, "tex"}}}},
                                          .inputs = {{"position", {0, 0, 0}}}}});
}

Bytes materials() {
    return demo::materials::write({{.name = "wall",
                                    .shader = "0wall",
                                    .textures = {{"tex", "bricks", demo::MaterialTexture::clamp}},
                                    .vertex_values = {{"wave", 8, {{{1, 2, 3, 4}}, {{5, 6, 7, 8}}}}},
                                    .pixel_values = {{"tint", 1, {{{0.5f, 1, 1, 1}}}}}}});
}

TEST(Cxf, KeepsEachShaderWithItsConstants) {
    const auto cxf = cxf::Cxf::parse(shaders());
    ASSERT_TRUE(cxf) << cxf.error().text();
    ASSERT_EQ(cxf->blocks.size(), 1u);
    const cxf::Block& block = cxf->blocks[0];
    EXPECT_EQ(block.name, "0wall");
    EXPECT_THAT(cxf->code(block.vertex), testing::ElementsAreArray(demo::shaders::assemble(
                                             "vs_3_0\ndcl_position o0\nmov o0, c0", {{"TransViewProj", "c0", 4}})));
    ASSERT_EQ(block.pixel.constants.size(), 2u);
    const cxf::Const& texture = block.pixel.constants[1];
    // The sampler s0 comes back as set 3, register 0. No count was given for it, and it has 1.
    EXPECT_EQ(std::tuple(texture.name, texture.register_set, texture.reg, texture.count), std::tuple("tex", 3, 0, 1));
}

TEST(Irds, HoldsAMaterialsValuesAndTextures) {
    const auto irds = irds::Irds::parse(materials());
    ASSERT_TRUE(irds) << irds.error().text();
    ASSERT_EQ(irds->records.size(), 1u);
    const irds::Record& wall = irds->records[0];
    EXPECT_EQ(wall.hash, qv_base::crc32_register("wall"));
    EXPECT_EQ(wall.shader, "0wall");
    EXPECT_EQ(wall.vertex_params.at(0).reg, 8u);
    EXPECT_THAT(wall.vertex_params[0].values, ElementsAre(ElementsAre(1, 2, 3, 4), ElementsAre(5, 6, 7, 8)));
    EXPECT_EQ(wall.pixel_params.at(0).name, "tint");
    // The file holds the hash of the texture's name, not the name.
    EXPECT_EQ(wall.samplers.at(0).texture, qv_base::crc32_register("bricks"));
    // State 1 with the value 2, which is clamp.
    EXPECT_EQ(wall.samplers[0].states[1], irds::StatePair(1, 2));
    EXPECT_EQ(irds->width, 0u);
}

TEST(Irds, MayEndWithSubstitutions) {
    ByteBuilder record{materials()};
    // Behind the tag and a 0 come the number of substitutions, 2, and their width, 3. Each one is
    // then a key and three values: 70 with 1, 2, 3 and 71 with 4, 5, 6.
    record.text("PAMS").u32(0).u32(2).u32(3);
    record.u32(70).u32(1).u32(2).u32(3).u32(71).u32(4).u32(5).u32(6);
    const auto irds = irds::Irds::parse(record.bytes);
    ASSERT_TRUE(irds) << irds.error().text();
    ASSERT_EQ(irds->substitutions.size(), 2u);
    EXPECT_EQ(irds->substitutions[1].key, 71u);
    EXPECT_THAT(irds->substitutions[1].values, ElementsAre(4, 5, 6));
}

TEST(Rdhs, HoldsWhatIsNotedDownAboutAShader) {
    const auto rdhs = rdhs::Rdhs::parse(notes());
    ASSERT_TRUE(rdhs) << rdhs.error().text();
    ASSERT_EQ(rdhs->blocks.size(), 1u);
    const rdhs::Block& block = rdhs->blocks[0];
    EXPECT_EQ(block.name, "0wall");
    EXPECT_EQ(block.groups[0].at(1).name, "tint");
    EXPECT_EQ(block.groups[0][0].vectors, 4u);
    EXPECT_EQ(block.lists[1].at(0).name, "tex");
    EXPECT_EQ(block.inputs.at(0).name, "position");
}

// The padding behind a text is its length modulo 4, not what the next multiple of 4 lacks.
TEST(MaterialRecords, ReadTextsOfEveryLength) {
    // A text counts as read only when nothing is left over, so padding that is taken too short
    // shows up as well as an error does.
    const auto text = [](std::string_view stored) {
        reader::Rd in(qv_base::bytes_of(stored));
        const std::string value = in.str();
        return in.ok() && in.remaining() == 0 ? value : in.ok() ? "too short" : in.error()->text();
    };
    using namespace std::string_view_literals;
    // These literals need the sv suffix: without it they would end at their first zero byte. The
    // length includes the terminator, so an empty text has length 1 and one byte of padding.
    EXPECT_EQ(text("\1\0\0\0\0\0"sv), "");
    EXPECT_EQ(text("\4\0\0\0abc\0"sv), "abc");
    EXPECT_EQ(text("\5\0\0\0abcd\0\0"sv), "abcd");
    // Length 7 calls for 7 modulo 4, that is 3 bytes of padding, so four zeros follow the letters.
    // Filling up to a multiple of 4 would take only one.
    EXPECT_EQ(text("\7\0\0\0abcdef\0\0\0\0"sv), "abcdef");
    EXPECT_EQ(text("\2\0\0\0\xE9\0\0\0"sv), "é");
    // Length 0 is refused, since even an empty text has its terminator.
    EXPECT_EQ(text("\0\0\0\0"sv), "string length @0x0");
    // The length is 0x1001, or 4097, and is refused before any of the text is looked for.
    EXPECT_EQ(text("\1\x10\0\0"sv), "string length @0x0");
    EXPECT_EQ(text("\4\0\0\0abcd"sv), "string terminator @0x0");
    // The terminator is there, but the byte of padding is an x: padding has to be zero too.
    EXPECT_EQ(text("\5\0\0\0abcd\0x"sv), "string terminator @0x0");
    // Five bytes are announced and four are there. The offset is that of the text, behind its
    // length.
    EXPECT_EQ(text("\5\0\0\0abcd"sv), "read past end @0x4");
}

template <typename Record>
std::string error_of(const Bytes& bytes) {
    const auto record = Record::parse(bytes);
    return record ? "no error" : record.error().text();
}

TEST(MaterialRecords, SayWhereTheyAreWrong) {
    const ByteBuilder empty_cxf = ByteBuilder().nul_text("CXF").u32(2).u32(0).u32(0).nul_text("DNE");
    const auto irds_start = [] { return ByteBuilder().text("IRDS").u32(0).text("SSNI"); };
    // Ends at 0x2c, right behind the two numbers, so the offsets below can be counted on from
    // there.
    const auto material = [&](std::uint32_t parameters, std::uint32_t vectors) {
        return irds_start().u32(1).u32(5).u32(4).nul_text("abc").u32(4).nul_text("def").u32(parameters).u32(vectors);
    };
    EXPECT_EQ(error_of<cxf::Cxf>(empty_cxf.bytes), "no error");
    EXPECT_EQ(error_of<cxf::Cxf>({'C', 'X', 'F', 0, 2, 0}), "read past end @0x4");
    // The fourth byte of the tag must be zero, not a space.
    EXPECT_EQ(error_of<cxf::Cxf>(ByteBuilder().text("CXF ").bytes), "tag @0x0");
    EXPECT_EQ(error_of<cxf::Cxf>(ByteBuilder().nul_text("CXF").u32(3).u32(0).u32(0).bytes), "version @0x4");
    EXPECT_EQ(error_of<cxf::Cxf>(ByteBuilder(empty_cxf).u8(0).bytes), "trailing bytes @0x14");

    EXPECT_EQ(error_of<irds::Irds>(irds_start().u32(0).text("ESNI").text("PAMS").u32(0).u32(0).bytes), "no error");
    // With no substitutions no width is read either, so the additional number is already too much.
    EXPECT_EQ(error_of<irds::Irds>(irds_start().u32(0).text("ESNI").text("PAMS").u32(0).u32(0).u32(0).bytes),
              "trailing bytes @0x20");
    // No parameters, yet one vector: the two numbers contradict each other. The offset is the
    // place behind them.
    EXPECT_EQ(error_of<irds::Irds>(material(0, 1).bytes), "group nvec @0x2c");
    EXPECT_EQ(error_of<irds::Irds>(material(1, 1).u32(4).nul_text("val").u32(1).bytes), "param type @0x38");
    // The parameter wants three vectors, but its group has only one.
    EXPECT_EQ(error_of<irds::Irds>(material(1, 1).u32(4).nul_text("val").u32(2).u32(0).u32(3).bytes),
              "param count @0x40");
    EXPECT_EQ(error_of<irds::Irds>(material(0, 0).u32(0).u32(0).u32(1).bytes), "sampler header @0x38");
    const ByteBuilder sampler = material(0, 0).u32(0).u32(0).u32(0).u32(1).u32(4).nul_text("tex");
    // Each case appends to a copy, so the shared beginning stays as it is. It ends at 0x44, and
    // the type takes the reader to 0x48.
    EXPECT_EQ(error_of<irds::Irds>(ByteBuilder(sampler).u32(2).bytes), "sampler type @0x48");
    // Type 3 is accepted; then seven states are refused, since a sampler has eight.
    EXPECT_EQ(error_of<irds::Irds>(ByteBuilder(sampler).u32(3).u32(0).u32(0).u32(7).bytes),
              "sampler state count @0x54");

    ByteBuilder rdhs{notes()};
    rdhs.bytes[rdhs.size() - 12] = 1;  // the number behind the last "SRDS"
    // Only the beginning is compared, as the offset behind it depends on the length of the notes.
    EXPECT_THAT(error_of<rdhs::Rdhs>(rdhs.bytes), testing::StartsWith("SRDS not empty"));
}

TEST(MaterialRecords, SurviveDamage) {
    qv_base::expect_survives_damage(shaders(), [](std::span<const std::uint8_t> bytes) {
        return cxf::Cxf::parse({bytes.begin(), bytes.end()});
    });
    qv_base::expect_survives_damage(notes(), rdhs::Rdhs::parse);
    ByteBuilder with_substitutions{materials()};
    // One substitution of width 2, key 7 with the values 8 and 9, so that the optional end of the
    // file is damaged too.
    with_substitutions.text("PAMS").u32(0).u32(1).u32(2).u32(7).u32(8).u32(9);
    qv_base::expect_survives_damage(with_substitutions.bytes, irds::Irds::parse);
}

}  // namespace
}  // namespace qv_materials
