#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "qv-frontend/flow.hpp"
#include "qv-menu/cameras.hpp"
#include "qv-menu/cards.hpp"
#include "qv-menu/kept_picture.hpp"
#include "qv-menu/loader.hpp"
#include "qv-menu/renderer.hpp"

// The 3D scene behind the menus: each screen has its own, and the camera glides from one to the next.
namespace qv_menu {

class Backdrop {
public:
    struct Setup {
        const qv_gpu::Device& device;  // this and the archive must outlive the backdrop
        const qv_assets::ark::ArkSource& resident;
        MovieSource movies;
        qv_gpu::TextureFormat format;  // of what render() draws on
        qv_render::Caps caps;
        bool is_slow = false;  // the graphics card is a program: draw less, and only when something moves
        std::vector<std::string> vehicles = {};  // in the order in which players step through them
    };
    // Errors are texts for people.
    static std::expected<Backdrop, std::string> create(Setup setup);

    // Whether prepare_with will take a while. The vehicle is the highlighted one, if there is any.
    bool needs_load(qv_frontend::Stage stage, const std::optional<std::string>& vehicle) const;

    // Before each frame. A screen without a scene keeps the one before. The size is that of the picture. While
    // nothing moves, the vehicles are loaded that the player may want to see next.
    void prepare_with(std::uint32_t width, std::uint32_t height, qv_frontend::Stage stage,
                      const std::optional<std::string>& vehicle, qv_frontend::MainMenu& menu);

    // False when there is nothing to show yet. `dt` is the time since the last frame in s.
    bool render(const qv_gpu::TextureView& target, std::uint32_t width, std::uint32_t height, float dt);

    // Whether the main menu's selected entry can be read in the scene that is shown: then nobody else needs to draw the
    // menu.
    bool shows_menu() const;

private:
    Backdrop(Setup setup, qv_frontend::map::Map map);

    struct Size {
        std::uint32_t width, height;
    };
    Size drawn_size(std::uint32_t width, std::uint32_t height);
    void prepare_next(const std::string& vehicle, qv_frontend::Stage stage);
    void load(const std::string& key, const qv_frontend::map::Layer& layer, const std::optional<std::string>& vehicle,
              qv_frontend::MainMenu& menu, const Size& size);

    Setup setup_;
    qv_frontend::map::Map map_;
    Cameras cameras_;
    Stills stills_;
    std::unique_ptr<Loader> loader_;
    std::unique_ptr<LayerRenderer> renderer_;  // from the first layer on
    std::optional<KeptPicture> kept_;          // only where the graphics card is slow
    std::optional<std::string> current_;       // key of the layer that is shown
    std::unordered_map<std::string, Layer3d> layers_;
    std::size_t selected_ = 0;        // of the main menu, as its cards stand
    std::set<std::string> prepared_;  // vehicles near the highlighted one that were loaded in advance
    std::optional<qv_camera::Camera> from_, to_;
    float transition_ = 1;    // of the camera, from 0 to 1
    float since_change_ = 0;  // s since the scene changed, or since a vehicle was loaded in advance
    float time_ = 0;          // s
};

namespace backdrop {

// The camera on its way, which it takes in a second.
qv_camera::Camera glide(const qv_camera::Camera& from, const qv_camera::Camera& to, float share);

// A picture of one layer.
struct Wanted {
    std::string layer;
    std::optional<std::string> viewpoint = {};  // else the layer's first
    std::optional<std::string> vehicle = {};
    std::uint32_t frame = 0;  // of the cards' videos
    std::uint32_t width = 1280, height = 720;
};
struct Shot {
    std::vector<std::uint8_t> png;
    std::string report;  // one line
};
// With everything that belongs to it, however slow the graphics card is, and with all entries that the menu knows.
std::expected<Shot, std::string> shot(const Backdrop::Setup& setup, const Wanted& wanted);

}  // namespace backdrop
}  // namespace qv_menu
