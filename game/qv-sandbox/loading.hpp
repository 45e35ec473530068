#pragma once

#include <fmt/format.h>

#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-driving/car_spec.hpp"
#include "qv-driving/level.hpp"
#include "qv-level/names.hpp"
#include "qv-level/read.hpp"
#include "qv-sandbox/archives.hpp"

// What a race stands on, read from the game's files. Errors are texts for people.
namespace qv_sandbox {

// A model of car that can drive.
std::expected<qv_driving::CarSpec, std::string> load_car(const Archives& archives, std::string_view car);

// What is wrong with one of a level's files, and where it lies, in words that a player can pass on:
// "no entities file (data/environments/levels/downtown/downtown.ark: subtracks/a/downtown.entities)"
std::string fault_of(std::string_view level, const qv_level::names::LevelFile& file, std::string_view what);

// One of the level's files that a race cannot do without. `name` is what errors call it.
template <typename T>
std::expected<T, std::string> read_level_file(const Archives& archives, std::string_view level,
                                              const qv_level::names::LevelFile& file, std::string_view name,
                                              qv_level::read::Result<T> (*parse)(std::span<const std::uint8_t>)) {
    using qv_level::names::LevelFile;
    const auto bytes = archives::entry(archives, file.path(level));
    if (!bytes || bytes->empty()) {
        const bool is_grid = file.kind == LevelFile::Entities;
        return std::unexpected(
            fault_of(level, file, is_grid ? "no entities file" : "missing track file " + debug(file)));
    }
    auto contents = parse(*bytes);
    if (!contents)
        return std::unexpected(
            fault_of(level, file, fmt::format("{}: {}", name, qv_level::read::debug(contents.error()))));
    return std::move(*contents);
}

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
