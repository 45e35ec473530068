/*
 * Fills a table of handling values per car from a tuning text. Each entry's path names the car and
 * the section, and a list of member pointers leads from section and key to the field. Applying
 * another text to the same table overwrites the fields it names and keeps the rest.
 */
#include "qv-ai/percar.hpp"

#include <algorithm>

#include "qv-base/text.hpp"

namespace qv_ai {

namespace {

struct Field {
    std::string_view section, key;
    float PerCarInfo::*field;
};

// Section and key must match exactly, case included, unlike the names of cars. A new tunable value
// needs a row here.
constexpr Field fields[] = {
    {"Driving", "Max Speed for Turn Radius of 20 meters", &PerCarInfo::max_mph_radius_20},
    {"Driving", "Max Speed for Turn Radius of 40 meters", &PerCarInfo::max_mph_radius_40},
    {"Driving", "Max Speed for Turn Radius of 60 meters", &PerCarInfo::max_mph_radius_60},
    {"Drift", "Sideways factor", &PerCarInfo::sideways_factor},
    {"Drift", "Distance ahead to check at 180mph", &PerCarInfo::distance_ahead_at_180_mph},
    {"Drift", "Curvature ahead factor", &PerCarInfo::curvature_ahead_factor},
};

}  // namespace

bool PerCarInfo::set(std::string_view section, std::string_view key, const params::Value& value) {
    const auto number = params::number(value);
    const auto known =
        std::ranges::find_if(fields, [&](const Field& field) { return field.section == section && field.key == key; });
    if (!number || known == std::end(fields)) return false;
    this->*known->field = *number;
    return true;
}

PerCarTable PerCarTable::parse(std::string_view text) {
    PerCarTable table;
    table.apply(text);
    return table;
}

std::size_t PerCarTable::apply(std::string_view text) {
    std::size_t refused = 0;
    for (const auto& entry : params::parse(text)) {
        // QVAI/PerCarInfo/(car)/(section)
        const auto path = params::path_pieces(entry.dir);
        const bool is_car = path.size() == 4 && path[0] == "QVAI" && path[1] == "PerCarInfo";
        // The path is checked first, so shorter ones are never indexed. The car is entered before
        // its value is tried: a car whose entries are all refused still exists, with zeros.
        if (!is_car || !info_of(path[2]).set(path[3], entry.display_name(), entry.value)) ++refused;
    }
    return refused;
}

// The reference holds only until another car is added, which may move the list's elements.
PerCarInfo& PerCarTable::info_of(std::string_view car) {
    for (auto& [name, info] : cars_) {
        if (qv_base::equal_ignoring_case(name, car)) return info;
    }
    return cars_.emplace_back(std::string(car), PerCarInfo()).second;
}

const PerCarInfo* PerCarTable::get(std::string_view car) const {
    const auto found =
        std::ranges::find_if(cars_, [&](const auto& one) { return qv_base::equal_ignoring_case(one.first, car); });
    return found == cars_.end() ? nullptr : &found->second;
}

}  // namespace qv_ai
