/*
 * Reads the class descriptions stored in a packfile into a registry by name, and lists a class's
 * members along its line of ancestors. from_packfile() sends each hkClass object through one
 * ClassReader, which finds names, enumerations and members by the pack's fixups and copies them,
 * so the registry holds no views into the pack. What is copied is charged to a MemoryLimit, and
 * the first failure ends the reading. Parents are kept as names and looked up only when
 * all_members() climbs from class to class.
 */
#include "hkx/reflect.hpp"

#include <ranges>

#include "qv-base/byte_cursor.hpp"

namespace hkx::reflect {

namespace {

constexpr std::string_view class_of_classes = "hkClass";
// Ends the climb when parents form a ring, such as A under B and B under A.
constexpr std::size_t longest_ancestry = 65;

constexpr std::uint64_t enum_size = 16;
constexpr std::uint64_t enum_item_size = 8;
constexpr std::uint64_t member_size = 24;
// The last 4 bytes of a record are not read, so the final record may lack them at the end of the
// data.
constexpr std::uint64_t member_size_in_use = 20;

// An offset that Place's addition has capped at its maximum fails here as truncated.
std::expected<std::uint32_t, Error> read_u32(const Packfile& pack, Place place, std::string_view what) {
    const auto data = pack.section_data(place.section);
    if (!data) return std::unexpected(data.error());
    return u32_at(*data, place.offset, what);
}

// Reads the descriptions of all classes. Members share names and enumerations, and each gets a copy of its own.
class ClassReader {
public:
    // The limit lasts as long as the reader, so everything read through one reader shares it.
    explicit ClassReader(const Packfile& pack) : pack_(pack), limit_(pack) {}

    std::expected<Class, Error> read_class(Place place);
    std::expected<ClassEnum, Error> read_enum(Place place);

private:
    std::expected<Member, Error> read_member(Place place);
    std::expected<std::string, Error> text_behind(Place pointer);        // empty for a null pointer
    std::expected<std::string, Error> class_name_behind(Place pointer);  // the same, by way of the class

    // Where an array of records lies whose pointer and count stand at these places, and how many there are.
    struct Records {
        Place first;
        std::uint32_t count;
    };
    std::expected<Records, Error> records(Place pointer, Place count);

