/*
 * Turns a Game held in memory into a folder on disk. write_game() passes each archive through
 * archive_with_list(), which puts a list of paths in front, and then writes the loose files as
 * they are. The level functions give the paths under which archives are stored: "downtown" has its
 * own at data/environments/levels/downtown/downtown.ark.
 */
#include "make-demo-game/game.hpp"

#include <set>
#include <stdexcept>

#include "qv-base/files.hpp"

namespace demo {

namespace {

std::string level_folder(const std::string& level) {
    return "data/environments/levels/" + level;
}

Bytes archive_with_list(const std::string& archive_path, const std::vector<ArchiveEntry>& entries) {
    if (entries.empty()) return archive::write({});
    // The list takes the first place now, but gets its contents only after the loop, since it
    // names itself too.
    std::vector<ArchiveEntry> all = {{"contents.txt", {}, Packing::lzss}};
    all.insert(all.end(), entries.begin(), entries.end());

    std::string list;
    std::set<std::uint32_t> hashes;
    for (const ArchiveEntry& entry : all) {
        // Comparing hashes also catches two different paths that happen to share one, and an entry
        // that is itself called contents.txt.
        if (!hashes.insert(archive::path_hash(entry.path)).second) {
            throw std::runtime_error(archive_path + " has two entries under the hash of " + entry.path);
        }
        list += entry.path + "\n";
    }
    all.front().contents = to_bytes(list);
    return archive::write(all);
}

void write_file(const std::filesystem::path& path, const Bytes& bytes) {
    std::filesystem::create_directories(path.parent_path());
    if (const auto written = qv_base::write_file(path, bytes); !written)
        throw std::runtime_error("cannot write " + qv_base::utf8_from_path(path) + ": " + written.error().message());
}

}  // namespace

std::string level_archive(const std::string& level) {
    return level_folder(level) + "/" + level + ".ark";
}

std::string static_sector_archive(const std::string& level) {
    return level_folder(level) + "/sectors/" + level + ".static.ark";
}

std::string stream_sector_archive(const std::string& level) {
    return level_folder(level) + "/sectors/" + level + ".stream.ark";
}

void write_game(const Game& game, const std::filesystem::path& folder) {
    for (const auto& [path, entries] : game.archives) write_file(folder / path, archive_with_list(path, entries));
    for (const auto& [path, bytes] : game.files) write_file(folder / path, bytes);
    std::filesystem::create_directories(folder / "data/movies");  // the menus want the folder even without movies
}

}  // namespace demo
