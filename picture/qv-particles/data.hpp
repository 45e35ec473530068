#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Files of particle classes: what smoke, sparks and the like are made of. A file is a table of records of one size; a
// record holds one class, each value at a place of its own.
namespace qv_particles {

// Version 3 lacks the values by which a car's wheels and engine change its effects.
struct ClassFile {
    std::uint32_t version = 0;                           // 2 or 3
    std::vector<std::span<const std::uint8_t>> records;  // in the file's bytes, which must outlive it
};

enum class FieldKind : std::uint8_t { Float, Bool, Int, Enum };  // a bool is a byte, the others are 32-bit words

// One value of a record. The range is what the game's tools offer; nothing holds files to it.
struct Field {
    std::uint32_t offset;  // in version 2
    std::string_view name;
    FieldKind kind;
    float min, max;
    std::span<const std::string_view> labels;  // of an enum, by value

    std::optional<std::uint32_t> offset_in(std::uint32_t version) const;  // nothing where that version lacks the value
};

namespace data {

// Nothing when the file is of another kind, or damaged.
std::optional<ClassFile> parse(std::span<const std::uint8_t> file);

// The name of the class in a record that `parse` gave out.
std::string record_name(std::uint32_t version, std::span<const std::uint8_t> record);

std::span<const Field> fields();  // in the order of the record

}  // namespace data
}  // namespace qv_particles
