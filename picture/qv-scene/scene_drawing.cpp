// Each frame's draws.

#include <algorithm>
#include <cmath>

#include "qv-base/fatal.hpp"
#include "qv-base/numbers.hpp"
#include "qv-scene/scene.hpp"

namespace qv_scene {
namespace {

using qv_math::Aabb;
using qv_math::V3;

// draw_passes goes through this list from front to back, so the decals come after the opaque draws
// they lie on. Pass::PreZed stands here but is passed over unless the scene's tweaks ask for it.
// Pass::PoshAlpha is left out because render_gbuffer draws it in a round of its own.
constexpr std::initializer_list<Pass> gbuffer_passes = {Pass::PreZed,         Pass::Opaque,    Pass::DecalAlphaBlend,
                                                        Pass::DecalAdd,       Pass::DecalMul,  Pass::DecalAlphaTest,
                                                        Pass::OpaqueBackdrop, Pass::AlphaTest, Pass::Skydome};
constexpr std::initializer_list<Pass> forward_passes = {Pass::Alpha, Pass::Corona};

// Which of a sector's draws belong to the level in which the sector is seen.
bool belongs_to(std::uint8_t sector_level, std::uint8_t draw_level) {
    switch (sector_level) {
        case 1:
        case 2:
            return draw_level == sector_level;
        case 3:
            return draw_level == 2 || draw_level == 3;
        case 4:
            return draw_level == 3;
        default:
            return false;
    }
}

// The world box round a model's box.
Aabb placed(const Aabb& box, const qv_math::M4& transform) {
    // Starting from a real corner, not from zero, keeps the world's origin out of the box. This is
    // corner 0, so the loop begins at 1.
    const V3 first = transform.point(box.min);
    Aabb world = {first, first};
    for (int corner = 1; corner < 8; ++corner) {
        // Each bit of the number picks max or min for one axis: corner 5, binary 101, is max.x,
        // min.y, max.z. All eight are needed, since a rotation can make any of them the outermost.
        const V3 point = transform.point({corner & 1 ? box.max.x : box.min.x, corner & 2 ? box.max.y : box.min.y,
                                          corner & 4 ? box.max.z : box.min.z});
        world = {qv_math::min(world.min, point), qv_math::max(world.max, point)};
    }
    return world;
}

void set_viewport(qv_gpu::RenderPass& pass, const Targets& targets, const Viewport& viewport) {
    const auto pixels = [](float fraction, std::uint32_t size) {
        // Rounds to whole pixels: 0.3 of 1281 is 384.3 and becomes 384.
        return static_cast<float>(qv_base::to_int<std::uint32_t>(std::round(fraction * static_cast<float>(size))));
    };
    pass.set_viewport(pixels(viewport.x, targets.width), pixels(viewport.y, targets.height),
                      pixels(viewport.width, targets.width), pixels(viewport.height, targets.height));
}

std::uint64_t draw_all(qv_gpu::RenderPass& pass, std::span<const SceneView> views, std::initializer_list<Pass> passes) {
    std::uint64_t draws = 0;
    // A view goes through all the passes before the next view starts, so the order of passes holds
    // within a scene only, not across the list.
    for (const SceneView& view : views) draws += view.scene->draw_passes(pass, passes, *view.camera);
    return draws;
}

}  // namespace

// Sets only what differs from the draw before.
class Scene::Drawing {
public:
    // For a twin, `models_` is the original, with the draws, buffers and pipelines, while `scene_`
    // keeps the twin's own constants, texture groups and stats. Vertex slot 1 is set once here, as
    // draw() changes slot 0 only.
    Drawing(Scene& scene, qv_gpu::RenderPass& pass) : scene_(scene), models_(scene.models()), pass_(pass) {
        pass_.set_vertex_buffer(1, models_.absent_inputs_);
    }

