#include "qv-shader/wgsl.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "qv-shader/body.hpp"
#include "qv-shader/parse.hpp"
#include "writers/shaders.hpp"

namespace qv_shader {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

Shader shader_of(std::string_view assembly) {
    return parse::parse(demo::shaders::assemble(assembly)).value();
}

// The lines that an instruction becomes, each without its indentation.
std::string lines_of(const std::string& declarations, const std::string& instructions) {
    const auto body = wgsl::write_body(shader_of(declarations + "\n" + instructions));
    if (!body) return "error " + body.error();
    std::string lines;
    bool at_start = true;
    for (const char c : body->text) {
        if (at_start && c == ' ') continue;
        at_start = c == '\n';
        lines += c;
    }
    return lines;
}

std::string error_of(const Shader& shader) {
    const auto translated = wgsl::translate(shader);
    return translated ? "no error" : translated.error();
}

TEST(WgslInstructions, AreWrittenOneByOne) {
    const std::string declarations = R"(ps_3_0
        def c3, 1, 2, 3, 4
        defi i1, 3, 0, 0, 0
        defb b1, true
        dcl vPos
        dcl vFace
        dcl_texcoord v0
        dcl_2d s0
        dcl_cube s2
        dcl_volume s3)";
    const std::pair<const char*, const char*> cases[] = {
        {"mov r0, r1", "r0 = r1;\n"},
        {"mov oC0, -v0.wzyx", "oc0 = (-inp.v0.wzyx);\n"},
        {"add r0, r1, c4", "r0 = (r1 + cf[4]);\n"},
        {"sub r0, r1, c3", "r0 = (r1 - c3);\n"},
        {"mad r0, r1, r2, r3", "r0 = (r1 * r2 + r3);\n"},
        {"mul r0, r1, r2", "r0 = (r1 * r2);\n"},
        {"rcp r0, r1.w", "r0 = vec4<f32>(clamp(1.0 / r1.wwww.x, -3.4e38, 3.4e38));\n"},
        {"rsq r0, r1.x", "r0 = vec4<f32>(min(inverseSqrt(abs(r1.xxxx.x)), 3.4e38));\n"},
        {"dp3 r0, r1, r2", "r0 = vec4<f32>(dot(r1.xyz, r2.xyz));\n"},
        {"dp4 r0, r1, r2", "r0 = vec4<f32>(dot(r1, r2));\n"},
        {"min r0, r1, r2", "r0 = min(r1, r2);\n"},
        {"max r0, r1, r2", "r0 = max(r1, r2);\n"},
        {"slt r0, r1, r2", "r0 = select(vec4<f32>(0.0), vec4<f32>(1.0), r1 < r2);\n"},
        {"sge r0, r1, r2", "r0 = select(vec4<f32>(0.0), vec4<f32>(1.0), r1 >= r2);\n"},
        {"exp r0, r1", "r0 = vec4<f32>(exp2(r1.x));\n"},
        {"log r0, r1", "r0 = vec4<f32>(max(log2(abs(r1.x)), -3.4e38));\n"},
        {"lrp r0, r1, r2, r3", "r0 = (r1 * (r2 - r3) + r3);\n"},
        {"frc r0, r1", "r0 = fract(r1);\n"},
        {"pow r0, r1, r2", "r0 = vec4<f32>(exp2(r2.x * max(log2(abs(r1.x)), -3.4e38)));\n"},
        {"abs r0, r1", "r0 = abs(r1);\n"},
        {"nrm r0, r1",
         "let t1 = r1;\n"
         "r0 = select(t1 * inverseSqrt(dot(t1.xyz, t1.xyz)), vec4<f32>(0.0), dot(t1.xyz, t1.xyz) == 0.0);\n"},
        {"sincos r0, r1.y", "let t1 = r1.yyyy.x;\nr0 = vec4<f32>(cos(t1), sin(t1), 0.0, 0.0);\n"},
        {"cmp r0, r1, r2, r3", "r0 = select(r3, r2, r1 >= vec4<f32>(0.0));\n"},
        {"dp2add r0, r1, r2, r3", "r0 = vec4<f32>(dot(r1.xy, r2.xy) + r3.x);\n"},
        {"dsx r0, r1", "r0 = dpdx(r1);\n"},
        {"dsy r0, r1", "r0 = dpdy(r1);\n"},

        {"mov r0, c[a0.y + 5]", "r0 = cr(a0.y + 5i);\n"},
        {"mov r0, i1", "r0 = vec4<f32>(i1);\n"},
        {"mov r0, i2.x", "r0 = vec4<f32>(ci[2]).xxxx;\n"},
        {"mov r0, b1", "r0 = vec4<f32>(f32(true));\n"},
        {"mov r0, b6", "r0 = vec4<f32>(f32((cb[1][2] != 0u)));\n"},
        {"mov r0, vPos", "r0 = inp.vpos;\n"},
        {"mov r0, vFace", "r0 = vec4<f32>(inp.vface);\n"},

        {"mov r0, r1_bias", "r0 = (r1 - vec4<f32>(0.5));\n"},
        {"mov r0, -r1_bias", "r0 = (-(r1 - vec4<f32>(0.5)));\n"},
        {"mov r0, r1_bx2", "r0 = ((r1 - vec4<f32>(0.5)) * 2.0);\n"},
        {"mov r0, -r1_bx2", "r0 = (-((r1 - vec4<f32>(0.5)) * 2.0));\n"},
        {"mov r0, 1-r1", "r0 = (vec4<f32>(1.0) - r1);\n"},
        {"mov r0, r1_x2", "r0 = (r1 * 2.0);\n"},
        {"mov r0, -r1_x2", "r0 = (-(r1 * 2.0));\n"},
        {"mov r0, r1_abs.x", "r0 = abs(r1.xxxx);\n"},
        {"mov r0, -r1_abs", "r0 = (-abs(r1));\n"},

        {"mov_sat oC0, r1", "oc0 = saturate(r1);\n"},
        {"mov r0.xz, c3", "let t1 = c3;\nr0.x = t1.x;\nr0.z = t1.z;\n"},
        {"mov oDepth.x, r1", "depth = (r1).x;\n"},
        {"mov oDepth.y, r1", ""},

        {"texld r0, v0, s0", "let t1 = inp.v0;\nr0 = textureSample(tex_s0, smp_s0, t1.xy);\n"},
        {"texld r0, r3, s2", "let t1 = r3;\nr0 = textureSample(tex_s2, smp_s2, t1.xyz);\n"},
        {"texldp r0, r3, s3", "let t1 = r3;\nr0 = textureSample(tex_s3, smp_s3, t1.xyz / t1.w);\n"},
        {"texldb r0, r3, s0", "let t1 = r3;\nr0 = textureSampleBias(tex_s0, smp_s0, t1.xy, t1.w);\n"},
        {"texldl r0, r3, s0", "let t1 = r3;\nr0 = textureSampleLevel(tex_s0, smp_s0, t1.xy, t1.w);\n"},
        {"texldd r0, r3, s0, r1, r2", "let t1 = r3;\nr0 = textureSampleGrad(tex_s0, smp_s0, t1.xy, r1.xy, r2.xy);\n"},
        {"texkill r0", "let t1 = r0;\nif (t1.x < 0.0 || t1.y < 0.0 || t1.z < 0.0) { discard; }\n"},
        {"texkill r0.yw", "let t1 = r0;\nif (t1.y < 0.0) { discard; }\n"},

        {"if b1\nelse\nendif", "if (true) {\n} else {\n}\n"},
        {"if b2\nendif", "if ((cb[0][2] != 0u)) {\n}\n"},
        {"if_gt r0.x, r1.y\nendif", "if (r0.xxxx.x > r1.yyyy.x) {\n}\n"},
        {"if_eq r0, r1\nendif", "if (r0.x == r1.x) {\n}\n"},
        {"if_ge r0, r1\nendif", "if (r0.x >= r1.x) {\n}\n"},
        {"if_lt r0, r1\nendif", "if (r0.x < r1.x) {\n}\n"},
        {"if_ne r0, r1\nendif", "if (r0.x != r1.x) {\n}\n"},
        {"if_le r0, r1\nendif", "if (r0.x <= r1.x) {\n}\n"},
        {"rep i1\nmov r0.x, r1\nbreak\nendrep",
         "for (var k1: i32 = 0; k1 < i1.x; k1++) {\nlet t2 = r1;\nr0.x = t2.x;\nbreak;\n}\n"},
        {"rep i4\nbreak_ge r0, r1\nendrep",
         "for (var k1: i32 = 0; k1 < ci[4].x; k1++) {\nif (r0.x >= r1.x) { break; }\n}\n"},
    };
    for (const auto& [instruction, lines] : cases) EXPECT_EQ(lines_of(declarations, instruction), lines) << instruction;
}

