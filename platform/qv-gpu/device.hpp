#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "qv-gpu/commands.hpp"
#include "qv-gpu/handle.hpp"
#include "qv-gpu/pipeline.hpp"
#include "qv-gpu/resources.hpp"

namespace qv_gpu {

enum class Features : std::uint64_t {
    None = 0,
    TextureCompressionBc = 1,
    TextureCompressionBcVolumes = 2,  // block-compressed volume textures
    Float32Filterable = 4,            // R32Float and its like through a filtering sampler
    Float32Blendable = 8,
};
void is_flags(Features);

// What an adapter or device can do at most.
struct Limits {
    std::uint32_t texture_2d_side = 0;
    std::uint32_t texture_3d_side = 0;
    std::uint32_t texture_layers = 0;
    std::uint32_t bind_groups = 0;
    std::uint32_t bindings_per_group = 0;
    std::uint32_t textures_per_stage = 0;
    std::uint32_t samplers_per_stage = 0;
    std::uint32_t color_targets = 0;
    std::uint32_t vertex_buffers = 0;
    std::uint32_t vertex_attributes = 0;
    std::uint32_t uniform_offset_alignment = 0;
    std::uint64_t uniform_binding_size = 0;
    std::uint64_t buffer_size = 0;
};

enum class WantedLimits {
    Modest,   // what every adapter has, and the adapter's own largest texture sizes
    Adapter,  // all that the adapter has; shaders that take 16 varyings and also front_facing need it
};

struct DeviceDescription {
    std::string_view label = {};
    Features features = Features::None;  // asking for one that the adapter lacks is an error
    WantedLimits limits = WantedLimits::Modest;
    // Called for errors that no ErrorScope caught, possibly from a thread of the driver. Without it they are kept for
    // Device::take_errors.
    std::function<void(const Error&)> on_error = {};
};

// When shaders and pipelines are looked over. Waiting for each costs time where there are hundreds.
enum class Check {
    Now,    // an error is the answer
    Later,  // the answer is always an object; an error comes through Device::take_errors or on_error
};

class ErrorScope;
class DeviceErrors;

// A GPU made ready for use, with its one queue. All calls come from one thread, and asynchronous operations have
// finished when a call returns.
//
// Creation from data that may be bad (shaders, pipelines, textures with contents) answers with the object or an error.
// The other calls fail only through misuse, too little memory or a lost device; what they return is then an object that
// cannot be used, and the error comes through take_errors or on_error.
class Device {
public:
    Device(Device&&) noexcept;
    Device& operator=(Device&&) noexcept;
    ~Device();

    Features features() const { return features_; }
    const Limits& limits() const { return limits_; }

    // ---- Objects
    Buffer create_buffer(const BufferDescription& description) const;
    Texture create_texture(const TextureDescription& description) const;
    // `texels` holds tight rows, layer after layer, and within each layer all mip levels, the largest first. (A
    // volume's levels come one after the other, each with all its slices.)
    std::expected<Texture, Error> create_texture(const TextureDescription& description,
                                                 std::span<const std::byte> texels) const;
    Sampler create_sampler(const SamplerDescription& description) const;
    std::expected<ShaderModule, Error> create_shader_module(std::string_view label, std::string_view wgsl,
                                                            Check check = Check::Now) const;
    BindGroupLayout create_bind_group_layout(std::string_view label, const std::vector<BindingSlot>& slots) const;
    BindGroup create_bind_group(std::string_view label, const BindGroupLayout& layout,
                                const std::vector<Binding>& bindings) const;
    PipelineLayout create_pipeline_layout(std::string_view label,
                                          const std::vector<const BindGroupLayout*>& groups) const;
    std::expected<RenderPipeline, Error> create_render_pipeline(const RenderPipelineDescription& description,
                                                                Check check = Check::Now) const;

    // ---- Work
    CommandEncoder create_encoder(std::string_view label) const;
    void submit(CommandEncoder encoder) const;
    void wait_idle() const;  // returns when all submitted work is done

    // Writes take effect before the next submit, after all earlier ones.
    void write_buffer(const Buffer& buffer, std::span<const std::byte> bytes, std::uint64_t offset = 0) const;
    void write_texture(const Texture& texture, std::span<const std::byte> tight_rows,
                       const TextureRegion& area = {}) const;

    // Reading waits for all earlier work. Buffers need the usage ReadBack, textures CopySource.
    std::expected<std::vector<std::byte>, Error> read_buffer(const Buffer& buffer) const;
    std::expected<std::vector<std::byte>, Error> read_texture(const Texture& texture,
                                                              const TextureRegion& area = {}) const;  // tight rows
    // The first mip level of a texture with 8 bits per channel: red, green, blue, alpha, whatever its own order is.
    std::expected<std::vector<std::uint8_t>, Error> read_rgba8(const Texture& texture) const;

    // ---- Errors
    // Catches every error of the calls on this thread until it is closed. Scopes nest.
    [[nodiscard]] ErrorScope open_error_scope() const;
    // The errors that nothing caught since the last call, the oldest first.
    std::vector<Error> take_errors() const;
    // The driver has given the GPU up, and nothing is drawn from now on. The reason is among the errors.
    bool is_lost() const;

    native::Device* get() const { return device_.get(); }

private:
    friend class Adapter;
    friend class ErrorScope;
    Device() = default;

    Handle<native::Instance> instance_;
    std::shared_ptr<DeviceErrors> errors_;
    Handle<native::Device> device_;
    Handle<native::Queue> queue_;
    Features features_ = Features::None;
    Limits limits_;
};

class ErrorScope {
public:
    explicit ErrorScope(const Device& device);
    ErrorScope(const ErrorScope&) = delete;
    ErrorScope& operator=(const ErrorScope&) = delete;
    ~ErrorScope();

    // What went wrong first since the scope was opened, if anything did.
    std::optional<Error> close();

private:
    const Device* device_;  // none once closed
};

}  // namespace qv_gpu
