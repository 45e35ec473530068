#include "qv-sandbox/chase.hpp"

#include "qv-base/text.hpp"
#include "qv-career/data.hpp"

namespace qv_sandbox {

using qv_camera::CameraHit;
using qv_camera::ChaseTarget;
using qv_math::V3;

// A ray along the middle and one along each corner's way. The faster the car, the narrower a box is asked for, but
// every part of the near plane that lies in a wall is a hole in the picture: so the sweep is always as wide as that
// plane.
std::optional<CameraHit> PhysCamera::cast_box(const V3& from, const V3& to, const V3& half_extents,
                                              const qv_camera::Basis& axes) {
    constexpr float near_plane = 0.2f;  // m, half its width on a wide screen
    std::optional<CameraHit> first;
    const auto cast = [&](float side, float up) {
        const V3 aside = axes.side * (side * near_plane) + axes.up * (up * half_extents.y);
        const auto hit = world_.cast_ray(from + aside, to + aside, qv_physics::layer::camera_probe, car_);
        if (hit && (!first || hit->fraction < first->fraction)) first = {hit->fraction, hit->normal};
    };
    cast(0, 0);
    for (const float side : {-1.f, 1.f}) {
        for (const float up : {-1.f, 1.f}) cast(side, up);
    }
    return first;
}

Chase::Chase(qv_camera::ChaseParams chase, const ChaseTarget& car, std::optional<qv_camera::BumperParams> bumper,
             std::optional<qv_camera::BonnetParams> bonnet)
    : chase_(std::move(chase)), looking_back_(chase_) {
    if (bumper) bumper_.emplace(*std::move(bumper));
    if (bonnet) bonnet_.emplace(*std::move(bonnet));
    camera_.near_clip = 0.2f;
    camera_.far_clip = 1000;
    back_ = camera_;
    cut(car);
}

void Chase::tick_in_world(float dt, const ChaseTarget& car, const qv_camera::Chassis& chassis,
                          qv_camera::CameraWorld& world) {
    previous_ = camera_;
    previous_back_ = back_;
    switch (kind_) {
        case DrivingCamera::Chase:
            chase_.update_in_world(dt, car, {.chassis = chassis}, world, camera_);
            looking_back_.update_in_world(dt, car, {.chassis = chassis, .free_look_release = true}, world, back_);
            break;
        case DrivingCamera::Bumper:
            bumper_->update(dt, car, camera_);
            break;
        case DrivingCamera::Bonnet:
            bonnet_->update(dt, car, camera_);
            break;
    }
    if (kind_ != DrivingCamera::Chase) draw_back(car, world);
}

// Nothing is drawn between a camera and its near plane. On the car's nose that plane lies in front of the car, and one
// would look through a wall that the nose touches. The road is no wall, even where a hump comes up to the nose.
void Chase::draw_back(const ChaseTarget& car, qv_camera::CameraWorld& world) {
    constexpr float gap = 0.05f;      // m, between that plane and the wall
    constexpr float steepest = 0.7f;  // of a road, the height of its normal
    const V3 end = camera_.position + camera_.basis.forward * (camera_.near_clip + gap);
    const auto hit = world.cast_box(car.position, end, {0.2f, 0.1f, 0}, camera_.basis);
    if (hit && hit->normal.y < steepest) camera_.position -= (end - car.position) * (1 - hit->fraction);
}

void Chase::tick(float dt, const ChaseTarget& car) {
    qv_camera::NoWorld nothing;
    tick_in_world(dt, car, {}, nothing);
}

void Chase::cut(const ChaseTarget& car) {
    switch (kind_) {
        case DrivingCamera::Chase:
            chase_.reset(car, camera_);
            looking_back_.reset(car, back_);
            looking_back_.update_with(0, car, {.free_look_release = true}, back_);
            break;
        case DrivingCamera::Bumper:
            bumper_->reset(car, camera_);
            break;
        case DrivingCamera::Bonnet:
            bonnet_->reset(car, camera_);
            break;
    }
    previous_ = camera_;
    previous_back_ = back_;
}

bool Chase::has(DrivingCamera kind) const {
    if (kind == DrivingCamera::Bumper) return bumper_.has_value();
    return kind == DrivingCamera::Chase || bonnet_.has_value();
}

void Chase::set_kind(DrivingCamera kind, const ChaseTarget& car) {
    if (kind == kind_ || !has(kind)) return;
    kind_ = kind;
    cut(car);
}

namespace chase {

namespace {

template <class Params>
std::expected<Params, std::string> read(const std::expected<CameraFile, std::string>& file) {
    if (!file) return std::unexpected(file.error());
    auto params = Params::from_text(file->text);
    if (!params) return std::unexpected(file->path + ": " + params.error());
    return params;
}

}  // namespace

std::expected<CameraFile, std::string> camera_file(const Archives& archives, std::string_view car,
                                                   std::string_view attribute, std::string_view folder) {
    const auto database = archives::text(archives, "vehicles/vehicledatabase.xml");
    if (!database) return std::unexpected("no vehicle database");
    const auto line = qv_career::data::car_line(*database, car);
    if (!line) return std::unexpected(std::string(car) + " is not in the vehicle database");
    const auto name = qv_career::data::car_attribute(*line, attribute);
    if (!name) return std::unexpected("no " + std::string(attribute));

    std::string path = "vehicles/cameras/" + std::string(folder) + "/" + qv_base::ascii_lower(*name) + ".params";
    auto text = archives::text(archives, path);
    if (text) return CameraFile{std::move(path), *std::move(text)};
    const bool chase = folder == "chasecameras";
    return std::unexpected((chase ? "no chase camera file " : "no camera file ") + std::string(*name));
}

std::expected<qv_camera::ChaseParams, std::string> chase_params(const Archives& archives, std::string_view car) {
    return read<qv_camera::ChaseParams>(camera_file(archives, car, "ChaseCamFile", "chasecameras"));
}
std::expected<qv_camera::BumperParams, std::string> bumper_params(const Archives& archives, std::string_view car) {
    return read<qv_camera::BumperParams>(camera_file(archives, car, "BumperCamFile", "bumpercameras"));
}
std::expected<qv_camera::BonnetParams, std::string> bonnet_params(const Archives& archives, std::string_view car) {
    return read<qv_camera::BonnetParams>(camera_file(archives, car, "BonnetCamFile", "bonnetcameras"));
}

}  // namespace chase
}  // namespace qv_sandbox
