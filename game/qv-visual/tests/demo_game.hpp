/*
 * Builds the demo game's archives in memory for tests and starts sessions from them. The bytes,
 * the archives read from them and the pointers in `archives` build on each other, so the object
 * must outlive the sessions it starts.
 */
#pragma once

#include <stdexcept>
#include <vector>

#include "make-demo-game/content/content.hpp"
#include "qv-sandbox/session.hpp"
#include "writers/archive.hpp"

// All archives of the demo game's first race in memory. They stay where they are made.
struct DemoGame {
    using Subject = void (*)(demo::Game&);

    explicit DemoGame(const std::vector<Subject>& subjects) {
        demo::Game game;
        for (const Subject add : subjects) add(game);
        const std::string level = demo::first_level;
        // The order counts: `archives` below picks them by index, the power plays last.
        const std::string names[] = {demo::resident_archive, demo::level_archive(level),
                                     demo::static_sector_archive(level), demo::stream_sector_archive(level),
                                     demo::powerplay_archive};
        // Room for all of them at once, so that no element moves while the vectors fill.
        bytes.reserve(std::size(names));
        arks.reserve(std::size(names));
        for (const std::string& name : names) {
            bytes.push_back(demo::archive::write(game.archives[name]));
            arks.push_back(*qv_assets::ark::MemArk::create(bytes.back()));
        }
        archives = {&arks[0], &arks[1], &arks[2], &arks[3], {&arks[4]}};
    }
    // A copy's `archives` would still point into the original's `arks`.
    DemoGame(const DemoGame&) = delete;
    DemoGame& operator=(const DemoGame&) = delete;

    qv_sandbox::Session start(const qv_sandbox::Options& options) const {
        auto session = qv_sandbox::Session::create(archives, options);
        // An exception fails the test with the reason.
        if (!session) throw std::runtime_error(session.error());
        return std::move(*session);
    }

    std::vector<demo::Bytes> bytes;
    std::vector<qv_assets::ark::MemArk> arks;
    qv_sandbox::Archives archives = {};
};
