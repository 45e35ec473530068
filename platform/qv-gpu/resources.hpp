#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "qv-gpu/handle.hpp"
#include "qv-gpu/texture_format.hpp"

namespace qv_gpu {

enum class BufferUsage : std::uint64_t {
    None = 0,
    ReadBack = 1,    // for Device::read_buffer; goes together with CopyTarget only
    CopyTarget = 8,  // needed for Device::write_buffer
    Index = 16,
    Vertex = 32,
    Uniform = 64,
};
void is_flags(BufferUsage);

struct BufferDescription {
    std::string_view label = {};
    BufferUsage usage = BufferUsage::None;
    std::uint64_t size = 0;                    // bytes; at least as many as `contents` has are taken
    std::span<const std::byte> contents = {};  // what is not given starts as zero
};

class Buffer : public Handle<native::Buffer> {
public:
    Buffer() = default;
    Buffer(native::Buffer* object, std::uint64_t size) : Handle(object), size_(size) {}

    std::uint64_t size() const { return size_; }  // bytes, as asked for; what was taken is rounded up to whole words

private:
    std::uint64_t size_ = 0;
};

// Part of a buffer, for a bind group.
struct BufferRange {
    const Buffer* buffer = nullptr;
    std::uint64_t offset = 0;  // for uniforms a multiple of Limits::uniform_offset_alignment
    std::uint64_t size = 0;    // 0: up to the end
};

enum class TextureUsage : std::uint64_t { None = 0, CopySource = 1, CopyTarget = 2, Sampled = 4, RenderTarget = 16 };
void is_flags(TextureUsage);

enum class TextureShape { Flat, Cube, Volume };

struct TextureDescription {
    std::string_view label = {};
    TextureFormat format = TextureFormat::Rgba8Unorm;
    TextureUsage usage = TextureUsage::Sampled | TextureUsage::CopyTarget;
    std::uint32_t width = 1;
    std::uint32_t height = 1;
    std::uint32_t depth = 1;  // slices of a volume, layers of a flat texture; a cube always has its 6 faces
    TextureShape shape = TextureShape::Flat;
    std::uint32_t mip_levels = 1;
    TextureFormat view_format = TextureFormat::None;  // one more format for views: the sRGB or the linear twin
};

using TextureView = Handle<native::TextureView>;

enum class TextureAspect : std::uint32_t { All = 1, StencilOnly = 2, DepthOnly = 3 };
enum class ViewShape : std::uint32_t { AsTexture = 0, Flat = 2, FlatArray = 3, Cube = 4, Volume = 6 };

struct TextureViewDescription {
    std::string_view label = {};
    TextureFormat format = TextureFormat::None;  // None: the texture's own
    ViewShape shape = ViewShape::AsTexture;
    TextureAspect aspect = TextureAspect::All;
    std::uint32_t first_mip = 0;
    std::uint32_t mip_count = 0;  // 0: all that follow
    std::uint32_t first_layer = 0;
    std::uint32_t layer_count = 0;  // 0: all that follow
};

// A new texture holds zeros until something is written or drawn into it.
class Texture : public Handle<native::Texture> {
public:
    Texture() = default;
    // Takes over `object`, which was made as described.
    Texture(native::Texture* object, const TextureDescription& description);

    TextureFormat format() const { return format_; }
    TextureShape shape() const { return shape_; }
    std::uint32_t width() const { return width_; }
    std::uint32_t height() const { return height_; }
    std::uint32_t depth() const { return depth_; }  // slices or layers: 6 for a cube
    std::uint32_t mip_levels() const { return mip_levels_; }

    // The whole texture: all mips, all layers. Only for textures that are sampled or drawn into.
    const TextureView& view() const { return view_; }
    TextureView create_view(const TextureViewDescription& description) const;

private:
    TextureFormat format_ = TextureFormat::None;
    TextureShape shape_ = TextureShape::Flat;
    std::uint32_t width_ = 0;
    std::uint32_t height_ = 0;
    std::uint32_t depth_ = 0;
    std::uint32_t mip_levels_ = 0;
    TextureView view_;
};

// A box of texels in one mip level. A size of 0 means "up to the edge", so that {} is the whole first level.
struct TextureRegion {
    std::uint32_t mip = 0;
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    std::uint32_t layer = 0;  // or slice, for a volume
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t layers = 0;
};

enum class Filter : std::uint32_t { Nearest = 1, Linear = 2 };
enum class AddressMode : std::uint32_t { ClampToEdge = 1, Repeat = 2, MirrorRepeat = 3 };

struct SamplerDescription {
    std::string_view label = {};
    Filter magnify = Filter::Linear;
    Filter minify = Filter::Linear;
    Filter between_mips = Filter::Nearest;
    AddressMode address_u = AddressMode::ClampToEdge;
    AddressMode address_v = AddressMode::ClampToEdge;
    AddressMode address_w = AddressMode::ClampToEdge;
    float lowest_mip = 0.0f;
    float highest_mip = 32.0f;
    std::uint16_t anisotropy = 1;  // 1 to 16; above 1 all three filters must be linear
};

using Sampler = Handle<native::Sampler>;

}  // namespace qv_gpu
