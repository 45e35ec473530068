/*
 * Plays a scripted race into a texture instead of a window and hands chosen frames to an album as
 * PNG pictures. `run` creates the session and the host, loads power plays and the head-up display
 * where they are asked for, and then drives a display loop with a fixed time step. The loop steers
 * the host through `update`, which advances the simulation, and `render`, which draws only the
 * frames that are needed. The run ends after the requested number of frames or at the first shot
 * that fails. With QV_BENCH no shots are taken, and a stopwatch reports the time per frame.
 */
#include "qv-visual/offscreen.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "qv-base/png.hpp"
#include "qv-visual/race_on_screen.hpp"
#include "qv-world/switches.hpp"

namespace qv_visual {
namespace {

using Clock = std::chrono::steady_clock;
using offscreen::Album;
using offscreen::PowerplayRequest;
using offscreen::Request;

// The race, the display and the target texture are all made for this one format. The helpers for
// the pixels also count on its four bytes per pixel, with alpha last.
constexpr auto format = qv_gpu::TextureFormat::Rgba8Unorm;

// Keeps references to the device, the script and the album, so these must outlive it. The request
// is copied.
class Host final : public qv_game::DisplayHost {
public:
    // The target is also a copy source because `take_shot` reads its pixels back. The session
    // moves into `race_` and is reached from there afterwards.
    Host(const qv_gpu::Device& device, const qv_render::Caps& caps, const qv_sandbox::Archives& archives,
         const qv_sandbox::Options& race, qv_sandbox::Session session, const qv_sandbox::Script& script,
         const Request& request, const Album& album)
        : device_(device),
          race_(device, {format, request.width, request.height, caps}, archives, race, std::move(session)),
          target_(device.create_texture({.label = "offscreen",
                                         .format = format,
                                         .usage = qv_gpu::TextureUsage::RenderTarget | qv_gpu::TextureUsage::CopySource,
                                         .width = request.width,
                                         .height = request.height})),
          script_(script),
          request_(request),
          album_(album) {
        race_.view = request.view;
    }

    // The level's power plays, when the request or the race asks for them.
    std::expected<void, std::string> load_powerplays(const qv_sandbox::Archives& archives,
                                                     const qv_sandbox::Options& race) {
        if (!request_.powerplay && !race.rest) return {};
        // When only `race.rest` asks for power plays, the defaults of an empty request apply, and
        // nothing is printed about them.
        const PowerplayRequest wanted = request_.powerplay.value_or(PowerplayRequest{});
        // With ByNobody the cars set nothing off; `update` does it at the tick that the request
        // names.
        const auto start = wanted.race ? PowerplayStart::ByCars : PowerplayStart::ByNobody;
        // Must have succeeded before the first frame: `update` and `seen` use `race_.powerplays`
        // without checking it whenever the request has a power play.
        if (auto done = race_.load_powerplays(archives, race, wanted.name, start); !done) return done;
        if (request_.powerplay) fmt::print("{}\n", race_.describe_powerplay());
        if (!wanted.race) return {};
        constexpr std::size_t difficulty = 0;
        return race_.powerplays->enable_race(archives, difficulty, race_.session.sim);
    }

    std::expected<void, std::string> load_hud(const qv_sandbox::Archives& archives, const qv_sandbox::Options& race) {
        if (!request_.hud) return {};
        constexpr std::size_t french = 1;
        auto hud = HudLayer::create(device_, format, *archives.resident, {.mode = race.mode, .language = french});
        if (!hud) return std::unexpected(hud.error());
        hud->redraw_interval = 0;  // every picture shows its own moment
        race_.show_hud(*std::move(hud));
        return {};
    }

    // Runs the ticks one by one, because both the script's input and the start of the power play
    // belong to a certain tick.
    void update(std::uint32_t ticks) override {
        for (; ticks > 0; --ticks) {
            const std::uint64_t tick = race_.session.sim.ticks();
            const auto& powerplay = request_.powerplay;
            // `start` counts ticks from one: with 100 the power play is triggered when 99 ticks
            // are done, just before the hundredth runs and so still in time for it.
            if (powerplay && !powerplay->race && !race_.powerplays->is_driven() && powerplay->start == tick + 1)
                race_.powerplays->trigger();
            // `tick` was read before this call moves the simulation on, so the first input asked
            // of the script in a new race is that of the session's starting tick.
            race_.tick(script_.at(tick), {});
        }
    }

