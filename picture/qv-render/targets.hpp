#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "qv-gpu/gpu.hpp"

// The off-screen pictures that a frame passes through on its way to the screen.
namespace qv_render {

enum class TargetId : std::uint8_t {
    FullScreenPingPong,
    HalfScreenHdr,
    HalfScreenHdrTemp,
    HalfScreenLdr0,
    HalfScreenLdr1,
    QuartScreenHdr,
    QuartScreenLdr0,
    QuartScreenLdr1,
    EightScreenHdr,
    EightScreenHdr1,
    AlZero,  // luminance of the scene, on its way to
    AlOne,   // the exposure that the eye has adapted to
    AlTwo,
    LastAvgLuminance,
    ColorCube,  // 32 slices of 32 x 32 side by side
    Scene,
};
inline constexpr std::size_t target_count = 16;

// What an adapter can do for the targets.
struct Caps {
    std::optional<qv_gpu::TextureFormat> depth;
    bool hdr = false;   // RGBA 16-bit float: sampled, filtered and rendered to
    bool r32f = false;  // one 32-bit float: sampled and rendered to

    static Caps probe(const qv_gpu::Adapter& adapter);
};

struct Extent {
    std::uint32_t width = 0, height = 0;
    bool operator==(const Extent&) const = default;
};

namespace targets {
std::string_view name(TargetId id);
std::optional<qv_gpu::TextureFormat> format_for(TargetId id, const Caps& caps);
Extent extent(TargetId id, std::uint32_t surface_width, std::uint32_t surface_height);
}  // namespace targets

class RenderTargets {
public:
    static std::expected<RenderTargets, std::string> create(const qv_gpu::Device& device, const Caps& caps,
                                                            std::uint32_t width, std::uint32_t height);

    const qv_gpu::Texture& texture(TargetId id) const { return textures_[static_cast<std::size_t>(id)]; }
    const qv_gpu::TextureView& view(TargetId id) const { return texture(id).view(); }
    qv_gpu::TextureFormat format(TargetId id) const { return texture(id).format(); }

private:
    std::array<qv_gpu::Texture, target_count> textures_;
};

}  // namespace qv_render
