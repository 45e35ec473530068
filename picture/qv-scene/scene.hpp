#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-assets/model.hpp"
#include "qv-gpu/gpu.hpp"
#include "qv-materials/materials.hpp"
#include "qv-math/matrix.hpp"
#include "qv-scene/buffer_pool.hpp"
#include "qv-scene/camera.hpp"
#include "qv-scene/constants.hpp"
#include "qv-scene/material.hpp"
#include "qv-scene/pipeline.hpp"
#include "qv-scene/state.hpp"
#include "qv-scene/targets.hpp"
#include "qv-scene/texture.hpp"

// Game models, ready to be drawn: cut into draws, sorted by pass, with their materials and textures.
//
//   Scene scene(device);
//   scene.set_engine_constant("gbuffer_MotionID", {{1, 0, 0, 0}});   // what the shaders ask for by name
//   scene.add_model_tagged({.model = model, .data = buffers, .libraries = libraries, .textures = &loader}, tag);
//   scene.finish();                                                  // no more models, views or textures after this
//
//   each frame:
//   scene.set_camera_for(camera, model_transform, ViewSlot::Main);   // before the encoder that draws is submitted
//   Scene::render_gbuffer(encoder, targets, {{&scene, &camera}});
//
// A scene has one model transform for all that is in it: a level is one scene, each wheel of a car another. Cars of one
// kind are twins of each other.
namespace qv_scene {

// A model on its way into a scene. Nothing of it is needed after the call.
struct ModelSource {
    const qv_assets::model::Model& model;
    std::span<const std::uint8_t> data;  // the buffer data from the first index on; Model::stream_loc says where it is
    std::span<const qv_materials::Library* const> libraries;  // searched in this order
    TextureLoader* textures = nullptr;                        // none: no texture is loaded
    std::uint8_t variant = 0;                                 // of the shaders; power plays take 1
};

// Where in a level a model belongs. Its draws are then chosen by the levels given to Scene::set_sector_levels.
struct SectorTag {
    std::uint32_t sector = 0;
    std::array<std::uint8_t, 8> levels = {};  // 1 to 3, by the group (bound) of the model that a piece belongs to

    // For the models that a level lists for its sectors. Those with the level byte 0 stand for the whole sector when it
    // is far away. The others hold the middle detail in their first group and what is added near by in the rest.
    static SectorTag of(std::uint32_t sector, std::uint8_t level_byte);
};

// What came of adding a model. What could not be drawn is left out; the rest of the model is there.
struct Report {
    std::vector<std::string> failures;   // shaders and pipelines that could not be built: the pass, then the reason
    std::uint32_t drawn = 0;             // draws added
    std::uint32_t skipped = 0;           // pieces whose vertices or indices are not sound
    std::uint32_t missing_material = 0;  // pieces whose material, or its shader, no library has
    std::uint32_t no_pass = 0;           // pieces for a pass that the scene does not draw
    std::uint32_t inputs = 0;            // shader inputs that the models' vertices could not supply
};

// Encoded work since the owner last set it back to {}.
struct DrawStats {
    std::uint32_t draws = 0;
    std::uint32_t pipelines = 0;
    std::uint32_t bind_groups = 0;
    std::uint32_t vertex_buffers = 0;
};

// The reflected passes leave out what lies far from a point.
struct DistanceCull {
    bool enabled = false;
    qv_math::V3 centre;
    float opaque_radius = 0;      // metres, for Pass::ReflectedOpaque
    float opaque_far_radius = 0;  // for Pass::ReflectedOpaqueFar
};

class Scene;

// A scene and the camera it is drawn from.
struct SceneView {
    Scene* scene = nullptr;
    const Camera* camera = nullptr;
};

class Scene {
public:
    struct Tweaks {
        bool draw_pre_zed = false;       // Pass::PreZed is drawn
        bool alphatest_variant = false;  // Pass::AlphaTest tests alpha itself, not its shaders
    };

    // `device` must outlive the scene and stay where it is. Without `built` the scene builds all shaders for itself.
    explicit Scene(const qv_gpu::Device& device) : Scene(device, Tweaks{}) {}
    Scene(const qv_gpu::Device& device, Tweaks tweaks, std::shared_ptr<PipelineCache> built = nullptr);

