#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "writers/bytes.hpp"
#include "writers/havok_classes.hpp"

namespace demo {

class HavokValue;
struct HavokField;

// An object that was added to a packfile. It serves as the value of a pointer.
struct HavokObject {
    std::size_t index;
};

// Values by member name. Members that are not named stay zero, empty or null.
struct Struct {
    Struct() = default;
    Struct(std::initializer_list<HavokField> list);
    std::vector<HavokField> fields;
};

// A value of any member: a number, a text (also the name of an enumeration's item), an object, a structure, or a list.
// {1.f, 2.f, 3.f} is a list of numbers: a vector, a matrix, or an array of numbers. An array of vectors takes its
// numbers in one flat list, four for each; a big mesh is best given as std::vector<float> and std::vector<uint32_t>.
class HavokValue {
public:
    using List = std::vector<HavokValue>;
    using Storage = std::variant<std::monostate, std::int64_t, double, std::string, HavokObject, Struct, List,
                                 std::vector<double>, std::vector<float>, std::vector<std::uint32_t>>;

    HavokValue() = default;
    HavokValue(std::integral auto number);
    HavokValue(std::floating_point auto number);
    HavokValue(const char* text);
    HavokValue(std::string text);
    HavokValue(HavokObject target);
    HavokValue(Struct value);
    HavokValue(List list);
    HavokValue(std::initializer_list<HavokValue> list);
    HavokValue(std::initializer_list<double> numbers);
    HavokValue(std::vector<float> numbers);
    HavokValue(std::vector<std::uint32_t> numbers);

    Storage storage;
};

struct HavokField {
    std::string name;
    HavokValue value;
};

// Values can be made only from here on, where structures and their fields are complete types.
inline Struct::Struct(std::initializer_list<HavokField> list) : fields(list) {}
HavokValue::HavokValue(std::integral auto number) : storage(static_cast<std::int64_t>(number)) {}
HavokValue::HavokValue(std::floating_point auto number) : storage(static_cast<double>(number)) {}
inline HavokValue::HavokValue(const char* text) : storage(std::string(text)) {}
inline HavokValue::HavokValue(std::string text) : storage(std::move(text)) {}
inline HavokValue::HavokValue(HavokObject target) : storage(target) {}
inline HavokValue::HavokValue(Struct value) : storage(std::move(value)) {}
inline HavokValue::HavokValue(List list) : storage(std::move(list)) {}
inline HavokValue::HavokValue(std::initializer_list<HavokValue> list) : storage(List(list)) {}
inline HavokValue::HavokValue(std::initializer_list<double> numbers) : storage(std::vector<double>(numbers)) {}
inline HavokValue::HavokValue(std::vector<float> numbers) : storage(std::move(numbers)) {}
inline HavokValue::HavokValue(std::vector<std::uint32_t> numbers) : storage(std::move(numbers)) {}

// What a packfile says about itself.
struct HavokFileOptions {
    std::uint32_t user_tag = 0;
    std::string contents_version = "Havok demo";  // at most 15 letters
    std::optional<HavokObject> contents = {};     // the object to start from; the first one when none is named
    bool with_classes = true;                     // false leaves out the class descriptions that readers need
};

// Writes a Havok packfile: objects, and the descriptions of their classes by which a reader finds its way in them.
//
//     Havok pack(havok_physics_classes());
//     const auto box = pack.add("hkpBoxShape", {{"halfExtents", {1.f, 2.f, 3.f}}});
//     pack.add("hkpRigidBody", {{"name", "crate"}, {"collidable", Struct{{"shape", box}}}});
//     const Bytes file = pack.write();
//
// A class, member or value that does not fit the table throws std::invalid_argument, at the latest in write().
class Havok {
public:
    explicit Havok(std::vector<HavokClass> classes);

    HavokObject add(std::string_view class_name, Struct values = {});

    // Sets a member of an object added earlier, such as a pointer to a later one.
    void set(HavokObject object, std::string_view member, HavokValue value);

    Bytes write(const HavokFileOptions& options = {}) const;

private:
    struct Object {
        std::string class_name;
        Struct values;
    };
    std::vector<HavokClass> classes_;
    std::vector<Object> objects_;
};

}  // namespace demo
