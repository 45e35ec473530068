#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <string>

#include "qv-native/args.hpp"
#include "qv-render/renderer.hpp"
#include "qv-sandbox/game_files.hpp"
#include "qv-sandbox/session.hpp"
#include "qv-visual/letterbox.hpp"
#include "qv-visual/visual.hpp"

namespace qv_native {

// One race that is played in the window: the session, and all that shows it to the player.
//
// What joins later (the level's power plays, its sound, a HUD) is an optional member here. It is loaded in load_game
// and told of every tick in `tick` and of every frame in `draw`; the race runs without it.
class Game {
public:
    // The device must outlive it and stay where it is. `view` is that of Visual::render.
    Game(const qv_gpu::Device& device, const qv_visual::Output& output, const qv_sandbox::Options& race,
         qv_sandbox::Files files, qv_sandbox::Session loaded, std::uint32_t view);

    void tick(const qv_sandbox::CarControls& controls, const qv_sandbox::Buttons& buttons);

    // Draws what lies between the last two ticks: see Session::frame.
    void draw(const qv_gpu::TextureView& output, float alpha);
    void resize(std::uint32_t width, std::uint32_t height);

    const qv_visual::LoadStats& load_stats() const { return visual_.stats(); }

private:
    const qv_gpu::Device& device_;
    qv_sandbox::Files files_;  // the picture reads from them as long as the race runs

public:
    qv_sandbox::Session session;

private:
    qv_visual::Visual visual_;
    qv_visual::Letterbox letterbox_;
    std::uint32_t width_, height_;  // of the output
    std::uint32_t view_;
};

// Finds the game's files and loads a race for the renderer's window. The error is for people. The options name the
// game's folder and how the race is looked at.
std::expected<std::unique_ptr<Game>, std::string> load_game(const sandbox::Args& args, const qv_sandbox::Options& race,
                                                            const qv_render::Renderer& renderer);

}  // namespace qv_native
