/*
 * Turns a rendered scene into the final picture with a chain of post-processing, and keeps the
 * settings of that chain up to date. A race starts from its own file and may blend in states from
 * a database; a menu, or a race with a wanted state, gets one fixed look. For a changing race,
 * step() moves the state machine on, blends the settings by the weights it returns and picks the
 * colour cube to mix in, and encode() then uses the result. One index, that of post_states::names,
 * runs through weights, looks and cubes, so their order has to agree.
 */
#include "qv-world/post.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/text.hpp"
#include "qv-system/system.hpp"
#include "qv-world/colour_cubes.hpp"
#include "qv-world/switches.hpp"

namespace qv_world {
namespace {

constexpr std::string_view race_root = "PostProcessDatabase";
constexpr std::string_view menu_root = "UI/Frontend/PostProcessingDatabase";

// The beginnings of groups that no state may change.
std::vector<std::string> skipped_groups() {
    std::vector<std::string> groups;
    const std::string list = qv_system::environment("QV_POST_SKIP").value_or("");
    for (const std::string_view item : qv_base::split(list, ',')) {
        // Empty items, as in "a,,b" or an unset variable, are dropped because an empty beginning
        // would fit every group.
        if (!item.empty()) groups.emplace_back(item);
    }
    return groups;
}

void apply_cube_switch(std::optional<qv_render::Grade>& grade) {
    const auto amount = switches::number("QV_CUBE_BLEND");
    // This has to run after the settings are blended, or the blend would replace the amount;
    // step() therefore applies it anew each time.
    if (amount && grade) grade->cube_amount = *amount;
}

// The level's settings under one state.
std::optional<qv_render::PostParams> fixed_look(const tuning::Table& base, const tuning::Table& database,
                                                std::string_view root, std::string_view state,
                                                std::span<const std::string> skipped = {}) {
    // The list of states has a single name here, so index 0 is that state, at full weight.
    const PostLooks::Active active[] = {{0, 1}};
    return PostLooks(base, &database, root, {&state, 1}, skipped).blend(active);
}

constexpr std::string_view no_frontend_look = "front-end post-process file without tone mapper or bloom settings";

// The menus have no colour cubes.
std::optional<qv_render::PostParams> frontend_look(const tuning::Table& base, const tuning::Table& database,
                                                   std::string_view state) {
    auto look = fixed_look(base, database, menu_root, state);
    if (look && look->grade) look->grade->cube_amount = 0;
    return look;
}

}  // namespace

std::expected<Post, std::string> Post::build(const qv_gpu::Device& device, const Output& output,
                                             const std::optional<qv_render::PostParams>& params,
                                             std::string_view without_params) {
    // The settings are checked first, so that nothing is created on the device when they are
    // missing.
    if (!params) return std::unexpected(std::string(without_params));
    auto chain = qv_render::PostChain::create(device);
    if (!chain) return std::unexpected(chain.error());
    auto targets = qv_render::RenderTargets::create(device, output.caps, output.width, output.height);
    if (!targets) return std::unexpected(targets.error());
    return Post(std::move(*chain), std::move(*targets), output.caps, *params);
}

std::expected<Post, std::string> Post::create(const qv_gpu::Device& device, const RaceArchives& archives,
                                              const Rig& rig, const Output& output,
                                              const std::optional<std::string>& wanted_state) {
    const auto read = [&](const std::string& path) { return tuning::read(qv_level::archives::entry(archives, path)); };
    const auto base = read("params/" + qv_base::ascii_lower(rig.post_file));
    if (!base) return std::unexpected("no post-process file " + rig.post_file);
    const auto database = read("postprocessdatabase/postprocessdatabase.params");
    // Without a wanted state the database may be missing: the race then keeps the look of its own
    // file, and step() does nothing.
    if (wanted_state && !database) return std::unexpected("no postprocessdatabase.params");

    const std::vector<std::string> skipped = skipped_groups();
    PostLooks looks(*base, database ? &*database : nullptr, race_root, post_states::names, skipped);
    auto post = build(device, output,
                      wanted_state ? fixed_look(*base, *database, race_root, *wanted_state, skipped) : looks.blend({}),
                      "post-process file without tone mapper or bloom settings");
    if (!post) return post;
    // This comes after build(), which still needs the looks for the first settings, and before
    // load_cubes(), which fills the cubes of the states. With a wanted state changing_ stays
    // empty, and that is what keeps the look fixed.
    if (database && !wanted_state) post->changing_ = Changing{std::move(looks), PostStateMachine(*database), {}};
    post->load_cubes(device, archives, rig, database ? &*database : nullptr);
    if (switches::is_set("QV_GRADE_OFF")) post->params_.grade.reset();
    apply_cube_switch(post->params_.grade);
    return post;
}

std::expected<Post, std::string> Post::frontend(const qv_gpu::Device& device, const tuning::Table& base,
                                                const tuning::Table& database, std::string_view state,
                                                const Output& output) {
    return build(device, output, frontend_look(base, database, state), no_frontend_look);
}

std::expected<void, std::string> Post::enter_frontend(const tuning::Table& base, const tuning::Table& database,
                                                      std::string_view state) {
    const auto look = frontend_look(base, database, state);
    if (!look) return std::unexpected(std::string(no_frontend_look));
    // Chain and targets stay as they are, and on failure so does the previous look. On a Post
    // whose states change, the next step() would blend new settings over these.
    params_ = *look;
    return {};
}

void Post::load_cubes(const qv_gpu::Device& device, const RaceArchives& archives, const Rig& rig,
                      const tuning::Table* database) {
    const std::string set =
        qv_system::environment("QV_CUBE_SET").value_or(colour_cubes::choose_set(archives, rig.cube_set, rig.name));
    base_cube_ = colour_cubes::load(device, archives, set, qv_system::environment("QV_CUBE"));
    if (!base_cube_) {
        // The cubes of states are mixed with the level's own, so without that one none of them is
        // loaded and the amount goes to 0.
        if (params_.grade) params_.grade->cube_amount = 0;
        return;
    }
    use_cubes(std::nullopt);
    if (!changing_) return;
    for (std::size_t i = 0; i < post_state_count; ++i) {
        const std::string_view state = post_states::names[i];
        // The database can be dereferenced because changing_ is set only when there is one. States
        // that do not overwrite the cube keep an empty place, which state_of_cube() passes over.
        if (PostLooks::overwrites(*database, race_root, state, "Overwrite Color Cube Configuration")) {
            changing_->cubes[i] = colour_cubes::load_for_state(device, archives, set, state);
        }
    }
}

// The chain mixes the level's cube with that of a state.
void Post::use_cubes(std::optional<std::size_t> state) {
    // The level's cube must be loaded, and so must that of the state if one is given. Without a
    // state both places get the level's cube, so mixing them changes nothing.
    const qv_gpu::Texture& other = state ? *changing_->cubes[*state] : *base_cube_;
    chain_.set_cubes(std::pair{base_cube_->create_view({}), other.create_view({})});
    cube_state_ = state;
}

// ---- Each frame

void Post::step(float dt, const PostWeights& wanted) {
    if (!changing_) return;
    constexpr float steps_per_second = 60, most_steps = 600;
    // Long frames are cut into steps of at most 1/60 second: 0.04 s gives 2.4, rounded up to 3
    // steps. A dt of 0 still makes one step, so that there are weights to use. Above 10 s the
    // limit of 600 holds and the steps grow longer, as with 20 s, where each is 1/30 s.
    const float steps = std::clamp(std::ceil(steps_per_second * dt), 1.0f, most_steps);
    PostWeights seen = {};
    for (float i = 0; i < steps; ++i) seen = changing_->machine.step(dt / steps, wanted);

    std::vector<PostLooks::Active> active;  // the first states come last, and so have the last word
    for (std::size_t i = post_state_count; i-- > 0;) {
        if (seen[i] > 0) active.push_back({i, seen[i]});
    }
    auto params = changing_->looks.blend(active);
    // When nothing can be blended, the settings of the previous frame stay.
    if (!params) return;
    if (switches::is_set("QV_GRADE_OFF")) params->grade.reset();
    if (params->grade) choose_cube(*params->grade, wanted, seen);
    apply_cube_switch(params->grade);
    params_ = *params;
}

void Post::choose_cube(qv_render::Grade& grade, const PostWeights& wanted, const PostWeights& seen) {
    if (!base_cube_) {
        grade.cube_amount = 0;
        return;
    }
    auto state = state_of_cube(wanted);
    // A state may be wanted before its weight has begun to rise. Until then the level's cube stays
    // alone; at a weight of 0.3 the blend is 0.3.
    if (state && seen[*state] <= 0) state.reset();
    grade.cube_blend = state ? seen[*state] : 0;
    // The views are made again only when the choice changes, not on each frame.
    if (state != cube_state_) use_cubes(state);
}

// The most wanted one; of those that are going, the first.
std::optional<std::size_t> Post::state_of_cube(const PostWeights& wanted) const {
    std::optional<std::size_t> best;
    float highest = 0;
    for (std::size_t i = post_state_count; i-- > 0;) {
        if (!changing_->cubes[i]) continue;
        // The walk goes from the last state to the first. A fading state replaces whatever was
        // found so far and sets the bar to its own wanted weight: if state 5 is wanted at 0.6 and
        // state 2 is fading at 0, 2 is taken, unless 1 or 0 has a cube and is itself fading or
        // wanted above 0. At equal weights the later state stays.
        if (wanted[i] > highest || changing_->machine.is_fading_out(i)) {
            best = i;
            highest = wanted[i];
        }
    }
    return best;
}

std::expected<void, std::string> Post::encode(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder,
                                              const qv_gpu::Texture& scene, const qv_gpu::TextureView& output,
                                              qv_gpu::TextureFormat format) {
    encoder.copy_texture(scene, targets_.texture(qv_render::TargetId::Scene));
    // The first frame has no earlier brightness to adapt from, so one adaptation runs beforehand
    // with a rate of 1. The rate is changed in a copy, and params_ keeps its own for the frames
    // that follow.
    if (!adapted_) {
        qv_render::PostParams at_once = params_;
        at_once.adaptation.rate = 1;
        chain_.adapt(device, encoder, targets_, at_once, 1);
        adapted_ = true;
    }
    return chain_.frame(device, encoder, targets_, params_, output, format);
}

void Post::resize(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height) {
    auto targets = qv_render::RenderTargets::create(device, caps_, width, height);
    // On failure the old targets stay in use, along with their adaptation. New targets have none
    // yet, so the flag is cleared and the next encode() adapts at once again.
    if (!targets) return;
    targets_ = std::move(*targets);
    adapted_ = false;
}

}  // namespace qv_world
