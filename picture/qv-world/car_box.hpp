#pragma once

#include "qv-gpu/gpu.hpp"
#include "qv-math/matrix.hpp"
#include "qv-scene/camera.hpp"
#include "qv-scene/targets.hpp"

namespace qv_world {

// Stands for a car that has no model: a red box.
class CarBox {
public:
    explicit CarBox(const qv_gpu::Device& device);

    // Into the G-buffer, over what is there. The box is given in the car's frame.
    void draw(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder, const qv_scene::Targets& targets,
              const qv_scene::Camera& camera, const qv_math::M4& car, const qv_math::V3& centre,
              const qv_math::V3& half_extents) const;

private:
    qv_gpu::BindGroupLayout group_layout_;
    qv_gpu::RenderPipeline pipeline_;
};

}  // namespace qv_world
