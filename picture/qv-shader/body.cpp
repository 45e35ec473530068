/*
 * Turns the instructions of a shader into the statements of a WGSL function. For each instruction
 * the sources become expressions first; then a table of templates or a special case for textures,
 * kills and flow combines them. Results pass through one place that applies saturation and the
 * write mask. All text is appended in order to one body, while a counter for fresh names and a
 * block depth for the indentation run along. A failure is only noted where it happens, and the
 * loop over the instructions stops after the one that caused it.
 */
#include "qv-shader/body.hpp"

#include <fmt/format.h>

#include <optional>
#include <string_view>
#include <utility>

namespace qv_shader::wgsl {

namespace {

// The position in this string is both the swizzle index and the bit number in a write mask.
constexpr std::string_view components = "xyzw";

// Operations that are one expression of their sources: {0}, {1} and {2}.
//
// The game's shaders were written for cards on which 0 times anything is 0. Infinity times 0 would be no number, which
// shows as black; so the reciprocal and the logarithm of 0 are very large numbers instead.
struct Expression {
    Op op;
    // With fewer sources than this the instruction fails; samplers are not counted.
    std::size_t sources;
    std::string_view text;
    std::string_view bound = {};  // what {0} stands for, when it is too long to be written several times
};
// The result of each template is a whole vec4, so that any write mask can pick from it. Scalar
// operations read .x, because the swizzle has already moved the wanted component there. An
// operation with a row here never reaches the switch in Tr::write.
constexpr Expression expressions[] = {
    {Op::Mov, 1, "{0}"},
    {Op::MovA, 1, "{0}"},
    {Op::Add, 2, "({0} + {1})"},
    {Op::Sub, 2, "({0} - {1})"},
    {Op::Mad, 3, "({0} * {1} + {2})"},
    {Op::Mul, 2, "({0} * {1})"},
    {Op::Rcp, 1, "vec4<f32>(clamp(1.0 / {0}.x, -3.4e38, 3.4e38))"},
    {Op::Rsq, 1, "vec4<f32>(min(inverseSqrt(abs({0}.x)), 3.4e38))"},
    {Op::Dp3, 2, "vec4<f32>(dot({0}.xyz, {1}.xyz))"},
    {Op::Dp4, 2, "vec4<f32>(dot({0}, {1}))"},
    {Op::Min, 2, "min({0}, {1})"},
    {Op::Max, 2, "max({0}, {1})"},
    {Op::Slt, 2, "select(vec4<f32>(0.0), vec4<f32>(1.0), {0} < {1})"},
    {Op::Sge, 2, "select(vec4<f32>(0.0), vec4<f32>(1.0), {0} >= {1})"},
    {Op::Exp, 1, "vec4<f32>(exp2({0}.x))"},
    {Op::Log, 1, "vec4<f32>(max(log2(abs({0}.x)), -3.4e38))"},
    {Op::Lrp, 3, "({0} * ({1} - {2}) + {2})"},
    {Op::Frc, 1, "fract({0})"},
    {Op::Pow, 2, "vec4<f32>(exp2({1}.x * max(log2(abs({0}.x)), -3.4e38)))"},
    {Op::Abs, 1, "abs({0})"},
    {Op::Nrm, 1, "select({0} * inverseSqrt(dot({0}.xyz, {0}.xyz)), vec4<f32>(0.0), dot({0}.xyz, {0}.xyz) == 0.0)",
     "{0}"},
    {Op::SinCos, 1, "vec4<f32>(cos({0}), sin({0}), 0.0, 0.0)", "{0}.x"},
    {Op::Cmp, 3, "select({2}, {1}, {0} >= vec4<f32>(0.0))"},
    {Op::Dp2Add, 3, "vec4<f32>(dot({0}.xy, {1}.xy) + {2}.x)"},
    {Op::Dsx, 1, "dpdx({0})"},
    {Op::Dsy, 1, "dpdy({0})"},
};

// What a source modifier makes of an expression.
std::optional<std::string_view> modified(SrcMod modifier) {
    // The result is pasted into larger expressions, so a form with an operator needs its own
    // brackets.
    switch (modifier) {
        case SrcMod::None:
            return "{0}";
        case SrcMod::Neg:
            return "(-{0})";
        case SrcMod::Bias:
            return "({0} - vec4<f32>(0.5))";
        case SrcMod::BiasNeg:
            return "(-({0} - vec4<f32>(0.5)))";
        case SrcMod::Bx2:
            return "(({0} - vec4<f32>(0.5)) * 2.0)";
        case SrcMod::Bx2Neg:
            return "(-(({0} - vec4<f32>(0.5)) * 2.0))";
        case SrcMod::Comp:
            return "(vec4<f32>(1.0) - {0})";
        case SrcMod::X2:
            return "({0} * 2.0)";
        case SrcMod::X2Neg:
            return "(-({0} * 2.0))";
        case SrcMod::Abs:
            return "abs({0})";
        case SrcMod::AbsNeg:
            return "(-abs({0}))";
        // These have no form here, and the caller turns the empty result into a failure.
        case SrcMod::Dz:
        case SrcMod::Dw:
        case SrcMod::Not:
            return std::nullopt;
    }
    return std::nullopt;
}

// Writes the body from the first instruction to the last. The first failure is kept; nothing that is written after it
// counts.
class Tr {
public:
    // Keeps a reference, so the shader must outlive this object.
    explicit Tr(const Shader& shader) : shader_(shader) {}

