/*
 * Turns the named values of a pack into a packfile of three sections: class names, class
 * descriptions and objects. Havok::add and Havok::set collect values; Havok::write then has
 * ClassWriter describe each object's class and ObjectWriter lay out its values, both sharing one
 * ClassNames. Pointers are listed as offsets in fixup tables, because an object may point to one
 * that has no place yet. So resolve_pointers must follow the last object, and the sections are
 * appended only after that, when none of them grows any more.
 */
#include "writers/havok.hpp"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <map>
#include <type_traits>

#include "writers/havok_layout.hpp"

namespace demo {
namespace {

using enum HavokType;
using havok_layout::Extent, havok_layout::fail, havok_layout::Layout, havok_layout::Layouts;
using havok_layout::number_format, havok_layout::NumberFormat, havok_layout::Slot;

// These values are the section numbers stored in fixups and in the file header; section_count,
// being last, is the number of sections, 3.
enum SectionIndex : std::uint32_t { class_names_section, classes_section, objects_section, section_count };

// ---- A section: data, and the tables that tell where its pointers lead ----

struct Section {
    // Places in it are passed around as offsets, since the bytes may move in memory when it grows.
    ByteBuilder data;
    std::vector<std::array<std::uint32_t, 2>> local_fixups;    // pointer, target in the same section
    std::vector<std::array<std::uint32_t, 3>> global_fixups;   // pointer, section and offset of the target
    std::vector<std::array<std::uint32_t, 3>> virtual_fixups;  // object, section and offset of its class name

    // Appends an aligned block and returns where it starts: with 10 bytes present, reserve(8, 4)
    // starts at 12 and ends at 20. Offsets in the file have 32 bits, so a larger section is
    // refused before its start is cut to that width.
    std::uint32_t reserve(std::size_t size, std::uint32_t alignment) {
        const std::size_t start = data.align(alignment).size();
        data.fill(size);
        if (data.size() > 0xFFFFFFFFU) fail("a section is larger than 4 GB");
        return static_cast<std::uint32_t>(start);
    }

    // Lowest byte first on every machine, as the file header declares: 0x0102 in two bytes becomes
    // 02 01. The place must be reserved already, and bytes above `width` are dropped without an
    // error.
    void store(std::size_t at, std::uint64_t value, std::uint32_t width) {
        for (std::uint32_t i = 0; i < width; ++i) data.bytes[at + i] = static_cast<std::uint8_t>(value >> (8 * i));
    }

    void store_text(std::uint32_t pointer_at, const std::string& value) {
        // One byte more than the text, for the closing zero. The reserve has to come before
        // begin() is taken, as it can move the bytes.
        const std::uint32_t target = reserve(value.size() + 1, 1);
        std::copy(value.begin(), value.end(), data.bytes.begin() + target);
        local_fixups.push_back({pointer_at, target});
    }
};

// ---- The class names, each addressed by the place of its first letter ----

class ClassNames {
public:
    // Adds a name on its first use and returns the same offset ever after. The offset is taken
    // behind the 4-byte signature and the tab, so the first name has offset 5.
    std::uint32_t offset_of(const std::string& class_name) {
        const auto [entry, is_new] = offsets_.try_emplace(class_name);
        if (is_new) {
            section.data.u32(static_cast<std::uint32_t>(offsets_.size())).u8('\t');  // signature: any unique number
            entry->second = static_cast<std::uint32_t>(section.data.size());
            section.data.nul_text(class_name);
        }
        return entry->second;
    }

    Section section;

private:
    std::map<std::string, std::uint32_t> offsets_;
};

// ---- The class descriptions ----

class ClassWriter {
public:
    ClassWriter(Layouts& layouts, ClassNames& names) : layouts_(layouts), names_(names) {}

    // Describes a class and every class that its members lead to. Returns the place of its record.
    std::uint32_t describe(const std::string& class_name) {
        // The entry exists, and gets its place, before the recursion into parent and members
        // starts. A class that leads back to itself thus finds its record here instead of
        // recursing forever. A std::map keeps `entry` valid while others are added.
        const auto [entry, is_new] = records_.try_emplace(class_name);
        if (!is_new) return entry->second;

        const Layout& layout = layouts_.of(class_name);
        const HavokClass& description = *layout.description;
        // The record holds the name at 0, the parent at 4, the object's size at 8, then pointer
        // and count of the enumerations at 16 and of the members at 24.
        const std::uint32_t record = section.reserve(32, 16);
        entry->second = record;
        section.virtual_fixups.push_back({record, class_names_section, names_.offset_of("hkClass")});

        section.store_text(record, class_name);
        if (!description.parent.empty()) section.local_fixups.push_back({record + 4, describe(description.parent)});
        section.store(record + 8, layout.extent.size, 4);
        // Before the members, because their records point into this list.
        const std::uint32_t enums = write_enums(record + 16, description.enums);
        write_members(record + 24, layout, enums);
        return record;
    }

