/*
 * Writes the places of a subtrack, the sectors of a level and what each sector sees of the others.
 * The first two are binary, with counts ahead of their records; the last is XML. Sectors do not
 * hold their textures: they point into one list that is gathered along the way and written behind
 * them.
 */
#include "writers/places.hpp"

#include <stdexcept>

#include "writers/xml.hpp"

namespace demo {

namespace {

void add_sector(ByteBuilder& out, const Sector& sector, std::uint32_t first_texture) {
    constexpr std::size_t name_room = 64, most_rigs = 16, rig_size = 24;
    if (sector.name.size() > name_room) throw std::length_error(sector.name + " is too long for a sector");
    out.text(sector.name).fill(name_room - sector.name.size()).fill(12);
    // A sector without an extent of its own repeats its corners.
    for (const Corners& corners : {sector.corners, sector.extent.value_or(sector.corners)}) {
        for (const auto& [x, z] : corners) out.f32(x).f32(z);
    }
    out.u32(first_texture).u32(static_cast<std::uint32_t>(sector.textures.size()));
    for (std::size_t rig = 0; rig < sector.light_rigs; ++rig) out.u32(1).u32(1).fill(8).u32(sector.models).u32(0);
    // Rigs of 24 bytes have room for 16, so every sector with up to that many takes the same
    // space.
    out.fill((most_rigs - sector.light_rigs) * rig_size);
}

}  // namespace

Bytes entities(const std::vector<Place>& places) {
    ByteBuilder out;
    out.text("ENTS").u32(0).u32(3).u32(static_cast<std::uint32_t>(places.size())).fill(16);
    for (const Place& place : places) {
        const Point ahead = ahead_of(place.heading);
        // The five vectors and the order that follow take 5 * 12 + 4 = 64 bytes, the number
        // written here.
        out.nul_text(place.name).u32(64);
        append(out, place.position);
        append(out, ahead);
        append(out, left_of(place.heading));
        append(out, {0, 1, 0});
        append(out, ahead);
        out.f32(place.order);
    }
    return out.bytes;
}

Bytes sector_info(const std::vector<Sector>& sectors, std::uint32_t texture_count) {
    ByteBuilder out, textures;
    out.fill(8).u32(static_cast<std::uint32_t>(sectors.size()));
    for (const Sector& sector : sectors) {
        // Has to come before the sector's textures are added, since the size so far tells where
        // they start. Sectors with 3 and 2 textures start at 0 and 3. A texture that two sectors
        // use is listed twice.
        add_sector(out, sector, static_cast<std::uint32_t>(textures.size() / 4));
        for (const std::uint32_t texture : sector.textures) textures.u32(texture);
    }
    out.u32(static_cast<std::uint32_t>(textures.size() / 4)).append(textures.bytes);
    return out.u32(texture_count).fill(4 * texture_count).bytes;
}

Bytes sector_visibility(const SectorVisibility& rows) {
    XmlElement table("SectorVisibility");
    for (const auto& [sector, cells] : rows) {
        // The sector's name becomes the tag and its cells the attributes, both sorted by name as
        // the maps are.
        table.children.emplace_back(sector,
                                    std::vector<std::pair<std::string, std::string>>(cells.begin(), cells.end()));
    }
    return xml::write(table);
}

}  // namespace demo
