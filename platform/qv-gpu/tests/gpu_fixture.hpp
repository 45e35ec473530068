#pragma once

#include <gtest/gtest.h>

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "qv-gpu/gpu.hpp"

// A device of the machine's first adapter, for tests that draw off screen.
class GpuTest : public testing::Test {
protected:
    static qv_gpu::Device create_device() {
        const qv_gpu::Instance instance;
        const auto adapters = instance.adapters();
        if (adapters.empty()) throw std::runtime_error("this machine has no usable Vulkan device");
        const qv_gpu::Adapter& adapter = adapters.front();
        return adapter.create_device({.label = "test device", .features = adapter.features()}).value();
    }

    void TearDown() override {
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

    const qv_gpu::Device device = create_device();
};
