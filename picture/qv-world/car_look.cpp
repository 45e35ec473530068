/*
 * Dresses a car's scene: it hands the materials their engine constants, the livery, the picture
 * that paint mirrors and the matrices that place wheels. The functions keep nothing between calls;
 * what they make goes into the scene, or back to the caller. dress() runs the chain for a car in a
 * room: fallback texture, livery, constants, then a mirrored picture computed from the rig
 * together with the axes that fit it. Textures and the fallback have to be in place before the
 * caller finishes the scene.
 */
#include "qv-world/car_look.hpp"

#include <numbers>

#include "qv-base/fatal.hpp"
#include "qv-world/envmap.hpp"
#include "qv-world/switches.hpp"

namespace qv_world {
namespace {

using qv_math::M4;
using qv_math::V3;
using qv_math::V4;

std::vector<V4> one(const Rgb& colour) {
    return {{colour[0], colour[1], colour[2], 0}};
}

// Nine numbers: the paint's colour, the lacquer's and the flakes'.
std::optional<PaintColours> paint_from_environment() {
    // Without a usable set of nine numbers there is no override, and set_constants() falls back on
    // the caller's paint.
    const auto n = switches::numbers<9>("QV_PAINT", switches::Blanks::Refused);
    if (!n) return std::nullopt;
    const auto& c = *n;
    return PaintColours{{c[0], c[1], c[2]}, {c[3], c[4], c[5]}, {c[6], c[7], c[8]}};
}

}  // namespace

M4 car_look::wheel_matrix(bool is_left, const V3& centre, float steering, float spin) {
    // Row vectors are used here, so the left factor acts first: the wheel is steered about its own
    // origin and then moved to its place. The other way round it would swing about the car's
    // origin.
    const M4 in_place = M4::turn_about_y(-steering) * M4::translation(centre);
    if (is_left) return M4::turn_about_x(spin) * in_place;
    // The half turn reverses the axle, and with it the sense of rolling, so the spin goes in
    // negated. A spin of -0.5 before the half turn equals one of +0.5 after it: both sides roll
    // forward together.
    return M4::turn_about_x(-spin) * M4::turn_about_y(std::numbers::pi_v<float>) * in_place;
}

V4 car_look::emissive_constants(const Rig& rig) {
    return {0, 0, rig.light.emissive_scale, rig.light.unlit_scale};
}

void car_look::set_constants(qv_scene::Scene& car, const Rig& rig, const CarColours& colours, float reflection) {
    car.set_engine_constant("gbuffer_MotionID", {{1, 0, 0, 0}});
    car.set_engine_constant("qvlighting_ambient", one(rig.ambience_vehicle.ambient));
    car.set_engine_constant("qvlighting_sky", one(rig.ambience_vehicle.sky));
    car.set_engine_constant("qvlighting_ground", one(rig.ambience_vehicle.ground));
    car.set_engine_constant("qvlighting_diffuse2", one(rig.kicker.diffuse));
    const V3& kicker = rig.kicker.travel;
    car.set_engine_constant("qvlighting_light_dir2", {{kicker.x, kicker.y, kicker.z, 0}});
    car.set_engine_constant("qvlighting_reflectionConstants", {{rig.light.packing, reflection, 1, 0}});
    car.set_engine_constant("qvlighting_constants1", {emissive_constants(rig)});
    car.set_engine_constant("qv_deferred_gbuffer_globalFace", {{1, 0, 0, 0}});

    // Without surface colours these three constants are not touched, and the scene keeps what it
    // has for them. The same holds for the paint below.
    if (colours.surface) {
        car.set_engine_constant("VehiclePaintAndDamage_dirtColor", one(colours.surface->dirt));
        car.set_engine_constant("VehiclePaintAndDamage_undercoatColor", one(colours.surface->undercoat));
        car.set_engine_constant("VehiclePaintAndDamage_baseMetalColor", one(colours.surface->base_metal));
    }
    // The environment wins over the colours passed in, and replaces all three of them together,
    // never a single one.
    const auto wanted = paint_from_environment();
    if (const auto& paint = wanted ? wanted : colours.paint) {
        car.set_engine_constant("VehiclePaintAndDamage_paintColour", one(paint->paint));
        car.set_engine_constant("VehiclePaintAndDamage_lacquerColour", one(paint->lacquer));
        car.set_engine_constant("VehiclePaintAndDamage_flakeColour", one(paint->flake));
    }
}

void car_look::set_missing_texture(qv_scene::Scene& car) {
    constexpr std::uint32_t damage_map = 10;  // the register that the cars' shaders read it from
    car.set_missing_texture(damage_map, {0, 0, 0, 0}, false);
}

void car_look::set_livery(const qv_gpu::Device& device, qv_scene::Scene& car, const Image& livery,
                          std::uint32_t first_mip) {
    // Has to live until the texels are copied, because `levels` holds pointers into it.
    const std::vector<Image> smaller = livery.smaller_levels();
    std::vector<const Image*> levels = {&livery};
    for (const Image& level : smaller) levels.push_back(&level);
    // Level 0 is the livery itself. For 1024 x 2048 there are 12 levels, and a first_mip of 1
    // makes the texture start at 512 x 1024. At least one level must be left, since front() is
    // read next.
    levels.erase(levels.begin(), levels.begin() + first_mip);
    std::vector<std::uint8_t> texels;
    texels.reserve(levels.front()->rgba.size() * 3 / 2);  // all others together take a third of the first
    // All levels go into one block without gaps, largest first, to match the single span that the
    // texture is created from.
    for (const Image* level : levels) texels.insert(texels.end(), level->rgba.begin(), level->rgba.end());
    const auto texture = device.create_texture({.label = "vehicle_diffuseMap",
                                                .format = qv_gpu::TextureFormat::Rgba8UnormSrgb,
                                                .width = levels.front()->width,
                                                .height = levels.front()->height,
                                                .mip_levels = static_cast<std::uint32_t>(levels.size())},
                                               std::as_bytes(std::span(texels)));
    if (!texture) qv_base::fatal(texture.error().text);  // every GPU takes one of this size
    // The scene gets just the view. The texture object ends with this function, so the view has to
    // keep the texels alive.
    car.set_named_view("vehicle_diffuseMap", texture->create_view({.label = "vehicle_diffuseMap"}));
}

void car_look::set_reflection(qv_scene::Scene& car, qv_gpu::TextureView view) {
    car.set_named_view("ParaboloidEnvMap_paraboloidEnvMapFront", std::move(view));
}

void car_look::set_reflection_axes(qv_scene::Scene& car, const M4& axes) {
    std::vector<V4> rows;
    for (int i = 0; i < 3; ++i) {
        // With row vectors, component i of a turned direction is its dot product with column i. So
        // the columns are sent, one per constant, and their fourth element, the translation, is
        // dropped.
        const V4 row = axes.column(i);
        rows.push_back({row.x, row.y, row.z, 0});
    }
    car.set_engine_constant("ParaboloidEnvMap_paraboloidBasis", std::move(rows));
}

qv_gpu::Texture car_look::plain_reflection(const qv_gpu::Device& device, const Rig& rig) {
    const Image picture = envmap::build(rig);
    auto texture = device.create_texture({.label = "paraboloid env", .width = picture.width, .height = picture.height},
                                         std::as_bytes(std::span(picture.rgba)));
    if (!texture) qv_base::fatal(texture.error().text);
    return std::move(*texture);
}

void car_look::dress(const qv_gpu::Device& device, qv_scene::Scene& car, const RaceArchives& archives,
                     std::string_view name, const Rig& rig, std::int32_t number) {
    set_missing_texture(car);
    // Every achievement is reported at stage 0, so no slot shows an earned one; the number and
    // placeholders still appear. Without a painter the scene gets no livery from here.
    if (const auto painter = LiveryPainter::create(*archives.resident, name)) {
        set_livery(device, car, painter->compose(number, [](std::string_view) { return 0u; }));
    }
    set_constants(car, rig, {rig::palette(archives, name), rig::surface_colours(archives)}, 1);
    set_reflection(car, plain_reflection(device, rig).create_view({.label = "paraboloid env"}));
    // Has to go with the picture set above: envmap::build() puts the sky in one disk and the
    // ground in the other, so up is the axis of the disks and not the car's length.
    set_reflection_axes(car, envmap::plain_axes);
}

}  // namespace qv_world
