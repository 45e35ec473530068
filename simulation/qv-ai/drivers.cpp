/*
 * Turns the parameter text of the AI drivers' database into a list of drivers. The parsed entries
 * are cut into runs that share one directory, and the directory's path decides which reader gets a
 * run and which driver it fills. Since a driver is looked up by team and id before one is added,
 * runs that lie apart in the text still end up in the same record.
 */
#include "qv-ai/drivers.hpp"

#include <algorithm>
#include <span>

#include "qv-ai/params.hpp"

namespace qv_ai::drivers {

namespace {

using Entries = std::span<const qv_assets::params::Entry>;

const params::Value* find(Entries group, std::string_view name) {
    const auto entry = std::ranges::find(group, name, &qv_assets::params::Entry::display_name);
    return entry == group.end() ? nullptr : &entry->value;
}

// A missing value and one that yields no number both give 0, so the field is overwritten either
// way, unlike with take().
float number_or_0(Entries group, std::string_view name) {
    const params::Value* value = find(group, name);
    return value ? params::number(*value).value_or(0) : 0;
}

// Sets the field if the group has such a value.
template <typename T>
void take(Entries group, std::string_view name, T& field) {
    // The stored type must be exactly T, as nothing is converted; otherwise the field keeps its
    // value.
    const params::Value* value = find(group, name);
    if (const T* found = value ? std::get_if<T>(value) : nullptr) field = *found;
}

// /AIDriversDatabase/(team)/(id):
void read_driver(Entries group, Driver& driver) {
    driver.skill = number_or_0(group, "DriverSkill");
    take(group, "Name", driver.name);
}

// /AIDriversDatabase/(team)/(id)/VehicleDesc:
void read_vehicle(Entries group, Driver& driver) {
    take(group, "Vehicle Name", driver.vehicle);
    take(group, "Number", driver.number);
    constexpr const char* colours[] = {"Color Red", "Color Green", "Color Blue", "Color Alpha"};
    for (std::size_t i = 0; i < driver.colour.size(); ++i) driver.colour[i] = number_or_0(group, colours[i]);

    // A later vehicle group of the same driver replaces the levels instead of adding to them.
    driver.achievement_levels.clear();
    for (const auto& entry : group) {
        const auto* level = std::get_if<std::int32_t>(&entry.value);
        if (level && entry.display_name().starts_with("Level for Achievement"))
            driver.achievement_levels.push_back(*level);
    }
}

Driver& driver_of(std::vector<Driver>& roster, std::string_view team, std::string_view id) {
    const auto known =
        std::ranges::find_if(roster, [&](const Driver& driver) { return driver.team == team && driver.id == id; });
    // The reference holds only until the roster grows again, so use it up before the next call.
    return known != roster.end() ? *known : roster.emplace_back(Driver{std::string(team), std::string(id)});
}

}  // namespace

std::vector<Driver> parse(std::string_view text) {
    std::vector<Driver> roster;
    const auto parsed = params::parse(text);
    for (Entries rest = parsed; !rest.empty();) {
        // The front entry matches itself, so a group has at least one entry and the loop moves on.
        const auto end = std::ranges::find_if(rest, [&](const auto& entry) { return entry.dir != rest.front().dir; });
        const Entries group = rest.first(static_cast<std::size_t>(end - rest.begin()));
        rest = rest.subspan(group.size());

        const auto path = params::path_pieces(group.front().dir);
        if (path[0] != "AIDriversDatabase") continue;
        if (path.size() == 3) read_driver(group, driver_of(roster, path[1], path[2]));
        if (path.size() == 4 && path[3] == "VehicleDesc") read_vehicle(group, driver_of(roster, path[1], path[2]));
    }
    return roster;
}

}  // namespace qv_ai::drivers
