/*
 * Ties a race session to what is seen of it: the picture, particle effects, power plays, head-up
 * display and letterbox. A tick moves the session first and then tells the effects and power plays
 * of the result. A frame is taken from the session and drawn in layers, the picture below and the
 * letterbox on top.
 */
#include "qv-visual/race_on_screen.hpp"

#include <fmt/format.h>

#include <array>
#include <utility>

#include "qv-base/debug.hpp"
#include "qv-visual/progress.hpp"

namespace qv_visual {

// The order of the members matters: `session` is declared first because the visual asks it for the
// number of cars, and the effects need the visual's rig.
RaceOnScreen::RaceOnScreen(const qv_gpu::Device& device, const Output& output, const qv_sandbox::Archives& archives,
                           const qv_sandbox::Options& options, qv_sandbox::Session loaded)
    : session(std::move(loaded)),
      device_(device),
      width_(output.width),
      height_(output.height),
      visual_(device, output, archives, options, session.frame(1).placement.cars.size()),
      effects_(RaceEffects::load(archives, visual_.rig())),
      letterbox_(device, output.format) {}

std::expected<void, std::string> RaceOnScreen::load_powerplays(const qv_sandbox::Archives& archives,
                                                               const qv_sandbox::Options& options,
                                                               std::string_view name, PowerplayStart start) {
    auto layer = qv_sandbox::PowerplayLayer::load(archives, options, name);
    if (!layer) return std::unexpected(layer.error());
    // The layer moves to its final place before the visual's models are made from it. If loading
    // fails, nothing has changed by then.
    powerplays = std::move(*layer);
    powerplay_start_ = start;
    powerplay_models_ = &visual_.show_powerplays(archives, options, *powerplays, session.sim.rest);
    progress::say(describe_powerplay());
    return {};
}

std::string RaceOnScreen::describe_powerplay() const {
    const std::string& name = powerplays->library().definitions[powerplays->current()].name;
    const auto [x, y, z] = powerplays->focus();
    return fmt::format("powerplay {} at {}: {} models drawable, {} not found", name,
                       qv_base::debug(std::array{x, y, z}), powerplay_models_->drawable(),
                       powerplay_models_->missing().size());
}

void RaceOnScreen::show_hud(HudLayer layer) {
    hud_ = std::move(layer);
    hud_->update(session.sim, 0);
    hud_->refresh(device_, width_, height_);
}

void RaceOnScreen::tick(const qv_sandbox::CarControls& controls, const qv_sandbox::Buttons& buttons) {
    // The session goes first, so that effects and power plays see the race as it is after this
    // tick.
    const qv_sandbox::TickReport& report = session.tick_with(controls, buttons);
    effects_.tick(session.sim, report);
    if (!powerplays) return;
    if (powerplay_start_ == PowerplayStart::ByCars) {
        powerplays->tick(session.sim);
    } else {
        // The layer still advances, but the cars do not set anything off.
        powerplays->tick_alone(session.sim);
    }
    // After the layer's own tick, since it reads the pieces that this tick put out.
    powerplay_models_->update(*powerplays);
    effects_.tick_powerplays(*powerplays);
}

qv_sandbox::FrameView RaceOnScreen::frame(float alpha) {
    qv_sandbox::FrameView frame = session.frame(alpha);
    if (hud_) hud_->update(session.sim, frame.placement.time);
    return frame;
}

void RaceOnScreen::draw(const qv_gpu::TextureView& output, const qv_sandbox::FrameView& frame) {
    draw_picture(output, frame);
    if (hud_ && session.last_tick()) hud_->draw(device_, output, width_, height_);  // before, nobody has a place
    if (const auto& intro = session.intro()) {
        qv_gpu::CommandEncoder encoder = device_.create_encoder("letterbox");
        // Comes after the display, so the bars cover it as well. It is drawn only while the
        // session has an intro.
        letterbox_.draw(encoder, output, width_, height_, intro->letterbox());
        device_.submit(std::move(encoder));
    }
}

void RaceOnScreen::draw_picture(const qv_gpu::TextureView& output, const qv_sandbox::FrameView& frame) {
    visual_.render(output, frame, effects_.sprites(frame.camera.position), view);
}

void RaceOnScreen::resize(std::uint32_t width, std::uint32_t height) {
    // Kept here too, because the display and the letterbox are told the size at each draw.
    width_ = width;
    height_ = height;
    visual_.resize(width, height);
}

}  // namespace qv_visual