    // The models of `original` once more, to stand at another place: they share buffers, textures and pipelines. It has
    // what the engine supplied to the original until it is given something else, and is still to be finished; it takes
    // no models. The original has to be finished, must outlive it and stay where it is.
    static Scene twin_of(const Scene& original);

    // ---- Settings, for the owner to write
    bool no_cull = false;                 // everything counts as visible
    bool reflection = false;              // before adding models: they are drawn in the reflected passes
    std::optional<Pass> water_pass = {};  // before adding models: the pass for "qv_water"
    bool has_mirrors = true;              // before adding models: else the passes for polished floors are left out
    DistanceCull distance_cull = {};
    std::set<std::string, std::less<>> srgb_names = {};  // before adding models: samplers whose textures are sRGB
    DrawStats stats = {};

    // ---- What models bring with them
    Report add_model_tagged(const ModelSource& source, const std::optional<SectorTag>& tag);
    Report add_model_textured(const ModelSource& source) { return add_model_tagged(source, std::nullopt); }

    // ---- What the engine supplies. Views and textures count when the scene is finished; constants may change with
    // every frame, and take effect with the next set_camera_for.
    void set_engine_constant(std::string_view name, std::vector<qv_math::V4> vectors);
    // For the samplers of this name that have no texture of their own.
    void set_named_view(std::string_view name, qv_gpu::TextureView view);
    // For a register of the pixel shaders whose sampler has neither texture nor named view; `forced`: for all of them.
    void set_missing_texture(std::uint32_t reg, std::array<std::uint8_t, 4> rgba, bool forced);
    void set_missing_view(std::uint32_t reg, qv_gpu::TextureView view);
    void set_forced_view(std::uint32_t reg, qv_gpu::TextureView view);

    // The points at which a car's body gives way, read by vertex shaders. Only the values may change later.
    void set_deform_points(std::span<const qv_math::V4> points);
    void write_deform_points(std::span<const qv_math::V4> points);

    bool has_texture(std::uint32_t key) const { return textures_.find(key); }  // a material uses it
    // New texels (BGRA8, tight rows) for a texture without mip levels. False when there is none of this key and size.
    bool overwrite_texture(std::uint32_t key, std::uint32_t width, std::uint32_t height,
                           std::span<const std::uint8_t> bgra);

    // Sorts the draws and binds their materials. Once, after the last model and before the first draw.
    void finish();

    // ---- Each frame
    // Gives the materials of a slot their constants for this camera, and places the models in the world.
    void set_camera_for(const Camera& camera, const qv_math::M4& model_transform, ViewSlot slot);
    void set_camera_model(const Camera& camera, const qv_math::M4& model_transform);  // for both slots
    void set_camera(const Camera& camera) { set_camera_model(camera, {}); }

    // A byte for each sector of the level: 0 nothing, 1 far away, 2 middle detail, 3 all detail, 4 only what is added
    // near by. Without any, all that is in sectors is drawn.
    void set_sector_levels(std::vector<std::uint8_t> levels) { sector_levels_ = std::move(levels); }

    // Whether the camera may see anything of the models when they stand there. With no_cull it always may.
    bool is_in_view(const Camera& camera, const qv_math::M4& model_transform) const;

    // Draws these passes into an open render pass, in this order, and returns the number of draws.
    std::uint64_t draw_passes(qv_gpu::RenderPass& pass, std::initializer_list<Pass> passes, const Camera& camera);

    // The two standard render passes over the targets. Without `clear` the lit scene is already there.
    static std::uint64_t render_gbuffer(qv_gpu::CommandEncoder& encoder, const Targets& targets,
                                        std::span<const SceneView> views, const Viewport& viewport = {});
    static std::uint64_t render_forward(qv_gpu::CommandEncoder& encoder, const Targets& targets,
                                        std::span<const SceneView> views, const Viewport& viewport, bool clear);

    struct Counts {
        std::uint64_t gbuffer = 0, forward = 0;
    };
    static Counts render_all(qv_gpu::CommandEncoder& encoder, const Targets& targets, std::span<const SceneView> views,
                             const Viewport& viewport = {});
    Counts render(qv_gpu::CommandEncoder& encoder, const Targets& targets, const Camera& camera,
                  const Viewport& viewport = {});