    const Packfile& pack_;
    MemoryLimit limit_;
};

std::expected<std::string, Error> ClassReader::text_behind(Place pointer) {
    const auto target = pack_.pointer(pointer);
    if (!target) return std::string();
    auto text = pack_.c_string(*target);
    if (!text) return text;
    // Charged per copy: a name that a thousand members share counts a thousand times.
    if (const auto taken = limit_.take(text->size()); !taken) return std::unexpected(taken.error());
    return text;
}

// A class record starts with the pointer to its name, so the place of the class is also the place
// of that pointer.
std::expected<std::string, Error> ClassReader::class_name_behind(Place pointer) {
    const auto target = pack_.pointer(pointer);
    return target ? text_behind(*target) : std::string();
}

std::expected<ClassReader::Records, Error> ClassReader::records(Place pointer, Place count_place) {
    const auto count = read_u32(pack_, count_place, "champ");
    if (!count) return std::unexpected(count.error());
    const auto first = pack_.pointer(pointer);
    // The count is signed: 0xFFFFFFFF means -1 and gives no records, as does a null pointer with a
    // count of 5. A count that is too large is not caught here; the callers' loops fail at the
    // first record outside the data or when the limit is spent.
    const bool is_empty = !first || static_cast<std::int32_t>(*count) <= 0;
    return is_empty ? Records{{}, 0} : Records{*first, *count};
}

// The record holds pointers to the name at 0 and the parent at 4, the size at 8, then pointer and
// count of the enumerations at 16 and 20 and of the members at 24 and 28.
std::expected<Class, Error> ClassReader::read_class(Place place) {
    Class result;
    // text_behind() would turn a null pointer into an empty name, and the name is the key in the
    // registry.
    if (!pack_.pointer(place)) return std::unexpected(Error::corrupt("hkClass sans nom"));
    auto name = text_behind(place);
    if (!name) return std::unexpected(name.error());
    result.name = std::move(*name);
    auto parent = class_name_behind(place + 4);
    if (!parent) return std::unexpected(parent.error());
    result.parent = std::move(*parent);
    const auto size = read_u32(pack_, place + 8, "hkClass");
    if (!size) return std::unexpected(size.error());
    result.size = static_cast<std::int32_t>(*size);

    const auto enums = records(place + 16, place + 20);
    if (!enums) return std::unexpected(enums.error());
    for (std::uint64_t i = 0; i < enums->count; ++i) {
        auto enumeration = read_enum(enums->first + i * enum_size);
        if (!enumeration) return std::unexpected(enumeration.error());
        result.enums.push_back(std::move(*enumeration));
    }

    const auto members = records(place + 24, place + 28);
    if (!members) return std::unexpected(members.error());
    for (std::uint64_t i = 0; i < members->count; ++i) {
        // The index has 64 bits, so the product cannot wrap: member 3 lies 72 bytes behind the
        // first.
        auto member = read_member(members->first + i * member_size);
        if (!member) return std::unexpected(member.error());
        result.members.push_back(std::move(*member));
    }
    return result;
}

std::expected<Member, Error> ClassReader::read_member(Place place) {
    Member member;
    auto class_name = class_name_behind(place + 4);
    if (!class_name) return std::unexpected(class_name.error());
    member.class_name = std::move(*class_name);
    // Unlike the class at 4, which is kept by name, the enumeration is copied whole into the
    // member.
    if (const auto target = pack_.pointer(place + 8)) {
        auto enumeration = read_enum(*target);
        if (!enumeration) return std::unexpected(enumeration.error());
        member.enumeration = std::move(*enumeration);
    }

    const auto data = pack_.section_data(place.section);
    if (!data) return std::unexpected(data.error());
    // One check for the loads below, which end with bytes 18 and 19. Pointer fields are not loaded
    // from the record; their targets come from the fixups.
    const auto record = qv_base::sub_range(*data, place.offset, member_size_in_use);
    if (!record) return std::unexpected(Error::truncated("hkClassMember", place.offset));
    // Charges the fixed part of the member; its strings and enumeration are charged where they are
    // read.
    if (const auto taken = limit_.take(sizeof(Member)); !taken) return std::unexpected(taken.error());
    auto name = text_behind(place);
    if (!name) return std::unexpected(name.error());
    member.name = std::move(*name);
    member.type = (*record)[12];
    member.subtype = (*record)[13];
    member.c_array_size = qv_base::load_i16(&(*record)[14]);
    member.flags = qv_base::load_u16(&(*record)[16]);
    member.offset = qv_base::load_u16(&(*record)[18]);
    return member;
}

std::expected<ClassEnum, Error> ClassReader::read_enum(Place place) {
    ClassEnum result;
    // Refuses a bad section before anything is charged.
    if (const auto data = pack_.section_data(place.section); !data) return std::unexpected(data.error());
    if (const auto taken = limit_.take(sizeof(ClassEnum)); !taken) return std::unexpected(taken.error());
    auto name = text_behind(place);
    if (!name) return std::unexpected(name.error());
    result.name = std::move(*name);

    // The name pointer stands at 0, the pointer to the items at 4 and their count at 8.
    const auto items = records(place + 4, place + 8);
    if (!items) return std::unexpected(items.error());
    for (std::uint64_t i = 0; i < items->count; ++i) {
        const Place item = items->first + i * enum_item_size;
        const auto value = read_u32(pack_, item, "champ");
        if (!value) return std::unexpected(value.error());
        // Charged before the item is stored, so a huge count runs into the limit instead of
        // filling the memory. sizeof does not evaluate its operand, so the empty vector is not
        // accessed.
        if (const auto taken = limit_.take(sizeof(result.items[0])); !taken) return std::unexpected(taken.error());
        auto item_name = text_behind(item + 4);
        if (!item_name) return std::unexpected(item_name.error());
        // Values are signed: a stored 0xFFFFFFFF becomes -1.
        result.items.emplace_back(std::move(*item_name), static_cast<std::int32_t>(*value));
    }
    return result;
}

}  // namespace

std::expected<void, Error> MemoryLimit::take(std::uint64_t bytes) {
    // Comparing before subtracting keeps the rest from wrapping. With 100 bytes left, taking 60
    // leaves 40; taking 50 then fails, and so does a later 10, although it would fit.
    is_spent_ = is_spent_ || bytes > bytes_left_;
    if (is_spent_) return std::unexpected(Error::corrupt("contenu trop grand pour le fichier"));
    bytes_left_ -= bytes;
    return {};
}

std::expected<Reflection, Error> Reflection::from_packfile(const Packfile& pack) {
    Reflection reflection;
    // One reader for all classes, so that the limit holds for their sum.
    ClassReader reader(pack);
    for (const Object& object : pack.objects) {
        if (object.class_name != class_of_classes) continue;
        auto description = reader.read_class(object.place);
        if (!description) return std::unexpected(description.error());
        // A copy, because the description moves into the map with its own name. Of two classes
        // with the same name, the later one in `objects` stays.
        std::string name = description->name;
        reflection.classes.insert_or_assign(std::move(name), std::move(*description));
    }
    return reflection;
}

std::expected<ClassEnum, Error> Reflection::read_enum(const Packfile& pack, Place place) {
    // Each call has a new reader and so a limit of its own.
    return ClassReader(pack).read_enum(place);
}

std::vector<const Member*> Reflection::all_members(std::string_view class_name) const {
    std::vector<const Class*> ancestry;
    // An unknown class gives an empty list; an unknown parent ends the climb with the levels found
    // so far.
    for (auto found = classes.find(class_name); found != classes.end() && ancestry.size() < longest_ancestry;
         found = classes.find(found->second.parent)) {
        ancestry.push_back(&found->second);
        // Without this, a class whose name is an empty string would be taken for the parent.
        if (found->second.parent.empty()) break;
    }

    std::vector<const Member*> members;
    // The climb began at the class itself: for C under B under A it found C, B, A, and the members
    // come out as those of A, B, C.
    for (const Class* level : ancestry | std::views::reverse) {
        for (const Member& member : level->members) members.push_back(&member);
    }
    return members;
}

}  // namespace hkx::reflect
