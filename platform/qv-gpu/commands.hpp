#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "qv-gpu/pipeline.hpp"
#include "qv-gpu/resources.hpp"

namespace qv_gpu {

struct Color {
    double red = 0.0;
    double green = 0.0;
    double blue = 0.0;
    double alpha = 1.0;
};

// What a pass draws into. With a clear value the target starts from it, without one its content is kept. What the pass
// leaves there is always stored.
struct ColorTarget {
    const TextureView* view = nullptr;
    std::optional<Color> clear = {};
};
struct DepthTarget {
    const TextureView* view = nullptr;
    std::optional<float> clear = {};
    bool has_stencil = false;                         // whether the view's format has a stencil part
    std::optional<std::uint32_t> clear_stencil = {};  // none: kept
};

struct RenderPassDescription {
    std::string_view label = {};
    std::vector<ColorTarget> colors = {};
    std::optional<DepthTarget> depth = {};
};

// Records draws. The pass ends with this object, before its encoder is submitted or records anything else.
class RenderPass {
public:
    explicit RenderPass(native::RenderPass* object) : pass_(object) {}
    RenderPass(RenderPass&&) noexcept = default;
    RenderPass& operator=(RenderPass&&) = delete;
    ~RenderPass();

    void set_pipeline(const RenderPipeline& pipeline);
    // `offsets`, in bytes, for the slots of the group's layout that are offset_by_draw, in the order of their bindings.
    void set_bind_group(std::uint32_t group, const BindGroup& bindings, std::span<const std::uint32_t> offsets = {});
    void set_vertex_buffer(std::uint32_t slot, const Buffer& buffer, std::uint64_t offset = 0);
    void set_index_buffer(const Buffer& buffer, IndexFormat format = IndexFormat::Uint16, std::uint64_t offset = 0);
    void set_viewport(float x, float y, float width, float height, float nearest = 0.0f, float farthest = 1.0f);
    void set_scissor(std::uint32_t x, std::uint32_t y, std::uint32_t width, std::uint32_t height);
    void set_blend_constant(const Color& color);

    void draw(std::uint32_t vertices, std::uint32_t instances = 1, std::uint32_t first_vertex = 0,
              std::uint32_t first_instance = 0);
    void draw_indexed(std::uint32_t indices, std::uint32_t instances = 1, std::uint32_t first_index = 0,
                      std::int32_t base_vertex = 0, std::uint32_t first_instance = 0);

private:
    Handle<native::RenderPass> pass_;
};

// Records passes and copies, to be handed to Device::submit.
class CommandEncoder : public Handle<native::CommandEncoder> {
public:
    using Handle::Handle;

    RenderPass begin_pass(const RenderPassDescription& description);

    // All mips and layers of one texture to another of the same format and size.
    void copy_texture(const Texture& from, const Texture& to);
    // The part `area` of one texture to where `place` starts in another; the size of `place` is not looked at.
    void copy_texture(const Texture& from, const TextureRegion& area, const Texture& to, const TextureRegion& place);
    // Rows of texels, each padded to padded_row_bytes.
    void copy_to_buffer(const Texture& from, const TextureRegion& area, const Buffer& to, std::uint64_t offset = 0);
};

// Bytes from one row to the next in a buffer that a texture is copied to: a multiple of 256.
std::uint32_t padded_row_bytes(TextureFormat format, std::uint32_t width);

}  // namespace qv_gpu
