/*
 * Joins the menus, the 3D scene behind them and the overlay that puts them on the screen. In each
 * frame prepare() tells the backdrop what the current screen needs; draw() then renders the scene,
 * brings the menu canvas up to date and lays it over the scene, or over a dark clear when there is
 * none. The canvas and its last upload are kept between frames, so an unchanged menu costs no
 * repainting. A career and a backdrop are attached after creation, and both read the archive again
 * through the reference kept here.
 */
#include "qv-menu/menu_layer.hpp"

#include <algorithm>
#include <utility>

#include "qv-menu/menu_data.hpp"

namespace qv_menu {

using qv_frontend::Menu;
using qv_frontend::ResidentSource;
using qv_frontend::Stage;

std::expected<MenuLayer, std::string> MenuLayer::create(Setup setup) {
    return with_tracks(std::move(setup), [](std::string_view) { return true; });
}

std::expected<MenuLayer, std::string> MenuLayer::with_tracks(Setup setup, const TrackFilter& is_there) {
    qv_frontend::MenuData data = menu_data(setup.resident);
    // Filtered before the data is moved into the menu, so that it never offers a track or level
    // that cannot be raced.
    std::erase_if(data.tracks, [&](const auto& track) { return !is_there(track.id); });
    std::erase_if(data.levels, [&](const std::string& level) { return !is_there(level); });
    const ResidentSource source(setup.resident);
    // Settings, environment and storage are moved out of `setup` here. What is read from it later,
    // below and in the constructor, is only references and plain values.
    auto menu = Menu::create(source, setup.language, std::move(data), std::move(setup.settings), std::move(setup.env),
                             std::move(setup.storage));
    if (!menu) {
        std::string error = "the front-end movies or string table are missing from resident.ark";
        for (const std::string& fault : qv_frontend::faults(source, setup.language)) error += "\n" + fault;
        return std::unexpected(error);
    }
    auto overlay = qv_render::Overlay::create(setup.device, setup.format);
    if (!overlay) return std::unexpected(overlay.error());
    return MenuLayer(setup, *std::move(menu), *std::move(overlay));
}

MenuLayer::MenuLayer(const Setup& setup, Menu built, qv_render::Overlay overlay)
    : menu(std::move(built)),
      device_(setup.device),
      resident_(setup.resident),
      format_(setup.format),
      overlay_(std::move(overlay)) {}

std::expected<std::vector<std::string>, std::string> MenuLayer::attach_career(
    std::unique_ptr<qv_settings::Storage> profile, std::optional<std::span<const std::uint8_t>> save) {
    // The storage is only lent to load_career and handed to the menu afterwards, so it must not be
    // moved earlier. By then the profile has been written once, even if the movie turns out to be
    // missing.
    auto loaded = load_career(resident_, *profile, save);
    if (!loaded) return std::unexpected(loaded.error());
    if (!menu.attach_career(ResidentSource(resident_), std::move(loaded->career), std::move(profile)))
        return std::unexpected("the season card movie is missing");
    return std::move(loaded->notes);
}

std::expected<void, std::string> MenuLayer::attach_backdrop(MovieSource movies, const qv_render::Caps& caps,
                                                            bool is_slow) {
    std::vector<std::string> vehicles;
    // The list made at creation was moved into the menu, so it is read from the archive anew, with
    // all cars of the database.
    for (const auto& vehicle : menu_data(resident_).vehicles) vehicles.push_back(vehicle.id);
    auto backdrop = Backdrop::create({.device = device_,
                                      .resident = resident_,
                                      .movies = std::move(movies),
                                      .format = format_,
                                      .caps = caps,
                                      .is_slow = is_slow,
                                      .vehicles = std::move(vehicles)});
    if (!backdrop) return std::unexpected(backdrop.error());
    put_backdrop(*std::move(backdrop));
    return {};
}

// ---- A frame

void MenuLayer::prepare(std::uint32_t width, std::uint32_t height) {
    if (!backdrop_) return;
    // Results stand before an empty scene: their lines could not be read before the cards of the main menu.
    const Stage stage = menu.results() ? Stage::Event : menu.flow().stage();
    const std::string* vehicle = menu.highlighted_vehicle();
    backdrop_->prepare_with(width, height, stage, vehicle ? std::optional(*vehicle) : std::nullopt, menu.main_menu());
}

void MenuLayer::draw(const qv_gpu::TextureView& target, std::uint32_t width, std::uint32_t height, float dt) {
    // render() is false as long as no screen has been prepared. The scene is drawn before the
    // menu's encoder is submitted, so that it lies underneath. Only a scene that was drawn and
    // shows the menu itself reduces the canvas to the bar.
    const bool has_scene = backdrop_ && backdrop_->render(target, width, height, dt);
    update_overlay(width, height, has_scene && backdrop_->shows_menu());

    qv_gpu::CommandEncoder encoder = device_.create_encoder("menu");
    if (!has_scene) {
        constexpr qv_gpu::Color night{0.02, 0.02, 0.04, 1.0};
        // Nothing is drawn in this pass; it is begun for its clear, without which the overlay
        // would lie on whatever the target held.
        encoder.begin_pass({.label = "menu_clear", .colors = {{.view = &target, .clear = night}}});
    }
    overlay_.draw(encoder, target);
    device_.submit(std::move(encoder));
}

void MenuLayer::update_overlay(std::uint32_t width, std::uint32_t height, bool bar_only) {
    // The processor pays for every pixel, so very large windows show the menus enlarged.
    constexpr std::uint32_t most_rows = 1080;
    // 3840 by 2160 becomes 1920 by 1080. The width is scaled first because it needs the old
    // height, and is at least 1: a window 1 wide and 2160 high would otherwise get a canvas of
    // width 0.
    if (height > most_rows) {
        width = std::max(width * most_rows / height, 1u);
        height = most_rows;
    }
    const int across = static_cast<int>(width), down = static_cast<int>(height);
    const bool is_new = !canvas_ || canvas_->width() != across || canvas_->height() != down;
    if (is_new) canvas_.emplace(across, down);
    // A new canvas is blank and must be painted even when the menu reports no change. Returning
    // here leaves the last upload in place, and draw() shows it again.
    if (!is_new && !menu.has_changed(bar_only)) return;
    canvas_->clear();
    menu.draw(*canvas_, bar_only);
    const auto& [over, add] = canvas_->to_overlay();
    overlay_.upload(device_, width, height, {over.rgba, over.changed}, {add.rgba, add.changed});
}

// ---- After a race

std::optional<qv_career::finish::Summary> MenuLayer::finish_race(const qv_career::finish::Race& race,
                                                                 const qv_career::career::Outcome& outcome) {
    return menu.finish_race(ResidentSource(resident_), race, outcome);
}

}  // namespace qv_menu
