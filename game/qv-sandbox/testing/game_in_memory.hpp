#pragma once

#include <optional>
#include <vector>

#include "qv-sandbox/archives.hpp"
#include "writers/archive.hpp"

namespace qv_sandbox {

// The archives of a small game that is never written to disk. It stays where it is made.
struct GameInMemory {
    demo::Bytes resident, level;
    std::optional<qv_assets::ark::MemArk> resident_ark, level_ark;
    Archives archives;

    explicit GameInMemory(const std::vector<demo::ArchiveEntry>& resident_entries,
                          const std::vector<demo::ArchiveEntry>& level_entries = {{"empty", demo::to_bytes("x")}})
        : resident(demo::archive::write(resident_entries)),
          level(demo::archive::write(level_entries)),
          resident_ark(qv_assets::ark::MemArk::create(resident)),
          level_ark(qv_assets::ark::MemArk::create(level)),
          archives{&*resident_ark, &*level_ark, nullptr, nullptr} {}
    GameInMemory(const GameInMemory&) = delete;
    GameInMemory& operator=(const GameInMemory&) = delete;
};

}  // namespace qv_sandbox
