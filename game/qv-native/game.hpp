#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "qv-native/args.hpp"
#include "qv-render/renderer.hpp"
#include "qv-sandbox/fx.hpp"
#include "qv-sandbox/game_files.hpp"
#include "qv-sandbox/powerplay.hpp"
#include "qv-sandbox/session.hpp"
#include "qv-visual/letterbox.hpp"
#include "qv-visual/visual.hpp"

namespace qv_native {

namespace audio {
class NativeAudio;
}

// One race that is played in the window: the session, and all that shows it to the player.
//
// What joins (the level's power plays, the sound, and later a HUD) is an optional member here. It is loaded in
// load_game and told of every tick in `tick` and of every frame in `draw`; the race runs without it.
class Game {
public:
    // The device must outlive it and stay where it is. `view` is that of Visual::render.
    Game(const qv_gpu::Device& device, const qv_visual::Output& output, const qv_sandbox::Options& race,
         qv_sandbox::Files files, qv_sandbox::Session loaded, std::uint32_t view);

    ~Game();

    void tick(const qv_sandbox::CarControls& controls, const qv_sandbox::Buttons& buttons);

    // Draws what lies between the last two ticks: see Session::frame.
    void draw(const qv_gpu::TextureView& output, float alpha);
    void resize(std::uint32_t width, std::uint32_t height);

    // Has the level's power plays take part, and follows one whose name contains the text. The error is for people.
    std::expected<void, std::string> load_powerplays(const qv_sandbox::Options& race, std::string_view name);
    void start_powerplay();  // that one, if there is any; once

    // Prints what there is to say about the sound. Without a sound card the race goes on in silence.
    void open_sound(const std::filesystem::path& game_folder, const qv_sandbox::Options& race,
                    const sandbox::Args& args);

    qv_sandbox::Session& session() { return session_; }
    const qv_visual::LoadStats& load_stats() const { return visual_.stats(); }

private:
    void play_sounds();

    const qv_gpu::Device& device_;
    qv_sandbox::Files files_;  // the picture reads from them as long as the race runs
    qv_sandbox::Session session_;
    qv_visual::Visual visual_;
    qv_sandbox::RaceEffects effects_;
    std::optional<qv_sandbox::PowerplayLayer> powerplays_;
    qv_visual::PowerplayModels* powerplay_models_ = nullptr;  // with `powerplays_`; the visual's
    std::unique_ptr<audio::NativeAudio> audio_;
    qv_visual::Letterbox letterbox_;
    std::uint32_t width_, height_;  // of the output
    std::uint32_t view_;
};

// Finds the game's files and loads a race for the renderer's window. The error is for people. The options name the
// game's folder and how the race is looked at.
std::expected<std::unique_ptr<Game>, std::string> load_game(const sandbox::Args& args, const qv_sandbox::Options& race,
                                                            const qv_render::Renderer& renderer);

}  // namespace qv_native
