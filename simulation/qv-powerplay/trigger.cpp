/*
 * Decides which triggers feel a point and which of them are switched on. The constructor ties the
 * boxes of the level's bodies to triggers and copies their initial switches; after that only
 * apply() changes anything. Boxes and switches refer to triggers by their index in the library, so
 * apply() needs the library from which the object was made.
 */
#include "qv-powerplay/trigger.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/hashes.hpp"
#include "qv-base/numbers.hpp"

namespace qv_powerplay {

namespace {

// The box bears the trigger's name; failing that, the trigger has the name's hash. Of equal names the last one counts.
std::optional<std::size_t> trigger_of(const std::string& event_name, const std::vector<Trigger>& triggers) {
    const auto last = [&](auto is_meant) -> std::optional<std::size_t> {
        // Counts down from the size and uses i - 1, because an unsigned index cannot go below 0.
        for (std::size_t i = triggers.size(); i > 0; --i) {
            if (is_meant(triggers[i - 1])) return i - 1;
        }
        return std::nullopt;
    };
    const auto by_name = last([&](const Trigger& trigger) { return trigger.id == event_name; });
    const std::uint32_t hash = qv_base::crc32_register(event_name);
    // A match by name wins even if a later trigger has the matching hash.
    return by_name ? by_name : last([&](const Trigger& trigger) { return trigger.name_crc == hash; });
}

// Nothing unless the text is a hash. All bits set mean no trigger in particular.
std::optional<std::uint32_t> trigger_hash(std::string_view text) {
    while (text.starts_with("0x")) text.remove_prefix(2);
    // Repeated prefixes are gone by now: "0x0x1f" is read as "1f".
    const auto hash = qv_base::parse_hex_u32(text);
    return hash == 0xFFFFFFFF ? std::nullopt : hash;
}

}  // namespace

bool Phantom::contains(const V3& point) const {
    // The axes have length 1, so each product is the distance from the centre along that axis, to
    // be compared with half the box's size.
    const V3 way = point - centre;
    return std::abs(dot(way, axes[0])) <= half_extents.x && std::abs(dot(way, axes[1])) <= half_extents.y &&
           std::abs(dot(way, axes[2])) <= half_extents.z;
}

Triggers::Triggers(const Library& library) {
    for (const auto& part : library.parts.triggers) {
        const auto trigger = trigger_of(part.event_name, library.triggers);
        // Parts that belong to no trigger or have no box are left out. A trigger may get several
        // boxes, or none.
        if (!trigger || !part.trigger || !part.trigger->box_half_extents) continue;
        phantoms_.push_back(
            {*trigger, part.trigger->position, part.trigger->rotation, *part.trigger->box_half_extents});
    }
    for (const Trigger& trigger : library.triggers) enabled_.push_back(trigger.enabled);
}

void Triggers::overlapping(const V3& point, std::vector<std::size_t>& triggers) const {
    triggers.clear();
    for (const Phantom& phantom : phantoms_) {
        if (phantom.contains(point)) triggers.push_back(phantom.trigger);
    }
    // Several boxes of one trigger may hold the point. unique() only removes neighbours, so equal
    // indices have to be sorted together first.
    std::ranges::sort(triggers);
    triggers.erase(std::ranges::unique(triggers).begin(), triggers.end());
}

void Triggers::apply(const Library& library, const TimelineEvent& event, std::optional<std::size_t> started) {
    const bool enables = event.type == "EnableTrigger";
    if (!enables && event.type != "DisableTrigger") return;
    const auto param = std::ranges::find(event.params, "Trigger", &TimelineEvent::Param::name);
    const auto hash = param == event.params.end() ? std::nullopt : trigger_hash(param->value);
    // Without a readable hash the event means the trigger that started the power play, if there
    // was one.
    std::optional<std::size_t> meant = started;
    if (hash) {
        const auto named = std::ranges::find(library.triggers, *hash, &Trigger::id_crc);
        // A hash that no trigger has ends here. It must not fall back to `started`, or the wrong
        // trigger would be switched.
        if (named == library.triggers.end()) return;
        meant = static_cast<std::size_t>(named - library.triggers.begin());
    }
    if (meant) enabled_[*meant] = enables;
}

}  // namespace qv_powerplay
