/*
 * Works out the size and alignment of a class and the offset of each of its members. Nothing is
 * laid out until of() is asked for a class; lay_out then goes back to of() for the parent and,
 * through extent, for structures held inside, so these are finished before the class itself. The
 * extent of an entry also tells its state: size and alignment 0 before the work, size 0 with
 * alignment 1 during it, and a size of at least 1 after it.
 */
#include "writers/havok_layout.hpp"

#include <algorithm>
#include <stdexcept>

namespace demo::havok_layout {

using enum HavokType;

namespace {

// Gives the next multiple of the alignment: 5 at alignment 4 becomes 8, and 8 stays 8. The
// alignment must not be 0.
std::uint32_t round_up(std::uint32_t offset, std::uint32_t alignment) {
    return (offset + alignment - 1) / alignment * alignment;
}

}  // namespace

void fail(const std::string& text) {
    throw std::invalid_argument("Havok packfile: " + text);
}

void fail(const HavokMember& member, const std::string& text) {
    fail("member '" + member.name + "' " + text);
}

NumberFormat number_format(HavokType type, HavokType subtype) {
    switch (type) {
        case boolean:
        case character:
        case int8:
        case uint8:
            return {1, 1, false};
        case int16:
        case uint16:
            return {1, 2, false};
        case int32:
        case uint32:
        case unsigned_long:
            return {1, 4, false};
        case int64:
        case uint64:
            return {1, 8, false};
        case real:
            return {1, 4, true};
        case vector4:
        case quaternion:
            return {4, 4, true};
        case matrix3:
        case rotation:
        case scaled_transform:
            return {12, 4, true};
        case matrix4:
        case transform:
            return {16, 4, true};
        case enumeration:
            // Passing none here ends the recursion after one more step even if the subtype is an
            // enumeration again; the count is then 0.
            return number_format(subtype, none);
        default:
            return {0, 0, false};
    }
}

Layouts::Layouts(const std::vector<HavokClass>& classes) {
    // A later class of the same name takes the place of an earlier one.
    for (const HavokClass& description : classes) by_name_[description.name].description = &description;
}

const Layout& Layouts::of(const std::string& class_name) {
    const auto found = by_name_.find(class_name);
    if (found == by_name_.end()) fail("no class '" + class_name + "' in the table");
    Layout& layout = found->second;
    if (layout.extent.size == 0) lay_out(layout);
    return layout;
}

void Layouts::lay_out(Layout& layout) {
    const HavokClass& description = *layout.description;
    if (layout.extent.alignment != 0) fail("class '" + description.name + "' contains itself");
    layout.extent = {0, 1};  // an alignment without a size: being laid out

    Extent total = {0, 1};
    if (!description.parent.empty()) {
        const Layout& parent = of(description.parent);
        layout.slots = parent.slots;
        total = parent.extent;
    }
    for (const HavokMember& member : description.members) {
        const Extent value = extent(member.type, member.subtype, member.class_name);
        const std::uint32_t offset = round_up(total.size, value.alignment);
        if (offset > 0xFFFF) fail("class '" + description.name + "' is too large");
        layout.slots.push_back({&member, &description, offset});
        total.size = offset + value.size * static_cast<std::uint32_t>(std::max<int>(member.fixed_count, 1));
        total.alignment = std::max(total.alignment, value.alignment);
    }
    // The size is a multiple of the alignment, so that objects can follow each other in an array:
    // 20 bytes at alignment 16 become 32. A class without members gets 1, since 0 would mean that
    // it is not laid out yet.
    layout.extent = {std::max(round_up(total.size, total.alignment), 1U), total.alignment};
}

Extent Layouts::extent(HavokType type, HavokType subtype, const std::string& class_name) {
    const NumberFormat format = number_format(type, subtype);
    const std::uint32_t size = format.count * format.width;
    // No alignment exceeds 16: a transform has 64 bytes but alignment 16.
    if (size > 0) return {size, std::min(size, 16U)};
    switch (type) {
        case pointer:
        case function_pointer:
        case text:
            return {4, 4};
        case array:
        case in_place_array:
        case homogeneous_array:
            return {12, 4};
        case simple_array:
        case variant:
            return {8, 4};
        case structure:
            // Pointers and arrays never get here, so a class may point to itself but not contain
            // itself.
            return of(class_name).extent;
        default:
            return {0, 1};
    }
}

}  // namespace demo::havok_layout
