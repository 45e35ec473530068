#include "qv-native/host.hpp"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <utility>

#include "qv-native/game.hpp"
#include "qv-native/input_line.hpp"

namespace qv_native {

Host::Host(qv_render::Renderer& renderer, InputRouting input, std::unique_ptr<Game> game, Extras extras)
    : renderer_(renderer), input_(std::move(input)), game_(std::move(game)), extras_(std::move(extras)) {
    input_.race_started();
}

Host::~Host() = default;

void Host::pump() {
    input_.pump(nullptr);
}

void Host::update(std::uint32_t ticks) {
    total_ticks_ += ticks;
    const Controls player = input_.poll();
    const qv_sandbox::CarControls driving{
        .steer = player.steer, .throttle = player.throttle, .brake = player.brake, .handbrake = player.handbrake};
    const qv_sandbox::Buttons buttons{.rewind = player.rewind, .respawn = player.respawn};

    qv_sandbox::Session& session = game_->race.session;
    session.camera_button(player.next_camera);
    for (; ticks > 0; --ticks) {
        game_->tick(extras_.script ? extras_.script->at(session.sim.ticks()) : driving, buttons);
    }
    if (extras_.pad_debug) tell_input(player);
}

void Host::tell_input(const Controls& controls) {
    const auto now = std::chrono::steady_clock::now();
    const std::optional<qv_sandbox::TickReport>& tick = game_->race.session.last_tick();
    if (!tick || now - told_input_at_ < std::chrono::seconds(1)) return;
    told_input_at_ = now;
    std::puts(input_line(input_.pads(), controls, tick->car.mph, heading_degrees(tick->orientation)).c_str());
    if (const auto hud = game_->race.session.sim.hud()) std::puts(hud->line().c_str());
    std::fflush(stdout);
}

void Host::render(float alpha) {
    const auto presented = renderer_.render_with([&](const qv_gpu::Device&, const qv_gpu::TextureView& view) {
        game_->race.draw(view, game_->race.frame(alpha));
    });
    presented_ = presented.value_or(false);
    if (!presented) errors_.push_back({presented.error()});
}

void Host::key(qv_window::Key key, bool pressed) {
    if (pressed && key == qv_window::Key::KeyP && game_->race.powerplays) game_->race.powerplays->trigger();
    input_.key(key, pressed, nullptr);
}

void Host::resize(std::uint32_t width, std::uint32_t height) {
    renderer_.resize(width, height);
    game_->race.resize(renderer_.width(), renderer_.height());
}

std::vector<qv_gpu::Error> Host::take_errors() {
    std::vector<qv_gpu::Error> errors = renderer_.device().take_errors();
    std::ranges::move(std::exchange(errors_, {}), std::back_inserter(errors));
    return errors;
}

}  // namespace qv_native
