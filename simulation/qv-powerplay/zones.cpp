/*
 * Collects the dangerous boxes of a power play, including those of timelines that its effects
 * play, and keeps track of the triggers a car is in. Both collecting functions share one recursive
 * walk, which hands them each effect with the place and the start time of its timeline. Depth and
 * number of effects are limited, since timelines may play themselves. Presence is separate from
 * that and depends on step() being called regularly.
 */
#include "qv-powerplay/zones.hpp"

#include <algorithm>
#include <cmath>

namespace qv_powerplay {

namespace {

// The outermost timeline has depth 0, so depths 0 to 7 are walked.
constexpr int most_nested = 8;

// Calls visit(effect, transform, offset) for every effect of a timeline and of those that it plays. `offset`: when the
// effect's timeline starts, in s. `left`: how many effects more may be visited.
template <typename Visit>
void walk(const Library& library, std::size_t timeline, const Affine& transform, float offset, int depth, int& left,
          const Visit& visit) {
    if (depth == most_nested) return;
    for (const Effect& effect : library.timelines[timeline].effects) {
        if (left == 0) return;
        // Counted by reference across all branches, so the limit holds for the whole walk and not
        // for each timeline.
        --left;
        visit(effect, transform, offset);
        if (effect.timeline) {
            // The nested timeline's place is relative to the effect that plays it, and its start
            // adds up: an effect at 1 s in a timeline played at 10 s gets 11 s.
            walk(library, *effect.timeline, transform.after(effect.transform), offset + effect.start, depth + 1, left,
                 visit);
        }
    }
}

template <typename Visit>
void walk(const Library& library, std::size_t definition, std::span<const std::uint32_t> timeline_ids,
          const Visit& visit) {
    // An index out of range visits nothing, so callers get an empty list.
    if (definition >= library.definitions.size()) return;
    const Affine place = Affine::from(library.definitions[definition].world);
    // Shared by all timelines of the power play; the first ones may use it up.
    int left = zones::most_effects;
    for (const auto* use : library.uses(definition, timeline_ids)) {
        const auto timeline = library.timeline_for(use->name);
        // Timelines whose file is missing are skipped. The others all start with the power play,
        // at offset 0.
        if (timeline) walk(library, *timeline, place.after(Affine::from(use->transform)), 0, 0, left, visit);
    }
}

bool is_between(const V3& axis, const V3& way) {
    const float squared = length_squared(axis);
    // Compares with the squared length to save a root and a division. For an axis of length 2, a
    // way of 2 along it gives 4 <= 4 and still counts. An axis of length 0 contains nothing.
    return squared > 0 && std::abs(dot(axis, way)) <= squared;
}

}  // namespace

std::vector<DangerZone> zones::danger_zones(const Library& library, std::size_t definition,
                                            std::span<const std::uint32_t> timeline_ids) {
    std::vector<DangerZone> zones;
    walk(library, definition, timeline_ids, [&](const Effect& effect, const Affine& transform, float offset) {
        // Goes by the box data and not by the type, so a danger effect whose extents could not be
        // read is left out.
        if (!effect.danger) return;
        zones.push_back({.from = effect.start + offset,
                         .to = effect.end + offset,
                         .transform = transform.after(effect.danger->transform),
                         .half_extents = effect.danger->half_extents});
    });
    return zones;
}

std::vector<Zone> zones::zones(const Library& library, std::size_t definition,
                               std::span<const std::uint32_t> timeline_ids) {
    std::vector<Zone> zones;
    walk(library, definition, timeline_ids, [&](const Effect& effect, const Affine& transform, float) {
        // Goes by the type alone and takes the effect's own transform, so it needs no readable
        // extents. The offset is ignored: the times stay those of the effect's own timeline.
        if (effect.type != EffectType::danger_box) return;
        zones.push_back({transform.after(effect.transform), effect.start, effect.end});
    });
    return zones;
}

bool Zone::contains(const V3& point) const {
    return is_below(point) && is_between(transform.y, point - transform.t);
}

bool Zone::is_below(const V3& point) const {
    // Only the x and z axes of the box are checked, so a point above it passes as well as one
    // below.
    const V3 way = point - transform.t;
    return is_between(transform.x, way) && is_between(transform.z, way);
}

void Presence::enter(std::size_t trigger) {
    constexpr std::size_t most = 20;
    // A trigger is held once at most, and when 20 are held further ones are ignored.
    if (entries_.size() < most && !has(trigger)) entries_.push_back({trigger});
}

void Presence::leave(std::size_t trigger) {
    constexpr float linger = 0.5f;  // s
    const auto entry = std::ranges::find(entries_, trigger, &Entry::trigger);
    // The entry keeps its place in the order. Leaving again starts the half second anew; a trigger
    // that is not held is ignored.
    if (entry != entries_.end()) *entry = {trigger, true, linger};
}

void Presence::step(float dt) {
    // Also counts down for entries that are not leaving. That has no effect, because leave() sets
    // the time afresh.
    for (Entry& entry : entries_) entry.linger -= dt;
    std::erase_if(entries_, [](const Entry& entry) { return entry.is_leaving && !(entry.linger > 0); });
}

bool Presence::has(std::size_t trigger) const {
    // Triggers that are lingering still count, here and in triggers().
    return std::ranges::find(entries_, trigger, &Entry::trigger) != entries_.end();
}

std::vector<std::size_t> Presence::triggers() const {
    std::vector<std::size_t> triggers;
    for (const Entry& entry : entries_) triggers.push_back(entry.trigger);
    return triggers;
}

}  // namespace qv_powerplay
