#include "qv-level/sectors.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_level::sectors {

using qv_base::load_f32;
using qv_base::load_u32;
using read::Result;

namespace {

constexpr std::uint64_t record_size = 532;
constexpr std::size_t name_size = 64;
constexpr std::size_t points_offset = 76;
constexpr std::size_t references_offset = 140;
constexpr std::size_t slots_offset = 148;
constexpr std::size_t slot_size = 24;

Sector read_sector(std::span<const std::uint8_t> record) {
    Sector sector;
    const std::string_view name = qv_base::text_of(record.first(name_size));
    sector.name = qv_base::repair_utf8(name.substr(0, name.find('\0')));
    const std::uint8_t* point = record.data() + points_offset;
    for (auto& [x, z] : sector.points) {
        x = load_f32(point);
        z = load_f32(point + 4);
        point += 8;
    }
    sector.first_reference = load_u32(record.data() + references_offset);
    sector.reference_count = load_u32(record.data() + references_offset + 4);
    const std::uint8_t* from = record.data() + slots_offset;
    for (Slot& slot : sector.slots) {
        for (std::size_t i = 0; i < slot.flags.size(); ++i) slot.flags[i] = load_u32(from + 4 * i) != 0;
        slot.model_count = load_u32(from + 16);
        slot.word = load_u32(from + 20);
        from += slot_size;
    }
    return sector;
}

}  // namespace

Result<SectorInfo> SectorInfo::parse(std::span<const std::uint8_t> file) {
    read::Reader in(file);
    const auto header = read::words<2>(in);
    if (!header) return std::unexpected(header.error());
    const auto count = in.u32();
    if (!count) return std::unexpected(count.error());
    const auto records = in.bytes(*count * record_size);
    if (!records) return std::unexpected(in.error("count exceeds data"));
    SectorInfo info;
    info.header = *header;
    info.sectors.reserve(*count);
    for (std::uint64_t i = 0; i < *count; ++i) {
        info.sectors.push_back(read_sector(records->subspan(i * record_size, record_size)));
    }

    for (auto* list : {&info.texture_references, &info.stream_textures}) {
        auto words = read::counted_words(in);
        if (!words) return std::unexpected(words.error());
        *list = std::move(*words);
    }
    if (in.remaining() != 0) return std::unexpected(in.error("trailing bytes after the sector info"));
    return info;
}

bool SectorInfo::consistent() const {
    std::uint64_t total = 0;
    for (const Sector& sector : sectors) {
        if (sector.first_reference != total) return false;
        total += sector.reference_count;
    }
    return total == texture_references.size() &&
           std::ranges::all_of(texture_references, [&](std::uint32_t i) { return i < stream_textures.size(); });
}

std::optional<std::uint32_t> Sector::number() const {
    return number_of(name);
}

std::array<float, 4> Sector::bounds_xz() const {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    std::array<float, 4> bounds = {infinity, infinity, -infinity, -infinity};
    for (const auto& [x, z] : points) {
        bounds = {std::fmin(bounds[0], x), std::fmin(bounds[1], z), std::fmax(bounds[2], x), std::fmax(bounds[3], z)};
    }
    return bounds;
}

std::optional<std::uint32_t> number_of(std::string_view name) {
    return name.starts_with('q') ? qv_base::parse_u32(name.substr(1)) : std::nullopt;
}

}  // namespace qv_level::sectors
