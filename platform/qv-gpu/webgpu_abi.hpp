/*
 * Mirrors the memory layout of the structures that cross into the WebGPU library, field by field.
 * Calling code fills a descriptor, points it at arrays or at a chained extension, and passes its
 * address; other structures are filled by the library and read afterwards. Defaults are chosen so
 * that a field left alone mostly means "none", "all" or "default". Order and width of the fields
 * are the contract, and the size checks, which assume 8-byte pointers, stop the build when many of
 * the structures drift.
 */
#pragma once

// The structures of the GPU library's binary interface, as far as this folder uses them. Private to it.

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "qv-gpu/adapter.hpp"
#include "qv-gpu/surface.hpp"

namespace qv_gpu::abi {

using Bool = std::uint32_t;

constexpr std::uint32_t undefined = 0xffffffff;  // "all that follow" for counts, "none" for a depth slice
// The 64-bit counterpart of the value above. The two are not interchangeable: the 32-bit one
// widened to 64 bits is an ordinary number, 4294967295.
constexpr std::uint64_t whole_size = ~std::uint64_t{0};

// Refers to text without owning it, so the characters must outlive the use of the structure. Text
// from a std::string_view carries its length and needs no terminating zero.
struct StringView {
    const char* data = nullptr;
    std::size_t length = ~std::size_t{0};  // with data: zero-terminated; without: no text at all

