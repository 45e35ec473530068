/*
 * Looks up a level's files in its archives by the hash of their paths and gathers what the readers
 * make of them into one LevelDescription. LevelArchives picks the archives to search. Gathering
 * goes through the files of the whole level first and then through the subtracks, letter by
 * letter. A broken or absent file does not stop the run: its part of the description stays empty.
 * The order matters where one file leads to others, as the sector info does to the stream textures
 * and the power plays to their timelines.
 */
#include "qv-level/description.hpp"

#include <algorithm>
#include <array>
#include <set>

#include "qv-base/text.hpp"

namespace qv_level::description {

using names::LevelFile;

namespace {

// An entry with stored at 0 counts as absent, so by_path goes on to the next archive and exists
// does not report it.
const qv_assets::ark::ArkEntry* find_present(const ArkSource& archive, std::uint32_t hash) {
    const auto* entry = qv_assets::ark::find(archive.entries(), hash);
    return entry && entry->stored != 0 ? entry : nullptr;
}

// The result borrows from archives: either its list of power-play archives, or its level pointer
// seen as a list of one. It must not outlive them, and callers dereference the pointers, so none
// of those searched may be null.
std::span<const ArkSource* const> searched(const LevelArchives& archives, bool in_powerplays) {
    if (in_powerplays) return archives.powerplays;
    return {&archives.level, 1};
}

}  // namespace

// Nothing can mean absent or unreadable; LevelArchives::find tells the two apart.
std::optional<std::vector<std::uint8_t>> fetch(const ArkSource& archive, std::uint32_t hash) {
    const auto* entry = find_present(archive, hash);
    return entry ? archive.read(*entry) : std::nullopt;
}

std::optional<std::vector<std::uint8_t>> LevelArchives::file(const names::LevelFile& file) const {
    return by_path(file.is_in_powerplay_archives(), file.path(level_name));
}

std::optional<std::vector<std::uint8_t>> LevelArchives::by_path(bool in_powerplays, std::string_view path) const {
    const std::uint32_t hash = names::hash(path);
    // A failed read does not end the search: if the first power-play archive has the file but
    // cannot read it, the second may still supply it.
    for (const ArkSource* archive : searched(*this, in_powerplays)) {
        if (auto contents = fetch(*archive, hash)) return contents;
    }
    return std::nullopt;
}

bool LevelArchives::exists(bool in_powerplays, std::string_view path) const {
    const std::uint32_t hash = names::hash(path);
    return std::ranges::any_of(searched(*this, in_powerplays),
                               [&](const ArkSource* archive) { return find_present(*archive, hash) != nullptr; });
}

std::expected<std::optional<std::vector<std::uint8_t>>, std::string> LevelArchives::find(bool in_powerplays,
                                                                                         std::string_view path) const {
    auto contents = by_path(in_powerplays, path);
    // by_path gives nothing in both cases, so a second lookup, by entry alone, separates them. The
    // error comes only when no searched archive could supply the contents and at least one has an
    // entry for them.
    if (!contents && exists(in_powerplays, path)) return std::unexpected("the archive is damaged here");
    return contents;
}

// The reason why summarize failed is dropped here, so a caller learns only that there is no
// summary.
std::optional<CollisionFile> collision_file(std::string_view level, const LevelFile& file,
                                            std::span<const std::uint8_t> bytes) {
    auto summary = collision::summarize(bytes);
    if (!summary) return std::nullopt;
    return CollisionFile{
        .path = file.path(level), .hash = file.hash(level), .size = bytes.size(), .summary = std::move(*summary)};
}

namespace {

// Gathers a description, file by file, and notes what is missing or broken.
class Gathering {
public:
    // Keeps references only, so both arguments must outlive the object.
    Gathering(const LevelArchives& archives, LevelDescription& level) : archives_(archives), level_(level) {}

