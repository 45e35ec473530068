#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "qv-gpu/pipeline.hpp"

// The passes in which a scene is drawn, and the fixed state that each of them gives its pipelines.
namespace qv_scene {

// How new colours mix with old ones, in the codes of Direct3D 9.
struct D3dBlend {
    bool separate_alpha = false;  // alpha has its own factors; else it blends like the colour
    std::uint32_t alpha_src = 2;
    std::uint32_t alpha_dst = 1;
    std::uint32_t alpha_op = 1;
    std::uint32_t src = 2;
    std::uint32_t dst = 1;
    std::uint32_t op = 1;

    qv_gpu::Blend to_gpu() const;
};

// How far a pass's pixels are moved in depth, as qv_gpu::DepthState wants it.
struct DepthBias {
    std::int32_t constant = 0;
    float slope_scale = 0;
    float clamp = 0;

    friend bool operator==(const DepthBias&, const DepthBias&) = default;
};

struct PassState {
    bool bias_enabled = false;
    float bias_constant = 0;  // in units of the whole depth range
    float bias_slope = 0;
    std::optional<D3dBlend> blend;
    std::uint32_t depth_compare = 4;         // in the codes of Direct3D 9, which are those of qv_gpu::Compare
    std::uint32_t cull = 3;                  // 1 nothing, 2 clockwise triangles, 3 counter-clockwise ones
    std::optional<std::uint8_t> alpha_test;  // pixels whose alpha is not above it are left out
    bool depth_test = true;
    bool depth_write = true;
    std::array<std::uint8_t, 3> write_masks = {15, 15, 15};  // for each target: red 1, green 2, blue 4, alpha 8

    // What a pipeline may write into a target. Targets that the pixel shader does not write stay as they are.
    qv_gpu::Channels write_mask(std::size_t target, bool shader_writes) const;
    DepthBias bias() const;
};

// Models name a pass by the hash of its name. The main view and the views of reflections know different passes.
class Pass {
public:
    enum Id : std::uint8_t {
        // Into the three targets of the G-buffer.
        PreZed,
        Opaque,
        DecalAlphaBlend,
        DecalAdd,
        DecalMul,
        DecalAlphaTest,
        OpaqueBackdrop,
        AlphaTest,
        Skydome,
        PoshAlpha,
        // Into one target.
        Alpha,
        Corona,
        ShadowOpaque,
        ShadowAlphaTest,
        OpaqueReflection,
        AlphaTestReflection,
        ReflectedOpaque,
        ReflectedOpaqueFar,
        ReflectedSkydome,
        ReflectedDefault,
    };
    static constexpr std::size_t count = 20;

    constexpr Pass(Id id) : id_(id) {}
    constexpr operator Id() const { return id_; }

    static std::optional<Pass> from_key(std::uint32_t key);
    static std::optional<Pass> from_key_reflection(std::uint32_t key);

    constexpr std::uint8_t order() const { return id_; }  // its place in the order of drawing
    std::string_view name() const;

    PassState state() const { return state_with(false); }
    PassState state_with(bool alphatest_variant) const;  // the variant: AlphaTest tests alpha by itself

private:
    Id id_;
};

}  // namespace qv_scene