    Section section;

private:
    static constexpr std::uint32_t enum_size = 16;
    static constexpr std::uint32_t enum_item_size = 8;
    static constexpr std::uint32_t member_size = 24;

    // Reserves a list of records and lets the pointer and the count at `header` name it.
    std::uint32_t write_list(std::uint32_t header, std::size_t count, std::uint32_t record_size) {
        // Pointer and count stay as reserved. The 0 returned is no real place, but the callers
        // then have no records to write.
        if (count == 0) return 0;
        // Reserved in one piece so that the records lie side by side; the texts and inner lists
        // made while filling them come behind.
        const std::uint32_t list = section.reserve(count * record_size, 4);
        section.local_fixups.push_back({header, list});
        section.store(header + 4, count, 4);
        return list;
    }

    // An enumeration's record has its name at 0, and pointer and count of its items at 4 and 8. An
    // item has its value at 0 and its name at 4.
    std::uint32_t write_enums(std::uint32_t header, const std::vector<HavokEnum>& enums) {
        const std::uint32_t list = write_list(header, enums.size(), enum_size);
        std::uint32_t record = list;
        for (const HavokEnum& described : enums) {
            section.store_text(record, described.name);
            std::uint32_t item = write_list(record + 4, described.items.size(), enum_item_size);
            for (const auto& [name, value] : described.items) {
                section.store(item, static_cast<std::uint32_t>(value), 4);
                section.store_text(item + 4, name);
                item += enum_item_size;
            }
            record += enum_size;
        }
        return list;
    }

    void write_members(std::uint32_t header, const Layout& layout, std::uint32_t enums) {
        const std::vector<HavokMember>& members = layout.description->members;
        std::uint32_t record = write_list(header, members.size(), member_size);
        // The slots include inherited members, with the class's own at the end. Given 5 slots and
        // 2 own members, the walk starts at index 3 and then keeps step with the member records.
        auto slot = layout.slots.end() - static_cast<std::ptrdiff_t>(members.size());
        for (const HavokMember& member : members) {
            section.store_text(record, member.name);
            // The class is described whether the member embeds it, points to it or lists it. The
            // section may grow meanwhile, which an offset such as `record` survives.
            if (!member.class_name.empty()) section.local_fixups.push_back({record + 4, describe(member.class_name)});
            // Leads into this class's own list: its second enumeration has index 1 and lies at
            // enums + 16. One that only a parent declares is not found and fails.
            if (!member.enumeration.empty())
                section.local_fixups.push_back(
                    {record + 8, enums + enum_size * enum_index(*layout.description, member.enumeration)});
            section.store(record + 12, static_cast<std::uint8_t>(member.type), 1);
            section.store(record + 13, static_cast<std::uint8_t>(member.subtype), 1);
            section.store(record + 14, static_cast<std::uint16_t>(member.fixed_count), 2);
            section.store(record + 18, slot->offset, 2);
            ++slot;
            record += member_size;
        }
    }

    static std::uint32_t enum_index(const HavokClass& description, const std::string& name) {
        const auto found = std::ranges::find(description.enums, name, &HavokEnum::name);
        if (found == description.enums.end())
            fail("class '" + description.name + "' has no enumeration '" + name + "'");
        return static_cast<std::uint32_t>(found - description.enums.begin());
    }

    Layouts& layouts_;
    ClassNames& names_;
    std::map<std::string, std::uint32_t> records_;
};

// ---- The objects ----

template <class Stored>
constexpr bool is_number_list =
    std::is_same_v<Stored, std::vector<double>> || std::is_same_v<Stored, std::vector<float>> ||
    std::is_same_v<Stored, std::vector<std::uint32_t>>;

// Writes values to the places that the layouts give. Entry n of starts_ and of class_names_
// belongs to the object that Havok::add numbered n, which holds only while objects are written in
// that order.
class ObjectWriter {
public:
    ObjectWriter(Layouts& layouts, ClassWriter* classes) : layouts_(layouts), classes_(classes) {}

