#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace demo {

// What a member holds. The numbers are the codes that stand in the file.
enum class HavokType : std::uint8_t {
    none = 0,
    boolean = 1,
    character = 2,
    int8 = 3,
    uint8 = 4,
    int16 = 5,
    uint16 = 6,
    int32 = 7,
    uint32 = 8,
    int64 = 9,
    uint64 = 10,
    real = 11,
    vector4 = 12,
    quaternion = 13,
    matrix3 = 14,  // three columns of four floats, as are the next two
    rotation = 15,
    scaled_transform = 16,  // translation, rotation, scale
    matrix4 = 17,
    transform = 18,  // three rotation columns and the translation, four floats each
    zero = 19,
    pointer = 20,
    function_pointer = 21,
    array = 22,
    in_place_array = 23,
    enumeration = 24,
    structure = 25,
    simple_array = 26,
    homogeneous_array = 27,
    variant = 28,  // a pointer to an object of any class
    text = 29,
    unsigned_long = 30,
};

struct HavokMember {
    std::string name;
    HavokType type = HavokType::none;
    HavokType subtype = HavokType::none;  // what an array or a pointer leads to, how an enumeration is stored
    std::string class_name = {};          // the class of a structure, or of what an array or a pointer leads to
    std::string enumeration = {};         // the name of an enumeration of the member's own class
    std::int16_t fixed_count = 0;         // above 0: that many values in a row inside the object
};

struct HavokEnum {
    std::string name;
    std::vector<std::pair<std::string, std::int32_t>> items;
};

// A class lays its parent's members out first and then its own, each at its natural alignment.
struct HavokClass {
    std::string name;
    std::string parent = {};
    std::vector<HavokMember> members = {};
    std::vector<HavokEnum> enums = {};
};

// The classes of the game's collision files: meshes and their materials, rigid bodies and their shapes, skeletons and
// their animations, and what the level editor attaches to all of them ("user data"). Add classes, or push another one
// of the same name to replace one. Rigid bodies can have so many more members that nobody reads.
std::vector<HavokClass> havok_physics_classes(int more_of_bodies = 0);

}  // namespace demo
