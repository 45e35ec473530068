#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>

#include "qv-gpu/gpu.hpp"
#include "qv-hud/feed.hpp"
#include "qv-modes/setup.hpp"
#include "qv-render/overlay.hpp"
#include "qv-sandbox/sim.hpp"

namespace qv_visual {

// The head-up display of a race: the game's own movies, which are told how the race stands, drawn on the processor and
// laid over the frame.
class HudLayer {
public:
    struct Request {
        std::optional<std::string> mode;  // the race's, by its name in the season
        std::size_t language = 0;         // English, French, German, Spanish, Italian
    };
    // Draws on textures of the given format. The error is for people.
    static std::expected<HudLayer, std::string> create(const qv_gpu::Device& device, qv_gpu::TextureFormat target,
                                                       const qv_sandbox::ArkSource& resident, const Request& request);
    // The same without a graphics card: only canvas() shows it.
    static std::expected<HudLayer, std::string> headless(const qv_sandbox::ArkSource& resident, const Request& request);

    // In every frame, also in one that is not drawn. The movies play on by what has passed of the race's time, in
    // seconds. A race that has nothing to tell shows no display.
    void update(const qv_sandbox::Sim& race, double time);
    // The same for a race that only the caller knows, so many seconds after the last time. It shows neither times nor
    // scores.
    void update(const qv_sandbox::Hud& race, double seconds);

    void draw(const qv_gpu::Device& device, const qv_gpu::TextureView& target, std::uint32_t width,
              std::uint32_t height);
    // What `draw` begins with: makes the picture to lay over the frame, if it is time for a new one. False when the
    // race shows none.
    bool refresh(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height);

    qv_hud::Canvas canvas(int width, int height);  // the display by itself, as it is now

    double redraw_interval = 1.0 / 30;  // s of the race, at least, between two pictures of the same size

private:
    HudLayer(qv_modes::setup::Kind kind, std::unique_ptr<qv_hud::HudMovies> movies);
    void show_event(const qv_sandbox::EventHud& event);
    bool redraw(int width, int height);
    void paint(qv_hud::Canvas& canvas);

    std::optional<qv_render::Overlay> overlay_;
    qv_modes::setup::Kind kind_;
    std::unique_ptr<qv_hud::HudMovies> movies_;
    std::string countdown_text_, overtake_text_, critical_text_;

    // What was told and drawn last.
    std::optional<std::int32_t> score_;
    std::uint32_t overtakes_ = 0;
    double race_time_ = 0;            // s
    double time_ = 0, drawn_at_ = 0;  // s that the movies have played
    bool is_shown_ = false;
    std::optional<qv_hud::Canvas> canvas_;
};

}  // namespace qv_visual
