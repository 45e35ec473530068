#include "qv-frontend/bank.hpp"

#include <algorithm>
#include <utility>

#include "qv-assets/bcdecode.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-base/text.hpp"

namespace qv_frontend {

using qv_assets::texture::Dds;
using qv_assets::texture::Sxet;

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
static std::optional<std::vector<qv_assets::bytes::Range>> full_size_images(
    const Sxet& container, std::optional<std::span<const std::uint8_t>> companion) {
    if (!companion || !container.has_streamtex_halves()) return std::nullopt;
    auto images = qv_assets::texture::streamtex_images(*companion);
    return images ? std::optional(*std::move(images)) : std::nullopt;
}

std::optional<std::size_t> Bank::add_sxet(std::span<const std::uint8_t> container,
                                          std::optional<std::span<const std::uint8_t>> companion) {
    const auto textures = Sxet::parse(container);
    if (!textures) return std::nullopt;
    const auto full_size = full_size_images(*textures, companion);

    const auto picture = [&](std::size_t index) -> std::optional<qv_hud::Image> {
        if (full_size) {
            if (index >= full_size->size()) return std::nullopt;
            const auto& [start, end] = (*full_size)[index];
            const auto dds = Dds::parse(companion->subspan(start, end - start));
            return dds ? bank::decode_dds(*dds) : std::nullopt;
        }
        const auto dds = textures->dds(container, index);
        const bool is_placeholder = dds && std::uint64_t{dds->width} * dds->height < 2;
        return dds && !is_placeholder ? bank::decode_dds(*dds) : std::nullopt;
    };
    std::size_t added = 0;
    for (std::size_t i = 0; i < textures->names.size(); ++i) {
        if (auto image = picture(i)) {
            insert(textures->names[i].second, *std::move(image));
            ++added;
        } else {
            ++skipped_;
        }
    }
    return added;
}

bool Bank::load(const Source& source, const ContainerPair& files) {
    const auto container = source.read(files.container);
    if (!container) return true;
    const auto companion = files.companion.empty() ? std::nullopt : source.read(files.companion);
    return add_sxet(*container, companion).has_value();
}

void Bank::insert(std::string_view name, qv_hud::Image image) {
    images_[stem_of(name)] = std::make_shared<const qv_hud::Image>(std::move(image));
}

std::shared_ptr<const qv_hud::Image> Bank::get(std::string_view stem) const {
    const auto found = images_.find(qv_base::ascii_lower(stem));
    return found == images_.end() ? nullptr : found->second;
}

// Movies want colours that were not multiplied by their alpha.
static void divide_by_alpha(std::vector<std::uint8_t>& rgba) {
    for (std::size_t pixel = 0; pixel < rgba.size(); pixel += 4) {
        const unsigned alpha = rgba[pixel + 3];
        if (alpha == 0) continue;
        for (std::size_t i = pixel; i < pixel + 3; ++i)
            rgba[i] = static_cast<std::uint8_t>(std::min(255u, rgba[i] * 255u / alpha));
    }
}

std::optional<qv_hud::Image> bank::decode_dds(const Dds& dds) {
    using qv_assets::texture::Format;
    using qv_assets::texture::Shape;
    const auto data = dds.shape == Shape::Flat ? dds.subresource(0, 0) : std::nullopt;
    if (!data) return std::nullopt;

    std::optional<std::vector<std::uint8_t>> rgba;
    if (dds.format == Format::Bgra8) {
        rgba.emplace(data->begin(), data->begin() + static_cast<std::ptrdiff_t>(data->size() / 4 * 4));
        for (std::size_t pixel = 0; pixel < rgba->size(); pixel += 4) std::swap((*rgba)[pixel], (*rgba)[pixel + 2]);
    } else {
        rgba = qv_assets::bcdecode::decode(dds.format, dds.width, dds.height, *data);
    }
    if (!rgba) return std::nullopt;
    if (dds.premultiplied) divide_by_alpha(*rgba);
    qv_hud::Image image{*std::move(rgba), static_cast<int>(dds.width), static_cast<int>(dds.height)};
    return image.is_whole() ? std::optional(std::move(image)) : std::nullopt;
}

std::optional<Bank> load_bank(const Source& source, const ContainerPair& files) {
    Bank bank;
    return bank.load(source, files) ? std::optional(std::move(bank)) : std::nullopt;
}

}  // namespace qv_frontend