    // Objects are numbered in the order in which they are written.
    void write(const std::string& class_name, const Struct& values, std::uint32_t class_name_offset) {
        const Layout& layout = layouts_.of(class_name);
        const std::uint32_t start = section.reserve(layout.extent.size, 16);
        section.virtual_fixups.push_back({start, class_names_section, class_name_offset});
        starts_.push_back(start);
        class_names_.push_back(class_name);
        write_structure(start, layout, values);
    }

    // Called when every object has its place: pointers may lead forwards.
    void resolve_pointers() {
        for (const auto& [at, target, is_variant] : pointers_) {
            if (target >= starts_.size()) fail("a pointer leads to an object of another packfile");
            section.global_fixups.push_back({at, objects_section, starts_[target]});
            // A variant is two pointers: the object, and 4 bytes on the description of that
            // object's class. describe() may add to the classes section, so that section is not
            // complete before this loop ends.
            if (is_variant && classes_ != nullptr)
                section.global_fixups.push_back({at + 4, classes_section, classes_->describe(class_names_[target])});
        }
    }

    std::uint32_t start_of(HavokObject object) const { return starts_.at(object.index); }

    Section section;

private:
    // A pointer met while values are written. Its target is an object's number, which
    // resolve_pointers turns into an offset.
    struct Pointer {
        std::uint32_t at;
        std::size_t target;
        bool is_variant;
    };

    // Serves whole objects and the structures embedded in them; `start` is the place of the
    // structure itself. Fields may come in any order, and inherited members are found by name like
    // the others.
    void write_structure(std::uint32_t start, const Layout& layout, const Struct& values) {
        for (const auto& [name, value] : values.fields) {
            const auto slot = std::ranges::find(layout.slots, name, [](const Slot& s) { return s.member->name; });
            if (slot == layout.slots.end())
                fail("class '" + layout.description->name + "' has no member '" + name + "'");
            write_member(start + slot->offset, *slot, value);
        }
    }

    void write_member(std::uint32_t at, const Slot& slot, const HavokValue& value) {
        const HavokMember& member = *slot.member;
        if (member.fixed_count > 0) {
            // A fixed array lies inside the object, so it needs neither a fixup nor a stored
            // count.
            write_items(at, member, static_cast<std::size_t>(member.fixed_count), value);
        } else if (const auto* item = std::get_if<std::string>(&value.storage); item && member.type == enumeration) {
            // An item's name is turned into its number here because write_value does not get the
            // slot, which leads to the enumerations. "MOTION_FIXED" is stored as 3, in the width
            // of the subtype. An enumeration given as a number goes through write_value.
            section.store(at, static_cast<std::uint32_t>(enum_value(slot, *item)),
                          number_format(member.type, member.subtype).width);
        } else {
            write_value(at, member, value);
        }
    }

    void write_value(std::uint32_t at, const HavokMember& member, const HavokValue& value) {
        // The member keeps its reserved bytes, so a text stays a null pointer. An empty string
        // differs: it gets a pointer to a lone closing zero.
        if (std::holds_alternative<std::monostate>(value.storage)) return;
        switch (member.type) {
            case structure:
                return write_structure(at, layouts_.of(member.class_name),
                                       expect<Struct>(member, value, "a structure"));
            case text:
                return section.store_text(at, expect<std::string>(member, value, "a text"));
            case pointer:
            case variant:
                pointers_.push_back(
                    {at, expect<HavokObject>(member, value, "an object").index, member.type == variant});
                return;
            case array:
            case simple_array:
                return write_array(at, member, value);
            default:
                write_numbers(at, member, 1, value);
        }
    }

    void write_array(std::uint32_t at, const HavokMember& member, const HavokValue& value) {
        // Each element is handled as a member of its own, with the array's subtype as its type.
        const HavokMember element = {member.name, member.subtype, none, member.class_name};
        std::size_t count = 0;
        if (const auto* list = std::get_if<HavokValue::List>(&value.storage)) {
            count = list->size();
        } else {
            // A flat list is cut into elements: 12 numbers make 3 vectors of 4. A type that takes
            // no numbers has a count of 0, which is raised to 1 to avoid a division by zero;
            // write_numbers then refuses the numbers.
            const std::size_t numbers_each = std::max(number_format(element.type, none).count, 1U);
            const std::size_t numbers = number_count(member, value);
            if (numbers % numbers_each != 0) fail(member, "has numbers left over after its last element");
            count = numbers / numbers_each;
        }
        if (count == 0) return;

        const Extent extent = layouts_.extent(element.type, none, element.class_name);
        const std::uint32_t items = section.reserve(count * extent.size, extent.alignment);
        section.local_fixups.push_back({at, items});
        section.store(at + 4, count, 4);
        // A simple_array ends after its count, so a third word would land in whatever follows it.
        if (member.type == array) section.store(at + 8, count, 4);  // capacity
        write_items(items, element, count, value);
    }

