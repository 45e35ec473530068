#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "qv-gpu/gpu.hpp"
#include "qv-scene/camera.hpp"
#include "qv-scene/screen_shader.hpp"
#include "qv-scene/targets.hpp"

// Depth of field and motion blur, for the lit scene.
namespace qv_scene {

struct Dof {
    float near_end = 0;    // m: nearer things are out of focus
    float far_start = 0;   // m: farther things are
    float near_slope = 0;  // blur gained with each metre beyond; negative
    float far_slope = 0;
    float strength = 1;  // at most this much of the blurred picture
};

struct MotionBlur {
    // How far to the right and up in the picture things were one frame ago, in pixels; the speed forward; its scale.
    std::array<float, 4> velocity = {0, 0, 0, 1};
    std::array<float, 2> focus = {0.5f, 0.5f};  // from where the picture streams, as a fraction of it
    float depth_scale = 1;
    float lateral_scale = 1;
    std::array<float, 3> z_scale = {1, 0, 1};  // factor, offset and scale of a depth: at 1 it holds its pixel still

    // From the cameras of two frames that follow each other.
    static MotionBlur from_cameras(const Camera& previous, const Camera& current, std::uint32_t width,
                                   std::uint32_t height, float strength);
};

// For targets of one size.
class Effects {
public:
    Effects(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height);

    // Changes `color` of the targets, and submits the work itself. The lighting pass has to have copied the depth.
    void encode(const qv_gpu::Device& device, const Targets& targets, const Camera& camera,
                const std::optional<MotionBlur>& motion_blur, const std::optional<Dof>& dof) const;

private:
    struct Pass;

    void draw(const Pass& pass, const qv_gpu::RenderPipeline& pipeline, const qv_gpu::Buffer& uniforms,
              const qv_gpu::Texture& from, const qv_gpu::Texture& from_too, const qv_gpu::Texture& to) const;
    void depth_of_field(const Pass& pass, const Camera& camera, const Dof& dof) const;
    void blur_motion(const Pass& pass, const MotionBlur& motion_blur) const;

    std::uint32_t width_, height_;
    ScreenShader shader_;
    qv_gpu::RenderPipeline copy_, blur_, dof_, motion_blur_;
    qv_gpu::Sampler sampler_;
    qv_gpu::Texture half_a_, half_b_, scratch_;
};

}  // namespace qv_scene
