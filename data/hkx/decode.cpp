/*
 * Turns the bytes of a packfile into a tree of values, led by the class descriptions of a
 * Reflection. The public decode functions set up a Decoder with a memory limit. It walks the
 * members of a class, and value() picks the reader for each type; structures and arrays lead back
 * into value(), so the readers call each other recursively. Offsets and counts come from the file,
 * so they are measured against the section before elements are read, and large results are charged
 * to the limit. The first error ends the whole decoding.
 */
#include <fmt/format.h>

#include <cstring>

#include "hkx/reflect.hpp"
#include "qv-base/byte_cursor.hpp"

namespace hkx::reflect {

namespace {

// The outermost structure has depth 0 when an object is decoded, so 8 further levels fit inside
// it. Without a bound, a class that contains itself would recurse until the stack runs out.
constexpr int deepest_structure = 8;

// How many floats a value of this type is made of; 0 when it is something else.
constexpr std::size_t float_count(std::uint8_t code) {
    switch (code) {
        case type_real:
            return 1;
        case type_vector4:
        case type_quaternion:
            return 4;
        case type_matrix3:
        case type_rotation:
        case type_scaled_transform:
            return 12;
        case type_matrix4:
        case type_transform:
            return 16;
        default:
            return 0;
    }
}

constexpr bool is_integer(std::uint8_t code) {
    // The range needs the integer codes to stay contiguous. Bool must remain outside, since
    // value() asks here first and would otherwise return a number instead of true or false.
    return (code >= type_char && code <= type_uint64) || code == type_ulong;
}

template <typename Stored>
void widen(const std::uint8_t* from, std::span<std::int64_t> to) {
    for (std::size_t i = 0; i < to.size(); ++i) {
        // Stored decides how the upper bits are filled: the byte 0xFF becomes -1 as int8_t and 255
        // as uint8_t.
        to[i] = static_cast<std::int64_t>(qv_base::load_little_endian<Stored>(from + i * sizeof(Stored)));
    }
}

// Reads integers that lie one behind the other. Nothing but the size is known to be right.
void load_integers(std::uint8_t code, const std::uint8_t* from, std::span<std::int64_t> to) {
    switch (code) {
        case type_int8:
            return widen<std::int8_t>(from, to);
        case type_bool:
        case type_char:
        case type_uint8:
            return widen<std::uint8_t>(from, to);
        case type_int16:
            return widen<std::int16_t>(from, to);
        case type_uint16:
            return widen<std::uint16_t>(from, to);
        case type_int32:
            return widen<std::int32_t>(from, to);
        case type_uint32:
        case type_ulong:
            return widen<std::uint32_t>(from, to);
        // The 64-bit codes land here. An unsigned value of 2^63 or more keeps its bits and reads
        // as negative.
        default:
            return widen<std::int64_t>(from, to);
    }
}

// Decodes one object, within a limit: its arrays may overlap, and its structures hold themselves.
class Decoder {
public:
    // Reflection, pack and limit are held by reference and must outlive the decoder.
    Decoder(const Reflection& reflection, const Packfile& pack, MemoryLimit& limit)
        : reflection_(reflection), pack_(pack), limit_(limit) {}

    std::expected<Value, Error> structure(Place place, std::string_view class_name, int depth);
    std::expected<Value, Error> value(Place place, const Type& type, int depth);

private:
    // What all structures of a class have in common. A file may hold thousands of them.
    struct ClassLayout {
        std::vector<const Member*> members;
        std::uint64_t memory = 0;  // what a structure takes besides what its members hold
    };
    const ClassLayout* layout(std::string_view class_name);  // null for an unknown class

    std::expected<Value, Error> member(Place object, const Member& member, int depth);
    std::expected<Value, Error> array(Place header, const Type& type, int depth);
    std::expected<Value, Error> elements(Place first, std::uint64_t count, std::uint64_t size, const Type& type,
                                         int depth);
    std::expected<Value, Error> floats(Place place, std::uint8_t code) const;
    std::expected<Value, Error> text(Place pointer);
    std::expected<Value, Error> enumeration(Place place, const Type& type);
    std::expected<std::int64_t, Error> integer(Place place, std::uint8_t code) const;

