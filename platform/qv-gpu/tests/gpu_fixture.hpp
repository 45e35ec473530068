#pragma once

#include <gtest/gtest.h>

#include <array>
#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <string>
#include <vector>

#include "qv-gpu/gpu.hpp"

// A device of the machine's first adapter, with all that the adapter has, for tests that draw off screen.
class GpuTest : public testing::Test {
protected:
    static qv_gpu::Device create_device() {
        const qv_gpu::Instance instance;
        const auto adapters = instance.adapters();
        if (adapters.empty()) throw std::runtime_error("this machine has no usable Vulkan device");
        const qv_gpu::Adapter& adapter = adapters.front();
        const qv_gpu::DeviceDescription all = {
            .label = "test device", .features = adapter.features(), .limits = qv_gpu::WantedLimits::Adapter};
        return adapter.create_device(all).value();
    }

    void TearDown() override {
        device.wait_idle();
        for (const qv_gpu::Error& error : device.take_errors()) ADD_FAILURE() << error.text;
    }

    using Texel = std::array<int, 4>;

    qv_gpu::Texture create_target(std::uint32_t width, std::uint32_t height) {
        using enum qv_gpu::TextureUsage;
        return device.create_texture(
            {.label = "target", .usage = RenderTarget | CopySource, .width = width, .height = height});
    }

    std::vector<Texel> texels_of(const qv_gpu::Texture& texture) {
        const auto bytes = device.read_rgba8(texture).value();
        std::vector<Texel> texels;
        for (std::size_t i = 0; i < bytes.size(); i += 4) {
            texels.push_back({bytes[i], bytes[i + 1], bytes[i + 2], bytes[i + 3]});
        }
        return texels;
    }

    // A pipeline whose shaders are `vs` and `fs` of this text.
    qv_gpu::RenderPipeline create_pipeline(std::string_view wgsl, qv_gpu::RenderPipelineDescription description) {
        const auto shader = device.create_shader_module("test", wgsl);
        if (!shader) throw std::runtime_error(shader.error().text);
        description.vertex = {&*shader, "vs"};
        description.fragment = qv_gpu::ShaderEntry{&*shader, "fs"};
        auto pipeline = device.create_render_pipeline(description);
        if (!pipeline) throw std::runtime_error(pipeline.error().text);
        return std::move(*pipeline);
    }

    // One pass with one draw. The bindings are those of group 0.
    void draw(const qv_gpu::RenderPassDescription& targets, const qv_gpu::RenderPipeline& pipeline,
              const std::vector<qv_gpu::Binding>& bindings = {}, std::uint32_t vertices = 3) {
        qv_gpu::CommandEncoder encoder = device.create_encoder("draw");
        {
            qv_gpu::RenderPass pass = encoder.begin_pass(targets);
            pass.set_pipeline(pipeline);
            if (!bindings.empty()) {
                pass.set_bind_group(0, device.create_bind_group("test", pipeline.bind_group_layout(0), bindings));
            }
            pass.draw(vertices);
        }
        device.submit(std::move(encoder));
    }

    // The channels of a texture of 32-bit floats, texel after texel.
    std::vector<float> floats_of(const qv_gpu::Texture& texture) {
        const auto bytes = device.read_texture(texture).value();
        std::vector<float> values(bytes.size() / sizeof(float));
        std::memcpy(values.data(), bytes.data(), bytes.size());
        return values;
    }

    const qv_gpu::Device device = create_device();
};

// The start of a shader that fills its target: one triangle that is larger than the picture.
inline const std::string full_screen = R"(
    @vertex fn vs(@builtin(vertex_index) i: u32) -> @builtin(position) vec4f {
        return vec4f(f32(i & 1) * 4 - 1, f32(i >> 1) * 4 - 1, 0, 1);
    })";
