/*
 * Fits three shadow cameras along the sunlight to slices of the viewer's frustum, packs the lookup
 * data into shader registers, and draws the depth atlas. fit() takes the slice ends from splits()
 * and hands each slice to fit_slice(); constants() turns the resulting matrices, splits and radii
 * into register values, and render() draws the casters of one cascade into its band.
 * ShadowTargets::side ties these together, as it sets the texel size for snapping, filter and
 * bias.
 */
#include "qv-scene/shadow.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/debug.hpp"

namespace qv_scene {
namespace {

using qv_math::V3;
using qv_math::V4;

// How far in front of a slice there may be things that cast shadows into it.
constexpr float reach_towards_sun = 300;

V3 unit(const V3& v) {
    return v * (1 / std::max(qv_math::length(v), 1e-12f));
}

// The sun's own axes: x to its right, y up, z along its light.
struct LightBasis {
    // World y serves as up unless the light is within about 8 degrees of vertical, where that
    // cross product would shrink towards zero; then world z takes its place.
    explicit LightBasis(const V3& light)
        : z(unit(light)), x(-unit(cross(std::abs(z.y) > 0.99f ? V3{0, 0, 1} : V3{0, 1, 0}, z))), y(cross(z, -x)) {}

    // Declaration order is initialisation order: x is computed from z, and y from both.
    V3 z, x, y;
};

std::array<V3, 8> corners_of_slice(const Camera& camera, float near, float far) {
    // The projection's scale is the inverse of the half-width at distance 1: a scale of 2 puts the
    // sides 0.5 m off the axis per metre.
    const V3 right = camera.right() * (1 / camera.proj.rows[0].x);
    const V3 up = camera.up() * (1 / camera.proj.rows[1].y);
    std::array<V3, 8> corners;
    auto corner = corners.begin();
    for (const float distance : {near, far}) {
        const V3 middle = camera.position + distance * camera.forward();
        for (const float y : {-1.0f, 1.0f}) {
            for (const float x : {-1.0f, 1.0f}) *corner++ = middle + (x * distance) * right + (y * distance) * up;
        }
    }
    return corners;
}

ShadowCascade fit_slice(const Camera& camera, const LightBasis& light, float near, float far) {
    const auto corners = corners_of_slice(camera, near, far);
    V3 centre;
    for (const V3& corner : corners) centre += corner;
    centre = centre * (1 / static_cast<float>(corners.size()));
    // The sphere depends on the slice's shape and not on where the camera looks, so the texel size
    // holds while it turns. Starting at 1 keeps the divisions by radius and texel finite.
    float radius = 1;
    for (const V3& corner : corners) radius = std::max(radius, qv_math::length(corner - centre));

    const float texel = 2 * radius / static_cast<float>(ShadowTargets::side);
    // Only the two coordinates across the light are snapped, since only they shift the texel grid.
    // With a radius of 51.2 m a texel is 0.1 m, and 12.34 becomes 12.3.
    const auto to_whole_texels = [&](float coordinate) { return std::round(coordinate / texel) * texel; };
    const V3 eye = to_whole_texels(dot(centre, light.x)) * light.x + to_whole_texels(dot(centre, light.y)) * light.y +
                   (dot(centre, light.z) - radius - reach_towards_sun) * light.z;

    ShadowCascade cascade = {.split = far, .radius = radius, .depth_range = 2 * radius + reach_towards_sun};
    cascade.camera.position = eye;
    cascade.camera.view.rows[0] = {light.x.x, light.y.x, light.z.x, 0};
    cascade.camera.view.rows[1] = {light.x.y, light.y.y, light.z.y, 0};
    cascade.camera.view.rows[2] = {light.x.z, light.y.z, light.z.z, 0};
    cascade.camera.view.rows[3] = {-dot(eye, light.x), -dot(eye, light.y), -dot(eye, light.z), 1};
    // Orthographic: with a radius of 50 m the depth range is 400 m, and the slice's centre, 350 m
    // from the eye, gets depth 0.875. The far side of the sphere lands on 1.
    cascade.camera.proj = qv_math::M4::scale({1 / radius, 1 / radius, 1 / cascade.depth_range});
    cascade.view_proj = cascade.camera.view_proj();
    return cascade;
}

}  // namespace

std::string debug(const ShadowRig& rig) {
    return qv_base::debug_record("ShadowRig", {{"range", qv_base::debug(rig.range)},
                                               {"split_weight", qv_base::debug(rig.split_weight)},
                                               {"fadeout", qv_base::debug(rig.fadeout)},
                                               {"filter_scale", qv_base::debug(rig.filter_scale)},
                                               {"bias", qv_base::debug(rig.bias)}});
}

// ---- The cascades

std::array<float, cascade_count> shadow::splits(float near, const ShadowRig& rig) {
    std::array<float, cascade_count> ends = {};
    for (std::size_t i = 0; i + 1 < cascade_count; ++i) {
        const float part = static_cast<float>(i + 1) / cascade_count;
        // With near 1, range 300 and weight 0.5 the first end lies halfway between 100.7 (even)
        // and 6.7 (growing), at about 53.7; the second is about 122.6. near has to be above 0, as
        // the growing series divides by it.
        const float even = near + (rig.range - near) * part;
        const float growing = near * std::pow(rig.range / near, part);
        ends[i] = (1 - rig.split_weight) * even + rig.split_weight * growing;
    }
    ends.back() = rig.range;
    return ends;
}

ShadowCascades shadow::fit(const Camera& camera, const V3& light, const ShadowRig& rig, float near) {
    const LightBasis basis(light);
    const auto ends = splits(near, rig);
    ShadowCascades cascades;
    for (std::size_t i = 0; i < cascade_count; ++i) {
        cascades[i] = fit_slice(camera, basis, i == 0 ? near : ends[i - 1], ends[i]);
    }
    return cascades;
}

std::vector<ShaderConstant> shadow::constants(const Camera& camera, const ShadowCascades& cascades,
                                              const ShadowRig& rig) {
    static constexpr V4 filter_taps[] = {{-0.613392f, 0.617481f},  {0.170019f, -0.040254f}, {-0.299417f, 0.791925f},
                                         {0.645680f, 0.493210f},   {-0.651784f, 0.717887f}, {0.421003f, 0.027070f},
                                         {-0.817194f, -0.271096f}, {-0.705374f, -0.668203f}};
    constexpr auto atlas_side = static_cast<float>(ShadowTargets::side);
    const V3& eye = camera.position;

    std::vector<ShaderConstant> constants;
    constants.push_back({15, {eye.x, eye.y, eye.z, 1}});
    // distance * z + w rises from 0 to 1 over the fade: with range 300 and fadeout 30, 270 / 30 -
    // 9 = 0 and 300 / 30 - 9 = 1. fadeout must not be 0.
    constants.push_back({25, {0, 0, 1 / rig.fadeout, -(rig.range - rig.fadeout) / rig.fadeout}});
    // From here the registers run on: taps in 31 to 38, the filter radius in 39, the splits in 40,
    // and the cascades from 41, 45 and 49. Another tap would move all that follow.
    std::uint32_t reg = 31;
    for (const V4& tap : filter_taps) constants.push_back({reg++, tap});
    const float filter_radius = rig.filter_scale / atlas_side;
    constants.push_back({reg++, {filter_radius, filter_radius, filter_radius, filter_radius}});
    constants.push_back({reg++, {cascades[0].split, cascades[1].split, cascades[2].split, 0}});

    // A point of the world to its place in the cascade's map, and to its depth there.
    for (std::size_t i = 0; i < cascade_count; ++i) {
        const ShadowCascade& cascade = cascades[i];
        const float slope = 2 * cascade.radius / atlas_side * 3 / cascade.depth_range;  // three texels' worth
        const V4 half = {0, 0, 0, 0.5f};
        // Clip coordinates of -1 to 1 become 0 to 1, with y turned over because maps count
        // downwards. This is the place within one cascade's own map; the offset of its band in the
        // atlas is not included.
        constants.push_back({reg++, cascade.view_proj.column(0) * 0.5f + half});
        constants.push_back({reg++, cascade.view_proj.column(1) * -0.5f + half});
        constants.push_back({reg++, cascade.view_proj.column(2) + V4{0, 0, 0, -(rig.bias[i] + slope)}});
        ++reg;  // each cascade has four registers
    }
    return constants;
}

std::vector<std::uint8_t> shadow::noise() {
    constexpr std::size_t size = 64 * 64 * 4;
    std::vector<std::uint8_t> bytes;
    std::uint32_t state = 625341585;
    while (bytes.size() < size) {
        // The state wraps at 32 bits, and the fixed seed gives the same texels on every run. The
        // top byte is taken because the low bits of such a generator repeat after short cycles.
        state = 1664525 * state + 1013904223;
        bytes.push_back(static_cast<std::uint8_t>(state >> 24));
    }
    return bytes;
}

// ---- Their depths

ShadowTargets::ShadowTargets(const qv_gpu::Device& device)
    : depth_(device.create_texture({.label = "DepthMap",
                                    .format = qv_gpu::TextureFormat::Depth24PlusStencil8,
                                    .usage = qv_gpu::TextureUsage::RenderTarget | qv_gpu::TextureUsage::Sampled,
                                    .width = side,
                                    .height = side * cascade_count})),
      map_(depth_.create_view({.label = "ShadowMap", .aspect = qv_gpu::TextureAspect::DepthOnly})) {}

std::uint64_t ShadowTargets::render(qv_gpu::CommandEncoder& encoder, std::span<const SceneView> views,
                                    std::size_t cascade) const {
    qv_gpu::DepthTarget target = {.view = &depth_.view(), .has_stencil = true};
    // The clear covers the whole atlas and not just the viewport, so with a later cascade it would
    // wipe the bands already drawn.
    if (cascade == 0) {
        target.clear = 1.0f;
        target.clear_stencil = 0;
    }
    qv_gpu::RenderPass pass = encoder.begin_pass({.label = "shadow cascade", .depth = target});
    const auto top = static_cast<std::uint32_t>(cascade) * side;
    pass.set_viewport(0, static_cast<float>(top), side, side);
    pass.set_scissor(0, top, side, side);
    std::uint64_t draws = 0;
    for (const SceneView& view : views) {
        draws += view.scene->draw_passes(pass, {Pass::ShadowOpaque, Pass::ShadowAlphaTest}, *view.camera);
    }
    return draws;
}

}  // namespace qv_scene
