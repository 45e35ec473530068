/*
 * Checks a file of particle classes and cuts it into records without copying them. The parser
 * reads the header, then takes each record as a view into the file's bytes and refuses the whole
 * file if a name field holds anything but printable characters and zeros. Record size, name field
 * and value offsets all follow version 3 by the same cut.
 */
#include "qv-particles/data.hpp"

#include <algorithm>

#include "qv-base/reader.hpp"

namespace qv_particles {
namespace {

// Version 3 is version 2 without the five blocks that say how a car's state changes an effect.
constexpr std::uint32_t cut_begin = 0x200, cut_end = 0x2a0, cut_size = cut_end - cut_begin;

constexpr std::uint32_t name_room = 32;

constexpr std::uint32_t record_size(std::uint32_t version) {
    constexpr std::uint32_t size = 896;
    return version == 3 ? size - cut_size : size;
}

std::span<const std::uint8_t> name_field(std::uint32_t version, std::span<const std::uint8_t> record) {
    constexpr std::uint32_t offset = 0x2c0;
    return record.subspan(version == 3 ? offset - cut_size : offset, name_room);
}

bool is_name(std::span<const std::uint8_t> field) {
    // Bytes behind the first zero count too: a control character after the end of a name refuses
    // the file.
    return std::ranges::all_of(field, [](std::uint8_t c) { return c == 0 || (c >= ' ' && c <= '~'); });
}

}  // namespace

std::optional<std::uint32_t> Field::offset_in(std::uint32_t version) const {
    // In version 3 an offset of 0x2c0 becomes 0x220, 0x200 to 0x29f give nothing, and those below
    // stay.
    if (version != 3 || offset < cut_begin) return offset;
    return offset < cut_end ? std::nullopt : std::optional(offset - cut_size);
}

std::optional<ClassFile> data::parse(std::span<const std::uint8_t> file) {
    constexpr std::uint32_t most_records = 4096;
    constexpr std::uint32_t header_rest = 12;  // bytes that the file's size counts beside its records
    constexpr std::uint32_t header_mark = 16;

    qv_base::Reader in(file);
    ClassFile classes{.version = in.u32(), .records = {}};
    const std::uint32_t size = in.u32();
    in.skip(8);
    const std::uint32_t count = in.u32();
    in.expect(classes.version == 2 || classes.version == 3, "version");
    in.expect(in.u32() == header_mark, "header");
    in.expect(count <= most_records, "too many records");
    in.skip(8);
    // The product is formed only once the count has passed its limit, so it stays within 32 bits:
    // at most 4096 * 896 + 12.
    if (!in.ok() || size != count * record_size(classes.version) + header_rest) return std::nullopt;

    classes.records.reserve(in.count(count, record_size(classes.version)));
    for (std::uint32_t i = 0; i < count && in.ok(); ++i) {
        classes.records.push_back(in.bytes(record_size(classes.version)));
        if (in.ok()) in.expect(is_name(name_field(classes.version, classes.records.back())), "name");
    }
    return in.ok() ? std::optional(std::move(classes)) : std::nullopt;
}

std::string data::record_name(std::uint32_t version, std::span<const std::uint8_t> record) {
    const auto field = name_field(version, record);
    // A name of 32 letters has no zero, and the search then stops at the field's end.
    return {field.begin(), std::ranges::find(field, 0)};
}

}  // namespace qv_particles
