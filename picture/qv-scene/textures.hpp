#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "qv-assets/ark.hpp"
#include "qv-scene/texture.hpp"

// Where a race's textures lie in its archives.
namespace qv_scene {

// The archives of a race. It owns none of them.
struct RaceArchives {
    const qv_assets::ark::ArkSource* resident = nullptr;  // data/resident.ark
    const qv_assets::ark::ArkSource* level = nullptr;
    const qv_assets::ark::ArkSource* static_sectors = nullptr;
    const qv_assets::ark::ArkSource* stream_sectors = nullptr;
};

// Finds every texture by the hash of its name, and reads it when it is asked for. A level's textures come before
// resident ones of the same name. The archives must outlive it.
class Textures final : public TextureLoader {
public:
    explicit Textures(const RaceArchives& archives);

    std::optional<std::vector<std::uint8_t>> dds(std::uint32_t name_hash) override;

    // A texture container, read once; null when it cannot be had.
    struct Container;
    std::shared_ptr<const Container> container(bool resident, std::uint32_t entry_hash);

private:
    struct Location {
        bool in_container = false;  // else it is an entry of its own among the streamed sectors
        bool resident = false;      // else the container lies in the level's archive
        std::uint32_t entry_hash = 0;
        std::size_t index = 0;  // in the container
    };

    void index_resident();
    void index_level();

    RaceArchives archives_;
    std::unordered_map<std::uint32_t, Location> index_;
    std::map<std::pair<bool, std::uint32_t>, std::shared_ptr<const Container>> containers_;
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

namespace archives {

// The whole of an entry, or nothing.
std::optional<std::vector<std::uint8_t>> entry(const qv_assets::ark::ArkSource& archive, std::string_view path);

// The level may have its own version of a resident file.
std::optional<std::vector<std::uint8_t>> entry(const RaceArchives& archives, std::string_view path);

}  // namespace archives
}  // namespace qv_scene
