#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "qv-assets/texture.hpp"
#include "qv-gpu/gpu.hpp"

// The game's textures on their way to the GPU.
namespace qv_scene {

struct GpuTexture {
    qv_gpu::Texture texture;  // and its view of all that it holds
    qv_assets::texture::Shape shape = qv_assets::texture::Shape::Flat;
};

// Through this a scene asks for the textures of the models that it is given.
class TextureLoader {
public:
    virtual ~TextureLoader() = default;

    // A DDS file by the hash of the texture's name, or nothing.
    virtual std::optional<std::vector<std::uint8_t>> dds(std::uint32_t name_hash) = 0;

    // Where the texture is kept once it is on the GPU, for all scenes that ask for it. Null: each has one of its own,
    // as it needs if it writes into it.
    virtual std::shared_ptr<const GpuTexture>* uploaded(std::uint32_t /*name_hash*/, bool /*srgb*/) { return nullptr; }
};

namespace texture {

// Nothing when the image cannot be had on a GPU: a compressed one whose sides are not whole blocks, a compressed
// volume, more levels than its size allows, or too few bytes. Compressed images are unpacked where the device cannot
// read them.
std::optional<GpuTexture> upload(const qv_gpu::Device& device, const qv_assets::texture::Dds& image, bool srgb);

// All faces and levels of a compressed image as RGBA8 texels.
std::optional<std::vector<std::uint8_t>> decode_all(const qv_assets::texture::Dds& image);

}  // namespace texture
}  // namespace qv_scene
