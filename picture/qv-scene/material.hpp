#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-gpu/gpu.hpp"
#include "qv-materials/sampler.hpp"
#include "qv-math/matrix.hpp"
#include "qv-scene/pipeline.hpp"
#include "qv-scene/texture.hpp"

namespace qv_scene {

// Which of a scene's two sets of constants is meant. The shadow passes have their own, so that the main view keeps its
// constants while the cascades are drawn. Constants change when the queue gets to them: two views that use the same
// slot need an encoder each, submitted before the slot is written again.
enum class ViewSlot : std::uint8_t { Main, Shadow };

// A material as the GPU needs it, for the shaders of one pass.
struct MaterialGpu {
    struct Texture {
        std::uint32_t reg = 0;  // of the pixel shader
        std::uint32_t key = 0;  // hash of the texture's name
        const qv_gpu::Sampler* sampler = nullptr;
    };
    struct NamedTexture {
        std::uint32_t reg = 0;
        std::string name;  // of the sampler: the engine supplies the texture
    };
    std::vector<Texture> textures;
    std::vector<NamedTexture> named_textures;
    std::uint32_t vertex_constants = 0;  // windows of the slot's ConstantArena
    std::uint32_t pixel_constants = 0;
    ViewSlot slot = ViewSlot::Main;
};

// What shaders read through their samplers: the materials' textures, those that the engine supplies, and stand-ins for
// what is missing.
class MaterialTextures {
public:
    // What it was not given itself it takes from `shared`, which must outlive it.
    explicit MaterialTextures(const qv_gpu::Device& device, const MaterialTextures* shared = nullptr);

    // A texture is asked for once, whether it can be had or not.
    void load(std::uint32_t key, TextureLoader& loader, bool srgb);
    const GpuTexture* find(std::uint32_t key) const;  // null when it was not asked for or could not be had
    std::size_t asked_for() const { return textures_.size(); }
    std::size_t loaded() const;

    // The sampler with a material's states, made once. Null when the states are not what they should be.
    const qv_gpu::Sampler* sampler(const qv_materials::irds::Sampler& states);

    void set_named(std::string_view name, qv_gpu::TextureView view);
    void set_slot(std::uint32_t reg, qv_gpu::TextureView view, bool forced);
    void set_slot(std::uint32_t reg, std::array<std::uint8_t, 4> rgba, bool forced);  // one texel

    // The points at which a body gives way, for vertex shaders that read them as a texture.
    void set_deform_points(std::span<const qv_math::V4> points);
    void write_deform_points(std::span<const qv_math::V4> points);
    std::uint32_t deform_count() const { return deform_points() ? deform_points().width() : 0; }

    // The textures and samplers of a material, for the bind group of its shaders.
    std::vector<qv_gpu::Binding> bindings(const TextureLayout& layout, const MaterialGpu& material) const;

private:
    struct Slot {
        qv_gpu::TextureView view;
        bool forced = false;
    };
    using Source = std::pair<const qv_gpu::TextureView*, const qv_gpu::Sampler*>;

    const qv_gpu::TextureView* named(std::string_view name) const;  // null when nobody supplied it
    const Slot* slot(std::uint32_t reg) const;
    const qv_gpu::Texture& deform_points() const {
        return deform_points_ || !shared_ ? deform_points_ : shared_->deform_points();
    }

    Source vertex_source(const TextureLayout::Slot& slot) const;
    Source pixel_source(const TextureLayout::Slot& slot, const MaterialGpu& material) const;
    const qv_gpu::TextureView& placeholder(qv_shader::SamplerKind kind) const;

    const qv_gpu::Device* device_;
    const MaterialTextures* shared_;
    std::map<std::uint32_t, std::shared_ptr<const GpuTexture>> textures_;
    std::map<std::array<std::uint32_t, 8>, qv_gpu::Sampler> samplers_;  // by the values of their states
    std::map<std::string, qv_gpu::TextureView, std::less<>> named_;
    std::map<std::uint32_t, Slot> slots_;  // by the register of the pixel shader
    qv_gpu::Texture deform_points_;

    qv_gpu::Sampler plain_sampler_;
    qv_gpu::TextureView transparent_, white_, white_cube_, white_volume_;  // one texel each
};

}  // namespace qv_scene