TEST(WgslInstructions, OfVertexShadersHaveAnAddressRegister) {
    EXPECT_EQ(lines_of("vs_3_0", "mova a0.x, c2.x"),
              "let t1 = vec4<i32>(floor(cf[2].xxxx + vec4<f32>(0.5)));\na0.x = t1.x;\n");
    EXPECT_EQ(lines_of("vs_3_0", "mov o3, c230"), "o3 = cf[230];\n");
}

// Two modules as a whole, so that nothing can hide between the pieces.
TEST(WgslModule, OfAVertexShader) {
    const auto translated = wgsl::translate(shader_of(R"(vs_3_0
        def c9, 0.5, 1, -2, 0.00001
        dcl_position v0
        dcl_texcoord v2
        dcl_position o0
        dcl_texcoord3 o1
        dcl_psize o2
        dcl_color1 o5
        mova a0.x, v2.x
        mov o0, v0
        mul o1, c[a0.x + 4], c9
        mov o5, r3)"));
    ASSERT_TRUE(translated) << translated.error();
    EXPECT_EQ(translated->wgsl, R"(@group(0) @binding(0) var<uniform> cf: array<vec4<f32>, 256>;
var<private> c9 = vec4<f32>(0.5, 1.0, -2.0, 1.0e-5);
fn cr(i: i32) -> vec4<f32> {
  if (i < 0 || i >= 256) { return vec4<f32>(0.0); }
  if (i == 9) { return c9; }
  return cf[i];
}
struct In {
  v0: vec4<f32>,
  v2: vec4<f32>,
}
struct Res {
  o0: vec4<f32>,
  o1: vec4<f32>,
  o5: vec4<f32>,
}
fn sm3_main(inp: In) -> Res {
  var r3 = vec4<f32>();
  var a0 = vec4<i32>();
  var o0: vec4<f32>;
  var o1: vec4<f32>;
  var o5: vec4<f32>;
  let t1 = vec4<i32>(floor(inp.v2.xxxx + vec4<f32>(0.5)));
  a0.x = t1.x;
  o0 = inp.v0;
  o1 = (cr(a0.x + 4i) * c9);
  o5 = r3;
  var res: Res;
  res.o0 = o0;
  res.o1 = o1;
  res.o5 = o5;
  return res;
}
struct VsIn {
  @location(0) v0: vec4<f32>,
  @location(2) v2: vec4<f32>,
}
struct VsOut {
  @builtin(position) o0: vec4<f32>,
  @location(5) o1: vec4<f32>,
  @location(1) o5: vec4<f32>,
}
@vertex fn vs_main(a: VsIn) -> VsOut {
  var b: In;
  b.v0 = a.v0;
  b.v2 = a.v2;
  let r = sm3_main(b);
  var out: VsOut;
  out.o0 = r.o0;
  out.o1 = r.o1;
  out.o5 = r.o5;
  return out;
}
)");
    const ShaderInfo& info = translated->info;
    EXPECT_FALSE(info.pixel);
    EXPECT_TRUE(info.uses_cf);
    ASSERT_EQ(info.outputs.size(), 3u);
    EXPECT_EQ(info.outputs[0].location, std::nullopt);
    EXPECT_EQ(info.outputs[1].location, 5u);
}

TEST(WgslModule, OfAPixelShader) {
    const auto translated = wgsl::translate(shader_of(R"(ps_3_0
        defi i0, 4, -5, 0, 1
        dcl_texcoord_centroid v0
        dcl_normal v3
        dcl vPos
        dcl vFace
        dcl_2d s0
        dcl_cube s3
        mov r1, vPos
        if b0
         texld r1, v0, s0
        endif
        mul oC2, r1, vFace
        mov oC0, r1
        mov oDepth, v3)"));
    ASSERT_TRUE(translated) << translated.error();
    EXPECT_EQ(translated->wgsl, R"(diagnostic(off, derivative_uniformity);
@group(0) @binding(2) var<uniform> cb: array<vec4<u32>, 8>;
@group(1) @binding(0) var tex_s0: texture_2d<f32>;
@group(1) @binding(32) var smp_s0: sampler;
@group(1) @binding(3) var tex_s3: texture_cube<f32>;
@group(1) @binding(35) var smp_s3: sampler;
const i0 = vec4<i32>(4, -5, 0, 1);
struct In {
  v0: vec4<f32>,
  v3: vec4<f32>,
  vpos: vec4<f32>,
  vface: f32,
}
struct Res {
  oc0: vec4<f32>,
  oc2: vec4<f32>,
  depth: f32,
}
fn sm3_main(inp: In) -> Res {
  var r1 = vec4<f32>();
  var oc0: vec4<f32>;
  var oc2: vec4<f32>;
  var depth: f32;
  r1 = inp.vpos;
  if ((cb[0][0] != 0u)) {
    let t1 = inp.v0;
    r1 = textureSample(tex_s0, smp_s0, t1.xy);
  }
  oc2 = (r1 * vec4<f32>(inp.vface));
  oc0 = r1;
  depth = (inp.v3).x;
  var res: Res;
  res.oc0 = oc0;
  res.oc2 = oc2;
  res.depth = depth;
  return res;
}
struct PsIn {
  @builtin(position) frag: vec4<f32>,
  @builtin(front_facing) front: bool,
  @location(2) @interpolate(perspective, centroid) v0: vec4<f32>,
  @location(13) v3: vec4<f32>,
}
struct PsOut {
  @location(0) oc0: vec4<f32>,
  @location(2) oc2: vec4<f32>,
  @builtin(frag_depth) depth: f32,
}
@fragment fn fs_main(a: PsIn) -> PsOut {
  var b: In;
  b.v0 = a.v0;
  b.v3 = a.v3;
  b.vpos = vec4<f32>(a.frag.xy - vec2<f32>(0.5), a.frag.z, a.frag.w);
  b.vface = select(-1.0, 1.0, a.front);
  let r = sm3_main(b);
  var out: PsOut;
  out.oc0 = r.oc0;
  out.oc2 = r.oc2;
  out.depth = r.depth;
  return out;
}
)");
    const ShaderInfo& info = translated->info;
    EXPECT_THAT(info.color_outputs, ElementsAre(0, 2));
    EXPECT_THAT(info.in_fields, ElementsAre("v0", "v3", "vpos", "vface"));
    EXPECT_TRUE(info.writes_depth && info.uses_cb && !info.uses_cf && !info.uses_ci);
    ASSERT_EQ(info.samplers.size(), 2u);
    EXPECT_EQ(info.samplers[1].texture_binding, 3u);
    EXPECT_EQ(info.samplers[1].sampler_binding, 35u);
}

TEST(WgslModule, BindsTexturesOfVertexShadersElsewhere) {
    const auto translated = wgsl::translate(shader_of(R"(vs_3_0
        dcl_position v0
        dcl_position o0
        dcl_2d s0
        texldl o0, v0, s0)"));
    ASSERT_TRUE(translated) << translated.error();
    EXPECT_THAT(translated->wgsl, HasSubstr("@group(1) @binding(16) var tex_s0: texture_2d<f32>;\n"
                                            "@group(1) @binding(48) var smp_s0: sampler;\n"));
}

TEST(WgslModule, ExposesItsTemporaryRegistersWhenAsked) {
    const Shader shader = shader_of("ps_3_0\nmov r2, c0\nmov r1, r2\nmov oC0, r1");
    const auto translated = wgsl::translate_with(shader, true);
    ASSERT_TRUE(translated) << translated.error();
    EXPECT_THAT(translated->info.res_fields, ElementsAre("oc0", "r1", "r2"));
    EXPECT_THAT(translated->wgsl, HasSubstr("  res.r1 = r1;\n  res.r2 = r2;\n"));
    EXPECT_THAT(translated->wgsl, Not(HasSubstr("out.r1")));
}

TEST(Wgsl, NamesWhatItCannotTranslate) {
    const std::pair<const char*, const char*> cases[] = {
        {"ps_3_0\nnop\nmov oC0, r0", "op:nop"},
        {"ps_3_0\nlit oC0, r0", "op:lit"},
        {"ps_3_0\nmov o0, r0", "dst-file:Output"},
        {"ps_3_0\nmov r0, o0", "src-file:Output"},
        {"ps_3_0\nmov a0, r0", "dst-file:Addr"},
        {"ps_3_0\nmov oC0, c230", "const-index"},
        {"ps_3_0\ntexld oC0, r0, s1", "undeclared-sampler"},
        {"ps_3_0\ndcl_2d s1\ntexld oC0, r0", "operands"},
        {"ps_3_0\nadd oC0, r0", "operands"},
        {"ps_3_0\nif r0\nendif\nmov oC0, r0", "if-source"},
        {"ps_3_0\nmov r0, r1", "no-output"},
        {"ps_3_0\ndcl_position v0\nmov oC0, v0", "ps-input-usage:0.0"},
        {"ps_3_0\ndcl_texcoord10 v0\nmov oC0, v0", "ps-input-usage:5.10"},
        {"vs_3_0\ndcl_texcoord o0\nmov o0, r0", "vs-no-position"},
        {"vs_3_0\ndcl_position1 o0\nmov o0, r0", "vs-output-usage:0.1"},
        {"vs_3_0\ndcl_2d s0\ntexld r0, r1, s0", "vs-implicit-lod"},
        {"vs_3_0\ndcl_position o0\nmov oC0, r0", "dst-file:ColorOut"},
    };
    for (const auto& [assembly, error] : cases) EXPECT_EQ(error_of(shader_of(assembly)), error) << assembly;

    // What the game's own assembler would not write either.
    const Shader valid = shader_of("ps_3_0\ndcl_2d s0\nif_lt r0, r1\nendif\nmov r0, r1\ntexld oC0, r0, s0");
    EXPECT_EQ(error_of(valid), "no error");
    const std::pair<void (*)(Shader&), const char*> damages[] = {
        {[](Shader& shader) { shader.major = 2; }, "version:2.0"},
        {[](Shader& shader) { shader.insts[2].pred = Src{}; }, "predicated"},
        {[](Shader& shader) { shader.insts[2].dst->shift = 1; }, "dst-shift"},
        {[](Shader& shader) { shader.insts[2].dst->rel = RelAddr{}; }, "dst-rel"},
        {[](Shader& shader) { shader.insts[2].dst.reset(); }, "missing destination"},
        {[](Shader& shader) { shader.insts[2].srcs[0].file = static_cast<File>(16); }, "src-file:Other(16)"},
        {[](Shader& shader) { shader.insts[2].srcs[0].modifier = SrcMod::Dz; }, "src-mod:Dz"},
        {[](Shader& shader) { shader.insts[2].srcs[0].rel = RelAddr{}; }, "rel-addressing"},
        {[](Shader& shader) { shader.insts[2].srcs[0] = {.reg = 2, .file = File::Misc}; }, "src-file:Misc"},
        {[](Shader& shader) { shader.insts[0].ctrl = 7; }, "comparison"},
        {[](Shader& shader) { shader.insts[3].ctrl = 3; }, "texld-flags"},
        {[](Shader& shader) { shader.insts[3].op = Op::TexLdD; }, "operands"},
        {[](Shader& shader) { shader.insts[2] = {.op = Op::TexKill}; }, "texkill operand"},
        {[](Shader& shader) { shader.insts.insert(shader.insts.begin(), 60, shader.insts[0]); }, "nesting"},
    };
    for (const auto& [damage, error] : damages) {
        Shader shader = valid;
        damage(shader);
        EXPECT_EQ(error_of(shader), error);
    }
}

TEST(Wgsl, WritesNumbersThatReadBackTheSame) {
    const std::pair<float, const char*> cases[] = {
        {1.0f, "1.0"},
        {0.5f, "0.5"},
        {-2.25f, "-2.25"},
        {0.0f, "0.0"},
        {-0.0f, "-0.0"},
        {1e-4f, "0.0001"},
        {1e-5f, "1.0e-5"},
        {1e16f, "1.0e16"},
        {2.5e16f, "2.5e16"},
        {0.1f, "0.1"},
        {std::numeric_limits<float>::infinity(), "bitcast<f32>(0x7f800000u)"},
        {std::numeric_limits<float>::denorm_min(), "bitcast<f32>(0x00000001u)"},
    };
    for (const auto& [value, text] : cases) EXPECT_EQ(wgsl::float_lit(value), text);
}

}  // namespace
}  // namespace qv_shader
