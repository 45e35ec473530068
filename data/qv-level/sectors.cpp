/*
 * Reads a level's sector table from binary records of fixed size, then checks or measures what was
 * read. After two header words come a counted run of sectors and two counted word lists, the first
 * of which points into the second. parse settles the layout alone; whether the indices fit
 * together is a separate question for consistent.
 */
#include "qv-level/sectors.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_level::sectors {

using read::Reader;
using read::Result;

namespace {

// The bytes that read_sector takes: 64 + 12 skipped + 8 points of 8 + 8 + 16 slots of 24 = 532.
// The two must change together.
constexpr std::uint64_t record_size = 532;
constexpr std::size_t name_size = 64;

Sector read_sector(Reader& in) {
    Sector sector;
    const std::string_view name = qv_base::text_of(in.bytes(name_size));
    // A name that fills all 64 bytes has no NUL; find then gives npos and substr keeps the whole.
    sector.name = qv_base::repair_utf8(name.substr(0, name.find('\0')));
    in.skip(12);
    for (auto& point : sector.points) point = in.f32s<2>();
    sector.first_reference = in.u32();
    sector.reference_count = in.u32();
    for (Slot& slot : sector.slots) {
        for (bool& flag : slot.flags) flag = in.u32() != 0;
        slot.model_count = in.u32();
        slot.word = in.u32();
    }
    return sector;
}

}  // namespace

Result<SectorInfo> SectorInfo::parse(std::span<const std::uint8_t> file) {
    Reader in(file);
    SectorInfo info;
    info.header = in.u32s<2>();
    info.sectors.resize(in.count(in.u32(), record_size));
    for (Sector& sector : info.sectors) sector = read_sector(in);
    info.texture_references = read::counted_words(in);
    info.stream_textures = read::counted_words(in);
    in.expect(in.remaining() == 0, "trailing bytes after the sector info");
    return in.result(std::move(info));
}

bool SectorInfo::consistent() const {
    std::uint64_t total = 0;
    // Counts of 2 and 3 need starts at 0 and 2 and a list of 5 references.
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
        // fmin and fmax pass over a NaN, so such a coordinate moves no bound.
        bounds = {std::fmin(bounds[0], x), std::fmin(bounds[1], z), std::fmax(bounds[2], x), std::fmax(bounds[3], z)};
    }
    return bounds;
}

std::optional<std::uint32_t> number_of(std::string_view name) {
    return name.starts_with('q') ? qv_base::parse_u32(name.substr(1)) : std::nullopt;
}

}  // namespace qv_level::sectors
