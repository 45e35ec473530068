/*
 * Looks up render passes by the key of their name, gives each pass its fixed render state, and
 * translates that state's Direct3D 9 codes into qv_gpu values. from_key() and
 * from_key_reflection() search one name table over separate ranges of ids. state_with() fills a
 * PassState for a pass, and write_mask(), bias() and D3dBlend::to_gpu() convert its parts.
 */
#include "qv-scene/state.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/numbers.hpp"
#include "qv-materials/passes.hpp"

namespace qv_scene {

namespace {

// Indexed by Pass::Id, so the order has to follow the enum. "opaque" and "skydome" stand here
// twice, for different ids. A missing string would still compile and leave an empty name at the
// end.
constexpr std::string_view names[Pass::count] = {
    "pre_zed",
    "opaque",
    "decal_alphablend",
    "decal_add",
    "decal_mul",
    "decal_alphatest",
    "opaquebackdrop",
    "alphatest",
    "skydome",
    "posh_alpha",
    "alpha",
    "corona",
    "shadow_opaque",
    "shadow_alphatest",
    "opaque_reflection",
    "alphatest_reflection",
    "opaque",
    "opaque_far",
    "skydome",
    "default",
};

// `last` is included. The first match wins, so a range must not hold the same name twice.
std::optional<Pass> find(std::uint32_t key, Pass::Id first, Pass::Id last) {
    for (int id = first; id <= last; ++id) {
        if (qv_materials::passes::pass_key(names[id]) == key) return static_cast<Pass::Id>(id);
    }
    return std::nullopt;
}

// Factors and operations of Direct3D 9.
enum : std::uint32_t { zero = 1, one = 2, src_color = 3, src_alpha = 5, inv_src_alpha = 6 };
enum : std::uint32_t { add = 1 };

constexpr D3dBlend blend(std::uint32_t src, std::uint32_t dst) {
    return {.separate_alpha = false, .src = src, .dst = dst, .op = add};
}
constexpr D3dBlend blend(std::uint32_t src, std::uint32_t dst, std::uint32_t alpha_src, std::uint32_t alpha_dst) {
    return {.separate_alpha = true,
            .alpha_src = alpha_src,
            .alpha_dst = alpha_dst,
            .alpha_op = add,
            .src = src,
            .dst = dst,
            .op = add};
}

qv_gpu::BlendFactor factor(std::uint32_t code) {
    using enum qv_gpu::BlendFactor;
    // The index is the Direct3D 9 code, which starts at 1; the entry at index 0 only fills the
    // gap. Codes above 11 become One too.
    constexpr qv_gpu::BlendFactor factors[] = {One,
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
                                               SourceAlphaSaturated};
    return code < std::size(factors) ? factors[code] : One;
}

qv_gpu::BlendOperation operation(std::uint32_t code) {
    using enum qv_gpu::BlendOperation;
    constexpr qv_gpu::BlendOperation operations[] = {Add, Add, Subtract, ReverseSubtract, Min, Max};
    return code < std::size(operations) ? operations[code] : Add;
}

}  // namespace

qv_gpu::Blend D3dBlend::to_gpu() const {
    const qv_gpu::BlendEquation color = {factor(src), factor(dst), operation(op)};
    if (!separate_alpha) return {color, color};
    return {color, {factor(alpha_src), factor(alpha_dst), operation(alpha_op)}};
}

qv_gpu::Channels PassState::write_mask(std::size_t target, bool shader_writes) const {
    if (!shader_writes) return qv_gpu::Channels::None;
    // Targets past the last mask share it: with three masks, target 4 gets the one at index 2.
    return static_cast<qv_gpu::Channels>(write_masks[std::min(target, write_masks.size() - 1)]);
}

DepthBias PassState::bias() const {
    if (!bias_enabled) return {};
    constexpr float depth_steps = 16777216;  // of a 24-bit depth buffer
    // Converts to whole depth steps: PreZed's 1.0e-6 is 16.8 steps and becomes 17, the decals'
    // -1.0e-4 becomes -1678.
    return {.constant = qv_base::to_int<std::int32_t>(std::round(bias_constant * depth_steps)),
            .slope_scale = bias_slope};
}

std::optional<Pass> Pass::from_key(std::uint32_t key) {
    return find(key, PreZed, AlphaTestReflection);
}

std::optional<Pass> Pass::from_key_reflection(std::uint32_t key) {
    return find(key, ReflectedOpaque, ReflectedDefault);
}

std::string_view Pass::name() const {
    return names[id_];
}

PassState Pass::state_with(bool alphatest_variant) const {
    constexpr std::uint32_t cull_nothing = 1, cull_clockwise = 2;
    constexpr std::array<std::uint8_t, 3> decal_masks = {7, 0, 7};  // normals stay those of what lies below
    PassState state;
    switch (id_) {
        case PreZed:
            // Depth is pushed a little farther away, so that the same surface drawn later without
            // this bias lies in front of it.
            state.bias_enabled = true;
            state.bias_constant = 1.0e-6f;
            state.write_masks = {0, 0, 0};
            break;
        case Opaque:
        case OpaqueBackdrop:
            break;
        case DecalAlphaBlend:
        case DecalAdd:
        case DecalMul:
        case DecalAlphaTest:
            // The negative bias brings a decal nearer than the surface it lies on, which would
            // otherwise compete with it for the same depth.
            state.bias_enabled = true;
            state.bias_constant = -1.0e-4f;
            state.depth_write = false;
            state.write_masks = decal_masks;
            if (id_ == DecalAlphaBlend) state.blend = blend(src_alpha, inv_src_alpha);
            if (id_ == DecalAdd) state.blend = blend(one, one);
            // The decal's colour scales what is there: a target of 0.8 under a decal of 0.5
            // becomes 0.4.
            if (id_ == DecalMul) state.blend = blend(zero, src_color);
            break;
        case AlphaTest:
            // Without the variant this pass has the same state as Opaque.
            if (!alphatest_variant) break;
            state.alpha_test = 127;
            state.write_masks = {7, 15, 15};
            break;
        case Skydome:
            state.depth_write = false;
            break;
        case PoshAlpha:
            // Colour is mixed by alpha, but the target's alpha is replaced: at alpha 0.25 the
            // colour is a quarter source, and 0.25 itself is stored.
            state.blend = blend(src_alpha, inv_src_alpha, one, zero);
            state.write_masks = {15, 15, 7};
            break;
        case Alpha:
        case Corona:
            // Corona keeps all of the target's colour and adds to it, so overlapping ones
            // brighten.
            state.blend = blend(src_alpha, id_ == Alpha ? inv_src_alpha : one);
            state.depth_write = false;
            state.write_masks = {7, 0, 0};
            break;
        case ShadowOpaque:
        case ShadowAlphaTest:
            state.bias_enabled = true;
            // This bias grows with a triangle's slope as the sun sees it, and comes on top of the
            // one that shadow::constants() subtracts.
            state.bias_slope = 2.5f;
            state.write_masks = {7, 0, 0};
            break;
        case OpaqueReflection:
        case AlphaTestReflection:
            state.cull = cull_clockwise;  // mirrored triangles run the other way
            state.write_masks = {7, 0, 0};
            break;
        case ReflectedOpaque:
        case ReflectedOpaqueFar:
        case ReflectedSkydome:
        case ReflectedDefault:
            state.cull = cull_nothing;
            state.depth_write = id_ == ReflectedOpaque || id_ == ReflectedOpaqueFar;
            state.write_masks = {15, 0, 0};
            // Colour is mixed, but alpha adds up: 0.25 drawn over 0.5 leaves 0.75.
            if (id_ == ReflectedDefault) state.blend = blend(src_alpha, inv_src_alpha, one, one);
            break;
    }
    return state;
}

}  // namespace qv_scene
