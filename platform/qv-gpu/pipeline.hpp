#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "qv-gpu/handle.hpp"
#include "qv-gpu/resources.hpp"

namespace qv_gpu {

using ShaderModule = Handle<native::ShaderModule>;
using BindGroupLayout = Handle<native::BindGroupLayout>;
using BindGroup = Handle<native::BindGroup>;
using PipelineLayout = Handle<native::PipelineLayout>;

// ---- What shaders are given: layouts and groups of bindings

enum class ShaderStages : std::uint64_t { None = 0, Vertex = 1, Fragment = 2, Both = 3 };
void is_flags(ShaderStages);

enum class SampleType : std::uint32_t { Float = 2, UnfilterableFloat = 3, Depth = 4 };

struct UniformSlot {
    std::uint64_t size = 0;       // bytes that the shader reads; 0: looked at again with every draw
    bool offset_by_draw = false;  // the group's place in the buffer is moved by RenderPass::set_bind_group
};
struct SamplerSlot {
    bool filters = true;  // false for samplers that go with unfilterable textures: all filters nearest
};
struct TextureSlot {
    SampleType type = SampleType::Float;
    ViewShape shape = ViewShape::Flat;
};

struct BindingSlot {
    std::uint32_t binding = 0;  // the number in @binding(…)
    ShaderStages visible_to = ShaderStages::Both;
    std::variant<UniformSlot, SamplerSlot, TextureSlot> kind = {};
};

struct Binding {
    std::uint32_t binding = 0;
    std::variant<const Buffer*, BufferRange, const Sampler*, const TextureView*> resource = {};
};

// ---- Render pipelines

enum class VertexFormat : std::uint32_t {
    Unorm8x4 = 9,
    Unorm16x2 = 20,
    Unorm16x4 = 21,
    Snorm16x2 = 23,
    Snorm16x4 = 24,
    Float16x2 = 26,
    Float16x4 = 27,
    Float32 = 28,
    Float32x2 = 29,
    Float32x3 = 30,
    Float32x4 = 31,
    Unorm8x4Bgra = 41,
};

struct VertexAttribute {
    std::uint32_t location = 0;  // the number in @location(…)
    VertexFormat format = VertexFormat::Float32x3;
    std::uint64_t offset = 0;  // bytes from the start of the vertex
};

struct VertexLayout {
    std::uint64_t stride = 0;   // bytes from one vertex to the next
    bool per_instance = false;  // the buffer advances with the instance, not with the vertex
    std::vector<VertexAttribute> attributes = {};
};

// A value for one of the module's `override` declarations. Booleans are 0 and 1.
struct OverrideConstant {
    std::string name = {};
    double value = 0.0;
};

struct ShaderEntry {
    const ShaderModule* module = nullptr;
    std::string_view function = {};  // may be left out where the module has one entry point for the stage
    std::vector<OverrideConstant> constants = {};
};

enum class Topology : std::uint32_t { PointList = 1, LineList = 2, LineStrip = 3, TriangleList = 4, TriangleStrip = 5 };
enum class FrontFace : std::uint32_t { CounterClockwise = 1, Clockwise = 2 };
enum class CullMode : std::uint32_t { None = 1, Front = 2, Back = 3 };
enum class IndexFormat : std::uint32_t { Uint16 = 1, Uint32 = 2 };

enum class Compare : std::uint32_t {
    Never = 1,
    Less = 2,
    Equal = 3,
    LessEqual = 4,
    Greater = 5,
    NotEqual = 6,
    GreaterEqual = 7,
    Always = 8,
};

struct DepthState {
    TextureFormat format = TextureFormat::Depth32Float;
    Compare compare = Compare::LessEqual;
    bool write = true;
    std::int32_t bias = 0;  // in the smallest steps of the format
    float bias_slope_scale = 0.0f;
    float bias_clamp = 0.0f;
};

enum class BlendFactor : std::uint32_t {
    Zero = 1,
    One = 2,
    Source = 3,
    OneMinusSource = 4,
    SourceAlpha = 5,
    OneMinusSourceAlpha = 6,
    Target = 7,
    OneMinusTarget = 8,
    TargetAlpha = 9,
    OneMinusTargetAlpha = 10,
    SourceAlphaSaturated = 11,
    Constant = 12,  // RenderPass::set_blend_constant
    OneMinusConstant = 13,
};
enum class BlendOperation : std::uint32_t { Add = 1, Subtract = 2, ReverseSubtract = 3, Min = 4, Max = 5 };

// new = operation(source * source_factor, target * target_factor)
struct BlendEquation {
    BlendFactor source = BlendFactor::One;
    BlendFactor target = BlendFactor::Zero;
    BlendOperation operation = BlendOperation::Add;
    bool operator==(const BlendEquation&) const = default;
};
struct Blend {
    BlendEquation color = {};
    BlendEquation alpha = {};
    bool operator==(const Blend&) const = default;
};

enum class Channels : std::uint64_t { None = 0, Red = 1, Green = 2, Blue = 4, Alpha = 8, Rgb = 7, All = 15 };
void is_flags(Channels);

struct ColorTargetState {
    TextureFormat format = TextureFormat::Rgba8Unorm;
    std::optional<Blend> blend = {};  // none: the new colour replaces the old one
    Channels write = Channels::All;
};

struct RenderPipelineDescription {
    std::string_view label = {};
    const PipelineLayout* layout = nullptr;  // none: derived from the shaders; ask the pipeline for its group layouts
    ShaderEntry vertex = {};
    std::vector<VertexLayout> vertex_buffers = {};
    Topology topology = Topology::TriangleList;
    std::optional<IndexFormat> strip_index_format = {};  // needed only for indexed strips
    FrontFace front_face = FrontFace::CounterClockwise;
    CullMode cull = CullMode::None;
    std::optional<DepthState> depth = {};
    std::optional<ShaderEntry> fragment = {};  // none: only depth is drawn
    std::vector<ColorTargetState> targets = {};
};

class RenderPipeline : public Handle<native::RenderPipeline> {
public:
    using Handle::Handle;

    // For groups of a pipeline whose layout was derived from its shaders. Such groups fit this pipeline only.
    BindGroupLayout bind_group_layout(std::uint32_t group) const;
};

}  // namespace qv_gpu
