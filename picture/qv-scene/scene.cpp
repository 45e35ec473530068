/*
 * Readies a scene's draws for the GPU and writes its shader constants for each camera. finish()
 * sorts the draws by pass, numbers their texture groups, uploads the geometry and constants, and
 * makes the bind groups; set_camera_for may only follow after that. A twin shows the draws of a
 * finished scene with constants, textures and bind groups of its own: it reaches the shared draws,
 * materials and pipelines through models(), and needs a finish() of its own.
 */
#include "qv-scene/scene.hpp"

#include <algorithm>
#include <cstdio>
#include <tuple>

#include "qv-base/fatal.hpp"
#include "qv-system/system.hpp"

namespace qv_scene {
namespace {

using qv_math::M4;
using qv_math::V4;

// The first columns of a matrix, as many as the shader has registers for.
std::vector<V4> columns(const M4& matrix, std::uint32_t count) {
    // A shader with three registers gets columns 0 to 2. Vectors are multiplied from the left
    // here, so the fourth column of a plain model matrix is 0, 0, 0, 1 and can be left out.
    std::vector<V4> vectors;
    for (std::uint32_t i = 0; i < std::min(count, 4u); ++i) vectors.push_back(matrix.column(static_cast<int>(i)));
    return vectors;
}

// How vertex shaders find a body's deform points in their texture.
ConstantArena::Value deform_constant(std::string_view name, std::uint32_t count, std::uint32_t points) {
    // `points` must not be 0; set_camera_for asks only when there are deform points. With 100
    // points, 1 / width = 0.01 is the step from one texel to the next, and 0.5 / width = 0.005 the
    // middle of the first.
    const auto width = static_cast<float>(points);
    if (name == "DeformVertexPosition_DeformTextureProperties") return std::vector<V4>{{1 / width, 0.5f / width, 0, 0}};
    if (name != "vertexTextureSkinning_packedData") return std::nullopt;
    std::vector<V4> packed(count);
    if (count > 0) packed[0] = {3 / width, 0.5f / width, 1 / width, 0};
    // Both vectors are written only if the shader has at least seven registers, as index 6 would
    // otherwise lie past the end.
    if (count > 6) {
        packed[5] = {-1e30f, 0, 0, 0};
        packed[6] = {0, 1, 0, 0};
    }
    return packed;
}

}  // namespace

SectorTag SectorTag::of(std::uint32_t sector, std::uint8_t level_byte) {
    // Only whether the byte is 0 matters: 1 and 200 give the same tag.
    if (level_byte == 0) return {sector, {1, 1, 1, 1, 1, 1, 1, 1}};
    return {sector, {2, 3, 3, 3, 3, 3, 3, 3}};
}

// A cache that is handed in is shared with its other holders and has to belong to the same device.
// Without one, the scene makes its own.
Scene::Scene(const qv_gpu::Device& device, Tweaks tweaks, std::shared_ptr<PipelineCache> built)
    : device_(&device),
      tweaks_(tweaks),
      built_(built ? std::move(built) : std::make_shared<PipelineCache>(device)),
      textures_(device),
      absent_inputs_(device.create_buffer({.label = "absent inputs",
                                           .usage = qv_gpu::BufferUsage::Vertex,
                                           .contents = qv_gpu::bytes_of(V4{0, 0, 0, 1})})) {}

// Keeps pointers to the original and its textures, so the original has to outlive the twin and
// stay where it is. Named constants are copied: what the original is told later does not reach the
// twin.
Scene::Scene(const Scene* original)
    : no_cull(original->no_cull),
      reflection(original->reflection),
      distance_cull(original->distance_cull),
      device_(original->device_),
      tweaks_(original->tweaks_),
      original_(original),
      textures_(*device_, &original->textures_),
      arenas_{original->arenas_[0].copy(), original->arenas_[1].copy()},
      named_constants_(original->named_constants_) {}

Scene Scene::twin_of(const Scene& original) {
    // The twin's finish() skips sorting and numbering and relies on the original having done both.
    // A twin has no draws of its own, so it cannot be an original.
    if (!original.finished_ || original.original_) qv_base::fatal("only a finished scene with models has twins");
    return Scene(&original);
}

// ---- What the engine supplies

void Scene::set_engine_constant(std::string_view name, std::vector<V4> vectors) {
    // A later value for the same name replaces the earlier one. It reaches the GPU with the next
    // set_camera_for.
    named_constants_.insert_or_assign(std::string(name), std::move(vectors));
}

void Scene::set_named_view(std::string_view name, qv_gpu::TextureView view) {
    // A bind group keeps the views it was made with, so a view has to be set before finish() for
    // the groups made there to hold it.
    textures_.set_named(name, std::move(view));
}

void Scene::set_missing_texture(std::uint32_t reg, std::array<std::uint8_t, 4> rgba, bool forced) {
    textures_.set_slot(reg, rgba, forced);
}
void Scene::set_missing_view(std::uint32_t reg, qv_gpu::TextureView view) {
    textures_.set_slot(reg, std::move(view), false);
}
void Scene::set_forced_view(std::uint32_t reg, qv_gpu::TextureView view) {
    textures_.set_slot(reg, std::move(view), true);
}

void Scene::set_deform_points(std::span<const V4> points) {
    textures_.set_deform_points(points);
}
void Scene::write_deform_points(std::span<const V4> points) {
    textures_.write_deform_points(points);
}

bool Scene::overwrite_texture(std::uint32_t key, std::uint32_t width, std::uint32_t height,
                              std::span<const std::uint8_t> bgra) {
    const GpuTexture* found = textures_.find(key);
    if (!found) return false;
    const qv_gpu::Texture& texture = found->texture;
    // Size, format and byte count have to match exactly, or nothing is written. A texture of 256
    // by 128 needs 131072 bytes. Textures with smaller mip levels are refused, since only one
    // level is supplied. The 64-bit product keeps large sizes from wrapping round.
    const bool fits = texture.width() == width && texture.height() == height && texture.mip_levels() == 1 &&
                      texture.format() == qv_gpu::TextureFormat::Bgra8Unorm &&
                      bgra.size() == std::uint64_t{width} * height * 4;
    if (fits) device_->write_texture(texture, std::as_bytes(bgra));
    return fits;
}

// ---- Finishing

void Scene::finish() {
    if (!original_) {
        // Sorting comes before numbering: bind_textures walks the sorted draws and expects new
        // numbers in rising order.
        sort_draws();
        number_texture_groups();
        indices_.finish(*device_);
        vertices_.finish(*device_);
    }
    // A twin finishes its own copies of the arenas, with the layouts of the original's cache.
    for (ConstantArena& arena : arenas_) arena.finish(*device_, models().built_->layouts);
    bind_textures();
    if (!original_ && qv_system::environment("QV_PROFILE")) {
        std::fprintf(stderr, "scene: %zu draws, %zu materials, %zu bind groups, %zu pipelines, arena %zu + %zu KB\n",
                     draws_.size(), materials_.size(), texture_groups_.size(), pipelines_.size(),
                     arenas_[0].size() / 1024, arenas_[1].size() / 1024);
    }
    finished_ = true;
}

// By pass. Where the order within a pass does not show in the picture, draws that have much in common stand together.
void Scene::sort_draws() {
    const auto key = [](const SceneDraw& draw) {
        const bool order_is_free = draw.pass == Pass::PreZed || draw.pass == Pass::Opaque ||
                                   draw.pass == Pass::OpaqueBackdrop || draw.pass == Pass::AlphaTest;
        // In the other passes all draws get the same key, and the stable sort leaves them in the
        // order in which they were added. Two draws with pipelines 7 and 2 change places in Opaque
        // but not in Alpha.
        return order_is_free ? std::tuple(draw.pass.order(), draw.pipeline, draw.material, draw.model, draw.stream)
                             : std::tuple(draw.pass.order(), 0u, 0u, 0u, 0u);
    };
    std::ranges::stable_sort(draws_, {}, key);

    std::uint32_t end = 0;
    // Needs the sorted draws. Ranges are half open, and a pass without draws gets an empty one:
    // three draws of pass 0 and two of pass 2 give 0 to 3, 3 to 3 and 3 to 5.
    for (std::size_t pass = 0; pass < Pass::count; ++pass) {
        const std::uint32_t first = end;
        while (end < draws_.size() && draws_[end].pass.order() == pass) ++end;
        pass_ranges_[pass] = {first, end};
    }
}

// Draws with the same layout and material share a group.
void Scene::number_texture_groups() {
    std::map<std::pair<const TextureLayout*, std::uint32_t>, std::uint32_t> known;
    for (SceneDraw& draw : draws_) {
        // The size is read before the insertion, so a new pair gets the next free number, and a
        // known pair keeps its own. Pairs A, B, A get 0, 1, 0.
        draw.textures = known
                            .try_emplace({pipelines_[draw.pipeline]->textures, draw.material},
                                         static_cast<std::uint32_t>(known.size()))
                            .first->second;
    }
}

void Scene::bind_textures() {
    for (const SceneDraw& draw : models().draws_) {
        // A number equal to the size marks the first draw of a group still to be made; smaller
        // numbers have theirs already.
        if (draw.textures != texture_groups_.size()) continue;  // numbered in the order in which they come up
        const TextureLayout& layout = *models().pipelines_[draw.pipeline]->textures;
        texture_groups_.push_back(device_->create_bind_group(
            "textures", layout.group, textures_.bindings(layout, models().materials_[draw.material])));
    }
}

// ---- Each frame

void Scene::set_camera_for(const Camera& camera, const M4& model_transform, ViewSlot slot) {
    if (!finished_) qv_base::fatal("a scene gets its camera after it is finished");
    model_transform_ = model_transform;
    // The first source that knows the name wins: deform points, then camera and model, then the
    // named constants. A named constant thus cannot replace an engine constant that is answered
    // before it.
    arena(slot).write(*device_, [&](std::string_view name, std::uint32_t count) -> ConstantArena::Value {
        if (const std::uint32_t points = textures_.deform_count()) {
            if (auto value = deform_constant(name, count, points)) return value;
        }
        if (auto value = scene::engine_constant_model(name, count, camera, model_transform)) return value;
        const auto named = named_constants_.find(name);
        if (named == named_constants_.end()) return std::nullopt;
        std::vector<V4> value = named->second;
        // Cut or filled up to the number of registers that the shader has, whatever length was
        // set.
        value.resize(count);
        return value;
    });
}

void Scene::set_camera_model(const Camera& camera, const M4& model_transform) {
    set_camera_for(camera, model_transform, ViewSlot::Main);
    set_camera_for(camera, model_transform, ViewSlot::Shadow);
}

ConstantArena::Value scene::engine_constant_model(std::string_view name, std::uint32_t count, const Camera& camera,
                                                  const M4& model_transform) {
    // Normals are turned by the model's own matrix: models are not stretched.
    if ((name == "Trans" || name == "NormalTrans") && count <= 4) return columns(model_transform, count);
    // With another count this does not answer, and set_camera_for goes on to the named constants.
    if (name == "ViewProj" && count == 4) return columns(camera.view_proj(), 4);
    // The model's matrix stands on the left because it is applied first.
    if (name == "TransViewProj" && count == 4) return columns(model_transform * camera.view_proj(), 4);
    if (name == "WorldCameraPos" && count == 1) {
        return std::vector<V4>{{camera.position.x, camera.position.y, camera.position.z, 1}};
    }
    return std::nullopt;
}

ConstantArena::Value scene::engine_constant(std::string_view name, std::uint32_t count, const Camera& camera) {
    return engine_constant_model(name, count, camera, {});
}

// ---- To look into a scene

Scene::TextureCounts Scene::texture_counts() const {
    return {textures_.asked_for(), textures_.loaded()};
}

std::vector<std::string> Scene::failures() const {
    std::vector<std::string> texts;
    for (const std::string* text : failures_) texts.push_back(*text);
    return texts;
}

std::map<std::string, std::uint32_t> Scene::pass_counts() const {
    std::map<std::string, std::uint32_t> counts;
    // Passes without draws are missing from the result instead of standing at 0. A twin counts its
    // original's draws.
    for (const SceneDraw& draw : models().draws_) ++counts[std::string(draw.pass.name())];
    return counts;
}

}  // namespace qv_scene
