#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "qv-menu/layer.hpp"
#include "qv-menu/loader.hpp"
#include "qv-render/targets.hpp"
#include "qv-scene/shadow.hpp"
#include "qv-scene/targets.hpp"
#include "qv-world/post.hpp"
#include "qv-world/resolve.hpp"

namespace qv_menu {

// Draws layers, one at a time. They share its targets: new ones cost a visible pause in their first frame.
class LayerRenderer {
public:
    struct Output {
        qv_gpu::TextureFormat format;
        qv_render::Caps caps;
        std::uint32_t width = 0, height = 0;
        bool post_processing = true;
    };
    // Both must outlive it. The loader's light is that of all layers.
    LayerRenderer(const qv_gpu::Device& device, const Loader& loader, const Output& output);

    void resize(std::uint32_t width, std::uint32_t height);

    // Fills the view, which has the output's size and format. The time in s moves what spins.
    void render_to(Layer3d& layer, const qv_scene::Camera& camera, float time, const qv_gpu::TextureView& target);

    // The same into a picture: RGBA bytes, row by row.
    std::expected<std::vector<std::uint8_t>, std::string> render(Layer3d& layer, const qv_scene::Camera& camera,
                                                                 float time);

private:
    // What is drawn in this frame.
    struct Shown {
        qv_scene::Scene* scene;
        qv_math::M4 world;
    };
    using Frame = std::vector<Shown>;

    void mirror(const Layer3d& layer, const Frame& frame, const qv_scene::Camera& camera) const;
    qv_scene::ShadowInput cast_shadows(const Frame& frame, const qv_scene::Camera& camera) const;
    bool finish(const Layer3d& layer, qv_gpu::CommandEncoder& encoder, const qv_gpu::TextureView& target);

    const qv_gpu::Device& device_;
    const Loader& loader_;
    Output output_;
    qv_scene::Targets targets_;
    qv_world::Luminance luminance_;
    qv_world::Resolve resolve_;
    std::optional<qv_scene::ShadowTargets> shadows_;
    std::optional<qv_world::Post> post_;
    std::optional<std::string> look_;  // that post-processing has now
};

namespace renderer {

// Whether QV_FE_HIDE leaves a model out: a list of pieces of names, "wheel,rim".
bool is_left_out(std::string_view model);

}  // namespace renderer
}  // namespace qv_menu
