/*
 * Looks files up by the hash of their path, first in the level's archive and then in the resident
 * one, and hands the same archives on to the readers of level files.
 */
#include "qv-level/archives.hpp"

#include "qv-base/text.hpp"
#include "qv-level/names.hpp"

namespace qv_level::archives {

std::optional<Bytes> entry(const qv_assets::ark::ArkSource& archive, std::string_view path) {
    return description::fetch(archive, names::hash(path));
}

std::optional<Bytes> entry(const RaceArchives& archives, std::string_view path) {
    auto contents = entry(*archives.level, path);
    return contents ? contents : entry(*archives.resident, path);
}

description::LevelArchives level_archives(const RaceArchives& archives, std::string_view level) {
    return {.level_name = std::string(level),
            .level = archives.level,
            .stream = archives.stream_sectors,
            .resident = archives.resident,
            .powerplays = archives.powerplays};
}

std::optional<std::string> text(const RaceArchives& archives, std::string_view path) {
    const auto contents = entry(archives, path);
    // An empty file from the level's archive counts as missing here, and the resident version is
    // not tried after it.
    if (!contents || contents->empty()) return {};
    return qv_base::repair_utf8({reinterpret_cast<const char*>(contents->data()), contents->size()});
}

}  // namespace qv_level::archives
