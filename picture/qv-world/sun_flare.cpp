/*
 * Draws the sun's flare: the sun's model goes into a picture of its own, the scene's depth hides
 * what is covered, and the lens effect spreads the rest as ghosts over the scene's colours.
 * SunFlareParams::read supplies the settings, and without the sun's own values there is no flare.
 * render expects the scene's linear depth to be drawn already and records all its steps into one
 * encoder. After a change of size, resize must replace the lens targets.
 */
#include "qv-world/sun_flare.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string>

#include "qv-base/numbers.hpp"
#include "qv-world/envmap.hpp"
#include "qv-world/sun_flare.wgsl.hpp"
#include "qv-world/switches.hpp"

namespace qv_world {
namespace {

using qv_math::V3;
using qv_scene::GhostBlock;

constexpr std::string_view group = "PostProcess/QVLensFlare", config_group = "PostProcess/QVLensFlare/Config",
                           sun_group = "PostProcess/QVLensFlare/Sun";

// What a ghost looks like when the file is silent; the name is also part of its keys.
struct Ghost {
    const char* name;
    Rgb tint;
    float separation;
};
// The order counts: a ghost's place gives the first letter of its keys, so moving one would make
// it read another's values.
constexpr Ghost ghosts[qv_scene::ghost_count] = {
    {"Mir", {1, 0, 1}, 1},     {"R", {1, 0, 0}, 0.666f},  {"Y", {1, 1, 0}, 0.333f}, {"G", {0, 1, 0}, 0},
    {"C", {0, 1, 1}, -0.333f}, {"B", {0, 0, 1}, -0.666f}, {"Muv", {1, 0, 1}, -1},
};

// The keys of ghost i begin with its letter: "c1; Y RGB_r", "c2; Y Dist".
GhostBlock ghosts_of(const tuning::Table& params, const std::string& pass) {
    GhostBlock block;
    for (std::size_t i = 0; i < qv_scene::ghost_count; ++i) {
        const auto number = [&](const std::string& key, float otherwise) {
            // The cast matters: 'a' + i is an integer and could not be joined to a string.
            const std::string whole = static_cast<char>('a' + i) + key;
            return tuning::number(params, std::string(group) + "/" + pass, whole).value_or(otherwise);
        };
        const Ghost& ghost = ghosts[i];
        for (std::size_t channel = 0; channel < 3; ++channel) {
            block.tints[i][channel] =
                number("1; " + std::string(ghost.name) + " RGB_" + "rgb"[channel], ghost.tint[channel]);
        }
        block.separations[i] = number("2; " + std::string(ghost.name) + " Dist", ghost.separation);
    }
    return block;
}

}  // namespace

// The four values that place the sun have no defaults, so lacking any one of them means no flare.
// All other settings fall back to the numbers given below.
std::optional<SunFlareParams> SunFlareParams::read(const tuning::Table& params) {
    const auto sun = [&](std::string_view key) { return tuning::number(params, sun_group, key); };
    const auto scale = sun("a1; Sun Flare Scale"), distance = sun("a2; Sun Flare Dist");
    const auto elevation = sun("a3; Sun Flare Elevation"), rotation = sun("a4; Sun Flare Rotation");
    if (!scale || !distance || !elevation || !rotation) return std::nullopt;

    const auto lens = [&](std::string_view key, float otherwise) {
        return tuning::number(params, group, key).value_or(otherwise);
    };
    const auto config = [&](std::string_view key, float otherwise) {
        return tuning::number(params, config_group, key).value_or(otherwise);
    };
    // Exposure and blur amount are each looked up under two keys. "a7; f_Exposure" comes first,
    // then "a6; f_Exposure", then 2.4; the blur does the same with a8, a7 and 10.
    return SunFlareParams{
        .flare = {.ghosts = {ghosts_of(params, "Pass1"), ghosts_of(params, "Pass2")},
                  .mask = {config("a1; t_ModGrad MUL", 6.4f), config("a2; t_ModGrad ADD", -2.6f)},
                  .ghost_mask = {config("a3; a_ModGrad MUL", 19.7298f), config("a4; a_ModGrad ADD", -8.84f)},
                  .aberration = {{{lens("a2; a_SepU1", -7.23277f), lens("a3; a_SepV1", -6.7666f)},
                                  {lens("a4; a_SepU2", 1.47843f), lens("a5; a_SepV2", 0.99001f)}}},
                  .angle = lens("a1; a_Angle", 0),
                  .sun_scale = lens("a6; Sun Tracking", 0),
                  .exposure = lens("a7; f_Exposure", lens("a6; f_Exposure", 2.4f)),
                  .blur_sigma = lens("a8; Blur Amount", lens("a7; Blur Amount", 10)),
                  .blur_passes = tuning::repetitions(config("a5; Num Blur Passes", 1))},
        .downsamples = qv_base::to_int<std::uint32_t>(config("a6; Num Blur Downsamples", 2)),
        .scale = *scale,
        .distance = *distance,
        .elevation = *elevation,
        .rotation = *rotation};
}

// Points from the eye to the sun, so the direction of travel from rig::direction is negated.
// QV_FLARE_DIR takes precedence unless its vector is zero, which has no direction.
V3 SunFlareParams::direction() const {
    if (const auto wanted = switches::numbers<3>("QV_FLARE_DIR", switches::Blanks::Allowed)) {
        const auto& [x, y, z] = *wanted;
        if (length_squared(V3{x, y, z}) > 0) return qv_math::direction_or({x, y, z}, {0, 1, 0});
    }
    constexpr float quarter_turn = std::numbers::pi_v<float> / 2;
    // Rotation counts in quarter turns here, not in full turns as for a rig's sun. A rotation of 1
    // with elevation 0 gives light along +x, and so a sun towards -x.
    return -rig::direction(rotation * quarter_turn, elevation * quarter_turn);
}

SunFlareParams::Placement SunFlareParams::within(float far_distance) const {
    // Brings the sun within 90% of the far distance and shrinks it by the same factor, so it looks
    // equally large. With a far distance of 1000 and a sun at 1800 the factor is 900 / 1800 = 0.5.
    // It never exceeds 1, and the 0.001 prevents a division by 0.
    const float nearer = std::min(1.0f, far_distance * 0.9f / std::max(distance, 0.001f));
    return {distance * nearer, scale * nearer};
}

SunFlare::SunFlare(const qv_gpu::Device& device, qv_scene::Scene sun, const SunFlareParams& params, float far_distance,
                   std::uint32_t width, std::uint32_t height)
    : sun_(std::move(sun)),
      params_(params),
      far_distance_(far_distance),
      lens_(device, width, height, params.downsamples),
      hiding_(
          device, "sun hidden", wgsl::sun_flare,
          {{0, qv_gpu::ShaderStages::Fragment, qv_gpu::TextureSlot{.type = qv_gpu::SampleType::UnfilterableFloat}}}) {
    // What is in the target is multiplied by what the shader returns: 1 keeps the sun, 0 removes
    // it.
    constexpr qv_gpu::BlendEquation multiply = {.source = qv_gpu::BlendFactor::Zero,
                                                .target = qv_gpu::BlendFactor::Source};
    hiding_pipeline_ = hiding_.pipeline(device, "fs_hide", lens_.source().format(), qv_gpu::Blend{multiply, multiply});
}

void SunFlare::resize(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height) {
    // The hiding pipeline is kept, so it relies on the new source having the same format as the
    // old.
    lens_ = qv_scene::LensFlare(device, width, height, params_.downsamples);
}

void SunFlare::render(const qv_gpu::Device& device, const qv_scene::Camera& camera, const qv_scene::Targets& targets) {
    const V3 direction = params_.direction();
    const auto [distance, scale] = params_.within(far_distance_);
    sun_.set_camera_model(camera, envmap::sprite_matrix(camera.position, direction, distance, scale));

    qv_gpu::CommandEncoder encoder = device.create_encoder("flare");
    {
        // Cleared to black with alpha 0, so only the sun itself can feed the lens effect.
        qv_gpu::RenderPass pass = encoder.begin_pass(
            {.label = "flare source",
             .colors = {{.view = &lens_.source().view(), .clear = qv_gpu::Color{0, 0, 0, 0}}},
             .depth = qv_gpu::DepthTarget{
                 .view = &lens_.source_depth().view(), .clear = 1.0f, .has_stencil = true, .clear_stencil = 0}});
        sun_.draw_passes(pass, {qv_scene::Pass::ReflectedDefault}, camera);
    }
    // Must come after the sun's pass, whose colours it multiplies, and before the lens reads them.
    hiding_.draw(device, encoder, "sun hidden", hiding_pipeline_, {{0, &targets.depth_linear.view()}},
                 lens_.source().view());
    // The full distance is used although the model may have been drawn nearer. Both points lie on
    // one ray from the camera, so they fall on the same spot of the screen.
    const auto place = sun_flare::sun_ndc(camera, camera.position + params_.distance * direction);
    lens_.encode(device, encoder, params_.flare, place, targets.color.view());
    device.submit(std::move(encoder));
}

std::array<float, 2> sun_flare::sun_ndc(const qv_scene::Camera& camera, const V3& point) {
    constexpr float smallest = 1e-6f;
    const qv_math::V4 place = camera.view_proj().project(point);
    // A point level with the camera has a w near 0. It is replaced by 0.000001 with the same sign,
    // so the division stays finite and the point keeps its side: x = 2 with w = 0.00000001 gives
    // 2000000.
    const float w = std::abs(place.w) < smallest ? std::copysign(smallest, place.w) : place.w;
    return {place.x / w, place.y / w};
}

}  // namespace qv_world