    // Writes values that lie one behind the other.
    void write_items(std::uint32_t at, const HavokMember& item, std::size_t count, const HavokValue& value) {
        const auto* list = std::get_if<HavokValue::List>(&value.storage);
        // Plain numbers must fill a fixed array exactly, whereas a list of values may be shorter
        // and leaves the rest as reserved.
        if (list == nullptr) return write_numbers(at, item, count, value);
        if (list->size() > count) fail(item, "has more values than room");
        const std::uint32_t size = layouts_.extent(item.type, item.subtype, item.class_name).size;
        for (const HavokValue& each : *list) {
            write_value(at, item, each);
            at += size;
        }
    }

    void write_numbers(std::uint32_t at, const HavokMember& member, std::size_t values, const HavokValue& value) {
        const NumberFormat format = number_format(member.type, member.subtype);
        if (format.count == 0) fail(member, "cannot be given numbers");
        const std::size_t expected = values * format.count;
        const std::size_t given = number_count(member, value);
        // Lets a single vector be given as three numbers: halfExtents {1, 2, 3} fills its first 12
        // bytes. A flat list for an array of vectors has to hold whole groups of four instead.
        const bool is_point = expected == 4 && format.count == 4 && given == 3;  // its fourth number stays 0
        if (given != expected && !is_point)
            fail(member, "takes " + std::to_string(expected) + " numbers, not " + std::to_string(given));
        visit_numbers(member, value, [&](auto number) {
            store_number(at, member, format, number);
            at += format.width;
        });
    }

    template <class Number>
    void store_number(std::uint32_t at, const HavokMember& member, const NumberFormat& format, Number number) {
        if (format.is_real) return section.store(at, std::bit_cast<std::uint32_t>(static_cast<float>(number)), 4);
        if constexpr (std::is_floating_point_v<Number>) {
            // 2.0 passes, 2.5 does not. NaN fails the first test, as it differs from itself, and
            // infinity the second. The limit also keeps the number within std::int64_t, outside of
            // which the cast below is undefined.
            if (std::trunc(number) != number || std::abs(number) > 9e18) fail(member, "takes whole numbers");
        }
        const auto whole = static_cast<std::int64_t>(number);
        if (format.width < 8) {
            // Signed and unsigned values are both taken: one byte accepts -128 to 255, and -1 and
            // 255 both become FF. Eight bytes are left out because a shift by 64 is undefined.
            const std::int64_t range = std::int64_t{1} << (8 * format.width);
            if (whole >= range || whole < -range / 2) fail(member, "cannot hold " + std::to_string(whole));
        }
        section.store(at, static_cast<std::uint64_t>(whole), format.width);
    }

    template <class Visitor>
    static void visit_numbers(const HavokMember& member, const HavokValue& value, Visitor visitor) {
        // Calls the visitor once for a single number, once for each entry of a number list, and
        // not at all for an empty value. Since other kinds are refused, number_count checks the
        // kind as well.
        std::visit(
            [&]<class Stored>(const Stored& stored) {
                if constexpr (std::is_arithmetic_v<Stored>) {
                    visitor(stored);
                } else if constexpr (is_number_list<Stored>) {
                    for (const auto number : stored) visitor(number);
                } else if constexpr (!std::is_same_v<Stored, std::monostate>) {
                    fail(member, "cannot hold a value of this kind");
                }
            },
            value.storage);
    }

    static std::size_t number_count(const HavokMember& member, const HavokValue& value) {
        std::size_t count = 0;
        visit_numbers(member, value, [&](auto) { ++count; });
        return count;
    }

    static std::int32_t enum_value(const Slot& slot, const std::string& item_name) {
        for (const HavokEnum& candidate : slot.owner->enums) {
            if (candidate.name != slot.member->enumeration) continue;
            for (const auto& [name, value] : candidate.items)
                if (name == item_name) return value;
        }
        fail(*slot.member, "has no item '" + item_name + "'");
    }

    template <class Expected>
    static const Expected& expect(const HavokMember& member, const HavokValue& value, const char* what) {
        const auto* found = std::get_if<Expected>(&value.storage);
        if (found == nullptr) fail(member, std::string("takes ") + what);
        return *found;
    }

