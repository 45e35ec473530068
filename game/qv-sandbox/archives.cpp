/*
 * Finds files by path in a race's archives, where they lie under the hash of their path, and hands
 * them out as bytes or as text.
 */
#include "qv-sandbox/archives.hpp"

#include "qv-base/text.hpp"
#include "qv-level/names.hpp"

namespace qv_sandbox::archives {

std::optional<Bytes> entry(const ArkSource& archive, std::string_view path) {
    return qv_level::description::fetch(archive, qv_level::names::hash(path));
}

// The level's archive goes first, so its file hides one of the same path in the resident archive.
std::optional<Bytes> entry(const Archives& archives, std::string_view path) {
    auto contents = entry(*archives.level, path);
    return contents ? contents : entry(*archives.resident, path);
}

qv_level::description::LevelArchives level_archives(const Archives& archives, std::string_view level) {
    return {.level_name = std::string(level),
            .level = archives.level,
            .stream = archives.stream_sectors,
            .resident = archives.resident,
            .powerplays = archives.powerplays};
}

std::optional<std::string> text(const Archives& archives, std::string_view path) {
    const auto contents = entry(archives, path);
    // An empty file counts as missing, so a caller that gets a text has at least one byte of file
    // behind it.
    if (!contents || contents->empty()) return {};
    return qv_base::repair_utf8({reinterpret_cast<const char*>(contents->data()), contents->size()});
}

}  // namespace qv_sandbox::archives
