#pragma once

#include <cstdint>
#include <string_view>

namespace qv_gpu {

// The values of this and the other enumerations are those of the GPU library, so that they pass through unchanged.
enum class TextureFormat : std::uint32_t {
    None = 0,
    R8Unorm = 1,
    R16Float = 7,
    Rg8Unorm = 8,
    R32Float = 12,
    Rg16Float = 17,
    Rgba8Unorm = 18,
    Rgba8UnormSrgb = 19,
    Bgra8Unorm = 23,
    Bgra8UnormSrgb = 24,
    Rgba16Float = 34,
    Rgba32Float = 35,
    Depth16Unorm = 39,
    Depth24Plus = 40,
    Depth24PlusStencil8 = 41,
    Depth32Float = 42,
    Bc1RgbaUnorm = 44,
    Bc1RgbaUnormSrgb = 45,
    Bc2RgbaUnorm = 46,
    Bc2RgbaUnormSrgb = 47,
    Bc3RgbaUnorm = 48,
    Bc3RgbaUnormSrgb = 49,
};

// How a format's texels lie in memory: in blocks, which are single texels for all but the compressed formats.
struct TexelBlock {
    std::uint32_t side = 1;   // texels along each edge
    std::uint32_t bytes = 0;  // 0 where the GPU keeps the layout to itself (Depth24Plus and Depth24PlusStencil8)
};

TexelBlock texel_block(TextureFormat format);
std::string_view name(TextureFormat format);  // "rgba8unorm-srgb"; a surface may also offer formats unknown here: "?"

bool is_depth(TextureFormat format);
bool has_stencil(TextureFormat format);
bool is_block_compressed(TextureFormat format);
bool is_srgb(TextureFormat format);
TextureFormat without_srgb(TextureFormat format);  // the linear twin of an sRGB format; others unchanged
TextureFormat with_srgb(TextureFormat format);     // the sRGB twin where there is one; others unchanged

}  // namespace qv_gpu