    Layouts& layouts_;
    ClassWriter* classes_;  // null: the file has no class descriptions
    std::vector<std::uint32_t> starts_;
    std::vector<std::string> class_names_;
    std::vector<Pointer> pointers_;
};

// ---- The file ----

constexpr std::uint32_t header_size = 64;
// Sections 0, 1 and 2 have their headers at 64, 112 and 160, and the first section's data starts
// at 208.
constexpr std::uint32_t section_header_size = 48;

// Appends a section's data and tables, and fills in the header that Havok::write has reserved. The
// header's six offsets, at 24 to 44, count from the section's start; each mark_offset call fills
// the next one, so the order of the steps below is the file's format.
void append_section(ByteBuilder& file, std::uint32_t index, const char* name, Section& section) {
    const std::uint32_t header = header_size + section_header_size * index;
    const std::size_t start = file.size();
    std::uint32_t next_offset = header + 24;
    const auto mark_offset = [&] {
        file.patch_u32(next_offset, static_cast<std::uint32_t>(file.size() - start));
        next_offset += 4;
    };
    const auto append_fixups = [&](const auto& fixups) {
        for (const auto& fixup : fixups)
            for (const std::uint32_t word : fixup) file.u32(word);
        // Three local fixups take 24 bytes and are followed by 8 bytes of FF.
        file.align(16, 0xFF);
        mark_offset();
    };

    std::copy_n(name, std::string_view(name).size(), file.bytes.begin() + header);
    file.patch_u32(header + 20, static_cast<std::uint32_t>(start));
    // Whole blocks of 16 let the next section start on a multiple of 16 too, so that the
    // alignments reserve() counted from a section's start hold in the file.
    file.append(section.data.align(16, 0xFF).bytes);
    mark_offset();
    append_fixups(section.local_fixups);
    append_fixups(section.global_fixups);
    append_fixups(section.virtual_fixups);  // ends where the exports would begin,
    mark_offset();                          // then the imports,
    mark_offset();                          // and the section ends
}

}  // namespace

Havok::Havok(std::vector<HavokClass> classes) : classes_(std::move(classes)) {}

// Nothing is checked against the class table until write(). The number returned stays valid, as
// objects are never removed.
HavokObject Havok::add(std::string_view class_name, Struct values) {
    objects_.push_back({std::string(class_name), std::move(values)});
    return {objects_.size() - 1};
}

void Havok::set(HavokObject object, std::string_view member, HavokValue value) {
    std::vector<HavokField>& fields = objects_.at(object.index).values.fields;
    // The old value has to go, or write_structure would write both, and a text or pointer would
    // get two fixups for one place.
    std::erase_if(fields, [&](const HavokField& field) { return field.name == member; });
    fields.push_back({std::string(member), std::move(value)});
}

// Builds fresh sections on each call and leaves the pack unchanged, so it can be extended and
// written again. Without class descriptions the classes section is empty but keeps its header.
Bytes Havok::write(const HavokFileOptions& options) const {
    Layouts layouts(classes_);
    ClassNames names;
    ClassWriter classes(layouts, names);
    ObjectWriter objects(layouts, options.with_classes ? &classes : nullptr);
    for (const Object& object : objects_) {
        if (options.with_classes) classes.describe(object.class_name);
        objects.write(object.class_name, object.values, names.offset_of(object.class_name));
    }
    objects.resolve_pointers();

    // The text starts at byte 40, so 15 letters and the closing zero end at 56, within the 64
    // bytes of the file header.
    if (options.contents_version.size() > 15) fail("the contents version is longer than 15 letters");
    const std::uint32_t contents = objects_.empty() ? 0 : objects.start_of(options.contents.value_or(HavokObject{0}));
    ByteBuilder file;
    file.u32(0x57E0E057).u32(0x10C0C010).u32(options.user_tag);
    file.u32(5);                   // file version
    file.u8(4).u8(1).u8(0).u8(1);  // pointer size, little-endian, no reused padding, empty bases take no room
    file.u32(section_count).u32(objects_section).u32(contents);
    file.u32(class_names_section).u32(0);
    file.nul_text(options.contents_version);
    // Reserves the rest of the file header and the three section headers, up to byte 208, for
    // append_section to fill in.
    file.fill(header_size + section_count * section_header_size - file.size());

    append_section(file, class_names_section, "class names", names.section);
    append_section(file, classes_section, "classes", classes.section);
    append_section(file, objects_section, "objects", objects.section);
    // A member of a local variable is not moved on return by itself; without std::move the bytes
    // would be copied.
    return std::move(file.bytes);
}

}  // namespace demo
