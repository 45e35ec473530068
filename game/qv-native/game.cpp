/*
 * Loads a race, puts it on the screen and steps it together with its sound. load_game() finds the
 * folder, opens the archives, creates the session and moves both into a Game, then adds power
 * plays and the HUD. Sound is a separate step that the caller takes afterwards with open_sound().
 * A failure in files or session ends the loading, while a missing HUD or missing sound is only
 * printed.
 */
#include "qv-native/game.hpp"

#include <fmt/format.h>

#include <cstdio>
#include <span>
#include <utility>

#include "qv-native/game_files.hpp"
#include "qv-native/menu_race.hpp"
#include "qv-native/telemetry.hpp"
#include "qv-race-sound/race_sound.hpp"
#include "qv-system/system.hpp"
#include "qv-visual/progress.hpp"

namespace qv_native {

std::expected<std::unique_ptr<Game>, std::string> load_game(const sandbox::Args& args,
                                                            const qv_sandbox::Options& asked_for,
                                                            const qv_render::Renderer& renderer) {
    qv_sandbox::Options options = asked_for;
    // The rest filter is set before anything is created, since the session, the picture and the
    // power play decision below all read it from these options.
    options.rest = sandbox::rest_filter(options.level, qv_system::environment("QV_REST"));
    const auto folder = sandbox::game_folder(args);
    if (!folder) return std::unexpected(folder.error());
    auto files = qv_sandbox::Files::open(*folder, options.level);
    if (!files) return std::unexpected(files.error());
    // A slot named in the arguments wins; otherwise a program with menus has the grid place worked
    // out from the archives, so the files must be open by now.
    if (args.opens_menus() && !args.slot) options.slot = place_on_grid(files->archives(), options);

    qv_visual::progress::say("race: ground, cars and drivers");
    auto session = qv_sandbox::Session::create(files->archives(), options);
    if (!session) return std::unexpected(session.error());

    const qv_visual::Output output{
        .format = renderer.format(), .width = renderer.width(), .height = renderer.height(), .caps = renderer.caps()};
    // Files and session are moved from here on, so later steps reach the archives through
    // game->files.
    auto game = std::make_unique<Game>(renderer.device(), output, options, std::move(*files), std::move(*session));
    game->race.view = args.view.value_or(0);
    // Power plays that were named, or that come with a rest filter, must load or the race fails.
    // With menus alone they are tried, and a failure is only printed.
    const bool needs_powerplays = args.powerplay || options.rest;
    if (needs_powerplays || args.opens_menus()) {
        const auto loaded = game->race.load_powerplays(game->files.archives(), options, args.powerplay.value_or(""),
                                                       qv_visual::PowerplayStart::ByCars);
        if (!loaded && needs_powerplays) return std::unexpected(loaded.error());
        if (!loaded) telemetry::print_error("no power plays: " + loaded.error());
    }
    sandbox::tell_what_is_missing(game->files, game->race.load_stats().left_out);
    game->show_hud(renderer, options);
    return game;
}

// The member order matters: files is built before race, which takes its archives, and is destroyed
// after it.
Game::Game(const qv_gpu::Device& device, const qv_visual::Output& output, const qv_sandbox::Options& options,
           qv_sandbox::Files opened, qv_sandbox::Session session)
    : files(std::move(opened)),
      race(device, output, files.archives(), options, std::move(session)),
      options_(options) {}

// Defined here because the header only declares NativeAudio, and unique_ptr needs the whole type
// to delete it.
Game::~Game() = default;

void Game::tick(const qv_sandbox::CarControls& controls, const qv_sandbox::Buttons& buttons) {
    // The race steps first, so the sound gets the session and the cues as this tick left them.
    race.tick(controls, buttons);
    std::span<const qv_sandbox::AudioCue> cues;
    if (race.powerplays) cues = race.powerplays->cues;
    if (audio_) audio_->tick(race.session, cues);
}

void Game::open_sound(const sandbox::Args& args) {
    const auto folder = sandbox::game_folder(args);
    if (!folder) return;
    qv_visual::progress::say("sound");
    const std::uint64_t opponents = race.session.sim.ai ? race.session.sim.ai->cars.size() : 0;
    // Reads the power plays already loaded, or null, so it belongs after load_game().
    qv_race_sound::Request request = qv_race_sound::race_request(*folder, files.archives(), options_, opponents,
                                                                 race.powerplays ? &*race.powerplays : nullptr);
    request.track = args.music_track.value_or(request.track);
    request.limiter = args.audio_limiter;
    auto opened = qv_race_sound::NativeAudio::open(std::move(request));
    // On failure audio_ stays null and tick() skips the sound.
    if (!opened) return telemetry::print_error("no sound: " + opened.error());
    audio_ = std::move(*opened);
    for (const std::string& note : audio_->notes()) fmt::print("{}\n", note);
}

void Game::show_hud(const qv_render::Renderer& renderer, const qv_sandbox::Options& options) {
    auto hud = qv_visual::HudLayer::create(renderer.device(), renderer.format(), files.resident,
                                           {options.mode, sandbox::language(qv_system::environment("QV_LANG"))});
    if (!hud) return telemetry::print_error("no HUD: " + hud.error());
    race.show_hud(*std::move(hud));
}

}  // namespace qv_native
