/*
 * Gives each test its own adapter and device, and fails the test for GPU errors that it did not
 * look at itself.
 */
#pragma once

#include <gtest/gtest.h>

#include <optional>

#include "qv-gpu/gpu.hpp"

namespace qv_render {

// A device without a window, for tests of what is drawn.
class OffScreen : public testing::Test {
protected:
    OffScreen() {
        auto adapters = qv_gpu::Instance().adapters();
        if (adapters.empty()) throw std::runtime_error("no GPU adapter");
        adapter_.emplace(std::move(adapters.front()));
        device_.emplace(adapter_->create_device({.label = "test"}).value());
    }
    // Errors are gathered by the device while the test runs, so they are asked for here, while
    // device_ still exists.
    ~OffScreen() override {
        for (const auto& error : device_->take_errors()) ADD_FAILURE() << error.text;
    }

    qv_gpu::Texture create_target(std::uint32_t width, std::uint32_t height) {
        // CopySource lets a test read the picture back, CopyTarget lets it write the pixels
        // beforehand.
        return device_->create_texture({.label = "picture",
                                        .usage = qv_gpu::TextureUsage::RenderTarget | qv_gpu::TextureUsage::CopySource |
                                                 qv_gpu::TextureUsage::CopyTarget,
                                        .width = width,
                                        .height = height});
    }

    // Declared before the device, so that the device is destroyed first.
    std::optional<qv_gpu::Adapter> adapter_;
    std::optional<qv_gpu::Device> device_;
};

}  // namespace qv_render
