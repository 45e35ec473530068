#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "qv-assets/ark.hpp"
#include "qv-assets/texture.hpp"
#include "qv-level/archives.hpp"
#include "qv-scene/texture.hpp"

// Where a race's textures lie in its archives.
namespace qv_scene {

// A texture container: pictures by the hash of their names.
struct TextureContainer {
    std::vector<std::uint8_t> file;
    qv_assets::texture::Sxet textures;  // refers to places in the file

    // Nothing when the archive has no such entry, or none that is a container.
    static std::optional<TextureContainer> read(const qv_assets::ark::ArkSource& archive, std::uint32_t entry_hash);

    std::optional<std::vector<std::uint8_t>> dds(std::size_t index) const;  // DDS files, by their place in the table
    std::optional<std::vector<std::uint8_t>> dds_named(std::uint32_t name_hash) const;
    bool has(std::uint32_t name_hash) const;  // also its picture

private:
    std::size_t index_of(std::uint32_t name_hash) const;  // behind the last when there is none
};

// Finds every texture by the hash of its name, and reads it when it is asked for. A level's textures come before
// resident ones of the same name. All scenes share what they take from here. The archives must outlive it.
class Textures final : public TextureLoader {
public:
    explicit Textures(const qv_level::RaceArchives& archives);

    std::optional<std::vector<std::uint8_t>> dds(std::uint32_t name_hash) override;
    std::shared_ptr<const GpuTexture>* uploaded(std::uint32_t name_hash, bool srgb) override {
        return &uploaded_[{name_hash, srgb}];
    }

    // Read once; null when it cannot be had.
    std::shared_ptr<const TextureContainer> container(bool resident, std::uint32_t entry_hash);

private:
    struct Location {
        bool in_container = false;  // else it is an entry of its own among the streamed sectors
        bool resident = false;      // else the container lies in the level's archive
        std::uint32_t entry_hash = 0;
        std::size_t index = 0;  // in the container
    };

    void index_resident();
    void index_level();

    qv_level::RaceArchives archives_;
    std::unordered_map<std::uint32_t, Location> index_;
    std::map<std::pair<bool, std::uint32_t>, std::shared_ptr<const TextureContainer>> containers_;
    std::map<std::pair<std::uint32_t, bool>, std::shared_ptr<const GpuTexture>> uploaded_;  // by name, and as sRGB
};

// Looks into one resident container first, such as that of a car, and then everywhere.
class ScopedTextures final : public TextureLoader {
public:
    ScopedTextures(Textures& textures, std::string_view container_path);

    std::optional<std::vector<std::uint8_t>> dds(std::uint32_t name_hash) override;

private:
    Textures& textures_;
    std::uint32_t container_;
};

}  // namespace qv_scene
