#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// The AI drivers' database: who drives what.
namespace qv_ai::drivers {

struct Driver {
    std::string team, id;  // the two together name the driver
    std::string name;
    std::string vehicle;
    std::vector<std::int32_t> achievement_levels;
    std::array<float, 4> colour = {};  // red, green, blue, alpha
    float skill = 0;
    std::int32_t number = 0;
};

// In the order of their first appearance. Groups that are none of the database's are passed over.
std::vector<Driver> parse(std::string_view text);

}  // namespace qv_ai::drivers
