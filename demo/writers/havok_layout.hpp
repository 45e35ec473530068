#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "writers/havok_classes.hpp"

// Where the members of each class lie within its objects. Only the packfile writer uses this.
namespace demo::havok_layout {

[[noreturn]] void fail(const std::string& text);
[[noreturn]] void fail(const HavokMember& member, const std::string& text);

// How the numbers of a plain value are stored.
struct NumberFormat {
    std::uint32_t count;  // numbers in one value; 0: the type does not consist of numbers
    std::uint32_t width;  // bytes of each
    bool is_real;
};

// The subtype tells how an enumeration is stored.
NumberFormat number_format(HavokType type, HavokType subtype);

struct Extent {
    std::uint32_t size;
    std::uint32_t alignment;
};

struct Slot {
    const HavokMember* member;
    const HavokClass* owner;  // the class that declares it
    std::uint32_t offset;
};

struct Layout {
    const HavokClass* description = nullptr;
    Extent extent = {};
    std::vector<Slot> slots;  // the parent's first
};

// Lays classes out when they are first asked for. The classes must outlive it.
class Layouts {
public:
    explicit Layouts(const std::vector<HavokClass>& classes);

    const Layout& of(const std::string& class_name);

    Extent extent(HavokType type, HavokType subtype, const std::string& class_name);

private:
    void lay_out(Layout& layout);

    std::map<std::string, Layout> by_name_;
};

}  // namespace demo::havok_layout