    void draw(const SceneDraw& draw) {
        const bool new_pipeline = !last_ || last_->pipeline != draw.pipeline;
        if (new_pipeline) {
            pass_.set_pipeline(models_.pipelines_[draw.pipeline]->gpu);
            ++scene_.stats.pipelines;
        }
        // A new pipeline leads here even when the material stays, because its layout decides
        // whether textures and pixel constants are needed. set_material then leaves out the groups
        // that are already set.
        if (new_pipeline || last_->material != draw.material) {
            set_material(draw);
            ++scene_.stats.bind_groups;
        }
        // Draws that share both pool buffers differ only in their offsets, which go into the draw
        // call, so nothing has to be set between them.
        if (!last_ || last_->vertices.buffer != draw.vertices.buffer || last_->indices.buffer != draw.indices.buffer) {
            pass_.set_vertex_buffer(0, models_.vertices_[draw.vertices.buffer]);
            pass_.set_index_buffer(models_.indices_[draw.indices.buffer], qv_gpu::IndexFormat::Uint32);
            ++scene_.stats.vertex_buffers;
        }
        // The last argument is added to each index: with vertices.first at 1000, index 5 reads
        // vertex 1005. Indices can so stay as they are in the model.
        pass_.draw_indexed(draw.index_count, 1, draw.indices.first, static_cast<std::int32_t>(draw.vertices.first));
        ++scene_.stats.draws;
        last_ = &draw;
    }

private:
    static constexpr std::uint32_t none = ~0u;

    void set_material(const SceneDraw& draw) {
        const MaterialGpu& material = models_.materials_[draw.material];
        // The offsets come from the original's material but the arena from the scene being drawn,
        // so a twin must have its constants at the same offsets.
        const ConstantArena& arena = scene_.arena(material.slot);
        const TextureLayout& layout = *models_.pipelines_[draw.pipeline]->textures;
        const bool new_slot = slot_ != material.slot;
        // The slots have separate arenas, so an equal offset in the other one means other data.
        // Without forgetting both offsets here, the old slot's constants would stay bound. The
        // texture group does not depend on the slot and is kept.
        if (new_slot) vertex_constants_ = pixel_constants_ = none;
        slot_ = material.slot;
        if (vertex_constants_ != material.vertex_constants) {
            vertex_constants_ = material.vertex_constants;
            pass_.set_bind_group(PipelineLayouts::vertex_group, arena.vertex_constants(), {&vertex_constants_, 1});
        }
        // When the layout needs no textures, `textures_` keeps the number of the group that is
        // really bound, so the comparison stays right for the next draw.
        if (textures_ != draw.textures && (layout.has_pixel_shader || !layout.slots.empty())) {
            textures_ = draw.textures;
            pass_.set_bind_group(PipelineLayouts::texture_group, scene_.texture_groups_[textures_]);
        }
        if (layout.has_pixel_shader && pixel_constants_ != material.pixel_constants) {
            pixel_constants_ = material.pixel_constants;
            pass_.set_bind_group(PipelineLayouts::pixel_group, arena.pixel_constants(), {&pixel_constants_, 1});
        }
    }

