#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "qv-camera/bonnet.hpp"
#include "qv-camera/bumper.hpp"
#include "qv-camera/chase.hpp"
#include "qv-physics/world.hpp"
#include "qv-sandbox/archives.hpp"
#include "qv-sandbox/options.hpp"

namespace qv_sandbox {

// The race's physics world, as the chase camera keeps out of it: all but the player's car.
class PhysCamera final : public qv_camera::CameraWorld {
public:
    PhysCamera(const qv_physics::World& world, qv_physics::BodyId car) : world_(world), car_(car) {}

    std::optional<qv_camera::CameraHit> cast_box(const qv_math::V3& from, const qv_math::V3& to, const qv_math::V3&,
                                                 const qv_camera::Basis&) override;

private:
    const qv_physics::World& world_;
    qv_physics::BodyId car_;
};

// The driving cameras of one race. One of them is active, and the race is seen from it.
class Chase {
public:
    // Begins on the chase camera. The car may lack the others.
    Chase(qv_camera::ChaseParams chase, const qv_camera::ChaseTarget& car,
          std::optional<qv_camera::BumperParams> bumper = {}, std::optional<qv_camera::BonnetParams> bonnet = {});

    void tick_in_world(float dt, const qv_camera::ChaseTarget& car, const qv_camera::Chassis& chassis,
                       qv_camera::CameraWorld& world);
    void tick(float dt, const qv_camera::ChaseTarget& car);

    // Places the active camera at once, so that no frame shows the way there.
    void cut(const qv_camera::ChaseTarget& car);

    bool has(DrivingCamera kind) const;
    DrivingCamera kind() const { return kind_; }
    void set_kind(DrivingCamera kind, const qv_camera::ChaseTarget& car);  // leaves it if the car has no such camera
    void look_back(bool back) { looks_back_ = back; }  // in the chase camera: the others would see the car from within

    const qv_camera::Camera& camera() const { return shows_back() ? back_ : camera_; }
    qv_camera::Camera at(float alpha) const {
        return qv_camera::Camera::lerp(shows_back() ? previous_back_ : previous_, camera(), alpha);
    }

private:
    void draw_back(const qv_camera::ChaseTarget& car, qv_camera::CameraWorld& world);
    bool shows_back() const { return looks_back_ && kind_ == DrivingCamera::Chase; }

    // The second one always looks back, so that the first knows nothing of it when the button is let go.
    qv_camera::ChaseCamera chase_, looking_back_;
    std::optional<qv_camera::BumperCamera> bumper_;
    std::optional<qv_camera::BonnetCamera> bonnet_;
    DrivingCamera kind_ = DrivingCamera::Chase;  // one that the car has
    bool looks_back_ = false;
    qv_camera::Camera camera_, previous_;     // of the last two ticks
    qv_camera::Camera back_, previous_back_;  // likewise, looking back
};

namespace chase {

struct CameraFile {
    std::string path, text;
};

// The tuning text of one of a car's cameras. The vehicle database names its file: `attribute` is "BumperCamFile" for
// one, and `folder` "bumpercameras".
std::expected<CameraFile, std::string> camera_file(const Archives& archives, std::string_view car,
                                                   std::string_view attribute, std::string_view folder);

std::expected<qv_camera::ChaseParams, std::string> chase_params(const Archives& archives, std::string_view car);
std::expected<qv_camera::BumperParams, std::string> bumper_params(const Archives& archives, std::string_view car);
std::expected<qv_camera::BonnetParams, std::string> bonnet_params(const Archives& archives, std::string_view car);

}  // namespace chase
}  // namespace qv_sandbox
