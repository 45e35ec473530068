#pragma once

#include <cstdint>
#include <optional>

#include "qv-math/matrix.hpp"
#include "qv-scene/scene.hpp"
#include "qv-world/livery.hpp"
#include "qv-world/rig.hpp"

// What makes a car look right in a scene: where its wheels stand, and what its materials ask the engine for.
namespace qv_world {

struct CarColours {
    std::optional<PaintColours> paint;
    std::optional<SurfaceColours> surface;
};

namespace car_look {

// Places a wheel in the car's frame. Wheel models are made for the car's left side; on the other one they stand turned
// round. Angles in radians: `steering` turns the wheel to the driver's right, `spin` rolls it forward.
qv_math::M4 wheel_matrix(bool is_left, const qv_math::V3& centre, float steering, float spin);

// The light and the colours of a car's materials. `reflection` is how much they mirror.
void set_constants(qv_scene::Scene& car, const Rig& rig, const CarColours& colours, float reflection);

// How bright the rig wants lamps and skies: "qvlighting_constants1" of every scene.
qv_math::V4 emissive_constants(const Rig& rig);

// What materials read where a texture is missing. Before the scene is finished.
void set_missing_texture(qv_scene::Scene& car);

// The livery, with all mip levels from this one on. Before the scene is finished.
void set_livery(const qv_gpu::Device& device, qv_scene::Scene& car, const Image& livery, std::uint32_t first_mip = 0);

// What the paint mirrors, as a dual paraboloid: the view of a texture, and the axes in which directions are looked up.
void set_reflection(qv_scene::Scene& car, qv_gpu::TextureView view);
void set_reflection_axes(qv_scene::Scene& car, const qv_math::M4& axes);

// Mirrors the rig's colours where there is no picture of the place.
qv_gpu::Texture plain_reflection(const qv_gpu::Device& device, const Rig& rig);

// All of that for a car that stands still in a room. The scene is finished afterwards by the caller.
void dress(const qv_gpu::Device& device, qv_scene::Scene& car, const RaceArchives& archives, std::string_view name,
           const Rig& rig, std::int32_t number);

}  // namespace car_look
}  // namespace qv_world
