/*
 * Loads the cars of a race and lists them for drawing. The model's body and its front and rear
 * wheel are loaded once each; every car then gets twins of these scenes, painted with its own
 * livery and colours. The constructor keeps that order, since the twins need finished originals,
 * and files that are missing are noted in the load statistics instead of ending the load. For each
 * view `place` then sets the camera on the scenes of the cars in sight and appends them to the
 * list to draw.
 */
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

// The words hold the bits of floats, so they are reinterpreted and not converted: 0x3f800000
// becomes 1.0, where a cast would give 1065353216.
std::vector<V4> deform_points_of(std::span<const qv_assets::deform::Point> words) {
    std::vector<V4> points;
    for (const auto& [x, y, z, w] : words) {
        points.push_back(
            {std::bit_cast<float>(x), std::bit_cast<float>(y), std::bit_cast<float>(z), std::bit_cast<float>(w)});
    }
    return points;
}

// The result is dropped on purpose: a picture that cannot be written must not stop the cars from
// loading.
void write_picture(const std::string& path, const qv_world::Image& image) {
    std::ignore =
        qv_base::write_file(qv_base::path_from_utf8(path), qv_base::encode_png(image.width, image.height, image.rgba));
}

// Gives each car of a race its colours, its livery and its number.
class PaintShop {
public:
    // Prepares what all cars share. Without a rig there are no colours or reflections to set, only
    // liveries. The plain reflection is made just for a rig without a picture of the place, which
    // is the one case where `mirror_place` uses it.
    PaintShop(const qv_gpu::Device& device, const qv_level::RaceArchives& archives, const Cars::Request& request)
        : device_(device), archives_(archives), request_(request) {
        if (!switches::is_set("QV_NO_LIVERY")) {
            painter_ = qv_world::LiveryPainter::create(*archives.resident, request.model);
        }
        if (!request.rig) return;
        surface_ = qv_world::rig::surface_colours(archives);
        if (!request.reflection) plain_reflection_ = car_look::plain_reflection(device, *request.rig);
    }

    // The player's car has place 0.
    void paint(Scene& body, std::size_t place) const {
        if (painter_) {
            // The others are numbered from their place: place 3 wears number 4, with every
            // achievement at stage 0.
            const qv_world::Image livery =
                place == 0 ? players_livery() : livery_of(static_cast<std::int32_t>(place) + 1, 0);
            car_look::set_livery(device_, body, livery, place == 0 ? 0 : 1);  // the others are seldom seen from near
        }
        if (!request_.rig) return;
        // A palette for this place comes first; if there is none, the one that the model has
        // without a place is used.
        auto colours = qv_world::rig::palette(archives_, request_.model, place);
        if (!colours) colours = qv_world::rig::palette(archives_, request_.model);
        const qv_world::EnvMap* place_around = request_.reflection;
        // The rig's own contribution only counts when there is a picture of the place to mirror;
        // the plain reflection goes with 1.
        car_look::set_constants(body, *request_.rig, {colours, surface_},
                                place_around ? request_.rig->reflection.contributions.w : 1);
        mirror_place(body);
    }

    // A car's body and its wheels mirror the same.
    void mirror_place(Scene& part) const {
        if (!request_.rig) return;
        const qv_world::EnvMap* place_around = request_.reflection;
        car_look::set_reflection(part, place_around ? place_around->view() : plain_reflection_.create_view({}));
        car_look::set_reflection_axes(part, qv_world::envmap::plain_axes);
    }

private:
    // `stage` is the one that every achievement has reached.
    qv_world::Image livery_of(std::int32_t number, std::uint32_t stage) const {
        // The painter asks for a stage by the achievement's name; the name is ignored, so all get
        // the same one.
        return painter_->compose(number, [stage](std::string_view) { return stage; });
    }

    qv_world::Image players_livery() const {
        // The two variables go before the requested number and stage 0. Text that does not parse
        // as a number changes nothing.
        const std::string number = qv_system::environment("QV_NUMBER").value_or("");
        const std::string stage = qv_system::environment("QV_LIVERY_STAGES").value_or("");
        qv_world::Image livery =
            livery_of(qv_base::parse_i32(number).value_or(request_.number), qv_base::parse_u32(stage).value_or(0));
        if (const auto path = qv_system::environment("QV_LIVERY_DUMP")) write_picture(*path, livery);
        return livery;
    }

