#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-assets/ark.hpp"
#include "qv-frontend/menu.hpp"
#include "qv-gpu/gpu.hpp"
#include "qv-hud/raster.hpp"
#include "qv-menu/backdrop.hpp"
#include "qv-render/overlay.hpp"
#include "qv-settings/screen.hpp"
#include "qv-settings/storage.hpp"

namespace qv_menu {

// The menus in the running program: their data out of the resident archive, the career, the 3D scenes behind them, and
// what puts them on the screen. They are kept, but not drawn, while a race runs that they started.
class MenuLayer {
public:
    // What the menus need to be built. The device and the archive must outlive them.
    struct Setup {
        const qv_gpu::Device& device;
        qv_gpu::TextureFormat format;  // of what draw() draws on
        const qv_assets::ark::ArkSource& resident;
        std::size_t language = 0;  // English, French, German, Spanish, Italian
        qv_settings::Settings settings = {};
        qv_settings::Env env = {};
        std::unique_ptr<qv_settings::Storage> storage;  // for the settings
    };
    // Tells whether a track or level, by its name, can be raced here.
    using TrackFilter = std::function<bool(std::string_view)>;

    // Errors are texts for people.
    static std::expected<MenuLayer, std::string> create(Setup setup);
    static std::expected<MenuLayer, std::string> with_tracks(Setup setup, const TrackFilter& is_there);

    // Opens the season, with the player's progress: see load_career. Gives what the player should be told.
    std::expected<std::vector<std::string>, std::string> attach_career(
        std::unique_ptr<qv_settings::Storage> profile, std::optional<std::span<const std::uint8_t>> save = {});

    // Without a backdrop the menus stand before a dark ground.
    std::expected<void, std::string> attach_backdrop(MovieSource movies, const qv_render::Caps& caps, bool is_slow);
    void put_backdrop(Backdrop backdrop) { backdrop_.emplace(std::move(backdrop)); }  // one that was made elsewhere

    // Input, time and choice go straight to the menus.
    qv_frontend::Menu menu;

    // One frame: prepare() loads what the screen in front needs and may take a while when that changed; draw() follows,
    // with the seconds since the last frame.
    void prepare(std::uint32_t width, std::uint32_t height);
    void draw(const qv_gpu::TextureView& target, std::uint32_t width, std::uint32_t height, float dt);

    // Enters a race into the career and shows its results. Nothing without a career.
    std::optional<qv_career::finish::Summary> finish_race(const qv_career::finish::Race& race,
                                                          const qv_career::career::Outcome& outcome);

private:
    MenuLayer(const Setup& setup, qv_frontend::Menu built, qv_render::Overlay overlay);
    void update_overlay(std::uint32_t width, std::uint32_t height, bool bar_only);

    const qv_gpu::Device& device_;
    const qv_assets::ark::ArkSource& resident_;
    qv_gpu::TextureFormat format_;
    std::optional<qv_hud::Canvas> canvas_;  // from the first frame on
    qv_render::Overlay overlay_;
    std::optional<Backdrop> backdrop_;
};

}  // namespace qv_menu
