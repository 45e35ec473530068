/*
 * Checks a packfile's header, reads its section headers and builds sorted indexes by which
 * objects, pointers and strings are found. parse() must go in that order: the header gives the
 * number of sections, and index() needs all sections because fixups lead from one to another.
 * Places count from the start of a section's data, while headers are read at offsets in the file.
 * The lookups at the end search the indexes by halves where they are sorted by place, so whoever
 * changes `pointers` or `objects` must keep their order.
 */
#include "hkx/packfile.hpp"

#include <fmt/format.h>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/debug.hpp"
#include "qv-base/text.hpp"

namespace hkx {

namespace {

using qv_base::load_u32;

constexpr std::size_t header_size = 64;
constexpr std::uint32_t magic_words[] = {0x57E0E057, 0x10C0C010};
constexpr std::uint32_t known_version = 5;

constexpr std::uint32_t highest_section_count = 16;
// A tag of 19 bytes, one byte that is skipped and seven 32-bit words: 19 + 1 + 28 = 48.
constexpr std::size_t section_header_size = 48;
constexpr std::size_t section_tag_size = 19;

constexpr std::uint32_t end_of_fixups = 0xFFFFFFFF;
constexpr std::size_t class_signature_size = 4;

// The records of a fixup table are made of 32-bit words, as is T.
template <typename T>
std::vector<T> read_fixups(std::span<const std::uint8_t> table) {
    // A rest too short for a record is dropped: 28 bytes of 12-byte records give two, and 4 bytes
    // stay unread.
    std::vector<T> fixups;
    for (; table.size() >= sizeof(T); table = table.subspan(sizeof(T))) {
        // Filler behind the last record ends the table early. The first word alone decides, so no
        // record can have 0xFFFFFFFF as its source.
        if (load_u32(table.data()) == end_of_fixups) break;
        fixups.push_back(qv_base::load_little_endian<T>(table.data()));
    }
    return fixups;
}

}  // namespace

// Without the using-declaration, lookup would stop at hkx::debug and not find the overloads for
// numbers and flags.
std::string debug(const Layout& layout) {
    using qv_base::debug;
    return qv_base::debug_record("Layout", {{"pointer_size", debug(layout.pointer_size)},
                                            {"little_endian", debug(layout.little_endian)},
                                            {"reuse_padding", debug(layout.reuse_padding)},
                                            {"empty_base_class_opt", debug(layout.empty_base_class_opt)}});
}

// The NUL must lie inside `bytes`, so callers bound the search by the span they pass. A NUL right
// at `offset` gives an empty string, while an offset at or behind the end is an error.
std::expected<std::string, Error> cstr(std::span<const std::uint8_t> bytes, std::uint64_t offset) {
    if (offset < bytes.size()) {
        const std::string_view rest = qv_base::text_of(bytes.subspan(offset));
        if (const auto end = rest.find('\0'); end != rest.npos) return qv_base::repair_utf8(rest.substr(0, end));
    }
    return std::unexpected(Error::truncated("chaîne", offset));
}

// The offset in the error counts from the start of `bytes`, which for a section's data is not the
// position in the file.
std::expected<std::uint32_t, Error> u32_at(std::span<const std::uint8_t> bytes, std::uint64_t offset,
                                           std::string_view what) {
    const auto word = qv_base::sub_range(bytes, offset, 4);
    if (!word) return std::unexpected(Error::truncated(what, offset));
    return load_u32(word->data());
}

std::expected<Packfile, Error> Packfile::parse(std::span<const std::uint8_t> bytes) {
    Packfile pack;
    pack.bytes = bytes;
    if (const auto header = pack.read_header(); !header) return std::unexpected(header.error());
    // The section headers follow the file header without a gap: number 2 starts at 64 + 2 * 48 =
    // 160.
    for (std::size_t i = 0; i < pack.section_count; ++i) {
        auto section = pack.read_section(header_size + i * section_header_size);
        if (!section) return std::unexpected(section.error());
        pack.sections.push_back(std::move(*section));
    }
    if (const auto indexed = pack.index(); !indexed) return std::unexpected(indexed.error());
    // Moving the pack leaves the nodes of `class_names` where they are, so the names that
    // `objects` views stay valid.
    return pack;
}

std::expected<void, Error> Packfile::read_header() {
    // This one check covers the loads at fixed offsets below, the last of which takes bytes 36 to
    // 39.
    if (bytes.size() < header_size) return std::unexpected(Error::truncated("en-tête", 0));
    const std::uint8_t* header = bytes.data();
    if (load_u32(header) != magic_words[0] || load_u32(header + 4) != magic_words[1])
        return std::unexpected(Error{Error::Kind::BadMagic});

    user_tag = load_u32(header + 8);
    file_version = load_u32(header + 12);
    layout = {header[16], header[17] != 0, header[18] != 0, header[19] != 0};
    section_count = load_u32(header + 20);
    contents_section = load_u32(header + 24);
    contents_offset = load_u32(header + 28);
    class_name_section = load_u32(header + 32);
    class_name_offset = load_u32(header + 36);

    // Fields are read as little-endian, and the class descriptions are laid out with 4-byte
    // pointers, so another layout would be misread.
    if (!layout.little_endian || layout.pointer_size != 4)
        return std::unexpected(Error::unsupported("layout " + debug(layout)));
    auto version_text = cstr(bytes, 40);
    if (!version_text) return std::unexpected(version_text.error());
    contents_version = std::move(*version_text);
    if (file_version != known_version)
        return std::unexpected(Error::unsupported(fmt::format("version de fichier {}", file_version)));
    // Bounds the loop in parse() before it trusts the number.
    if (section_count > highest_section_count)
        return std::unexpected(Error::corrupt(fmt::format("{} sections", section_count)));
    return {};
}

std::expected<Section, Error> Packfile::read_section(std::uint64_t header) const {
    const auto tag_end = header + section_tag_size;
    if (tag_end > bytes.size()) return std::unexpected(Error::truncated("section", header));
    // The view ends with the tag, so a tag without a NUL in its 19 bytes is an error and does not
    // run on into the offsets.
    auto name = cstr(bytes.first(tag_end), header);
    if (!name) return std::unexpected(name.error());

    Section section;
    section.name = std::move(*name);
    std::uint64_t at = tag_end + 1;
    // The order of this list is the order of the words in the file.
    for (std::uint32_t* word :
         {&section.data_start, &section.local_offset, &section.global_offset, &section.virtual_offset,
          &section.exports_offset, &section.imports_offset, &section.end_offset}) {
        const auto value = u32_at(bytes, at, "section");
        if (!value) return std::unexpected(value.error());
        *word = *value;
        at += 4;
    }

    // Each table ends where the next begins, so the offsets must not fall; equal ones make an
    // empty table. With local_offset 0x40 and global_offset 0x60, the local table has 0x20 bytes,
    // room for four records of 8.
    const std::uint32_t offsets[] = {section.local_offset,   section.global_offset,  section.virtual_offset,
                                     section.exports_offset, section.imports_offset, section.end_offset};
    const auto whole = qv_base::sub_range(bytes, section.data_start, section.end_offset);
    if (!std::ranges::is_sorted(offsets) || !whole)
        return std::unexpected(Error::corrupt("section " + section.name + " hors du fichier"));

    // Sorted offsets keep `to - from` from wrapping, and none lies behind end_offset, where
    // `whole` ends.
    const auto table = [&](std::uint32_t from, std::uint32_t to) { return whole->subspan(from, to - from); };
    section.local_fixups = read_fixups<LocalFixup>(table(section.local_offset, section.global_offset));
    section.global_fixups = read_fixups<GlobalFixup>(table(section.global_offset, section.virtual_offset));
    section.virtual_fixups = read_fixups<VirtualFixup>(table(section.virtual_offset, section.exports_offset));
    return section;
}

// Class names come first, because index_objects() looks them up and keeps views of them. Sections
// are walked in rising order, which leaves `objects` sorted by place without a sort of its own.
std::expected<void, Error> Packfile::index() {
    if (const auto read = index_class_names(); !read) return read;
    index_pointers();
    for (std::uint32_t i = 0; i < sections.size(); ++i) {
        if (const auto read = index_objects(i); !read) return read;
    }
    return {};
}

// The names stand one behind the other: a signature, a tab, the name and its NUL.
std::expected<void, Error> Packfile::index_class_names() {
    if (class_name_section >= sections.size())
        return std::unexpected(Error::corrupt("section des noms de classes absente"));
    // Needs no check: section_data() fails only for an index that was just ruled out.
    const auto data = *section_data(class_name_section);
    std::size_t at = 0;
    // Stops at the first entry without a tab, such as filler behind the names. With "hkClass"
    // first, the signature takes bytes 0 to 3, the tab 4, the name 5 to 11 and its NUL 12; the
    // next entry starts at 13.
    while (at + class_signature_size < data.size() && data[at + class_signature_size] == '\t') {
        const std::size_t name_at = at + class_signature_size + 1;
        auto name = cstr(data, name_at);
        if (!name) return std::unexpected(name.error());
        // Virtual fixups give the offset of the name, not of its signature, so that is the key: 5
        // for the first entry.
        class_names[static_cast<std::uint32_t>(name_at)] = {load_u32(&data[at]), std::move(*name)};
        // Sought in the raw bytes, because the UTF-8 repair need not keep the name's length. The
        // NUL is there, or cstr() would have failed.
        at = static_cast<std::size_t>(std::ranges::find(data.subspan(name_at), 0) - data.begin()) + 1;
    }
    return {};
}

void Packfile::index_pointers() {
    for (std::uint32_t i = 0; i < sections.size(); ++i) {
        for (const auto& [source, target] : sections[i].local_fixups) pointers.push_back({{i, source}, {i, target}});
        // The target section is not checked here; section_data() refuses a bad one when the target
        // is read.
        for (const auto& [source, section, target] : sections[i].global_fixups)
            pointers.push_back({{i, source}, {section, target}});
    }
    // Must be stable: pointer() takes the last record of a place, so a global fixup wins over a
    // local one, and a later record over an earlier one of the same table.
    std::ranges::stable_sort(pointers, {}, &StoredPointer::stored_at);
}

std::expected<void, Error> Packfile::index_objects(std::uint32_t section) {
    // A sorted copy, as sizes come from the next object's start; the section keeps its table in
    // file order.
    std::vector<VirtualFixup> fixups = sections[section].virtual_fixups;
    std::ranges::sort(fixups);
    for (std::size_t i = 0; i < fixups.size(); ++i) {
        const auto& [offset, name_section, name_offset] = fixups[i];
        // `class_names` is keyed by offset alone, so an offset into another section could hit the
        // wrong name.
        if (name_section != class_name_section)
            return std::unexpected(Error::corrupt(fmt::format("fixup virtuel vers la section {}", name_section)));
        const auto name = class_names.find(name_offset);
        if (name == class_names.end())
            return std::unexpected(Error::corrupt(fmt::format("nom de classe @{:#x} inconnu", name_offset)));

        // With objects at 0 and 0x30 and data ending at 0x50, the sizes are 0x30 and 0x20.
        const std::uint32_t end = i + 1 < fixups.size() ? fixups[i + 1].object : sections[section].local_offset;
        const Place place = {section, offset};
        // An object that starts behind the data gets size 0 instead of a wrapped difference. The
        // name is a view into the map's node, which does not move when the map grows.
        objects.push_back({name->second.name, place, end > offset ? end - offset : 0});
    }
    return {};
}

std::expected<std::span<const std::uint8_t>, Error> Packfile::section_data(std::uint32_t section) const {
    if (section >= sections.size()) return std::unexpected(Error::corrupt(fmt::format("section {}", section)));
    // read_section() has checked that this range lies in the file. It stops before the fixup
    // tables, so neither strings nor records can run into them.
    return bytes.subspan(sections[section].data_start, sections[section].local_offset);
}

std::optional<std::uint32_t> Packfile::section_by_name(std::string_view name) const {
    // When sections share a name, the first one is found.
    const auto found = std::ranges::find(sections, name, &Section::name);
    if (found == sections.end()) return std::nullopt;
    return static_cast<std::uint32_t>(found - sections.begin());
}

std::optional<Place> Packfile::pointer(Place stored_at) const {
    // When a place has several, the last one counts.
    const auto behind = std::ranges::upper_bound(pointers, stored_at, {}, &StoredPointer::stored_at);
    // The search gives the first pointer stored further on, so the one before it is the last at
    // this place, or belongs to another place.
    if (behind == pointers.begin() || std::prev(behind)->stored_at != stored_at) return std::nullopt;
    return std::prev(behind)->target;
}

std::expected<std::string, Error> Packfile::c_string(Place place) const {
    const auto data = section_data(place.section);
    if (!data) return std::unexpected(data.error());
    return cstr(*data, place.offset);
}

const Object* Packfile::object_at(Place place) const {
    const auto found = std::ranges::lower_bound(objects, place, {}, &Object::place);
    // When several fixups name the same place, this finds the first of them in sorted order.
    return found == objects.end() || found->place != place ? nullptr : &*found;
}

std::string_view Packfile::class_at(Place place) const {
    const Object* object = object_at(place);
    return object ? object->class_name : std::string_view();
}

const Object* Packfile::first_object(std::string_view class_name) const {
    // Walks the whole list in order of place, so the first is the one with the lowest section and
    // offset.
    const auto found = std::ranges::find(objects, class_name, &Object::class_name);
    return found == objects.end() ? nullptr : &*found;
}

}  // namespace hkx