    // Counts the frame first, so frames are numbered from 1. A frame that is neither measured, nor
    // shot, nor needed by the next shot is not drawn at all, though the simulation has moved on.
    void render(float alpha) override {
        ++frame_;
        const qv_sandbox::FrameView frame = seen(race_.frame(alpha));
        if (measures) {
            constexpr std::uint32_t most_waiting = 30;  // frames: those that the GPU has not drawn yet take memory
            race_.draw_picture(target_.view(), frame);
            if (frame_ % most_waiting == 0) device_.wait_idle();
        } else if (offscreen::is_shot(request_, frame_)) {
            take_shot(frame);
        } else if (blurs_motion_ && offscreen::is_shot(request_, frame_ + 1)) {
            race_.draw_picture(target_.view(), frame);  // motion blur compares a picture with the one before
        }
    }

    // A failed shot ends the run at once instead of after the remaining frames.
    bool is_done() const { return frame_ >= request_.frames || error_; }
    std::uint32_t frame() const { return frame_; }

    // An error outranks the statistics, even if the album has already kept earlier shots.
    std::expected<LoadStats, std::string> result() const {
        if (error_) return std::unexpected(*error_);
        return race_.load_stats();
    }

    const bool measures = qv_world::switches::is_set("QV_BENCH");

private:
    // From where the request looks at the race.
    qv_sandbox::FrameView seen(qv_sandbox::FrameView frame) const {
        // The race's own camera is the starting point and is replaced only if the request names a
        // yaw, distance and height.
        if (request_.powerplay && request_.powerplay->camera) {
            const auto [yaw, distance, height] = *request_.powerplay->camera;
            frame.camera = race_.powerplays->camera(frame.camera, yaw, distance, height);
        }
        return frame;
    }

    // Draws the frame, waits for its pixels and passes them to the album with what can be said
    // about them. Either a failed reading or an album that refuses the picture sets `error_`,
    // which `is_done` looks at.
    void take_shot(const qv_sandbox::FrameView& frame) {
        race_.draw(target_.view(), frame);
        auto pixels = device_.read_rgba8(target_);
        if (!pixels) {
            error_ = pixels.error().text;
            return;
        }
        // `previous_` still holds the shot before this one. For the first shot it is empty, so the
        // mean change is 0.
        const auto kept = album_({.png = qv_base::encode_png(request_.width, request_.height, *pixels),
                                  .tick = race_.session.sim.ticks(),
                                  .frame = frame_,
                                  .lit = offscreen::lit_share(*pixels),
                                  .mean_change = offscreen::mean_change(previous_, *pixels)});
        if (!kept) error_ = kept.error();
        // Comes last, because the encoding and both measures above still read `pixels`.
        previous_ = std::move(*pixels);
    }

    const qv_gpu::Device& device_;
    RaceOnScreen race_;
    qv_gpu::Texture target_;
    const qv_sandbox::Script& script_;
    Request request_;
    const Album& album_;
    const bool blurs_motion_ = qv_world::switches::is_set("QV_MB");
    std::uint32_t frame_ = 0;             // how many have been run through
    std::vector<std::uint8_t> previous_;  // pixels of the last shot
    std::optional<std::string> error_;
};

// Times the frames after the first ones, which still build pipelines.
class Stopwatch {
public:
    static constexpr std::uint32_t warm_up = 20;  // frames

    explicit Stopwatch(const qv_gpu::Device& device) : device_(device) {}

    // Call it before each frame with the number already done: the clock starts at 20, so frame 21
    // is the first one timed. `is_running_` keeps the start time from being set again if the loop
    // comes back with the same count.
    void before_frame(std::uint32_t frames_done) {
        if (frames_done != warm_up || is_running_) return;
        // Otherwise drawing still queued from the warm-up would be counted as time of the measured
        // frames.
        device_.wait_idle();
        started_ = Clock::now();
        is_running_ = true;
    }

