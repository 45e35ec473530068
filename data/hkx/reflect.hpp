#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "hkx/packfile.hpp"
#include "hkx/value.hpp"

namespace hkx::reflect {

// What a member, or an element of an array, is. The numbers stand in the file.
enum TypeCode : std::uint8_t {
    type_void = 0,
    type_bool = 1,
    type_char = 2,
    type_int8 = 3,
    type_uint8 = 4,
    type_int16 = 5,
    type_uint16 = 6,
    type_int32 = 7,
    type_uint32 = 8,
    type_int64 = 9,
    type_uint64 = 10,
    type_real = 11,
    type_vector4 = 12,
    type_quaternion = 13,
    type_matrix3 = 14,
    type_rotation = 15,
    type_scaled_transform = 16,
    type_matrix4 = 17,
    type_transform = 18,
    type_zero = 19,
    type_pointer = 20,
    type_function_pointer = 21,
    type_array = 22,
    type_in_place_array = 23,
    type_enum = 24,
    type_struct = 25,
    type_simple_array = 26,
    type_homogeneous_array = 27,
    type_variant = 28,
    type_cstring = 29,
    type_ulong = 30,
};

struct ClassEnum {
    std::string name;
    std::vector<std::pair<std::string, std::int32_t>> items;
};

// What decoding needs to know of a value.
struct Type {
    std::uint8_t code = type_void;
    std::uint8_t subtype = type_void;  // the element of an array, the storage of an enumeration
    std::string_view class_name = {};  // of a structure, or of what an array or a pointer leads to
    const ClassEnum* enumeration = nullptr;
};

struct Member {
    std::string name;
    std::string class_name;  // empty when no class is named
    std::optional<ClassEnum> enumeration;
    std::int16_t c_array_size = 0;  // values in a row inside the object; 0: a single one
    std::uint16_t flags = 0;
    std::uint16_t offset = 0;  // bytes from the object's start
    std::uint8_t type = type_void;
    std::uint8_t subtype = type_void;

    Type value_type() const { return {type, subtype, class_name, enumeration ? &*enumeration : nullptr}; }
};

// What the values read from a packfile may take together. Honest data are stored once, and even a structure of flags
// grows by less than this when it gets names; a file that lets everything share everything would fill the memory.
class MemoryLimit {
public:
    explicit MemoryLimit(const Packfile& pack) : bytes_left_(128 * std::uint64_t{pack.bytes.size()}) {}
    // Fails when the limit is passed, and from then on.
    std::expected<void, Error> take(std::uint64_t bytes);
    // Stop reading objects when this is true: nothing more will be decoded.
    bool is_spent() const { return is_spent_; }

private:
    std::uint64_t bytes_left_;
    bool is_spent_ = false;
};

struct Class {
    std::string name;
    std::string parent;  // empty when there is none
    std::int32_t size = 0;
    std::vector<ClassEnum> enums;
    std::vector<Member> members;  // its own only
};

// The classes that a packfile describes, and the way from its objects to values.
//
// Decoding follows no pointer: it gives the place it leads to, and the caller decodes what lies there when he wants it.
class Reflection {
public:
    // A packfile without class descriptions gives an empty registry, by which no object can be decoded.
    static std::expected<Reflection, Error> from_packfile(const Packfile& pack);

    std::expected<Value, Error> decode_object(const Packfile& pack, const Object& object) const;
    std::expected<Value, Error> decode_object(const Packfile& pack, Place place, std::string_view class_name) const;
    // For objects that are read together, under one limit.
    std::expected<Value, Error> decode_object(const Packfile& pack, Place place, std::string_view class_name,
                                              MemoryLimit& limit) const;

    // The steps of decode_object. `depth` counts the structures that the value lies in.
    std::expected<Value, Error> decode_struct(const Packfile& pack, Place place, std::string_view class_name,
                                              int depth) const;
    std::expected<Value, Error> decode_value(const Packfile& pack, Place place, const Type& type, int depth) const;

    // Of the class and its ancestors, the oldest first. They live as long as the registry.
    std::vector<const Member*> all_members(std::string_view class_name) const;

    // Bytes that a value takes where it is stored; nothing for types that have no size.
    std::optional<std::uint32_t> scalar_size(const Type& type) const;

    static std::expected<ClassEnum, Error> read_enum(const Packfile& pack, Place place);

    std::map<std::string, Class, std::less<>> classes;
};

}  // namespace hkx::reflect
