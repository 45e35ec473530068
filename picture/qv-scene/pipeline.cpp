/*
 * Turns shader bytecode into shader modules, and modules with a pass and a vertex input into
 * render pipelines. PipelineCache::pipeline is the way in: it looks the request up by key, and on
 * a miss builds in a fixed order, from the pass state to the vertex shader, the pixel shader, the
 * texture layout and the GPU pipeline. The steps pass errors on as values. Modules, layouts and
 * pipelines are kept in maps that take no lock, so threads that share a cache have to take turns.
 * Times and the unchecked switch belong to the calling thread, while the clock is shared.
 */
#include "qv-scene/pipeline.hpp"

#include <algorithm>
#include <functional>
#include <utility>

#include "qv-base/hashes.hpp"
#include "qv-materials/render_state.hpp"

namespace qv_scene {
namespace {

using qv_gpu::TextureFormat;
using qv_shader::SamplerKind;

constexpr std::uint32_t vector_size = 16;  // bytes
// 256 bytes, and 128 for the booleans below. The bind group layouts and the buffers of unset
// constants both use these sizes, so the two stay in step.
constexpr std::uint32_t integers_size = 16 * vector_size;
constexpr std::uint32_t booleans_size = 8 * vector_size;

// The search goes on behind the inserted text, so a replacement that contains `from` is not
// replaced again. `from` must not be empty: an empty text is found everywhere and the loop would
// not end.
void replace_all(std::string& text, std::string_view from, std::string_view to) {
    for (std::size_t at = text.find(from); at != std::string::npos; at = text.find(from, at + to.size())) {
        text.replace(at, from.size(), to);
    }
}

// Shadow passes get no target and return before the pixel shader's outputs are looked at. The
// other passes get one or three targets of one format, and the same blending goes to each of them.
std::vector<qv_gpu::ColorTargetState> targets_of(const PipelineDescription& wanted) {
    const auto same = [](std::size_t count, TextureFormat format) {
        return std::vector<qv_gpu::ColorTargetState>(count, {.format = format});
    };
    std::vector<qv_gpu::ColorTargetState> targets;
    switch (wanted.pass) {
        case Pass::ShadowOpaque:
        case Pass::ShadowAlphaTest:
            return {};
        case Pass::Alpha:
        case Pass::Corona:
        case Pass::OpaqueReflection:
        case Pass::AlphaTestReflection:
            targets = same(1, TextureFormat::Rgba16Float);
            break;
        default:
            // This goes by the numeric order of the passes: those before Alpha draw into three
            // targets, the others that get here into one. A new pass therefore gets its number of
            // targets from its place in the enumeration, unless it has a case above.
            targets = same(wanted.pass.order() < Pass::Alpha ? 3 : 1, TextureFormat::Rgba8Unorm);
    }
    for (std::size_t i = 0; i < targets.size(); ++i) {
        // WebGPU refuses a pipeline that may write to a target for which the pixel shader has no
        // output, so the write mask has to know whether there is one.
        const bool is_written = std::ranges::count(wanted.pixel.info().color_outputs, i) > 0;
        targets[i].write = wanted.state.write_mask(i, is_written);
        if (wanted.state.blend) targets[i].blend = wanted.state.blend->to_gpu();
    }
    return targets;
}

qv_gpu::DepthState depth_of(const PassState& state) {
    const DepthBias bias = state.bias();
    // Values from 1 to 7 are cast as they are, so qv_gpu::Compare has to number its comparisons
    // like the state does. With the test off, or with 0 or 8, the comparison becomes Always.
    // Writing depth also needs the test: depth_write alone changes nothing.
    const bool compares = state.depth_test && state.depth_compare >= 1 && state.depth_compare <= 7;
    return {.format = TextureFormat::Depth24PlusStencil8,
            .compare = compares ? static_cast<qv_gpu::Compare>(state.depth_compare) : qv_gpu::Compare::Always,
            .write = state.depth_test && state.depth_write,
            .bias = bias.constant,
            .bias_slope_scale = bias.slope_scale,
            .bias_clamp = bias.clamp};
}

// pipeline::create declares clockwise triangles to be the front, so culling the clockwise ones
// means culling the front. Values other than 1 and 2, 0 included, cull the back.
qv_gpu::CullMode cull_of(const PassState& state) {
    constexpr std::uint32_t nothing = 1, clockwise = 2;
    if (state.cull == nothing) return qv_gpu::CullMode::None;
    return state.cull == clockwise ? qv_gpu::CullMode::Front : qv_gpu::CullMode::Back;
}

std::vector<qv_gpu::VertexLayout> vertex_buffers_of(const VertexInput& input) {
    std::vector<qv_gpu::VertexLayout> buffers = {{.stride = input.stride, .attributes = input.attributes}};
    if (input.absent.empty()) return buffers;
    // The inputs that are absent share this second buffer: with locations 3 and 5 absent it gets
    // two attributes. Stride and offset stay at their defaults, which have to be 0 for the one
    // vector to serve all vertices and locations. Without absent inputs there is no second buffer
    // in the layout.
    qv_gpu::VertexLayout& constant = buffers.emplace_back();
    for (const std::uint32_t location : input.absent) {
        constant.attributes.push_back({.location = location, .format = qv_gpu::VertexFormat::Float32x4});
    }
    return buffers;
}

}  // namespace

// ---- Shaders

bool Compiled::shapes_depth() const {
    return info().writes_depth || translated.wgsl.contains("discard");
}

std::string pipeline::pixel_source(std::string wgsl, std::optional<std::uint8_t> alpha_reference) {
    // Group 0 belongs to the vertex shader's constants, and the vertex module keeps its text as
    // translated. Without this step the pixel shader would read its constants from there instead
    // of from PipelineLayouts::pixel_group.
    replace_all(wgsl, "@group(0) @binding(", "@group(2) @binding(");
    // The text has to match exactly, with the space at its end. Inputs without the attribute are
    // interpolated at the centre of the pixel, WGSL's default.
    replace_all(wgsl, "@interpolate(perspective, centroid) ", "");
    if (!alpha_reference) return wgsl;
    // The translated entry point becomes a plain function, and a new fs_main calls it, so that
    // pipeline::create finds the same name either way. The wrapper relies on the translator's
    // names PsIn, PsOut and oc0. A reference of 128 becomes 128 / 255, about 0.502: alpha 0.5 is
    // discarded, and so is alpha equal to the reference. A reference of 0 is not the same as none,
    // as it still discards alpha 0.
    replace_all(wgsl, "@fragment fn fs_main(", "fn fs_inner(");
    return wgsl + "@fragment fn fs_main(a: PsIn) -> PsOut {\n  let o = fs_inner(a);\n  if (!(o.oc0.a > " +
           qv_shader::wgsl::float_lit(static_cast<float>(*alpha_reference) / 255) + ")) { discard; }\n  return o;\n}\n";
}

namespace {

// Parses, translates, then makes the module; the first step that fails ends it and names its
// stage. `source_of` has the last word on the text, which is how the pixel shader gets its changes
// while the vertex shader goes through as it is.
ShaderCache::Result build(const qv_gpu::Device& device, std::span<const std::uint8_t> bytecode,
                          const std::function<std::string(const qv_shader::Translated&)>& source_of) {
    using pipeline::add, pipeline::now, pipeline::Cost;
    const double start = now();
    const auto shader = qv_shader::parse::parse(bytecode);
    if (!shader) return std::unexpected(BuildError{BuildError::Stage::Parse, shader.error().text()});
    auto translated = qv_shader::wgsl::translate(*shader);
    if (!translated) return std::unexpected(BuildError{BuildError::Stage::Translate, translated.error()});

    // Reached only when parsing and translating went well, so failures there add no time. The time
    // of `source_of` counts towards the module, and a module that the device refuses is still
    // counted.
    const double translation_end = now();
    add(Cost::Translation, translation_end - start);
    auto module = device.create_shader_module(shader->pixel ? "pixel shader" : "vertex shader", source_of(*translated),
                                              pipeline::unchecked() ? qv_gpu::Check::Later : qv_gpu::Check::Now);
    add(Cost::Modules, now() - translation_end);
    add(Cost::ModuleCount, 1);
    if (!module) return std::unexpected(BuildError{BuildError::Stage::Gpu, module.error().text});
    return std::make_shared<const Compiled>(std::move(*translated), std::move(*module));
}

}  // namespace

ShaderCache::Result ShaderCache::vertex(const qv_gpu::Device& device, std::span<const std::uint8_t> bytecode) {
    const std::uint64_t key = qv_base::fnv1a_64(bytecode);
    if (const auto known = vertex_.find(key); known != vertex_.end()) return known->second;
    const Result built = build(device, bytecode, [](const auto& translated) { return translated.wgsl; });
    // Only successes are kept: a shader that failed is built again when it is next asked for.
    if (built) vertex_.emplace(key, *built);
    return built;
}

ShaderCache::Result ShaderCache::pixel(const qv_gpu::Device& device, std::span<const std::uint8_t> bytecode,
                                       std::optional<std::uint8_t> alpha_reference) {
    // The reference is part of the key because the alpha test is written into the module's text.
    // The same bytecode with no reference, with 0 and with 128 makes three modules.
    const std::pair key{qv_base::fnv1a_64(bytecode), alpha_reference};
    if (const auto known = pixel_.find(key); known != pixel_.end()) return known->second;
    const Result built = build(device, bytecode, [&](const auto& translated) {
        return pipeline::pixel_source(translated.wgsl, alpha_reference);
    });
    if (built) pixel_.emplace(key, *built);
    return built;
}

const std::expected<qv_shader::Shader, qv_shader::ParseError>& ShaderCache::parsed(
    std::span<const std::uint8_t> bytecode) {
    const std::uint64_t key = qv_base::fnv1a_64(bytecode);
    if (const auto known = parsed_.find(key); known != parsed_.end()) return known->second;
    // Failures are kept here as well, unlike in vertex() and pixel(). The returned reference stays
    // valid as the map grows, since std::map does not move its elements. build() does not use this
    // map and parses for itself.
    return parsed_.emplace(key, qv_shader::parse::parse(bytecode)).first->second;
}

VertexInput VertexInput::of(const qv_assets::model::Decl& decl, const qv_shader::Shader& vertex_shader) {
    namespace render_state = qv_materials::render_state;
    auto layout = render_state::vertex_layout(render_state::vertex_elements(decl), vertex_shader);
    VertexInput input = {.stride = decl.stride,
                         .problems = static_cast<std::uint32_t>(layout.missing.size()) + layout.unsupported};
    input.attributes = std::move(layout.attributes);
    // A pipeline needs an attribute for each input that its vertex shader declares, so those that
    // the layout left out are collected for the constant buffer. If the shader declares inputs 0,
    // 1 and 4 and the layout covers 0 and 1, `absent` becomes 4.
    for (const qv_shader::Decl& wanted : vertex_shader.decls) {
        const auto is_it = [&](const qv_gpu::VertexAttribute& a) { return a.location == wanted.reg; };
        if (wanted.file == qv_shader::File::Input && std::ranges::none_of(input.attributes, is_it)) {
            input.absent.push_back(wanted.reg);
        }
    }
    return input;
}

// ---- Layouts

PipelineLayouts::PipelineLayouts(const qv_gpu::Device& device) : device_(&device) {
    // Only binding 0 moves from draw to draw. It is 256 * 16 = 4096 bytes wide for vertex shaders
    // and 224 * 16 = 3584 for pixel shaders.
    const auto constants = [&](std::string_view label, qv_gpu::ShaderStages stage, std::uint32_t registers) {
        return device.create_bind_group_layout(
            label, {{0, stage, qv_gpu::UniformSlot{.size = registers * vector_size, .offset_by_draw = true}},
                    {1, stage, qv_gpu::UniformSlot{.size = integers_size}},
                    {2, stage, qv_gpu::UniformSlot{.size = booleans_size}}});
    };
    vertex_constants_ = constants("vertex constants", qv_gpu::ShaderStages::Vertex, vertex_registers);
    pixel_constants_ = constants("pixel constants", qv_gpu::ShaderStages::Fragment, pixel_registers);
    // No contents are given for this buffer and the next: WebGPU clears new buffers, so these
    // constants read as 0. Both stages bind the same two buffers.
    unset_integers_ =
        device.create_buffer({.label = "int consts", .usage = qv_gpu::BufferUsage::Uniform, .size = integers_size});
    unset_booleans_ =
        device.create_buffer({.label = "bool consts", .usage = qv_gpu::BufferUsage::Uniform, .size = booleans_size});
}

qv_gpu::BindGroup PipelineLayouts::bind_vertex_constants(const qv_gpu::Buffer& buffer) const {
    // The range starts at 0, and the offset given when the group is set is added to it. The buffer
    // therefore needs 4096 bytes from the largest offset in use, even if a shader reads fewer
    // registers.
    return device_->create_bind_group("vertex constants", vertex_constants_,
                                      {{0, qv_gpu::BufferRange{&buffer, 0, vertex_registers * vector_size}},
                                       {1, &unset_integers_},
                                       {2, &unset_booleans_}});
}

qv_gpu::BindGroup PipelineLayouts::bind_pixel_constants(const qv_gpu::Buffer& buffer) const {
    // As for the vertex constants, but 3584 bytes have to follow the largest offset.
    return device_->create_bind_group("pixel constants", pixel_constants_,
                                      {{0, qv_gpu::BufferRange{&buffer, 0, pixel_registers * vector_size}},
                                       {1, &unset_integers_},
                                       {2, &unset_booleans_}});
}

// Shader pairs whose slots are equal, in the same order, get the same object. Others may thus
// compare layouts by address, as Scene does when it shares bind groups. The unique_ptr keeps that
// address while the map grows.
const TextureLayout& PipelineLayouts::textures(const qv_shader::ShaderInfo& vertex, const qv_shader::ShaderInfo* pixel,
                                               std::span<const std::uint32_t> unfilterable) {
    std::vector<TextureLayout::Slot> slots;
    for (const auto* info : {&vertex, pixel}) {
        if (!info) continue;
        for (const qv_shader::SamplerBinding& sampler : info->samplers) {
            slots.push_back({.pixel = info == pixel,
                             .filterable = info != pixel || std::ranges::count(unfilterable, sampler.reg) == 0,
                             .kind = sampler.kind,
                             .reg = sampler.reg,
                             .texture_binding = sampler.texture_binding,
                             .sampler_binding = sampler.sampler_binding});
        }
    }
    // The first request puts a null pointer into the map, and the code below fills it through this
    // reference.
    std::unique_ptr<TextureLayout>& layout = textures_[{pixel != nullptr, slots}];
    if (layout) return *layout;

    std::vector<qv_gpu::BindingSlot> entries;
    for (const TextureLayout::Slot& slot : slots) {
        const auto stage = slot.pixel ? qv_gpu::ShaderStages::Fragment : qv_gpu::ShaderStages::Vertex;
        const auto shape = slot.kind == SamplerKind::Cube     ? qv_gpu::ViewShape::Cube
                           : slot.kind == SamplerKind::Volume ? qv_gpu::ViewShape::Volume
                                                              : qv_gpu::ViewShape::Flat;
        const auto type = slot.filterable ? qv_gpu::SampleType::Float : qv_gpu::SampleType::UnfilterableFloat;
        // Both stages put their bindings into this one group, so their binding numbers must not
        // clash: WebGPU refuses a layout with the same number twice.
        entries.push_back({slot.texture_binding, stage, qv_gpu::TextureSlot{.type = type, .shape = shape}});
        // The sampler has to agree with its texture, since WebGPU does not let a filtering sampler
        // read an unfilterable one.
        entries.push_back({slot.sampler_binding, stage, qv_gpu::SamplerSlot{.filters = slot.filterable}});
    }
    layout = std::make_unique<TextureLayout>(pixel != nullptr, slots,
                                             device_->create_bind_group_layout("textures", entries));
    // The place in this list is the group's number. With a pixel shader the texture group goes in
    // even when it is empty, or the pixel constants would become group 1 instead of 2. With
    // neither pixel shader nor textures, group 0 stands alone.
    std::vector<const qv_gpu::BindGroupLayout*> groups = {&vertex_constants_};
    if (pixel || !slots.empty()) groups.push_back(&layout->group);
    if (pixel) groups.push_back(&pixel_constants_);
    layout->pipeline = device_->create_pipeline_layout("game shaders", groups);
    return *layout;
}

// ---- Pipelines

bool pipeline::needs_pixel_shader(Pass pass, const Compiled& pixel) {
    return (pass != Pass::ShadowOpaque && pass != Pass::ShadowAlphaTest) || pixel.shapes_depth();
}

std::expected<qv_gpu::RenderPipeline, BuildError> pipeline::create(const qv_gpu::Device& device,
                                                                   const TextureLayout& layout,
                                                                   const PipelineDescription& wanted) {
    qv_gpu::RenderPipelineDescription description = {.label = wanted.pass.name(),
                                                     .layout = &layout.pipeline,
                                                     .vertex = {&wanted.vertex.module, "vs_main"},
                                                     .vertex_buffers = vertex_buffers_of(wanted.input),
                                                     .front_face = qv_gpu::FrontFace::Clockwise,
                                                     .cull = cull_of(wanted.state),
                                                     .depth = depth_of(wanted.state),
                                                     .targets = targets_of(wanted)};
    // The layout decides whether there is a pixel shader, so shader and groups cannot disagree.
    // PipelineCache::build makes that choice when it asks for the layout.
    if (layout.has_pixel_shader) description.fragment = qv_gpu::ShaderEntry{&wanted.pixel.module, "fs_main"};
    const double start = now();
    auto built = device.create_render_pipeline(description, unchecked() ? qv_gpu::Check::Later : qv_gpu::Check::Now);
    add(Cost::Pipelines, now() - start);
    add(Cost::PipelineCount, 1);
    if (!built) return std::unexpected(BuildError{BuildError::Stage::Gpu, built.error().text});
    return std::move(*built);
}

const PipelineCache::Result& PipelineCache::pipeline(const Wanted& wanted) {
    // `absent` is not part of the key, because VertexInput::of derives it from the attributes and
    // the vertex shader, which are. The order of the attributes counts: the same ones in another
    // order make another pipeline.
    Key key = {.stride = wanted.input.stride,
               .vertex_code = qv_base::fnv1a_64(wanted.vertex_code),
               .pixel_code = qv_base::fnv1a_64(wanted.pixel_code),
               .pass = wanted.pass.order(),
               .alphatest_variant = wanted.alphatest_variant};
    for (const auto& attribute : wanted.input.attributes) {
        key.attributes.push_back({attribute.location, static_cast<std::uint64_t>(attribute.format), attribute.offset});
    }
    if (const auto known = pipelines_.find(key); known != pipelines_.end()) return known->second;
    auto built = build(wanted);
    // A failure is stored like a pipeline, so the same request gets the same message again without
    // another attempt. The build stage is dropped from the message.
    Result result = built ? Result(std::move(*built))
                          : std::unexpected(std::string(wanted.pass.name()) + ": " + built.error().message);
    return pipelines_.emplace(std::move(key), std::move(result)).first->second;
}

std::expected<Pipeline, BuildError> PipelineCache::build(const Wanted& wanted) {
    // The state comes first because its alpha reference decides which pixel module is needed.
    const PassState state = wanted.pass.state_with(wanted.alphatest_variant);
    const auto vertex = shaders.vertex(*device_, wanted.vertex_code);
    if (!vertex) return std::unexpected(vertex.error());
    const auto pixel = shaders.pixel(*device_, wanted.pixel_code, state.alpha_test);
    if (!pixel) return std::unexpected(pixel.error());
    const TextureLayout& textures = layouts.textures(
        (*vertex)->info(), pipeline::needs_pixel_shader(wanted.pass, **pixel) ? &(*pixel)->info() : nullptr);
    auto gpu = pipeline::create(
        *device_, textures,
        {.pass = wanted.pass, .state = state, .vertex = **vertex, .pixel = **pixel, .input = wanted.input});
    if (!gpu) return std::unexpected(gpu.error());
    // The pipeline points to a layout that `layouts` owns, so it must not be used after this cache
    // is gone.
    return Pipeline{std::move(*gpu), &textures};
}

// ---- What building costs

namespace {

// Each thread adds up its own costs from 0, and timings() gives a copy of the calling thread's
// sums. The array has one place for each Cost, so a new Cost needs a longer one.
thread_local std::array<double, 5> costs = {};
// Also per thread: switching it on does not change how other threads build.
thread_local bool is_unchecked = false;
// Shared by all threads without a lock, so it should be set before others start to build.
double (*clock_function)() = nullptr;

}  // namespace

void pipeline::add(Cost cost, double value) {
    costs[std::to_underlying(cost)] += value;
}
std::array<double, 5> pipeline::timings() {
    return costs;
}

void pipeline::set_clock(double (*milliseconds)()) {
    // The first clock stays and later ones are ignored. Setting it in the middle of a build would
    // spoil a sum: a start of 0 and an end of 50000 would add 50000 ms.
    if (!clock_function) clock_function = milliseconds;
}
double pipeline::now() {
    return clock_function ? clock_function() : 0;
}

void pipeline::set_unchecked(bool on) {
    is_unchecked = on;
}
bool pipeline::unchecked() {
    return is_unchecked;
}

}  // namespace qv_scene