    void report(const Request& request) const {
        // A run of 20 frames or fewer is over before the clock starts. Leaving here also keeps the
        // unsigned subtraction below from wrapping and the division from meeting a zero.
        if (!is_running_) return;
        // The time has to include what the GPU has yet to draw, not just the handing over of the
        // work.
        device_.wait_idle();
        const std::uint32_t frames = request.frames - warm_up;
        // For 120 requested frames, 100 are timed; 800 ms for them make 8.00 ms per frame and
        // 125.0 fps.
        const double ms = std::chrono::duration<double, std::milli>(Clock::now() - started_).count() / frames;
        std::fputs(fmt::format("bench {}x{}: {} frames, {:.2f} ms per frame, {:.1f} fps (simulation included, nothing "
                               "read back)\n",
                               request.width, request.height, frames, ms, 1000 / ms)
                       .c_str(),
                   stderr);
    }

private:
    const qv_gpu::Device& device_;
    Clock::time_point started_ = {};
    bool is_running_ = false;
};

}  // namespace

std::expected<LoadStats, std::string> offscreen::run(const qv_gpu::Device& device, const qv_render::Caps& caps,
                                                     const qv_sandbox::Archives& archives,
                                                     const qv_sandbox::Options& race, const qv_sandbox::Script& script,
                                                     const Request& request, const Album& album) {
    // Done before the host is made, since a constructor has no way to return this error.
    auto session = qv_sandbox::Session::create(archives, race);
    if (!session) return std::unexpected(session.error());
    Host host(device, caps, archives, race, std::move(*session), script, request, album);
    if (const auto loaded = host.load_powerplays(archives, race); !loaded) return std::unexpected(loaded.error());
    if (const auto loaded = host.load_hud(archives, race); !loaded) return std::unexpected(loaded.error());
    Stopwatch stopwatch(device);
    qv_game::DisplayLoop loop(request.pacing);
    constexpr std::uint32_t most_ticks = 10;  // in a frame
    while (!host.is_done()) {
        if (host.measures) stopwatch.before_frame(host.frame());
        // The length of a frame comes from the request and not from a clock, so a slow computer
        // takes longer but is not given longer steps. `frame_rate` must not be zero.
        loop.frame(1 / request.frame_rate, most_ticks, host);
    }
    if (host.measures) stopwatch.report(request);
    return host.result();
}

// The multiples are counted from frame 0, not from `from`, and the last frame is added: from 100,
// every 30 and 200 frames give shots at 120, 150, 180 and 200. An `every` of 0 counts as 1, which
// avoids a remainder by zero.
bool offscreen::is_shot(const Request& request, std::uint32_t frame) {
    return frame >= request.from && (frame % std::max(request.every, 1u) == 0 || frame == request.frames);
}

// A pixel is lit if its red, green or blue is not zero; alpha is ignored. One lit pixel among four
// is 1 / (16 / 4) = 0.25, and no pixels give 0.
float offscreen::lit_share(std::span<const std::uint8_t> pixels) {
    std::size_t lit = 0;
    for (std::size_t at = 0; at + 4 <= pixels.size(); at += 4) {
        lit += (pixels[at] | pixels[at + 1] | pixels[at + 2]) != 0;
    }
    return pixels.empty() ? 0 : static_cast<float>(lit) / (static_cast<float>(pixels.size()) / 4);
}

// The average difference per byte, alpha included, from 0 to 255. Bytes are widened to int before
// the subtraction, so 10 after 250 counts as 240. Only the common length is compared, but the sum
// is divided by the size of `now`.
float offscreen::mean_change(std::span<const std::uint8_t> before, std::span<const std::uint8_t> now) {
    std::uint64_t change = 0;
    for (std::size_t i = 0; i < std::min(before.size(), now.size()); ++i) {
        change += static_cast<std::uint64_t>(std::abs(before[i] - now[i]));
    }
    return now.empty() ? 0 : static_cast<float>(static_cast<double>(change) / static_cast<double>(now.size()));
}

}  // namespace qv_visual
