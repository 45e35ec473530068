/*
 * Builds the paths of a level's files and the hashes to look them up by. LevelFile::path fills in
 * the template that the kinds table holds for its kind, and LevelFile::hash hashes the result.
 * model_path and timeline_path build on normalize, so capitals and backslashes in a name make no
 * difference to them. parse_subtrack_rigs reads the text that assigns light rigs to subtracks.
 */
#include "qv-level/names.hpp"

#include <algorithm>

#include "qv-base/debug.hpp"
#include "qv-base/hashes.hpp"
#include "qv-base/text.hpp"

namespace qv_level::names {

namespace {

struct KindOfFile {
    std::string_view name;
    std::string_view path;  // "*" stands for the level, "?" for the subtrack or the light rig
};

// Indexed by LevelFile::Kind, so the rows must keep the order of the enum. The assertion below
// checks only their number: two swapped rows would still compile and give wrong paths.
constexpr KindOfFile kinds[] = {
    {"SectorInfo", "sectors/*.sectorinfo"},
    {"Collision", "physics/*.hkcoll"},
    {"RespotBoxes", "physics/*.hkrbxs"},
    {"TrackCollision", "subtracks/?/tl.hkcoll"},
    {"PowerplayBodies", "subtracks/?/*.hkpps"},
    {"RigidBodies", "subtracks/?/*.hkrbs"},
    {"Entities", "subtracks/?/*.entities"},
    {"Triggers", "subtracks/?/*.triggers"},
    {"SectorVisibility", "subtracks/?/sectorvisibility.xml"},
    {"TlInstances", "subtracks/?/tl.xml"},
    {"TrackLip", "event/racing/tracklogic/?/track.lip"},
    {"TrackLinkOrigins", "event/racing/tracklogic/?/track.linkorigins"},
    {"TrackCheckpoints", "event/racing/tracklogic/?/track.checkpoints"},
    {"TrackLogicInfo", "event/racing/tracklogic/?/track.logicinfo"},
    {"TrackNis", "event/racing/tracklogic/?/track.nis"},
    {"LightRig", "lightrigs/?/?.gbx"},
    {"HighlightTags", "*.highlighttags"},
    {"MovingAssets", "moving_assets.xml"},
    {"CityLod", "params/citylod.params"},
    {"PowerplayInfo", "environments/levels/*/*_powerplayinfo.dat"},
    {"PowerplayList", "environments/levels/*/subtracks/?/*.powerplays"},
    {"PowerplayCollisionTl", "environments/levels/*/*_collision_tl.xml"},
    {"PowerplayMovingAssets", "environments/levels/*/moving_assets.xml"},
};
static_assert(std::size(kinds) == LevelFile::PowerplayMovingAssets + 1);

}  // namespace

std::string LevelFile::path(std::string_view level) const {
    std::string which = rig;
    // For the other kinds rig has to be empty, or its text would come before the letter. TrackLip
    // with 'a' gives "event/racing/tracklogic/a/track.lip", LightRig with "dusk" gives
    // "lightrigs/dusk/dusk.gbx".
    if (kind != LightRig) qv_base::append_character(which, subtrack);
    std::string path;
    for (const char letter : kinds[kind].path) {
        if (letter == '*') {
            path += level;
        } else if (letter == '?') {
            path += which;
        } else {
            path += letter;
        }
    }
    return path;
}

std::uint32_t LevelFile::hash(std::string_view level) const {
    // The namespace has to be spelled out, because inside the class the name hash finds this
    // member first.
    return names::hash(path(level));
}

std::string debug(const LevelFile& file) {
    const KindOfFile& kind = kinds[file.kind];
    std::string text(kind.name);
    if (file.kind == LevelFile::LightRig) {
        text += "(" + qv_base::debug_text(file.rig) + ")";
    } else if (kind.path.contains('?')) {
        text += "(" + qv_base::debug_character(file.subtrack) + ")";
    }
    return text;
}

std::uint32_t hash(std::string_view path) {
    return qv_base::path_hash(qv_base::ascii_lower(path));
}

std::string normalize(std::string_view path) {
    std::string normal = qv_base::ascii_lower(path);
    std::ranges::replace(normal, '\\', '/');
    return normal;
}

std::string model_path(std::string_view name) {
    return normalize(name) + ".model";
}

std::string timeline_path(std::string_view name) {
    std::string path = normalize(name);
    // Tested after the lower-casing, so "Crane.XML" becomes "crane.xml" and not "crane.xml.xml".
    if (!path.ends_with(".xml")) path += ".xml";
    return path;
}

std::string stream_texture_path(std::string_view level, std::uint32_t index) {
    std::string digits = std::to_string(index);
    // Pads to three digits: 7 becomes "007", while 1234 keeps its four. Without the test the
    // unsigned 3 - size would wrap around for longer numbers.
    if (digits.size() < 3) digits.insert(0, 3 - digits.size(), '0');
    return std::string(level) + ".streamtex." + digits;
}

std::vector<SubtrackRig> parse_subtrack_rigs(std::string_view text) {
    std::vector<SubtrackRig> rigs;
    for (const std::string_view line : qv_base::lines(text)) {
        // With exactly two colons, the first and the last one found below differ and enclose the
        // subtrack.
        if (std::ranges::count(line, ':') != 2) continue;
        const std::size_t first_colon = line.find(':');
        const std::size_t last_colon = line.rfind(':');
        const std::string_view level = qv_base::trim(line.substr(0, first_colon));
        std::string_view subtrack = qv_base::trim(line.substr(first_colon + 1, last_colon - first_colon - 1));
        const std::string_view rig = qv_base::trim(line.substr(last_colon + 1));
        if (level.empty() || subtrack.empty() || rig.empty()) continue;

        const char32_t letter = qv_base::take_character(subtrack);
        // "Downtown : B : Dusk" becomes "downtown", 'b' and "dusk". One character stands for the
        // subtrack, whatever else its field holds, and only A to Z are changed.
        rigs.push_back({.level = qv_base::ascii_lower(level),
                        .subtrack = letter >= 'A' && letter <= 'Z' ? letter + ('a' - 'A') : letter,
                        .rig = qv_base::ascii_lower(rig)});
    }
    return rigs;
}

}  // namespace qv_level::names