    // These three are references, so a shop must not outlive what it was made from; `add_cars`
    // keeps it only while it runs.
    const qv_gpu::Device& device_;
    const qv_level::RaceArchives& archives_;
    const Cars::Request& request_;
    std::optional<qv_world::LiveryPainter> painter_;  // none: the cars keep the textures of their model
    std::optional<qv_world::SurfaceColours> surface_;
    qv_gpu::Texture plain_reflection_;  // without a picture of the place
};

}  // namespace

Cars::Cars(const qv_gpu::Device& device, const qv_level::RaceArchives& archives, const qv_materials::Library& materials,
           qv_scene::Textures& textures, const Request& request, LoadStats& stats) {
    progress::say("car: wheels");
    load_wheels(device, archives, materials, textures, request.model, stats);
    progress::say("car: body, livery, reflections");
    load_body(device, archives, materials, textures, request.model, stats);
    // The loaders return early without a word when a file is missing. An empty scene is how that
    // shows here.
    if (!body_) stats.left_out.emplace_back("the cars' bodies");
    if (!front_wheel_ || !rear_wheel_) stats.left_out.emplace_back("the cars' wheels");
    if (!is_invisible()) add_cars(device, archives, request);
}

// Leaves both wheels empty if the handling file is missing or has no centres, because without them
// nobody knows where a wheel belongs. If only one axle's model is missing, the other is still
// loaded.
void Cars::load_wheels(const qv_gpu::Device& device, const qv_level::RaceArchives& archives,
                       const qv_materials::Library& materials, qv_scene::Textures& textures, std::string_view model,
                       LoadStats& stats) {
    const auto file = [&](const std::string& path) { return qv_level::archives::entry(*archives.resident, path); };
    const auto handling = file(fmt::format("vehicles/handling/configs/{}.rdata", model));
    const auto centres = handling ? qv_driving::wheel_centres(*handling) : std::nullopt;
    if (!centres) return;
    wheel_centres_.assign(centres->begin(), centres->end());

    qv_scene::ScopedTextures wheel_textures(textures, fmt::format("vehicles/bodies/{0}/{0}_whls.textures", model));
    const std::string detail = qv_system::environment("QV_WHEEL_LOD").value_or("high");
    // The axle is part of the file's name: a model "abc" at the usual detail has abc_fw_high.model
    // in front and abc_bw_high.model behind.
    for (const auto& [axle, scene] : {std::pair{"fw", &front_wheel_}, {"bw", &rear_wheel_}}) {
        const auto wheel =
            ModelFile::parse(file(fmt::format("vehicles/bodies/{0}/{0}_{1}_{2}.model", model, axle, detail)));
        if (!wheel) continue;
        *scene = std::make_unique<Scene>(device);
        (*scene)->set_engine_constant("gbuffer_MotionID", {{1, 0, 0, 0}});
        (*scene)->set_engine_constant("qvlighting_reflectionConstants", {{1, 1, 0, 0}});
        const qv_scene::Report report = wheel->add_to(**scene, materials, wheel_textures);
        stats.draws += 2 * report.drawn;  // one for each side
        stats.missing_on_cars += report.missing_material;
        (*scene)->finish();
    }
}

// Needs both the model and its deform points and leaves the body empty if either is missing.
void Cars::load_body(const qv_gpu::Device& device, const qv_level::RaceArchives& archives,
                     const qv_materials::Library& materials, qv_scene::Textures& textures, std::string_view model,
                     LoadStats& stats) {
    const auto file = [&](const char* ending) {
        return qv_level::archives::entry(*archives.resident, fmt::format("vehicles/bodies/{0}/{0}{1}", model, ending));
    };
    const auto body = ModelFile::parse(file("_high.model"));
    const auto deform = file(".deform");
    // The empty error only gives both branches one type; below, a missing file and an unreadable
    // one count the same.
    const auto points = deform ? qv_assets::deform::points(*deform) : std::unexpected(qv_assets::bytes::Error{});
    if (!body || !points) return;

    auto scene = std::make_unique<Scene>(device);
    scene->set_deform_points(deform_points_of(*points));
    car_look::set_missing_texture(*scene);
    qv_scene::ScopedTextures body_textures(textures, fmt::format("vehicles/bodies/{0}/{0}.textures", model));
    const qv_scene::Report report = body->add_to(*scene, materials, body_textures);
    stats.draws += report.drawn;
    stats.missing_on_cars += report.missing_material;
    stats.note_errors(report);
    scene->finish();
    // A body of which nothing would be drawn is dropped, so the constructor reports it as left out
    // and no car gets a twin of it.
    if (report.drawn > 0) body_ = std::move(scene);
}

