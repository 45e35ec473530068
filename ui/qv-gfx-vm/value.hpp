#pragma once

#include <bit>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "qv-gfx-vm/text.hpp"

namespace qv_gfx_vm {

// Places in the machine's tables. The place of an object or a clip is given away only when nothing leads to it any
// more.
using ObjId = std::uint32_t;
using ClipId = std::uint32_t;
constexpr std::uint32_t no_id = 0xFFFFFFFF;

// What scripts compute with. A copy of a text shares it; objects and clips are named, not held.
class Value {
public:
    enum class Kind : std::uint8_t { undefined, null, boolean, number, string, object, clip };

    Value() = default;
    Value(double number) : kind_(Kind::number), bits_(std::bit_cast<std::uint64_t>(number)) {}
    Value(TextRef text) : kind_(Kind::string), bits_(std::bit_cast<std::uint64_t>(text.release())) {}
    static Value null() { return {Kind::null, 0}; }
    static Value boolean(bool is) { return {Kind::boolean, is}; }
    static Value str(std::string_view text) { return TextRef(text); }
    static Value object(ObjId id) { return {Kind::object, id}; }
    static Value clip(ClipId id) { return {Kind::clip, id}; }

    Value(const Value& other) : kind_(other.kind_), bits_(other.bits_) {
        if (is_string()) ++text().uses;
    }
    Value(Value&& other) noexcept : kind_(std::exchange(other.kind_, Kind::undefined)), bits_(other.bits_) {}
    Value& operator=(const Value& other) {
        if (other.is_string()) ++other.text().uses;
        let_go();
        kind_ = other.kind_;
        bits_ = other.bits_;
        return *this;
    }
    Value& operator=(Value&& other) noexcept {
        const Kind kind = std::exchange(other.kind_, Kind::undefined);
        const std::uint64_t bits = other.bits_;
        let_go();
        kind_ = kind;
        bits_ = bits;
        return *this;
    }
    ~Value() { let_go(); }

    Kind kind() const { return kind_; }
    bool is_number() const { return kind_ == Kind::number; }
    bool is_string() const { return kind_ == Kind::string; }
    bool is_object() const { return kind_ == Kind::object; }
    bool is_clip() const { return kind_ == Kind::clip; }
    bool is_nothing() const { return kind_ <= Kind::null; }  // undefined or null

    // What is inside, for the kind that it is.
    bool as_boolean() const { return bits_ != 0; }
    double as_number() const { return std::bit_cast<double>(bits_); }
    std::uint32_t id() const { return static_cast<std::uint32_t>(bits_); }
    Text& text() const { return *std::bit_cast<Text*>(bits_); }
    std::string_view view() const { return text().view(); }

    // For a value that holds no text.
    void set_number(double number) {
        kind_ = Kind::number;
        bits_ = std::bit_cast<std::uint64_t>(number);
    }

private:
    Value(Kind kind, std::uint64_t bits) : kind_(kind), bits_(bits) {}
    void let_go() {
        if (is_string()) TextRef::drop(&text());
    }

    Kind kind_ = Kind::undefined;
    std::uint64_t bits_ = 0;
};
static_assert(sizeof(Value) == 16);

// Same kind and equal content; not-a-number equals nothing.
bool is_same(const Value& left, const Value& right);

inline bool truth(const Value& value) {
    switch (value.kind()) {
        case Value::Kind::undefined:
        case Value::Kind::null:
            return false;
        case Value::Kind::boolean:
            return value.as_boolean();
        case Value::Kind::number:
            return value.as_number() != 0 && value.as_number() == value.as_number();
        case Value::Kind::string:
            return value.text().size != 0;
        default:
            return true;
    }
}

// How scripts read numbers from texts (not-a-number when there is none), and how they write them: with 15 digits, and
// with an exponent when very small or large.
double str_to_num(std::string_view text);
std::string num_to_string(double number);

double to_num(const Value& value);  // objects and clips are no numbers; none of their methods is asked

}  // namespace qv_gfx_vm
