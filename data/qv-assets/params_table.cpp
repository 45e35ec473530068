/*
 * Sorts parsed entries into lists by group and answers lookups from them. The constructor fills
 * the map once, and the lookups read it without changing it. The typed ones go through find(),
 * which scans one group's list in file order, and then look at the kind of the value, so a missing
 * entry and one of the wrong kind both give an empty result.
 */
#include "qv-assets/params_table.hpp"

#include <utility>

namespace qv_assets::params {

Table::Table(Params params, std::string_view root) {
    for (Entry& entry : params.entries) {
        // With the root "Vehicles/Config", the group "Vehicles/Config/Brake" is filed as "Brake",
        // and the root's own group under the empty name.
        std::string_view group = entry.dir;
        if (!group.starts_with(root)) continue;
        group.remove_prefix(root.size());
        if (group.starts_with('/')) group.remove_prefix(1);
        // The key becomes a string of its own, since group is a view of the entry's dir and the
        // entry is moved away here.
        groups_[std::string(group)].push_back(std::move(entry));
    }
}

const Entry* Table::find(std::string_view group, std::string_view key) const {
    for (const Entry& entry : entries(group)) {
        if (entry.name == key || entry.display_name() == key) return &entry;
    }
    return nullptr;
}

std::optional<float> Table::number(std::string_view group, std::string_view key) const {
    const Entry* entry = find(group, key);
    return entry ? params::number(entry->value) : std::nullopt;
}

std::optional<bool> Table::boolean(std::string_view group, std::string_view key) const {
    const Entry* entry = find(group, key);
    const bool* value = entry ? std::get_if<bool>(&entry->value) : nullptr;
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<std::string_view> Table::text(std::string_view group, std::string_view key) const {
    const Entry* entry = find(group, key);
    const std::string* value = entry ? std::get_if<std::string>(&entry->value) : nullptr;
    // The view leads into the stored string, so it must not outlive the table.
    return value ? std::optional<std::string_view>(*value) : std::nullopt;
}

std::optional<std::vector<float>> Table::numbers(std::string_view group, std::string_view key) const {
    const Entry* entry = find(group, key);
    return entry ? params::numbers(entry->value) : std::nullopt;
}

std::vector<std::string_view> Table::groups() const {
    std::vector<std::string_view> names;
    for (const auto& [name, entries] : groups_) names.push_back(name);
    return names;
}

const std::vector<Entry>& Table::entries(std::string_view group) const {
    // Lets an unknown group return a reference too; find() then loops over nothing.
    static const std::vector<Entry> none;
    const auto found = groups_.find(group);
    return found == groups_.end() ? none : found->second;
}

std::optional<float> number(const Value& value) {
    if (const auto* integer = std::get_if<std::int32_t>(&value)) return static_cast<float>(*integer);
    if (const auto* decimal = std::get_if<float>(&value)) return *decimal;
    if (const auto* flag = std::get_if<bool>(&value)) return *flag ? 1.0f : 0.0f;
    return std::nullopt;
}

std::optional<std::vector<float>> numbers(const Value& value) {
    if (const auto* decimals = std::get_if<Floats>(&value)) return *decimals;
    if (const auto* integers = std::get_if<Ints>(&value)) return std::vector<float>(integers->begin(), integers->end());
    return std::nullopt;
}

}  // namespace qv_assets::params
