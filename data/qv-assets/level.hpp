#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "qv-assets/ark.hpp"
#include "qv-assets/model.hpp"
#include "qv-assets/texture.hpp"
#include "qv-base/shared_text.hpp"

// What a level's archives hold, found out before the level is drawn.
namespace qv_assets::level {

// A model entry, without the parsed model.
struct ModelRef {
    std::uint32_t hash = 0;
    model::StreamLocation location;
    bool companion_exists = false;        // of a model whose location is its companion
    std::optional<qv_math::Aabb> bounds;  // round all groups of the model
    std::set<std::uint32_t> materials;
    std::set<std::uint32_t> passes;
    std::size_t node_count = 0;
};

// A texture: one entry of a texture container.
struct TextureRef {
    std::uint32_t container = 0;  // hash of the container's entry
    std::uint32_t entry = 0;      // position in the container
    texture::SxetEntry words;
    std::optional<std::size_t> image;         // in the container
    std::optional<qv_base::SharedText> name;  // many textures may show one image
    std::optional<std::uint32_t> stream_bin;  // hash of the entry that holds the full-size image
};

struct Manifest {
    std::vector<ModelRef> models;
    std::vector<TextureRef> textures;
    std::vector<std::pair<std::uint32_t, ark::Kind>> kinds;       // of every texture-source entry, by hash
    std::vector<std::uint32_t> stray;                             // stream-source entries that belong to nothing
    std::vector<std::pair<std::uint32_t, std::string>> failures;  // models that cannot be read, and why
    bool halves_mismatch = false;  // the textures that want a full-size image are not as many as there are images

    // Entries that cannot be read are passed over, and so are those of a table that gives the same bytes to more
    // entries than honest archives do. The three sources may be the same.
    static Manifest build(const ark::ArkSource& textures, const ark::ArkSource& models, const ark::ArkSource& streams);
};

}  // namespace qv_assets::level
