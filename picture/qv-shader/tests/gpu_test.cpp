#include "qv-gpu/tests/gpu_fixture.hpp"
#include "qv-shader/parse.hpp"
#include "qv-shader/wgsl.hpp"
#include "writers/shaders.hpp"

namespace qv_shader {
namespace {

using TranslatedShaders = GpuTest;

// The GPU layer has to take whatever the writer writes, also numbers and sums that only the game's data would hold.
TEST_F(TranslatedShaders, AreAcceptedByTheGpu) {
    const char* const shaders[] = {
        R"(vs_3_0
        def c9, 0.5, 1, -2, 0.00001
        dcl_position v0
        dcl_texcoord v2
        dcl_2d s0
        dcl_position o0
        dcl_texcoord3 o1
        dcl_color1 o5
        dcl_psize o6
        mova a0.x, v2.x
        mov o0, v0
        mul o1, c[a0.x + 4], c9
        texldl o5, v2, s0
        mov o6.x, v2.x)",

        R"(ps_3_0
        def c0, 0, inf, nan, -inf
        def c1, 1e-40, 3.4e38, -0, 1
        defi i0, 3, -2147483648, 2147483647, 0
        dcl_texcoord_centroid v0
        dcl_texcoord1 v1
        dcl vPos
        dcl vFace
        dcl_2d s0
        dcl_cube s1
        dcl_volume s2
        rcp r0, c0.x
        rsq r1, c0.x
        log r2, c0.x
        mul r3, c1.y, c1.y
        pow r4, c0.x, c1
        nrm r5, c0
        sincos r6.xy, v0.x
        mov r7, c0
        rep i0
         add r7, r7, r6
         break_gt r7.x, c1.w
        endrep
        rep i1
         if b0
          texld r8, v0, s0
          texldb r8, r8, s1
          texldp r8, r8, s2
          texldd r8, r8, s0, v0, v1
         else
          if_ne v1.x, c5.x
           dsx r8, v0
           dsy r9, v0
          endif
         endif
        endrep
        texkill r8
        cmp r0, r0, vPos, vFace
        dp2add r1, r1, r2, r3
        lrp r2, r4, r5, r6
        frc r3, r7_bx2
        slt r4, r8, r9
        sge r5, 1-r8, -r9_abs
        min r0, r0, r1
        max r0, r0, r2
        mad_sat oC0, r0, r3, r4
        mov oC1.xy, i0
        mov oC2, b3
        mov oDepth.x, r5.x)",
    };
    for (const char* assembly : shaders) {
        const auto shader = parse::parse(demo::shaders::assemble(assembly));
        ASSERT_TRUE(shader) << shader.error().text();
        const auto translated = wgsl::translate(*shader);
        ASSERT_TRUE(translated) << translated.error();
        const auto module = device.create_shader_module("translated", translated->wgsl);
        EXPECT_TRUE(module) << module.error().text << "\n" << translated->wgsl;
    }
}

// What is normalised by hand, raised to the power of 0 or divided may be 0.
TEST_F(TranslatedShaders, ComputeNumbersFromZeros) {
    const auto shader = parse::parse(demo::shaders::assemble(R"(ps_3_0
        rsq r0, c0.x
        mul oC0.x, r0, c0
        log r0, c0.x
        mul r0, r0, c0
        exp oC0.y, r0.x
        rcp r0, c0.x
        mul oC0.z, r0, c0
        pow oC0.w, c0.x, c0.x)"));
    const auto corners = device.create_shader_module("corners", full_screen);
    const auto pixel = device.create_shader_module("zeros", wgsl::translate(shader.value()).value().wgsl);
    using enum qv_gpu::TextureUsage;
    const auto format = qv_gpu::TextureFormat::Rgba32Float;
    const auto pipeline = device.create_render_pipeline({.label = "zeros",
                                                         .vertex = {&*corners},
                                                         .fragment = qv_gpu::ShaderEntry{&*pixel},
                                                         .targets = {{.format = format}}});
    const qv_gpu::Texture target =
        device.create_texture({.label = "target", .format = format, .usage = RenderTarget | CopySource});
    const qv_gpu::Buffer zeros =
        device.create_buffer({.label = "zeros", .usage = qv_gpu::BufferUsage::Uniform, .size = 224 * 16});
    draw({.label = "zeros", .colors = {{&target.view(), qv_gpu::Color{}}}}, *pipeline, {{0, &zeros}});
    EXPECT_EQ(floats_of(target), (std::vector<float>{0, 1, 0, 1}));
}

// As deep as the writer goes, the GPU layer has to follow.
TEST_F(TranslatedShaders, MayHaveDeepBlocks) {
    std::string assembly = "ps_3_0\n";
    for (int i = 0; i < 48; ++i) assembly += "if b0\n";
    for (int i = 0; i < 48; ++i) assembly += "endif\n";
    const auto translated = wgsl::translate(parse::parse(demo::shaders::assemble(assembly + "mov oC0, r0")).value());
    ASSERT_TRUE(translated) << translated.error();
    const auto module = device.create_shader_module("deep", translated->wgsl);
    EXPECT_TRUE(module) << module.error().text;
}

}  // namespace
}  // namespace qv_shader
