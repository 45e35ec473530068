#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "qv-modes/setup.hpp"
#include "qv-scene/scene.hpp"
#include "qv-scene/textures.hpp"
#include "qv-world/rig.hpp"

namespace qv_visual {

// What moves in some game modes beside the cars: a convoy of trucks, or a helicopter.
class Trucks {
public:
    // Nothing in modes without them, or when the game lacks their model. The rig may be null.
    static std::optional<Trucks> load(qv_modes::setup::Kind mode, const qv_gpu::Device& device,
                                      const qv_level::RaceArchives& archives, const qv_materials::Library& materials,
                                      qv_scene::Textures& textures, const qv_world::Rig* rig);

    // Gives the camera to each that has a pose, and adds it to what is drawn.
    void place(const qv_scene::Camera& camera, qv_scene::ViewSlot slot, std::span<const qv_math::M4> poses,
               std::vector<qv_scene::SceneView>& drawn);

    std::size_t part_count() const;

private:
    struct Part {
        qv_scene::Scene scene;
        qv_math::M4 place;  // in the object's frame
    };

    std::vector<std::unique_ptr<qv_scene::Scene>> models_;  // every object has twins of them
    std::vector<std::vector<Part>> objects_;
};

}  // namespace qv_visual
