#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-gpu/gpu.hpp"
#include "qv-math/matrix.hpp"
#include "qv-scene/pipeline.hpp"

namespace qv_scene {

// The float constants of many materials in one uniform buffer, as their shaders see them: registers of four floats.
// Each material has a window of the buffer for its vertex shader and one for its pixel shader. A window reaches over
// all the registers that there are, but only those that the shader reads belong to it: behind them the next one begins.
class ConstantArena {
public:
    // Registers that the engine fills, by the name of the value.
    struct Reference {
        std::string name;
        std::uint32_t reg = 0;
        std::uint32_t count = 0;
    };

    // Takes the registers of one shader, up to the last that it reads, and returns where its window lies, in bytes.
    // Shaders with the same registers and references get the same window. Where references share registers, the later
    // one counts.
    std::uint32_t add(std::span<const qv_math::V4> registers, const std::vector<Reference>& references);

    // Makes the buffer. Nothing can be added afterwards.
    void finish(const qv_gpu::Device& device, const PipelineLayouts& layouts);

    // Fills the registers that are references, and sends what has changed to the GPU. `value_of` is asked once for each
    // name and count; nothing leaves the registers as they are.
    using Value = std::optional<std::vector<qv_math::V4>>;
    void write(const qv_gpu::Device& device,
               const std::function<Value(std::string_view name, std::uint32_t count)>& value_of);

    // Set with a window as their offset.
    const qv_gpu::BindGroup& vertex_constants() const { return vertex_constants_; }
    const qv_gpu::BindGroup& pixel_constants() const { return pixel_constants_; }

    // The same registers in an arena of their own, which is still to be finished.
    ConstantArena copy() const;

    std::size_t size() const { return registers_.size() * sizeof(qv_math::V4); }  // bytes
    std::uint64_t uploaded() const { return uploaded_; }                          // bytes that write() has sent so far

private:
    // A value of the engine, and where it goes.
    struct Target {
        Value last;  // what the registers hold now
        std::vector<std::uint32_t> registers;
    };
    // A window in which references share registers: all of them are written anew, in their order.
    struct SharedWindow {
        std::uint32_t start = 0;  // register
        std::vector<Reference> references;
    };

    std::vector<qv_math::V4> registers_;
    std::map<std::uint64_t, std::uint32_t> windows_;                   // by a hash of all that makes them up
    std::map<std::pair<std::string, std::uint32_t>, Target> targets_;  // by name and count
    std::vector<SharedWindow> shared_windows_;
    std::uint64_t uploaded_ = 0;
    qv_gpu::Buffer buffer_;
    qv_gpu::BindGroup vertex_constants_, pixel_constants_;
};

}  // namespace qv_scene
