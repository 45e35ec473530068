/*
 * Finds the textures of a menu model by searching a short list of containers, and writes pictures
 * as DDS files. Bank::open derives the container paths from the model's path and loads each
 * through a cache that the caller keeps, so that models share containers and their GPU textures.
 * Lookups go through the containers in that order, and the first hit wins. Overrides come before
 * them and are kept out of the sharing, because their pictures change for one model alone.
 */
#include "qv-menu/textures.hpp"

#include <algorithm>

#include "qv-base/text.hpp"
#include "qv-level/names.hpp"

namespace qv_menu {
namespace {

const std::string cars_folder = "vehicles/frontend/bodies/";

// The order is the order of search: the model's own container, for a car then its body, wheels and
// the generic set, and the common set last. For "vehicles/frontend/bodies/a/a" the second path is
// "vehicles/bodies/a/a.textures".
std::vector<std::string> container_paths(std::string_view model_path, bool with_common_set) {
    std::vector<std::string> paths = {std::string(model_path) + ".textures"};
    if (const auto car = car_of(model_path)) {
        const std::string body = "vehicles/bodies/" + std::string(*car) + "/" + std::string(*car);
        paths.insert(paths.end(),
                     {body + ".textures", body + "_whls.textures", "vehicles/generic/textures/generic.textures"});
    }
    if (with_common_set) paths.push_back("ui/frontend/models/fe_merged.textures");
    return paths;
}

}  // namespace

Bank Bank::open(const qv_assets::ark::ArkSource& archive, Containers& cache, std::string_view model_path,
                bool with_common_set, Overrides overrides) {
    Bank bank;
    bank.overrides_ = std::move(overrides);
    for (const std::string& path : container_paths(model_path, with_common_set)) {
        // A new path gets a null entry before anything is read. If the archive lacks the container
        // the null stays, and later models do not try again.
        const auto [known, is_new] = cache.try_emplace(path);
        if (is_new) {
            auto container = qv_scene::TextureContainer::read(archive, qv_level::names::hash(path));
            if (container) known->second = std::make_shared<Container>(std::move(*container));
        }
        // The bank shares ownership, so its containers live on even if the cache is cleared.
        if (known->second) bank.containers_.push_back(known->second);
    }
    return bank;
}

std::optional<std::uint32_t> Bank::hash_of(std::string_view texture) const {
    for (const auto& container : containers_) {
        for (const auto& [hash, name] : container->contents.textures.names) {
            if (qv_base::equal_ignoring_case(name, texture)) return hash;
        }
    }
    return std::nullopt;
}

std::optional<std::vector<std::uint8_t>> Bank::dds(std::uint32_t name_hash) {
    // An override without a picture falls through to the containers, which supply its first one.
    if (const auto found = overrides_.find(name_hash); found != overrides_.end() && found->second) return found->second;
    for (const auto& container : containers_) {
        if (auto file = container->contents.dds_named(name_hash)) return file;
    }
    missing_.push_back(name_hash);
    return std::nullopt;
}

// Gives the address of the slot for this texture, creating an empty one that the caller can fill
// for every model with the same container. A std::map does not move its entries, so the address
// holds as long as the container lives. Null means that there is nothing to share: the texture is
// overridden or no container has it.
std::shared_ptr<const qv_scene::GpuTexture>* Bank::uploaded(std::uint32_t name_hash, bool srgb) {
    if (overrides_.contains(name_hash)) return nullptr;
    const auto holder =
        std::ranges::find_if(containers_, [&](const auto& container) { return container->contents.has(name_hash); });
    return holder == containers_.end() ? nullptr : &(*holder)->uploaded[{name_hash, srgb}];
}

// The result is a view into the caller's string. "vehicles/frontend/bodies/a/a" gives "a"; without
// a further slash the whole rest counts, and the bare folder gives nothing.
std::optional<std::string_view> car_of(std::string_view model_path) {
    if (!model_path.starts_with(cars_folder) || model_path.size() == cars_folder.size()) return std::nullopt;
    model_path.remove_prefix(cars_folder.size());
    return model_path.substr(0, model_path.find('/'));
}

// The sizes go into the header as given, so the pixels must match them: width * height * 4 bytes.
std::vector<std::uint8_t> dds_bgra8(std::uint32_t width, std::uint32_t height, std::span<const std::uint8_t> rgba) {
    constexpr std::uint32_t header_size = 124, format_size = 32;
    constexpr std::uint32_t has_size_and_format = 0x1007, is_rgb_with_alpha = 0x41, is_texture = 0x1000;
    std::vector<std::uint8_t> file = {'D', 'D', 'S', ' '};
    const auto append = [&](std::initializer_list<std::uint32_t> words) {
        for (const std::uint32_t word : words) {
            // Writes the lowest byte first, as DDS wants it, whatever the byte order of the
            // machine.
            for (int shift = 0; shift < 32; shift += 8) file.push_back(static_cast<std::uint8_t>(word >> shift));
        }
    };
    append({header_size, has_size_and_format, height, width, 0, 0, 1});
    // So far there are 4 + 7 * 4 = 32 bytes. The pixel format starts at byte 76, and resize fills
    // the gap with zeros.
    file.resize(76);
    // The masks are for red, green, blue and alpha in a 32-bit word. Stored lowest byte first,
    // that makes blue the first byte, which is why the pixels are swapped below.
    append({format_size, is_rgb_with_alpha, 0, 32, 0x00FF0000, 0x0000FF00, 0x000000FF, 0xFF000000, is_texture});
    // Pads the header with zeros to its full 128 bytes, where the pixels must begin.
    file.resize(4 + header_size);
    const auto pixels = bgra_from_rgba(rgba);
    file.insert(file.end(), pixels.begin(), pixels.end());
    return file;
}

std::vector<std::uint8_t> bgra_from_rgba(std::span<const std::uint8_t> rgba) {
    // The incomplete pixel has to go first, as the loop reads two bytes beyond each start.
    std::vector<std::uint8_t> bgra(rgba.begin(), rgba.end() - static_cast<std::ptrdiff_t>(rgba.size() % 4));
    for (std::size_t i = 0; i < bgra.size(); i += 4) std::swap(bgra[i], bgra[i + 2]);
    return bgra;
}

}  // namespace qv_menu
