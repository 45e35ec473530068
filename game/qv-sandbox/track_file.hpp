/*
 * Fetches one file of a level from the archives and runs the given parser over its bytes. A file
 * that is not there and one that does not parse both come back as an error text, so callers need
 * to handle only one kind of failure.
 */
#pragma once

#include <fmt/format.h>

#include <expected>
#include <span>
#include <string>
#include <string_view>

#include "qv-level/names.hpp"
#include "qv-level/read.hpp"
#include "qv-sandbox/archives.hpp"

namespace qv_sandbox {

// One of the files that describe a subtrack's road. `name` is what errors call it.
template <typename T>
std::expected<T, std::string> read_track_file(const Archives& archives, std::string_view level,
                                              const qv_level::names::LevelFile& file, std::string_view name,
                                              qv_level::read::Result<T> (*parse)(std::span<const std::uint8_t>)) {
    const auto bytes = archives::entry(archives, file.path(level));
    // A missing file is described by its own `debug` text; `name` is used for contents that do not
    // parse.
    if (!bytes) return std::unexpected("missing track file " + debug(file));
    auto contents = parse(*bytes);
    if (!contents) return std::unexpected(fmt::format("{}: {}", name, qv_level::read::debug(contents.error())));
    return std::move(*contents);
}

}  // namespace qv_sandbox
