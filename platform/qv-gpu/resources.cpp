/*
 * Creates buffers, textures, views and samplers, and copies bytes into and out of buffers. A
 * Buffer remembers the byte count asked for, while the library is given that count rounded up to
 * whole words; writing and reading both depend on the difference. Initial contents go through
 * write_buffer, and read_buffer blocks until the library has answered its mapping request. A
 * Texture keeps its shape and layer count so that create_view can work out whatever a view
 * description leaves open, beginning with the texture's own default view.
 */
#include "qv-gpu/resources.hpp"

#include <algorithm>
#include <cstring>

#include "qv-gpu/device.hpp"
#include "qv-gpu/webgpu_calls.hpp"

namespace qv_gpu {
namespace {

constexpr std::uint64_t word = 4;  // buffers are taken, and written, in whole words

// Integer division drops the remainder: with step 4, 5 becomes 8 / 4 * 4 = 8, while 8 stays 8 and
// 0 stays 0. `step` must not be 0.
constexpr std::uint64_t round_up(std::uint64_t value, std::uint64_t step) {
    return (value + step - 1) / step * step;
}

constexpr std::uint32_t cube_faces = 6;

}  // namespace

// ---- Buffers

Buffer Device::create_buffer(const BufferDescription& description) const {
    // Contents longer than the stated size win: size 4 with 10 bytes of contents gives 10.
    const std::uint64_t size = std::max<std::uint64_t>(description.size, description.contents.size());
    const bool is_filled = !description.contents.empty();
    // A size of 10 takes 12 bytes, and a size of 0 still takes one word. Contents need CopyTarget,
    // since they are written through the queue after creation.
    const abi::BufferDescriptor descriptor{
        .label = description.label,
        .usage = is_filled ? description.usage | BufferUsage::CopyTarget : description.usage,
        .size = std::max(word, round_up(size, word))};
    // The Buffer gets the size before rounding, because write_buffer recognises the buffer's end
    // by it.
    Buffer buffer(abi::wgpuDeviceCreateBuffer(get(), &descriptor), size);
    // (Mapped at its creation, each would ask the driver for memory of its own, and every frame makes dozens.)
    if (is_filled) write_buffer(buffer, description.contents);
    return buffer;
}

// The queue copies the bytes before each call returns, so the caller's memory, and `last_word`
// below, need not outlive it. WebGPU wants `offset` to be a multiple of 4.
void Device::write_buffer(const Buffer& buffer, std::span<const std::byte> bytes, std::uint64_t offset) const {
    // At the buffer's end there is room for the last word to be filled up; elsewhere the library refuses a part of one.
    const std::size_t rest = bytes.size() % word;
    // Only a write that ends exactly at size() may be filled up. In a buffer of 10 bytes, 6 bytes
    // at offset 4 qualify; 6 bytes at offset 0 do not, as filling up would overwrite bytes 6 and
    // 7.
    if (rest == 0 || offset + bytes.size() != buffer.size()) {
        abi::wgpuQueueWriteBuffer(queue_.get(), buffer.get(), offset, bytes.data(), bytes.size());
        return;
    }
    // Writing 10 bytes at offset 0 sends 8 as they are, then a word at offset 8 with the last 2
    // bytes and two zeros. With fewer than 4 bytes, `whole` is 0 and only the second call carries
    // data.
    const std::size_t whole = bytes.size() - rest;
    std::byte last_word[word] = {};
    std::memcpy(last_word, bytes.data() + whole, rest);
    abi::wgpuQueueWriteBuffer(queue_.get(), buffer.get(), offset, bytes.data(), whole);
    abi::wgpuQueueWriteBuffer(queue_.get(), buffer.get(), offset + whole, last_word, word);
}

// The callback writes into `answer` on this stack frame, so the function must not return before
// wait_for has.
std::expected<std::vector<std::byte>, Error> Device::read_buffer(const Buffer& buffer) const {
    struct Answer {
        bool done = false;
        std::uint32_t status = 0;
        std::string message;
    } answer;
    // Mapped ranges are whole words: for a size of 10, 12 bytes are mapped and the first 10
    // returned.
    const std::uint64_t size = round_up(buffer.size(), word);
    constexpr std::uint64_t read_mode = 1;
    ErrorScope scope = open_error_scope();
    abi::wgpuBufferMapAsync(buffer.get(), read_mode, 0, size,
                            {.callback =
                                 [](std::uint32_t status, abi::StringView message, void* userdata, void*) {
                                     auto& waiting = *static_cast<Answer*>(userdata);
                                     waiting.status = status;
                                     // Copied into a string, because the library's message need
                                     // not outlive the callback.
                                     waiting.message = abi::text_of(message);
                                     waiting.done = true;
                                 },
                             .userdata1 = &answer});
    abi::wait_for(instance_.get(), answer.done);
    // An error caught by the scope takes precedence; the callback's status counts only if there
    // was none.
    if (const auto error = scope.close()) return std::unexpected(*error);
    if (answer.status != abi::success) return std::unexpected(Error{answer.message});

    // The bytes are copied out before the unmap, which ends the validity of `memory` and lets the
    // GPU use the buffer again.
    const auto* memory = static_cast<const std::byte*>(abi::wgpuBufferGetConstMappedRange(buffer.get(), 0, size));
    std::vector<std::byte> bytes(memory, memory + buffer.size());
    abi::wgpuBufferUnmap(buffer.get());
    return bytes;
}

// ---- Textures

Texture::Texture(native::Texture* object, const TextureDescription& description)
    : Handle(object),
      format_(description.format),
      shape_(description.shape),
      width_(description.width),
      height_(description.height),
      depth_(description.shape == TextureShape::Cube ? cube_faces : description.depth),
      mip_levels_(description.mip_levels) {
    // A texture that is only copied from or to gets no view, and view() is then an empty handle.
    // create_view reads shape_ and depth_, which the initialisers above have already set.
    const TextureUsage viewed = TextureUsage::Sampled | TextureUsage::RenderTarget;
    if ((description.usage & viewed) != TextureUsage::None) view_ = create_view({.label = description.label});
}

TextureView Texture::create_view(const TextureViewDescription& description) const {
    // With 6 layers and first_layer 2, a count of 0 becomes 4. A first_layer at or past the end
    // gives 1, as the unsigned subtraction would wrap around. A volume has slices, not layers, so
    // its view counts as one layer.
    const std::uint32_t layers = shape_ == TextureShape::Volume     ? 1
                                 : description.layer_count != 0     ? description.layer_count
                                 : description.first_layer < depth_ ? depth_ - description.first_layer
                                                                    : 1;
    ViewShape shape = description.shape;
    // A cube viewed whole stays a cube, but one of its faces becomes Flat and 2 to 5 of them a
    // FlatArray. A shape that was asked for is passed on as it is.
    if (shape == ViewShape::AsTexture) {
        if (shape_ == TextureShape::Volume) {
            shape = ViewShape::Volume;
        } else if (shape_ == TextureShape::Cube && layers == cube_faces) {
            shape = ViewShape::Cube;
        } else {
            shape = layers == 1 ? ViewShape::Flat : ViewShape::FlatArray;
        }
    }
    // The mip count can be left to the library, unlike the layer count, on which the choice of
    // shape depends.
    const abi::TextureViewDescriptor descriptor{
        .label = description.label,
        .format = description.format,
        .dimension = shape,
        .base_mip_level = description.first_mip,
        .mip_level_count = description.mip_count != 0 ? description.mip_count : abi::undefined,
        .base_array_layer = description.first_layer,
        .array_layer_count = layers,
        .aspect = description.aspect};
    return TextureView(abi::wgpuTextureCreateView(get(), &descriptor));
}

// A cube is given 6 layers whatever description.depth says, and the Texture constructor does the
// same, so that depth() agrees with the library's object. The address of view_format is set in
// either case, but with a count of 0 it is not read.
Texture Device::create_texture(const TextureDescription& description) const {
    const abi::TextureDescriptor descriptor{
        .label = description.label,
        .usage = description.usage,
        .dimension =
            description.shape == TextureShape::Volume ? abi::TextureDimension::Volume : abi::TextureDimension::Flat,
        .size = {.width = description.width,
                 .height = description.height,
                 .depth_or_layers = description.shape == TextureShape::Cube ? cube_faces : description.depth},
        .format = description.format,
        .mip_level_count = description.mip_levels,
        .view_format_count = description.view_format == TextureFormat::None ? 0u : 1u,
        .view_formats = &description.view_format};
    return Texture(abi::wgpuDeviceCreateTexture(get(), &descriptor), description);
}

// A sampler with any linear filter, as the defaults have, does not fit a SamplerSlot whose
// `filters` is false.
Sampler Device::create_sampler(const SamplerDescription& description) const {
    const abi::SamplerDescriptor descriptor{.label = description.label,
                                            .address_mode_u = description.address_u,
                                            .address_mode_v = description.address_v,
                                            .address_mode_w = description.address_w,
                                            .mag_filter = description.magnify,
                                            .min_filter = description.minify,
                                            .mipmap_filter = description.between_mips,
                                            .lod_min_clamp = description.lowest_mip,
                                            .lod_max_clamp = description.highest_mip,
                                            .max_anisotropy = description.anisotropy};
    return Sampler(abi::wgpuDeviceCreateSampler(get(), &descriptor));
}

}  // namespace qv_gpu
