#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "qv-gfx-formats/one_of.hpp"
#include "qv-gfx-formats/reader.hpp"

// The scripts of movies: blocks of actions for a machine with an operand stack. A block is decoded whole when its movie
// is read, so a malformed one is found before anything runs.
namespace qv_gfx_formats {

// One value that Push puts on the stack.
struct Null {};
struct Undefined {};
struct Register {
    std::uint8_t number;
};
struct Constant {
    std::uint16_t index;  // in the constant pool
};
using PushValue = std::variant<std::string, float, Null, Undefined, Register, bool, double, std::int32_t, Constant>;

// What the actions carry. Sizes and offsets count bytes of the block, from the end of the action.
struct None {};
struct GotoFrame {
    std::uint16_t frame;  // counted from 0
};
struct GetUrl {
    std::string url, target;
};
struct StoreRegister {
    std::uint8_t number;
};
struct ConstantPool {
    std::vector<std::string> constants;
};
struct WaitForFrame {
    std::uint16_t frame;
    std::uint8_t skip;
};
struct SetTarget {
    std::string target;
};
struct GotoLabel {
    std::string label;
};
struct WaitForFrame2 {
    std::uint8_t skip;
};
struct DefineFunction {
    std::string name;  // empty for a function that is a value
    std::vector<std::string> params;
    std::uint16_t code_size;
};
struct DefineFunction2 {
    struct Param {
        std::uint8_t number;  // of the register that takes it, 0 for none
        std::string name;
    };
    std::string name;
    std::uint8_t register_count;
    std::uint16_t flags;
    std::vector<Param> params;
    std::uint16_t code_size;
};
struct Try {
    std::uint8_t flags;
    std::uint16_t try_size, catch_size, finally_size;
    std::optional<std::uint8_t> catch_register;  // one of the two is there
    std::optional<std::string> catch_name;
};
struct With {
    std::uint16_t size;
};
struct Push {
    std::vector<PushValue> values;
};
struct Jump {
    std::int16_t offset;
};
struct If {
    std::int16_t offset;
};
struct GetUrl2 {
    std::uint8_t flags;
};
struct GotoFrame2 {
    std::uint8_t flags;  // 1: play on
    std::optional<std::uint16_t> scene_bias;
};
using ActionData =
    OneOf<None, GotoFrame, GetUrl, StoreRegister, ConstantPool, WaitForFrame, SetTarget, GotoLabel, WaitForFrame2,
          DefineFunction, DefineFunction2, Try, With, Push, Jump, If, GetUrl2, GotoFrame2>;

struct Action {
    ActionData data;
    std::uint32_t offset;  // of the action in its block
    std::uint8_t code;

    std::string_view mnemonic() const;  // "Unknown" for a code without a name
};

namespace action {

// One block, from its first byte to its End action.
std::expected<std::vector<Action>, FormatError> disassemble(std::span<const std::uint8_t> bytes);

// The name of an action. Blocks with other codes are refused.
std::optional<std::string_view> mnemonic(std::uint8_t opcode);

}  // namespace action
}  // namespace qv_gfx_formats
