/*
 * Keeps what is known about each operation in one table and answers questions in both directions:
 * from an operation to its name and whether it has a destination, and from a code to the
 * operation. The first kind indexes the table by the value of Op, the second searches it by code,
 * so its rows must follow the order of Op and also ascend by code. Register files and source
 * modifiers get their names from small tables of their own, likewise indexed by value.
 */
#include "qv-shader/ir.hpp"

#include <algorithm>

namespace qv_shader {

namespace {

struct OpFacts {
    std::string_view name;
    std::uint16_t code;
    bool has_destination = true;
};

// In the order of Op.
constexpr OpFacts ops[] = {
    {"nop", 0x00, false},   {"mov", 0x01},           {"add", 0x02},
    {"sub", 0x03},          {"mad", 0x04},           {"mul", 0x05},
    {"rcp", 0x06},          {"rsq", 0x07},           {"dp3", 0x08},
    {"dp4", 0x09},          {"min", 0x0A},           {"max", 0x0B},
    {"slt", 0x0C},          {"sge", 0x0D},           {"exp", 0x0E},
    {"log", 0x0F},          {"lit", 0x10},           {"dst", 0x11},
    {"lrp", 0x12},          {"frc", 0x13},           {"m4x4", 0x14},
    {"m4x3", 0x15},         {"m3x4", 0x16},          {"m3x3", 0x17},
    {"m3x2", 0x18},         {"call", 0x19, false},   {"callnz", 0x1A, false},
    {"loop", 0x1B, false},  {"ret", 0x1C, false},    {"endloop", 0x1D, false},
    {"label", 0x1E, false}, {"pow", 0x20},           {"crs", 0x21},
    {"sgn", 0x22},          {"abs", 0x23},           {"nrm", 0x24},
    {"sincos", 0x25},       {"rep", 0x26, false},    {"endrep", 0x27, false},
    {"if", 0x28, false},    {"ifc", 0x29, false},    {"else", 0x2A, false},
    {"endif", 0x2B, false}, {"break", 0x2C, false},  {"breakc", 0x2D, false},
    {"mova", 0x2E},         {"texkill", 0x41},       {"texld", 0x42},
    {"cmp", 0x58},          {"dp2add", 0x5A},        {"dsx", 0x5B},
    {"dsy", 0x5C},          {"texldd", 0x5D},        {"setp", 0x5E},
    {"texldl", 0x5F},       {"breakp", 0x60, false},
};
// Catches a row too many or too few, but not two rows that are swapped; a new operation must go to
// the same place in both lists.
static_assert(std::size(ops) == static_cast<std::size_t>(Op::BreakP) + 1);

const OpFacts& facts(Op op) {
    return ops[static_cast<std::size_t>(op)];
}

}  // namespace

std::string debug(const File& file) {
    // The position is the code, so the empty names hold the places of codes 11 to 13 and 16.
    // Those, and codes from 20 on, are written as a number.
    constexpr std::string_view names[] = {
        "Temp",    "Input", "Const", "Addr", "RastOut",   "AttrOut", "Output", "ConstInt", "ColorOut", "DepthOut",
        "Sampler", "",      "",      "",     "ConstBool", "Loop",    "",       "Misc",     "Label",    "Predicate"};
    const auto code = static_cast<std::size_t>(file);
    if (code < std::size(names) && !names[code].empty()) return std::string(names[code]);
    return "Other(" + std::to_string(code) + ")";
}

std::string debug(const SrcMod& modifier) {
    constexpr std::string_view names[] = {"None", "Neg",   "Bias", "BiasNeg", "Bx2", "Bx2Neg", "Comp",
                                          "X2",   "X2Neg", "Dz",   "Dw",      "Abs", "AbsNeg", "Not"};
    // The value indexes the table directly, so it must be one of the enumerators.
    return std::string(names[static_cast<std::size_t>(modifier)]);
}

std::string_view name(Op op) {
    return facts(op).name;
}

std::optional<Op> op_from_code(std::uint16_t code) {
    // A binary search, which relies on ascending codes. It finds the first row that is not below
    // the code, which need not be a match: 0x1F has no row and lands on pow with 0x20, so the
    // codes are compared afterwards. A code above 0x60 ends up past the last row.
    const auto* found = std::ranges::lower_bound(ops, code, {}, &OpFacts::code);
    if (found == std::end(ops) || found->code != code) return std::nullopt;
    // The row number is the value of Op: code 0x20 is found in row 31, which is Op::Pow.
    return static_cast<Op>(found - ops);
}

bool has_destination(Op op) {
    return facts(op).has_destination;
}

}  // namespace qv_shader
