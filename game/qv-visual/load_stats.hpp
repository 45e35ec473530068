#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "qv-scene/scene.hpp"

namespace qv_visual {

// What came of loading the picture of a race. What is missing is left out of the picture, and counted here.
struct LoadStats {
    std::uint64_t models = 0;              // of the level
    std::uint64_t draws = 0;               // of all models
    std::uint64_t pipelines = 0;           // of the level
    std::uint64_t build_errors = 0;        // shaders and pipelines of the level and the cars
    std::uint64_t meshes_skipped = 0;      // of the level
    std::uint64_t missing_material = 0;    // meshes of the level
    std::uint64_t textures_requested = 0;  // by the level
    std::uint64_t textures_uploaded = 0;
    std::optional<std::string> first_error;
    std::uint64_t missing_on_cars = 0;  // their meshes without a material
    std::vector<std::string> left_out;  // for people: what the game's files lack, or what cannot be read there

    void note_error(const std::string& text) {
        if (!first_error) first_error = text;
    }
    void note_errors(const qv_scene::Report& report) {
        build_errors += report.failures.size();
        if (!report.failures.empty()) note_error(report.failures.front());
    }
};
std::string debug(const LoadStats& stats);

}  // namespace qv_visual
