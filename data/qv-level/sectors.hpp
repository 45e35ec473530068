#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "qv-level/read.hpp"

// The pieces that a level is cut into for drawing and for loading its textures.
namespace qv_level::sectors {

// What there is of a sector under one of the level's light rigs.
struct Slot {
    std::array<bool, 4> flags = {};  // the first two: a model for close by, one for far away
    std::uint32_t model_count = 0;   // 0 when the sector does not use the rig
    std::uint32_t word = 0;
};

struct Sector {
    std::string name;  // "q" and its number, such as "q12"
    std::array<Slot, 16> slots = {};
    std::array<std::array<float, 2>, 8> points = {};  // x and z: four corners that find the sector, four of its extent
    std::uint32_t first_reference = 0;                // into SectorInfo::texture_references
    std::uint32_t reference_count = 0;

    std::optional<std::uint32_t> number() const;
    std::array<float, 4> bounds_xz() const;  // smallest x and z, largest x and z
};

struct SectorInfo {
    std::vector<Sector> sectors;
    std::vector<std::uint32_t> texture_references;  // indices into stream_textures
    std::vector<std::uint32_t> stream_textures;     // one word for each; names::stream_texture_path says where it lies
    std::array<std::uint32_t, 2> header = {};

    static read::Result<SectorInfo> parse(std::span<const std::uint8_t> file);

    // Whether the sectors share out the references without gaps and each names a texture.
    bool consistent() const;
};

// 12 for "q12".
std::optional<std::uint32_t> number_of(std::string_view name);

}  // namespace qv_level::sectors
