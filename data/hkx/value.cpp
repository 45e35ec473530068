/*
 * Reads a Value's arrays and named members: elements are found by the array's width or by which
 * kind of block it holds, members by a linear search.
 */
#include "hkx/value.hpp"

namespace hkx::reflect {

std::size_t Value::Array::size() const {
    if (width_ > 0) return floats().size() / width_;
    return std::visit([](const auto& elements) { return elements.size(); }, elements_);
}

// The element must be below size(); nothing here checks that.
Value Value::Array::operator[](std::size_t element) const {
    if (width_ == 1) return {floats()[element]};
    if (width_ > 1) return {Floats(floats(element))};
    if (!integers().empty()) return {integers()[element]};
    return values()[element];
}

const Value* Value::field(std::string_view name) const {
    const Struct* structure = std::get_if<Struct>(&content);
    if (!structure) return nullptr;
    const auto found = std::ranges::find(structure->fields, name, &Field::name);
    return found == structure->fields.end() ? nullptr : &found->value;
}

}  // namespace hkx::reflect
