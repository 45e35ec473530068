#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-sandbox/powerplay.hpp"
#include "qv-scene/scene.hpp"
#include "qv-scene/textures.hpp"
#include "qv-world/rig.hpp"

namespace qv_visual {

// What there is to be seen of a race's power plays: the models that they move, those that stand in their places until
// then, and what earlier ones have left behind.
class PowerplayModels {
public:
    // Models that the game lacks are left out. The rig may be null.
    PowerplayModels(const qv_gpu::Device& device, const qv_sandbox::Archives& archives,
                    const qv_sandbox::Options& options, const qv_sandbox::PowerplayLayer& layer,
                    const std::optional<qv_powerplay::Rest>& rest, qv_scene::Textures& textures,
                    const qv_world::Rig* rig);

    // After each tick of the layer.
    void update(const qv_sandbox::PowerplayLayer& layer);

    // Gives the camera to all that is shown, and adds it to what is drawn.
    void place(const qv_scene::Camera& camera, qv_scene::ViewSlot slot, std::vector<qv_scene::SceneView>& drawn);

    // How many models there are to see move, and those that no archive has.
    std::size_t drawable() const { return moving_.size(); }
    const std::vector<std::string>& missing() const { return missing_; }

private:
    struct Model {
        qv_scene::Scene scene;
        std::size_t bones = 0;
        qv_math::M4 transform = {};
        bool shown = false;

        void pose(const qv_powerplay::Affine& place, const qv_powerplay::Pose& pose);
    };
    class Loader;

    void load_placed(Loader& loader, const qv_powerplay::Library& library, char32_t subtrack);
    void load_rest(Loader& loader, const qv_powerplay::Rest& rest);

    // By the paths that timelines give them.
    std::map<std::string, Model, std::less<>> moving_;
    std::multimap<std::string, Model, std::less<>> standing_;  // until something of the same name moves there
    std::vector<std::string> missing_;
};

namespace powerplay_models {

// A skeleton's pose as shaders read it: three rows for each bone. Bones without a transform stay where they are.
std::vector<qv_math::V4> rows(std::span<const qv_powerplay::Affine> skin, std::size_t bones);

}  // namespace powerplay_models
}  // namespace qv_visual
