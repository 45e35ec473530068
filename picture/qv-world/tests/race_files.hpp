/*
 * Builds a resident and a level archive in memory and opens them as the set a race reads. The
 * level archive fills three of the four slots of `archives`.
 */
#pragma once

#include <vector>

#include "qv-scene/textures.hpp"
#include "writers/archive.hpp"
#include "writers/params.hpp"

// The archives of a race in memory. They stay where they are made.
struct RaceFiles {
    explicit RaceFiles(const std::vector<demo::ArchiveEntry>& resident_entries,
                       const std::vector<demo::ArchiveEntry>& level_entries = {})
        : resident(demo::archive::write(resident_entries)),
          level(demo::archive::write(level_entries)),
          resident_ark(*qv_assets::ark::MemArk::create(resident)),
          level_ark(*qv_assets::ark::MemArk::create(level)),
          archives{&resident_ark, &level_ark, &level_ark, &level_ark} {}
    // A copy's `archives` would still point at the arks of the source.
    RaceFiles(const RaceFiles&) = delete;
    RaceFiles& operator=(const RaceFiles&) = delete;

    // Members initialise in this order: first the bytes, then the arks made from them, then the
    // pointers.
    demo::Bytes resident, level;
    qv_assets::ark::MemArk resident_ark, level_ark;
    qv_level::RaceArchives archives;
};

inline qv_assets::params::Table table_of(const demo::Bytes& text) {
    return qv_assets::params::Table(std::string_view(reinterpret_cast<const char*>(text.data()), text.size()));
}
