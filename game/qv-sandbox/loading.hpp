#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-driving/car_spec.hpp"
#include "qv-driving/level.hpp"
#include "qv-sandbox/archives.hpp"

// What a race stands on, read from the game's files. Errors are texts for people.
namespace qv_sandbox {

// A model of car that can drive.
std::expected<qv_driving::CarSpec, std::string> load_car(const Archives& archives, std::string_view car);

// The ground, the walls and the loose things of a level. With a region, those outside it are left out. A level may lack
// any of their files.
std::expected<qv_driving::Level, std::string> load_level(const Archives& archives, std::string_view level,
                                                         char32_t subtrack,
                                                         const std::optional<qv_math::Aabb>& region = {});

// A place of the start grid.
struct StartPlace {
    qv_math::V3 position;  // of the car's origin
    qv_math::V3 forward;   // unit
    qv_math::Quat orientation;
};

// The first one stands in front.
std::expected<std::vector<StartPlace>, std::string> start_grid(const Archives& archives, std::string_view level,
                                                               char32_t subtrack);

// A place by its number, from 1; 0 is the first one, too.
std::expected<StartPlace, std::string> start_place(const std::vector<StartPlace>& grid, std::uint64_t slot);

}  // namespace qv_sandbox
