#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <stdexcept>

#include "make-demo-game/content/car_body.hpp"
#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/level_looks.hpp"
#include "make-demo-game/content/materials.hpp"
#include "make-demo-game/content/paint.hpp"
#include "make-demo-game/content/shapes.hpp"
#include "make-demo-game/content/track.hpp"
#include "make-demo-game/content/wheels.hpp"

// What stands behind the menus: the town in the evening, the cars on its road, and the cards of the main menu. The
// front-end map puts them together.
namespace demo {

namespace {

const std::string models_folder = "ui/frontend/models/";

// From here the menus look along the road, at the end of the last bend. The ground is even there. In the menus' own
// space this place is 0, the view goes along -z, and x is on the right.
struct Spot {
    Point foot;
    float heading;

    Point direction(const Point& d) const {
        const Point right = right_of(heading), ahead = ahead_of(heading);
        return {d[0] * right[0] + d[2] * right[2], d[1], -d[0] * ahead[0] - d[2] * ahead[2]};
    }
};

// Models of the level as they are seen from a spot: one part for each material, and only triangles with a corner that
// is in sight.
std::vector<ModelPart> seen_from(const Spot& spot, const std::vector<ModelPart>& parts, bool (*is_in_sight)(Point)) {
    std::map<std::string, ModelPart> merged;
    for (const ModelPart& part : parts) {
        if (part.pass.starts_with("shadow")) continue;  // menus have none
        ModelPart& to = merged.try_emplace(part.material, ModelPart{part.material, part.pass}).first->second;
        std::map<std::uint16_t, std::uint16_t> numbers;  // of the vertices that were taken
        for (std::size_t i = 0; i < part.indices.size(); i += 3) {
            const auto corners = std::span(part.indices).subspan(i, 3);
            const auto place = [&](std::uint16_t corner) {
                return spot.direction(part.vertices[corner].position - spot.foot);
            };
            if (std::ranges::none_of(corners, is_in_sight, place)) continue;
            for (const std::uint16_t corner : corners) {
                const auto next = static_cast<std::uint16_t>(to.vertices.size());
                const auto [number, is_new] = numbers.try_emplace(corner, next);
                const ModelVertex& vertex = part.vertices[corner];
                if (is_new) to.vertices.push_back({place(corner), spot.direction(vertex.normal), vertex.texture});
                to.indices.push_back(number->second);
            }
        }
    }
    std::vector<ModelPart> result;
    for (auto& [material, part] : merged) result.push_back(std::move(part));
    return result;
}

// Body and wheels in one model.
std::vector<ModelPart> whole_car(const BodyShape& body) {
    const CarFrame& frame = body.frame;
    std::vector<ModelPart> parts = body_model(body);
    for (const float side : {-1.f, 1.f}) {
        for (const float axle : {frame.front_axle, frame.rear_axle}) {
            for (ModelPart wheel : wheels::model(frame.wheel_radius, frame.wheel_half_width, 32)) {
                for (ModelVertex& vertex : wheel.vertices) {  // turned round on the right side
                    const auto [x, y, z] = vertex.position;
                    vertex.position = {side * (x + frame.half_track), y + frame.wheel_radius, side * z + axle};
                    vertex.normal = {side * vertex.normal[0], vertex.normal[1], side * vertex.normal[2]};
                }
                parts.push_back(std::move(wheel));
            }
        }
    }
    std::erase_if(parts, [](const ModelPart& part) { return part.pass.starts_with("shadow"); });
    return parts;
}

// It stands upright and faces the camera. Walls run their texture from 0 up to -1, which shows nothing of a clamped
// one.
ModelPart upright(const std::string& material, const Point& foot, float half_width, float height) {
    ModelPart part = part_in(material);
    add_wall(part, foot, {0, 0, 1}, half_width, height);
    for (ModelVertex& vertex : part.vertices) vertex.texture[1] += 1;
    return part;
}

// An entry of the main menu: its movie, and over that a picture that leans like the movie's plate.
std::vector<ModelPart> card() {
    constexpr float foot = -0.95f, height = 1.4f, lean = 0.06f;  // m; the movie fills a square
    ModelPart picture = part_in("fe_card_picture");
    picture.patch({-0.62f, foot + height - 0.09f, 0}, {1.25f, 0, 0}, {lean * 0.7f, 0.7f, 0}, {1, -1});
    for (ModelVertex& vertex : picture.vertices) vertex.texture[1] += 1;
    return {upright("fe_card", {-0.03f, foot, 0}, height / 2, height), picture};
}

void add_scene_models(Game& game) {
    const auto add = [&](const std::string& path, const std::vector<ModelPart>& parts) {
        game.archives[resident_archive].push_back({path + ".model", models::write(parts), Packing::lzss});
    };
    const RoadNode node = road_at(20);
    const Spot spot = {node.position, node.heading};
    add(models_folder + "fe_town", seen_from(spot, level_parts(Daytime::evening), [](Point p) {
            return p[2] < 14 && p[2] > -420 && std::abs(p[0]) < 22 - 1.15f * p[2];
        }));

    // The sky is turned so that it glows at the end of the road. The sun itself stands on the right, away from the
    // lists.
    constexpr float glow = 0.085f;  // turns
    const Spot sky = {{}, 2 * std::numbers::pi_v<float> * (sun::rotation + 0.5f + glow)};
    const auto everywhere = [](Point) { return true; };
    add(models_folder + "fe_sky", seen_from(sky, {sky_dome("evening_sky", 12)}, everywhere));

    // What paint mirrors: menus load the sky only when they are asked to, so the place has one of its own.
    const auto mirrored_sky = seen_from(sky, {sky_dome("mirrored_evening_sky", 16)}, everywhere);
    auto place = seen_from(spot, mirrored_place(), [](Point p) { return std::hypot(p[0], p[2]) < 130; });
    place.push_back(mirrored_sky.front());
    place.back().pass = "opaque";
    constexpr float nearer = 0.2f;  // cars mirror only what is near
    for (ModelVertex& vertex : place.back().vertices) vertex.position = nearer * vertex.position;
    add(models_folder + "reflectionmap/environments/town", place);
    add(models_folder + "reflectionmap/skydomes/evening", mirrored_sky);

    add(models_folder + "fe_card", card());
    add(models_folder + "fe_shade", {upright("fe_shade", {0.2f, -0.5f, 0}, 2.2f, 1)});
    add(models_folder + "fe_car_shadow",
        {part_in("fe_car_shadow").patch({-1.5f, 0.01f, -2.9f}, {0, 0, 5.8f}, {3, 0, 0})});
    for (const BodyShape& body : car_bodies())
        add("vehicles/frontend/bodies/" + body.frame.name + "/" + body.frame.name, whole_car(body));
}

// ---- Textures

float soft(float share) {
    share = std::clamp(share, 0.f, 1.f);
    return share * share * (3 - 2 * share);
}

// Dark glass under the lists, which fades out to the right. Light is blended, not what the screen shows of it: glass
// that lets 4 % through looks dark, not black.
Colour shade(float x, float) {
    return to_colour({0.02f, 0.03f, 0.06f}, 0.96f * soft(6 * (1 - x)));
}

Colour car_shadow(float x, float y) {
    const float across = std::abs(x - 0.5f), along = std::abs(y - 0.5f);
    return to_colour({0.015f, 0.02f, 0.035f}, 0.88f * soft(2.4f - 4.8f * across) * soft(3.9f - 7.7f * along));
}

textures::Texture painted(const std::string& name, std::uint32_t width, std::uint32_t height,
                          Colour (*colour)(float, float)) {
    const Picture picture = Picture::paint(width, height, [&](std::uint32_t column, std::uint32_t row) {
        return colour((static_cast<float>(column) + 0.5f) / static_cast<float>(width),
                      (static_cast<float>(row) + 0.5f) / static_cast<float>(height));
    });
    return texture(name, picture, Pixels::plain);
}

void add_scene_textures(Game& game) {
    auto& resident = game.archives[resident_archive];
    const auto copy_of_level = [&](const std::string& from, const std::string& to) {
        const std::vector<ArchiveEntry>& level = game.archives[level_archive(first_level)];
        const auto entry = std::ranges::find(level, from, &ArchiveEntry::path);
        if (entry == level.end()) throw std::logic_error("the menus' scenes need the level's textures");
        resident.push_back({models_folder + to, entry->contents, entry->packing});
    };
    copy_of_level(std::string(first_level) + ".textures", "fe_town.textures");
    copy_of_level("skydome/evening.textures", "fe_sky.textures");

    // The cards' own texture is never seen, but what replaces it is found by its name.
    const auto dark = [](float, float) { return Colour{8, 12, 22, 255}; };
    resident.push_back({models_folder + "fe_merged.textures",
                        textures::container({{models::material_hash("road"), "road", road_texture()},
                                             painted("fe_card", 4, 4, dark),
                                             painted("fe_card_picture", 4, 4, dark),
                                             painted("fe_shade", 256, 4, shade),
                                             painted("fe_car_shadow", 64, 128, car_shadow)}),
                        Packing::lzss});

    // The sky is brighter in the paint than it stands there: cars are to gleam.
    Picture sky = sky_picture(Daytime::evening, 128, 64);
    for (Colour& colour : sky.pixels) {
        for (std::uint8_t& channel : colour) channel = static_cast<std::uint8_t>(std::min(255, channel * 8 / 5));
    }
    const auto mirrored_sky = texture("mirrored_evening_sky", sky);
    for (const char* name : {"environments/town", "skydomes/evening"}) {
        resident.push_back({models_folder + "reflectionmap/" + name + ".textures",
                            textures::container({mirrored_place_texture(), mirrored_sky}), Packing::lzss});
    }
}

void add_scene_cameras(Game& game) {
    auto& resident = game.archives[resident_archive];
    resident.push_back({"ui/frontend/cameras/cameras.xml", to_bytes(R"(<Cameras>
<Camera FriendlyName="FE_main" Data="menu"></Camera>
<Camera FriendlyName="FE_list" Data="list"></Camera>
<Camera FriendlyName="VehicleSelectCamera" Data="list">
  <Behavior Type="OffsetPositionRelativeToCamera" Data="beside_list"/>
</Camera>
</Cameras>
)")});
    resident.push_back({"ui/frontend/cameras/cameras.params", to_bytes(R"(!directory: /Cameras/Data/
/Cameras/Data/menu:
	'FieldOfView16To9' = 45.0 (10.0, 120.0);
!directory: /Cameras/Data/
/Cameras/Data/list:
	'FieldOfView16To9' = 42.0 (10.0, 120.0);
!directory: /Cameras/Data/
/Cameras/Data/beside_list:
	'XOffset' = 1.5 (-10.0, 10.0);
	'YOffset' = 0.7 (-10.0, 10.0);
)")});
}

}  // namespace

void add_menu_scenes(Game& game) {
    add_scene_models(game);
    add_scene_textures(game);
    add_scene_cameras(game);
    std::vector<SceneMaterial> materials = level_materials();
    std::ranges::copy(menu_materials(), std::back_inserter(materials));
    for (ArchiveEntry& entry : material_records(materials)) {
        entry.path = "ui/frontend/" + entry.path;
        game.archives[resident_archive].push_back(std::move(entry));
    }
}

}  // namespace demo
