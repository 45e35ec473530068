#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// A Direct3D 9 shader after reading: what it declares, and its instructions one by one.
namespace qv_shader {

// Which registers an operand means, in the codes of the shader format. Codes without a name here occur too.
enum class File : std::uint8_t {
    Temp = 0,
    Input = 1,
    Const = 2,
    Addr = 3,
    RastOut = 4,
    AttrOut = 5,
    Output = 6,
    ConstInt = 7,
    ColorOut = 8,
    DepthOut = 9,
    Sampler = 10,
    ConstBool = 14,
    Loop = 15,
    Misc = 17,
    Label = 18,
    Predicate = 19,
};
std::string debug(const File& file);  // "Temp"; "Other(16)" for a code without a name

// What is done to a source before it is used, in the codes of the shader format.
enum class SrcMod : std::uint8_t {
    None,
    Neg,
    Bias,     // x - 0.5
    BiasNeg,  // -(x - 0.5)
    Bx2,      // 2 (x - 0.5)
    Bx2Neg,
    Comp,  // 1 - x
    X2,    // 2 x
    X2Neg,
    Dz,  // divided by z
    Dw,
    Abs,
    AbsNeg,
    Not,
};
std::string debug(const SrcMod& modifier);

enum class Op : std::uint8_t {
    Nop,
    Mov,
    Add,
    Sub,
    Mad,
    Mul,
    Rcp,
    Rsq,
    Dp3,
    Dp4,
    Min,
    Max,
    Slt,
    Sge,
    Exp,
    Log,
    Lit,
    Dst,
    Lrp,
    Frc,
    M4x4,
    M4x3,
    M3x4,
    M3x3,
    M3x2,
    Call,
    CallNz,
    Loop,
    Ret,
    EndLoop,
    Label,
    Pow,
    Crs,
    Sgn,
    Abs,
    Nrm,
    SinCos,
    Rep,
    EndRep,
    If,
    IfC,
    Else,
    EndIf,
    Break,
    BreakC,
    MovA,
    TexKill,
    TexLd,
    Cmp,
    Dp2Add,
    Dsx,
    Dsy,
    TexLdD,
    SetP,
    TexLdL,
    BreakP,
};
std::string_view name(Op op);                        // "mov", "texld"
std::optional<Op> op_from_code(std::uint16_t code);  // declarations and definitions are no operations
bool has_destination(Op op);                         // texkill's operand counts as one

// An operand whose register number has a component of an address register added to it.
struct RelAddr {
    File file = File::Addr;
    std::uint8_t component = 0;  // 0 to 3
};

struct Src {
    std::uint32_t reg = 0;
    File file = File::Temp;
    std::array<std::uint8_t, 4> swizzle = {0, 1, 2, 3};
    std::optional<RelAddr> rel;
    SrcMod modifier = SrcMod::None;
};

struct Dst {
    std::uint32_t reg = 0;
    File file = File::Temp;
    std::uint8_t mask = 15;  // x = 1, y = 2, z = 4, w = 8
    std::int8_t shift = 0;   // the result is multiplied by 2^shift
    std::optional<RelAddr> rel;
    bool saturate = false;
    bool partial = false;  // low precision will do
    bool centroid = false;
};

struct Inst {
    Op op = Op::Nop;
    std::uint8_t ctrl = 0;  // a comparison's operator, or how texld takes its coordinates
    std::optional<Dst> dst;
    std::vector<Src> srcs;
    std::optional<Src> pred;
};

enum class SamplerKind : std::uint8_t { Tex2d, Cube, Volume };

// An input, output or sampler, and what it is for.
struct Decl {
    std::uint32_t reg = 0;
    File file = File::Input;
    std::uint8_t mask = 15;
    std::uint8_t usage = 0;  // in the codes of Direct3D 9 vertex declarations: 0 position, 3 normal, 5 texture …
    std::uint8_t usage_index = 0;
    std::optional<SamplerKind> sampler;  // for samplers only
    bool centroid = false;
};

// Constants that the shader brings with it. They stand in front of what is set from outside.
struct FloatDef {
    std::uint32_t reg = 0;
    std::array<float, 4> value = {};
};
struct IntDef {
    std::uint32_t reg = 0;
    std::array<std::int32_t, 4> value = {};
};
struct BoolDef {
    std::uint32_t reg = 0;
    bool value = false;
};

// A line of the constant table: the registers in which the shader expects a named value.
struct CtabConst {
    std::string name;
    std::uint16_t set = 0;    // 0 booleans, 1 integers, 2 floats, 3 samplers
    std::uint16_t index = 0;  // the first register
    std::uint16_t count = 0;
};

struct Shader {
    std::vector<CtabConst> ctab;
    std::vector<Decl> decls;
    std::vector<FloatDef> defs;
    std::vector<IntDef> defis;
    std::vector<BoolDef> defbs;
    std::vector<Inst> insts;
    bool pixel = false;  // else it is a vertex shader
    std::uint8_t major = 3;
    std::uint8_t minor = 0;
};

}  // namespace qv_shader
