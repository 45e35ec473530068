/*
 * Pins the fixed tables that turn a material's pass into GPU state. A key is looked up as a Pass,
 * separately for the main view and for reflections, and the Pass then yields its order, name and
 * PassState: depth bias, write masks, alpha test and blend. No device is needed, as only plain
 * values are compared.
 */
#include "qv-scene/state.hpp"

#include <gtest/gtest.h>

#include "qv-materials/passes.hpp"

namespace qv_scene {
namespace {

using qv_materials::passes::pass_key;

TEST(Pass, IsFoundByItsKeyInEachView) {
    EXPECT_EQ(Pass::from_key(pass_key("opaque")), Pass::Opaque);
    EXPECT_EQ(Pass::from_key(pass_key("alphatest_reflection")), Pass::AlphaTestReflection);
    EXPECT_EQ(Pass::from_key(pass_key("opaque_far")), std::nullopt);
    // The same key leads to a different pass in each view, and a key may exist in only one of
    // them. Names therefore repeat between views: "opaque_far" is a reflected pass that from_key
    // doesn't find.
    EXPECT_EQ(Pass::from_key_reflection(pass_key("opaque")), Pass::ReflectedOpaque);
    EXPECT_EQ(Pass::from_key_reflection(pass_key("default")), Pass::ReflectedDefault);
    EXPECT_EQ(Pass::from_key_reflection(pass_key("alpha")), std::nullopt);
    EXPECT_EQ(Pass::from_key(pass_key("unlit")), std::nullopt);
    EXPECT_EQ(Pass(Pass::ShadowAlphaTest).order(), 13);
    EXPECT_EQ(Pass(Pass::ReflectedOpaqueFar).order(), 17);
    EXPECT_EQ(Pass(Pass::ReflectedOpaqueFar).name(), "opaque_far");
}

TEST(PassState, MovesDepthInStepsOfTheDepthBuffer) {
    const auto bias = [](Pass pass) { return pass.state().bias(); };
    EXPECT_EQ(bias(Pass::PreZed), (DepthBias{17, 0, 0}));
    EXPECT_EQ(bias(Pass::Opaque), (DepthBias{0, 0, 0}));
    // Decals get a negative bias, which lowers their depth, while PreZed gets a positive one. The
    // values are whole steps, so they are compared exactly.
    for (const Pass decal : {Pass::DecalAlphaBlend, Pass::DecalAdd, Pass::DecalMul, Pass::DecalAlphaTest}) {
        EXPECT_EQ(bias(decal), (DepthBias{-1678, 0, 0}));
    }
    EXPECT_EQ(bias(Pass::ShadowOpaque), (DepthBias{0, 2.5f, 0}));
}

TEST(PassState, WritesOnlyWhatItsShaderWrites) {
    using qv_gpu::Channels;
    const PassState decal = Pass(Pass::DecalAdd).state();
    EXPECT_EQ(decal.write_mask(0, true), Channels::Rgb);
    EXPECT_EQ(decal.write_mask(1, true), Channels::None);
    EXPECT_EQ(decal.write_mask(5, true), Channels::Rgb);  // as the third target
    // The second argument overrides the state: a target the shader doesn't write gets no channels,
    // even where the pass would allow them.
    EXPECT_EQ(decal.write_mask(0, false), Channels::None);
}

TEST(PassState, TestsAlphaOnlyInTheVariant) {
    const Pass pass = Pass::AlphaTest;
    // The pass alone has no threshold; asking for the variant adds 127 and still writes the colour
    // channels.
    EXPECT_EQ(pass.state().alpha_test, std::nullopt);
    EXPECT_EQ(pass.state_with(true).alpha_test, 127);
    EXPECT_EQ(pass.state_with(true).write_mask(0, true), qv_gpu::Channels::Rgb);
}

TEST(D3dBlend, BecomesABlendOfTheGpu) {
    using enum qv_gpu::BlendFactor;
    using enum qv_gpu::BlendOperation;
    // The index is the Direct3D 9 blend code, from 1 for zero to 11 for saturated source alpha.
    // Codes outside that range, here 0 and 12, fall back to One, just as unknown operations below
    // fall back to Add.
    const qv_gpu::BlendFactor factors[] = {One,
                                           Zero,
                                           One,
                                           Source,
                                           OneMinusSource,
                                           SourceAlpha,
                                           OneMinusSourceAlpha,
                                           TargetAlpha,
                                           OneMinusTargetAlpha,
                                           Target,
                                           OneMinusTarget,
                                           SourceAlphaSaturated,
                                           One};
    for (std::uint32_t code = 0; code < std::size(factors); ++code) {
        EXPECT_EQ((D3dBlend{.src = code}.to_gpu().color.source), factors[code]) << code;
    }
    const qv_gpu::BlendOperation operations[] = {Add, Add, Subtract, ReverseSubtract, Min, Max, Add};
    for (std::uint32_t code = 0; code < std::size(operations); ++code) {
        EXPECT_EQ((D3dBlend{.op = code}.to_gpu().alpha.operation), operations[code]) << code;
    }
    const qv_gpu::Blend posh = Pass(Pass::PoshAlpha).state().blend->to_gpu();
    EXPECT_EQ(posh, (qv_gpu::Blend{{SourceAlpha, OneMinusSourceAlpha, Add}, {One, Zero, Add}}));
}

}  // namespace
}  // namespace qv_scene