    Scene& scene_;
    const Scene& models_;
    qv_gpu::RenderPass& pass_;
    const SceneDraw* last_ = nullptr;
    std::optional<ViewSlot> slot_;
    std::uint32_t vertex_constants_ = none, textures_ = none, pixel_constants_ = none;
};

bool Scene::is_in_view(const Camera& camera, const qv_math::M4& model_transform) const {
    // This comes before the draws are looked at, so with no_cull even a scene without models
    // counts as in view.
    if (no_cull) return true;
    const Planes planes = camera.planes();
    // Every draw is tried, whatever its pass or sector level. True therefore does not promise that
    // draw_passes will draw something.
    return std::ranges::any_of(models().draws_, [&](const SceneDraw& draw) {
        const Aabb box = placed(draw.box, model_transform);
        return scene::sees_box(planes, box.min, box.max);
    });
}

std::uint64_t Scene::draw_passes(qv_gpu::RenderPass& pass, std::initializer_list<Pass> passes, const Camera& camera) {
    // Comes before the check for finish(), so an empty scene may be drawn unfinished.
    if (models().draws_.empty()) return 0;
    if (!finished_) qv_base::fatal("a scene is drawn after it is finished");
    const auto has_draws = [&](Pass drawn) {
        const auto [first, end] = models().pass_ranges_[drawn.order()];
        return first != end;
    };
    // Leaves before the planes are worked out and before Drawing touches the render pass.
    if (std::ranges::none_of(passes, has_draws)) return 0;

    const Planes planes = camera.planes();
    // With the identity the model's box already is the world box, which spares eight transformed
    // corners for each draw.
    const bool is_moved = model_transform_ != qv_math::M4{};
    const auto is_in_level = [&](const SceneDraw& draw) {
        if (draw.sector == -1 || sector_levels_.empty()) return true;
        const auto sector = static_cast<std::uint32_t>(draw.sector);
        // A sector past the end of the list is hidden. The size has to be compared first, as it
        // guards the access.
        return sector < sector_levels_.size() && belongs_to(sector_levels_[sector], draw.level);
    };
    const auto is_near = [&](const Aabb& box, Pass drawn) {
        if (!distance_cull.enabled || (drawn != Pass::ReflectedOpaque && drawn != Pass::ReflectedOpaqueFar))
            return true;
        const float radius =
            drawn == Pass::ReflectedOpaque ? distance_cull.opaque_radius : distance_cull.opaque_far_radius;
        // Measures to the middle of the box, not to its nearest side: with a radius of 50, a
        // centre 49 away passes (2401 < 2500) whatever the box's size. A radius of 0 lets nothing
        // through.
        return qv_math::length_squared(box.centre() - distance_cull.centre) < radius * radius;
    };

    // The stats run on over many calls until the owner resets them, so the result is the
    // difference.
    const std::uint32_t draws_before = stats.draws;
    Drawing drawing(*this, pass);
    for (const Pass drawn : passes) {
        if (drawn == Pass::PreZed && !tweaks_.draw_pre_zed) continue;
        const auto [first, end] = models().pass_ranges_[drawn.order()];
        for (const SceneDraw& draw : std::span(models().draws_).subspan(first, end - first)) {
            // The level test needs no box, so it comes before the transform and the planes.
            if (!is_in_level(draw)) continue;
            const Aabb box = is_moved ? placed(draw.box, model_transform_) : draw.box;
            if (!no_cull && !scene::sees_box(planes, box.min, box.max)) continue;
            if (is_near(box, drawn)) drawing.draw(draw);
        }
    }
    return stats.draws - draws_before;
}

// ---- The two standard render passes

std::uint64_t Scene::render_gbuffer(qv_gpu::CommandEncoder& encoder, const Targets& targets,
                                    std::span<const SceneView> views, const Viewport& viewport) {
    const qv_gpu::Color nothing = {0, 0, 0, 0};
    qv_gpu::RenderPass pass = encoder.begin_pass(
        {.label = "gbuffer",
         .colors = {{&targets.g_color_0.view(), nothing},
                    {&targets.g_color_1.view(), nothing},
                    {&targets.g_color_2.view(), nothing}},
         .depth = qv_gpu::DepthTarget{
             .view = &targets.g_depth.view(), .clear = 1.0f, .has_stencil = true, .clear_stencil = 0}});
    set_viewport(pass, targets, viewport);
    const std::uint64_t draws = draw_all(pass, views, gbuffer_passes);
    // Windows hide what comes after them: cars and the sky have to be there, whatever their place in the list.
    return draws + draw_all(pass, views, {Pass::PoshAlpha});
}

std::uint64_t Scene::render_forward(qv_gpu::CommandEncoder& encoder, const Targets& targets,
                                    std::span<const SceneView> views, const Viewport& viewport, bool clear) {
    qv_gpu::ColorTarget color = {.view = &targets.color.view()};
    // Without a clear colour the pass draws over what the target holds.
    if (clear) color.clear = qv_gpu::Color{0, 0, 0, 0};
    qv_gpu::RenderPass pass = encoder.begin_pass(
        {.label = "forward",
         .colors = {color},
         .depth = qv_gpu::DepthTarget{.view = &targets.g_depth.view(), .has_stencil = true, .clear_stencil = 0}});
    set_viewport(pass, targets, viewport);
    return draw_all(pass, views, forward_passes);
}

Scene::Counts Scene::render_all(qv_gpu::CommandEncoder& encoder, const Targets& targets,
                                std::span<const SceneView> views, const Viewport& viewport) {
    // The geometry has to be encoded first, since the forward pass uses the same g_depth. To light
    // the scene in between, call the two functions separately, the second with `clear` false.
    const std::uint64_t gbuffer = render_gbuffer(encoder, targets, views, viewport);
    return {gbuffer, render_forward(encoder, targets, views, viewport, true)};
}

Scene::Counts Scene::render(qv_gpu::CommandEncoder& encoder, const Targets& targets, const Camera& camera,
                            const Viewport& viewport) {
    const SceneView view[] = {{this, &camera}};
    return render_all(encoder, targets, view, viewport);
}

}  // namespace qv_scene