    std::expected<Body, std::string> run() {
        for (const Inst& inst : shader_.insts) {
            write(inst);
            // Checked after each instruction, so the methods below may go on with an empty or
            // meaningless string after a failure: that text is never handed out.
            if (error_) return std::unexpected(*error_);
        }
        // The body is moved out, so an object is good for one run.
        return std::move(body_);
    }

private:
    void write(const Inst& inst) {
        std::vector<std::string> values;  // of the sources, without samplers
        for (const Src& source : inst.srcs) {
            // Leaving samplers out shifts the later sources down: for texldd, values holds the
            // coordinates and the two gradients at 0, 1 and 2, although the sampler stands between
            // them in srcs.
            if (source.file != File::Sampler) values.push_back(src(source));
        }
        for (const Expression& expression : expressions) {
            if (expression.op == inst.op) return write_expression(inst, expression, values);
        }
        switch (inst.op) {
            case Op::TexLd:
            case Op::TexLdD:
            case Op::TexLdL:
                return write_texture_read(inst, values);
            case Op::TexKill:
                return write_kill(inst);
            case Op::If:
                // The condition is taken from the register itself, as a WGSL bool; the value made
                // above is a vec4 and could not serve as one.
                if (inst.srcs.empty() || inst.srcs[0].file != File::ConstBool) return fail("if-source");
                return open("if (" + boolean(inst.srcs[0].reg) + ") {");
            case Op::IfC:
                return open("if (" + comparison(inst, values) + ") {");
            case Op::Else:
                // The depth drops first, so that this line stands level with its if; open then
                // raises it again for the else branch.
                --depth_;
                return open("} else {");
            case Op::EndIf:
            case Op::EndRep:
                --depth_;
                return line("}");
            case Op::Rep:
                return write_repeat(inst);
            case Op::Break:
                return line("break;");
            case Op::BreakC:
                return line("if (" + comparison(inst, values) + ") { break; }");
            default:
                return fail("op:" + std::string(name(inst.op)));
        }
    }

    // ---- Sources

    std::string src(const Src& source) {
        // The swizzle applies before the modifier, and one that changes nothing is left out.
        // Register r2 with the swizzle 0, 0, 0, 0 and the modifier Neg becomes (-r2.xxxx).
        std::string value = read(source);
        std::string swizzle;
        for (const std::uint8_t component : source.swizzle) swizzle += components[component];
        if (swizzle != components) value += "." + swizzle;
        const auto form = modified(source.modifier);
        if (!form) {
            fail("src-mod:" + debug(source.modifier));
            return {};
        }
        return fmt::format(fmt::runtime(*form), value);
    }

    std::string read(const Src& source) {
        const std::uint32_t n = source.reg;
        switch (source.file) {
            case File::Temp:
                return fmt::format("r{}", n);
            case File::Input:
                return fmt::format("inp.v{}", n);
            case File::Const:
                // The index is known only when the shader runs, so neither the shader's own
                // definitions nor the range can be checked here.
                if (source.rel) return fmt::format("cr(a0.{} + {}i)", components[source.rel->component], n);
                // The shader's own definitions must be looked up before the outside array, since
                // they take precedence over it.
                if (find_def(shader_.defs, n)) return fmt::format("c{}", n);
                if (n >= float_constants(shader_.pixel)) fail("const-index");
                return fmt::format("cf[{}]", n);
            case File::ConstInt:
                return fmt::format("vec4<f32>({})", integers(n));
            case File::ConstBool:
                return fmt::format("vec4<f32>(f32({}))", boolean(n));
            case File::Misc:
                if (n == 0) return "inp.vpos";
                if (n == 1) return "vec4<f32>(inp.vface)";
                break;
            default:
                break;
        }
        fail("src-file:" + debug(source.file));
        return {};
    }

