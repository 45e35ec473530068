#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-assets/ark.hpp"
#include "qv-camera/camera.hpp"
#include "qv-frontend/map.hpp"
#include "qv-scene/camera.hpp"

// From where the scenes behind the menus are seen. The front-end map has the places, the game's camera files the
// angles.
namespace qv_menu {

class Cameras {
public:
    // Reads all camera files of the archive at once.
    explicit Cameras(const qv_assets::ark::ArkSource& resident);

    // A value of a camera, or of one of its behaviours. Names count as they are written.
    std::optional<float> camera_value(std::string_view camera, std::optional<std::string_view> behaviour,
                                      std::string_view value) const;
    std::optional<float> camera_fov(std::string_view camera) const {  // degrees
        return camera_value(camera, std::nullopt, "FieldOfView16To9");
    }

    // Nothing when the layer lacks the viewpoint, or the places of car and camera.
    std::optional<qv_camera::Camera> viewpoint_pose(const qv_frontend::map::Layer& layer,
                                                    std::string_view viewpoint) const;
    std::optional<qv_camera::Camera> vehicle_pose(const qv_frontend::map::Layer& layer, std::string_view vehicle) const;

    std::optional<qv_scene::Camera> camera(const qv_frontend::map::Layer& layer, std::string_view viewpoint,
                                           std::uint32_t width, std::uint32_t height) const;

private:
    std::string cameras_;              // which camera has which data
    std::vector<std::string> values_;  // the data, in the order of the archive
};

}  // namespace qv_menu
