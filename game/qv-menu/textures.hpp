#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "qv-assets/ark.hpp"
#include "qv-scene/texture.hpp"
#include "qv-scene/textures.hpp"

// The textures of the models behind the menus.
namespace qv_menu {

// A texture container, and what of it is on the GPU already.
struct Container {
    qv_scene::TextureContainer contents;
    std::map<std::pair<std::uint32_t, bool>, std::shared_ptr<const qv_scene::GpuTexture>> uploaded;  // also as sRGB
};
// By their paths, kept for the next model; null for those that the archive lacks.
using Containers = std::unordered_map<std::string, std::shared_ptr<Container>>;

// What one model finds: textures that it has for itself, then a few containers in a fixed order.
class Bank final : public qv_scene::TextureLoader {
public:
    // Textures that no other model shares, because other pictures are written into them, and the first of those as a
    // DDS file; none: it begins with the container's.
    using Overrides = std::unordered_map<std::uint32_t, std::optional<std::vector<std::uint8_t>>>;

    // The model's path without its ending. The common set holds what many models of the menus share.
    static Bank open(const qv_assets::ark::ArkSource& archive, Containers& cache, std::string_view model_path,
                     bool with_common_set, Overrides overrides = {});

    // By which the materials know a texture; its name counts in any case.
    std::optional<std::uint32_t> hash_of(std::string_view texture) const;

    std::optional<std::vector<std::uint8_t>> dds(std::uint32_t name_hash) override;
    std::shared_ptr<const qv_scene::GpuTexture>* uploaded(std::uint32_t name_hash, bool srgb) override;

    const std::vector<std::uint32_t>& missing() const { return missing_; }  // each time that one was asked for in vain

private:
    std::vector<std::shared_ptr<Container>> containers_;
    Overrides overrides_;
    std::vector<std::uint32_t> missing_;
};

// Paths like "vehicles/frontend/bodies/CAR/CAR" belong to a car.
std::optional<std::string_view> car_of(std::string_view model_path);

// RGBA pixels as a DDS file with a single level, which can be written anew later.
std::vector<std::uint8_t> dds_bgra8(std::uint32_t width, std::uint32_t height, std::span<const std::uint8_t> rgba);

// Swaps red and blue. What is no whole pixel is dropped.
std::vector<std::uint8_t> bgra_from_rgba(std::span<const std::uint8_t> rgba);

}  // namespace qv_menu
