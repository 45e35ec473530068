/*
 * Turns the bytecode of a movie's scripts into a list of Action values, each with its opcode, its
 * offset and its decoded operands. disassemble walks the bytes once, from front to back, and hands
 * the operand bytes of each longer action to read_operands, which picks a reader by opcode.
 * Failures are kept in the Reader, so the small readers return plain values and the loops test
 * ok(). The result is the whole list or an error.
 */
#include "qv-gfx-formats/action.hpp"

#include <fmt/format.h>

#include <array>
#include <bit>
#include <utility>

namespace qv_gfx_formats {
namespace {

// Besides naming actions, this table decides which opcodes are accepted: disassemble fails on a
// code that has no entry here. A new opcode with operands also needs a case in read_operands.
constexpr std::pair<std::uint8_t, std::string_view> named_actions[] = {
    {0x00, "End"},
    {0x04, "NextFrame"},
    {0x05, "PreviousFrame"},
    {0x06, "Play"},
    {0x07, "Stop"},
    {0x08, "ToggleQuality"},
    {0x09, "StopSounds"},
    {0x0A, "Add"},
    {0x0B, "Subtract"},
    {0x0C, "Multiply"},
    {0x0D, "Divide"},
    {0x0E, "Equals"},
    {0x0F, "Less"},
    {0x10, "And"},
    {0x11, "Or"},
    {0x12, "Not"},
    {0x13, "StringEquals"},
    {0x14, "StringLength"},
    {0x15, "StringExtract"},
    {0x17, "Pop"},
    {0x18, "ToInteger"},
    {0x1C, "GetVariable"},
    {0x1D, "SetVariable"},
    {0x20, "SetTarget2"},
    {0x21, "StringAdd"},
    {0x22, "GetProperty"},
    {0x23, "SetProperty"},
    {0x24, "CloneSprite"},
    {0x25, "RemoveSprite"},
    {0x26, "Trace"},
    {0x27, "StartDrag"},
    {0x28, "EndDrag"},
    {0x29, "StringLess"},
    {0x2A, "Throw"},
    {0x2B, "CastOp"},
    {0x2C, "ImplementsOp"},
    {0x30, "RandomNumber"},
    {0x31, "MBStringLength"},
    {0x32, "CharToAscii"},
    {0x33, "AsciiToChar"},
    {0x34, "GetTime"},
    {0x35, "MBStringExtract"},
    {0x36, "MBCharToAscii"},
    {0x37, "MBAsciiToChar"},
    {0x3A, "Delete"},
    {0x3B, "Delete2"},
    {0x3C, "DefineLocal"},
    {0x3D, "CallFunction"},
    {0x3E, "Return"},
    {0x3F, "Modulo"},
    {0x40, "NewObject"},
    {0x41, "DefineLocal2"},
    {0x42, "InitArray"},
    {0x43, "InitObject"},
    {0x44, "TypeOf"},
    {0x45, "TargetPath"},
    {0x46, "Enumerate"},
    {0x47, "Add2"},
    {0x48, "Less2"},
    {0x49, "Equals2"},
    {0x4A, "ToNumber"},
    {0x4B, "ToString"},
    {0x4C, "PushDuplicate"},
    {0x4D, "StackSwap"},
    {0x4E, "GetMember"},
    {0x4F, "SetMember"},
    {0x50, "Increment"},
    {0x51, "Decrement"},
    {0x52, "CallMethod"},
    {0x53, "NewMethod"},
    {0x54, "InstanceOf"},
    {0x55, "Enumerate2"},
    {0x60, "BitAnd"},
    {0x61, "BitOr"},
    {0x62, "BitXor"},
    {0x63, "BitLShift"},
    {0x64, "BitRShift"},
    {0x65, "BitURShift"},
    {0x66, "StrictEquals"},
    {0x67, "Greater"},
    {0x68, "StringGreater"},
    {0x69, "Extends"},
    {0x81, "GotoFrame"},
    {0x83, "GetURL"},
    {0x87, "StoreRegister"},
    {0x88, "ConstantPool"},
    {0x8A, "WaitForFrame"},
    {0x8B, "SetTarget"},
    {0x8C, "GotoLabel"},
    {0x8D, "WaitForFrame2"},
    {0x8E, "DefineFunction2"},
    {0x8F, "Try"},
    {0x94, "With"},
    {0x96, "Push"},
    {0x99, "Jump"},
    {0x9A, "GetURL2"},
    {0x9B, "DefineFunction"},
    {0x9D, "If"},
    {0x9E, "Call"},
    {0x9F, "GotoFrame2"},
};

// Spreads the table over all 256 codes at compile time, so that a lookup is a plain index. Codes
// without an entry keep an empty name, which mnemonic reports as nullopt.
constexpr auto mnemonics = [] {
    std::array<std::string_view, 256> names;
    for (const auto& [code, name] : named_actions) names[code] = name;
    return names;
}();

// If movies give numbers near 0 where 0.5 is meant, the two halves of a double stand the other way round there.
double read_double(Reader& in) {
    // With the halves exchanged, 0.5, whose bits are 0x3FE0000000000000, would read as
    // 0x000000003FE00000, about 5.3e-315.
    return std::bit_cast<double>(in.u64());
}

// Reads one type byte and then the value it announces. Null and undefined have no bytes after the
// type.
PushValue read_value(Reader& in) {
    const int type = in.u8();
    switch (type) {
        case 0:
            return in.cstr();
        case 1:
            return in.f32();
        case 2:
            return Null{};
        case 3:
            return Undefined{};
        case 4:
            return Register{in.u8()};
        case 5:
            return in.u8() != 0;
        case 6:
            return read_double(in);
        case 7:
            // The bits are kept and read as signed: 0xFFFFFFFF becomes -1.
            return static_cast<std::int32_t>(in.u32());
        case 8:
            // Types 8 and 9 differ just in the width of the index. It is not compared with a
            // constant pool here.
            return Constant{in.u8()};
        case 9:
            return Constant{in.u16()};
        default:
            // The length of an unknown type cannot be known, so reading cannot go on behind it.
            // The failure ends the loop in read_push, and the Undefined returned is filler.
            in.fail(fmt::format("push type {}", type));
            return Undefined{};
    }
}

// A push has no count; its values run to the end of the body. The bytes 05 01 08 02 give true and
// Constant 2.
Push read_push(Reader& in) {
    Push push;
    while (in.ok() && in.remaining() > 0) push.values.push_back(read_value(in));
    return push;
}

std::vector<std::string> read_texts(Reader& in) {
    // The 1 is the smallest size of a text in bytes, an empty one with its terminator.
    const std::size_t count = in.count(in.u16(), 1);
    std::vector<std::string> texts;
    texts.reserve(count);
    for (std::size_t i = 0; i < count && in.ok(); ++i) texts.push_back(in.cstr());
    return texts;
}

DefineFunction read_function(Reader& in) {
    // Braces evaluate their items from left to right, so the reads follow the order of the bytes.
    // Function arguments in parentheses would not promise that; the other braced reads below rely
    // on it too.
    return {in.cstr(), read_texts(in), in.u16()};
}

DefineFunction2 read_function2(Reader& in) {
    DefineFunction2 function;
    function.name = in.cstr();
    // The parameter count is held back because the register count and the flags stand between it
    // and the parameters.
    const std::uint16_t params = in.u16();
    function.register_count = in.u8();
    function.flags = in.u16();
    // A parameter takes at least two bytes, its register number and the terminator of its name.
    function.params.resize(in.count(params, 2));
    for (auto& [number, name] : function.params) {
        number = in.u8();
        name = in.cstr();
    }
    // Only the size of the code is read. The function's own actions follow behind this record, and
    // disassemble lists them in the same flat sequence.
    function.code_size = in.u16();
    return function;
}

Try read_try(Reader& in) {
    constexpr int catches_in_register = 4;
    Try block{in.u8(), in.u16(), in.u16(), in.u16(), std::nullopt, std::nullopt};
    // One byte or a text follows, depending on bit 4. Flags 5 give a register and flags 3 a name,
    // and the name is read whenever the bit is clear, whatever the other flags say.
    if (block.flags & catches_in_register)
        block.catch_register = in.u8();
    else
        block.catch_name = in.cstr();
    return block;
}

GotoFrame2 read_goto_frame2(Reader& in) {
    constexpr int has_bias = 2;
    GotoFrame2 target{in.u8(), std::nullopt};
    // Flags 3 contain bit 2 and bring a bias of two more bytes; flags 1 leave it nullopt.
    if (target.flags & has_bias) target.scene_bias = in.u16();
    return target;
}

ActionData read_operands(std::uint8_t opcode, Reader& in) {
    switch (opcode) {
        case 0x81:
            return GotoFrame{in.u16()};
        case 0x83:
            return GetUrl{in.cstr(), in.cstr()};
        case 0x87:
            return StoreRegister{in.u8()};
        case 0x88:
            return ConstantPool{read_texts(in)};
        case 0x8A:
            return WaitForFrame{in.u16(), in.u8()};
        case 0x8B:
            return SetTarget{in.cstr()};
        case 0x8C:
            return GotoLabel{in.cstr()};
        case 0x8D:
            return WaitForFrame2{in.u8()};
        case 0x8E:
            return read_function2(in);
        case 0x8F:
            return read_try(in);
        case 0x94:
            return With{in.u16()};
        case 0x96:
            return read_push(in);
        case 0x99:
            // The offset is signed, so jumps may lead backwards. It is stored as read, without a
            // check that it lands on an action.
            return Jump{in.i16()};
        case 0x9A:
            return GetUrl2{in.u8()};
        case 0x9B:
            return read_function(in);
        case 0x9D:
            return If{in.i16()};
        case 0x9F:
            return read_goto_frame2(in);
        default:
            // Known opcodes without operands to decode, such as 0x9E, end here. Bytes in their
            // body stay unread, which disassemble reports as a failure.
            return None{};
    }
}

}  // namespace

std::string_view Action::mnemonic() const {
    return action::mnemonic(code).value_or("Unknown");
}

namespace action {

std::optional<std::string_view> mnemonic(std::uint8_t opcode) {
    const std::string_view name = mnemonics[opcode];
    return name.empty() ? std::nullopt : std::optional(name);
}

std::expected<std::vector<Action>, FormatError> disassemble(std::span<const std::uint8_t> bytes) {
    // Opcodes below 0x80 are a single byte. From 0x80 on, a 16-bit length and that many operand
    // bytes follow: 96 02 00 05 01 is a push of true, and the next action starts at offset 5.
    constexpr std::uint8_t end = 0x00, first_with_operands = 0x80;
    Reader in(bytes);
    std::vector<Action> actions;
    while (in.ok()) {
        const auto start = static_cast<std::uint32_t>(in.position());
        const std::uint8_t opcode = in.u8();
        // ok() comes first so that a failed read of the opcode keeps its own error.
        if (in.ok() && !mnemonic(opcode)) in.fail(fmt::format("unknown opcode {:#x} at {:#x}", opcode, start));

        ActionData data;
        if (in.ok() && opcode >= first_with_operands) {
            // The body gets a Reader of its own, so operands cannot run into the next action.
            // Bytes left over fail as well, since they mean that the operands were misunderstood.
            Reader body(in.raw(in.u16()));
            data = read_operands(opcode, body);
            if (body.remaining() > 0) body.fail(fmt::format("action {:#x}: {} unread bytes", opcode, body.remaining()));
            // An error inside the body has to be carried over to the outer Reader, or the loop
            // would go on.
            if (in.ok()) data = in.take(body.result(std::move(data)));
        }
        actions.push_back({std::move(data), start, opcode});
        if (opcode == end) {
            // End must be the last byte. The loop has no other way out than End or a failure, so
            // code without End does not pass.
            if (in.remaining() > 0) in.fail(fmt::format("{} bytes after End", in.remaining()));
            break;
        }
    }
    return in.result(std::move(actions));
}

}  // namespace action
}  // namespace qv_gfx_formats