    void read_level() {
        require(LevelFile::SectorInfo, sectors::SectorInfo::parse, level_.sector_info);
        // The sector info lists these textures, so it has to be read first.
        find_stream_textures();
        if (const auto bytes = read_havok({LevelFile::Collision}, level_.collision)) {
            // A mesh that cannot be read and a file without one both end up as nothing.
            level_.world_mesh = collision::world_mesh(*bytes).value_or(std::nullopt);
        } else {
            note_missing(LevelFile::Collision);
        }
        require(LevelFile::RespotBoxes, collision::respot_boxes, level_.respot_boxes);
        // From here to the collision timelines, an absent file is passed over in silence, as the
        // result of read is ignored. Broken ones still reach failures.
        read({LevelFile::PowerplayInfo}, powerplay::parse_info, level_.placed_models);
        read({LevelFile::MovingAssets}, moving::parse, level_.moving_assets);
        read({LevelFile::PowerplayMovingAssets}, moving::parse, level_.powerplay_moving_assets);
        read({LevelFile::HighlightTags}, highlights::parse, level_.highlight_tags);
        read({LevelFile::PowerplayCollisionTl}, powerplay::parse_collision_timelines, level_.collision_timelines);
        read_camera_splines();
        read_light_rigs();
        for (const char32_t letter : subtrack_letters) read_subtrack(letter);
    }

private:
    using Bytes = std::vector<std::uint8_t>;

    static constexpr std::u32string_view subtrack_letters = U"abcdefgh";

    // Keeps what a reader gave, or notes why it failed.
    template <typename T>
    bool keep(const std::string& path, read::Result<T> value, auto& into) {
        // The target may be a T or an optional of T, as with sector_info. On failure it keeps its
        // former value.
        if (value) {
            into = std::move(*value);
        } else {
            level_.failures.push_back({path, value.error().text()});
        }
        return value.has_value();
    }

    // Whether the file is there, readable or not.
    bool read(const LevelFile& file, auto parse, auto& into) {
        const std::string path = file.path(archives_.level_name);
        const auto bytes = archives_.find(file.is_in_powerplay_archives(), path);
        // There are three outcomes: an error for a file that cannot be unpacked, contents to
        // parse, or an empty optional when no archive has it. Only the last returns false, so
        // require does not list a damaged file as missing.
        if (!bytes) {
            level_.failures.push_back({path, bytes.error()});
        } else if (*bytes) {
            keep(path, parse(**bytes), into);
        } else {
            return false;
        }
        return true;
    }

    void require(LevelFile::Kind kind, auto parse, auto& into) {
        if (!read({kind}, parse, into)) note_missing(kind);
    }

    void note_missing(LevelFile::Kind kind) {
        level_.missing_files.push_back(LevelFile{kind}.path(archives_.level_name));
    }

    // The bytes come back even when no summary could be made of them. The caller can then still
    // try the mesh, props or parts, and count the file as there.
    std::optional<Bytes> read_havok(const LevelFile& file, std::optional<CollisionFile>& into) {
        auto bytes = archives_.file(file);
        if (bytes) into = collision_file(archives_.level_name, file, *bytes);
        return bytes;
    }

    void find_stream_textures() {
        if (!level_.sector_info) return;
        const std::vector<std::uint32_t>& words = level_.sector_info->stream_textures;
        // The position in the list gives the path: words[3] goes with the path made for index 3.
        // The word itself is passed on and plays no part in the lookup.
        for (std::uint32_t i = 0; i < words.size(); ++i) {
            const std::uint32_t hash = names::hash(names::stream_texture_path(archives_.level_name, i));
            // This is the archive's plain find, so unlike in find_present an entry with stored at
            // 0 counts as found.
            const auto* entry = qv_assets::ark::find(archives_.stream->entries(), hash);
            level_.stream_textures.push_back({.index = i,
                                              .hash = hash,
                                              .found = entry != nullptr,
                                              .size = entry ? entry->size : 0,
                                              .word = words[i]});
        }
    }

    void read_camera_splines() {
        const std::string path = "cameras/camerasplines.xml";
        // The path does not carry the level's name, so which splines are read depends on the
        // archive alone.
        if (const auto bytes = archives_.by_path(false, path))
            keep(path, splines::parse(*bytes), level_.camera_splines);
    }

    void read_light_rigs() {
        if (!archives_.resident) return;
        const auto table = fetch(*archives_.resident, names::hash("environments/subtracklightrigs.txt"));
        if (!table) return;
        for (names::SubtrackRig& use : names::parse_subtrack_rigs(qv_base::repair_utf8(qv_base::text_of(*table)))) {
            if (use.level != archives_.level_name) continue;
            // Has to come before use.rig is moved from below. A rig that the level lacks is still
            // listed, without a size.
            const auto rig = archives_.file({.kind = LevelFile::LightRig, .rig = use.rig});
            level_.light_rigs.push_back({.rig = std::move(use.rig),
                                         .subtrack = use.subtrack,
                                         .size = rig ? std::optional<std::uint64_t>(rig->size()) : std::nullopt});
        }
    }

