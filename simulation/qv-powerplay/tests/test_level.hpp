/*
 * Writes the archives of a tiny level into memory and builds a library from them, so that tests
 * pass through the same reading code as real files. A test fills in a TestLevel; files() turns it
 * into two archives, and library() builds the result. A test that wants to see an error, or to
 * replace an archive, takes the TestFiles and calls build() itself.
 */
#pragma once

#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "qv-assets/ark.hpp"
#include "qv-powerplay/library.hpp"
#include "writers/archive.hpp"
#include "writers/powerplay.hpp"
#include "writers/powerplay_bodies.hpp"

namespace qv_powerplay {

// A level's archives in memory.
struct TestFiles {
    demo::Bytes level, powerplays;

    std::expected<std::shared_ptr<const Library>, std::string> build() const {
        // The arks live only as long as this call, so the library must not keep pointers to them.
        const auto level_ark = qv_assets::ark::MemArk::create(level);
        const auto powerplay_ark = qv_assets::ark::MemArk::create(powerplays);
        // Level name and subtrack letter must match the paths that files() writes, "docks" and
        // "subtracks/a".
        return Library::build({.level_name = "docks", .level = &*level_ark, .powerplays = {&*powerplay_ark}}, U'a');
    }
};

// A level with nothing in it but power plays.
struct TestLevel {
    // The empty defaults let a test name only the lists that it needs.
    std::vector<demo::powerplay::PowerPlay> plays = {};
    std::vector<demo::powerplay::Trigger> triggers = {};
    std::vector<demo::powerplay::Timeline> timelines = {};  // "plays/" and their ids are the paths
    std::vector<demo::EventBox> boxes = {};
    std::vector<demo::Blast> blasts = {};
    std::vector<demo::AnimatedModel> models = {};

    TestFiles files() const {
        std::vector<demo::ArchiveEntry> in_plays = {
            {"environments/levels/docks/subtracks/a/docks.powerplays", demo::powerplay::definitions(plays)}};
        for (const auto& timeline : timelines)
            in_plays.push_back({"plays/" + timeline.id + ".xml", demo::powerplay::timeline(timeline)});
        std::vector<demo::ArchiveEntry> in_level = {
            {"subtracks/a/docks.triggers", demo::powerplay::triggers(triggers)}};
        // Without boxes and models the level has no file of bodies at all. Blasts are written only
        // along with one of these.
        if (!boxes.empty() || !models.empty())
            in_level.push_back({"subtracks/a/docks.hkpps", demo::powerplay_bodies(boxes, blasts, models)});
        return {demo::archive::write(in_level), demo::archive::write(in_plays)};
    }

    std::shared_ptr<const Library> library() const {
        auto library = files().build();
        // Throws instead of returning null, so that a test stops with the message of the reader.
        if (!library) throw std::runtime_error(library.error());
        return *library;
    }
};

// A bone that stands still, and one on it that goes up 3 m in a second.
inline demo::AnimatedModel lift(const std::string& path) {
    demo::AnimatedModel model = {.path = path,
                                 .animation = {.bones = {{.name = "root", .poses = {{{0, 1, 0}}}},  //
                                                         {.name = "joint_cabin", .parent = 0}}}};
    // 31 poses, from 0 to 3 m in steps of 0.1 m. The root has a single pose, 1 m up.
    for (int frame = 0; frame <= 30; ++frame)
        model.animation.bones[1].poses.push_back({{2, 0.1f * static_cast<float>(frame), 0}});
    return model;
}

}  // namespace qv_powerplay
