/*
 * Keeps the pictures of texture containers by stem and decodes them on demand. Adding a container
 * only notes where each usable image lies and shares the file's bytes among them; get decodes one
 * and remembers it weakly, so it is shared while in use and freed afterwards. Pictures put in by
 * insert are decoded already and stay until they are replaced.
 */
#include "qv-frontend/bank.hpp"

#include <algorithm>
#include <span>
#include <utility>

#include "qv-assets/bcdecode.hpp"
#include "qv-base/text.hpp"

namespace qv_frontend {

using qv_assets::bytes::Range;
using qv_assets::texture::Dds;
using qv_assets::texture::Shape;
using qv_assets::texture::Sxet;

// Lower case comes first because the endings are compared in it. Only one ending goes:
// "Door_DXT1_RAW" becomes "door_dxt1".
static std::string stem_of(std::string_view name) {
    std::string stem = qv_base::ascii_lower(name);
    for (const std::string_view ending : {"_dxt5", "_dxt4", "_dxt3", "_dxt1", "_raw"}) {
        if (!stem.ends_with(ending)) continue;
        stem.resize(stem.size() - ending.size());
        break;
    }
    return stem;
}

// The full-size images of a container that keeps them in its companion.
static std::optional<std::vector<Range>> full_size_images(const Sxet& container,
                                                          const std::optional<Bank::Bytes>& companion) {
    // Nothing here, or a companion that cannot be read, makes add_sxet fall back on the images
    // inside the container.
    if (!companion || !container.has_streamtex_halves()) return std::nullopt;
    auto images = qv_assets::texture::streamtex_images(*companion);
    return images ? std::optional(*std::move(images)) : std::nullopt;
}

// A view into the file, valid only as long as its bytes are. The range must lie within the file.
static std::span<const std::uint8_t> part_of(const Bank::Bytes& file, const Range& range) {
    return std::span(file).subspan(range.start, range.end - range.start);
}

std::optional<std::size_t> Bank::add_sxet(Bytes container, std::optional<Bytes> companion) {
    const auto textures = Sxet::parse(container);
    if (!textures) return std::nullopt;
    const auto full_size = full_size_images(*textures, companion);
    const std::vector<Range>& images = full_size ? *full_size : textures->images;
    // Has to be the same file that the ranges were taken from. They are offsets, so they still
    // hold after the move, and each picture that refers to the file keeps it alive.
    const auto file = std::make_shared<const Bytes>(full_size ? *std::move(companion) : std::move(container));

    const auto is_picture = [&](const Range& image) {
        const auto dds = Dds::parse(part_of(*file, image));
        // A container may hold a tiny image in place of the full one: 1 by 1 is dropped, 2 by 1 is
        // kept. The product is taken in 64 bits so that large sizes cannot wrap to a small number.
        const bool is_placeholder = !full_size && dds && std::uint64_t{dds->width} * dds->height < 2;
        return dds && !is_placeholder && dds->shape == Shape::Flat;
    };
    std::size_t added = 0;
    for (std::size_t i = 0; i < textures->names.size(); ++i) {
        // Names and images belong together by index; a name without an image counts as skipped and
        // leaves an older picture of that stem alone.
        if (i < images.size() && is_picture(images[i])) {
            pictures_.insert_or_assign(stem_of(textures->names[i].second), Packed{file, images[i], {}});
            ++added;
        } else {
            ++skipped_;
        }
    }
    return added;
}

bool Bank::load(const Source& source, const ContainerPair& files) {
    auto container = source.read(files.container);
    if (!container) return true;
    // A companion that cannot be read is treated like none at all.
    auto companion = files.companion.empty() ? std::nullopt : source.read(files.companion);
    return add_sxet(*std::move(container), std::move(companion)).has_value();
}

void Bank::insert(std::string_view name, qv_hud::Image image) {
    pictures_.insert_or_assign(stem_of(name), std::make_shared<const qv_hud::Image>(std::move(image)));
}

// Strips no ending, unlike insert, so callers must pass the stem itself.
std::shared_ptr<const qv_hud::Image> Bank::get(std::string_view stem) const {
    const auto found = pictures_.find(qv_base::ascii_lower(stem));
    if (found == pictures_.end()) return nullptr;
    const auto* packed = std::get_if<Packed>(&found->second);
    if (!packed) return std::get<std::shared_ptr<const qv_hud::Image>>(found->second);
    if (auto image = packed->in_use.lock()) return image;

    const auto dds = Dds::parse(part_of(*packed->file, packed->dds));
    auto decoded = dds ? bank::decode_dds(*dds) : std::nullopt;
    // A failure is not remembered, so the next request tries again.
    if (!decoded) return nullptr;
    auto image = std::make_shared<const qv_hud::Image>(*std::move(decoded));
    packed->in_use = image;
    return image;
}

// Movies want colours that were not multiplied by their alpha.
static void divide_by_alpha(std::vector<std::uint8_t>& rgba) {
    for (std::size_t pixel = 0; pixel < rgba.size(); pixel += 4) {
        const unsigned alpha = rgba[pixel + 3];
        if (alpha == 0) continue;
        // A colour of 64 at alpha 128 becomes 127. The limit of 255 catches colours above their
        // alpha, such as 200 at 100, which would give 510.
        for (std::size_t i = pixel; i < pixel + 3; ++i)
            rgba[i] = static_cast<std::uint8_t>(std::min(255u, rgba[i] * 255u / alpha));
    }
}

std::optional<qv_hud::Image> bank::decode_dds(const Dds& dds) {
    auto rgba = dds.shape == Shape::Flat ? qv_assets::bcdecode::decode(dds) : std::nullopt;
    if (!rgba) return std::nullopt;
    if (dds.premultiplied) divide_by_alpha(*rgba);
    return qv_hud::Image{*std::move(rgba), static_cast<int>(dds.width), static_cast<int>(dds.height)};
}

std::optional<Bank> load_bank(const Source& source, const ContainerPair& files) {
    Bank bank;
    return bank.load(source, files) ? std::optional(std::move(bank)) : std::nullopt;
}

}  // namespace qv_frontend
