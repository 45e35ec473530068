/*
 * Draws a layer of models in a fixed order: the mirror, the shadow cascades, geometry into the
 * shared targets, light, forward-drawn parts, and last the step that fills the caller's view. That
 * last step is post-processing when finish() can do it, else a plain resolve. The loader's light
 * decides between the lit and the unlit path, and shadows and post-processing exist only with it.
 * Targets and post-processing are kept from layer to layer, so the look now set is remembered and
 * changed only when a layer asks for another.
 */
#include "qv-menu/renderer.hpp"

#include <algorithm>

#include "qv-base/text.hpp"
#include "qv-world/switches.hpp"

namespace qv_menu {
namespace {

using qv_scene::Camera;
using qv_scene::Scene;
using qv_scene::SceneView;
using qv_scene::ViewSlot;
namespace switches = qv_world::switches;

}  // namespace

LayerRenderer::LayerRenderer(const qv_gpu::Device& device, const Loader& loader, const Output& output)
    : device_(device),
      loader_(loader),
      output_(output),
      targets_(device, output.width, output.height),
      luminance_(device),
      resolve_(device, output.format) {
    // cast_shadows() uses the loader's light without checking it, so shadows_ may exist only where
    // there is one.
    if (loader.light() && switches::is_set("QV_FE_SHADOW")) shadows_.emplace(device);
    // finish() relies on this as well: it dereferences the post-processing parameters as soon as
    // post_processing is true.
    const bool is_possible = loader.light() && loader.post_params() && !qv_gpu::is_srgb(output.format);
    output_.post_processing = output.post_processing && is_possible && !switches::is_set("QV_FE_FIXED_EXPOSURE");
}

void LayerRenderer::resize(std::uint32_t width, std::uint32_t height) {
    // A size of zero, as a minimised window reports, keeps the old targets. An unchanged size
    // returns too, since rebuilding them is costly.
    if (width == 0 || height == 0 || (width == output_.width && height == output_.height)) return;
    output_.width = width;
    output_.height = height;
    targets_ = qv_scene::Targets(device_, width, height);
    // Before the first frame that uses it there is no post_; when it is made later, it takes the
    // new size from output_.
    if (post_) post_->resize(device_, width, height);
}

void LayerRenderer::render_to(Layer3d& layer, const Camera& camera, float time, const qv_gpu::TextureView& target) {
    // The frame points into layer.items, so items must not be added or removed until the drawing
    // is done.
    Frame frame;
    for (Item& item : layer.items) {
        if (!item.hidden && !renderer::is_left_out(item.instance.model.file_name))
            frame.push_back({&item.scene, item.world(time)});
    }
    if (layer.mirror) mirror(layer, frame, camera);
    // Has to come after mirror(), which leaves its own camera in the scenes. Shadows use a slot of
    // their own and do not disturb this one.
    for (const Shown& shown : frame) shown.scene->set_camera_model(camera, shown.world);
    const auto shadows = shadows_ ? std::optional(cast_shadows(frame, camera)) : std::nullopt;

    std::vector<SceneView> views;
    for (const Shown& shown : frame) views.push_back({shown.scene, &camera});
    qv_gpu::CommandEncoder encoder = device_.create_encoder("menu scene");
    Scene::render_gbuffer(encoder, targets_, views);
    if (const Loader::Light* light = loader_.light()) {
        light->pass.encode(device_, encoder, targets_, camera, light->rig.light, shadows);
        Scene::render_forward(encoder, targets_, views, {}, false);
        constexpr float usual_brightness = 0.5f;
        // A frame that finish() turns down must still reach the target, so it is resolved with the
        // exposure from QV_FE_EXPOSURE, or 0.5 when that is not set.
        if (!finish(layer, encoder, target)) {
            resolve_.draw(device_, encoder, targets_, luminance_, target, qv_world::Shown::Lit,
                          switches::number("QV_FE_EXPOSURE").value_or(usual_brightness));
        }
    } else {
        Scene::render_forward(encoder, targets_, views, {}, true);
        resolve_.draw(device_, encoder, targets_, luminance_, target, qv_world::Shown::ColoursAndLight);
    }
    device_.submit(std::move(encoder));
}

// The scenes have another camera afterwards.
void LayerRenderer::mirror(const Layer3d& layer, const Frame& frame, const Camera& camera) const {
    std::vector<qv_world::Planar::Placed> placed;
    for (const auto& [scene, world] : frame) {
        // A layer with a mirror must also have a mirror plane, which is dereferenced unchecked.
        // All scenes get their constants before the one render call that draws them together.
        qv_world::planar::set_constants(*scene, camera, *layer.mirror_plane, loader_.mirror_tweaks());
        placed.push_back({scene, world});
    }
    layer.mirror->render(device_, placed, camera);
}

qv_scene::ShadowInput LayerRenderer::cast_shadows(const Frame& frame, const Camera& camera) const {
    const qv_world::Rig& rig = loader_.light()->rig;
    constexpr float near = 0.2f;  // m
    const auto& [x, y, z] = rig.light.travel;
    const qv_scene::ShadowCascades cascades = qv_scene::shadow::fit(camera, {x, y, z}, rig.shadow, near);
    for (std::size_t i = 0; i < cascades.size(); ++i) {
        std::vector<SceneView> views;
        for (const auto& [scene, world] : frame) {
            scene->set_camera_for(cascades[i].camera, world, ViewSlot::Shadow);
            views.push_back({scene, &cascades[i].camera});
        }
        // Each cascade is submitted before the next turn puts another camera into the same shadow
        // slot of the same scenes. One encoder for all cascades would break that order.
        qv_gpu::CommandEncoder encoder = device_.create_encoder("menu shadows");
        shadows_->render(encoder, views, i);
        device_.submit(std::move(encoder));
    }
    return {shadows_->map(), qv_scene::shadow::constants(camera, cascades, rig.shadow)};
}

// Post-processing, in the look of the layer. False when the frame has to do without.
bool LayerRenderer::finish(const Layer3d& layer, qv_gpu::CommandEncoder& encoder, const qv_gpu::TextureView& target) {
    if (!output_.post_processing || !layer.look) return false;
    const auto& [base, database] = *loader_.post_params();
    // Made on the first layer that has a look, and already in that look, so the comparison below
    // finds nothing to change in this frame.
    if (!post_) {
        auto post = qv_world::Post::frontend(device_, base, database, *layer.look,
                                             {output_.caps, output_.width, output_.height});
        output_.post_processing = post.has_value();  // else it is not tried again
        if (!post) return false;
        post_ = std::move(*post);
        look_ = layer.look;
    }
    if (look_ != layer.look) {
        // look_ changes only after the switch has succeeded. After a failure this frame is
        // resolved plainly, and the next one tries the switch again.
        if (!post_->enter_frontend(base, database, *layer.look)) return false;
        look_ = layer.look;
    }
    return post_->encode(device_, encoder, targets_.color, target, output_.format).has_value();
}

std::expected<std::vector<std::uint8_t>, std::string> LayerRenderer::render(Layer3d& layer, const Camera& camera,
                                                                            float time) {
    const qv_gpu::Texture picture =
        device_.create_texture({.label = "fe3d",
                                .format = output_.format,
                                .usage = qv_gpu::TextureUsage::RenderTarget | qv_gpu::TextureUsage::CopySource,
                                .width = output_.width,
                                .height = output_.height});
    // render_to() submits its commands before it returns, which the reading of the picture depends
    // on.
    render_to(layer, camera, time, picture.view());
    auto pixels = device_.read_rgba8(picture);
    if (!pixels) return std::unexpected(pixels.error().text);
    return std::move(*pixels);
}

bool renderer::is_left_out(std::string_view model) {
    const auto hidden = switches::text("QV_FE_HIDE");
    if (!hidden) return false;
    const std::string name = qv_base::ascii_lower(model);
    // Only the model's name is lowercased, so pieces have to be written in lower case. Empty
    // pieces are skipped because every name contains the empty string: "wheel,,rim" would hide all
    // models.
    return std::ranges::any_of(qv_base::split(*hidden, ','),
                               [&](std::string_view piece) { return !piece.empty() && name.contains(piece); });
}

}  // namespace qv_menu
