// How the picture of a race is loaded.

#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "qv-base/text.hpp"
#include "qv-modes/setup.hpp"
#include "qv-scene/pipeline.hpp"
#include "qv-system/system.hpp"
#include "qv-visual/progress.hpp"
#include "qv-visual/visual.hpp"
#include "qv-world/car_look.hpp"
#include "qv-world/global_light.hpp"
#include "qv-world/model_file.hpp"
#include "qv-world/switches.hpp"

namespace qv_visual {
namespace {

using qv_scene::Scene;
namespace switches = qv_world::switches;

constexpr std::uint32_t most_particles = 10000;  // as many as all effects of a race have at once

// The clock for the pipeline timings. It is steady, so changes of the system time do not disturb
// it, but only differences between two readings mean something.
double milliseconds() {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// Where the time went that shaders take.
std::string shader_costs() {
    using qv_scene::pipeline::Cost;
    // Times and counts share one array, indexed by `Cost`. The times are in milliseconds, hence
    // the division by 1000 below.
    const auto costs = qv_scene::pipeline::timings();
    const auto cost = [&](Cost which) { return costs[static_cast<std::size_t>(which)]; };
    return fmt::format(
        "profile: shader parse+translate {:.1f} s, shader modules {:.1f} s ({}), pipelines {:.1f} s ({}), awaited one "
        "by one",
        cost(Cost::Translation) / 1000, cost(Cost::Modules) / 1000, cost(Cost::ModuleCount),
        cost(Cost::Pipelines) / 1000, cost(Cost::PipelineCount));
}

// A function, so that the message can be told from the constructor's initializer list, just before
// the slow work begins.
qv_scene::Textures index_textures(const qv_level::RaceArchives& archives) {
    progress::say("level: indexing the textures of resident.ark");
    return qv_scene::Textures(archives);
}

qv_materials::Library read_materials(const qv_assets::ark::ArkSource& level) {
    progress::say("level: material library of the level");
    return qv_materials::Library::from_ark(level);
}

}  // namespace

// Members are built in the order the class declares them: `archives_` has to come before
// `textures_`, which is made from it. The body has an order too: the rig comes before all that is
// lit by it, the reflection before the cars that show it, and the light before the flare that
// depends on it.
Visual::Visual(const qv_gpu::Device& device, const Output& output, const qv_sandbox::Archives& archives,
               const qv_sandbox::Options& options, std::size_t car_count)
    : device_(&device),
      format_(output.format),
      caps_(output.caps),
      archives_(archives),
      textures_(index_textures(archives_)),
      level_materials_(read_materials(*archives.level)),
      resident_materials_(qv_materials::Library::from_ark(*archives.resident)),
      targets_(device, std::max(output.width, 1u), std::max(output.height, 1u)),
      luminance_(device),
      resolve_(device, output.format),
      car_box_(device),
      particles_(device, most_particles),
      lens_(LensSettings::from_env()),
      profiler_(Profiler::from_env()) {
    // Set before the level, the cars and the light are loaded, so that their pipelines are timed.
    qv_scene::pipeline::set_clock(milliseconds);
    progress::say("level: light rig and sector layout");
    const auto rig_index =
        qv_world::Rig::index_requested(archives_, options.level, options.subtrack, options.light_rig);
    // A level without a rig still needs a sector layout, and takes the one for index 0.
    level_.emplace(device, archives_, level_materials_, textures_, options.level, options.subtrack,
                   rig_index.value_or(0), stats_);
    rig_ = qv_world::Rig::load_requested(archives_, options.level, options.subtrack, options.light_rig);

    if (rig_ && !switches::is_set("QV_NO_ENVMAP")) {
        env_map_ = qv_world::EnvMap::create(device, archives_, textures_, level_materials_, *rig_);
    }
    // Points into the member, so `rig_` must not be replaced while loading goes on. Null tells the
    // cars, trucks and power plays that there is no rig.
    const qv_world::Rig* rig = rig_ ? &*rig_ : nullptr;
    cars_.emplace(device, archives_, resident_materials_, textures_,
                  Cars::Request{.model = options.car,
                                .number = options.car_number,
                                .count = car_count,
                                .rig = rig,
                                .reflection = env_map_ ? &*env_map_ : nullptr},
                  stats_);

    progress::say("sky and lighting");
    // The two loaders called here read `rig_` without a check, as do those for post-processing and
    // the flare further down.
    if (rig_) {
        Scene& level = level_->scene;
        level.set_engine_constant("qvlighting_radiosityTweaks", {rig_->radiosity});
        level.set_engine_constant("qvlighting_constants1", {qv_world::car_look::emissive_constants(*rig_)});
        level.set_engine_constant("qvlighting_reflectionConstants", {{rig_->light.packing, 1, 0, 0}});
        load_sky();
        load_lighting();
    }
    progress::say(shader_costs());

    stats_.pipelines = level_->scene.pipeline_count();
    const auto [asked_for, loaded] = level_->scene.texture_counts();
    stats_.textures_requested = asked_for;
    stats_.textures_uploaded = loaded;
    const auto lack = [&](std::uint64_t count, std::string_view what) {
        if (count > 0) stats_.left_out.push_back(fmt::format("{} {}", count, what));
    };
    lack(stats_.missing_material + stats_.missing_on_cars, "pieces of the level and the cars without a material");
    // The counts are unsigned: if 12 were loaded for 10 asked, 10 - 12 would wrap round to a huge
    // number, while 10 - min(12, 10) is 0.
    lack(asked_for - std::min(loaded, asked_for), "of the level's textures");
    if (!rig_) stats_.left_out.emplace_back("light and sky");
    progress::say(fmt::format("post-processing chain ({} pipelines so far, {}/{} textures)", stats_.pipelines, loaded,
                              asked_for));
    if (rig_) {
        load_post();
        load_flare();
    }
    // No mode, or one that is not known, means no trucks.
    const auto mode = options.mode ? qv_modes::setup::kind_of_season_mode(*options.mode) : std::nullopt;
    if (mode) trucks_ = Trucks::load(*mode, device, archives_, resident_materials_, textures_, rig);
    // `blur` uses the effects whenever there are lens settings, so the two must exist together.
    if (lens_) effects_.emplace(device, targets_.width, targets_.height);
}

PowerplayModels& Visual::show_powerplays(const qv_sandbox::Archives& archives, const qv_sandbox::Options& options,
                                         const qv_sandbox::PowerplayLayer& layer,
                                         const std::optional<qv_powerplay::Rest>& rest) {
    // A further call replaces the models of the one before. The caller gets a reference to the
    // member, which is good only as long as this object lives.
    powerplays_.emplace(*device_, archives, options, layer, rest, textures_, rig_ ? &*rig_ : nullptr);
    if (const std::size_t missing = powerplays_->missing().size(); missing > 0)
        stats_.left_out.push_back(fmt::format("{} of the power play's models", missing));
    return *powerplays_;
}

void Visual::load_sky() {
    const auto model =
        qv_world::ModelFile::parse(qv_level::archives::entry(*archives_.level, "skydome/" + rig_->sky + ".model"));
    if (!model) {
        stats_.left_out.emplace_back("the sky");
        return;
    }
    // Built aside and moved into `sky_` only once it is finished, so that `sky_` is either empty
    // or ready to draw.
    Scene sky(*device_);
    const qv_scene::Report report = model->add_to(sky, level_materials_, textures_);
    stats_.draws += report.drawn;
    // Only the first failure is noted, and the pieces that did work are still drawn.
    if (!report.failures.empty()) stats_.note_error(report.failures.front());
    if (report.drawn == 0) return;
    sky.finish();
    sky_ = std::move(sky);
}

void Visual::load_lighting() {
    // A rig without a range has no shadows.
    const bool has_shadows = !switches::is_set("QV_NO_SHADOW") && rig_->shadow.range > 0;
    auto light = qv_world::load_lighting(*archives_.resident, *device_, rig_->light, has_shadows);
    // Returning here leaves out the shadows too, as without a light pass nothing would read them.
    if (!light) return stats_.note_error(light.error());
    light_ = std::move(*light);
    if (has_shadows) shadows_.emplace(*device_);
}

void Visual::load_post() {
    // Without post-processing, which an sRGB output does not get, `finish` falls back to exposing
    // the picture by its luminance.
    if (qv_gpu::is_srgb(format_) || switches::is_set("QV_NO_POST")) return;
    auto state = qv_system::environment("QV_POST_STATE");
    // A variable that is set but empty counts as not set.
    if (state && state->empty()) state.reset();
    auto post = qv_world::Post::create(*device_, archives_, *rig_, {caps_, targets_.width, targets_.height}, state);
    if (!post) return stats_.note_error(post.error());
    post_ = std::move(*post);
}

void Visual::load_flare() {
    // Needs `light_`, so this must run after `load_lighting`.
    if (!light_ || switches::is_set("QV_NO_FLARE")) return;
    // The rig's file name is put into lower case before the archive is asked for it.
    const auto look = qv_world::tuning::read(
        qv_level::archives::entry(*archives_.level, "params/" + qv_base::ascii_lower(rig_->post_file)));
    const auto params = look ? qv_world::SunFlareParams::read(*look) : std::nullopt;
    // A level without flare parameters, or without the sun's model, just has no flare; neither is
    // counted as left out.
    if (!params) return;
    auto sun = qv_world::envmap::load(*device_, archives_, textures_, level_materials_, "lensflare/flaresun.model");
    if (!sun) return;
    flare_.emplace(*device_, std::move(*sun), *params, level_->far_distance(), targets_.width, targets_.height);
}

}  // namespace qv_visual
