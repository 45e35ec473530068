#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

#include "qv-assets/texture.hpp"
#include "qv-frontend/source.hpp"
#include "qv-hud/paint.hpp"

namespace qv_frontend {

// Names of a texture container and its companion, which may be empty.
struct ContainerPair {
    std::string_view container, companion;
};

// The pictures that movies show. They are kept by stem: the texture's name in lower case, without an ending that tells
// how it was compressed ("Car_Select_DXT5" becomes "car_select"). A game has hundreds of megabytes of them and shows
// few at a time, so they stay as they lie in their files until a movie asks for them.
class Bank {
public:
    using Bytes = std::vector<std::uint8_t>;

    // Adds what can be decoded of a texture container, full-size images from its companion if there is one. Returns how
    // many pictures came in, or nothing when the file is no container. Newer pictures replace those of the same stem.
    std::optional<std::size_t> add_sxet(Bytes container, std::optional<Bytes> companion = {});

    // The same with files of the source. Missing ones add nothing; false when the file is no container.
    bool load(const Source& source, const ContainerPair& files);

    void insert(std::string_view name, qv_hud::Image image);

    // In any case; null when there is none. A picture that is in use is shared.
    std::shared_ptr<const qv_hud::Image> get(std::string_view stem) const;

    std::size_t skipped() const { return skipped_; }  // images of containers that could not be used

private:
    // An image that can be decoded.
    struct Packed {
        std::shared_ptr<const Bytes> file;
        qv_assets::bytes::Range dds;
        mutable std::weak_ptr<const qv_hud::Image> in_use;
    };
    using Picture = std::variant<Packed, std::shared_ptr<const qv_hud::Image>>;

    std::unordered_map<std::string, Picture> pictures_;
    std::size_t skipped_ = 0;
};

namespace bank {

// The largest level of a picture.
std::optional<qv_hud::Image> decode_dds(const qv_assets::texture::Dds& dds);

}  // namespace bank

// The pictures of one container alone; nothing when the file is no container.
std::optional<Bank> load_bank(const Source& source, const ContainerPair& files);

}  // namespace qv_frontend
