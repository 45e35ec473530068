#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qv-camera/chase_target.hpp"
#include "qv-camera/rig.hpp"
#include "qv-sandbox/archives.hpp"

namespace qv_sandbox {

// The fly-by over the start grid, before the countdown.
class Intro {
public:
    // Nothing when the game's files have none.
    static std::optional<Intro> create(const Archives& archives);

    // False once it has ended: the race is then seen from the driving camera, whose view is `driving`.
    bool tick(float dt, const qv_camera::Subjects& subjects, const qv_camera::Camera& driving);

    // The player's car, as the only subject.
    static qv_camera::Subjects subjects(const qv_camera::ChaseTarget& car);

    const qv_camera::Camera& camera() const { return camera_; }
    qv_camera::Camera at(float alpha) const { return qv_camera::Camera::lerp(previous_, camera_, alpha); }

    std::uint32_t length_ticks() const;
    float letterbox() const;  // height of the black bars above and below, as a share of the picture

    // The field of view of each shot in degrees, or nothing for one without a camera of its own.
    std::vector<std::optional<float>> shot_fovs() const;

private:
    Intro(std::shared_ptr<const qv_camera::Library> library, qv_camera::SequenceDef sequence);

    std::shared_ptr<const qv_camera::Library> library_;
    qv_camera::SequencePlayer player_;
    float end_time_;                        // s, when the bars go
    std::optional<std::size_t> last_shot_;  // that `camera_` belongs to
    qv_camera::Camera camera_, previous_;   // of the last two ticks
};

namespace intro {

// All cinematic cameras of a race's archives.
qv_camera::Library library(const Archives& archives);

// Adds the camera texts among an archive's files; with `only`, those with such a path hash.
void read_all(qv_camera::Library& library, const ArkSource& archive, std::span<const std::uint32_t> only = {});

}  // namespace intro
}  // namespace qv_sandbox