    StringView() = default;
    StringView(std::string_view text) : data(text.data()), length(text.size()) {}
    std::string_view view() const {
        // Tested first, because building a std::string_view from a null pointer without a length
        // is undefined.
        if (!data) return {};
        return length == ~std::size_t{0} ? std::string_view(data) : std::string_view(data, length);
    }
};
static_assert(sizeof(StringView) == 16);

// Extends a structure that points at it.
struct Chained {
    // An extension has this as its first member, so the address of the link is also the address of
    // the whole structure.
    const Chained* next = nullptr;
    // Tells the library which structure the link begins, and so how to read the bytes after it.
    std::uint32_t type = 0;
};
static_assert(sizeof(Chained) == 16);

// ---- Asynchronous operations

enum class CallbackMode : std::uint32_t { ProcessEvents = 2, Spontaneous = 3 };
constexpr std::uint32_t success = 1;  // the status of every kind of operation that went well

// The parameter is a function type, not a pointer, which lets one template serve all the callback
// signatures below. The two userdata pointers come back as the last two arguments of the callback,
// and what they point at must live until then.
template <class Function>
struct CallbackInfo {
    const Chained* next = nullptr;
    // With this mode the callback runs while the program has the library process its events, so a
    // program that waits without doing so would wait forever.
    CallbackMode mode = CallbackMode::ProcessEvents;
    Function* callback = nullptr;
    void* userdata1 = nullptr;
    void* userdata2 = nullptr;
};
using RequestAdapterCallback = void(std::uint32_t status, native::Adapter*, StringView, void*, void*);
using RequestDeviceCallback = void(std::uint32_t status, native::Device*, StringView, void*, void*);
using BufferMapCallback = void(std::uint32_t status, StringView, void*, void*);
// Counting starts at 1, so a scope that caught nothing reports None as 1, and testing the value
// against zero does not detect it.
enum class ErrorType : std::uint32_t { None = 1, Validation = 2, OutOfMemory = 3, Internal = 4, Unknown = 5 };
using ErrorScopeCallback = void(std::uint32_t status, ErrorType, StringView, void*, void*);
// A loss is also reported when the program destroys the device itself, with Destroyed as the
// reason, so not every call of the callback is a failure.
enum class DeviceLostReason : std::uint32_t { Unknown = 1, Destroyed = 2, CallbackCancelled = 3, FailedCreation = 4 };
using DeviceLostCallback = void(native::Device* const*, DeviceLostReason, StringView, void*, void*);
using UncapturedErrorCallback = void(native::Device* const*, ErrorType, StringView, void*, void*);
// Four pointers and a 4-byte mode, which is padded to 8.
static_assert(sizeof(CallbackInfo<BufferMapCallback>) == 40);

// ---- Adapters and devices

enum class PowerPreference : std::uint32_t { LowPower = 1, HighPerformance = 2 };
constexpr std::uint32_t core_feature_level = 2;

struct RequestAdapterOptions {
    const Chained* next = nullptr;
    std::uint32_t feature_level = core_feature_level;
    // Zero is neither of the two named preferences and leaves the choice to the library.
    PowerPreference power_preference = {};
    Bool force_fallback_adapter = 0;
    BackEnd back_end = {};
    // When set, the adapter must be able to present to this surface; null asks for no such
    // ability.
    native::Surface* compatible_surface = nullptr;
};
static_assert(sizeof(RequestAdapterOptions) == 32);

// Filled by the library, which is why the chain pointer is not const. The four texts are views, so
// anything that must outlast the library's memory has to be copied.
struct AdapterInfo {
    void* next = nullptr;
    StringView vendor = {};
    StringView architecture = {};
    StringView device = {};
    StringView description = {};
    BackEnd back_end = {};
    AdapterType adapter_type = {};
    std::uint32_t vendor_id = 0;
    std::uint32_t device_id = 0;
    std::uint32_t subgroup_min_size = 0;
    std::uint32_t subgroup_max_size = 0;
};
// The chain pointer, four texts of 16 bytes and six 4-byte values: 8 + 64 + 24.
static_assert(sizeof(AdapterInfo) == 96);

enum class FeatureName : std::uint32_t {
    TextureCompressionBc = 4,
    TextureCompressionBcSliced3d = 5,
    Float32Filterable = 13,
    Float32Blendable = 14,
};

// A list as the library hands it over: the pointer may be read for as many elements as the count
// says.
struct SupportedFeatures {
    std::size_t count = 0;
    const FeatureName* features = nullptr;
};
static_assert(sizeof(SupportedFeatures) == 16);

// A value of all ones in a request means "the default".
struct Limits {
    void* next = nullptr;
    std::uint32_t max_texture_dimension_1d = undefined;
    std::uint32_t max_texture_dimension_2d = undefined;
    std::uint32_t max_texture_dimension_3d = undefined;
    std::uint32_t max_texture_array_layers = undefined;
    std::uint32_t max_bind_groups = undefined;
    std::uint32_t max_bind_groups_plus_vertex_buffers = undefined;
    std::uint32_t max_bindings_per_bind_group = undefined;
    std::uint32_t max_dynamic_uniform_buffers_per_pipeline_layout = undefined;
    std::uint32_t max_dynamic_storage_buffers_per_pipeline_layout = undefined;
    std::uint32_t max_sampled_textures_per_shader_stage = undefined;
    std::uint32_t max_samplers_per_shader_stage = undefined;
    std::uint32_t max_storage_buffers_per_shader_stage = undefined;
    std::uint32_t max_storage_textures_per_shader_stage = undefined;
    std::uint32_t max_uniform_buffers_per_shader_stage = undefined;
    // The 64-bit limits need the 64-bit mark for "default"; the 32-bit one would request a real
    // limit of just under 4 GiB.
    std::uint64_t max_uniform_buffer_binding_size = whole_size;
    std::uint64_t max_storage_buffer_binding_size = whole_size;
    std::uint32_t min_uniform_buffer_offset_alignment = undefined;
    std::uint32_t min_storage_buffer_offset_alignment = undefined;
    std::uint32_t max_vertex_buffers = undefined;
    std::uint64_t max_buffer_size = whole_size;
    std::uint32_t max_vertex_attributes = undefined;
    std::uint32_t max_vertex_buffer_array_stride = undefined;
    std::uint32_t max_inter_stage_shader_variables = undefined;
    std::uint32_t max_color_attachments = undefined;
    std::uint32_t max_color_attachment_bytes_per_sample = undefined;
    // Eleven limits kept as one block to hold their place. Every element is spelled out because an
    // initialiser list fills the rest with 0, which would not mean "default".
    std::uint32_t max_compute[11] = {undefined, undefined, undefined, undefined, undefined, undefined,
                                     undefined, undefined, undefined, undefined, undefined};
};
static_assert(sizeof(Limits) == 168);
// The size alone would miss two fields that changed places, so two offsets are pinned as well.
// Before max_buffer_size lie 92 bytes of fields, which alignment rounds up to 96.
static_assert(offsetof(Limits, max_buffer_size) == 96 && offsetof(Limits, max_compute) == 124);

struct QueueDescriptor {
    const Chained* next = nullptr;
    StringView label = {};
};

// Has no mode field, unlike CallbackInfo, and so takes 32 bytes instead of 40. Using the template
// here would shift the callback pointer.
struct UncapturedErrorCallbackInfo {
    const Chained* next = nullptr;
    UncapturedErrorCallback* callback = nullptr;
    void* userdata1 = nullptr;
    void* userdata2 = nullptr;
};

// The queue and both callbacks are embedded by value, while features and limits are pointed at and
// must stay alive during the request.
struct DeviceDescriptor {
    const Chained* next = nullptr;
    StringView label = {};
    std::size_t required_feature_count = 0;
    const FeatureName* required_features = nullptr;
    const Limits* required_limits = nullptr;
    QueueDescriptor default_queue = {};
    CallbackInfo<DeviceLostCallback> device_lost = {};
    UncapturedErrorCallbackInfo uncaptured_error = {};
};
// 48 bytes up to the limits, then 24 for the queue, 40 for the loss callback and 32 for the error
// callback.
static_assert(sizeof(DeviceDescriptor) == 144);

// ---- Buffers, textures, samplers

struct BufferDescriptor {
    const Chained* next = nullptr;
    StringView label = {};
    BufferUsage usage = {};
    std::uint64_t size = 0;
    // When set, the buffer starts out mapped and has to be unmapped before the GPU can use it.
    Bool mapped_at_creation = 0;
};
static_assert(sizeof(BufferDescriptor) == 48);

struct Extent {
    // Width has no useful default and must be set, whereas height and depth of 1 suit a single
    // row.
    std::uint32_t width = 0;
    std::uint32_t height = 1;
    std::uint32_t depth_or_layers = 1;
};
struct Origin {
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    // The first slice of a volume, or the first layer of an array or cube.
    std::uint32_t z = 0;
};

// Cubes and arrays are Flat to the library: a cube is a flat texture with six layers, and becomes
// a cube in its view.
enum class TextureDimension : std::uint32_t { Flat = 2, Volume = 3 };

struct TextureDescriptor {
    const Chained* next = nullptr;
    StringView label = {};
    TextureUsage usage = {};
    TextureDimension dimension = TextureDimension::Flat;
    Extent size = {};
    TextureFormat format = {};
    std::uint32_t mip_level_count = 1;
    std::uint32_t sample_count = 1;
    // The formats besides its own that views of the texture may have. An sRGB view of a linear
    // texture has to be announced here at creation.
    std::size_t view_format_count = 0;
    const TextureFormat* view_formats = nullptr;
};
// Comes out at 80 with a usage of 64 bits, as WebGPU has for its flags; with 32 bits it would be
// 72.
static_assert(sizeof(TextureDescriptor) == 80);

struct TextureViewDescriptor {
    const Chained* next = nullptr;
    StringView label = {};
    TextureFormat format = {};
    ViewShape dimension = {};
    std::uint32_t base_mip_level = 0;
    // By default a view runs from its base mip to the last one, and likewise for the layers below.
    std::uint32_t mip_level_count = undefined;
    std::uint32_t base_array_layer = 0;
    std::uint32_t array_layer_count = undefined;
    TextureAspect aspect = TextureAspect::All;
    TextureUsage usage = {};  // none: as the texture's
};
static_assert(sizeof(TextureViewDescriptor) == 64);

struct SamplerDescriptor {
    const Chained* next = nullptr;
    StringView label = {};
    AddressMode address_mode_u = {};
    AddressMode address_mode_v = {};
    AddressMode address_mode_w = {};
    Filter mag_filter = {};
    Filter min_filter = {};
    Filter mipmap_filter = {};
    float lod_min_clamp = 0;
    // High enough to leave every mip in reach, as a 32-bit side is down to 1 after at most 31
    // halvings.
    float lod_max_clamp = 32;
    Compare compare = {};
    // Two bytes wide, unlike its neighbours. The fields end at 62 and padding brings the structure
    // to 64.
    std::uint16_t max_anisotropy = 1;
};
static_assert(sizeof(SamplerDescriptor) == 64);

// ---- Shaders, bindings, pipelines

struct ShaderSourceWgsl {
    // Must stay the first member. The module descriptor's chain pointer is aimed at it, and the
    // type tells the library that WGSL text follows.
    Chained chain{.next = nullptr, .type = 2};
    StringView code = {};
};
struct ShaderModuleDescriptor {
    const Chained* next = nullptr;
    StringView label = {};
};
static_assert(sizeof(ShaderSourceWgsl) == 32 && sizeof(ShaderModuleDescriptor) == 24);

// In each of the four kinds, a type of 0 means that the binding is not of that kind.
enum class BufferBindingType : std::uint32_t { NotUsed = 0, Uniform = 2 };
enum class SamplerBindingType : std::uint32_t { NotUsed = 0, Filtering = 2, NonFiltering = 3 };

struct BufferBindingLayout {
    const Chained* next = nullptr;
    BufferBindingType type = {};
    Bool has_dynamic_offset = 0;
    // Zero states no minimum, which puts off the check of the bound size until the binding is used
    // in a draw.
    std::uint64_t min_binding_size = 0;
};
struct SamplerBindingLayout {
    const Chained* next = nullptr;
    SamplerBindingType type = {};
};
struct TextureBindingLayout {
    const Chained* next = nullptr;
    SampleType sample_type = {};
    ViewShape view_dimension = {};
    Bool multisampled = 0;
};
// Plain integers at 0 mark this kind as not used; the structure still has to be here to give the
// entry its full size.
struct StorageTextureBindingLayout {
    const Chained* next = nullptr;
    std::uint32_t access = 0;
    std::uint32_t format = 0;
    std::uint32_t view_dimension = 0;
};
// Describes one binding slot. All four kinds lie side by side rather than in a union, so a user
// sets the type in one of them and the zeros of the other three rule those out.
struct BindGroupLayoutEntry {
    const Chained* next = nullptr;
    std::uint32_t binding = 0;
    ShaderStages visibility = {};
    std::uint32_t binding_array_size = 0;
    BufferBindingLayout buffer = {};
    SamplerBindingLayout sampler = {};
    TextureBindingLayout texture = {};
    StorageTextureBindingLayout storage_texture = {};
};
// The fixed part takes 32 bytes, as the visibility flags are 64 bits wide and aligned to 8; the
// four kinds add 24 + 16 + 24 + 24.
static_assert(sizeof(BindGroupLayoutEntry) == 120);

struct BindGroupLayoutDescriptor {
    const Chained* next = nullptr;
    StringView label = {};
    std::size_t entry_count = 0;
    const BindGroupLayoutEntry* entries = nullptr;
};
static_assert(sizeof(BindGroupLayoutDescriptor) == 40);

// Puts one resource into a slot: a buffer with its range, a sampler or a texture view, with the
// other pointers left null.
struct BindGroupEntry {
    const Chained* next = nullptr;
    std::uint32_t binding = 0;
    native::Buffer* buffer = nullptr;
    std::uint64_t offset = 0;
    // By default the binding reaches from the offset to the end of the buffer.
    std::uint64_t size = whole_size;
    native::Sampler* sampler = nullptr;
    native::TextureView* texture_view = nullptr;
};
static_assert(sizeof(BindGroupEntry) == 56);

struct BindGroupDescriptor {
    const Chained* next = nullptr;
    StringView label = {};
    // The entries have to agree with this layout in binding numbers and kinds.
    native::BindGroupLayout* layout = nullptr;
    std::size_t entry_count = 0;
    const BindGroupEntry* entries = nullptr;
};
static_assert(sizeof(BindGroupDescriptor) == 48);

struct PipelineLayoutDescriptor {
    const Chained* next = nullptr;
    StringView label = {};
    std::size_t bind_group_layout_count = 0;
    // The position in this array is the group number that shaders use, so reordering the layouts
    // changes what they see.
    native::BindGroupLayout* const* bind_group_layouts = nullptr;
    std::uint32_t immediate_size = 0;
};
static_assert(sizeof(PipelineLayoutDescriptor) == 48);

struct ConstantEntry {
    const Chained* next = nullptr;
    StringView key = {};
    // A double for every constant, whatever its type in the shader; the library converts it.
    double value = 0;
};
static_assert(sizeof(ConstantEntry) == 32);

struct VertexAttribute {
    const Chained* next = nullptr;
    VertexFormat format = {};
    // Counted in bytes from the start of the element, not of the buffer.
    std::uint64_t offset = 0;
    std::uint32_t shader_location = 0;
};
// Vertex moves on to the next element with every vertex, Instance with every instance, so all
// vertices of one instance read the same element.
enum class StepMode : std::uint32_t { Vertex = 1, Instance = 2 };
struct VertexBufferLayout {
    const Chained* next = nullptr;
    StepMode step_mode = StepMode::Vertex;
    std::uint64_t array_stride = 0;
    std::size_t attribute_count = 0;
    const VertexAttribute* attributes = nullptr;
};
static_assert(sizeof(VertexAttribute) == 32 && sizeof(VertexBufferLayout) == 40);

struct VertexState {
    const Chained* next = nullptr;
    native::ShaderModule* module = nullptr;
    StringView entry_point = {};
    std::size_t constant_count = 0;
    const ConstantEntry* constants = nullptr;
    std::size_t buffer_count = 0;
    // The position in this array is the slot at which a vertex buffer is set while drawing.
    const VertexBufferLayout* buffers = nullptr;
};
static_assert(sizeof(VertexState) == 64);

struct PrimitiveState {
    const Chained* next = nullptr;
    Topology topology = {};
    // Matters for strips drawn with indices, where it tells which index value restarts the strip.
    IndexFormat strip_index_format = {};
    FrontFace front_face = {};
    CullMode cull_mode = {};
    Bool unclipped_depth = 0;
};
static_assert(sizeof(PrimitiveState) == 32);

// The defaults let every fragment pass and keep the stored value, so a pipeline that ignores the
// stencil can leave both faces alone.
struct StencilFaceState {
    Compare compare = Compare::Always;
    std::uint32_t fail_operation = 1;  // keep
    std::uint32_t depth_fail_operation = 1;
    std::uint32_t pass_operation = 1;
};
struct DepthStencilState {
    const Chained* next = nullptr;
    TextureFormat format = {};
    Bool depth_write_enabled = 0;
    Compare depth_compare = {};
    StencilFaceState stencil_front = {};
    StencilFaceState stencil_back = {};
    // With both masks at 0 no stencil bits are compared or written, whatever the operations above
    // say.
    std::uint32_t stencil_read_mask = 0;
    std::uint32_t stencil_write_mask = 0;
    std::int32_t depth_bias = 0;
    float depth_bias_slope_scale = 0;
    float depth_bias_clamp = 0;
};
static_assert(sizeof(DepthStencilState) == 72);

struct MultisampleState {
    const Chained* next = nullptr;
    std::uint32_t count = 1;
    // One bit for each sample, all of them on. It merely looks like the "undefined" mark used
    // elsewhere.
    std::uint32_t mask = 0xffffffff;
    Bool alpha_to_coverage_enabled = 0;
};

// The result is the source times its factor, combined by the operation with the target times its
// factor. Ordinary transparency takes the source's alpha and one minus it: at 0.25, a quarter of
// the new colour and three quarters of the old.
struct BlendComponent {
    BlendOperation operation = {};
    BlendFactor source_factor = {};
    BlendFactor target_factor = {};
};
struct BlendState {
    BlendComponent color = {};
    BlendComponent alpha = {};
};
struct ColorTargetState {
    const Chained* next = nullptr;
    TextureFormat format = {};
    // Null switches blending off, so the new colour replaces the old.
    const BlendState* blend = nullptr;
    Channels write_mask = {};
};
struct FragmentState {
    const Chained* next = nullptr;
    native::ShaderModule* module = nullptr;
    StringView entry_point = {};
    std::size_t constant_count = 0;
    const ConstantEntry* constants = nullptr;
    std::size_t target_count = 0;
    const ColorTargetState* targets = nullptr;
};
static_assert(sizeof(BlendState) == 24 && sizeof(ColorTargetState) == 32 && sizeof(FragmentState) == 64);

struct RenderPipelineDescriptor {
    const Chained* next = nullptr;
    StringView label = {};
    native::PipelineLayout* layout = nullptr;
    VertexState vertex = {};
    PrimitiveState primitive = {};
    // Null for a pipeline used in passes without a depth attachment.
    const DepthStencilState* depth_stencil = nullptr;
    MultisampleState multisample = {};
    // Null for a pipeline that writes depth but no colours. The state and the targets it points at
    // must live until the pipeline is created.
    const FragmentState* fragment = nullptr;
};
// 32 bytes up to the layout, then 64 + 32 + 8 + 24 + 8, where the multisample state has 4 bytes of
// padding at its end.
static_assert(sizeof(RenderPipelineDescriptor) == 168);

// ---- Commands

struct CommandEncoderDescriptor {
    const Chained* next = nullptr;
    StringView label = {};
};

// Undefined is meant for a part that the attachment does not have, such as the stencil of a pure
// depth format.
enum class LoadOperation : std::uint32_t { Undefined = 0, Load = 1, Clear = 2 };
enum class StoreOperation : std::uint32_t { Undefined = 0, Store = 1 };

struct RenderPassColorAttachment {
    const Chained* next = nullptr;
    native::TextureView* view = nullptr;
    // Has to stay undefined unless the view is of a volume; 0 would name the first slice and be
    // refused for a flat view.
    std::uint32_t depth_slice = undefined;
    native::TextureView* resolve_target = nullptr;
    LoadOperation load = LoadOperation::Load;
    StoreOperation store = StoreOperation::Store;
    // Taken into account when load is Clear, and ignored otherwise.
    Color clear_value = {};
};
static_assert(sizeof(RenderPassColorAttachment) == 72);

struct RenderPassDepthStencilAttachment {
    const Chained* next = nullptr;
    native::TextureView* view = nullptr;
    LoadOperation depth_load = LoadOperation::Load;
    StoreOperation depth_store = StoreOperation::Store;
    float depth_clear_value = 0;
    Bool depth_read_only = 0;
    // Left undefined because a format without stencil must not state these operations. One that
    // has stencil needs both set.
    LoadOperation stencil_load = LoadOperation::Undefined;
    StoreOperation stencil_store = StoreOperation::Undefined;
    std::uint32_t stencil_clear_value = 0;
    Bool stencil_read_only = 0;
};
static_assert(sizeof(RenderPassDepthStencilAttachment) == 48);

struct RenderPassDescriptor {
    const Chained* next = nullptr;
    StringView label = {};
    std::size_t color_attachment_count = 0;
    const RenderPassColorAttachment* color_attachments = nullptr;
    const RenderPassDepthStencilAttachment* depth_stencil_attachment = nullptr;
    // This and the next pointer go untyped and stay null; they are here so that the structure has
    // the size the library reads.
    void* occlusion_query_set = nullptr;
    const void* timestamp_writes = nullptr;
};
static_assert(sizeof(RenderPassDescriptor) == 64);

struct TexelCopyBufferLayout {
    std::uint64_t offset = 0;
    // Both this and the next field count in rows of blocks, so for a compressed format one row
    // covers four rows of texels.
    std::uint32_t bytes_per_row = 0;
    std::uint32_t rows_per_image = 0;
};
struct TexelCopyBufferInfo {
    TexelCopyBufferLayout layout = {};
    native::Buffer* buffer = nullptr;
};
struct TexelCopyTextureInfo {
    native::Texture* texture = nullptr;
    std::uint32_t mip_level = 0;
    Origin origin = {};
    std::uint32_t aspect = 1;
};
// The texture side ends at 28 bytes and is padded to 32 for its pointer.
static_assert(sizeof(TexelCopyBufferInfo) == 24 && sizeof(TexelCopyTextureInfo) == 32);

// ---- Surfaces

struct SurfaceDescriptor {
    const Chained* next = nullptr;
    StringView label = {};
};
// The surface descriptor's chain pointer leads to this or one of the next two, and the type in the
// link says which window system the handles belong to.
struct SurfaceSourceWindows {
    Chained chain{.next = nullptr, .type = 5};
    void* instance = nullptr;
    void* window = nullptr;
};
struct SurfaceSourceX11 {
    Chained chain{.next = nullptr, .type = 6};
    void* display = nullptr;
    // X11 names windows by number, so this is an integer and not a pointer like the handles around
    // it.
    std::uint64_t window = 0;
};
struct SurfaceSourceWayland {
    Chained chain{.next = nullptr, .type = 7};
    void* display = nullptr;
    void* surface = nullptr;
};
static_assert(sizeof(SurfaceSourceWindows) == 32 && sizeof(SurfaceSourceX11) == 32);

// Filled by the library as three lists, each a count and a pointer. The lists are not owned here,
// so what is needed later must be copied out.
struct SurfaceCapabilities {
    void* next = nullptr;
    TextureUsage usages = {};
    std::size_t format_count = 0;
    const TextureFormat* formats = nullptr;
    std::size_t present_mode_count = 0;
    const PresentMode* present_modes = nullptr;
    std::size_t alpha_mode_count = 0;
    const AlphaMode* alpha_modes = nullptr;
};
static_assert(sizeof(SurfaceCapabilities) == 64);

struct SurfaceConfiguration {
    const Chained* next = nullptr;
    native::Device* device = nullptr;
    TextureFormat format = {};
    TextureUsage usage = {};
    // Width and height have no usable defaults: WebGPU refuses to configure a surface with either
    // at 0.
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::size_t view_format_count = 0;
    const TextureFormat* view_formats = nullptr;
    AlphaMode alpha_mode = {};
    PresentMode present_mode = {};
};
static_assert(sizeof(SurfaceConfiguration) == 64);

struct SurfaceTexture {
    void* next = nullptr;
    native::Texture* texture = nullptr;
    // To be looked at before the texture is used, since getting one can fail, for instance when
    // the window has changed size.
    std::uint32_t status = 0;
};
static_assert(sizeof(SurfaceTexture) == 24);

}  // namespace qv_gpu::abi
