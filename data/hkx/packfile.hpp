#pragma once

#include <algorithm>
#include <compare>
#include <cstdint>
#include <expected>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "hkx/error.hpp"

namespace hkx {

// Where something lies in a packfile: a byte of a section's data.
struct Place {
    std::uint32_t section = 0;
    std::uint32_t offset = 0;

    friend auto operator<=>(const Place&, const Place&) = default;
};

// Further on in the same section. A sum that 32 bits cannot hold stays at the last offset, where no data lies.
constexpr Place operator+(Place place, std::uint64_t bytes) {
    constexpr std::uint64_t last = std::numeric_limits<std::uint32_t>::max();
    return {place.section, static_cast<std::uint32_t>(std::min(last, place.offset + std::min(last, bytes)))};
}

struct StoredPointer {
    Place stored_at;
    Place target;
};

// The machine that the file was written for.
struct Layout {
    std::uint8_t pointer_size = 0;
    bool little_endian = false;
    bool reuse_padding = false;
    bool empty_base_class_opt = false;
};
std::string debug(const Layout& layout);

// The pointer stored at `source` points to `target`, both in the same section.
struct LocalFixup {
    std::uint32_t source;
    std::uint32_t target;
};

// The same, into any section.
struct GlobalFixup {
    std::uint32_t source;
    std::uint32_t target_section;
    std::uint32_t target;
};

// An object starts at `object`; its class name stands at `class_name` of `class_name_section`.
struct VirtualFixup {
    std::uint32_t object;
    std::uint32_t class_name_section;
    std::uint32_t class_name;

    friend auto operator<=>(const VirtualFixup&, const VirtualFixup&) = default;
};

struct Section {
    std::string name;
    std::vector<LocalFixup> local_fixups;
    std::vector<GlobalFixup> global_fixups;
    std::vector<VirtualFixup> virtual_fixups;

    std::uint32_t data_start = 0;    // in the file; the other offsets count from here
    std::uint32_t local_offset = 0;  // also where the section's data proper ends
    std::uint32_t global_offset = 0;
    std::uint32_t virtual_offset = 0;
    std::uint32_t exports_offset = 0;
    std::uint32_t imports_offset = 0;
    std::uint32_t end_offset = 0;
};

struct ClassName {
    std::uint32_t signature;
    std::string name;
};

struct Object {
    std::string_view class_name;  // owned by the packfile
    Place place;
    std::uint32_t size;  // bytes up to the next object, or to the end of the section's data
};

// A Havok binary packfile: rigid bodies, shapes, meshes and animations, with descriptions of their classes.
//
// It reads the caller's bytes where they lie and never changes them; they must outlive it. A pointer in the data is
// followed by asking pointer() about the place where it is stored.
class Packfile {
public:
    static std::expected<Packfile, Error> parse(std::span<const std::uint8_t> bytes);

    Packfile(Packfile&&) = default;
    Packfile& operator=(Packfile&&) = default;

    std::expected<std::span<const std::uint8_t>, Error> section_data(std::uint32_t section) const;
    std::optional<std::uint32_t> section_by_name(std::string_view name) const;

    // Where the pointer that is stored here points to; nothing for a null pointer.
    std::optional<Place> pointer(Place stored_at) const;
    std::expected<std::string, Error> c_string(Place place) const;

    // The object that starts here, or null.
    const Object* object_at(Place place) const;
    // The class that the file itself gives to the object there; empty when none starts there.
    std::string_view class_at(Place place) const;
    // The first object of a class, or null.
    const Object* first_object(std::string_view class_name) const;
    // The object that the file names as its root, or null.
    const Object* contents() const { return object_at({contents_section, contents_offset}); }

    std::string contents_version;
    Layout layout;
    std::uint32_t user_tag = 0;
    std::uint32_t file_version = 0;
    std::uint32_t section_count = 0;
    std::uint32_t contents_section = 0;
    std::uint32_t contents_offset = 0;
    std::uint32_t class_name_section = 0;
    std::uint32_t class_name_offset = 0;

    std::span<const std::uint8_t> bytes;
    std::vector<Section> sections;
    std::unordered_map<std::uint32_t, ClassName> class_names;  // by the offset of the name in its section
    std::vector<StoredPointer> pointers;                       // by the place where they are stored
    std::vector<Object> objects;                               // by section, then by offset

private:
    Packfile() = default;

    std::expected<void, Error> read_header();
    std::expected<Section, Error> read_section(std::uint64_t header) const;
    std::expected<void, Error> index();
    std::expected<void, Error> index_class_names();
    void index_pointers();
    std::expected<void, Error> index_objects(std::uint32_t section);
};

// Text up to its NUL, with invalid UTF-8 replaced.
std::expected<std::string, Error> cstr(std::span<const std::uint8_t> bytes, std::uint64_t offset);

// `what` names the number in the error.
std::expected<std::uint32_t, Error> u32_at(std::span<const std::uint8_t> bytes, std::uint64_t offset,
                                           std::string_view what);

}  // namespace hkx
