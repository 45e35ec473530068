#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "hkx/packfile.hpp"

namespace hkx::reflect {

// An object of a packfile, or any part of one, with the names that its class gives to its members. It owns all that it
// holds and outlives the packfile.
//
//     const auto transform = body.floats("motion", "motionState", "transform");
//     const std::int64_t index = mesh_export.integer("SubpartIndex").value_or(0);
//
// The readers below take a path of member names; without one they read the value itself. A member that is missing and
// one of another kind read alike: as nothing.
class Value {
public:
    using Bool = bool;
    using Int = std::int64_t;
    using Real = float;
    using CString = std::optional<std::string>;  // nothing for a null pointer
    using Pointer = std::optional<Place>;        // nothing for a null pointer

    // A vector or quaternion of 4 floats, a 3×3 matrix of 12, or a 4×4 matrix or transform of 16.
    class Floats {
    public:
        Floats() = default;
        explicit Floats(std::span<const float> numbers) : size_(std::min(numbers.size(), numbers_.size())) {
            std::ranges::copy(numbers.first(size_), numbers_.begin());
        }
        std::span<const float> numbers() const { return {numbers_.data(), size_}; }

    private:
        std::size_t size_ = 0;
        std::array<float, 16> numbers_ = {};
    };

    struct Enum {
        std::int64_t number;
        std::optional<std::string> name;  // nothing when the class has no name for the number
    };

    struct Unsupported {
        std::uint8_t type;  // the code that stands in the file
    };

    // Numbers and vectors, of which a mesh has hundreds of thousands, lie in one block without a Value for each.
    class Array {
    public:
        Array() = default;
        explicit Array(std::vector<Value> values);
        explicit Array(std::vector<std::int64_t> integers);
        Array(std::vector<float> floats, std::size_t width);

        std::size_t size() const;
        Value operator[](std::size_t element) const;  // a copy, whatever the array holds

        // Structures, pointers, texts and the like; empty for an array of numbers or vectors.
        std::span<const Value> values() const { return all<Value>(); }
        // Empty unless this is an array of integers.
        std::span<const std::int64_t> integers() const { return all<std::int64_t>(); }
        // Every float of an array of reals or vectors, element after element; empty for any other array.
        std::span<const float> floats() const { return all<float>(); }
        // How many floats make an element: 1 for reals, 4 for vectors, 12 or 16 for matrices, 0 for any other array.
        std::size_t width() const { return width_; }
        // The floats of one element. Only for arrays with a width.
        std::span<const float> floats(std::size_t element) const { return floats().subspan(element * width_, width_); }

    private:
        template <typename T>
        std::span<const T> all() const {
            const auto* elements = std::get_if<std::vector<T>>(&elements_);
            return elements ? std::span<const T>(*elements) : std::span<const T>();
        }

        std::variant<std::vector<Value>, std::vector<std::int64_t>, std::vector<float>> elements_;
        std::size_t width_ = 0;
    };

    struct Field;
    struct Struct {
        std::string class_name;
        std::vector<Field> fields;  // an ancestor's before the class's own
    };

    // The member of exactly that name; the first one when an ancestor has the same. Null when there is none.
    const Value* field(std::string_view name) const;

    template <typename Kind, typename... Names>
    const Kind* get(const Names&... path) const {
        const Value* value = this;
        ((value = value ? value->field(path) : nullptr), ...);
        return value ? std::get_if<Kind>(&value->content) : nullptr;
    }

    template <typename... Names>
    std::optional<bool> flag(const Names&... path) const {
        return copy_of(get<Bool>(path...));
    }
    template <typename... Names>
    std::optional<std::int64_t> integer(const Names&... path) const {
        return copy_of(get<Int>(path...));
    }
    template <typename... Names>
    std::optional<float> real(const Names&... path) const {
        return copy_of(get<Real>(path...));
    }
    template <typename... Names>
    std::span<const float> floats(const Names&... path) const {
        const Floats* floats = get<Floats>(path...);
        return floats ? floats->numbers() : std::span<const float>();
    }
    template <typename... Names>
    std::string_view text(const Names&... path) const {
        const CString* text = get<CString>(path...);
        return text && *text ? std::string_view(**text) : std::string_view();
    }
    template <typename... Names>
    std::string_view enum_name(const Names&... path) const {
        const Enum* value = get<Enum>(path...);
        return value && value->name ? std::string_view(*value->name) : std::string_view();
    }
    template <typename... Names>
    std::optional<Place> pointer(const Names&... path) const {
        const Pointer* pointer = get<Pointer>(path...);
        return pointer ? *pointer : std::nullopt;
    }
    template <typename... Names>
    const Array* array(const Names&... path) const {
        return get<Array>(path...);
    }

    std::variant<Bool, Int, Real, Floats, CString, Pointer, Enum, Array, Struct, Unsupported> content;

private:
    template <typename T>
    static std::optional<T> copy_of(const T* value) {
        return value ? std::optional<T>(*value) : std::nullopt;
    }
};

struct Value::Field {
    std::string name;
    Value value;
};

// Arrays can be made only from here on, where a Value and its fields are complete types.
inline Value::Array::Array(std::vector<Value> values) : elements_(std::move(values)) {}
inline Value::Array::Array(std::vector<std::int64_t> integers) : elements_(std::move(integers)) {}
inline Value::Array::Array(std::vector<float> floats, std::size_t width)
    : elements_(std::move(floats)), width_(width) {}

}  // namespace hkx::reflect