    void read_subtrack(char32_t letter) {
        Subtrack subtrack = {.letter = letter};
        // With |= each read runs even when found is already true; a chain of || would skip the
        // files after the first one found.
        bool found = read({LevelFile::Entities, letter}, entities::Entities::parse, subtrack.entities);
        found |= read({LevelFile::Triggers, letter}, triggers::parse, subtrack.triggers);
        found |= read({LevelFile::SectorVisibility, letter}, visibility::parse, subtrack.visibility);
        found |= read({LevelFile::TlInstances, letter}, tl::parse, subtrack.instances);
        found |= read({LevelFile::PowerplayList, letter}, powerplay::parse_definitions, subtrack.powerplays);
        // Walks the power plays read just above, so it must follow them. Without definitions it
        // does nothing.
        read_timelines(subtrack);
        found |= read_havok({LevelFile::TrackCollision, letter}, subtrack.collision).has_value();
        if (const auto bytes = read_havok({LevelFile::RigidBodies, letter}, subtrack.rigid_bodies)) {
            found = true;
            if (auto props = collision::props(*bytes)) subtrack.props = std::move(*props);
        }
        if (const auto bytes = read_havok({LevelFile::PowerplayBodies, letter}, subtrack.powerplay_bodies)) {
            found = true;
            if (auto parts = collision::powerplay_parts(*bytes)) subtrack.powerplay_parts = std::move(*parts);
        }
        found |= read_ai_track(subtrack);
        // A letter whose only file fails to parse is still kept, as read reports that file as
        // there. An incomplete set of route files does not count.
        if (found) level_.subtracks.push_back(std::move(subtrack));
    }

    void read_timelines(Subtrack& subtrack) {
        // The views point into the names held by subtrack.powerplays, which must not change during
        // the loops. A timeline that was read or found missing is entered here, so two power plays
        // sharing it list it once.
        std::set<std::string_view> known;
        for (const powerplay::PowerplayDef& definition : subtrack.powerplays) {
            for (const auto& [name, id, id_crc, transform] : definition.timelines) {
                if (known.contains(name)) continue;
                const std::string path = names::timeline_path(name);
                if (const auto bytes = archives_.by_path(true, path)) {
                    powerplay::Timeline timeline;
                    if (!keep(path, powerplay::parse_timeline(*bytes), timeline)) continue;
                    subtrack.timelines.push_back({name, std::move(timeline)});
                } else {
                    subtrack.missing_timelines.push_back(name);
                }
                known.insert(name);
            }
        }
    }

    // The five files of the route belong together: without one of them the others are not looked at.
    bool read_ai_track(Subtrack& subtrack) {
        std::array<Bytes, 5> files;
        std::size_t count = 0;
        // This order fixes the indexes below: files[0] goes to parse_lip, files[4] to parse_nis.
        for (const auto kind : {LevelFile::TrackLip, LevelFile::TrackLinkOrigins, LevelFile::TrackCheckpoints,
                                LevelFile::TrackLogicInfo, LevelFile::TrackNis}) {
            auto bytes = archives_.file({kind, subtrack.letter});
            if (!bytes) return false;
            files[count++] = std::move(*bytes);
        }
        // One path stands for all five files in failures; for the letter a it is
        // event/racing/tracklogic/a/track.*.
        std::string path = "event/racing/tracklogic/";
        qv_base::append_character(path, subtrack.letter);
        path += "/track.*";
        AiTrack ai;
        // The chain stops at the first reader that fails, so at most one failure is noted and a
        // half-filled route is dropped. The method returns true all the same, since the files are
        // there.
        if (keep(path, track::parse_lip(files[0]), ai.lip) &&
            keep(path, track::parse_link_origins(files[1]), ai.link_origins) &&
            keep(path, track::parse_checkpoints(files[2]), ai.checkpoints) &&
            keep(path, track::parse_logic_info(files[3]), ai.logic_info) &&
            keep(path, track::parse_nis(files[4]), ai.routes)) {
            subtrack.ai_track = std::move(ai);
        }
        return true;
    }

    const LevelArchives& archives_;
    LevelDescription& level_;
};

}  // namespace

// Has no error of its own: with archives that hold nothing, a description still comes back, and
// missing_files names the sector info, the collision and the respot boxes.
LevelDescription LevelDescription::build(const LevelArchives& archives) {
    LevelDescription level;
    level.level_name = archives.level_name;
    Gathering(archives, level).read_level();
    return level;
}

}  // namespace qv_level::description
