#include "qv-shader/support.hpp"

#include <algorithm>

namespace qv_shader::support {

namespace {

// Deeper blocks than any shader has; the GPU library's own reader has a limit too.
constexpr int deepest_nesting = 48;

bool can_write(Op op) {
    switch (op) {
        case Op::Nop:
        case Op::Lit:
        case Op::Dst:
        case Op::M4x4:
        case Op::M4x3:
        case Op::M3x4:
        case Op::M3x3:
        case Op::M3x2:
        case Op::Call:
        case Op::CallNz:
        case Op::Loop:
        case Op::Ret:
        case Op::EndLoop:
        case Op::Label:
        case Op::Crs:
        case Op::Sgn:
        case Op::SetP:
        case Op::BreakP:
            return false;
        default:
            return true;
    }
}

bool can_write_to(File file, bool is_pixel, Op op) {
    switch (file) {
        case File::Temp:
        case File::ColorOut:
        case File::DepthOut:
            return true;
        case File::Output:
            return !is_pixel;
        case File::Addr:
            return !is_pixel && op == Op::MovA;
        default:
            return false;
    }
}

std::optional<std::string> unsupported(const Dst& dst, bool is_pixel, Op op) {
    if (dst.rel) return "dst-rel";
    if (dst.shift != 0) return "dst-shift";
    if (!can_write_to(dst.file, is_pixel, op)) return "dst-file:" + debug(dst.file);
    return std::nullopt;
}

std::optional<std::string> unsupported(const Src& src) {
    constexpr File readable[] = {File::Temp,    File::Input,     File::Const, File::ConstInt,
                                 File::Sampler, File::ConstBool, File::Misc};
    if (std::ranges::find(readable, src.file) == std::end(readable)) return "src-file:" + debug(src.file);
    if (src.modifier == SrcMod::Dz || src.modifier == SrcMod::Dw || src.modifier == SrcMod::Not) {
        return "src-mod:" + debug(src.modifier);
    }
    if (src.rel && !(src.file == File::Const && src.rel->file == File::Addr)) return "rel-addressing";
    return std::nullopt;
}

std::optional<std::string> unsupported(const Inst& inst, bool is_pixel) {
    if (!can_write(inst.op)) return "op:" + std::string(name(inst.op));
    if (inst.pred) return "predicated";
    if (inst.dst) {
        if (auto reason = unsupported(*inst.dst, is_pixel, inst.op)) return reason;
    }
    for (const Src& src : inst.srcs) {
        if (auto reason = unsupported(src)) return reason;
    }
    return std::nullopt;
}

int change_of_depth(Op op) {
    if (op == Op::If || op == Op::IfC || op == Op::Rep) return 1;
    return op == Op::EndIf || op == Op::EndRep ? -1 : 0;
}

}  // namespace

std::optional<std::string> unsupported(const Shader& shader) {
    if (shader.major != 3 || shader.minor != 0) {
        return "version:" + std::to_string(shader.major) + "." + std::to_string(shader.minor);
    }
    int depth = 0;
    for (const Inst& inst : shader.insts) {
        if (auto reason = unsupported(inst, shader.pixel)) return reason;
        depth += change_of_depth(inst.op);
        if (depth > deepest_nesting) return "nesting";
    }
    return std::nullopt;
}

}  // namespace qv_shader::support
