/*
 * Renders what a mirroring plane shows into a small texture, blurs it, and hands a scene the
 * constants for a floor that reflects. The camera is mirrored at the plane, the scenes' reflection
 * passes are drawn through it, and two blur passes go by way of a second texture and back, so that
 * the result ends up in the texture that view() exposes. Rendering and the floor's constants both
 * take their mirrored eye from planar::mirrored(), and so agree as long as they get the same
 * camera and plane.
 */
#include "qv-world/planar.hpp"

#include <algorithm>

#include "qv-scene/flare.hpp"
#include "qv-world/planar.wgsl.hpp"

namespace qv_world {
namespace {

using qv_gpu::TextureFormat;
using qv_gpu::TextureUsage;
using qv_math::M4;
using qv_math::V3;
using qv_math::V4;

// It stands in planar.wgsl too, with the same layout.
struct BlurUniforms {
    V4 step;
    std::array<float, 8> weights = {};
};

qv_gpu::Buffer blur_towards(const qv_gpu::Device& device, const V4& step, float sigma) {
    BlurUniforms uniforms = {.step = step};
    // The weights depend on sigma alone, so the blurs across and down differ in nothing but their
    // step.
    std::ranges::copy(qv_scene::flare::blur_weights(sigma), uniforms.weights.begin());
    return device.create_buffer(
        {.label = "planar blur", .usage = qv_gpu::BufferUsage::Uniform, .contents = qv_gpu::bytes_of(uniforms)});
}

qv_gpu::Texture create_target(const qv_gpu::Device& device, std::string_view label, std::uint32_t output_width,
                              std::uint32_t output_height, TextureFormat format, TextureUsage usage) {
    // The division drops the remainder: 1920 x 1080 gives 480 x 270, while a width of 3 would give
    // 0 and is raised to 1, as a texture cannot have an empty side.
    return device.create_texture({.label = label,
                                  .format = format,
                                  .usage = usage,
                                  .width = std::max(output_width / 4, 1u),
                                  .height = std::max(output_height / 4, 1u)});
}

// Turns the world inside out at the plane.
M4 reflection_in(const MirrorPlane& plane) {
    // A point p goes to p - 2 * (dot(n, p) + offset) * n, which is a reflection only while n has
    // unit length. For a floor at y = 1 the normal is (0, 1, 0) and the offset -1: the y axis
    // turns to (0, -1, 0), the translation is (0, 2, 0), and a point at y = 3 lands at -1. Like
    // every reflection it reverses the winding of triangles.
    const V3& n = plane.normal;
    const auto image = [&](const V3& axis) { return axis - 2 * dot(n, axis) * n; };
    return M4::from_axes(image({1, 0, 0}), image({0, 1, 0}), image({0, 0, 1}), -2 * plane.offset * n);
}

}  // namespace

MirrorPlane MirrorPlane::of(const M4& model_transform) {
    // The offset is chosen so that the model's origin satisfies the plane's equation: with the
    // normal (0, 1, 0) and an origin at y = 2 it is -2.
    const V3 normal = qv_math::direction_or(model_transform.direction({0, 1, 0}), {0, 1, 0});
    return {normal, -dot(normal, model_transform.point({}))};
}

Planar::Tweaks Planar::Tweaks::from_params(const tuning::Table& params) {
    const auto number = [&](std::string_view key, float otherwise) {
        return tuning::number(params, "UI/Serialised/Render/Reflection", key).value_or(otherwise);
    };
    // Each key falls back by itself to the default in the struct, so a table may give just some of
    // them.
    const Tweaks usual;
    return {number("Blur Amount", usual.blur_amount), number("Fresnel Power", usual.fresnel_power),
            number("Fresnel Fade", usual.fresnel_fade), number("Object Distance", usual.object_distance)};
}

// Members are initialised in the order of their declaration, and some need earlier ones: the blur
// pipeline comes from shader_, and the steps across and down are one texel of reflection_, such as
// 1/480 for a width of 480. The blur amount is fixed in the two buffers here, so another one needs
// a new Planar.
Planar::Planar(const qv_gpu::Device& device, std::uint32_t output_width, std::uint32_t output_height,
               const MirrorPlane& plane, const Tweaks& tweaks)
    : plane_(plane),
      reflection_(create_target(device, "planar_reflection", output_width, output_height, TextureFormat::Rgba16Float,
                                TextureUsage::RenderTarget | TextureUsage::Sampled)),
      blurred_(create_target(device, "planar_reflection blur", output_width, output_height, TextureFormat::Rgba16Float,
                             TextureUsage::RenderTarget | TextureUsage::Sampled)),
      depth_(create_target(device, "planar_reflection depth", output_width, output_height,
                           TextureFormat::Depth24PlusStencil8, TextureUsage::RenderTarget)),
      shader_(device, "planar blur", wgsl::planar,
              {{0, qv_gpu::ShaderStages::Fragment, qv_gpu::UniformSlot{}},
               {1, qv_gpu::ShaderStages::Fragment, qv_gpu::TextureSlot{}},
               {2, qv_gpu::ShaderStages::Fragment, qv_gpu::SamplerSlot{}}}),
      blur_(shader_.pipeline(device, "fs_blur", TextureFormat::Rgba16Float)),
      sampler_(device.create_sampler({.label = "planar blur"})),
      across_(blur_towards(device, {1 / static_cast<float>(reflection_.width()), 0, 0, 0}, tweaks.blur_amount)),
      down_(blur_towards(device, {0, 1 / static_cast<float>(reflection_.height()), 0, 0}, tweaks.blur_amount)) {}

void Planar::render(const qv_gpu::Device& device, std::span<const Placed> scenes,
                    const qv_scene::Camera& camera) const {
    // The scenes are left with the mirrored camera. Whoever draws them afterwards from the real
    // one has to set that again.
    const qv_scene::Camera mirrored = planar::mirrored(camera, plane_);
    for (const Placed& placed : scenes) placed.scene->set_camera_model(mirrored, placed.model_transform);

    qv_gpu::CommandEncoder encoder = device.create_encoder("planar reflection");
    {
        qv_gpu::RenderPass pass =
            encoder.begin_pass({.label = "planar reflection",
                                .colors = {{.view = &reflection_.view(), .clear = qv_gpu::Color{0, 0, 0, 0}}},
                                .depth = qv_gpu::DepthTarget{
                                    .view = &depth_.view(), .clear = 1.0f, .has_stencil = true, .clear_stencil = 0}});
        using qv_scene::Pass;
        for (const Placed& placed : scenes) {
            placed.scene->draw_passes(pass, {Pass::OpaqueReflection, Pass::AlphaTestReflection}, mirrored);
        }
    }
    const auto blur = [&](const qv_gpu::Buffer& direction, const qv_gpu::Texture& from, const qv_gpu::Texture& to) {
        shader_.draw(device, encoder, "planar blur", blur_, {{0, &direction}, {1, &from.view()}, {2, &sampler_}},
                     to.view(), qv_gpu::Color{});
    };
    // A pass cannot sample the texture that it draws to, hence the second texture. The number of
    // passes must stay even for the result to end in reflection_.
    blur(across_, reflection_, blurred_);
    blur(down_, blurred_, reflection_);
    device.submit(std::move(encoder));
}

qv_scene::Camera planar::mirrored(const qv_scene::Camera& camera, const MirrorPlane& plane) {
    // The projection stays as it is; the mirroring is all in the view and the position.
    const M4 reflection = reflection_in(plane);
    return {.view = reflection * camera.view, .proj = camera.proj, .position = reflection.point(camera.position)};
}

void planar::set_constants(qv_scene::Scene& scene, const qv_scene::Camera& camera, const MirrorPlane& plane,
                           const Planar::Tweaks& tweaks) {
    const V3 eye = mirrored(camera, plane).position;
    // The signed distance of the mirrored eye, negative when the real camera is on the side that
    // the normal points to. For a camera at height h above the plane, the last component below
    // becomes h / (object_distance + h): with h = 1.5 and a distance of 0.07 that is 1.5 / 1.57,
    // about 0.96.
    const float below = dot(plane.normal, eye) + plane.offset;
    scene.set_engine_constant("PodReflection_reflectedCameraPos", {{eye.x, eye.y, eye.z, 1}});
    scene.set_engine_constant("PodReflection_reflectionPlaneNormal", {{plane.normal.x, plane.normal.y, plane.normal.z,
                                                                       -below / (tweaks.object_distance - below)}});
    scene.set_engine_constant("PodReflection_reflectionConstants",
                              {{tweaks.fresnel_power, tweaks.fresnel_fade, 0, tweaks.object_distance}});
    scene.set_engine_constant("PodReflection_blurAmount", {{tweaks.blur_amount, 0, 0, 0}});
}

}  // namespace qv_world
