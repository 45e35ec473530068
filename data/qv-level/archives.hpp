#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-assets/ark.hpp"
#include "qv-level/description.hpp"

namespace qv_level {

// The opened archives of one race, as its loaders look through them. They must outlive the load, not the race.
struct RaceArchives {
    const qv_assets::ark::ArkSource* resident = nullptr;            // what all levels share: cars, menus, tuning
    const qv_assets::ark::ArkSource* level = nullptr;               // the level's own files
    const qv_assets::ark::ArkSource* static_sectors = nullptr;      // the models of its sectors
    const qv_assets::ark::ArkSource* stream_sectors = nullptr;      // their buffers and textures
    std::vector<const qv_assets::ark::ArkSource*> powerplays = {};  // their models and timelines; the first that has a
                                                                    // file counts
};

namespace archives {

using Bytes = std::vector<std::uint8_t>;

// A file's contents, or nothing when the archive lacks it or holds none of its bytes.
std::optional<Bytes> entry(const qv_assets::ark::ArkSource& archive, std::string_view path);

// The same from a race's archives. The level may have its own version of a resident file.
std::optional<Bytes> entry(const RaceArchives& archives, std::string_view path);

// The same for texts; those in which nothing stands count as missing. Bytes that are no UTF-8 read as U+FFFD.
std::optional<std::string> text(const RaceArchives& archives, std::string_view path);

// The same archives as the readers of a level's files want them.
description::LevelArchives level_archives(const RaceArchives& archives, std::string_view level);

}  // namespace archives

}  // namespace qv_level
