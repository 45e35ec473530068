/*
 * Applies depth of field and then motion blur to the lit picture, as a chain of draws recorded
 * into one encoder. Each effect reads the targets' `color`, writes its result to scratch_ and
 * copies it back, because a texture cannot be sampled while it is drawn into. Depth of field also
 * blurs a half-size copy, going back and forth between half_a_ and half_b_. All draws pass through
 * draw(), which fills the same five slots whatever the pipeline. The textures are made once, in
 * the constructor, so encode() accepts only targets of that size.
 */
#include "qv-scene/effects.hpp"

#include <algorithm>

#include "qv-base/fatal.hpp"
#include "qv-scene/effects.wgsl.hpp"

namespace qv_scene {
namespace {

using qv_gpu::TextureFormat;
using qv_math::V3;

// The pipelines are built for this format, and a pipeline can only draw into attachments of its
// own format. The targets' `color` therefore has to have it too.
constexpr TextureFormat lit = TextureFormat::Rgba16Float;

// These structures stand in effects.wgsl too, with the same layout.
struct BlurUniforms {
    // From one tap to the next, as a fraction of the texture.
    float step[2];
    float unused[2] = {};
};
struct DofUniforms {
    float ends[2];
    float slopes[2];
    float depth_terms[2];
    float strength;
    float unused = 0;
};
struct MotionBlurUniforms {
    std::array<float, 4> velocity;
    std::array<float, 2> focus;
    float size[2];
    float depth_scale;
    float lateral_scale;
    // Bring `z_scale` from byte 40 to byte 48, as a vector of three floats in WGSL starts at a
    // multiple of 16.
    float unused[2] = {};
    std::array<float, 3> z_scale;
    float unused_too = 0;
};
// Catches a changed size, but not two fields that have swapped places.
static_assert(sizeof(BlurUniforms) == 16 && sizeof(DofUniforms) == 32 && sizeof(MotionBlurUniforms) == 64);

// Where a point of the world is seen, as a fraction of the picture from its upper left corner.
std::array<float, 2> place_in_picture(const Camera& camera, const V3& point) {
    // Clip space has y up and the picture has it down, hence the minus: x = 1, y = 1, w = 2 gives
    // (0.75, 0.25). A point with w = 0 has no place.
    const qv_math::V4 clip = camera.view_proj().project(point);
    return {clip.x / clip.w * 0.5f + 0.5f, 0.5f - clip.y / clip.w * 0.5f};
}

template <class Uniforms>
qv_gpu::Buffer buffer_of(const qv_gpu::Device& device, const Uniforms& uniforms) {
    return device.create_buffer(
        {.label = "effects", .usage = qv_gpu::BufferUsage::Uniform, .contents = qv_gpu::bytes_of(uniforms)});
}

}  // namespace

// Holds only references, so it must not outlive the encode() call that makes it.
struct Effects::Pass {
    const qv_gpu::Device& device;
    qv_gpu::CommandEncoder& encoder;
    const Targets& targets;
};

// Follows one point straight ahead of the current eye and compares where both cameras see it. At
// 100 m a step to the side hardly moves that point, so it is mostly turning that counts. With a
// width of 1280 and a strength of 1, a point that was at 0.55 and is at 0.5 gives 64 pixels to the
// right. The vertical difference is taken the other way round because places count downwards and
// the velocity upwards.
MotionBlur MotionBlur::from_cameras(const Camera& previous, const Camera& current, std::uint32_t width,
                                    std::uint32_t height, float strength) {
    constexpr float aim_distance = 100;  // m
    constexpr float full_speed = 30;     // m between two frames
    const V3 aim = current.position + aim_distance * current.forward();
    const auto was = place_in_picture(previous, aim);
    const auto is = place_in_picture(current, aim);
    // Moving 3 m ahead between the frames gives 0.1; moving backwards gives a negative speed.
    const float forward = dot(current.forward(), current.position - previous.position) / full_speed;
    return {.velocity = {static_cast<float>(width) * (was[0] - is[0]) * strength,
                         static_cast<float>(height) * (is[1] - was[1]) * strength, strength * forward, 1}};
}

Effects::Effects(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height)
    : width_(width),
      height_(height),
      shader_(device, "effects", wgsl::effects,
              {{0, qv_gpu::ShaderStages::Fragment, qv_gpu::UniformSlot{}},
               {1, qv_gpu::ShaderStages::Fragment, qv_gpu::TextureSlot{}},
               {2, qv_gpu::ShaderStages::Fragment, qv_gpu::TextureSlot{}},
               {3, qv_gpu::ShaderStages::Fragment, qv_gpu::TextureSlot{.type = qv_gpu::SampleType::UnfilterableFloat}},
               {4, qv_gpu::ShaderStages::Fragment, qv_gpu::SamplerSlot{}}}),
      copy_(shader_.pipeline(device, "fs_copy", lit)),
      blur_(shader_.pipeline(device, "fs_blur", lit)),
      dof_(shader_.pipeline(device, "fs_dof", lit)),
      motion_blur_(shader_.pipeline(device, "fs_mb", lit)),
      sampler_(device.create_sampler({.label = "effects"})) {
    // At least one texel each way, as 1 / 2 would round down to 0 and a texture cannot be empty.
    const auto create = [&](std::string_view label, std::uint32_t divisor) {
        return device.create_texture({.label = label,
                                      .format = lit,
                                      .usage = qv_gpu::TextureUsage::Sampled | qv_gpu::TextureUsage::RenderTarget,
                                      .width = std::max(width / divisor, 1u),
                                      .height = std::max(height / divisor, 1u)});
    };
    half_a_ = create("fx half a", 2);
    half_b_ = create("fx half b", 2);
    scratch_ = create("fx scratch", 1);
}

void Effects::encode(const qv_gpu::Device& device, const Targets& targets, const Camera& camera,
                     const std::optional<MotionBlur>& motion_blur, const std::optional<Dof>& dof) const {
    if (targets.width != width_ || targets.height != height_) qv_base::fatal("effects built for another size");
    if (!motion_blur && !dof) return;
    qv_gpu::CommandEncoder encoder = device.create_encoder("effects");
    const Pass pass = {device, encoder, targets};
    // Comes first, so that motion blur smears the picture already out of focus; both change
    // `color` in place.
    if (dof) depth_of_field(pass, camera, *dof);
    if (motion_blur) blur_motion(pass, *motion_blur);
    device.submit(std::move(encoder));
}

// Shrinks the picture into half_a_, blurs it there, and mixes it with the sharp one by depth.
void Effects::depth_of_field(const Pass& pass, const Camera& camera, const Dof& dof) const {
    constexpr float tap_distance = 1.5f;  // texels
    const auto none = buffer_of(pass.device, BlurUniforms{});
    // The two directions need separate buffers, since the draws only run once encode() submits
    // them. For a half width of 640 the step is 1.5 / 640, about 0.0023.
    const auto across =
        buffer_of(pass.device, BlurUniforms{.step = {tap_distance / static_cast<float>(half_a_.width()), 0}});
    const auto down =
        buffer_of(pass.device, BlurUniforms{.step = {0, tap_distance / static_cast<float>(half_a_.height())}});
    const auto depth = camera.depth_terms();
    const auto mix = buffer_of(pass.device, DofUniforms{.ends = {dof.near_end, dof.far_start},
                                                        .slopes = {dof.near_slope, dof.far_slope},
                                                        .depth_terms = {depth.x, depth.y},
                                                        .strength = dof.strength});

    const qv_gpu::Texture& color = pass.targets.color;
    draw(pass, copy_, none, color, color, half_a_);
    // Each round starts and ends in half_a_, so the number of rounds can change without touching
    // the draws around the loop.
    for (int repetition = 0; repetition < 2; ++repetition) {
        draw(pass, blur_, across, half_a_, half_a_, half_b_);
        draw(pass, blur_, down, half_b_, half_b_, half_a_);
    }
    // The sharp picture goes into slot 1 and the blurred one into slot 2.
    draw(pass, dof_, mix, color, half_a_, scratch_);
    draw(pass, copy_, none, scratch_, scratch_, color);
}

void Effects::blur_motion(const Pass& pass, const MotionBlur& motion_blur) const {
    const auto uniforms =
        buffer_of(pass.device, MotionBlurUniforms{.velocity = motion_blur.velocity,
                                                  .focus = motion_blur.focus,
                                                  .size = {static_cast<float>(width_), static_cast<float>(height_)},
                                                  .depth_scale = motion_blur.depth_scale,
                                                  .lateral_scale = motion_blur.lateral_scale,
                                                  .z_scale = motion_blur.z_scale});
    const qv_gpu::Texture& color = pass.targets.color;
    draw(pass, motion_blur_, uniforms, color, color, scratch_);
    draw(pass, copy_, uniforms, scratch_, scratch_, color);
}

// Every slot of the layout has to be bound, so passes with a single source give it twice. `to`
// must be neither of the sources nor the linear depth, which is bound in every draw.
void Effects::draw(const Pass& pass, const qv_gpu::RenderPipeline& pipeline, const qv_gpu::Buffer& uniforms,
                   const qv_gpu::Texture& from, const qv_gpu::Texture& from_too, const qv_gpu::Texture& to) const {
    shader_.draw(pass.device, pass.encoder, "effect", pipeline,
                 {{0, &uniforms},
                  {1, &from.view()},
                  {2, &from_too.view()},
                  {3, &pass.targets.depth_linear.view()},
                  {4, &sampler_}},
                 to.view(), qv_gpu::Color{0, 0, 0, 1});
}

}  // namespace qv_scene
