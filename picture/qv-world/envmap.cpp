/*
 * Makes the picture of the surroundings that car paint mirrors, either by drawing models on the
 * GPU or by computing one from the rig's colours. EnvMap holds up to three scenes and one texture:
 * render() moves the scenes' settings to the car, draws the two disks one after the other, and
 * then derives the smaller mip levels from them. envmap::build() needs no GPU and no models, and
 * orients its disks up and down instead of along the car. The matrix helpers place flat things
 * such as the sun around the eye.
 */
#include "qv-world/envmap.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "qv-base/files.hpp"
#include "qv-base/png.hpp"
#include "qv-base/text.hpp"
#include "qv-system/system.hpp"
#include "qv-world/envmap.wgsl.hpp"
#include "qv-world/model_file.hpp"

namespace qv_world {
namespace {

using qv_gpu::TextureFormat;
using qv_gpu::TextureUsage;
using qv_math::M4;
using qv_math::V3;
using qv_math::V4;
using qv_scene::Pass;
using qv_scene::Scene;

constexpr std::uint32_t side = 384;  // of one disk, in texels
// Both disks together go from 768 x 384 down to 96 x 48.
constexpr std::uint32_t mip_levels = 4;
constexpr float eye_height = 2.5f;  // m above the car's origin

// Of the place only what is near is mirrored: small things, and large ones.
constexpr float near_radius = 100, far_radius = 400;  // m

std::vector<V4> one(const Rgb& colour, float w) {
    return {{colour[0], colour[1], colour[2], w}};
}

}  // namespace

std::optional<EnvMap> EnvMap::create(const qv_gpu::Device& device, const RaceArchives& archives,
                                     qv_scene::TextureLoader& textures, const qv_materials::Library& materials,
                                     const Rig& rig) {
    const auto load = [&](const char* folder, const std::string& name) {
        return envmap::load(device, archives, textures, materials,
                            "reflectionmap/" + std::string(folder) + "/" + name + ".model");
    };
    // A model that can't be loaded leaves its scene empty, which is no failure as long as one of
    // the three is there.
    return from_scenes(device,
                       {.place = load("environments", rig.reflection.environment),
                        .sky = load("skydomes", rig.reflection.sky_dome),
                        .sun = load("sunlights", rig.reflection.sun_light)},
                       rig.reflection);
}

std::optional<EnvMap> EnvMap::from_scenes(const qv_gpu::Device& device, Scenes scenes, const ReflectionRig& rig) {
    if (!scenes.place && !scenes.sky && !scenes.sun) return std::nullopt;
    return EnvMap(device, std::move(scenes), rig);
}

// The members' order in the class matters, since halving_pipeline_ is built from halving_. The
// colour texture names the sRGB format as a second view format because halving writes through
// Rgba8Unorm while view() reads the same texels as sRGB. Depth has a single level, as the smaller
// ones are made without it.
EnvMap::EnvMap(const qv_gpu::Device& device, Scenes scenes, const ReflectionRig& rig)
    : rig_(rig),
      scenes_(std::move(scenes)),
      colour_(
          device.create_texture({.label = "paraboloid env",
                                 .usage = TextureUsage::CopySource | TextureUsage::Sampled | TextureUsage::RenderTarget,
                                 .width = 2 * side,
                                 .height = side,
                                 .mip_levels = mip_levels,
                                 .view_format = TextureFormat::Rgba8UnormSrgb})),
      depth_(device.create_texture({.label = "paraboloid env depth",
                                    .format = TextureFormat::Depth24PlusStencil8,
                                    .usage = TextureUsage::RenderTarget,
                                    .width = 2 * side,
                                    .height = side})),
      halving_(device, "env blit", wgsl::envmap,
               {{0, qv_gpu::ShaderStages::Fragment, qv_gpu::TextureSlot{}},
                {1, qv_gpu::ShaderStages::Fragment, qv_gpu::SamplerSlot{}}}),
      halving_pipeline_(halving_.pipeline(device, "fs_halve", TextureFormat::Rgba8Unorm)),
      sampler_(device.create_sampler({.label = "env blit"})) {}

// The texture is created once and drawn over by each render(), so a view taken early shows later
// pictures too.
qv_gpu::TextureView EnvMap::view() const {
    return colour_.create_view({.label = "paraboloid env", .format = TextureFormat::Rgba8UnormSrgb});
}

void EnvMap::render(const qv_gpu::Device& device, const M4& car) {
    // The eye is raised along the world's y axis, not the car's: for a car at (10, 0, 5) it is at
    // (10, 2.5, 5), however the car leans.
    const V3 centre = car.point({}) + V3{0, eye_height, 0};
    // The culling centre has to follow the car, so this is set again for each picture. Scenes that
    // are absent are passed over.
    for (std::optional<Scene>* scene : {&scenes_.place, &scenes_.sky, &scenes_.sun}) {
        if (!*scene) continue;
        (*scene)->set_engine_constant("ReflectionMap_FarClipAndXMultiplier", {{10000, 1, 0, 1}});
        (*scene)->set_engine_constant("ReflectionMap_XMultiplier", {{1, 0, 0, 1}});
        (*scene)->set_engine_constant("ReflectionMap_NearClip", {{0.45f, 0, 0, 1}});
        (*scene)->set_engine_constant("ReflectionMap_ReflectionMapEmissiveContrib", {rig_.contributions});
        (*scene)->set_engine_constant("ReflectionMapLight_LightDiffuse", one(rig_.sun_diffuse, 1));
        (*scene)->distance_cull = {true, centre, near_radius, far_radius};
    }
    // The order is fixed: half 0 clears the whole texture and half 1 adds to it. The mip levels
    // come after both, as they are made from the finished disks.
    for (const int half : {0, 1}) draw_half(device, car, centre, half);
    make_mips(device);
    if (const auto path = qv_system::environment("QV_ENV_DUMP")) write_pictures(device, *path);
}

// Each half has a submit of its own: the scenes' constants are written anew for it.
void EnvMap::draw_half(const qv_gpu::Device& device, const M4& car, const V3& centre, int half) {
    const V3 x = car.direction({1, 0, 0}), y = car.direction({0, 1, 0});
    // For the second half z alone is reversed while x and y stay, so the two views differ in
    // handedness.
    const V3 z = car.direction({0, 0, half == 0 ? 1.0f : -1.0f});
    qv_scene::Camera camera = {.position = centre};  // the models' shaders bend what it sees onto the disk
    // The inverse of a placement without scale: the axes stand in the columns, and the last row
    // moves the eye to the origin. For an unturned car at the origin the eye is at (0, 2.5, 0),
    // the last row is (0, -2.5, 0, 1), and the eye itself maps to zero. The car's axes must have
    // length 1 for this to hold.
    camera.view.rows[0] = {x.x, y.x, z.x, 0};
    camera.view.rows[1] = {x.y, y.y, z.y, 0};
    camera.view.rows[2] = {x.z, y.z, z.z, 0};
    camera.view.rows[3] = {-dot(x, centre), -dot(y, centre), -dot(z, centre), 1};
    auto& [place, sky, sun] = scenes_;
    if (place) place->set_camera_model(camera, {});
    // The dome travels with the eye, so driving never brings its edge nearer.
    if (sky) sky->set_camera_model(camera, M4::translation(centre));
    if (sun) {
        sun->set_camera_model(camera,
                              envmap::sun_matrix(centre, rig_.sun_elevation, rig_.sun_rotation, rig_.sun_scale));
    }

    // The pass lives in the inner block so that it has ended before the encoder is submitted.
    qv_gpu::CommandEncoder encoder = device.create_encoder("reflection disk");
    {
        // A clear covers the whole attachment regardless of viewport and scissor; a second one
        // would wipe out the left disk. Depth can be cleared both times, because the halves don't
        // share a pixel.
        const auto clear = half == 0 ? std::optional(qv_gpu::Color{0, 0, 0, 0}) : std::nullopt;
        const qv_gpu::TextureView whole = colour_.create_view({.mip_count = 1});
        qv_gpu::RenderPass pass =
            encoder.begin_pass({.label = "reflection disk",
                                .colors = {{.view = &whole, .clear = clear}},
                                .depth = qv_gpu::DepthTarget{
                                    .view = &depth_.view(), .clear = 1.0f, .has_stencil = true, .clear_stencil = 0}});
        // Half 1 covers columns 384 to 767. The scissor keeps what is drawn there out of the other
        // disk.
        pass.set_viewport(static_cast<float>(half) * side, 0, side, side);
        pass.set_scissor(static_cast<std::uint32_t>(half) * side, 0, side, side);
        if (place) place->draw_passes(pass, {Pass::ReflectedOpaque, Pass::ReflectedOpaqueFar}, camera);
        if (sky) sky->draw_passes(pass, {Pass::ReflectedSkydome}, camera);
        if (sun) sun->draw_passes(pass, {Pass::ReflectedDefault}, camera);
    }
    device.submit(std::move(encoder));
}

void EnvMap::make_mips(const qv_gpu::Device& device) const {
    qv_gpu::CommandEncoder encoder = device.create_encoder("reflection mips");
    // Each level is read from the one made just before, so they have to go upwards. The views take
    // in one level each, because a level can't be sampled while it is being drawn to.
    for (std::uint32_t mip = 1; mip < mip_levels; ++mip) {
        const qv_gpu::TextureView larger = colour_.create_view({.first_mip = mip - 1, .mip_count = 1});
        const qv_gpu::TextureView smaller = colour_.create_view({.first_mip = mip, .mip_count = 1});
        halving_.draw(device, encoder, "env blit", halving_pipeline_, {{0, &larger}, {1, &sampler_}}, smaller,
                      qv_gpu::Color{});
    }
    device.submit(std::move(encoder));
}

// The colours, and the alpha channel as shades of grey. What cannot be written is left out.
void EnvMap::write_pictures(const qv_gpu::Device& device, const std::string& path) const {
    const auto pixels = device.read_rgba8(colour_);
    if (!pixels) return;
    std::vector<std::uint8_t> colours = *pixels, alphas = *pixels;
    for (std::size_t at = 0; at < colours.size(); at += 4) {
        // The alpha must be copied out before the next line overwrites it. A pixel of (10, 20, 30,
        // 128) becomes (10, 20, 30, 255) in one picture and (128, 128, 128, 255) in the other.
        std::fill_n(alphas.begin() + static_cast<std::ptrdiff_t>(at), 3, colours[at + 3]);
        colours[at + 3] = alphas[at + 3] = 255;
    }
    for (const auto& [ending, picture] : {std::pair{"rgb.png", &colours}, {"a.png", &alphas}}) {
        auto file = qv_base::path_from_utf8(path);
        // replace_extension() adds the dot itself: out/env.png leads to out/env.rgb.png and
        // out/env.a.png.
        file.replace_extension(ending);
        std::ignore = qv_base::write_file(file, qv_base::encode_png(2 * side, side, *picture));
    }
}

std::optional<Scene> envmap::load(const qv_gpu::Device& device, const RaceArchives& archives,
                                  qv_scene::TextureLoader& textures, const qv_materials::Library& materials,
                                  std::string_view path, std::shared_ptr<qv_scene::PipelineCache> built) {
    const auto model = ModelFile::parse(qv_level::archives::entry(archives, qv_base::ascii_lower(path)));
    if (!model) return std::nullopt;
    Scene scene(device, {}, std::move(built));
    scene.reflection = true;
    scene.no_cull = true;
    // A model of which nothing can be drawn counts as missing, so callers have one case to check.
    // finish() comes after everything is added.
    if (model->add_to(scene, materials, textures).drawn == 0) return std::nullopt;
    scene.finish();
    return scene;
}

Image envmap::build(const Rig& rig) {
    constexpr std::uint32_t width = 512, height = 256;
    constexpr float sun_brightness = 6, sun_sharpness = 120;
    constexpr Rgb sun_tint = {1, 0.949f, 0.824f};
    const auto& [travel_x, travel_y, travel_z] = rig.light.travel;

    Image picture = {width, height, {}};
    picture.rgba.reserve(std::size_t{width} * height * 4);
    for (std::uint32_t row = 0; row < height; ++row) {
        // From the top row down, y goes from 0.996 to -0.996. The 128 is half of the height and
        // has to change with it.
        const float y = 1 - (static_cast<float>(row) + 0.5f) / 128;
        for (std::uint32_t column = 0; column < width; ++column) {
            const float u = (static_cast<float>(column) + 0.5f) / width;
            const bool is_upper = u < 0.5f;
            // Maps each half of the picture to -1 to 1 of its own: columns 0 and 256 both give
            // -0.996. The left disk looks up and the right one down.
            const float x = (u - (is_upper ? 0.25f : 0.75f)) * 4;
            const float square = x * x + y * y;
            Rgb colour = {};
            if (square <= 1) {
                // The direction that a paraboloid mirrors at this point, already of length 1. At x
                // = 0.5, y = 0 the square is 0.25, the height 0.75 / 1.25 = 0.6 and to_x 0.5 * 1.6
                // = 0.8. The rim of the disk is the horizon; texels beyond it stay black.
                const float height_above = (1 - square) / (1 + square);
                const float z = is_upper ? height_above : -height_above;
                const float to_x = x * (1 + height_above), to_z = y * (1 + height_above);
                // Height is z here but y in the rig, hence the crossed terms. The sign is turned
                // because the rig says where light travels, not where it comes from.
                const float facing_sun = -(to_x * travel_x + z * travel_y + to_z * travel_z);
                // The exponent is even, so without the max() a second sun would appear opposite
                // the first. The glow is narrow: at 0.99 the power is about 0.3, which gives a sun
                // of 1.8.
                const float sun = sun_brightness * std::pow(std::max(facing_sun, 0.0f), sun_sharpness);
                // Ground passes into sky over a band: all ground at -0.1, half and half at 0, all
                // sky at 0.1.
                const float over_horizon = std::clamp((z + 0.1f) / 0.2f, 0.0f, 1.0f);
                const float sky = 1.2f - 0.4f * std::max(z, 0.0f);
                for (std::size_t i = 0; i < colour.size(); ++i) {
                    colour[i] = over_horizon * (sky * rig.ambience_vehicle.sky[i] + sun * sun_tint[i]) +
                                (1 - over_horizon) * rig.ambience_vehicle.ground[i];
                }
            }
            for (const float channel : colour) {
                picture.rgba.push_back(static_cast<std::uint8_t>(std::clamp(channel, 0.0f, 1.0f) * 255 + 0.5f));
            }
            picture.rgba.push_back(255);
        }
    }
    return picture;
}

M4 envmap::sprite_matrix(const V3& centre, const V3& d, float distance, float scale) {
    // The first two axes are at right angles to the direction and to each other. For d = (0, 0.6,
    // 0.8) they are (0.8, 0, 0) and (0, 0.64, -0.48) before scaling, each as long as the level
    // part of d.
    return M4::from_axes(scale * V3{d.z, 0, -d.x}, scale * V3{-d.x * d.y, d.x * d.x + d.z * d.z, -d.y * d.z}, scale * d,
                         centre + distance * d);
}

M4 envmap::sun_matrix(const V3& centre, float elevation, float rotation, float scale) {
    constexpr float distance = 1500;  // m
    constexpr float pi = std::numbers::pi_v<float>;
    // Rotation counts whole turns and elevation quarter turns: 0.25 and 0.5 mean 90 and 45
    // degrees. The sign is turned because sprite_matrix() wants the direction from the centre to
    // the thing.
    return sprite_matrix(centre, -rig::direction(rotation * 2 * pi, elevation * pi / 2), distance, scale);
}

}  // namespace qv_world
