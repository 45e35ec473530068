#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qv-menu/instances.hpp"
#include "qv-scene/scene.hpp"
#include "qv-world/livery.hpp"
#include "qv-world/planar.hpp"

// The scene of a screen, loaded.
namespace qv_menu {

// The picture for one of a model's textures, or nothing to leave it as it is.
using CardFeed = std::function<std::optional<qv_world::Image>(const Inst&, const qv_frontend::map::Swap&)>;

// A model that can be drawn, and what came of loading it.
struct LoadedModel {
    qv_scene::Scene scene;
    qv_scene::Report report;
    std::uint64_t missing_textures = 0;
};

// What came of loading a layer.
struct Stats {
    std::vector<std::string> not_found;  // one for each instance that was not built
    struct Swapped {
        std::string model, texture;
        bool found = false;  // the model has such a texture
    };
    std::vector<Swapped> swaps;
    std::optional<std::string> first_error;
    std::uint64_t models = 0, draws = 0, build_errors = 0, missing_textures = 0;

    void add(const LoadedModel& model);
};
std::string debug(const Stats::Swapped& swap);

struct Item {
    Inst instance;
    std::shared_ptr<const LoadedModel> model;  // other items may show it, too
    qv_scene::Scene scene;                     // a twin of the model's
    struct TextureSwap {
        std::uint32_t texture = 0;  // hash of its name
        qv_frontend::map::Swap swap;
    };
    std::vector<TextureSwap> swaps;  // for textures that the model has
    Move move;
    bool hidden = false;

    qv_math::M4 world(float time) const { return instance.slot ? move.world() : pose(instance, time); }
    // Whether it is a card that tells what its entry of the menu is.
    bool shows_entry() const;
    bool is_spinning() const {
        return instance.pivot && instance.model.spin_axis != 0 && instance.model.spin_speed != 0;
    }
};

struct Layer3d {
    std::vector<Item> items;
    Stats stats;
    std::optional<qv_world::Planar> mirror;  // the polished floor
    std::optional<qv_world::MirrorPlane> mirror_plane;
    std::optional<std::string> look;  // the state of post-processing: "Frontend 01"

    // Sends the menu's entries to their new places, where they arrive after a quarter of a second.
    void retarget(std::span<const Inst> instances);
    void advance(float seconds);
    bool is_at_rest() const;  // nothing moves or spins

    // Asks for new pictures for all textures that are swapped. Those of another size than the old ones are left out.
    void refeed(const CardFeed& feed);
};

}  // namespace qv_menu