    std::string integers(std::uint32_t reg) {
        // The flag is set only past this point: a register that the shader defines itself needs no
        // integers from outside.
        if (find_def(shader_.defis, reg)) return fmt::format("i{}", reg);
        if (reg >= 16) fail("const-index");
        body_.uses_ci = true;
        return fmt::format("ci[{}]", reg);
    }

    std::string boolean(std::uint32_t reg) {
        // A boolean that the shader defines is written as a literal, so it needs neither a
        // variable nor the flag.
        if (const BoolDef* def = find_def(shader_.defbs, reg)) return def->value ? "true" : "false";
        if (reg >= 32) fail("const-index");
        body_.uses_cb = true;
        // The 32 booleans lie four to a vector: register 6 is cb[1][2].
        return fmt::format("(cb[{}][{}] != 0u)", reg / 4, reg % 4);
    }

    // ---- Destinations

    void write_expression(const Inst& inst, const Expression& expression, std::vector<std::string>& values) {
        if (values.size() < expression.sources) return fail("operands");
        // Gives the format call below three arguments in any case; templates with fewer sources do
        // not mention the empty ones.
        values.resize(3);
        // nrm names its source five times. With r1 it first writes let t1 = r1; and the template
        // then repeats just t1.
        if (!expression.bound.empty()) values[0] = bind(fmt::format(fmt::runtime(expression.bound), values[0]));
        store(inst, fmt::format(fmt::runtime(expression.text), values[0], values[1], values[2]));
    }

    void store(const Inst& inst, std::string value) {
        if (!inst.dst) return fail("missing destination");
        const Dst& dst = *inst.dst;
        const std::string target = written(dst);
        // Saturation must wrap the value before it is split into components, so that every path
        // below gets the clamped one.
        if (dst.saturate) value = "saturate(" + value + ")";
        if (dst.file == File::DepthOut) {
            // Depth is a single number, so only the x bit of the mask matters; without it nothing
            // is written.
            if (dst.mask & 1) line(target + " = (" + value + ").x;");
            return;
        }
        if (dst.file == File::Addr) {
            // Address registers hold integers, rounded to the nearest: 2.5 becomes 3 and -1.4
            // becomes -1. They are written by component even with a full mask.
            value = "vec4<i32>(floor(" + value + " + vec4<f32>(0.5)))";
        } else if (dst.mask == 15) {
            return line(target + " = " + value + ";");
        }
        // The value needs a name before the first component is written, since it may read the
        // register it changes. Swapping x and y of r0 gives let t1 = r0.yxzw; then r0.x = t1.x;
        // and r0.y = t1.y; without t1 the second line would read the new x.
        const std::string whole = bind(value);
        for (std::size_t i = 0; i < 4; ++i) {
            if (dst.mask >> i & 1) line(fmt::format("{}.{} = {}.{};", target, components[i], whole, components[i]));
        }
    }

    std::string written(const Dst& dst) {
        switch (dst.file) {
            case File::Temp:
                return fmt::format("r{}", dst.reg);
            case File::Addr:
                return "a0";
            case File::Output:
                return fmt::format("o{}", dst.reg);
            case File::ColorOut:
                // In a vertex shader this falls through to the failure below.
                if (shader_.pixel) return fmt::format("oc{}", dst.reg);
                break;
            case File::DepthOut:
                return "depth";
            default:
                break;
        }
        fail("dst-file:" + debug(dst.file));
        return {};
    }

    // ---- Textures

    void write_texture_read(const Inst& inst, const std::vector<std::string>& values) {
        if (inst.srcs.size() < 2 || values.empty()) return fail("operands");
        const std::uint32_t reg = inst.srcs[1].reg;
        const std::optional<SamplerKind> kind = sampler(reg);
        // The declaration is needed for the kind of the texture, which decides how many
        // coordinates are passed.
        if (inst.srcs[1].file != File::Sampler || !kind) return fail("undeclared-sampler");
        // Implicit detail levels come from derivatives between neighbouring pixels, which a vertex
        // shader does not have. Here texldl, which names its level, is the one read it may use.
        if (!shader_.pixel && inst.op != Op::TexLdL) return fail("vs-implicit-lod");

        const std::string_view place = *kind == SamplerKind::Tex2d ? "xy" : "xyz";
        // Named once, because several forms use the coordinates and their w as well.
        const std::string at = bind(values[0]);
        // The extra text follows the coordinates directly, so it can be a further argument or
        // continue the expression. A projected read of a 2D texture in s0 gives
        // textureSample(tex_s0, smp_s0, t1.xy / t1.w).
        const auto call = [&](std::string_view function, const std::string& more) {
            store(inst, fmt::format("{}(tex_s{}, smp_s{}, {}.{}{})", function, reg, reg, at, place, more));
        };
        if (inst.op == Op::TexLdL) return call("textureSampleLevel", ", " + at + ".w");
        if (inst.op == Op::TexLdD) {
            if (values.size() < 3) return fail("operands");
            return call("textureSampleGrad", fmt::format(", {}.{}, {}.{}", values[1], place, values[2], place));
        }
        enum { plain, projected, biased };
        // The low two bits choose the form; the value 3 has none and fails.
        switch (inst.ctrl & 3) {
            case plain:
                return call("textureSample", "");
            case projected:
                return call("textureSample", " / " + at + ".w");
            case biased:
                return call("textureSampleBias", ", " + at + ".w");
            default:
                return fail("texld-flags");
        }
    }

