/*
 * Turns the instances of a layer into items that can be drawn, loading models, textures and light
 * from the resident archive. For each instance, item_of finds the textures to be swapped, model_of
 * looks for a kept model or has build make one, and the item gets a twin of that model's scene
 * with its own mirror views. The light decides much of this: without it there is no polished
 * floor, no dressed car and no look for post-processing. The environment that cars mirror is
 * loaded once, when the first lit car is shown or prepared.
 */
#include "qv-menu/loader.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <tuple>

#include "qv-base/debug.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-world/car_look.hpp"
#include "qv-world/global_light.hpp"
#include "qv-world/model_file.hpp"
#include "qv-world/switches.hpp"

namespace qv_menu {
namespace {

using qv_math::M4;
using qv_math::V3;
using qv_math::V4;
using qv_scene::Pass;
using qv_scene::Scene;
using qv_world::Rig;
using Clock = std::chrono::steady_clock;
namespace car_look = qv_world::car_look;
namespace switches = qv_world::switches;
namespace tuning = qv_world::tuning;

const std::string models_folder = "ui/frontend/models/";

// Constants are set as lists of four-part vectors; the fourth part is 0 here.
std::vector<V4> one(const std::array<float, 3>& vector) {
    return {{vector[0], vector[1], vector[2], 0}};
}

// The ending tells what went wrong; a file that is missing altogether gives the bare name.
std::string problem(const Inst& instance, qv_world::ModelFile::Missing missing) {
    using enum qv_world::ModelFile::Missing;
    return instance.model.file_name + (missing == Model ? " (parse)" : missing == Data ? " (stream)" : "");
}

// The samplers whose textures are sRGB.
std::set<std::string, std::less<>> srgb_names() {
    // A list in the setting replaces the default instead of adding to it: "a,b" gives just those
    // two names, and "none" gives no names.
    const auto wanted = switches::text("QV_FE_SRGB");
    if (!wanted) return {"PodReflection_diff_spec_0_diffuse"};
    if (*wanted == "none") return {};
    const auto names = qv_base::split(*wanted, ',');
    return {names.begin(), names.end()};
}

void print_times(const Inst& instance, const LoadedModel& model, const Bank& bank, Clock::time_point start) {
    const std::chrono::duration<double> seconds = Clock::now() - start;
    const qv_scene::Report& report = model.report;
    const auto first = report.failures.empty() ? std::nullopt : std::optional(report.failures.front());
    fmt::print(stderr, "{} {:.2f} s ({} draws, not drawn pass {}, missing material {}, skipped {}, errors {})\n",
               instance.path, seconds.count(), report.drawn, report.no_pass, report.missing_material, report.skipped,
               qv_base::debug(first));
    if (!bank.missing().empty())
        fmt::print(stderr, "missing in {}: [{:08x}]\n", instance.path, fmt::join(bank.missing(), ", "));
}

}  // namespace

Loader::Loader(const qv_gpu::Device& device, const qv_assets::ark::ArkSource& resident)
    : device_(device),
      resident_(resident),
      archives_{&resident, &resident, &resident, &resident},
      materials_(qv_materials::Library::from_ark(resident)),
      built_(std::make_shared<qv_scene::PipelineCache>(device)) {
    const auto read = [&](const char* path) { return tuning::read(qv_level::archives::entry(resident, path)); };
    if (const auto tweaks = read("ui/frontend/params/uitweaks.params"))
        mirror_tweaks_ = qv_world::Planar::Tweaks::from_params(*tweaks);
    auto base = read("ui/frontend/params/postprocess.params"),
         database = read("ui/frontend/params/postprocessdb.params");
    // Both tables are needed: with one of them missing, post_params_ stays empty and load sets no
    // look.
    if (base && database) post_params_ = {std::move(*base), std::move(*database)};
}

// Models that were built before the light came would stay in models_ without it, so this has to
// run first. The light is set only when both its parameters and its pass were loaded.
void Loader::add_light() {
    if (switches::is_set("QV_FE_UNLIT")) return;
    const std::string name = "timeofday_01";
    const auto params = tuning::read(
        qv_level::archives::entry(resident_, models_folder + "lightrigs/" + name + "/" + name + ".params"));
    if (!params) return;
    Rig rig = Rig::from_params(name, *params);
    if (switches::is_set("QV_FE_TIME")) fmt::print(stderr, "{}\n", debug(rig));
    auto pass = qv_world::load_lighting(resident_, device_, rig.light, switches::is_set("QV_FE_SHADOW"));
    // The rig is moved last, since the pass is made from its light.
    if (pass) light_ = {std::move(*pass), std::move(rig)};
}

Layer3d Loader::load(const qv_frontend::map::Layer& layer, std::vector<Inst> instances, const CardFeed& feed,
                     std::uint32_t width, std::uint32_t height) {
    Layer3d loaded;
    loaded.mirror_plane = light_ ? reflection_plane(layer) : std::nullopt;
    // The mirror must be there before the items are made, because item_of hands its view to each
    // of them.
    if (loaded.mirror_plane) loaded.mirror.emplace(device_, width, height, *loaded.mirror_plane, mirror_tweaks_);
    for (Inst& instance : instances) {
        if (auto item = item_of(std::move(instance), feed, loaded)) loaded.items.push_back(std::move(*item));
    }
    if (light_ && post_params_) loaded.look = loader::post_state(post_params_->database, layer.name);
    return loaded;
}

void Loader::prepare(const Inst& car) {
    // load_place reads the rig of the light, so it must not run without one.
    if (light_) load_place();
    std::ignore = model_of(car, {});  // what is missing is told when it is to be shown
}

// Swaps are resolved before the model is loaded, because the replaced textures are part of what
// model_of looks up. A swap for a texture that the model lacks is noted in the statistics and then
// dropped.
std::optional<Item> Loader::item_of(Inst instance, const CardFeed& feed, Layer3d& layer) {
    std::vector<Item::TextureSwap> swaps;
    Bank::Overrides overrides;
    std::optional<Bank> textures;
    for (const auto& swap : instance.model.swaps) {
        // Opened at the first swap, so models without swaps skip this step.
        if (!textures) textures = Bank::open(resident_, containers_, instance.path, true);
        const auto texture = textures->hash_of(swap.target);
        layer.stats.swaps.push_back({instance.model.file_name, swap.target, texture.has_value()});
        if (!texture) continue;
        swaps.push_back({*texture, swap});
        // The entry is made even when the feed has no picture, so the texture still counts in the
        // name under which the model is kept. If a second swap gets no picture, that of the first
        // one stays.
        auto& own = overrides[*texture];  // two swaps may name one texture
        if (const auto picture = feed(instance, swap)) own = dds_bgra8(picture->width, picture->height, picture->rgba);
    }

    auto model = model_of(instance, std::move(overrides));
    if (!model) {
        layer.stats.not_found.push_back(model.error());
        return std::nullopt;
    }
    layer.stats.add(**model);
    // The model may be shared with other items, so this item's views and new pictures go to the
    // twin.
    Item item = {.instance = std::move(instance),
                 .model = *model,
                 .scene = Scene::twin_of((*model)->scene),
                 .swaps = std::move(swaps)};
    // Start and end are the same and progress is 1, so the item rests until the first retarget.
    item.move = {item.instance.world, item.instance.world};
    item.hidden = item.instance.hidden;
    if (layer.mirror) item.scene.set_named_view("PodReflection_reflectionBlurTexture", layer.mirror->view());
    if (light_ && car_of(item.instance.path)) mirror_place(item.scene, item.instance.world);
    item.scene.finish();
    // All models share some containers: that one has a texture of this name does not mean that this model shows it.
    std::erase_if(item.swaps, [&](const auto& swap) { return !item.scene.has_texture(swap.texture); });
    return item;
}

// Cards have pictures of their own, which change: their models are for one item only. All others are kept, each with
// the textures that are replaced in it. Cars are large: only some of them stay.
Loader::ModelResult Loader::model_of(const Inst& instance, Bank::Overrides overrides) {
    if (instance.slot && !instance.model.swaps.empty()) return build(instance, std::move(overrides));
    // The name is the path and then the hashes of replaced textures, such as "path 0000abcd", so a
    // model with replaced textures is kept apart from the plain one.
    std::string name = instance.path;
    for (const auto& [texture, picture] : overrides) name += fmt::format(" {:08x}", texture);
    const auto known = models_.find(name);
    ModelResult model = known != models_.end() ? ModelResult(known->second) : build(instance, std::move(overrides));
    // Failures are not kept: the next request for the same model tries again.
    if (!model) return model;
    models_.emplace(name, *model);
    if (car_of(instance.path)) {
        constexpr std::size_t most_cars = 6;
        // A car that is shown again moves to the end of the queue. With cars a to f kept, showing
        // a and then g drops b. Items that still show a dropped car hold its model through their
        // own shared pointer.
        std::erase(cars_, name);
        cars_.push_back(name);
        if (cars_.size() > most_cars) {
            models_.erase(cars_.front());
            cars_.pop_front();
        }
    }
    return model;
}

// Reads the model file first, so a missing one ends here before its textures are opened. The light
// and the dress of a car are set on the scene before the file's content is added to it.
Loader::ModelResult Loader::build(const Inst& instance, Bank::Overrides overrides) {
    const auto file = qv_world::ModelFile::read(resident_, instance.path + ".model");
    if (!file) return std::unexpected(problem(instance, file.error()));
    Bank textures = Bank::open(resident_, containers_, instance.path, true, std::move(overrides));

    // The clock starts after the file is read and the textures are opened, so the printed time
    // leaves these out.
    const auto start = Clock::now();
    // The pipeline cache is shared by the scenes of all models.
    const auto model = std::make_shared<LoadedModel>(Scene(device_, {}, built_));
    Scene& scene = model->scene;
    scene.water_pass = loader::water_pass();
    scene.srgb_names = srgb_names();
    if (light_) {
        light_scene(scene);
        if (const auto car = car_of(instance.path)) car_look::dress(device_, scene, archives_, *car, light_->rig, 99);
    }
    model->report = file->add_to(scene, materials_, textures);
    // Counted after add_to, which is given the textures to work with.
    model->missing_textures = textures.missing().size();
    scene.finish();
    if (switches::is_set("QV_FE_TIME")) print_times(instance, *model, textures, start);
    if (const auto car = car_of(instance.path)) {  // its textures are on the graphics card now, and its files large
        // The slashes on both sides keep a car "ab" from dropping the containers of a car "abc".
        const std::string folder = fmt::format("/{}/", *car);
        std::erase_if(containers_, [&](const auto& known) { return known.first.contains(folder); });
    }
    return model;
}

// Needs the light: callers check light_ first.
void Loader::light_scene(Scene& scene) const {
    const Rig& rig = light_->rig;
    scene.set_engine_constant("gbuffer_MotionID", {{1, 0, 0, 0}});
    scene.set_engine_constant("qvlighting_reflectionConstants", {{rig.light.packing, 1, 0, 0}});
    scene.set_engine_constant("qvlighting_constants1", {car_look::emissive_constants(rig)});
    scene.set_engine_constant("qvlighting_radiosityTweaks", {rig.radiosity});
    loader::lighting_constants(scene, rig);
    scene.set_named_view("deferred_lighting_NDotLTex", light_->pass.ramp_view());
}

// ---- What cars mirror

// Without a picture of the place they mirror the plain colours of the light.
void Loader::mirror_place(Scene& car, const M4& world) {
    load_place();
    if (!place_) return;
    // Directions take the turn of the car but not its size, and fall back to the plain axis where
    // the world matrix leaves no direction.
    const auto axis = [&](const V3& d, const V3& otherwise) {
        return qv_math::direction_or(world.direction(d), otherwise);
    };
    // The last argument is empty: where the car stands does not matter for what it mirrors, just
    // how it is turned.
    const M4 axes =
        M4::from_axes(axis({1, 0, 0}, {1, 0, 0}), axis({0, 1, 0}, {0, 1, 0}), axis({0, 0, 1}, {0, 0, 1}), {});
    place_->render(device_, axes);
    car_look::set_reflection(car, place_->view());
    car_look::set_reflection_axes(car, axes);
}

// Does nothing once the place is there. With "analytic" the place stays empty, and mirror_place
// then leaves the car as it is.
void Loader::load_place() {
    const std::string wanted = switches::text("QV_FE_ENV").value_or("env");
    if (place_ || wanted == "analytic") return;
    const auto load = [&](const std::string& kind, std::string_view set) {
        const std::string path = models_folder + "reflectionmap/" + kind + "/" + qv_base::ascii_lower(set);
        Bank textures = Bank::open(resident_, containers_, path, false);
        return qv_world::envmap::load(device_, archives_, textures, materials_, path + ".model", built_);
    };
    const qv_world::ReflectionRig& rig = light_->rig.reflection;
    qv_world::EnvMap::Scenes scenes;
    // The default "env" loads the surroundings alone and "sky" the sky dome alone; another word,
    // such as "both", loads the two.
    if (wanted != "sky") scenes.place = load("environments", rig.environment);
    if (wanted != "env") scenes.sky = load("skydomes", rig.sky_dome);
    place_ = qv_world::EnvMap::from_scenes(device_, std::move(scenes), rig);
}

// ---- Settings

std::optional<Pass> loader::water_pass() {
    const std::string wanted = switches::text("QV_FE_WATER").value_or("");
    if (wanted == "none") return std::nullopt;
    // An unset or unknown setting gives the alpha pass.
    return wanted == "opaque" ? Pass::Opaque : wanted == "decal_add" ? Pass::DecalAdd : Pass::Alpha;
}

// The layer is found by its display name, whatever the case of its letters, but the number is then
// read under the entry's own name.
std::optional<std::string> loader::post_state(const tuning::Table& database, std::string_view layer) {
    constexpr std::uint32_t states = 15;
    constexpr std::string_view group = "UI/Frontend/PostProcessingDatabase";
    const auto& layers = database.entries(group);
    const auto found = std::ranges::find_if(
        layers, [&](const auto& entry) { return qv_base::equal_ignoring_case(entry.display_name(), layer); });
    const auto value = found == layers.end() ? std::nullopt : tuning::number(database, group, found->name);
    // A missing layer or number counts as 0, which means no look, as does a number above 15. A 7
    // gives "Frontend 07", with two digits.
    const auto number = qv_base::to_int<std::uint32_t>(value.value_or(0));
    if (number == 0 || number > states) return std::nullopt;
    return fmt::format("Frontend {:02}", number);
}

// Sets the ambient colours, the main light and the second light, whose direction and colour come
// from the rig's kicker.
void loader::lighting_constants(Scene& scene, const Rig& rig) {
    const V3& second = rig.kicker.travel;
    scene.set_engine_constant("qv_deferred_gbuffer_globalFace", {{1, 0, 0, 0}});
    scene.set_engine_constant("qvlighting_ambient", one(rig.ambience.ambient));
    scene.set_engine_constant("qvlighting_sky", one(rig.ambience.sky));
    scene.set_engine_constant("qvlighting_ground", one(rig.ambience.ground));
    scene.set_engine_constant("qvlighting_diffuse2", one(rig.kicker.diffuse));
    scene.set_engine_constant("qvlighting_light_dir2", {{second.x, second.y, second.z, 0}});
    scene.set_engine_constant("qvlighting_specular", one(rig.light.specular));
    scene.set_engine_constant("qvlighting_light_dir", one(rig.light.travel));
    scene.set_engine_constant("qvlighting_light_dir_spec", one(rig.light.travel_spec));
}

}  // namespace qv_menu