// A car is added for every place even when there is no body, since `place` pairs cars and poses by
// their index. Each twin is painted before it is finished.
void Cars::add_cars(const qv_gpu::Device& device, const qv_level::RaceArchives& archives, const Request& request) {
    const PaintShop paint_shop(device, archives, request);
    const qv_world::Rig* rig = request.rig;
    for (std::size_t place = 0; place < request.count; ++place) {
        Car& car = cars_.emplace_back();
        if (body_) {
            car.body = Scene::twin_of(*body_);
            paint_shop.paint(*car.body, place);
            car.body->finish();
        }
        for (std::size_t number = 0; number < wheel_centres_.size(); ++number) {
            // The first two centres belong to the front axle, the others to the rear. A wheel
            // keeps its number even if the other axle has no model, because the poses are looked
            // up by it.
            const auto& model = number < 2 ? front_wheel_ : rear_wheel_;
            if (!model) continue;
            Wheel& wheel = car.wheels.emplace_back(number, wheel_centres_[number], Scene::twin_of(*model));
            // Replaces the reflection constants that `load_wheels` gave the original, now that the
            // rig's packing is known.
            if (rig) {
                wheel.scene.set_engine_constant("qvlighting_reflectionConstants", {{rig->light.packing, 1, 0, 0}});
                wheel.scene.set_engine_constant("qvlighting_constants1", {car_look::emissive_constants(*rig)});
            }
            paint_shop.mirror_place(wheel.scene);
            wheel.scene.finish();
        }
    }
}

// `drawn` receives pointers to the scenes and to the camera, so the list must be used up before
// the cars or the camera go away. Entries already in it stay.
void Cars::place(const qv_scene::Camera& camera, qv_scene::ViewSlot slot, std::span<const qv_sandbox::CarPose> poses,
                 float radius, std::vector<qv_scene::SceneView>& drawn) {
    const auto add = [&](Scene& scene, const M4& transform) {
        scene.set_camera_for(camera, transform, slot);
        drawn.push_back({&scene, &camera});
    };
    // Cars without a pose and poses without a car are passed over.
    for (std::size_t i = 0; i < std::min(cars_.size(), poses.size()); ++i) {
        const qv_sandbox::CarPose& pose = poses[i];
        // Tests a sphere of `radius` about the car's origin; outside the view, the body and the
        // wheels are left out together.
        if (!camera.sees(pose.transform.point({}), radius)) continue;
        // Only the body leans. The lean is applied in the car's own frame, before the transform
        // puts the car in the world; the wheels below get the transform alone and stay on the
        // road.
        if (cars_[i].body) add(*cars_[i].body, pose.lean * pose.transform);
        for (Wheel& wheel : cars_[i].wheels) {
            // A pose without wheels shows them at rest at their centres.
            qv_sandbox::WheelView view = {.position = wheel.centre};
            if (pose.wheels) view = (*pose.wheels)[wheel.number];
            // Decided by the centre at rest and not by the pose, so a wheel cannot change sides
            // while it moves. Positive x is the left.
            const bool is_left = wheel.centre.x >= 0;
            add(wheel.scene,
                car_look::wheel_matrix(is_left, view.position, view.steering, view.rotation) * pose.transform);
        }
    }
}

// Turns the mirrored surroundings for all cars at once, bodies and wheels alike, so that they go
// on matching each other.
void Cars::set_reflection_axes(const M4& axes) {
    for (Car& car : cars_) {
        if (car.body) car_look::set_reflection_axes(*car.body, axes);
        for (Wheel& wheel : car.wheels) car_look::set_reflection_axes(wheel.scene, axes);
    }
}

}  // namespace qv_visual
