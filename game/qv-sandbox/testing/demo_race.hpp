/*
 * Builds the demo game's archives in memory on first use and starts races from them, so tests need
 * no files on disk.
 */
#pragma once

#include <stdexcept>
#include <utility>

#include "make-demo-game/content/content.hpp"
#include "qv-sandbox/sim.hpp"
#include "qv-sandbox/testing/game_in_memory.hpp"

namespace qv_sandbox {

// What a race reads of the demo game, built once for all tests.
inline const GameInMemory& demo_game() {
    static const GameInMemory game = [] {
        demo::Game content;
        for (const auto add : {demo::add_car, demo::add_cameras, demo::add_drivers, demo::add_level,
                               demo::add_collision, demo::add_modes, demo::add_season}) {
            add(content);
        }
        // Returned as a prvalue and so built in place: GameInMemory cannot be copied, because its
        // archives point into the object itself.
        return GameInMemory(content.archives.at(demo::resident_archive),
                            content.archives.at(demo::level_archive(demo::first_level)));
    }();
    return game;
}

inline Sim demo_sim(const Options& options) {
    auto sim = Sim::create(demo_game().archives, options);
    // An exception makes the calling test fail with the reason.
    if (!sim) throw std::runtime_error(sim.error());
    return std::move(*sim);
}

}  // namespace qv_sandbox
