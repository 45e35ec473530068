#include "qv-native/game.hpp"

#include <fmt/format.h>

#include <cstdio>
#include <span>
#include <utility>

#include "qv-native/audio.hpp"
#include "qv-native/game_files.hpp"
#include "qv-system/system.hpp"
#include "qv-visual/progress.hpp"

namespace qv_native {

std::expected<std::unique_ptr<Game>, std::string> load_game(const sandbox::Args& args,
                                                            const qv_sandbox::Options& asked_for,
                                                            const qv_render::Renderer& renderer) {
    qv_sandbox::Options race = asked_for;
    race.rest = sandbox::rest_filter(race.level, qv_system::environment("QV_REST"));
    const auto folder = sandbox::game_folder(args);
    if (!folder) return std::unexpected(folder.error());
    auto files = qv_sandbox::Files::open(*folder, race.level);
    if (!files) return std::unexpected(files.error());

    qv_visual::progress::say("race: ground, cars and drivers");
    auto session = qv_sandbox::Session::create(files->archives(), race);
    if (!session) return std::unexpected(session.error());

    const qv_visual::Output output{
        .format = renderer.format(), .width = renderer.width(), .height = renderer.height(), .caps = renderer.caps()};
    auto game = std::make_unique<Game>(renderer.device(), output, race, std::move(*files), std::move(*session),
                                       args.view.value_or(0));
    const bool needs_powerplays = args.powerplay || race.rest;
    if (needs_powerplays || !args.asks_for_a_race()) {
        const auto loaded = game->load_powerplays(race, args.powerplay.value_or(""));
        if (!loaded && needs_powerplays) return std::unexpected(loaded.error());
        if (!loaded) fmt::print(stderr, "no power plays: {}\n", loaded.error());
    }
    qv_visual::progress::say("sound");
    game->open_sound(*folder, race, args);
    return game;
}

Game::Game(const qv_gpu::Device& device, const qv_visual::Output& output, const qv_sandbox::Options& race,
           qv_sandbox::Files files, qv_sandbox::Session loaded, std::uint32_t view)
    : device_(device),
      files_(std::move(files)),
      session_(std::move(loaded)),
      visual_(device, output, files_.archives(), race, session_.frame(1).placement.cars.size()),
      effects_(qv_sandbox::RaceEffects::load(files_.archives(), visual_.rig())),
      letterbox_(device, output.format),
      width_(output.width),
      height_(output.height),
      view_(view) {}

Game::~Game() = default;

void Game::tick(const qv_sandbox::CarControls& controls, const qv_sandbox::Buttons& buttons) {
    const qv_sandbox::TickReport& report = session_.tick_with(controls, buttons);
    effects_.tick(session_.sim, report);
    if (powerplays_) {
        powerplays_->tick(session_.sim);
        powerplay_models_->update(*powerplays_);
        effects_.tick_powerplays(*powerplays_);
    }
    play_sounds();
}

void Game::play_sounds() {
    std::span<const qv_sandbox::AudioCue> cues;
    if (powerplays_) cues = powerplays_->cues;
    if (audio_) {
        for (const std::string_view sound : session_.sim.sounds) audio_->play_event(sound);
        audio_->tick(session_, cues);
    }
    session_.sim.sounds.clear();
    if (powerplays_) powerplays_->cues.clear();
}

std::expected<void, std::string> Game::load_powerplays(const qv_sandbox::Options& race, std::string_view name) {
    auto layer = qv_sandbox::PowerplayLayer::load(files_.archives(), race, name);
    if (!layer) return std::unexpected(layer.error());
    powerplays_ = std::move(*layer);
    powerplay_models_ = &visual_.show_powerplays(files_.archives(), race, *powerplays_, session_.sim.rest);
    return {};
}

void Game::open_sound(const std::filesystem::path& folder, const qv_sandbox::Options& race, const sandbox::Args& args) {
    const std::uint64_t opponents = session_.sim.ai ? session_.sim.ai->cars.size() : 0;
    audio::Request request =
        audio::race_request(folder, files_.archives(), race, opponents, powerplays_ ? &*powerplays_ : nullptr);
    request.track = args.music_track.value_or(request.track);
    request.limiter = args.audio_limiter;
    auto opened = audio::NativeAudio::open(std::move(request));
    if (!opened) {
        fmt::print(stderr, "no sound: {}\n", opened.error());
        return;
    }
    audio_ = std::move(*opened);
    for (const std::string& note : audio_->notes()) fmt::print("{}\n", note);
}

void Game::start_powerplay() {
    if (powerplays_) powerplays_->trigger();
}

void Game::draw(const qv_gpu::TextureView& output, float alpha) {
    const qv_sandbox::FrameView frame = session_.frame(alpha);
    visual_.render(output, frame, effects_.sprites(frame.camera.position), view_);
    if (const auto& intro = session_.intro()) {
        qv_gpu::CommandEncoder encoder = device_.create_encoder("letterbox");
        letterbox_.draw(encoder, output, width_, height_, intro->letterbox());
        device_.submit(std::move(encoder));
    }
}

void Game::resize(std::uint32_t width, std::uint32_t height) {
    width_ = width;
    height_ = height;
    visual_.resize(width, height);
}

}  // namespace qv_native
