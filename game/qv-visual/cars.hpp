#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "qv-sandbox/car_placement.hpp"
#include "qv-scene/scene.hpp"
#include "qv-scene/textures.hpp"
#include "qv-visual/load_stats.hpp"
#include "qv-world/envmap.hpp"
#include "qv-world/rig.hpp"

namespace qv_visual {

// The cars of a race, all of one model: the player's first. Each has a body and up to four wheels, its own colours and
// its own number; what else they are made of they share.
class Cars {
public:
    struct Request {
        std::string_view model;
        std::int32_t number = 1;  // of the player; the others have theirs by their place in the list
        std::size_t count = 1;
        const qv_world::Rig* rig = nullptr;  // may be null
        // What their paint mirrors, when there is a picture of the place.
        const qv_world::EnvMap* reflection = nullptr;
    };
    // The car may lack any of its files. QV_WHEEL_LOD chooses other wheels; QV_NO_LIVERY leaves the cars bare,
    // QV_NUMBER and QV_LIVERY_STAGES change what is painted on the player's, and QV_LIVERY_DUMP names a file for it.
    Cars(const qv_gpu::Device& device, const qv_level::RaceArchives& archives, const qv_materials::Library& materials,
         qv_scene::Textures& textures, const Request& request, LoadStats& stats);

    bool has_body() const { return body_ != nullptr; }
    bool is_invisible() const { return !has_body() && !front_wheel_ && !rear_wheel_; }

    // Gives the camera to all cars that it sees, and adds them to what is drawn. `radius` is that of a ball round a
    // car, in m.
    void place(const qv_scene::Camera& camera, qv_scene::ViewSlot slot, std::span<const qv_sandbox::CarPose> poses,
               float radius, std::vector<qv_scene::SceneView>& drawn);

    // The axes of the car that the picture of the place was taken from.
    void set_reflection_axes(const qv_math::M4& axes);

private:
    struct Wheel {
        std::size_t number;  // front left, front right, rear left, rear right
        qv_math::V3 centre;  // car frame, while the car has not moved
        qv_scene::Scene scene;
    };
    struct Car {
        std::optional<qv_scene::Scene> body;
        std::vector<Wheel> wheels;
    };

    void load_wheels(const qv_gpu::Device& device, const qv_level::RaceArchives& archives,
                     const qv_materials::Library& materials, qv_scene::Textures& textures, std::string_view model,
                     LoadStats& stats);
    void load_body(const qv_gpu::Device& device, const qv_level::RaceArchives& archives,
                   const qv_materials::Library& materials, qv_scene::Textures& textures, std::string_view model,
                   LoadStats& stats);
    void add_cars(const qv_gpu::Device& device, const qv_level::RaceArchives& archives, const Request& request);

    // The models. Every car has twins of them, so they stay where they are.
    std::unique_ptr<qv_scene::Scene> body_, front_wheel_, rear_wheel_;
    std::vector<qv_math::V3> wheel_centres_;
    std::vector<Car> cars_;
};

}  // namespace qv_visual
