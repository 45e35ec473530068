/*
 * Gathers from a level's archives what its power plays need, and links it by index so that nothing
 * has to be searched for by name during the race. `Library::build` reads triggers and definitions,
 * then bodies with their animations, then the timelines that the definitions lead to. The first
 * error ends the build, whereas a file that is merely missing leaves its part empty. Only then
 * does `link` resolve names and hashes to places in the vectors, which therefore must keep their
 * order. The finished library is shared as const, and the remaining functions look things up in
 * it.
 */
#include "qv-powerplay/library.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <ranges>
#include <set>

#include "qv-base/text.hpp"

namespace qv_powerplay {

using qv_level::description::LevelArchives;
using qv_level::names::LevelFile;
using qv_level::xml::Node;

namespace {

// ---- Effects

TimelineEvent event_of(const Node& element) {
    // An attribute that is missing reads as an empty text.
    const auto text = [](const Node& node, std::string_view name) {
        const std::string* value = node.attr(name);
        return value ? *value : std::string();
    };
    TimelineEvent event = {.type = text(element, "Type")};
    for (const Node& child : element.children) {
        if (child.name == "Param") event.params.push_back({text(child, "Name"), text(child, "Value")});
    }
    return event;
}

// A box needs both elements, a readable matrix and all three half extents; otherwise the effect
// has no danger box, which is not an error.
std::optional<DangerBox> danger_box_of(const std::vector<Node>& elements) {
    const auto transform = std::ranges::find(elements, "Transform", &Node::name);
    const auto half_extents = std::ranges::find(elements, "HalfExtents", &Node::name);
    if (transform == elements.end() || half_extents == elements.end()) return std::nullopt;
    const auto matrix = transform->matrix4x3();
    const auto x = half_extents->f32("X"), y = half_extents->f32("Y"), z = half_extents->f32("Z");
    if (!matrix || !x || !y || !z) return std::nullopt;
    return DangerBox{Affine::from(*matrix), {*x, *y, *z}};
}

Effect effect_of(qv_level::powerplay::Effect data) {
    // Has to come before `data.name` is moved from. Code further down uses `effect.name` for the
    // same reason.
    const std::string place = qv_level::names::normalize(data.name);
    // Whether an effect belongs to the time before or after is told from its folder, in the
    // normalised name.
    Effect effect = {.name = std::move(data.name),
                     .event_name = std::move(data.event_id_string),
                     .type = data.type,
                     .transform = Affine::from(data.transform),
                     .start = data.start,
                     .end = data.end,
                     .stretch = data.stretch,
                     .is_of_before = place.contains("/pre/"),
                     .is_of_after = place.contains("/post/")};
    if (effect.type == EffectType::model) effect.model_path = qv_level::names::model_path(effect.name);
    if (effect.type == EffectType::danger_box) effect.danger = danger_box_of(data.elements);
    // An effect may have several events and sounds, which keep the order of the file. A sound
    // without a name or radius is kept, with that value left empty.
    for (const Node& element : data.elements) {
        if (element.name == "Event") effect.events.push_back(event_of(element));
        if (element.name == "Audio") {
            const std::string* name = element.attr("sound_name");
            effect.sounds.push_back(
                {name ? std::optional(*name) : std::nullopt, element.f32("inner_radius"), element.f32("outer_radius")});
        }
    }
    const auto offset = std::ranges::find(data.elements, "ModelOffset", &Node::name);
    if (offset != data.elements.end()) {
        // A coordinate that is missing counts as 0.
        effect.model_offset = {offset->f32("X").value_or(0), offset->f32("Y").value_or(0),
                               offset->f32("Z").value_or(0)};
    }
    return effect;
}

// ---- Files

std::unexpected<std::string> failure(std::string_view path, std::string_view why) {
    return std::unexpected(fmt::format("{}: {}", path, why));
}

// Keeps what a file holds. A file that is missing leaves `into` empty.
template <typename Parse, typename T>
std::expected<void, std::string> read(const LevelArchives& archives, const LevelFile& file, Parse parse, T& into) {
    const std::string path = file.path(archives.level_name);
    const auto bytes = archives.find(file.is_in_powerplay_archives(), path);
    // Two levels of failure: an error while looking ends the build, but an empty result only means
    // that there is no such file.
    if (!bytes) return failure(path, bytes.error());
    if (!*bytes) return {};
    auto contents = parse(**bytes);
    if (!contents) return failure(path, contents.error().text());
    into = std::move(*contents);
    return {};
}

Motion motion_of(const Animation& animation) {
    Motion motion;
    if (!animation.clips.empty()) {
        // Only the first clip is used. One that cannot be decoded does not end the build: the
        // spline stays empty, and `pose_at` then returns an empty pose.
        if (auto decoded = animation.clips.front().decode()) motion.spline = std::move(*decoded);
    }
    if (animation.skeleton) motion.inverse_bind = pose::inverse_bind(*animation.skeleton);
    return motion;
}

std::expected<void, std::string> read_bodies(const LevelArchives& archives, Library& library) {
    const LevelFile file = {LevelFile::PowerplayBodies, library.subtrack};
    const std::string path = file.path(archives.level_name);
    const auto bytes = archives.find(file.is_in_powerplay_archives(), path);
    if (!bytes) return failure(path, bytes.error());
    if (!*bytes) return {};
    // The same bytes are read three times, for the animated systems, the props and the collision
    // parts. The library is changed only after all three have succeeded.
    auto pack = anim::read(**bytes);
    if (!pack) return failure(path, pack.error());
    auto props = qv_driving::props::parse_bodies_meshes(**bytes);
    if (!props) return failure(path, props.error());
    auto parts = qv_level::collision::powerplay_parts(**bytes);
    if (!parts) return failure(path, parts.error().text());
    library.pack = std::move(*pack);
    library.props = std::move(*props);
    library.parts = std::move(*parts);
    // Systems that share an animation share its motion, too, so that each animation is decoded
    // once.
    std::map<const Animation*, std::shared_ptr<const Motion>> motions;
    for (const AnimatedSystem& system : library.pack.systems) {
        std::shared_ptr<const Motion>& motion = motions[system.animation.get()];
        if (!motion) motion = std::make_shared<const Motion>(motion_of(*system.animation));
        // One entry for every system, repeated where it is shared: `pose_at` uses the same index
        // for `motions` and `pack.systems`.
        library.motions.push_back(motion);
    }
    return {};
}

// Every timeline that the power plays lead to, from one to the next.
std::expected<void, std::string> read_timelines(const LevelArchives& archives, Library& library) {
    // A list of paths still to be read. It starts with what the definitions name and grows by the
    // nested timelines of each file.
    std::vector<std::string> waiting;
    for (const PowerplayDef& definition : library.definitions) {
        for (const auto& use : definition.timelines) waiting.push_back(library::timeline_path(use.name));
    }
    std::map<std::string, Timeline> found;
    std::set<std::string> missing;
    while (!waiting.empty()) {
        const std::string path = std::move(waiting.back());
        waiting.pop_back();
        // Timelines may be named more than once, or nest each other in a circle. If a leads to b
        // and b back to a, the second a is skipped here and the loop ends.
        if (found.contains(path) || missing.contains(path)) continue;
        const auto bytes = archives.find(true, path);
        if (!bytes) return failure(path, bytes.error());
        if (!*bytes) {
            // Remembered so that it is not looked for again. A timeline that is missing does not
            // end the build; it is listed in `missing_timelines`.
            missing.insert(path);
            continue;
        }
        auto contents = qv_level::powerplay::parse_timeline(**bytes);
        if (!contents) return failure(path, contents.error().text());

        Timeline timeline = {.path = path, .total_time = contents->total_time, .looping = contents->looping};
        for (auto& data : contents->effects) timeline.effects.push_back(effect_of(std::move(data)));
        for (const Effect& effect : timeline.effects) {
            if (effect.type == EffectType::nested_timeline) waiting.push_back(library::timeline_path(effect.name));
        }
        found.emplace(path, std::move(timeline));
    }
    library.missing_timelines.assign(missing.begin(), missing.end());
    // The map hands them over sorted by path, which the binary search in `timeline_for` depends
    // on.
    for (Timeline& timeline : found | std::views::values) library.timelines.push_back(std::move(timeline));
    return {};
}

// Needs the finished vectors, since it stores indices into them. A name that leads nowhere leaves
// its index empty.
void link(Library& library) {
    for (Timeline& timeline : library.timelines) {
        for (Effect& effect : timeline.effects) {
            if (effect.type == EffectType::nested_timeline) effect.timeline = library.timeline_for(effect.name);
            if (effect.type == EffectType::model) effect.system = library.system_for(effect.name);
        }
    }
    // A trigger has a hash of its own, too. Its power play is the one that it names; failing that, the one whose hash
    // it has itself.
    const auto definition_with = [&](std::uint32_t hash) -> std::optional<std::size_t> {
        // If several definitions have the same hash, the first one counts.
        const auto found = std::ranges::find(library.definitions, hash, &PowerplayDef::id_crc);
        if (found == library.definitions.end()) return std::nullopt;
        return static_cast<std::size_t>(found - library.definitions.begin());
    };
    for (const Trigger& trigger : library.triggers) {
        const auto named = definition_with(trigger.powerplay_id_crc);
        // Every trigger gets an entry, even an empty one, so that `definition_of` can be indexed
        // like `triggers`.
        library.definition_of.push_back(named ? named : definition_with(trigger.id_crc));
    }
}

std::optional<std::size_t> system_with_key(const Pack& pack, std::string_view key) {
    for (std::size_t i = 0; i < pack.systems.size(); ++i) {
        // Systems without a clip are passed over, as their key is not asked for. The first match
        // wins.
        if (!pack.systems[i].animation->clips.empty() && pack.systems[i].key() == key) return i;
    }
    return std::nullopt;
}

}  // namespace

std::expected<std::shared_ptr<const Library>, std::string> Library::build(const LevelArchives& archives,
                                                                          char32_t subtrack) {
    // Each step runs only if those before it succeeded. The timelines come after the definitions
    // because these name the first of them.
    Library library;
    library.level = archives.level_name;
    library.subtrack = subtrack;
    auto done = read(archives, {LevelFile::Triggers, subtrack}, qv_level::triggers::parse, library.triggers);
    if (done) {
        done = read(archives, {LevelFile::PowerplayList, subtrack}, qv_level::powerplay::parse_definitions,
                    library.definitions);
    }
    if (done) done = read_bodies(archives, library);
    if (done) done = read_timelines(archives, library);
    if (!done) return std::unexpected(done.error());
    link(library);
    return std::make_shared<const Library>(std::move(library));
}

std::optional<std::size_t> Library::system_for(std::string_view name) const {
    return system_with_key(pack, qv_level::names::normalize(name));
}

std::optional<std::size_t> Library::system_for_model(std::string_view model_path) const {
    constexpr std::string_view ending = ".model";
    // "a/b.model" is looked up as "a/b". Unlike in `system_for`, the path is not normalised, so it
    // has to have the form of the keys already.
    if (model_path.ends_with(ending)) model_path.remove_suffix(ending.size());
    return system_with_key(pack, model_path);
}

std::optional<std::size_t> Library::timeline_for(std::string_view name) const {
    // Goes through the same `timeline_path` as the reading did, so that both spell the path alike.
    const std::string path = library::timeline_path(name);
    const auto found = std::ranges::lower_bound(timelines, path, {}, &Timeline::path);
    // `lower_bound` gives the first path that is not smaller, which may be a different one.
    if (found == timelines.end() || found->path != path) return std::nullopt;
    return static_cast<std::size_t>(found - timelines.begin());
}

Pose Library::pose_at(std::size_t system, float time, const V3& model_offset) const {
    const auto& [skeleton, clips] = *pack.systems[system].animation;
    const auto& [spline, inverse_bind] = *motions[system];
    // An empty pose stands for a system that cannot be animated. A spline exists only if there was
    // a clip, so `clips.front()` below is valid.
    if (!skeleton || !spline) return {};
    Pose pose = {.palette = pose::palette(*skeleton, spline->sample(time), clips.front().track_to_bone)};
    // The offset goes into the skin alone; the palette is the same for every offset.
    pose.skin = pose::skin(pose.palette, inverse_bind, model_offset);
    return pose;
}

std::vector<const qv_level::powerplay::TimelineUse*> Library::uses(std::size_t definition,
                                                                   std::span<const std::uint32_t> ids) const {
    std::vector<const qv_level::powerplay::TimelineUse*> uses;
    for (const auto& use : definitions[definition].timelines) {
        // No ids means all timelines. The result follows the order of the definition, not that of
        // `ids`, and ids that the definition lacks are ignored. The pointers are valid as long as
        // the library is.
        if (ids.empty() || std::ranges::find(ids, use.id_crc) != ids.end()) uses.push_back(&use);
    }
    return uses;
}

// Empty for a trigger that lists no timelines, which `Library::uses` takes as a wish for all of
// them.
std::vector<std::uint32_t> library::timeline_ids(const Trigger& trigger) {
    std::vector<std::uint32_t> ids;
    for (const auto& timeline : trigger.timelines) ids.push_back(timeline.id_crc);
    return ids;
}

std::string_view library::short_name(const PowerplayDef& definition) {
    const std::string_view name = definition.name;
    // "a\b\c" gives "c". Without a backslash, `rfind` returns npos, and adding 1 wraps it to 0, so
    // the whole name is kept. The result points into the definition and must not outlive it.
    return name.substr(name.rfind('\\') + 1);
}

}  // namespace qv_powerplay
