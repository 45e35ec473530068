/*
 * Answers questions about texture formats from one constant table. Lookups run in two directions:
 * by a row's own format, for its block, name and sRGB twin, and by the twin, to get from an sRGB
 * format back to its linear one. Formats without a row are not errors but get neutral answers,
 * such as an empty block or themselves.
 */
#include "qv-gpu/texture_format.hpp"

#include <algorithm>

namespace qv_gpu {
namespace {

// The twin is set on linear rows alone. An sRGB row leaves it at None and is recognised by being
// some other row's twin.
struct Row {
    TextureFormat format;
    std::string_view name;
    TexelBlock block;
    TextureFormat srgb_twin = TextureFormat::None;
};

constexpr Row format_table[] = {
    {TextureFormat::R8Unorm, "r8unorm", {1, 1}},
    {TextureFormat::R16Float, "r16float", {1, 2}},
    {TextureFormat::Rg8Unorm, "rg8unorm", {1, 2}},
    {TextureFormat::R32Float, "r32float", {1, 4}},
    {TextureFormat::Rg16Float, "rg16float", {1, 4}},
    {TextureFormat::Rgba8Unorm, "rgba8unorm", {1, 4}, TextureFormat::Rgba8UnormSrgb},
    {TextureFormat::Rgba8UnormSrgb, "rgba8unorm-srgb", {1, 4}},
    {TextureFormat::Bgra8Unorm, "bgra8unorm", {1, 4}, TextureFormat::Bgra8UnormSrgb},
    {TextureFormat::Bgra8UnormSrgb, "bgra8unorm-srgb", {1, 4}},
    {TextureFormat::Rgba16Float, "rgba16float", {1, 8}},
    {TextureFormat::Rgba32Float, "rgba32float", {1, 16}},
    {TextureFormat::Depth16Unorm, "depth16unorm", {1, 2}},
    {TextureFormat::Depth24Plus, "depth24plus", {1, 0}},
    {TextureFormat::Depth24PlusStencil8, "depth24plus-stencil8", {1, 0}},
    {TextureFormat::Depth32Float, "depth32float", {1, 4}},
    {TextureFormat::Bc1RgbaUnorm, "bc1-rgba-unorm", {4, 8}, TextureFormat::Bc1RgbaUnormSrgb},
    {TextureFormat::Bc1RgbaUnormSrgb, "bc1-rgba-unorm-srgb", {4, 8}},
    {TextureFormat::Bc2RgbaUnorm, "bc2-rgba-unorm", {4, 16}, TextureFormat::Bc2RgbaUnormSrgb},
    {TextureFormat::Bc2RgbaUnormSrgb, "bc2-rgba-unorm-srgb", {4, 16}},
    {TextureFormat::Bc3RgbaUnorm, "bc3-rgba-unorm", {4, 16}, TextureFormat::Bc3RgbaUnormSrgb},
    {TextureFormat::Bc3RgbaUnormSrgb, "bc3-rgba-unorm-srgb", {4, 16}},
};

const Row* find(TextureFormat format) {
    const Row* row = std::ranges::find(format_table, format, &Row::format);
    return row == std::end(format_table) ? nullptr : row;
}

const Row* find_by_srgb_twin(TextureFormat format) {
    // Rows without a twin hold None, so a search for None would stop at the first of them and
    // report R8Unorm as its linear form.
    if (format == TextureFormat::None) return nullptr;
    const Row* row = std::ranges::find(format_table, format, &Row::srgb_twin);
    return row == std::end(format_table) ? nullptr : row;
}

}  // namespace

TexelBlock texel_block(TextureFormat format) {
    const Row* row = find(format);
    return row ? row->block : TexelBlock{};
}

std::string_view name(TextureFormat format) {
    const Row* row = find(format);
    return row ? row->name : "?";
}

bool is_depth(TextureFormat format) {
    // Relies on the depth formats being consecutive in the enumeration, from 39 to 42. A depth
    // format with a value outside that range needs its own test here.
    return format >= TextureFormat::Depth16Unorm && format <= TextureFormat::Depth32Float;
}

bool has_stencil(TextureFormat format) {
    return format == TextureFormat::Depth24PlusStencil8;
}

bool is_block_compressed(TextureFormat format) {
    // An unlisted format gets the default block with a side of 1, and so counts as uncompressed.
    return texel_block(format).side > 1;
}

bool is_srgb(TextureFormat format) {
    return find_by_srgb_twin(format) != nullptr;
}

TextureFormat without_srgb(TextureFormat format) {
    const Row* linear = find_by_srgb_twin(format);
    return linear ? linear->format : format;
}

TextureFormat with_srgb(TextureFormat format) {
    const Row* row = find(format);
    return row && row->srgb_twin != TextureFormat::None ? row->srgb_twin : format;
}

}  // namespace qv_gpu
