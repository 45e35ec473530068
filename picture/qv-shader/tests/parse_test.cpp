#include "qv-shader/parse.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "qv-base/testing/damage.hpp"
#include "qv-shader/wgsl.hpp"
#include "writers/shaders.hpp"

namespace qv_shader {
namespace {

using testing::ElementsAre;

std::vector<std::uint8_t> bytes(std::initializer_list<std::uint32_t> tokens) {
    demo::ByteBuilder out;
    for (const std::uint32_t token : tokens) out.u32(token);
    return out.bytes;
}

std::string error_of(const std::vector<std::uint8_t>& bytecode) {
    const auto shader = parse::parse(bytecode);
    return shader ? "no error" : shader.error().text();
}

constexpr std::uint32_t vs = 0xFFFE0300, ps = 0xFFFF0300, end = 0x0000FFFF;
constexpr std::uint32_t r0 = 0x800F0000, from_r0 = 0x80E40000;  // as a destination and as a source

TEST(ShaderParser, ReadsEveryFieldOfAnInstruction) {
    // mad_sat r5.xz, -r1.wzyx, c[a0.y + 7], c2 in a vertex shader, with a shift of -2
    const auto shader =
        parse::parse(bytes({vs, 0x05000004, 0x8E150005, 0x811B0001, 0xA0E42007, 0xB0550000, 0xA0E40002, end}));
    ASSERT_TRUE(shader) << shader.error().text();
    ASSERT_EQ(shader->insts.size(), 1u);
    const Inst& mad = shader->insts[0];
    EXPECT_EQ(mad.op, Op::Mad);
    EXPECT_EQ(mad.dst->reg, 5u);
    EXPECT_EQ(mad.dst->mask, 0b0101);
    EXPECT_EQ(mad.dst->shift, -2);
    EXPECT_TRUE(mad.dst->saturate);
    ASSERT_EQ(mad.srcs.size(), 3u);
    EXPECT_EQ(mad.srcs[0].modifier, SrcMod::Neg);
    EXPECT_THAT(mad.srcs[0].swizzle, ElementsAre(3, 2, 1, 0));
    EXPECT_EQ(mad.srcs[1].file, File::Const);
    EXPECT_EQ(mad.srcs[1].reg, 7u);
    EXPECT_EQ(mad.srcs[1].rel->file, File::Addr);
    EXPECT_EQ(mad.srcs[1].rel->component, 1);
    EXPECT_EQ(mad.srcs[2].reg, 2u);
}

TEST(ShaderParser, ReadsDeclarationsAndDefinitions) {
    const auto shader = parse::parse(demo::shaders::assemble(R"(ps_3_0
        def c3, 0.5, -1, 0, 2
        defi i2, 4, -5, 0, 1
        defb b1, true
        dcl_texcoord3_centroid v1.xy
        dcl vFace
        dcl_cube s4)"));
    ASSERT_TRUE(shader) << shader.error().text();
    EXPECT_TRUE(shader->pixel);
    EXPECT_EQ(shader->defs.at(0).reg, 3u);
    EXPECT_THAT(shader->defs[0].value, ElementsAre(0.5f, -1.0f, 0.0f, 2.0f));
    EXPECT_EQ(shader->defis.at(0).reg, 2u);
    EXPECT_THAT(shader->defis[0].value, ElementsAre(4, -5, 0, 1));
    EXPECT_TRUE(shader->defbs.at(0).value);
    ASSERT_EQ(shader->decls.size(), 3u);
    const auto& [texture, face, cube] = std::tie(shader->decls[0], shader->decls[1], shader->decls[2]);
    EXPECT_EQ(std::tuple(texture.file, texture.reg, texture.mask, texture.usage, texture.usage_index, texture.centroid),
              std::tuple(File::Input, 1u, 3, 5, 3, true));
    EXPECT_EQ(std::tuple(face.file, face.reg), std::tuple(File::Misc, 1u));
    EXPECT_EQ(std::tuple(cube.file, cube.reg, cube.sampler), std::tuple(File::Sampler, 4u, SamplerKind::Cube));
}

TEST(ShaderParser, TakesTheLastConstantTable) {
    const auto comment = [](const std::vector<std::uint8_t>& shader) {
        return std::vector(shader.begin() + 4, shader.end() - 4);
    };
    demo::ByteBuilder bytecode;
    bytecode.append(bytes({vs}));
    bytecode.append(comment(demo::shaders::assemble("vs_3_0", {{"Old", "c9"}})));
    bytecode.append(comment(demo::shaders::assemble("vs_3_0", {{"TransViewProj", "c0", 4}, {"tex", "s2"}})));
    bytecode.u32(0x0001FFFE).text("note").u32(end);

    const auto shader = parse::parse(bytecode.bytes);
    ASSERT_TRUE(shader) << shader.error().text();
    ASSERT_EQ(shader->ctab.size(), 2u);
    const auto& [matrix, texture] = std::tie(shader->ctab[0], shader->ctab[1]);
    EXPECT_EQ(std::tuple(matrix.name, matrix.set, matrix.index, matrix.count), std::tuple("TransViewProj", 2, 0, 4));
    EXPECT_EQ(std::tuple(texture.name, texture.set, texture.index, texture.count), std::tuple("tex", 3, 2, 1));
}

TEST(ShaderParser, SaysWhatIsWrong) {
    constexpr std::uint32_t rep = 0x01000026, i0 = 0xF0E40000, if_b0 = 0x01000028, b0 = 0xE0E40800;
    const struct {
        std::vector<std::uint8_t> bytecode;
        const char* error;
    } cases[] = {
        {{}, "truncated bytecode"},
        {bytes({vs}), "truncated bytecode"},
        {bytes({vs, 0x02000001, r0, from_r0}), "truncated bytecode"},          // no end
        {bytes({vs, 0x02000001, r0}), "truncated bytecode"},                   // mov with half its operands
        {bytes({vs, 0x0005FFFE, end}), "truncated bytecode"},                  // a comment that is too long
        {bytes({vs, 0x0100001F, 0x80000000, end}), "truncated bytecode"},      // dcl without a register
        {bytes({vs, 0x02000001, r0, 0xA0E42000, end}), "truncated bytecode"},  // no address token
        {bytes({vs, 0x1000002C, end}), "truncated bytecode"},                  // a predicate is missing
        {bytes({0xFFFF0104, end}), "unsupported version token 0xffff0104"},
        {bytes({0xFFFD0300, end}), "unsupported version token 0xfffd0300"},
        {bytes({0xFFFF0200, 0x0000FFFD, end}), "unknown opcode 65533"},
        {bytes({ps, 0x00000050, end}), "unknown opcode 80"},
        {bytes({ps, 0x0200001F, 0x88000000, 0xA00F0800, end}), "bad operand: sampler type"},
        {bytes({ps, 0x02000051, 0xA00F0000, 0, end}), "bad operand: def"},
        {bytes({ps, 0x02000001, r0, from_r0 | 14 << 24, end}), "bad operand: source modifier"},
        {bytes({ps, 0x13000001, r0, from_r0, 0xBFE41000, end}), "bad operand: predicate modifier"},
        {bytes({ps, 0x0002FFFE, 0x42415443, 0, end}), "bad operand: CTAB"},
        {bytes({ps, rep, i0, 0x0000002A, end}), "bad control-flow nesting: else without if"},
        {bytes({ps, rep, i0, 0x0000002B, end}), "bad control-flow nesting: unmatched end"},
        {bytes({ps, if_b0, b0, 0x0000002C, end}), "bad control-flow nesting: break outside loop"},
        {bytes({ps, if_b0, b0, end}), "bad control-flow nesting: unterminated block"},
        {bytes({ps, rep, i0, if_b0, b0, 0x0000002C, 0x0000002B, 0x00000027, end}), "no error"},
        {bytes({0xFFFF0200, end}), "no error"},
        {bytes({ps, 0x00000001, end}), "no error"},  // a mov without any operand is left to the writer
    };
    for (const auto& [bytecode, error] : cases) EXPECT_EQ(error_of(bytecode), error);
}

TEST(ShaderParser, FindsShadersInsideOtherData) {
    const auto shader = bytes({ps, 0x02000001, r0, from_r0, end});
    demo::ByteBuilder data;
    data.u8(7).u32(static_cast<std::uint32_t>(shader.size())).append(shader);
    data.u32(1000).append(shader);  // a size that reaches past the end
    const auto found = parse::scan(data.bytes);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].offset, 5u);
    EXPECT_THAT(found[0].bytecode, testing::ElementsAreArray(shader));
}

TEST(ShaderParser, SurvivesDamage) {
    const auto shader = demo::shaders::assemble(R"(vs_3_0
        def c9, 1, 2, 3, 4
        dcl_position v0
        dcl_position o0
        mova a0.x, v0.x
        rep i0
         if_lt v0.x, c9.x
          mad_sat r0.xy, v0, c[a0.x + 2], -r0_abs
         else
          break_ge r0.x, c9.y
         endif
        endrep
        mov o0, r0)",
                                                {{"Trans", "c0", 4}, {"ViewProj", "c4", 4}});
    // What was read has to be safe to translate, too.
    qv_base::expect_survives_damage(shader, [](std::span<const std::uint8_t> bytecode) {
        const auto parsed = parse::parse(bytecode);
        return parsed && (wgsl::translate(*parsed) || parsed);
    });
}

}  // namespace
}  // namespace qv_shader
