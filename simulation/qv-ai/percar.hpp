#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-ai/params.hpp"

namespace qv_ai {

// How AI drivers handle one model of car.
struct PerCarInfo {
    float curvature_ahead_factor = 0;
    float distance_ahead_at_180_mph = 0;  // m
    float sideways_factor = 0;
    float max_mph_radius_20 = 0;  // in a bend of 20 m radius
    float max_mph_radius_40 = 0;
    float max_mph_radius_60 = 0;

    // Takes a value of the tuning text. False when it means nothing here.
    bool set(std::string_view section, std::string_view key, const params::Value& value);
};

// The AI's tuning of all cars (qvai/percarinfo.params), whose names mean the same in any case.
class PerCarTable {
public:
    static PerCarTable parse(std::string_view text);

    std::size_t apply(std::string_view text);  // how many entries it refused

    const PerCarInfo* get(std::string_view car) const;  // null when there is none

private:
    PerCarInfo& info_of(std::string_view car);

    std::vector<std::pair<std::string, PerCarInfo>> cars_;  // in the order of their first appearance
};

}  // namespace qv_ai
