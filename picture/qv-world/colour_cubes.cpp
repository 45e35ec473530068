/*
 * Finds a level's colour cube among the archives and uploads it as a texture. choose_set() settles
 * the name of the set, load() walks from the most particular path to the most general, and
 * load_for_state() tries a single path without falling back. Both loaders pass the entry to
 * cube_in(), which turns a missing, unreadable or wrongly sized picture into an empty result.
 */
#include "qv-world/colour_cubes.hpp"

#include <algorithm>
#include <utility>

#include "qv-assets/texture.hpp"
#include "qv-base/text.hpp"
#include "qv-scene/texture.hpp"

namespace qv_world {
namespace {

using qv_level::RaceArchives;

constexpr std::uint32_t cube_side = 32;  // its slices lie side by side

// Lowers the set's name but takes the cube's as it is, so callers lower that themselves.
std::string path_of(std::string_view set, std::string_view cube) {
    return "colorcubes/" + qv_base::ascii_lower(set) + "/" + std::string(cube) + ".textures";
}

bool has_default(const RaceArchives& archives, std::string_view set) {
    return qv_level::archives::entry(archives, path_of(set, "default")).has_value();
}

std::optional<qv_gpu::Texture> cube_in(const qv_gpu::Device& device,
                                       const std::optional<std::vector<std::uint8_t>>& file) {
    if (!file) return std::nullopt;
    const auto container = qv_assets::texture::Sxet::parse(*file);
    if (!container || container->entry_image.empty() || !container->entry_image[0]) return std::nullopt;
    const auto image = container->dds(*file, *container->entry_image[0]);
    // The 32 slices in a row make a picture of 1024 x 32; other sizes are refused.
    if (!image || image->width != cube_side * cube_side || image->height != cube_side) return std::nullopt;
    auto texture = qv_scene::texture::upload(device, *image, false);
    if (!texture) return std::nullopt;
    return std::move(texture->texture);
}

}  // namespace

std::string colour_cubes::choose_set(const RaceArchives& archives, std::string_view preferred,
                                     std::string_view fallback) {
    if (!preferred.empty() && has_default(archives, preferred)) return qv_base::ascii_lower(preferred);
    // One time of day goes by two names.
    const bool is_renamed = qv_base::equal_ignoring_case(fallback, "sunrise") && !has_default(archives, fallback);
    // Reached when the wanted set has no default cube. "sunrise" gives way to "morning" just when
    // the first lacks a default and the second has one.
    if (is_renamed && has_default(archives, "morning")) return "morning";
    return std::string(fallback);
}

std::optional<qv_gpu::Texture> colour_cubes::load(const qv_gpu::Device& device, const RaceArchives& archives,
                                                  std::string_view set, const std::optional<std::string>& cube) {
    std::vector<std::string> places;
    if (cube) {
        std::string name = qv_base::ascii_lower(*cube);
        std::ranges::replace(name, ' ', '_');
        places = {path_of(set, name), "colorcubes/" + name + ".textures"};
    }
    places.push_back(path_of(set, "default"));
    places.emplace_back("colorcubes/default.textures");
    // For the cube "Warm Dusk" in the set "Sunset" the order is colorcubes/sunset/warm_dusk,
    // colorcubes/warm_dusk, colorcubes/sunset/default, colorcubes/default. The first entry found
    // decides: if it can't be decoded, the result is empty and later places are not tried.
    for (const std::string& place : places) {
        if (const auto file = qv_level::archives::entry(archives, place)) return cube_in(device, file);
    }
    return std::nullopt;
}

std::optional<qv_gpu::Texture> colour_cubes::load_for_state(const qv_gpu::Device& device, const RaceArchives& archives,
                                                            std::string_view set, std::string_view state) {
    return cube_in(device, qv_level::archives::entry(archives, path_of(set, qv_base::ascii_lower(state))));
}

}  // namespace qv_world
