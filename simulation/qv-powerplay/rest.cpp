/*
 * Finds the models that chosen power plays show at rest, poses them at time 0 and gives them
 * bodies in the physics world. The walk through the timelines fills `pieces_`, from which
 * `add_bodies` makes the bodies and notes their ids in `bodies_`. Later calls use those ids to
 * take bodies out again, so they need the same world. Bodies stay there until one of these calls
 * removes them.
 */
#include "qv-powerplay/rest.hpp"

#include <algorithm>

#include "qv-powerplay/zones.hpp"

namespace qv_powerplay {

namespace {

// The models that a timeline shows by itself: they are not there before.
std::set<std::string_view> hidden_at_rest(const Timeline& timeline) {
    // The views point into the library's strings, so the set is good only as long as the library
    // lives.
    std::set<std::string_view> hidden;
    for (const Effect& effect : timeline.effects) {
        for (const TimelineEvent& event : effect.events) {
            if (event.type != "ShowStandardTimelineModels" && event.type != "ShowPostTimelineModels") continue;
            for (const auto& param : event.params) hidden.insert(param.value);
        }
    }
    return hidden;
}

bool is_standing(const Effect& effect) {
    return effect.type == EffectType::model && !effect.is_of_before && !effect.is_of_after;
}

}  // namespace

Rest Rest::pieces_of(const Library& library, const Selection& selection) {
    Rest rest;
    // Shared by all chosen power plays: if two of them show the same system, it stands where the
    // first one has it.
    std::set<std::size_t> visited;
    for (std::size_t i = 0; i < library.definitions.size(); ++i) {
        if (!selection(i)) continue;
        const Affine place = Affine::from(library.definitions[i].world);
        // Each power play gets a fresh allowance, which its timelines and those nested in them use
        // up together.
        int left = zones::most_effects;
        for (const auto* use : library.uses(i, {})) {
            const auto timeline = library.timeline_for(use->name);
            if (timeline) rest.walk(library, *timeline, place.after(Affine::from(use->transform)), visited, 0, left);
        }
    }
    return rest;
}

Rest Rest::bind(World& world, const Library& library, const Selection& selection) {
    Rest rest = pieces_of(library, selection);
    rest.add_bodies(world, library);
    return rest;
}

// Takes the standing models of a timeline and of those that it plays. An animated system stands in one place only.
// `left`: how many effects more may be looked at.
void Rest::walk(const Library& library, std::size_t index, const Affine& transform, std::set<std::size_t>& visited,
                int depth, int& left) {
    // Ends the walk where timelines play each other in a circle. Depth 3 may still enter another,
    // so effects are looked at down to depth 4.
    constexpr int deepest = 3;
    const Timeline& timeline = library.timelines[index];
    const auto hidden = hidden_at_rest(timeline);
    for (const Effect& effect : timeline.effects) {
        if (left == 0) return;
        --left;
        const Affine place = transform.after(effect.transform);
        if (effect.timeline && depth <= deepest) walk(library, *effect.timeline, place, visited, depth + 1, left);
        if (!is_standing(effect) || hidden.contains(effect.event_name) || !effect.system) continue;
        // Comes after the checks above, so that an effect which is hidden or not standing doesn't
        // use up the system's one place.
        if (!visited.insert(*effect.system).second) continue;
        Pose pose = library.pose_at(*effect.system, 0, effect.model_offset);
        if (!pose.palette.empty()) pieces_.push_back({effect.model_path, *effect.system, std::move(pose), place});
    }
}

void Rest::add_bodies(World& world, const Library& library) {
    constexpr float angular_damping = 0.05f;
    for (const RestPiece& piece : pieces_) {
        for (const AnimatedBody& body : library.pack.bodies) {
            if (body.system != library.pack.systems[piece.system].event_name) continue;
            const qv_driving::PropBody* prop = bodies::prop_of(library, body);
            if (!prop) continue;
            const BodyId id = world.add_body({.shape = *prop->shape,
                                              .transform = prop->transform,
                                              .friction = prop->friction,
                                              .restitution = prop->restitution,
                                              .angular_damping = angular_damping,
                                              .filter_info = qv_physics::layer::environment});
            // For people, the folders are cut off: "a/b/tower" with a prop "deck" gives
            // "tower/deck". Without a slash, `rfind` gives npos, and adding 1 wraps to 0, which
            // keeps the whole path.
            bodies_[id] = {piece.model, piece.model.substr(piece.model.rfind('/') + 1) + "/" + prop->name};
        }
    }
}

std::vector<std::string> Rest::keep_carrying(World& world, std::span<const V3> points, float tolerance) {
    constexpr V3 above = {0, 4, 0}, below = {0, -12, 0};  // m
    std::vector<std::string> removed;
    // Bodies are collected first and removed after the last ray. Otherwise a second point over the
    // same body would already look through it, at what lies below.
    std::set<BodyId> hit;
    for (const V3& point : points) {
        const auto ground = world.cast_ray(point + above, point + below, qv_physics::layer::ground_probe);
        if (ground && std::abs(ground->point.y - point.y) <= tolerance) hit.insert(ground->body);
    }
    for (const BodyId id : hit) {
        const auto body = bodies_.find(id);
        // The ray may also hit what doesn't belong to a power play, such as the level's own
        // ground; that stays.
        if (body == bodies_.end()) continue;
        world.remove_body(id);
        removed.push_back(std::move(body->second.name));
        bodies_.erase(body);
    }
    return removed;
}

// `model` must not be a view of a string held in here, because it is still compared while entries
// are erased. Bodies that `keep_carrying` took away are no longer in the map, so none is removed
// twice.
void Rest::release(World& world, std::string_view model) {
    std::erase_if(bodies_, [&](const auto& body) {
        if (body.second.model != model) return false;
        world.remove_body(body.first);
        return true;
    });
    std::erase_if(pieces_, [&](const RestPiece& piece) { return piece.model == model; });
}

void Rest::clear(World& world) {
    // Must come before the map is emptied, which holds the only record of the ids.
    for (const auto& [id, body] : bodies_) world.remove_body(id);
    bodies_.clear();
    pieces_.clear();
}

}  // namespace qv_powerplay
