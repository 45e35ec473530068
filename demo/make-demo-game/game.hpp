#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "writers/archive.hpp"

namespace demo {

// What the engine loads when its command line names no level and no car.
inline constexpr const char* first_level = "downtown";
inline constexpr const char* first_car = "musclecar_12";

inline constexpr const char* second_car = "coupe_01";  // lighter, and faster through bends

// The demo game before it is written. Paths are relative to the game folder, with forward slashes.
struct Game {
    std::map<std::string, std::vector<ArchiveEntry>> archives;
    std::map<std::string, Bytes> files;  // those that lie outside archives, such as movies
};

// Where the engine looks for its archives.
inline constexpr const char* resident_archive = "data/resident.ark";
inline constexpr const char* powerplay_archive = "data/powerplays.ark";
std::string level_archive(const std::string& level);
std::string static_sector_archive(const std::string& level);
std::string stream_sector_archive(const std::string& level);

// Writes the game folder; the same game gives the same bytes. Every archive that holds anything begins with a packed
// list of its paths, since its table keeps only their hashes. Throws when two entries of an archive share a path or a
// file cannot be written.
void write_game(const Game& game, const std::filesystem::path& folder);

}  // namespace demo
