/*
 * Describes the off-screen targets in one table and creates their textures from it. A TargetId is
 * an index into that table and into the textures alike; its row gives a size class and a depth
 * class, which extent() and format_for() turn into pixels and a format. Caps, probed from the
 * adapter beforehand, decide which formats are to be had, and a target without one stops the
 * creation.
 */
#include "qv-render/targets.hpp"

#include <algorithm>

namespace qv_render {
namespace {

enum class Size { Full, Half, Quarter, Eighth, Luminance, ColorCube };
enum class Depth { Ldr, Hdr, HdrOrLdr, Luminance };

struct Target {
    std::string_view name;
    Size size;
    Depth depth;
};

// Rows stand in the order of TargetId, since entry() looks them up by number. Moving a row without
// its enumerator gives targets the wrong name, size and format, and the compiler does not notice.
constexpr std::array<Target, target_count> table{{
    {"FullScreenPingPong", Size::Full, Depth::Ldr},
    {"HalfScreenHDR", Size::Half, Depth::Hdr},
    {"HalfScreenHDR_Temp", Size::Half, Depth::Hdr},
    {"HalfScreenLDR_0", Size::Half, Depth::Ldr},
    {"HalfScreenLDR_1", Size::Half, Depth::Ldr},
    {"QuartScreenHDR", Size::Quarter, Depth::Hdr},
    {"QuartScreenLDR_0", Size::Quarter, Depth::Ldr},
    {"QuartScreenLDR_1", Size::Quarter, Depth::Ldr},
    {"EightScreenHDR", Size::Eighth, Depth::Hdr},
    {"EightScreenHDR_1", Size::Eighth, Depth::HdrOrLdr},
    {"AL_Zero_", Size::Luminance, Depth::Luminance},
    {"AL_One_", Size::Luminance, Depth::Luminance},
    {"AL_Two_", Size::Luminance, Depth::Luminance},
    {"LastAvgLuminance_", Size::Luminance, Depth::Luminance},
    {"ColorCubeRenderTarget", Size::ColorCube, Depth::Ldr},
    {"Scene", Size::Full, Depth::Hdr},
}};

const Target& entry(TargetId id) {
    return table[static_cast<std::size_t>(id)];
}

}  // namespace

Caps Caps::probe(const qv_gpu::Adapter& adapter) {
    using qv_gpu::TextureFormat;
    Caps caps;
    // In order of preference: the first format that can be both sampled and rendered to is kept.
    // If none can, depth stays empty.
    for (const auto format :
         {TextureFormat::Depth24Plus, TextureFormat::Depth16Unorm, TextureFormat::Depth24PlusStencil8}) {
        const auto abilities = adapter.abilities(format);
        if (!caps.depth && abilities.sampled && abilities.render_target) caps.depth = format;
    }
    const auto hdr = adapter.abilities(TextureFormat::Rgba16Float);
    // Filtering is required because the shader reads colour through a sampler.
    caps.hdr = hdr.sampled && hdr.filtered && hdr.render_target;
    const auto luminance = adapter.abilities(TextureFormat::R32Float);
    // Filtering is not asked for, as the shader loads single luminance texels.
    caps.r32f = luminance.sampled && luminance.render_target;
    return caps;
}

std::string_view targets::name(TargetId id) {
    return entry(id).name;
}

// Empty means that the device cannot provide the target.
std::optional<qv_gpu::TextureFormat> targets::format_for(TargetId id, const Caps& caps) {
    using qv_gpu::TextureFormat;
    switch (entry(id).depth) {
        case Depth::Ldr:
            return TextureFormat::Rgba8Unorm;
        case Depth::Hdr:
            return caps.hdr ? std::optional(TextureFormat::Rgba16Float) : std::nullopt;
        case Depth::HdrOrLdr:
            // The one class that falls back to 8 bits instead of failing.
            return caps.hdr ? TextureFormat::Rgba16Float : TextureFormat::Rgba8Unorm;
        case Depth::Luminance:
            return caps.r32f ? std::optional(TextureFormat::R32Float) : std::nullopt;
    }
    return {};
}

Extent targets::extent(TargetId id, std::uint32_t surface_width, std::uint32_t surface_height) {
    // Halving rounds down: 1366 x 768 becomes 170 x 96 after three halvings. A side of 5 would
    // become 0, which no texture may have, so it is held at 1.
    const auto shrunk = [&](int halvings) {
        return Extent{std::max(surface_width >> halvings, 1u), std::max(surface_height >> halvings, 1u)};
    };
    switch (entry(id).size) {
        case Size::Full:
            return shrunk(0);
        case Size::Half:
            return shrunk(1);
        case Size::Quarter:
            return shrunk(2);
        case Size::Eighth:
            return shrunk(3);
        case Size::Luminance:
            // Independent of the window, so the luminance passes cost the same at every
            // resolution.
            return {16, 16};
        case Size::ColorCube:
            // 32 slices of 32 texels make the width of 1024.
            return {1024, 32};
    }
    return {};
}

// Sizes are fixed here, so a surface of another size needs a new set.
std::expected<RenderTargets, std::string> RenderTargets::create(const qv_gpu::Device& device, const Caps& caps,
                                                                std::uint32_t width, std::uint32_t height) {
    using qv_gpu::TextureUsage;
    RenderTargets made;
    for (std::size_t i = 0; i < target_count; ++i) {
        const auto id = static_cast<TargetId>(i);
        const auto format = targets::format_for(id, caps);
        // The first unsupported target ends it, and the textures made so far are released with
        // `made`. Without HDR that is HalfScreenHDR, the second row.
        if (!format) return std::unexpected(std::string(targets::name(id)) + ": format unsupported by the device");
        const auto extent = targets::extent(id, width, height);
        // All targets get the same usages, so one pass can render to a target and a later one
        // sample it.
        made.textures_[i] = device.create_texture({.label = targets::name(id),
                                                   .format = *format,
                                                   .usage = TextureUsage::CopySource | TextureUsage::CopyTarget |
                                                            TextureUsage::Sampled | TextureUsage::RenderTarget,
                                                   .width = extent.width,
                                                   .height = extent.height});
    }
    return made;
}

}  // namespace qv_render
