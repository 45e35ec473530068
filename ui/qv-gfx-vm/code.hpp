#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "qv-gfx-formats/action.hpp"
#include "qv-gfx-vm/value.hpp"

namespace qv_gfx_vm {

// Why a script was ended. It ends every block between the failure and the game's call.
struct VmError {
    std::string message;
};

// The actions that the machine knows.
enum class Opcode : std::uint8_t {
    End = 0x00,
    Play = 0x06,
    Stop = 0x07,
    Subtract = 0x0B,
    Multiply = 0x0C,
    Divide = 0x0D,
    Not = 0x12,
    Pop = 0x17,
    GetVariable = 0x1C,
    SetVariable = 0x1D,
    GetProperty = 0x22,
    SetProperty = 0x23,
    Trace = 0x26,
    GetTime = 0x34,
    Delete = 0x3A,
    DefineLocal = 0x3C,
    CallFunction = 0x3D,
    Return = 0x3E,
    Modulo = 0x3F,
    NewObject = 0x40,
    DefineLocal2 = 0x41,
    InitArray = 0x42,
    InitObject = 0x43,
    TypeOf = 0x44,
    Add2 = 0x47,
    Less2 = 0x48,
    Equals2 = 0x49,
    ToString = 0x4B,
    PushDuplicate = 0x4C,
    StackSwap = 0x4D,
    GetMember = 0x4E,
    SetMember = 0x4F,
    Increment = 0x50,
    Decrement = 0x51,
    CallMethod = 0x52,
    NewMethod = 0x53,
    InstanceOf = 0x54,
    BitAnd = 0x60,
    BitOr = 0x61,
    BitXor = 0x62,
    BitLShift = 0x63,
    BitRShift = 0x64,
    BitURShift = 0x65,
    StrictEquals = 0x66,
    Greater = 0x67,
    Extends = 0x69,
    GotoFrame = 0x81,
    GetURL = 0x83,
    StoreRegister = 0x87,
    ConstantPool = 0x88,
    GotoLabel = 0x8C,
    DefineFunction2 = 0x8E,
    Push = 0x96,
    Jump = 0x99,
    GetURL2 = 0x9A,
    DefineFunction = 0x9B,
    If = 0x9D,
    GotoFrame2 = 0x9F,
};

// An action as the machine runs it.
struct Instruction {
    Opcode code;
    std::uint8_t operand = 0;  // a register's number, or flags
    std::uint16_t count = 0;   // how many values are pushed; a frame, a scene's bias, or a branch offset
    std::uint32_t index = 0;   // where to go on, or which of the block's pushes, pools, functions or texts is meant
};
static_assert(sizeof(Instruction) == 8);

struct Pushed {
    enum class Kind : std::uint8_t { value, register_, constant };
    Kind kind = Kind::value;
    std::uint16_t index = 0;  // of the register or the constant
    Value value;
};

struct FuncDef {
    struct Param {
        std::uint8_t number;  // of the register that takes it, 0 for a named local
        Text* name;
    };
    enum Flags : std::uint16_t {
        preload_this = 1 << 0,
        preload_arguments = 1 << 2,
        suppress_arguments = 1 << 3,
        preload_super = 1 << 4,
        suppress_super = 1 << 5,
        preload_root = 1 << 6,
        preload_parent = 1 << 7,
        preload_global = 1 << 8,
    };

    std::vector<Param> params;
    Text* name = nullptr;  // empty for a function that is a value
    std::uint32_t start = 0, end = 0;
    std::uint16_t flags = 0;
    std::uint16_t body_size = 0;
    bool is_v2 = false;  // has registers of its own
    std::uint8_t registers = 0;
};

using Pool = std::vector<Value>;  // constant texts

// One block of actions, made ready to run: branch targets are places in the block, and texts are names of the machine.
class Code : public std::enable_shared_from_this<Code> {
public:
    static constexpr std::uint32_t no_target = 0xFFFFFFFF;

    Code(std::span<const qv_gfx_formats::Action> actions, Names& names);

    std::uint32_t offset(std::uint32_t index) const { return offsets_[index]; }
    // The byte offset of the action behind. Behind the last one it is taken to be a byte on, whatever its length.
    std::uint32_t next_offset(std::uint32_t index) const;
    // Where a branch at `index` leads, or that no action begins there.
    std::expected<std::uint32_t, VmError> jump(std::uint32_t index, std::int16_t offset) const;
    std::expected<std::uint32_t, VmError> function_end(std::uint32_t index, std::uint16_t body_size) const;

    std::vector<Instruction> instructions;
    std::vector<Pushed> pushes;
    std::vector<Pool> pools;
    std::vector<FuncDef> functions;
    std::vector<TextRef> texts;

private:
    Instruction translate(const qv_gfx_formats::Action& action, std::uint32_t index, Names& names);
    Pushed translate(const qv_gfx_formats::PushValue& value, Names& names);
    std::uint32_t keep(Names& names, std::string_view text);
    std::uint32_t at_offset(std::int64_t offset) const;

    std::vector<std::uint32_t> offsets_;  // of every action, ascending
};

}  // namespace qv_gfx_vm
