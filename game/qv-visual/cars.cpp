#include "qv-visual/cars.hpp"

#include <fmt/format.h>

#include <bit>

#include "qv-assets/deform.hpp"
#include "qv-base/files.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/png.hpp"
#include "qv-driving/car_spec.hpp"
#include "qv-system/system.hpp"
#include "qv-visual/progress.hpp"
#include "qv-world/car_look.hpp"
#include "qv-world/model_file.hpp"
#include "qv-world/switches.hpp"

namespace qv_visual {
namespace {

using qv_math::M4;
using qv_math::V3;
using qv_math::V4;
using qv_scene::Scene;
using qv_world::ModelFile;
namespace car_look = qv_world::car_look;
namespace switches = qv_world::switches;

std::vector<V4> deform_points_of(std::span<const qv_assets::deform::Point> words) {
    std::vector<V4> points;
    for (const auto& [x, y, z, w] : words) {
        points.push_back(
            {std::bit_cast<float>(x), std::bit_cast<float>(y), std::bit_cast<float>(z), std::bit_cast<float>(w)});
    }
    return points;
}

// What the switches say of the player's livery.
struct PlayerLivery {
    std::int32_t number;
    std::uint32_t stage;  // that every achievement has reached

    static PlayerLivery from_env(std::int32_t number) {
        return {qv_base::parse_i32(qv_system::environment("QV_NUMBER").value_or("")).value_or(number),
                qv_base::parse_u32(qv_system::environment("QV_LIVERY_STAGES").value_or("")).value_or(0)};
    }
};

void write_picture(const std::string& path, const qv_world::Image& image) {
    std::ignore =
        qv_base::write_file(qv_base::path_from_utf8(path), qv_base::encode_png(image.width, image.height, image.rgba));
}

}  // namespace

Cars::Cars(const qv_gpu::Device& device, const qv_scene::RaceArchives& archives, const qv_materials::Library& materials,
           qv_scene::Textures& textures, const Request& request, LoadStats& stats) {
    progress::say("car: wheels");
    load_wheels(device, archives, materials, textures, request.model, stats);
    progress::say("car: body, livery, reflections");
    load_body(device, archives, materials, textures, request.model, stats);
    if (!is_invisible()) add_cars(device, archives, request);
}

void Cars::load_wheels(const qv_gpu::Device& device, const qv_scene::RaceArchives& archives,
                       const qv_materials::Library& materials, qv_scene::Textures& textures, std::string_view model,
                       LoadStats& stats) {
    const auto file = [&](const std::string& path) { return qv_scene::archives::entry(*archives.resident, path); };
    const auto handling = file(fmt::format("vehicles/handling/configs/{}.rdata", model));
    const auto centres = handling ? qv_driving::wheel_centres(*handling) : std::nullopt;
    if (!centres) return;
    wheel_centres_.assign(centres->begin(), centres->end());

    qv_scene::ScopedTextures wheel_textures(textures, fmt::format("vehicles/bodies/{0}/{0}_whls.textures", model));
    const std::string detail = qv_system::environment("QV_WHEEL_LOD").value_or("high");
    for (const auto& [axle, scene] : {std::pair{"fw", &front_wheel_}, {"bw", &rear_wheel_}}) {
        const auto wheel =
            ModelFile::parse(file(fmt::format("vehicles/bodies/{0}/{0}_{1}_{2}.model", model, axle, detail)));
        if (!wheel) continue;
        *scene = std::make_unique<Scene>(device);
        (*scene)->set_engine_constant("gbuffer_MotionID", {{1, 0, 0, 0}});
        (*scene)->set_engine_constant("qvlighting_reflectionConstants", {{1, 1, 0, 0}});
        stats.draws += wheel->add_to(**scene, materials, wheel_textures).drawn;
        (*scene)->finish();
    }
}

void Cars::load_body(const qv_gpu::Device& device, const qv_scene::RaceArchives& archives,
                     const qv_materials::Library& materials, qv_scene::Textures& textures, std::string_view model,
                     LoadStats& stats) {
    const auto file = [&](const char* ending) {
        return qv_scene::archives::entry(*archives.resident, fmt::format("vehicles/bodies/{0}/{0}{1}", model, ending));
    };
    const auto body = ModelFile::parse(file("_high.model"));
    const auto deform = file(".deform");
    const auto points = deform ? qv_assets::deform::points(*deform) : std::unexpected(qv_assets::bytes::Error{});
    if (!body || !points) return;

    auto scene = std::make_unique<Scene>(device);
    scene->set_deform_points(deform_points_of(*points));
    car_look::set_missing_texture(*scene);
    qv_scene::ScopedTextures body_textures(textures, fmt::format("vehicles/bodies/{0}/{0}.textures", model));
    const qv_scene::Report report = body->add_to(*scene, materials, body_textures);
    stats.draws += report.drawn;
    stats.note_errors(report);
    scene->finish();
    if (report.drawn > 0) body_ = std::move(scene);
}

void Cars::add_cars(const qv_gpu::Device& device, const qv_scene::RaceArchives& archives, const Request& request) {
    const auto painter = switches::is_set("QV_NO_LIVERY")
                             ? std::nullopt
                             : qv_world::LiveryPainter::create(*archives.resident, request.model);
    const qv_world::Rig* rig = request.rig;
    const auto surface = rig ? qv_world::rig::surface_colours(archives) : std::nullopt;
    const qv_gpu::Texture plain =
        rig && !request.reflection ? car_look::plain_reflection(device, *rig) : qv_gpu::Texture();

    const auto paint = [&](Scene& body, std::size_t place) {
        const bool is_player = place == 0;
        if (painter) {
            const auto player = PlayerLivery::from_env(request.number);
            const auto livery = painter->compose(is_player ? player.number : static_cast<std::int32_t>(place) + 1,
                                                 [&](std::string_view) { return is_player ? player.stage : 0; });
            const auto dump = qv_system::environment("QV_LIVERY_DUMP");
            if (dump && is_player) write_picture(*dump, livery);
            // The others are seldom seen from so near.
            car_look::set_livery(device, body, livery, is_player ? 0 : 1);
        }
        if (!rig) return;
        auto colours = qv_world::rig::palette(archives, request.model, place);
        if (!colours) colours = qv_world::rig::palette(archives, request.model);
        car_look::set_constants(body, *rig, {colours, surface},
                                request.reflection ? rig->reflection.contributions.w : 1);
        car_look::set_reflection(body, request.reflection ? request.reflection->view() : plain.create_view({}));
        car_look::set_reflection_axes(body, qv_world::envmap::plain_axes);
    };

    for (std::size_t place = 0; place < request.count; ++place) {
        Car& car = cars_.emplace_back();
        if (body_) {
            car.body = Scene::twin_of(*body_);
            paint(*car.body, place);
            car.body->finish();
        }
        for (std::size_t number = 0; number < wheel_centres_.size(); ++number) {
            const auto& model = number < 2 ? front_wheel_ : rear_wheel_;
            if (!model) continue;
            Wheel& wheel = car.wheels.emplace_back(number, wheel_centres_[number], Scene::twin_of(*model));
            if (rig) {
                wheel.scene.set_engine_constant("qvlighting_reflectionConstants", {{rig->light.packing, 1, 0, 0}});
                wheel.scene.set_engine_constant("qvlighting_constants1", {car_look::emissive_constants(*rig)});
            }
            wheel.scene.finish();
        }
    }
}

void Cars::place(const qv_scene::Camera& camera, qv_scene::ViewSlot slot, std::span<const qv_sandbox::CarPose> poses,
                 float radius, std::vector<qv_scene::SceneView>& drawn) {
    const auto add = [&](Scene& scene, const M4& transform) {
        scene.set_camera_for(camera, transform, slot);
        drawn.push_back({&scene, &camera});
    };
    for (std::size_t i = 0; i < std::min(cars_.size(), poses.size()); ++i) {
        const qv_sandbox::CarPose& pose = poses[i];
        if (!camera.sees(pose.transform.point({}), radius)) continue;
        if (cars_[i].body) add(*cars_[i].body, pose.transform);
        for (Wheel& wheel : cars_[i].wheels) {
            qv_sandbox::WheelView view = {.position = wheel.centre};
            if (pose.wheels) view = (*pose.wheels)[wheel.number];
            const bool is_left = wheel.centre.x >= 0;
            add(wheel.scene,
                car_look::wheel_matrix(is_left, view.position, view.steering, view.rotation) * pose.transform);
        }
    }
}

void Cars::set_reflection_axes(const M4& axes) {
    for (Car& car : cars_) {
        if (car.body) car_look::set_reflection_axes(*car.body, axes);
    }
}

}  // namespace qv_visual
