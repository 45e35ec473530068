/*
 * Fills tuning records from a parsed text, guided by a list of settings that each name a group, a
 * key and the field to write. `read` walks that list in order, finds the group and the entry, and
 * lets `Fill` convert the value for the field's type. Whether an absent group or key is an error
 * or is passed over depends on `Missing`; a value of the wrong kind is an error in both cases.
 * Fields filled before a fault keep their new values.
 */
#include "qv-camera/tuning.hpp"

#include <algorithm>
#include <optional>

#include "qv-base/numbers.hpp"
#include "qv-camera/params_text.hpp"

namespace qv_camera::tuning {

namespace {

std::optional<float> number(const Value* value) {
    return value ? params_text::number(*value) : std::nullopt;
}

// A curve has two more entries beside its samples, named after it: "SpeedToFOVCurve_SpeedMax" is the speed of the last
// sample, "SpeedToFOVCurve_FovScale" a factor for all of them. `wanted` looks at what follows the "_".
template <class Wanted>
std::optional<float> companion(const Group& group, std::string_view key, Wanted wanted) {
    // The underscore keeps a key apart from a longer one that begins alike:
    // "YawChangeFractionRateVsAngle" must not take the companions of
    // "YawChangeFractionRateVsAngleDrifting".
    const std::string begin = std::string(key) + "_";
    const auto found = std::ranges::find_if(group.entries, [&](const auto& entry) {
        const std::string_view name = entry.first;
        return name.starts_with(begin) && wanted(name.substr(begin.size()));
    });
    return found == group.entries.end() ? std::nullopt : number(&found->second);
}

// Each fills the field from the group, or says what it expected there.
struct Fill {
    const Group& group;
    std::string_view key;
    const Value* value;
    Missing missing;

    std::string operator()(float* field) const {
        const auto found = number(value);
        if (found) *field = *found;
        return found ? "" : "float expected";
    }

    std::string operator()(std::int32_t* field) const {
        // Goes through float, so a count may be written as 4 or 4.0, and true is refused.
        float found = 0;
        std::string fault = (*this)(&found);
        if (fault.empty()) *field = qv_base::to_int<std::int32_t>(found);
        return fault;
    }

    std::string operator()(bool* field) const {
        const auto* found = value ? std::get_if<bool>(value) : nullptr;
        if (found) *field = *found;
        return found ? "" : "bool expected";
    }

    std::string operator()(Curve* field) const {
        const auto* samples = value ? std::get_if<std::vector<float>>(value) : nullptr;
        if (!samples) return "list expected";
        const auto is_scale = [](std::string_view rest) { return rest.ends_with("Scale"); };
        // The strict reading wants a name that ends in "Max"; the other takes the first companion
        // that is not the scale, whatever it is called.
        const auto range = companion(group, key, [&](std::string_view rest) {
            return missing == Missing::Fails ? rest.ends_with("Max") : !is_scale(rest);
        });
        const auto scale = companion(group, key, is_scale);
        if (missing == Missing::KeepsDefault && !(range && scale)) return "companion missing";
        if (!range) return "companion *Max missing";
        if (!scale) return "companion *Scale missing";
        *field = Curve(*samples, *range, *scale);
        return "";
    }
};

// Whatever stands before ".params/" names the car.
const Group* find(const std::vector<Group>& groups, std::string_view name) {
    // With ".params/" in front, "Roll" matches "/V/t.params/Roll" but not a group that merely ends
    // in "/Roll".
    const std::string end = ".params/" + std::string(name);
    const auto found = std::ranges::find_if(groups, [&](const Group& group) { return group.name.ends_with(end); });
    return found == groups.end() ? nullptr : &*found;
}

}  // namespace

std::expected<std::size_t, std::string> read(std::string_view text, std::span<const Setting> settings,
                                             Missing missing) {
    const std::vector<Group> groups = params_text::parse(text);
    const Group* group = nullptr;
    std::string_view looked_up;
    std::size_t count = 0;
    for (const Setting& setting : settings) {
        // Looked up again only when the name changes, so settings of one group should stand
        // together.
        if (setting.group != looked_up) group = find(groups, looked_up = setting.group);
        if (!group && missing == Missing::Fails)
            return std::unexpected("group " + std::string(setting.group) + " missing");

        const Value* value = group ? group->get(setting.key) : nullptr;
        if (!value && missing == Missing::KeepsDefault) continue;
        // The group is not null here: strict reading has already returned without one, and
        // otherwise a value was found in it.
        const std::string fault = std::visit(Fill{*group, setting.key, value, missing}, setting.field);
        if (!fault.empty()) {
            const std::string_view shown = missing == Missing::Fails ? setting.group : std::string_view(group->name);
            return std::unexpected(std::string(shown) + "/" + std::string(setting.key) + ": " + fault);
        }
        ++count;
    }
    return count;
}

}  // namespace qv_camera::tuning
