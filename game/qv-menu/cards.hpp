#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-frontend/screens.hpp"
#include "qv-hud/raster.hpp"
#include "qv-menu/layer.hpp"

// The pictures on the cards of the main menu, which stand in its 3D scene.
namespace qv_menu {

// Gives a file of the movies folder by its name there, or nothing.
using MovieSource = std::function<std::optional<std::vector<std::uint8_t>>(std::string_view name)>;

MovieSource movies_in(std::filesystem::path folder);

// One frame of each video, decoded when it is first asked for.
class Stills {
public:
    explicit Stills(MovieSource movies, std::uint32_t frame = 0) : movies_(std::move(movies)), frame_(frame) {}

    const std::optional<qv_world::Image>& of(const std::string& video);  // nothing when it cannot be had

private:
    MovieSource movies_;
    std::uint32_t frame_;
    std::map<std::string, std::optional<qv_world::Image>> known_;
};

// Whether the map wants the movie there that tells what an entry is.
bool is_entry_movie(const qv_frontend::map::Swap& swap);

// The selected entry shows its own video, all others one that they share. `menu` may be null; both must outlive the
// feed.
CardFeed card_feed(Stills& stills, qv_frontend::MainMenu* menu);

// A frame of a video, or its last one when it is shorter.
std::optional<qv_world::Image> bink_frame(std::span<const std::uint8_t> file, std::uint32_t frame);

// What was drawn on a canvas, with straight alpha.
qv_world::Image picture_of(const qv_hud::Canvas& canvas);

}  // namespace qv_menu
