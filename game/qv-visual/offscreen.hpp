#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "frame-host/display.hpp"
#include "qv-gpu/gpu.hpp"
#include "qv-sandbox/script.hpp"
#include "qv-visual/visual.hpp"

// Races without a window: drives by a script and takes pictures.
namespace qv_visual::offscreen {

// A power play of the level, as the pictures show it.
struct PowerplayRequest {
    std::string name;                    // a part of its name; empty: the first one
    std::optional<std::uint64_t> start;  // tick on which it is set off
    bool race = false;                   // the drivers play for it, with power bars

    // Looks at it from aside instead of at the player's car.
    struct Camera {
        float yaw = 0;                   // degrees
        float distance = 0, height = 0;  // m
    };
    std::optional<Camera> camera = {};
};

struct Request {
    std::uint32_t width = 1280, height = 720;
    std::uint32_t frames = 0;  // to run through
    std::uint32_t every = 1;   // which of them become pictures; the last one always does
    std::uint32_t from = 0;    // but none before this one
    std::uint32_t view = 0;    // see Visual::render
    float frame_rate = 60;     // frames in a second of the race
    qv_game::LoopKind pacing = qv_game::LoopKind::Hz60;
    std::optional<PowerplayRequest> powerplay = {};
    bool hud = false;  // the race's head-up display, in French
};

struct Shot {
    std::vector<std::uint8_t> png;
    std::uint64_t tick = 0;   // of the race
    std::uint32_t frame = 0;  // from 1
    float lit = 0;            // share of the pixels that are not black
    float mean_change = 0;    // of all bytes since the picture before; 0 for the first
};

// Takes each picture as soon as there is one. An error, which is for people, ends the run.
using Album = std::function<std::expected<void, std::string>(Shot)>;

// With QV_BENCH there are no pictures: it prints how long a frame takes. The error is for people.
std::expected<LoadStats, std::string> run(const qv_gpu::Device& device, const qv_render::Caps& caps,
                                          const qv_sandbox::Archives& archives, const qv_sandbox::Options& race,
                                          const qv_sandbox::Script& script, const Request& request, const Album& album);

// Whether a frame becomes a picture.
bool is_shot(const Request& request, std::uint32_t frame);

// Shares of two pictures of RGBA bytes.
float lit_share(std::span<const std::uint8_t> pixels);
float mean_change(std::span<const std::uint8_t> before, std::span<const std::uint8_t> now);

}  // namespace qv_visual::offscreen