    const Reflection& reflection_;
    const Packfile& pack_;
    MemoryLimit& limit_;
    std::map<std::string_view, ClassLayout> layouts_;  // the names are the registry's
};

std::expected<Value, Error> Decoder::structure(Place place, std::string_view class_name, int depth) {
    if (depth > deepest_structure) return std::unexpected(Error::corrupt("structures trop imbriquées"));
    const ClassLayout* known = layout(class_name);
    if (!known) return std::unexpected(Error::corrupt(fmt::format("classe {} sans réflexion", class_name)));
    // Charged before the fields are reserved, so a structure beyond the limit fails without
    // allocating them.
    if (const auto taken = limit_.take(known->memory); !taken) return std::unexpected(taken.error());
    Value::Struct result = {std::string(class_name), {}};
    result.fields.reserve(known->members.size());
    for (const Member* described : known->members) {
        auto decoded = member(place, *described, depth);
        if (!decoded) return decoded;
        result.fields.push_back({described->name, std::move(*decoded)});
    }
    return Value{std::move(result)};
}

const Decoder::ClassLayout* Decoder::layout(std::string_view class_name) {
    if (const auto known = layouts_.find(class_name); known != layouts_.end()) return &known->second;
    const auto described = reflection_.classes.find(class_name);
    if (described == reflection_.classes.end()) return nullptr;
    // The sum starts with the length of the class name because each decoded structure carries its
    // own copy; the loop adds the same for the field names.
    ClassLayout layout = {reflection_.all_members(class_name), class_name.size()};
    for (const Member* member : layout.members) layout.memory += sizeof(Value::Field) + member->name.size();
    // The key is the registry's string, as the view passed in may not live as long as the map.
    // Nodes of a std::map do not move, so the pointer stays valid while nested structures add
    // their own layouts.
    return &layouts_.emplace(described->first, std::move(layout)).first->second;
}

std::expected<Value, Error> Decoder::member(Place object, const Member& member, int depth) {
    const Place place = object + member.offset;
    const Type type = member.value_type();
    const auto size = reflection_.scalar_size(type);
    // A type without a known size cannot be stepped through as an array, so it goes to value() as
    // a single one.
    if (member.c_array_size == 0 || !size) return value(place, type, depth);
    // The cast brings the count into 0 to 65535 whatever its sign, and elements() then measures it
    // against the section.
    return elements(place, static_cast<std::uint16_t>(member.c_array_size), *size, type, depth);
}

std::expected<Value, Error> Decoder::value(Place place, const Type& type, int depth) {
    // floats(), integer() and array() dereference the section's data without a test of their own,
    // so they rely on this check and must be reached through here.
    if (const auto data = pack_.section_data(place.section); !data) return std::unexpected(data.error());
    if (float_count(type.code) > 0) return floats(place, type.code);
    if (is_integer(type.code)) {
        const auto number = integer(place, type.code);
        if (!number) return std::unexpected(number.error());
        return Value{*number};
    }
    switch (type.code) {
        case type_bool: {
            const auto number = integer(place, type.code);
            if (!number) return std::unexpected(number.error());
            return Value{*number != 0};
        }
        case type_pointer:
        case type_variant:
            // The target is returned but not followed, so objects that point at each other cannot
            // send the decoder round in circles.
            return Value{pack_.pointer(place)};
        case type_array:
        case type_simple_array:
            return array(place, type, depth);
        case type_enum:
            return enumeration(place, type);
        case type_struct:
            if (type.class_name.empty()) return std::unexpected(Error::corrupt("STRUCT sans classe"));
            // Depth grows only here: an array hands its own depth on to its elements and does not
            // count as a level.
            return structure(place, type.class_name, depth + 1);
        case type_cstring:
            return text(place);
        default:
            // An unknown type is a value and not an error, so the other members of the structure
            // are still decoded.
            return Value{Value::Unsupported{type.code}};
    }
}

// An array is a pointer to its elements and their number.
std::expected<Value, Error> Decoder::array(Place header, const Type& type, int depth) {
    // The number stands 4 bytes behind the pointer. It is read first, so a header cut short is an
    // error even if the pointer is null.
    const auto count = u32_at(*pack_.section_data(header.section), (header + 4).offset, "champ");
    if (!count) return std::unexpected(count.error());
    const auto first = pack_.pointer(header);
    // A null pointer means an empty array, whatever number stands beside it.
    if (!first) return Value{Value::Array()};
    if (static_cast<std::int32_t>(*count) < 0) return std::unexpected(Error::corrupt("taille de tableau négative"));

    // The array's subtype moves up to become the element's type, and the class name goes along for
    // arrays of structures.
    const Type element = {type.subtype, type_void, type.class_name};
    const auto size = reflection_.scalar_size(element);
    if (!size) return Value{Value::Unsupported{type.subtype}};
    return elements(*first, *count, *size, element, depth);
}

std::expected<Value, Error> Decoder::elements(Place first, std::uint64_t count, std::uint64_t size, const Type& type,
                                              int depth) {
    if (count == 0) return Value{Value::Array()};
    const auto data = pack_.section_data(first.section);
    if (!data) return std::unexpected(data.error());
    // Dividing the space left avoids the overflow that count * size could have with a huge count.
    // With 100 bytes, offset 90 and size 4, two elements fit. The size is not 0, because
    // scalar_size gives no answer for a class without a positive one.
    const std::uint64_t fitting = first.offset < data->size() ? (data->size() - first.offset) / size : 0;
    if (count > fitting) {  // the first element that does not fit knows best what is wrong
        // In that example the place is 98, where a 4-byte read fails and supplies the message. A
        // structure may still decode there if its members end before its size does; then the
        // general error is used.
        const Place outside = first + fitting * size;
        const auto failed = value(outside, type, depth);
        return std::unexpected(failed ? Error::truncated("valeur", outside.offset) : failed.error());
    }
    const std::size_t width = float_count(type.code);
    // Integers are charged at their widened 8 bytes: a thousand int8 elements take 8000. For other
    // types only the Value itself counts here, and what it holds is charged as it is decoded.
    const std::size_t element_memory = is_integer(type.code) ? sizeof(std::int64_t)
                                       : width > 0           ? width * sizeof(float)
                                                             : sizeof(Value);
    if (const auto taken = limit_.take(count * element_memory); !taken) return std::unexpected(taken.error());

    const std::uint8_t* from = data->data() + first.offset;
    if (is_integer(type.code)) {
        std::vector<std::int64_t> integers(count);
        load_integers(type.code, from, integers);
        return Value{Value::Array(std::move(integers))};
    }
    if (width > 0) {
        std::vector<float> floats(count * width);
        // The sizes agree because scalar_size gives 4 bytes per float for these types, so count *
        // size fills the vector exactly. The bytes are copied as they stand, which needs a host
        // with the file's byte order.
        std::memcpy(floats.data(), from, count * size);
        return Value{Value::Array(std::move(floats), width)};
    }
    std::vector<Value> values;
    values.reserve(count);
    for (std::uint64_t i = 0; i < count; ++i) {
        // Strings, structures, bools and the like go one by one through value(), with its checks
        // and charges for each element.
        auto element = value(first + i * size, type, depth);
        if (!element) return element;
        values.push_back(std::move(*element));
    }
    return Value{Value::Array(std::move(values))};
}

std::expected<Value, Error> Decoder::floats(Place place, std::uint8_t code) const {
    const auto data = *pack_.section_data(place.section);
    std::array<float, 16> numbers;
    const std::size_t count = float_count(code);
    for (std::size_t i = 0; i < count; ++i) {
        const auto bits = u32_at(data, place.offset + std::uint64_t{4} * i, code == type_real ? "real" : "float");
        if (!bits) return std::unexpected(bits.error());
        numbers[i] = std::bit_cast<float>(*bits);
    }
    if (code == type_real) return Value{numbers[0]};
    // Only the first count numbers were filled; the rest of the buffer is uninitialised and must
    // not be passed on.
    return Value{Value::Floats(std::span(numbers).first(count))};
}

std::expected<Value, Error> Decoder::text(Place pointer) {
    const auto target = pack_.pointer(pointer);
    // A null pointer is not an error but gives a default CString.
    if (!target) return Value{Value::CString()};
    auto text = pack_.c_string(*target);
    if (!text) return std::unexpected(text.error());
    // The length is known only once the text is read. Many pointers may share one string, and each
    // copy is charged.
    if (const auto taken = limit_.take(text->size()); !taken) return std::unexpected(taken.error());
    return Value{Value::CString(std::move(*text))};
}

std::expected<Value, Error> Decoder::enumeration(Place place, const Type& type) {
    // The subtype is the integer type the enumeration is stored in. integer() needs a code with a
    // size, so others are refused first.
    if (!is_integer(type.subtype) && type.subtype != type_bool)
        return std::unexpected(Error::corrupt(fmt::format("type entier {}", type.subtype)));
    const auto number = integer(place, type.subtype);
    if (!number) return std::unexpected(number.error());
    Value::Enum result = {*number, std::nullopt};
    if (type.enumeration) {
        const auto& items = type.enumeration->items;
        const auto item =
            std::ranges::find(items, *number, [](const auto& entry) { return std::int64_t{entry.second}; });
        // A number without an entry is kept with no name; where several entries share it, the
        // first one gives the name.
        if (item != items.end()) {
            if (const auto taken = limit_.take(item->first.size()); !taken) return std::unexpected(taken.error());
            result.name = item->first;
        }
    }
    return Value{std::move(result)};
}

std::expected<std::int64_t, Error> Decoder::integer(Place place, std::uint8_t code) const {
    // Callers pass only integer codes or bool, so there is a size to dereference.
    const std::uint32_t size = *reflection_.scalar_size({code});
    const auto bytes = qv_base::sub_range(*pack_.section_data(place.section), place.offset, size);
    if (!bytes) return std::unexpected(Error::truncated(code == type_int32 ? "champ" : "valeur", place.offset));
    std::int64_t number = 0;
    load_integers(code, bytes->data(), {&number, 1});
    return number;
}

}  // namespace

std::optional<std::uint32_t> Reflection::scalar_size(const Type& type) const {
    // These are sizes within the file, where a pointer takes 4 bytes whatever the host uses.
    if (const std::size_t floats = float_count(type.code); floats > 0) return static_cast<std::uint32_t>(4 * floats);
    switch (type.code) {
        case type_bool:
        case type_char:
        case type_int8:
        case type_uint8:
            return 1;
        case type_int16:
        case type_uint16:
            return 2;
        case type_int32:
        case type_uint32:
        case type_ulong:
        case type_pointer:
        case type_function_pointer:
        case type_cstring:
            return 4;
        case type_int64:
        case type_uint64:
        case type_simple_array:
        case type_variant:
            return 8;
        case type_array:
        case type_in_place_array:
        case type_homogeneous_array:
            return 12;
        case type_enum:
            // An enumeration is as wide as its stored type: one kept as int16 takes 2 bytes.
            return type.subtype == type_enum ? std::nullopt : scalar_size({type.subtype, type_void, type.class_name});
        case type_struct: {
            const auto found = classes.find(type.class_name);
            // Refusing 0 and negative sizes here also protects the division in elements().
            if (found == classes.end() || found->second.size <= 0) return std::nullopt;
            return static_cast<std::uint32_t>(found->second.size);
        }
        default:
            return std::nullopt;
    }
}

std::expected<Value, Error> Reflection::decode_object(const Packfile& pack, const Object& object) const {
    return decode_object(pack, object.place, object.class_name);
}

std::expected<Value, Error> Reflection::decode_object(const Packfile& pack, Place place,
                                                      std::string_view class_name) const {
    return decode_struct(pack, place, class_name, 0);
}

std::expected<Value, Error> Reflection::decode_object(const Packfile& pack, Place place, std::string_view class_name,
                                                      MemoryLimit& limit) const {
    // Taking 0 bytes charges nothing, but passes on a failure that the limit already reports
    // before any decoding starts.
    if (const auto left = limit.take(0); !left) return std::unexpected(left.error());
    // The limit belongs to the caller, so several objects can draw on one budget; the overload
    // without it starts a new one for each call.
    return Decoder(*this, pack, limit).structure(place, class_name, 0);
}

std::expected<Value, Error> Reflection::decode_struct(const Packfile& pack, Place place, std::string_view class_name,
                                                      int depth) const {
    MemoryLimit limit(pack);
    return Decoder(*this, pack, limit).structure(place, class_name, depth);
}

std::expected<Value, Error> Reflection::decode_value(const Packfile& pack, Place place, const Type& type,
                                                     int depth) const {
    MemoryLimit limit(pack);
    // The limit is local: the returned value must not refer to it, and repeated calls do not add
    // up.
    return Decoder(*this, pack, limit).value(place, type, depth);
}

}  // namespace hkx::reflect
