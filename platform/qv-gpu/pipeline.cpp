/*
 * Translates descriptions of shaders, bindings and render pipelines into WebGPU descriptors, and
 * wraps the objects the library returns in handles. The descriptors hold only pointers to arrays
 * and nested structs, so each method keeps these in local variables until its create call has
 * returned. Bind group layouts come first; bind groups and pipeline layouts refer to them, and a
 * pipeline refers to a pipeline layout or has one derived. Shader modules and render pipelines can
 * be checked on the spot with an error scope around the call, while the methods for bindings
 * return a handle and no error.
 */
#include "qv-gpu/pipeline.hpp"

#include "qv-gpu/device.hpp"
#include "qv-gpu/webgpu_calls.hpp"

namespace qv_gpu {
namespace {

// Visits a variant with one function for each alternative.
template <class... Functions>
struct Cases : Functions... {
    using Functions::operator()...;
};

// Puts the object's kind and label before the library's text: kind "shader", label "sky" and text
// "bad type" give: shader "sky": bad type.
Error labelled(std::string_view kind, std::string_view label, const Error& error) {
    return {std::string(kind) + " \"" + std::string(label) + "\": " + error.text};
}

// An omitted name gives a default-constructed view, not one made from the empty name. Otherwise
// the result refers to the characters behind entry.function, which must outlive the create call.
abi::StringView entry_point(const ShaderEntry& entry) {
    return entry.function.empty() ? abi::StringView{} : abi::StringView{entry.function};
}

// The keys are views of the names inside `entry`, not copies, so the result may be used only while
// `entry` lives and its constants stay unchanged.
std::vector<abi::ConstantEntry> constants_of(const ShaderEntry& entry) {
    std::vector<abi::ConstantEntry> constants;
    for (const OverrideConstant& constant : entry.constants) {
        constants.push_back({.key = std::string_view(constant.name), .value = constant.value});
    }
    return constants;
}

// Null stands for "no module", which is what a default ShaderEntry yields.
native::ShaderModule* module_of(const ShaderEntry& entry) {
    return entry.module ? entry.module->get() : nullptr;
}

abi::BlendComponent blend_component(const BlendEquation& equation) {
    return {.operation = equation.operation, .source_factor = equation.source, .target_factor = equation.target};
}

// Sets no stencil members, so these keep the defaults of abi::DepthStencilState.
abi::DepthStencilState depth_stencil_state(const DepthState& depth) {
    return {.format = depth.format,
            .depth_write_enabled = depth.write,
            .depth_compare = depth.compare,
            .depth_bias = depth.bias,
            .depth_bias_slope_scale = depth.bias_slope_scale,
            .depth_bias_clamp = depth.bias_clamp};
}

}  // namespace

std::expected<ShaderModule, Error> Device::create_shader_module(std::string_view label, std::string_view wgsl,
                                                                Check check) const {
    // The scope has to be open before the library is called, or it would miss the error. Without
    // Check::Now it stays empty, and the module is returned whatever the library thought of the
    // source.
    std::optional<ErrorScope> scope;
    if (check == Check::Now) scope.emplace(*this);
    // The WGSL text travels in a chained struct that the descriptor only points to, so `source`
    // must be a named variable that lives through the call.
    const abi::ShaderSourceWgsl source{.code = wgsl};
    const abi::ShaderModuleDescriptor descriptor{.next = &source.chain, .label = label};
    ShaderModule module(abi::wgpuDeviceCreateShaderModule(get(), &descriptor));
    if (const auto error = scope ? scope->close() : std::nullopt) {
        return std::unexpected(labelled("shader", label, *error));
    }
    return module;
}

// ---- Bindings

BindGroupLayout Device::create_bind_group_layout(std::string_view label, const std::vector<BindingSlot>& slots) const {
    std::vector<abi::BindGroupLayoutEntry> entries;
    for (const BindingSlot& slot : slots) {
        abi::BindGroupLayoutEntry& entry = entries.emplace_back();
        entry.binding = slot.binding;
        entry.visibility = slot.visible_to;
        // Only the member that fits the slot's kind is filled in. The others keep their defaults,
        // and that is how WebGPU tells a buffer, a sampler and a texture binding apart.
        std::visit(Cases{[&](const UniformSlot& uniform) {
                             entry.buffer.type = abi::BufferBindingType::Uniform;
                             entry.buffer.has_dynamic_offset = uniform.offset_by_draw;
                             entry.buffer.min_binding_size = uniform.size;
                         },
                         [&](const SamplerSlot& sampler) {
                             entry.sampler.type = sampler.filters ? abi::SamplerBindingType::Filtering
                                                                  : abi::SamplerBindingType::NonFiltering;
                         },
                         [&](const TextureSlot& texture) {
                             entry.texture.sample_type = texture.type;
                             entry.texture.view_dimension = texture.shape;
                         }},
                   slot.kind);
    }
    // The pointer is taken after the loop because emplace_back may move the entries while the
    // vector grows.
    const abi::BindGroupLayoutDescriptor descriptor{
        .label = label, .entry_count = entries.size(), .entries = entries.data()};
    return BindGroupLayout(abi::wgpuDeviceCreateBindGroupLayout(get(), &descriptor));
}

// Bindings are matched to the slots of `layout` by number, not by their order in the vector. Each
// resource pointer is dereferenced here, so none may be null; a default Binding holds a null
// Buffer pointer and needs its resource set first.
BindGroup Device::create_bind_group(std::string_view label, const BindGroupLayout& layout,
                                    const std::vector<Binding>& bindings) const {
    std::vector<abi::BindGroupEntry> entries;
    for (const Binding& binding : bindings) {
        abi::BindGroupEntry& entry = entries.emplace_back();
        entry.binding = binding.binding;
        std::visit(Cases{[&](const Buffer* buffer) { entry.buffer = buffer->get(); },
                         [&](const BufferRange& range) {
                             entry.buffer = range.buffer->get();
                             entry.offset = range.offset;
                             // Size 0 leaves the entry's default size, which reaches to the
                             // buffer's end. Offset 256 with size 64 binds bytes 256 to 319.
                             if (range.size != 0) entry.size = range.size;
                         },
                         [&](const Sampler* sampler) { entry.sampler = sampler->get(); },
                         [&](const TextureView* view) { entry.texture_view = view->get(); }},
                   binding.resource);
    }
    const abi::BindGroupDescriptor descriptor{
        .label = label, .layout = layout.get(), .entry_count = entries.size(), .entries = entries.data()};
    return BindGroup(abi::wgpuDeviceCreateBindGroup(get(), &descriptor));
}

PipelineLayout Device::create_pipeline_layout(std::string_view label,
                                              const std::vector<const BindGroupLayout*>& groups) const {
    // The position in `groups` becomes the group number: the first layout serves @group(0), the
    // second @group(1). The pointers must not be null.
    std::vector<native::BindGroupLayout*> layouts;
    for (const BindGroupLayout* group : groups) layouts.push_back(group->get());
    const abi::PipelineLayoutDescriptor descriptor{
        .label = label, .bind_group_layout_count = layouts.size(), .bind_group_layouts = layouts.data()};
    return PipelineLayout(abi::wgpuDeviceCreatePipelineLayout(get(), &descriptor));
}

// ---- Render pipelines

std::expected<RenderPipeline, Error> Device::create_render_pipeline(const RenderPipelineDescription& wanted,
                                                                    Check check) const {
    // The buffer layouts point at the elements of these inner lists. When the outer vector grows,
    // the inner vectors are moved and their elements stay where they are, so no reserve is needed;
    // but data() may be taken only once a list is complete.
    std::vector<std::vector<abi::VertexAttribute>> attributes;  // of each vertex buffer
    std::vector<abi::VertexBufferLayout> buffers;
    for (const VertexLayout& layout : wanted.vertex_buffers) {
        auto& list = attributes.emplace_back();
        for (const VertexAttribute& attribute : layout.attributes) {
            list.push_back(
                {.format = attribute.format, .offset = attribute.offset, .shader_location = attribute.location});
        }
        buffers.push_back({.step_mode = layout.per_instance ? abi::StepMode::Instance : abi::StepMode::Vertex,
                           .array_stride = layout.stride,
                           .attribute_count = list.size(),
                           .attributes = list.data()});
    }

    // Each target adds at most one blend state, so room for targets.size() is enough: of three
    // targets with two blending, two places are used. Without the reserve, a later push_back could
    // move the states and leave earlier targets with dangling pointers.
    std::vector<abi::BlendState> blends;
    blends.reserve(wanted.targets.size());  // the targets point into it
    std::vector<abi::ColorTargetState> targets;
    for (const ColorTargetState& target : wanted.targets) {
        auto& state = targets.emplace_back(abi::ColorTargetState{.format = target.format, .write_mask = target.write});
        if (target.blend) {
            blends.push_back(
                {.color = blend_component(target.blend->color), .alpha = blend_component(target.blend->alpha)});
            state.blend = &blends.back();
        }
    }

    // A named copy, because the constants' keys refer to its strings until the pipeline is
    // created. With no fragment stage it is a default entry, whose state is built all the same but
    // not handed over.
    const ShaderEntry fragment_entry = wanted.fragment.value_or(ShaderEntry{});
    const auto vertex_constants = constants_of(wanted.vertex);
    const auto fragment_constants = constants_of(fragment_entry);
    // The colour targets are part of the fragment state, so they reach the library only if there
    // is a fragment entry.
    const abi::FragmentState fragment{.module = module_of(fragment_entry),
                                      .entry_point = entry_point(fragment_entry),
                                      .constant_count = fragment_constants.size(),
                                      .constants = fragment_constants.data(),
                                      .target_count = targets.size(),
                                      .targets = targets.data()};
    // Built from defaults when no depth is wanted; the descriptor then gets a null pointer instead
    // of its address.
    const abi::DepthStencilState depth_stencil = depth_stencil_state(wanted.depth.value_or(DepthState{}));
    // A null layout asks the library to derive one from the shaders. IndexFormat{} is 0, which is
    // neither Uint16 (1) nor Uint32 (2) and so means that no strip format is set.
    const abi::RenderPipelineDescriptor descriptor{
        .label = wanted.label,
        .layout = wanted.layout ? wanted.layout->get() : nullptr,
        .vertex = {.module = module_of(wanted.vertex),
                   .entry_point = entry_point(wanted.vertex),
                   .constant_count = vertex_constants.size(),
                   .constants = vertex_constants.data(),
                   .buffer_count = buffers.size(),
                   .buffers = buffers.data()},
        .primitive = {.topology = wanted.topology,
                      .strip_index_format = wanted.strip_index_format.value_or(IndexFormat{}),
                      .front_face = wanted.front_face,
                      .cull_mode = wanted.cull},
        .depth_stencil = wanted.depth ? &depth_stencil : nullptr,
        .fragment = wanted.fragment ? &fragment : nullptr};

    // Opened only now, so that it covers the create call and nothing before it.
    std::optional<ErrorScope> scope;
    if (check == Check::Now) scope.emplace(*this);
    RenderPipeline pipeline(abi::wgpuDeviceCreateRenderPipeline(get(), &descriptor));
    if (const auto error = scope ? scope->close() : std::nullopt) {
        return std::unexpected(labelled("pipeline", wanted.label, *error));
    }
    return pipeline;
}

// Gives the layout to pass to Device::create_bind_group when the pipeline was made without a
// layout of its own.
BindGroupLayout RenderPipeline::bind_group_layout(std::uint32_t group) const {
    return BindGroupLayout(abi::wgpuRenderPipelineGetBindGroupLayout(get(), group));
}

}  // namespace qv_gpu
