// How a frame of a race is drawn.

#include "qv-visual/visual.hpp"

#include <algorithm>
#include <cmath>
#include <utility>

#include "qv-base/numbers.hpp"
#include "qv-math/units.hpp"
#include "qv-system/system.hpp"
#include "qv-world/scene_camera.hpp"
#include "qv-world/switches.hpp"

namespace qv_visual {
namespace {

using qv_math::M4;
using qv_math::V3;
using qv_scene::Camera;
using qv_scene::SceneView;
using qv_scene::ViewSlot;
using qv_world::Shown;
namespace switches = qv_world::switches;

// ---- Where a frame is seen from

// QV_ORBIT, "yaw,distance,height": looks at the car from there, in its own frame.
void orbit(qv_camera::Camera& pose, const M4& car) {
    // Without three readable numbers the race's own camera stays as it is.
    const auto wanted = switches::numbers<3>("QV_ORBIT", switches::Blanks::Allowed);
    if (!wanted) return;
    const auto [yaw, distance, height] = *wanted;
    constexpr V3 middle = {0, 0.35f, 0};  // m, seen from the car's origin
    // The car's axes as they lie in the world, so that the eye turns and tips with the car.
    const qv_camera::Basis axes = {car.direction({1, 0, 0}), car.direction({0, 1, 0}), car.direction({0, 0, 1})};
    const auto eye = qv_camera::from_aside({car.point(middle), axes}, yaw, distance, height);
    pose.position = eye.position;
    pose.basis = eye.basis;
    pose.fov_16_to_9 = 0.6f;
    pose.near_clip = 0.1f;
}

// QV_CAM_YAW and QV_CAM_PITCH, in degrees: turn the camera where it stands.
void look_around(qv_camera::Camera& pose) {
    // A switch that is not set counts as 0 degrees, so each works without the other.
    const float yaw = switches::number("QV_CAM_YAW").value_or(0) * qv_math::radians_per_degree;
    const float pitch = switches::number("QV_CAM_PITCH").value_or(0) * qv_math::radians_per_degree;
    if (yaw == 0 && pitch == 0) return;
    // Yaw turns all three axes about the vertical of the world, not of the camera; the position
    // stays.
    const M4 turn = M4::turn_about_y(yaw);
    auto& [side, up, forward] = pose.basis;
    for (V3* axis : {&side, &up, &forward}) *axis = turn.direction(*axis);
    const float c = qv_math::cosine(pitch), s = qv_math::sine(pitch);
    // Both new axes are worked out from the old ones before either is written; assigning `up`
    // first would spoil `forward`. At a pitch of 90 degrees c is 0 and s is 1, so forward becomes
    // the old up: a positive pitch looks upwards.
    std::tie(up, forward) = std::pair(c * up - s * forward, s * up + c * forward);
}

// Of a ball round a car, with its wheels.
float radius_of(const qv_sandbox::CarPlacement& placement) {
    constexpr float margin = 1;  // m
    // No corner of the box is farther from the car's origin than the two lengths together. A
    // centre 0.5 m away and half extents of length 2.3 m give 0.5 + 2.3 + 1 = 3.8 m.
    return length(placement.box_half_extents) + length(placement.box_center) + margin;
}

}  // namespace

std::optional<LensSettings> LensSettings::from_env() {
    return parse(qv_system::environment("QV_MB"), qv_system::environment("QV_DOF"));
}

std::optional<LensSettings> LensSettings::parse(const std::optional<std::string>& motion_blur,
                                                const std::optional<std::string>& depth_of_field) {
    if (!motion_blur && !depth_of_field) return std::nullopt;
    LensSettings settings;
    // A text that is no number still switches the blur on, with strength 4.
    if (motion_blur) settings.motion_blur = qv_base::parse_f32(*motion_blur).value_or(4);
    if (depth_of_field) {
        settings.depth_of_field = qv_scene::Dof{3, 5, -1.6f, 0.00016008f};
        // It is sharp from b to c; at a and d the blur has reached e.
        const auto wanted = switches::numbers_in(*depth_of_field, switches::Blanks::Refused);
        // With any other count of numbers the setting above stays. "1,3,5,9,2" is sharp from 3 to
        // 5, with slopes of -2 / (3 - 1) = -1 before it and 2 / (9 - 5) = 0.5 behind it.
        if (wanted.size() == 5) {
            const float a = wanted[0], b = wanted[1], c = wanted[2], d = wanted[3], e = wanted[4];
            // Keeps the divisions from zero, and from a negative width when the distances are
            // given out of order.
            constexpr float shortest = 0.001f;  // m
            settings.depth_of_field =
                qv_scene::Dof{b, c, -e / std::fmax(shortest, b - a), e / std::fmax(shortest, d - c)};
        }
    }
    return settings;
}

// It refers to the caller's placement, so it must not outlive the call of `render`. The encoder
// stays empty until the shadows are done.
struct Visual::Frame {
    const qv_sandbox::CarPlacement& placement;
    Camera camera;
    std::vector<std::uint8_t> levels;  // of the level's sectors
    bool is_finished = false;          // goes through all that makes a picture, instead of showing one of its parts
    qv_gpu::CommandEncoder encoder = {};
};

void Visual::render(const qv_gpu::TextureView& output, const qv_sandbox::FrameView& view_of_race,
                    std::span<const qv_scene::Sprite> particles, std::uint32_t view) {
    if (profiler_) profiler_->start();
    // A copy, so the developers' switches below change only the picture and not the race's camera.
    qv_camera::Camera pose = view_of_race.camera;
    pose.far_clip = level_->far_distance();
    // There must be at least one car: the first one is what the orbit, the reflection and the car
    // box go by.
    const M4& car = view_of_race.placement.cars.front().transform;
    orbit(pose, car);
    look_around(pose);
    Frame frame = {.placement = view_of_race.placement,
                   .camera = qv_world::scene_camera(pose, targets_.width, targets_.height),
                   .is_finished = view == 0 && light_};
    frame.levels = level_->levels(frame.camera);
    lap("levels");
    const auto shadows = draw_shadows(frame);
    lap("shadow");
    if (switches::is_set("QV_SECTOR_DEBUG")) level_->describe_sectors(frame.camera, frame.levels);
    mirror_place(frame);
    lap("reflection");
    // The shadow cascades have left their own levels in the scene, so those of the main camera are
    // set again before it is drawn.
    level_->scene.set_sector_levels(frame.levels);
    const std::vector<SceneView> drawn = place(frame, frame.camera, ViewSlot::Main);
    if (frame.is_finished) step_post(frame.placement);
    lap("place");

    frame.encoder = device_->create_encoder("frame");
    draw_models(frame, drawn);
    light(frame, drawn, shadows, particles);
    if (frame.is_finished) blur(frame);
    finish(frame, output, view);
    device_->submit(std::move(frame.encoder));
    lap("post");
    if (profiler_) profiler_->end_frame();
}

// Waits for the GPU, so that the phase is timed with its work.
void Visual::lap(std::string_view phase) {
    // Without a profiler there is no waiting either, so the CPU need not stand still for the GPU.
    if (!profiler_) return;
    device_->wait_idle();
    profiler_->lap(phase);
}

// The same in the middle of an encoder.
void Visual::lap(Frame& frame, std::string_view phase) {
    if (!profiler_) return;
    // Only submitted work can be waited for. What is recorded so far goes out, and the frame goes
    // on in a new encoder.
    device_->submit(std::exchange(frame.encoder, device_->create_encoder("frame")));
    lap(phase);
}

std::optional<qv_scene::ShadowInput> Visual::draw_shadows(const Frame& frame) {
    // Shadow targets are made only when there is a rig, so `rig_` can be read below.
    if (!shadows_) return std::nullopt;
    constexpr float near = 0.2f;  // m
    const auto& [x, y, z] = rig_->light.travel;
    const qv_scene::ShadowCascades cascades = qv_scene::shadow::fit(frame.camera, {x, y, z}, rig_->shadow, near);
    for (std::size_t i = 0; i < cascades.size(); ++i) {
        const Camera& cascade = cascades[i].camera;
        // The cascade's levels are worked out from those of the main view as well, so
        // `frame.levels` must be filled before this.
        level_->scene.set_sector_levels(level_->shadow_levels(frame.camera, frame.levels, cascade));
        const std::vector<SceneView> drawn = place(frame, cascade, ViewSlot::Shadow);
        // Each cascade is submitted by itself: the next one writes the scenes' constants anew.
        qv_gpu::CommandEncoder encoder = device_->create_encoder("shadow cascade");
        shadows_->render(encoder, drawn, i);
        device_->submit(std::move(encoder));
    }
    return qv_scene::ShadowInput{shadows_->map(), qv_scene::shadow::constants(frame.camera, cascades, rig_->shadow)};
}

void Visual::mirror_place(const Frame& frame) {
    // The map is drawn anew from the first car's place in each frame; without a car body nothing
    // would show it.
    if (!env_map_ || !cars_->has_body()) return;
    const M4& car = frame.placement.cars.front().transform;
    env_map_->render(*device_, car);
    cars_->set_reflection_axes(car);
}

// Gives everything its place and the camera, and lists what the camera may see.
std::vector<SceneView> Visual::place(const Frame& frame, const Camera& camera, ViewSlot slot) {
    // The order of this list is the order of drawing. It holds the address of `camera`, which must
    // therefore outlive it.
    std::vector<SceneView> drawn = {{&level_->scene, &camera}};
    level_->scene.set_camera_for(camera, {}, slot);
    cars_->place(camera, slot, frame.placement.cars, radius_of(frame.placement), drawn);
    if (slot == ViewSlot::Main) place_sky(camera, drawn);
    if (trucks_) trucks_->place(camera, slot, frame.placement.trucks, drawn);
    if (powerplays_) powerplays_->place(camera, slot, drawn);
    return drawn;
}

// The sky goes with the eye. It comes after the level and the cars, which hide most of it, but before helicopters and
// power plays: their glass and smoke leave no depth, and the sky would cover them.
void Visual::place_sky(const Camera& camera, std::vector<SceneView>& drawn) {
    if (!sky_) return;
    const V3 place = camera.position + V3{0, rig_->sky_height, 0};
    // Turn first, then move: the other way round, the sky would swing about the world's origin
    // instead of standing round the eye.
    sky_->set_camera_for(camera,
                         M4::turn_about_y(rig_->sky_rotation * qv_math::radians_per_degree) * M4::translation(place),
                         ViewSlot::Main);
    drawn.push_back({&*sky_, &camera});
}

void Visual::step_post(const qv_sandbox::CarPlacement& placement) {
    if (!post_) return;
    // States that the race does not name keep weight 0.
    qv_world::PostWeights wanted = {};
    for (std::size_t i = 0; i < wanted.size(); ++i) {
        const auto named =
            std::ranges::find(placement.post_weights, qv_world::post_states::names[i], &qv_sandbox::PostWeight::state);
        if (named != placement.post_weights.end()) wanted[i] = named->weight;
    }
    // The first frame has no time before it and takes its own, which makes a step of 0. When race
    // time jumps back, say from 12 s to 3 s, the step is 0 as well instead of -9.
    const double last = std::exchange(post_time_, placement.time).value_or(placement.time);
    post_->step(static_cast<float>(std::max(0.0, placement.time - last)), wanted);
}

void Visual::draw_models(Frame& frame, std::span<const SceneView> drawn) {
    qv_scene::Scene::render_gbuffer(frame.encoder, targets_, drawn);
    lap(frame, "gbuffer");
    // Taking the counts also clears them, with or without a profiler, so that they do not add up
    // over the frames.
    const auto calls = std::exchange(level_->scene.stats, {});
    if (profiler_) {
        profiler_->note("calls[draw,pipe,bind,vb]",
                        {calls.draws, calls.pipelines, calls.bind_groups, calls.vertex_buffers});
    }
    // When the cars are invisible, a box shows where the first one is.
    if (!cars_->is_invisible()) return;
    car_box_.draw(*device_, frame.encoder, targets_, frame.camera, frame.placement.cars.front().transform,
                  frame.placement.box_center, frame.placement.box_half_extents);
}

void Visual::light(Frame& frame, std::span<const SceneView> drawn, const std::optional<qv_scene::ShadowInput>& shadows,
                   std::span<const qv_scene::Sprite> particles) {
    // The light must be encoded before the forward pass and the particles, which are drawn over
    // the lit scene. Without a light pass there are no particles.
    if (light_) light_->encode(*device_, frame.encoder, targets_, frame.camera, rig_->light, shadows);
    qv_scene::Scene::render_forward(frame.encoder, targets_, drawn, {}, !light_);
    if (light_) particles_.draw(*device_, frame.encoder, targets_, frame.camera, particles);
    lap(frame, "light+forward");
}

// What happens in the camera. Both effects submit their own work, and change the lit scene.
void Visual::blur(Frame& frame) {
    // The effects work on the scene as it is after all earlier passes, so those must reach the
    // GPU's queue before the effects submit theirs.
    const auto submit = [&] { device_->submit(std::exchange(frame.encoder, device_->create_encoder("frame"))); };
    if (lens_) {
        submit();
        // The camera is kept even when motion blur is off. The first frame has none before it and
        // so gets no motion blur.
        const auto previous = std::exchange(previous_camera_, frame.camera);
        std::optional<qv_scene::MotionBlur> motion;
        if (lens_->motion_blur && previous) {
            motion = qv_scene::MotionBlur::from_cameras(*previous, frame.camera, targets_.width, targets_.height,
                                                        *lens_->motion_blur);
        }
        effects_->encode(*device_, targets_, frame.camera, motion, lens_->depth_of_field);
    }
    if (flare_) {
        submit();
        flare_->render(*device_, frame.camera, targets_);
    }
}

void Visual::finish(Frame& frame, const qv_gpu::TextureView& output, std::uint32_t view) {
    Shown shown = view == std::to_underlying(Shown::ColoursAndLight) ? Shown::Colours : Shown{view};
    if (frame.is_finished) {
        // When post-processing has written the output, nothing is left to do. If there is none or
        // it returns false, the picture is exposed by its luminance instead.
        if (post_ && post_->encode(*device_, frame.encoder, targets_.color, output, format_)) return;
        luminance_.encode(*device_, frame.encoder, targets_);
        shown = Shown::Exposed;
    }
    resolve_.draw(*device_, frame.encoder, targets_, luminance_, output, shown);
}

void Visual::resize(std::uint32_t width, std::uint32_t height) {
    // A minimized window can have size 0, for which no textures can be made. An unchanged size
    // returns early too, so the targets are not built again for nothing.
    if (width == 0 || height == 0 || (width == targets_.width && height == targets_.height)) return;
    targets_ = qv_scene::Targets(*device_, width, height);
    if (post_) post_->resize(*device_, width, height);
    if (flare_) flare_->resize(*device_, width, height);
    // The effects are built anew rather than resized, and only if the lens settings had them made
    // at the start.
    if (effects_) effects_.emplace(*device_, width, height);
}

}  // namespace qv_visual