    // ---- To look into a scene
    struct TextureCounts {
        std::size_t asked_for = 0, loaded = 0;
    };
    TextureCounts texture_counts() const;
    std::size_t pipeline_count() const { return models().pipelines_.size(); }
    std::size_t draw_count() const { return models().draws_.size(); }
    std::uint64_t uploaded_constants() const { return arenas_[0].uploaded() + arenas_[1].uploaded(); }  // bytes so far
    std::vector<std::string> failures() const;                 // of all pipelines that could not be built
    std::map<std::string, std::uint32_t> pass_counts() const;  // draws by the name of their pass
    // How often materials refer to each of the engine's constants.
    const std::map<std::string, std::uint32_t>& engine_constants() const { return engine_constants_; }

private:
    // One draw call.
    struct SceneDraw {
        std::uint32_t pipeline = 0;  // index into pipelines_
        std::uint32_t material = 0;  // index into materials_
        std::uint32_t model = 0;     // these two only say which draws belong together
        std::uint32_t stream = 0;
        BufferPool::Place indices;  // of the first one
        std::uint32_t index_count = 0;
        BufferPool::Place vertices;
        qv_math::Aabb box;         // in the model's space
        std::int32_t sector = -1;  // -1: in none
        std::uint8_t level = 0;    // 1 to 3; 0 without a sector
        Pass pass = Pass::Opaque;
        std::uint32_t textures = 0;  // index into texture_groups_, once the scene is finished; the same in all twins
    };

    class Adding;   // a model on its way in: scene_models.cpp
    class Drawing;  // a render pass and what is set in it: scene_drawing.cpp

    explicit Scene(const Scene* original);
    const Scene& models() const { return original_ ? *original_ : *this; }

    void sort_draws();
    void number_texture_groups();
    void bind_textures();
    ConstantArena& arena(ViewSlot slot) { return arenas_[static_cast<std::size_t>(slot)]; }

    const qv_gpu::Device* device_;
    Tweaks tweaks_;
    bool finished_ = false;
    const Scene* original_ = nullptr;  // of a twin, which has no models itself

    std::shared_ptr<PipelineCache> built_;
    std::vector<const Pipeline*> pipelines_;  // those that the scene uses, where the cache has them
    std::map<const Pipeline*, std::uint32_t> pipeline_index_;
    std::vector<const std::string*> failures_;  // each once, where the cache has it

    MaterialTextures textures_;
    std::vector<MaterialGpu> materials_;
    std::map<std::pair<std::uint32_t, std::uint64_t>, std::uint32_t> material_index_;  // by hash, then by its shaders
    std::array<ConstantArena, 2> arenas_;                                              // by ViewSlot
    std::map<std::string, std::vector<qv_math::V4>, std::less<>> named_constants_;
    std::map<std::string, std::uint32_t> engine_constants_;

    std::uint32_t model_count_ = 0;
    BufferPool indices_{"ib", qv_gpu::BufferUsage::Index};
    BufferPool vertices_{"vb", qv_gpu::BufferUsage::Vertex};
    qv_gpu::Buffer absent_inputs_;  // the vector 0, 0, 0, 1, for what vertices lack
    std::vector<SceneDraw> draws_;
    std::array<std::pair<std::uint32_t, std::uint32_t>, Pass::count> pass_ranges_ = {};
    std::vector<qv_gpu::BindGroup> texture_groups_;

    qv_math::M4 model_transform_;
    std::vector<std::uint8_t> sector_levels_;
};

namespace scene {

// What the engine itself supplies for a shader constant of this name and number of registers: each vector is a column
// of the matrix. Nothing for a name or number that it does not know.
std::optional<std::vector<qv_math::V4>> engine_constant_model(std::string_view name, std::uint32_t count,
                                                              const Camera& camera, const qv_math::M4& model_transform);
std::optional<std::vector<qv_math::V4>> engine_constant(std::string_view name, std::uint32_t count,
                                                        const Camera& camera);

}  // namespace scene
}  // namespace qv_scene
