/*
 * Switches the window between menus and a race and passes input, ticks and drawing to whichever is
 * in front. The pointer game_ decides: while it is set the race gets them, otherwise the menus do.
 * A choice in the menus leads to start_race(), the finish is entered into the career by
 * finish_race(), and leave_race() drops the game and brings the menus back. One of the two opening
 * methods must have succeeded before the first update or render, since the menus are used
 * unchecked when there is no game.
 */
#include "qv-native/host.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <utility>

#include "qv-native/game.hpp"
#include "qv-native/input_line.hpp"
#include "qv-native/menu_race.hpp"
#include "qv-native/telemetry.hpp"

namespace qv_native {

using Clock = std::chrono::steady_clock;

// A faulty script is reported and then treated as none, so the player drives.
static std::optional<qv_sandbox::Script> read_script(const sandbox::Args& args) {
    if (!args.script) return {};
    auto script = qv_sandbox::Script::parse(*args.script);
    if (script) return *std::move(script);
    telemetry::print_error(script.error());
    return {};
}

// The script is read from args_, not from the moved-from parameter; this relies on args_ being
// declared before script_.
Host::Host(qv_render::Renderer& renderer, InputRouting input, sandbox::Args args)
    : renderer_(renderer), input_(std::move(input)), args_(std::move(args)), script_(read_script(args_)) {}

// Defined here, where Game is a whole type; the header only declares it.
Host::~Host() = default;

std::expected<void, std::string> Host::open_menus(Menus::Surroundings surroundings) {
    auto menus = Menus::open(args_, renderer_, std::move(surroundings));
    if (!menus) return std::unexpected(menus.error());
    menus_ = *std::move(menus);
    return {};
}

std::expected<void, std::string> Host::open_race() {
    const auto start = Clock::now();
    auto game = load_game(args_, args_.options(), renderer_);
    if (!game) return std::unexpected(game.error());
    game_ = *std::move(game);
    game_->open_sound(args_);
    const std::chrono::duration<double> took = Clock::now() - start;
    telemetry::print(fmt::format("level loaded in {:.1f} s: {}", took.count(), debug(game_->race.load_stats())));
    input_.race_started();
    return {};
}

// ---- Input and time

void Host::key(qv_window::Key key, bool pressed) {
    // P triggers the power plays on a press, and the key still goes on to the input routing.
    if (game_ && pressed && key == qv_window::Key::KeyP && game_->race.powerplays) game_->race.powerplays->trigger();
    input_.key(key, pressed, open_menu());
}

void Host::pump() {
    input_.pump(open_menu());
}

void Host::update(std::uint32_t ticks) {
    total_ticks_ += ticks;
    if (game_) {
        update_race(ticks);
    } else {
        update_menus(ticks);
    }
}

void Host::update_menus(std::uint32_t ticks) {
    menus_->update(ticks);
    if (const auto choice = menus_->menu().selection()) start_race(*choice);
    is_over_ = menus_->menu().flow().quits();
}

// Until the race has loaded the menus are left as they are, so a failure can be shown in them.
// Their sound is closed just before the game opens its own.
void Host::start_race(const qv_frontend::Choice& choice) {
    MenuRace race = menu_race(args_, menus_->resident(), menus_->menu().career(), choice);
    auto game = load_game(args_, race.options, renderer_);
    if (!game) return menus_->race_failed(game.error());
    game_ = *std::move(game);
    menus_->close_sound();
    game_->open_sound(args_);
    started_ = {.entry = std::move(race.entry)};
    input_.race_started();
}

void Host::update_race(std::uint32_t ticks) {
    // Input is read once per update, so all ticks of this update share it. A script is asked anew
    // for each tick instead, by the simulation's own count.
    const Controls player = input_.poll();
    const qv_sandbox::CarControls driving{
        .steer = player.steer, .throttle = player.throttle, .brake = player.brake, .handbrake = player.handbrake};
    const qv_sandbox::Buttons buttons{.rewind = player.rewind, .respawn = player.respawn};

    qv_sandbox::Session& session = game_->race.session;
    session.camera_button(player.next_camera);
    session.look_back(player.look_back);
    for (; ticks > 0; --ticks) {
        game_->tick(script_ ? script_->at(session.sim.ticks()) : driving, buttons);
        // Checked after each tick, so the finish is stamped with the exact tick even when an
        // update runs several.
        if (started_ && !started_->finished_at) finish_race();
    }
    tell_driver();
    if (args_.pad_debug) tell_input(player);

    constexpr std::uint64_t rest_after_finish = 240;  // ticks
    // A race that finished at tick 5000 is left at 5240. A race without menus has no started_ and
    // ends only by the pause button.
    const bool is_done =
        started_ && started_->finished_at && session.sim.ticks() >= *started_->finished_at + rest_after_finish;
    // Must stay last, because leaving destroys the game that session refers to.
    if (player.pause || is_done) leave_race();
}

// Who holds the keys while a forgotten gamepad drives would look for a fault.
void Host::tell_driver() {
    const qv_settings::PadInfo* pad = input_.driving_pad();
    const std::string name = pad ? pad->name : "";
    // Stores the new name while comparing it with the old one, so a change is told once. The name
    // starts empty, so a keyboard that drives from the start isn't announced.
    if (name == std::exchange(driving_pad_, name)) return;
    telemetry::print(pad ? name + " drives now, and the keyboard does not" : "the keyboard drives now");
}

void Host::tell_input(const Controls& controls) {
    const auto now = Clock::now();
    const std::optional<qv_sandbox::TickReport>& tick = game_->race.session.last_tick();
    // At most one report a second, and none before the first tick.
    if (!tick || now - told_input_at_ < std::chrono::seconds(1)) return;
    told_input_at_ = now;
    std::puts(input_line(input_.pads(), controls, tick->car.mph, heading_degrees(tick->orientation)).c_str());
    if (const auto hud = game_->race.session.sim.hud()) std::puts(hud->line().c_str());
    std::fflush(stdout);
}

// ---- The end of a race

void Host::finish_race() {
    const auto outcome = game_->race.session.sim.outcome();
    // No outcome yet: the next tick asks again. Once finished_at is set, update_race() stops
    // calling, so a result is entered only once.
    if (!outcome) return;
    menus_->finish_race(started_->entry, *outcome);
    started_->finished_at = game_->race.session.sim.ticks();
}

// Back to the menus, or out of a program that began without them.
void Host::leave_race() {
    if (!menus_) {
        is_over_ = true;
        return;
    }
    // The menus hear of a race given up before the finish; a finished one was already reported by
    // finish_race().
    if (!started_->finished_at) menus_->menu().leave_race();
    started_.reset();
    // The game goes first, and its sound with it, before the menus open theirs.
    game_.reset();
    menus_->open_sound();
}

// ---- Picture

void Host::render(float alpha) {
    const auto presented = renderer_.render_with([&](const qv_gpu::Device&, const qv_gpu::TextureView& view) {
        if (game_) {
            game_->race.draw(view, game_->race.frame(alpha));
        } else {
            menus_->draw(view, renderer_.width(), renderer_.height());
        }
    });
    // An error counts as not presented and is kept for take_errors().
    presented_ = presented.value_or(false);
    if (!presented) errors_.push_back({presented.error()});
}

void Host::resize(std::uint32_t width, std::uint32_t height) {
    renderer_.resize(width, height);
    // The race takes the size that the renderer settled on, not the window's numbers.
    if (game_) game_->race.resize(renderer_.width(), renderer_.height());
}

std::vector<qv_gpu::Error> Host::take_errors() {
    std::vector<qv_gpu::Error> errors = renderer_.device().take_errors();
    // The exchange empties errors_, so an error is handed out once, after those of the device.
    std::ranges::move(std::exchange(errors_, {}), std::back_inserter(errors));
    return errors;
}

}  // namespace qv_native
