#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

namespace qv_base {

// Texts are UTF-8 everywhere in the engine; paths have the system's own form. Never convert them in another way: on
// Windows that would go through the user's code page.
std::filesystem::path path_from_utf8(std::string_view text);
std::string utf8_from_path(const std::filesystem::path& path);

// "saves/me.ini: Permission denied"
std::string describe(const std::filesystem::path& path, const std::error_code& error);

// Why a stream has just failed. Streams do not say it; the C library below them does, if `errno` was 0 before.
std::error_code last_error();

// The whole file. The error's message() is the system's own text ("No such file or directory").
std::expected<std::vector<std::uint8_t>, std::error_code> read_file(const std::filesystem::path& path);

// The file that a path means: where it leads to when it is a symbolic link, even if nothing is there yet.
std::filesystem::path behind_links(std::filesystem::path path);

// Writes the file under a temporary name beside `path`, then renames it over: whatever fails, be it the power, and
// whoever else writes it, `path` holds either its old content or all of one new one. The folder must exist. A symbolic
// link stays one.
[[nodiscard]] std::expected<void, std::error_code> write_file(const std::filesystem::path& path,
                                                              std::span<const std::uint8_t> bytes);

// Where a file or folder of the game lies below `folder`. The game asks for "data\resident.ark" and does not mind when
// the disk says "DATA/Resident.ark": each part of the name is looked for as it is written first, then without regard
// to ASCII case; "\" counts as "/". Names that could lead out of the folder (absolute, with a drive letter or with
// "..") are never found.
std::optional<std::filesystem::path> find_ignoring_case(const std::filesystem::path& folder, std::string_view name);

}  // namespace qv_base
