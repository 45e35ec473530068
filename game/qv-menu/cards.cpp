/*
 * Supplies the pictures for the textures that a menu scene swaps. For each swap, card_feed chooses
 * between a still of a video, which Stills decodes once and keeps, and an entry that the menu
 * draws on a canvas. Whatever has no picture comes back as nothing.
 */
#include "qv-menu/cards.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "qv-base/files.hpp"
#include "qv-base/text.hpp"
#include "qv-gfx-formats/bink_video.hpp"

namespace qv_menu {
namespace {

using qv_world::Image;

constexpr const char* shared_video = "Screens/All/FE_MM_Static.bik";
constexpr int card_side = 256;  // pixels of an entry's movie

std::uint8_t to_byte(float value) {
    // Adding 0.5 rounds to the nearest: 0.5 gives 128, and 1 gives 255.5, cut to 255.
    return static_cast<std::uint8_t>(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f);
}

}  // namespace

MovieSource movies_in(std::filesystem::path folder) {
    // The function owns its copy of the folder, so it can outlive the caller's path.
    return [folder = std::move(folder)](std::string_view name) -> std::optional<std::vector<std::uint8_t>> {
        const auto path = qv_base::find_ignoring_case(folder, name);
        auto file = path ? qv_base::read_file(*path) : std::unexpected(std::error_code());
        if (!file) return std::nullopt;
        return std::move(*file);
    };
}

const std::optional<Image>& Stills::of(const std::string& video) {
    const auto [known, is_new] = known_.try_emplace(video);
    // A video that can't be read or decoded is remembered as nothing, so it isn't tried again at
    // each request.
    if (is_new) {
        const auto file = movies_(video);
        if (file) known->second = bink_frame(*file, frame_);
    }
    return known->second;
}

bool is_entry_movie(const qv_frontend::map::Swap& swap) {
    return !swap.bink && qv_base::equal_ignoring_case(swap.replacement, "FE_MediaModule03_Movie.gfx");
}

CardFeed card_feed(Stills& stills, qv_frontend::MainMenu* menu) {
    // Holds a reference and a plain pointer, so the stills and the menu must live as long as the
    // feed is used.
    return [&stills, menu](const Inst& instance, const qv_frontend::map::Swap& swap) -> std::optional<Image> {
        // The name of the chosen car stands in the list, not in the scene.
        if (!swap.bink && qv_base::equal_ignoring_case(swap.replacement, "vehicleselectname.gfx"))
            return Image{1, 1, {0, 0, 0, 0}};
        if (!instance.slot) return std::nullopt;
        const std::size_t item = instance.slot->item;
        if (swap.bink) {
            // Just the selected entry shows a video of its own, if it has one; the others share
            // one.
            const auto own = menu && item == menu->selected() ? menu->video_index(item) : std::nullopt;
            return stills.of(own ? fmt::format("Screens/MainMenu/FE_MM_Generic{}.bik", *own) : shared_video);
        }
        if (!is_entry_movie(swap) || !menu || item >= menu->count()) return std::nullopt;
        qv_hud::Canvas canvas(card_side, card_side);
        menu->draw_item(item, canvas);
        return picture_of(canvas);
    };
}

std::optional<Image> bink_frame(std::span<const std::uint8_t> file, std::uint32_t frame) {
    const auto video = qv_gfx_formats::Bink::parse(file);
    if (!video || video->frames == 0) return std::nullopt;
    auto decoder = qv_gfx_formats::bink_video::Decoder::create(*video);
    if (!decoder) return std::nullopt;
    // The check for 0 frames above keeps this from wrapping. With 10 frames, a wish for frame 12
    // gives the last, 9.
    const std::uint32_t wanted = std::min(frame, video->frames - 1);
    // The loop needs no end condition: wanted is below the number of frames, and a failure returns
    // earlier.
    for (std::uint32_t i = 0;; ++i) {  // each builds on those before it
        const auto packets = video->packets(i);
        if (!packets) return std::nullopt;
        const auto decoded = decoder->decode(packets->video);
        if (!decoded) return std::nullopt;
        if (i == wanted) return Image{(*decoded)->width, (*decoded)->height, (*decoded)->to_rgba()};
    }
}

Image picture_of(const qv_hud::Canvas& canvas) {
    Image picture = {static_cast<std::uint32_t>(canvas.width()), static_cast<std::uint32_t>(canvas.height()), {}};
    const auto light = canvas.additive();
    for (std::size_t i = 0; i < canvas.normal().size(); ++i) {
        const auto& colour = canvas.normal()[i];
        const float alpha = colour[3];
        for (std::size_t channel = 0; channel < 3; ++channel) {
            // Canvas colours are multiplied by their alpha, and the picture's aren't, so 0.2 at
            // alpha 0.4 becomes 0.5. The check avoids dividing by 0. Added light comes on top and
            // leaves alpha alone; to_byte cuts sums above 1.
            const float own = alpha > 0 ? colour[channel] / alpha : 0, added = light.empty() ? 0 : light[i][channel];
            picture.rgba.push_back(to_byte(own + added));
        }
        picture.rgba.push_back(to_byte(alpha));
    }
    return picture;
}

}  // namespace qv_menu
