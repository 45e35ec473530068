#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "qv-gpu/gpu.hpp"
#include "qv-scene/camera.hpp"
#include "qv-scene/scene.hpp"

// The sun's shadows: three cascades, each covering a slice of what the camera sees.
namespace qv_scene {

inline constexpr std::size_t cascade_count = 3;

// The shadow settings of a light rig.
struct ShadowRig {
    float range = 300;                           // m from the camera up to which there are shadows
    float split_weight = 0.5f;                   // 0: slices of equal length; 1: each many times longer than the last
    float fadeout = 30;                          // m over which they fade at the end of the range
    float filter_scale = 1;                      // radius of the lighting shader's filter, in texels
    std::array<float, cascade_count> bias = {};  // of the compared depth, for each cascade
};
std::string debug(const ShadowRig& rig);

struct ShadowCascade {
    qv_math::M4 view_proj;
    Camera camera;
    float split = 0;        // m: where the slice ends
    float radius = 0;       // m: of a sphere round the slice
    float depth_range = 0;  // m between the camera's depths 0 and 1
};
using ShadowCascades = std::array<ShadowCascade, cascade_count>;

// A vector for a constant register of the lighting pass's pixel shader.
struct ShaderConstant {
    std::uint32_t reg = 0;
    qv_math::V4 value;
};

// The depths that the sun sees: an atlas of three bands, one below the other.
class ShadowTargets {
public:
    static constexpr std::uint32_t side = 1024;  // of one cascade, in texels

    explicit ShadowTargets(const qv_gpu::Device& device);

    // Draws what casts shadows into a cascade, and returns the number of draws. Cascade 0 comes first: it clears the
    // atlas. The scenes need the cascade's camera in ViewSlot::Shadow, and the encoder has to be submitted before they
    // get the next one.
    std::uint64_t render(qv_gpu::CommandEncoder& encoder, std::span<const SceneView> views, std::size_t cascade) const;

    // What the lighting pass reads: depths as whole floats, not to be filtered.
    const qv_gpu::TextureView& map() const { return map_; }

private:
    qv_gpu::Texture depth_;
    qv_gpu::TextureView map_;
};

namespace shadow {

// Where the slices end, in metres from the camera. `near` is where the first begins.
std::array<float, cascade_count> splits(float near, const ShadowRig& rig);

// `light` is the direction in which the sunlight travels. The cascades move in whole texels, so that shadows stand
// still while the camera drives.
ShadowCascades fit(const Camera& camera, const qv_math::V3& light, const ShadowRig& rig, float near);

// What the lighting shader needs to know of the cascades.
std::vector<ShaderConstant> constants(const Camera& camera, const ShadowCascades& cascades, const ShadowRig& rig);

// 64 x 64 RGBA8 texels by which the lighting shader turns its filter, another way at each pixel.
std::vector<std::uint8_t> noise();

}  // namespace shadow
}  // namespace qv_scene
