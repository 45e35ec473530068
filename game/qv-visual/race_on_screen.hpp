#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "qv-gpu/gpu.hpp"
#include "qv-sandbox/powerplay.hpp"
#include "qv-sandbox/session.hpp"
#include "qv-visual/fx.hpp"
#include "qv-visual/hud.hpp"
#include "qv-visual/letterbox.hpp"
#include "qv-visual/visual.hpp"

namespace qv_visual {

// What starts the power plays of a race, beside PowerplayLayer::trigger.
enum class PowerplayStart : std::uint8_t { ByCars, ByNobody };

// A race and all that is seen of it. The window shows it, and pictures are taken of it.
//
//     each tick of 1/60 s:   race.tick(controls, buttons);
//     each frame:            auto frame = race.frame(alpha);
//                            race.draw(surface_view, frame);
//
// What is to be seen with a race joins here, as a member that is told of every tick and frame.
class RaceOnScreen {
public:
    // The device and the archives must outlive it and stay where they are.
    RaceOnScreen(const qv_gpu::Device& device, const Output& output, const qv_sandbox::Archives& archives,
                 const qv_sandbox::Options& options, qv_sandbox::Session loaded);
    RaceOnScreen(const RaceOnScreen&) = delete;
    RaceOnScreen& operator=(const RaceOnScreen&) = delete;

    // Has the level's power plays take part, and follows one whose name contains the text. The error is for people.
    std::expected<void, std::string> load_powerplays(const qv_sandbox::Archives& archives,
                                                     const qv_sandbox::Options& options, std::string_view name,
                                                     PowerplayStart start);

    // Which power play that is, where it stands, and how many of its models there are to see. Once they are loaded.
    std::string describe_powerplay() const;

    // Shows the display from now on. Its first picture takes longest, and is drawn here: no frame of the race waits.
    void show_hud(HudLayer layer);

    void tick(const qv_sandbox::CarControls& controls, const qv_sandbox::Buttons& buttons);

    // Begins a frame, also one that is not drawn, and tells what it shows: see Session::frame.
    qv_sandbox::FrameView frame(float alpha);

    void draw(const qv_gpu::TextureView& output, const qv_sandbox::FrameView& frame);
    void draw_picture(const qv_gpu::TextureView& output, const qv_sandbox::FrameView& frame);  // and nothing over it

    void resize(std::uint32_t width, std::uint32_t height);  // of the output
    const LoadStats& load_stats() const { return visual_.stats(); }

    qv_sandbox::Session session;
    std::optional<qv_sandbox::PowerplayLayer> powerplays;  // once they are loaded
    std::uint32_t view = 0;                                // that of Visual::render

private:
    const qv_gpu::Device& device_;
    std::uint32_t width_, height_;  // of the output
    Visual visual_;
    RaceEffects effects_;
    std::optional<HudLayer> hud_;
    PowerplayModels* powerplay_models_ = nullptr;  // with `powerplays`; the visual's
    PowerplayStart powerplay_start_ = PowerplayStart::ByCars;
    Letterbox letterbox_;
};

}  // namespace qv_visual
