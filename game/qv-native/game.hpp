#pragma once

#include <expected>
#include <filesystem>
#include <memory>
#include <string>

#include "qv-native/args.hpp"
#include "qv-render/renderer.hpp"
#include "qv-sandbox/game_files.hpp"
#include "qv-visual/race_on_screen.hpp"

namespace qv_race_sound {
class NativeAudio;
}

namespace qv_native {

// A race that is played in the window: all that is seen of it, and its sound.
class Game {
public:
    // The device must outlive it and stay where it is.
    Game(const qv_gpu::Device& device, const qv_visual::Output& output, const qv_sandbox::Options& options,
         qv_sandbox::Files opened, qv_sandbox::Session session);
    ~Game();

    void tick(const qv_sandbox::CarControls& controls, const qv_sandbox::Buttons& buttons);

    // Prints what there is to say about the sound. Without a sound card the race goes on in silence. Some sound cards
    // can be open only once, so the menus close theirs first.
    void open_sound(const sandbox::Args& args);

    // Prints why there is none; the race goes on without it.
    void show_hud(const qv_render::Renderer& renderer, const qv_sandbox::Options& options);

    const qv_sandbox::Files files;  // the picture reads from them as long as the race runs
    qv_visual::RaceOnScreen race;

private:
    const qv_sandbox::Options options_;
    std::unique_ptr<qv_race_sound::NativeAudio> audio_;  // null: no sound
};

// Finds the game's files and loads a race for the renderer's window, still without sound. The error is for people. The
// options name the game's folder and how the race is looked at.
std::expected<std::unique_ptr<Game>, std::string> load_game(const sandbox::Args& args, const qv_sandbox::Options& race,
                                                            const qv_render::Renderer& renderer);

}  // namespace qv_native
