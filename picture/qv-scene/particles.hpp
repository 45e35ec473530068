#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "qv-gpu/gpu.hpp"
#include "qv-math/math.hpp"
#include "qv-scene/camera.hpp"
#include "qv-scene/targets.hpp"

// Sparks, smoke and the like, drawn over the lit scene.
namespace qv_scene {

// One particle: a soft round spot that turns towards the camera.
struct Sprite {
    enum class Kind : std::uint32_t {
        Turned,            // by its rotation
        AlongVelocity,     // stretched along its way through the world
        AlongScreenMotion  // stretched along its way as the camera sees it
    };

    qv_math::V3 position;
    float rotation = 0;                  // radians
    std::array<float, 2> size = {1, 1};  // m
    float soft = 0;                      // the spot fades this many times its size in front of what is behind it
    Kind kind = Kind::Turned;
    std::array<float, 4> colour = {1, 1, 1, 1};
    qv_math::V3 velocity;
    bool additive = false;  // it glows; else it covers what is behind it
};

class ParticlePass {
public:
    ParticlePass(const qv_gpu::Device& device, std::uint32_t capacity);

    // After the forward passes; the lighting pass has to have copied the depth. Returns how many sprites were drawn: at
    // most as many as there is room for. Those that cover come first, then those that glow, each in their order.
    std::uint32_t draw(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const Targets& targets,
                       const Camera& camera, std::span<const Sprite> sprites) const;

private:
    std::uint32_t capacity_;
    qv_gpu::BindGroupLayout layout_;
    qv_gpu::RenderPipeline blended_, additive_;
    qv_gpu::Buffer uniform_, instances_;
};

}  // namespace qv_scene
