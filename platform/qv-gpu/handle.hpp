#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <ranges>
#include <span>
#include <string>
#include <type_traits>
#include <utility>

namespace qv_gpu {

// What went wrong, for a person: it names the object's label and carries the message of the compiler or validator.
struct Error {
    std::string text;
};

// The GPU library's own objects. Outside this folder they are only names.
namespace native {
struct Instance;
struct Adapter;
struct Device;
struct Queue;
struct Surface;
struct Buffer;
struct Texture;
struct TextureView;
struct Sampler;
struct ShaderModule;
struct BindGroupLayout;
struct BindGroup;
struct PipelineLayout;
struct RenderPipeline;
struct CommandEncoder;
struct RenderPass;
struct CommandBuffer;

void release(Instance*) noexcept;
void release(Adapter*) noexcept;
void release(Device*) noexcept;
void release(Queue*) noexcept;
void release(Surface*) noexcept;
void release(Buffer*) noexcept;
void release(Texture*) noexcept;
void release(TextureView*) noexcept;
void release(Sampler*) noexcept;
void release(ShaderModule*) noexcept;
void release(BindGroupLayout*) noexcept;
void release(BindGroup*) noexcept;
void release(PipelineLayout*) noexcept;
void release(RenderPipeline*) noexcept;
void release(CommandEncoder*) noexcept;
void release(RenderPass*) noexcept;
void release(CommandBuffer*) noexcept;
}  // namespace native

// Owns one object of the GPU library. An object that another one or submitted work still needs lives on until they are
// done with it: a texture may go as soon as its bind group is made, a shader module as soon as its pipeline is.
template <class Native>
class Handle {
public:
    Handle() = default;
    explicit Handle(Native* object) : object_(object) {}
    Handle(Handle&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    Handle& operator=(Handle&& other) noexcept {
        Handle(std::move(other)).swap(*this);
        return *this;
    }
    ~Handle() {
        if (object_) native::release(object_);
    }

    explicit operator bool() const { return object_ != nullptr; }
    Native* get() const { return object_; }
    void swap(Handle& other) noexcept { std::swap(object_, other.object_); }

private:
    Native* object_ = nullptr;
};

// Sets of flags. An enumeration takes part by declaring `is_flags(ItsName)` beside itself.
template <class Flags>
concept FlagSet = std::is_enum_v<Flags> && requires(Flags flags) {
    is_flags(flags);
};

template <FlagSet Flags>
constexpr Flags operator|(Flags a, Flags b) {
    return static_cast<Flags>(std::to_underlying(a) | std::to_underlying(b));
}
template <FlagSet Flags>
constexpr Flags operator&(Flags a, Flags b) {
    return static_cast<Flags>(std::to_underlying(a) & std::to_underlying(b));
}
template <FlagSet Flags>
constexpr Flags& operator|=(Flags& a, Flags b) {
    return a = a | b;
}
// Whether `set` holds every flag of `wanted`.
template <FlagSet Flags>
constexpr bool has(Flags set, Flags wanted) {
    return (set & wanted) == wanted;
}

// The bytes of one plain value, or of a vector, array or span of plain values.
template <class Data>
std::span<const std::byte> bytes_of(const Data& data) {
    if constexpr (std::ranges::contiguous_range<Data>) {
        static_assert(std::is_trivially_copyable_v<std::ranges::range_value_t<Data>>);
        return std::as_bytes(std::span(std::ranges::data(data), std::ranges::size(data)));
    } else {
        static_assert(std::is_trivially_copyable_v<Data>);
        return std::as_bytes(std::span(std::addressof(data), 1));
    }
}

}  // namespace qv_gpu
