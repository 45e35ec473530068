#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <expected>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qv-assets/model.hpp"
#include "qv-gpu/gpu.hpp"
#include "qv-scene/state.hpp"
#include "qv-shader/parse.hpp"
#include "qv-shader/wgsl.hpp"

// From the game's shaders to render pipelines.
namespace qv_scene {

struct BuildError {
    enum class Stage : std::uint8_t { Parse, Translate, Gpu };
    Stage stage = Stage::Parse;
    std::string message;
};

// A shader as the GPU has it, and what it expects of its surroundings.
struct Compiled {
    qv_shader::Translated translated;
    qv_gpu::ShaderModule module;

    const qv_shader::ShaderInfo& info() const { return translated.info; }
    // Whether a pixel shader decides about depth: it leaves pixels out, or writes a depth of its own.
    bool shapes_depth() const;
};

// Translates each shader once. Shaders with the same 64-bit hash of their bytecode are taken for the same.
class ShaderCache {
public:
    using Result = std::expected<std::shared_ptr<const Compiled>, BuildError>;

    Result vertex(const qv_gpu::Device& device, std::span<const std::uint8_t> bytecode);
    // With a reference, pixels whose alpha is not above it are left out.
    Result pixel(const qv_gpu::Device& device, std::span<const std::uint8_t> bytecode,
                 std::optional<std::uint8_t> alpha_reference);

    // A shader before translation, for what it reads.
    const std::expected<qv_shader::Shader, qv_shader::ParseError>& parsed(std::span<const std::uint8_t> bytecode);

private:
    std::map<std::uint64_t, std::expected<qv_shader::Shader, qv_shader::ParseError>> parsed_;
    std::map<std::uint64_t, std::shared_ptr<const Compiled>> vertex_;
    std::map<std::pair<std::uint64_t, std::optional<std::uint8_t>>, std::shared_ptr<const Compiled>> pixel_;
};

// How a model's vertices reach a vertex shader.
struct VertexInput {
    std::vector<qv_gpu::VertexAttribute> attributes;
    std::vector<std::uint32_t> absent;  // locations that the vertices cannot supply: they read 0, 0, 0, 1
    std::uint32_t stride = 0;           // bytes from one vertex to the next
    std::uint32_t problems = 0;         // inputs that the vertices lack, or have in a format that GPUs do not know

    static VertexInput of(const qv_assets::model::Decl& decl, const qv_shader::Shader& vertex_shader);
};

// ---- Layouts

// The textures of a vertex and a pixel shader, and the layout of a pipeline that has them.
struct TextureLayout {
    struct Slot {
        bool pixel = true;  // else the vertex shader reads it
        bool filterable = true;
        qv_shader::SamplerKind kind = qv_shader::SamplerKind::Tex2d;
        std::uint32_t reg = 0;
        std::uint32_t texture_binding = 0;
        std::uint32_t sampler_binding = 0;

        auto operator<=>(const Slot&) const = default;
    };
    bool has_pixel_shader = true;  // else only depth is drawn, and the pixel shader's groups are left out
    std::vector<Slot> slots;
    qv_gpu::BindGroupLayout group;
    qv_gpu::PipelineLayout pipeline;
};

// The bind groups of the game's shaders: 0 holds the constants of the vertex shader, 1 the textures of both, 2 the
// constants of the pixel shader. Groups 0 and 2 are the same for every shader: where in the buffer the float constants
// lie is said when they are bound. Integer and boolean constants come from the shaders alone; others are 0.
class PipelineLayouts {
public:
    static constexpr std::uint32_t vertex_group = 0, texture_group = 1, pixel_group = 2;
    static constexpr std::uint32_t vertex_registers = 256, pixel_registers = 224;  // of four floats

    explicit PipelineLayouts(const qv_gpu::Device& device);

    // The float constants in a uniform buffer, for RenderPass::set_bind_group with one offset.
    qv_gpu::BindGroup bind_vertex_constants(const qv_gpu::Buffer& buffer) const;
    qv_gpu::BindGroup bind_pixel_constants(const qv_gpu::Buffer& buffer) const;

    // `pixel` may be null. `unfilterable`: its registers that get textures of whole 32-bit floats, read without
    // filters.
    const TextureLayout& textures(const qv_shader::ShaderInfo& vertex, const qv_shader::ShaderInfo* pixel,
                                  std::span<const std::uint32_t> unfilterable = {});

private:
    const qv_gpu::Device* device_;
    qv_gpu::BindGroupLayout vertex_constants_, pixel_constants_;
    qv_gpu::Buffer unset_integers_, unset_booleans_;
    std::map<std::pair<bool, std::vector<TextureLayout::Slot>>, std::unique_ptr<TextureLayout>> textures_;
};

// ---- Pipelines

struct PipelineDescription {
    Pass pass = Pass::Opaque;
    PassState state;
    const Compiled& vertex;
    const Compiled& pixel;
    const VertexInput& input;
};

// A pipeline for draws, and where their textures go.
struct Pipeline {
    qv_gpu::RenderPipeline gpu;
    const TextureLayout* textures = nullptr;
};

// What has been built of the game's shaders. Scenes that share it build each shader and pipeline once between them.
class PipelineCache {
public:
    // `device` must outlive it and stay where it is.
    explicit PipelineCache(const qv_gpu::Device& device) : layouts(device), device_(&device) {}

    struct Wanted {
        std::span<const std::uint8_t> vertex_code, pixel_code;
        const VertexInput& input;
        Pass pass = Pass::Opaque;
        bool alphatest_variant = false;  // Pass::state_with
    };
    // Or why there is none: the pass, then the reason. The answer stays where it is.
    using Result = std::expected<Pipeline, std::string>;
    const Result& pipeline(const Wanted& wanted);

    ShaderCache shaders;
    PipelineLayouts layouts;

private:
    struct Key {
        std::vector<std::array<std::uint64_t, 3>> attributes;  // location, format, offset
        std::uint32_t stride = 0;
        std::uint64_t vertex_code = 0, pixel_code = 0;  // hashes
        std::uint8_t pass = 0;
        bool alphatest_variant = false;

        auto operator<=>(const Key&) const = default;
    };
    std::expected<Pipeline, BuildError> build(const Wanted& wanted);

    const qv_gpu::Device* device_;
    std::map<Key, Result> pipelines_;
};

namespace pipeline {

// The text that becomes a pixel shader's module: its resources stand in groups of their own, and with a reference its
// entry point tests alpha.
std::string pixel_source(std::string wgsl, std::optional<std::uint8_t> alpha_reference);

// Passes that draw shadows have no colour target, and need a pixel shader only where it decides about depth.
bool needs_pixel_shader(Pass pass, const Compiled& pixel);

// A pipeline for the vertices in buffer 0. Buffer 1 holds the vector 0, 0, 0, 1 for inputs that they lack.
std::expected<qv_gpu::RenderPipeline, BuildError> create(const qv_gpu::Device& device, const TextureLayout& layout,
                                                         const PipelineDescription& wanted);

// ---- What building costs, summed up for each thread

enum class Cost : std::uint8_t { Translation, Modules, Pipelines, ModuleCount, PipelineCount };  // ms, ms, ms, –, –
void add(Cost cost, double value);
std::array<double, 5> timings();  // by Cost

// The clock is set once, by the program; until then it stands at 0.
void set_clock(double (*milliseconds)());
double now();

// While on, shaders and pipelines are not looked over one by one: loading is faster, and errors come through the
// device.
void set_unchecked(bool on);
bool unchecked();

}  // namespace pipeline
}  // namespace qv_scene