    std::optional<SamplerKind> sampler(std::uint32_t reg) const {
        for (const Decl& decl : shader_.decls) {
            // The first matching declaration counts. One without a kind gives the same empty
            // result as none at all.
            if (decl.file == File::Sampler && decl.reg == reg) return decl.sampler;
        }
        return std::nullopt;
    }

    // ---- Flow

    void write_kill(const Inst& inst) {
        if (!inst.dst) return fail("texkill operand");
        // The operand of texkill is stored as a destination, so it is rebuilt as a source, with
        // the plain swizzle and no modifier.
        const std::string value = bind(src({.reg = inst.dst->reg, .file = inst.dst->file}));
        std::string tests;
        // The w component is not tested, whatever the mask says. A mask of 15 tests x, y and z,
        // joined by or; a mask of 8 leaves no test, and then no discard is written.
        for (std::size_t i = 0; i < 3; ++i) {
            if (!(inst.dst->mask >> i & 1)) continue;
            tests += fmt::format("{}{}.{} < 0.0", tests.empty() ? "" : " || ", value, components[i]);
        }
        if (!tests.empty()) line("if (" + tests + ") { discard; }");
    }

    void write_repeat(const Inst& inst) {
        if (inst.srcs.empty()) return fail("operands");
        const std::string count = integers(inst.srcs[0].reg);
        // A fresh name for each loop keeps nested loops from counting with the same variable.
        const std::string k = fmt::format("k{}", ++counter_);
        open(fmt::format("for (var {}: i32 = 0; {} < {}.x; {}++) {{", k, k, count, k));
    }

    std::string comparison(const Inst& inst, const std::vector<std::string>& values) {
        constexpr std::string_view operators[] = {"", ">", "==", ">=", "<", "!=", "<=", ""};
        // The low three bits of ctrl index the table: 4 compares with <. The entries 0 and 7 are
        // empty and count as failures. Only the x components are compared, after swizzle and
        // modifier.
        const std::string_view sign = operators[inst.ctrl & 7];
        if (sign.empty()) fail("comparison");
        if (values.size() < 2) {
            fail("operands");
            return {};
        }
        return fmt::format("{}.x {} {}.x", values[0], sign, values[1]);
    }

    // ---- Lines

    // Gives a value a name of its own.
    std::string bind(const std::string& value) {
        // A let cannot change afterwards, so the name keeps the value even when the registers
        // behind it are overwritten. The line is written at once and must therefore come before
        // the statement that uses the name.
        const std::string t = fmt::format("t{}", ++counter_);
        line("let " + t + " = " + value + ";");
        return t;
    }

    // Two spaces for the function and two more for each open block.
    void line(std::string_view text) { body_.text.append(2 * (depth_ + 1), ' ').append(text) += '\n'; }
    void open(std::string_view text) {
        // The heading is written before the depth grows, so it lines up with its closing brace.
        line(text);
        ++depth_;
    }

    void fail(std::string why) {
        // Later failures are often consequences of the first, so they must not replace it. This
        // does not end the calling method; one that cannot go on has to return by itself.
        if (!error_) error_ = std::move(why);
    }

    const Shader& shader_;
    Body body_;
    std::size_t counter_ = 0;  // of the names t1, t2 … and k1, k2 …, which share it
    std::size_t depth_ = 0;    // of open blocks; reading the shader has shown that they match
    std::optional<std::string> error_;
};

}  // namespace

std::expected<Body, std::string> write_body(const Shader& shader) {
    // A new object for each call, so names start again at t1 and no failure carries over.
    return Tr(shader).run();
}

}  // namespace qv_shader::wgsl
