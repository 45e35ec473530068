/*
 * Keeps one loaded 3D layer per menu screen and moves a camera between them. Before a frame,
 * prepare_with picks the layer of the stage, loads it if it is new, sets the start and end of the
 * camera's way, and uses quiet moments to load vehicles in advance. After that, render advances
 * the clocks and draws; the clocks that prepare_with waits for move nowhere else. The free
 * function shot makes a single picture with a loader and renderer of its own and shares no state
 * with a running backdrop.
 */
#include "qv-menu/backdrop.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>

#include "qv-base/debug.hpp"
#include "qv-base/png.hpp"
#include "qv-base/text.hpp"
#include "qv-world/scene_camera.hpp"

namespace qv_menu {
namespace {

using qv_frontend::MainMenu;
using qv_frontend::Stage;
using qv_frontend::map::Layer;
using qv_frontend::map::Map;
using qv_math::V3;
using Clock = std::chrono::steady_clock;

constexpr std::string_view main_menu = "FE_main_menu", vehicle_select = "FE_vehicle_select";
// The slash keeps the keys of vehicles apart from the plain screen name, which is the key when no
// vehicle is highlighted.
const std::string vehicle_key_start = std::string(vehicle_select) + "/";

// Each vehicle that is loaded in advance stops the picture for a moment, so that waits until everything stands still.
constexpr float calm = 1;  // s, as long as the camera is on its way

// Its layer has the same name. Races have none.
std::string_view screen_of(Stage stage) {
    // Mode and Track share a screen, so going from one to the other changes no key and starts no
    // camera movement.
    switch (stage) {
        case Stage::Title:
            return "FE_title_screen";
        case Stage::MainMenu:
            return main_menu;
        case Stage::Episode:
            return "FE_episode_select";
        case Stage::Event:
            return "FE_event_select";
        case Stage::Mode:
        case Stage::Track:
            return "FE_quick_play";
        case Stage::Vehicle:
            return vehicle_select;
        case Stage::Settings:
            return "FE_options";
        case Stage::Race:
            break;
    }
    return {};
}

// Each vehicle has a layer of its own.
std::string key_of(std::string_view screen, const std::optional<std::string>& vehicle) {
    // With vehicle "a" the vehicle screen gives "FE_vehicle_select/a". Other screens ignore the
    // vehicle, so a change of it doesn't load them again.
    return screen == vehicle_select && vehicle ? vehicle_key_start + *vehicle : std::string(screen);
}

// An absent file and one that can't be parsed both end as a text that starts with the path.
std::expected<Map, std::string> read_map(const qv_assets::ark::ArkSource& resident) {
    constexpr const char* path = "ui/frontend/frontendmapv2.xml";
    const auto file = qv_level::archives::entry(resident, path);
    if (!file) return std::unexpected(std::string(path) + " is missing from resident.ark");
    auto map = Map::parse(qv_base::repair_utf8({reinterpret_cast<const char*>(file->data()), file->size()}));
    if (!map) return std::unexpected(std::string(path) + ": " + map.error());
    return map;
}

double seconds_since(Clock::time_point start) {
    return std::chrono::duration<double>(Clock::now() - start).count();
}

}  // namespace

// The map is read before the object exists, so the constructor has no failure to report.
std::expected<Backdrop, std::string> Backdrop::create(Setup setup) {
    auto map = read_map(setup.resident);
    if (!map) return std::unexpected(map.error());
    return Backdrop(std::move(setup), std::move(*map));
}

// The later members read setup_, not the parameter, which has been moved from by then. This relies
// on setup_ being declared first in the class.
Backdrop::Backdrop(Setup setup, Map map)
    : setup_(std::move(setup)),
      map_(std::move(map)),
      cameras_(setup_.resident),
      stills_(setup_.movies),
      loader_(std::make_unique<Loader>(setup_.device, setup_.resident)) {
    if (setup_.is_slow) kept_.emplace(setup_.device, setup_.format);
}

// Builds the same key as prepare_with, so both agree on what is loaded already. Stages without a
// screen need nothing.
bool Backdrop::needs_load(Stage stage, const std::optional<std::string>& vehicle) const {
    const std::string_view screen = screen_of(stage);
    return !screen.empty() && !layers_.contains(key_of(screen, vehicle));
}

// Outside the main menu the search is skipped and the answer is false. Inside it, one visible item
// that shows the selected entry is enough.
bool Backdrop::shows_menu() const {
    const auto shown = current_ == main_menu ? layers_.find(*current_) : layers_.end();
    const auto shows_selected = [&](const Item& item) {
        return item.shows_entry() && !item.hidden && item.instance.slot->item == selected_;
    };
    return shown != layers_.end() && std::ranges::any_of(shown->second.items, shows_selected);
}

// ---- Before a frame

void Backdrop::prepare_with(std::uint32_t width, std::uint32_t height, Stage stage,
                            const std::optional<std::string>& vehicle, MainMenu& menu) {
    const std::string_view screen = screen_of(stage);
    const Layer* layer = screen.empty() ? nullptr : map_.layer(screen);
    // Leaving here keeps current_ and the camera as they are, so render goes on with the scene
    // before.
    if (!layer) return;
    const std::string key = key_of(screen, vehicle);
    // Whatever can fail is settled before the camera's state changes: without a viewpoint or a
    // pose the old scene stays complete.
    if (current_ != key) {
        if (layer->viewpoints.empty()) return;
        const auto pose = screen == vehicle_select && vehicle
                              ? cameras_.vehicle_pose(*layer, *vehicle)
                              : cameras_.viewpoint_pose(*layer, layer->viewpoints.front().name);
        if (!pose) return;
        if (!layers_.contains(key)) load(key, *layer, vehicle, menu, drawn_size(width, height));
        // This must come before to_ and transition_ are overwritten, as it reads the old way. If
        // the screen changes at 0.5, the new way starts from the point halfway, and the camera
        // doesn't jump.
        from_ = current_ ? backdrop::glide(*from_, *to_, transition_) : *pose;  // it may still be on its way
        to_ = *pose;
        transition_ = current_ ? 0 : 1;  // the first screen is there at once
        current_ = key;
        // The first screen starts with a finished transition and may count as at rest at once.
        // Without this mark its picture might not be drawn.
        if (kept_) kept_->is_outdated = true;
        since_change_ = 0;
    }
    // The layer is already loaded here, so a new selection moves its cards and feeds their
    // pictures again without loading the scene anew. A layer that load has just made has the same
    // selection and skips this.
    if (screen == main_menu && menu.selected() != selected_) {
        selected_ = menu.selected();
        // The key is known to be there: it equals current_, and layers of screens other than the
        // vehicles' are never erased.
        Layer3d& shown = layers_.at(key);
        shown.retarget(instances(*layer, menu.count(), selected_));
        shown.refeed(card_feed(stills_, &menu));
        since_change_ = 0;
    }
    if (vehicle && since_change_ >= calm) prepare_next(*vehicle, stage);
}

void Backdrop::load(const std::string& key, const Layer& layer, const std::optional<std::string>& vehicle,
                    MainMenu& menu, const Size& size) {
    const auto is_vehicle_key = [](std::string_view one) { return one.starts_with(vehicle_key_start); };
    const bool is_of_vehicle = is_vehicle_key(key);
    // The old vehicle's layer goes before the new one is loaded, so the two don't take up memory
    // together. Coming back to a vehicle therefore loads its layer again.
    if (is_of_vehicle)  // only one has its layer at a time
        std::erase_if(layers_, [&](const auto& known) { return is_vehicle_key(known.first); });

    const auto start = Clock::now();
    // Done once, with the first layer. The light goes into the loader before the renderer is built
    // from it, and later layers share both.
    if (!renderer_) {
        loader_->add_light();
        renderer_ = std::make_unique<LayerRenderer>(
            setup_.device, *loader_,
            LayerRenderer::Output{setup_.format, setup_.caps, size.width, size.height, !setup_.is_slow});
    }
    // Noted here so that prepare_with, which compares next, finds no change and doesn't set up the
    // cards twice.
    if (key == main_menu) selected_ = menu.selected();
    std::vector<Inst> all = instances(layer, menu.count(), menu.selected());
    // If no instance can be made for the vehicle, the layer is loaded without a car.
    if (const auto car = is_of_vehicle ? car_instance(layer, *vehicle) : std::nullopt) all.push_back(*car);
    Layer3d loaded = loader_->load(layer, std::move(all), card_feed(stills_, &menu), size.width, size.height);
    fmt::print(stderr, "layer {}: {} models, {} draws, {} missing textures, {:.1f} s\n", layer.name,
               loaded.stats.models, loaded.stats.draws, loaded.stats.missing_textures, seconds_since(start));
    if (!loaded.stats.not_found.empty())
        fmt::print(stderr, "layer {} lacks models: {}\n", layer.name, qv_base::debug(loaded.stats.not_found));
    layers_.insert_or_assign(key, std::move(loaded));
}

// The highlighted vehicle, then the next one and the one before: those already where a race is chosen, so that nothing
// stops while players step through the vehicles.
void Backdrop::prepare_next(const std::string& vehicle, Stage stage) {
    // On these three stages just the highlighted vehicle is loaded in advance.
    const bool with_neighbours = stage != Stage::Title && stage != Stage::MainMenu && stage != Stage::Settings;
    std::vector<std::string> wanted = {vehicle};
    const std::vector<std::string>& all = setup_.vehicles;
    // A vehicle that isn't in the list gives all.size(), and the check below then leaves out the
    // neighbours.
    const auto place = static_cast<std::size_t>(std::ranges::find(all, vehicle) - all.begin());
    if (with_neighbours && place < all.size()) {
        // A step of size - 1 goes back by one without an unsigned number falling below zero. With
        // 5 vehicles and place 0, the steps 1 and 4 give places 1 and 4, so the list wraps around.
        for (const std::size_t step : {std::size_t{1}, all.size() - 1})
            wanted.push_back(all[(place + step) % all.size()]);
    }
    // The loader keeps only some vehicles: whoever comes back to one may need its neighbours again.
    std::erase_if(prepared_, [&](const std::string& v) { return std::ranges::count(wanted, v) == 0; });
    // The order of wanted is the order of loading, and one call loads at most one vehicle.
    const auto next = std::ranges::find_if(wanted, [&](const std::string& v) { return !prepared_.contains(v); });
    if (next == wanted.end()) return;
    // Noted before the loading and whatever comes of it, so that a vehicle without an instance
    // isn't tried again in each frame.
    prepared_.insert(*next);
    // The next vehicle has to wait for another calm second, which spreads the stops out.
    since_change_ = 0;
    const Layer* layer = map_.layer(vehicle_select);
    if (const auto car = layer ? car_instance(*layer, *next) : std::nullopt) loader_->prepare(*car);
}

// The kept picture decides its own size once it is told that of the target. Loading and rendering
// both ask here, so the layer and the renderer get the same size.
Backdrop::Size Backdrop::drawn_size(std::uint32_t width, std::uint32_t height) {
    if (!kept_) return {width, height};
    kept_->resize(width, height);
    return {kept_->picture().width(), kept_->picture().height()};
}

// ---- A frame

bool Backdrop::render(const qv_gpu::TextureView& target, std::uint32_t width, std::uint32_t height, float dt) {
    const auto shown = current_ ? layers_.find(*current_) : layers_.end();
    if (shown == layers_.end()) return false;
    Layer3d& layer = shown->second;
    // Taken before the clocks move, so it tells whether the last drawn frame already showed the
    // final state. At a transition of 0.98 and a dt of 0.05 this is false, and the frame at 1.03
    // is still drawn; the next one can be skipped.
    const bool is_at_rest = transition_ >= 1 && layer.is_at_rest();  // and was drawn so
    // Grows past 1 without harm, as glide treats anything from 1 on as arrived.
    transition_ += dt;
    since_change_ += dt;
    time_ += dt;
    layer.advance(dt);

    const Size size = drawn_size(width, height);
    renderer_->resize(size.width, size.height);
    // The camera gets the size of the target, not the drawn size, which may differ when the
    // picture is kept.
    const auto camera = qv_world::scene_camera(backdrop::glide(*from_, *to_, transition_), width, height);
    if (!kept_) {
        renderer_->render_to(layer, camera, time_, target);
        return true;
    }
    // Drawing the scene is skipped when nothing has moved, but the kept picture still goes onto
    // the target in each frame.
    if (kept_->is_outdated || !is_at_rest) renderer_->render_to(layer, camera, time_, kept_->picture().view());
    kept_->is_outdated = false;
    kept_->show(target);
    return true;
}

// The share is eased so that the camera starts and stops softly: 0.25 becomes 2.5 * 0.0625 =
// 0.156, and 0.5 stays 0.5. From 1 on the target camera is returned as it is, with no rounding
// left over. Fields that aren't mixed here keep the values of the start until then.
qv_camera::Camera backdrop::glide(const qv_camera::Camera& from, const qv_camera::Camera& to, float share) {
    if (share >= 1) return to;
    const float t = std::max(share, 0.0f), eased = (3 - 2 * t) * t * t;
    const auto mixed = [&](const V3& a, const V3& b) { return qv_math::mix(a, b, eased); };
    qv_camera::Camera camera = from;
    camera.position = mixed(from.position, to.position);
    camera.fov_16_to_9 = qv_math::mix(from.fov_16_to_9, to.fov_16_to_9, eased);
    auto& [side, up, forward] = camera.basis;
    // Mixed axes are neither of length 1 nor at right angles. So forward is normalised first, the
    // part of up that lies along it is taken away, and side follows from the two. The order
    // matters, since each step uses the one before.
    forward = qv_camera::math::normalised(mixed(from.basis.forward, to.basis.forward));
    up = mixed(from.basis.up, to.basis.up);
    up = qv_camera::math::normalised(up - dot(up, forward) * forward);
    side = cross(up, forward);
    return camera;
}

// ---- Pictures for review

namespace {

constexpr MainMenu::Item all_entries[] = {{"TEXT_SEASON", "TEXT_SEASON_HELP"},
                                          {"TEXT_QUICKPLAY", "TEXT_QUICKPLAY_HELP"},
                                          {"TEXT_ONLINE", "TEXT_FE_online_play_NAME_HELP"},
                                          {"TEXT_LAN", "TEXT_LAN_HELP"},
                                          {"TEXT_PROFILE", "TEXT_PROFILE_HELP"},
                                          {"TEXT_SPLIT_SCREEN", "TEXT_SPLIT_SCREEN_HELP"},
                                          {"TEXT_OPTIONS", "TEXT_OPTIONS_HELP"},
                                          {"TEXT_CONTROLS", "TEXT_CONTROLS_HELP"},
                                          {"TEXT_EXTRAS", "TEXT_EXTRAS_HELP"},
                                          {"TEXT_QUIT", "TEXT_QUIT_HELP"}};

// The main menu with everything that the game knows, after its movies have come to rest.
std::optional<MainMenu> full_menu(const qv_assets::ark::ArkSource& resident) {
    // Failure to load the assets or to build the menu gives nothing, and shot then makes its
    // picture without a menu to draw the cards from.
    const qv_frontend::ResidentSource source(resident);
    constexpr std::size_t english = 0;
    const auto assets = qv_frontend::Assets::load(source, english);
    if (!assets) return std::nullopt;
    auto menu = MainMenu::create(*assets, source, {std::begin(all_entries), std::end(all_entries)});
    if (menu) menu->advance(2);
    return menu;
}

}  // namespace

// Works through the steps of a running backdrop once: find the layer, the pose and the instances,
// load, draw, encode. It doesn't look at is_slow, so the picture has the wanted size.
std::expected<backdrop::Shot, std::string> backdrop::shot(const Backdrop::Setup& setup, const Wanted& wanted) {
    const auto map = read_map(setup.resident);
    if (!map) return std::unexpected(map.error());
    const Layer* layer = map->layer(wanted.layer);
    if (!layer) {
        std::vector<std::string> names;
        for (const Layer& known : map->layers) names.push_back(known.name);
        // The known names are listed so that a mistyped layer can be put right from the message.
        return std::unexpected(fmt::format("no layer {}; layers: {}", wanted.layer, fmt::join(names, ", ")));
    }
    // Must stand before front() below, which needs at least one viewpoint.
    if (!wanted.viewpoint && layer->viewpoints.empty()) return std::unexpected("the layer has no camera viewpoint");
    const std::string viewpoint = wanted.viewpoint ? *wanted.viewpoint : layer->viewpoints.front().name;
    const Cameras cameras(setup.resident);
    // A viewpoint that is asked for wins over the pose that follows the vehicle. The vehicle
    // itself is still placed in the layer.
    const bool follows_vehicle =
        qv_base::equal_ignoring_case(wanted.layer, vehicle_select) && wanted.vehicle && !wanted.viewpoint;
    const auto pose =
        follows_vehicle ? cameras.vehicle_pose(*layer, *wanted.vehicle) : cameras.viewpoint_pose(*layer, viewpoint);
    if (!pose) return std::unexpected("no viewpoint " + viewpoint);

    // The number of entries comes from the list, not from the menu, so the cards stand in their
    // places even if full_menu gives nothing.
    std::vector<Inst> all = instances(*layer, std::size(all_entries), 0);
    if (const auto car = wanted.vehicle ? car_instance(*layer, *wanted.vehicle) : std::nullopt) all.push_back(*car);
    Stills stills(setup.movies, wanted.frame);
    // The feed keeps a pointer to this menu and a reference to stills, so both have to live on
    // through the loading.
    auto menu = full_menu(setup.resident);

    const auto start = Clock::now();
    Loader loader(setup.device, setup.resident);
    loader.add_light();
    Layer3d loaded =
        loader.load(*layer, std::move(all), card_feed(stills, menu ? &*menu : nullptr), wanted.width, wanted.height);
    // Taken before the renderer is made, so the reported time covers the loader, the light and the
    // layer.
    const double seconds = seconds_since(start);
    LayerRenderer renderer(setup.device, loader,
                           {qv_gpu::TextureFormat::Rgba8Unorm, setup.caps, wanted.width, wanted.height});
    const auto pixels = renderer.render(loaded, qv_world::scene_camera(*pose, wanted.width, wanted.height), 0);
    if (!pixels) return std::unexpected(pixels.error());

    const Stats& stats = loaded.stats;
    return Shot{
        qv_base::encode_png(wanted.width, wanted.height, *pixels),
        fmt::format("layer {} from {}: loaded in {:.1f} s, {} models drawn ({} draws, {} build errors, {} missing "
                    "textures), not found {}, first error {}, swaps {}",
                    layer->name, viewpoint, seconds, stats.models, stats.draws, stats.build_errors,
                    stats.missing_textures, qv_base::debug(stats.not_found), qv_base::debug(stats.first_error),
                    qv_base::debug(stats.swaps))};
}

}  // namespace qv_menu
