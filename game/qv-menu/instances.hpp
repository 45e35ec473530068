#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-frontend/map.hpp"
#include "qv-math/matrix.hpp"
#include "qv-world/planar.hpp"

// What stands where in the scene of a screen.
namespace qv_menu {

// A model in its place.
struct Inst {
    // Of a row that follows the menu's selection.
    struct Slot {
        std::size_t row = 0;   // in the layer
        std::size_t item = 0;  // the menu's entry that it shows

        bool operator==(const Slot&) const = default;
    };

    qv_frontend::map::Model model;
    std::string path;  // of the model's entry, without ".model"
    qv_math::M4 world;
    std::optional<qv_math::M4> pivot = {};  // of what the map placed: it may spin in this frame
    std::optional<Slot> slot = {};
    bool hidden = false;  // too far from the selected entry
};

// All that the map places in a layer, then its rows for a menu with `count` entries.
std::vector<Inst> instances(const qv_frontend::map::Layer& layer, std::size_t count, std::size_t selected);

// The car at its place; nothing when the layer has none for it.
std::optional<Inst> car_instance(const qv_frontend::map::Layer& layer, std::string_view vehicle);

// The polished floor of a layer, if it has one.
std::optional<qv_world::MirrorPlane> reflection_plane(const qv_frontend::map::Layer& layer);

// Where a model stands at a time in s. Only what the map placed spins or swings.
qv_math::M4 pose(const Inst& instance, float time);

// On its way from one place to another.
struct Move {
    qv_math::M4 from, to;
    float progress = 1;  // 0 to 1

    qv_math::M4 world() const;
};

}  // namespace qv_menu
