/*
 * Turns a shader's instructions and declarations into the text of one WGSL module, with a record
 * of the locations, bindings and fields it uses. translate_with turns away unsupported shaders,
 * gets the body's text, gathers the registers that the instructions touch and matches declarations
 * to locations. All this fills a ShaderInfo, from which Module prints the bindings, the constants,
 * the structures In and Res, the function sm3_main around the body, and an entry point that copies
 * values between the pipeline and sm3_main. The field lists come after the inputs and outputs,
 * since they are built from them.
 */
#include "qv-shader/wgsl.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <set>
#include <utility>

#include "qv-base/debug.hpp"
#include "qv-shader/body.hpp"
#include "qv-shader/support.hpp"

namespace qv_shader::wgsl {

namespace {

// What the instructions use, beside what the body writer has seen.
struct Uses {
    std::set<std::uint32_t> temps;
    std::set<std::uint32_t> colors;
    std::set<std::uint32_t> outputs;  // of a vertex shader, also those that nobody takes
    bool depth = false;
    bool constants = false;  // that the shader does not define itself
    bool relative = false;   // constants found through the address register
    bool address = false;
    bool position = false;
    bool face = false;
};

// Walks all instructions once. The sets drop duplicates and keep registers ascending, which gives
// the declarations and the colour targets their order.
Uses find_uses(const Shader& shader) {
    Uses uses;
    for (const Inst& inst : shader.insts) {
        uses.address |= inst.op == Op::MovA;
        if (inst.dst) {
            if (inst.dst->file == File::Temp) uses.temps.insert(inst.dst->reg);
            if (inst.dst->file == File::ColorOut) uses.colors.insert(inst.dst->reg);
            if (inst.dst->file == File::Output) uses.outputs.insert(inst.dst->reg);
            uses.depth |= inst.dst->file == File::DepthOut;
        }
        for (const Src& src : inst.srcs) {
            // A register that is only read counts too, since the module must declare every name
            // that its body mentions.
            if (src.file == File::Temp) uses.temps.insert(src.reg);
            if (src.file == File::Const) {
                uses.relative |= src.rel.has_value();
                // A constant that the shader defines needs no uniform. One found through the
                // address register does, because its number is known only when the shader runs.
                uses.constants |= src.rel || !find_def(shader.defs, src.reg);
            }
            if (src.file == File::Misc) (src.reg == 0 ? uses.position : uses.face) = true;
        }
    }
    // Relative reads need a0 declared even if no instruction sets it; it is then zero.
    uses.address |= uses.relative;
    return uses;
}

// ---- Inputs and outputs

// Vertex shaders hand values on, and pixel shaders take them, by what they are for.
std::optional<std::uint32_t> location_of(const Decl& decl) {
    struct Row {
        std::uint8_t usage;
        std::uint8_t indices;  // from 0 on
        std::uint32_t location;
    };
    constexpr Row rows[] = {
        {10, 2, 0},   // colours
        {5, 10, 2},   // texture coordinates
        {11, 1, 12},  // fog
        {3, 1, 13},   // normal
        {6, 1, 14},   // tangent
        {7, 1, 15},   // binormal
    };
    for (const Row& row : rows) {
        // Texture coordinate 3 is usage 5 with index 3, so it gets location 2 + 3 = 5. Index 10 is
        // past the row's ten and gets nothing. The rows' ranges must not overlap, or two values
        // would share a location.
        if (row.usage == decl.usage && decl.usage_index < row.indices) return row.location + decl.usage_index;
    }
    return std::nullopt;
}

std::string usage_text(const Decl& decl) {
    return fmt::format("{}.{}", decl.usage, decl.usage_index);
}

// Fills `varyings` from the declarations; the answer is an error, if there is one.
std::optional<std::string> find_inputs(const Shader& shader, std::vector<Varying>& varyings) {
    for (const Decl& decl : shader.decls) {
        if (decl.file != File::Input) continue;
        // A vertex shader's location is simply its register, so only a pixel shader can fail here.
        const auto location = shader.pixel ? location_of(decl) : decl.reg;
        if (!location) return "ps-input-usage:" + usage_text(decl);
        varyings.push_back({location, decl.reg, decl.usage, decl.usage_index});
    }
    return std::nullopt;
}

// Called for vertex shaders only. The screen position is kept as a varying without a location,
// which write_vertex_entry later turns into the builtin. A shader that declares no position is
// refused.
std::optional<std::string> find_outputs(const Shader& shader, std::vector<Varying>& varyings) {
    constexpr std::uint8_t position = 0, point_size = 4;
    bool has_position = false;
    for (const Decl& decl : shader.decls) {
        // The point size gets no varying, so it never leaves the module; write_main gives it a
        // local variable if the body writes it.
        if (decl.file != File::Output || decl.usage == point_size) continue;
        const bool is_position = decl.usage == position && decl.usage_index == 0;
        const auto location = is_position ? std::nullopt : location_of(decl);
        // Only index 0 of the position usage is the screen position: index 1 has no row in
        // location_of and ends as "vs-output-usage:0.1".
        if (!is_position && !location) return "vs-output-usage:" + usage_text(decl);
        has_position |= is_position;
        varyings.push_back({location, decl.reg, decl.usage, decl.usage_index});
    }
    if (!has_position) return "vs-no-position";
    return std::nullopt;
}

std::vector<SamplerBinding> find_samplers(const Shader& shader) {
    const std::uint32_t first_binding = shader.pixel ? 0 : 16;
    std::vector<SamplerBinding> samplers;
    for (const Decl& decl : shader.decls) {
        if (!decl.sampler) continue;
        // Both stages share group 1, so vertex textures start at 16. Pixel sampler 3 gets texture
        // 3 and sampler 35; vertex sampler 0 gets 16 and 48. The ranges stay apart as long as
        // registers are below 16.
        const std::uint32_t binding = decl.reg + first_binding;
        samplers.push_back({decl.reg, binding, binding + 32, *decl.sampler});
    }
    return samplers;
}

std::vector<std::string> in_fields(const ShaderInfo& info) {
    std::vector<std::string> fields;
    for (const Varying& input : info.inputs) fields.push_back(fmt::format("v{}", input.reg));
    if (info.uses_vpos) fields.push_back("vpos");
    if (info.uses_vface) fields.push_back("vface");
    // WGSL allows no structure without members.
    if (fields.empty()) fields.push_back("dummy");
    return fields;
}

// These names serve both as local variables in sm3_main and as members of Res, which is why one
// list can drive the declarations and the copies.
std::vector<std::string> res_fields(const ShaderInfo& info) {
    std::vector<std::string> fields;
    for (const std::uint32_t target : info.color_outputs) fields.push_back(fmt::format("oc{}", target));
    for (const Varying& output : info.outputs) fields.push_back(fmt::format("o{}", output.reg));
    if (info.writes_depth) fields.push_back("depth");
    if (fields.empty()) fields.push_back("dummy");
    return fields;
}

// ---- The module's text

std::string_view type_of(std::string_view field) {
    return field == "vface" || field == "depth" || field == "dummy" ? "f32" : "vec4<f32>";
}

std::string_view texture_type(SamplerKind kind) {
    switch (kind) {
        case SamplerKind::Tex2d:
            return "texture_2d<f32>";
        case SamplerKind::Cube:
            return "texture_cube<f32>";
        case SamplerKind::Volume:
            return "texture_3d<f32>";
    }
    std::unreachable();
}

// The GPU library takes neither infinities nor not-a-numbers in a module's text.
float finite(float value) {
    constexpr float largest = std::numeric_limits<float>::max();
    // Clamping alone would let a not-a-number through, since its comparisons are all false.
    return std::isnan(value) ? 0 : std::clamp(value, -largest, largest);
}

// Builds the text from top to bottom. It only refers to the shader, the uses and the info, so they
// must outlive it, and write gives its text away, so it is meant for one call.
class Module {
public:
    Module(const Shader& shader, const Uses& uses, const ShaderInfo& info)
        : shader_(shader), uses_(uses), info_(info) {}

    std::string write(const std::string& body) {
        // WGSL wants directives before all declarations. Without this one, a texture sample that
        // needs derivatives inside a branch that differs between pixels can be refused.
        if (info_.pixel) line("diagnostic(off, derivative_uniformity);");
        write_bindings();
        write_constants();
        write_struct("In", info_.in_fields);
        write_struct("Res", info_.res_fields);
        write_main(body);
        if (info_.pixel) {
            write_pixel_entry();
        } else {
            write_vertex_entry();
        }
        return std::move(text_);
    }

private:
    void write_bindings() {
        const std::uint32_t floats = float_constants(info_.pixel);
        if (info_.uses_cf) line("@group(0) @binding(0) var<uniform> cf: array<vec4<f32>, {}>;", floats);
        if (info_.uses_ci) line("@group(0) @binding(1) var<uniform> ci: array<vec4<i32>, 16>;");
        if (info_.uses_cb) line("@group(0) @binding(2) var<uniform> cb: array<vec4<u32>, 8>;");
        for (const SamplerBinding& sampler : info_.samplers) {
            line("@group(1) @binding({}) var tex_s{}: {};", sampler.texture_binding, sampler.reg,
                 texture_type(sampler.kind));
            line("@group(1) @binding({}) var smp_s{}: sampler;", sampler.sampler_binding, sampler.reg);
        }
    }

    // Floats are variables although nothing changes them: what can be computed from constants alone is computed while
    // the module is compiled, and then a 1 / 0 that no pixel ever sees is an error.
    void write_constants() {
        for (const auto& [reg, value] : shader_.defs) {
            line("var<private> c{} = vec4<f32>({}, {}, {}, {});", reg, float_lit(finite(value[0])),
                 float_lit(finite(value[1])), float_lit(finite(value[2])), float_lit(finite(value[3])));
        }
        for (const auto& [reg, value] : shader_.defis) {
            line("const i{} = vec4<i32>({}, {}, {}, {});", reg, value[0], value[1], value[2], value[3]);
        }
        // The function cr looks up a constant by a computed index. It reads cf, which is sure to
        // be declared because find_uses marks the constants as used for every relative read.
        if (!uses_.relative) return;
        line("fn cr(i: i32) -> vec4<f32> {{");
        line("  if (i < 0 || i >= {}) {{ return vec4<f32>(0.0); }}", float_constants(info_.pixel));
        // The shader's own definitions are tested before the uniform, so they win over whatever cf
        // holds at the same index.
        for (const FloatDef& def : shader_.defs) line("  if (i == {}) {{ return c{}; }}", def.reg, def.reg);
        line("  return cf[i];");
        line("}}");
    }

    void write_struct(std::string_view name, const std::vector<std::string>& fields) {
        line("struct {} {{", name);
        for (const std::string& field : fields) line("  {}: {},", field, type_of(field));
        line("}}");
    }

    void write_main(const std::string& body) {
        line("fn sm3_main(inp: In) -> Res {{");
        // Temporaries start at zero, so reading one before it is written is well defined.
        for (const std::uint32_t temp : uses_.temps) line("  var r{} = vec4<f32>();", temp);
        if (uses_.address) line("  var a0 = vec4<i32>();");
        for (const std::string& field : info_.res_fields) {
            // Exposed temporaries are in the result list as well, but the loop above has already
            // declared them; a second declaration would not compile.
            if (!is_temp(field)) line("  var {}: {};", field, type_of(field));
        }
        for (const std::uint32_t output : uses_.outputs) {  // such as the size of points
            const bool is_result = std::ranges::count(info_.outputs, output, &Varying::reg) > 0;
            if (!is_result) line("  var o{} = vec4<f32>();", output);
        }
        // The body goes in as it is, after the variables it names and before their values are
        // copied into the result.
        text_ += body;
        line("  var res: Res;");
        for (const std::string& field : info_.res_fields) line("  res.{} = {};", field, field);
        line("  return res;");
        line("}}");
    }

    void write_pixel_entry() {
        line("struct PsIn {{");
        line("  @builtin(position) frag: vec4<f32>,");
        line("  @builtin(front_facing) front: bool,");
        for (const Varying& input : info_.inputs) {
            // The location is there for every input, as find_inputs refuses those without one.
            line("  @location({}) {}v{}: vec4<f32>,", *input.location,
                 is_centroid(input) ? "@interpolate(perspective, centroid) " : "", input.reg);
        }
        line("}}");
        line("struct PsOut {{");
        for (const std::uint32_t target : info_.color_outputs) {
            line("  @location({}) oc{}: vec4<f32>,", target, target);
        }
        if (info_.writes_depth) line("  @builtin(frag_depth) depth: f32,");
        line("}}");
        line("@fragment fn fs_main(a: PsIn) -> PsOut {{");
        line("  var b: In;");
        for (const Varying& input : info_.inputs) line("  b.v{} = a.v{};", input.reg, input.reg);
        // The game's shaders count pixels from their corners.
        if (info_.uses_vpos) line("  b.vpos = vec4<f32>(a.frag.xy - vec2<f32>(0.5), a.frag.z, a.frag.w);");
        // select takes the value for false first: a front face gives 1, a back face -1.
        if (info_.uses_vface) line("  b.vface = select(-1.0, 1.0, a.front);");
        write_result("PsOut");
    }

    void write_vertex_entry() {
        line("struct VsIn {{");
        for (const Varying& input : info_.inputs) line("  @location({}) v{}: vec4<f32>,", *input.location, input.reg);
        line("}}");
        line("struct VsOut {{");
        for (const Varying& output : info_.outputs) {
            // An output without a location can only be the position, and find_outputs has made
            // sure that there is one.
            const auto place = output.location ? fmt::format("@location({})", *output.location) : "@builtin(position)";
            line("  {} o{}: vec4<f32>,", place, output.reg);
        }
        line("}}");
        line("@vertex fn vs_main(a: VsIn) -> VsOut {{");
        line("  var b: In;");
        for (const Varying& input : info_.inputs) line("  b.v{} = a.v{};", input.reg, input.reg);
        write_result("VsOut");
    }

    // A vertex shader's depth stays behind: only pixels have one.
    void write_result(std::string_view type) {
        line("  let r = sm3_main(b);");
        line("  var out: {};", type);
        for (const std::string& field : info_.res_fields) {
            // The entry's output structure has no members for exposed temporaries, so they stop at
            // Res.
            if (!is_temp(field) && (info_.pixel || field != "depth")) line("  out.{} = r.{};", field, field);
        }
        line("  return out;");
        line("}}");
    }

    // Enough to tell them apart, as no other result field starts with an r.
    static bool is_temp(std::string_view field) { return field.starts_with('r'); }

    // Varying does not carry the centroid flag, so it is looked up in the declarations by
    // register.
    bool is_centroid(const Varying& input) const {
        return std::ranges::any_of(shader_.decls, [&](const Decl& decl) {
            return decl.file == File::Input && decl.reg == input.reg && decl.centroid;
        });
    }

    // Appends one formatted line. Braces meant for the module must be doubled in the format, as in
    // "{{".
    template <typename... Values>
    void line(fmt::format_string<Values...> format, Values&&... values) {
        fmt::format_to(std::back_inserter(text_), format, std::forward<Values>(values)...);
        text_ += '\n';
    }

    const Shader& shader_;
    const Uses& uses_;
    const ShaderInfo& info_;
    std::string text_;
};

}  // namespace

std::expected<Translated, std::string> translate(const Shader& shader) {
    return translate_with(shader, false);
}

std::expected<Translated, std::string> translate_with(const Shader& shader, bool expose_temps) {
    // Comes first, so that the steps below only see shaders that passed this check.
    if (auto reason = support::unsupported(shader)) return std::unexpected(*std::move(reason));
    const auto body = write_body(shader);
    if (!body) return std::unexpected(body.error());

    const Uses uses = find_uses(shader);
    ShaderInfo info = {.color_outputs = {uses.colors.begin(), uses.colors.end()},
                       .samplers = find_samplers(shader),
                       .pixel = shader.pixel,
                       .writes_depth = uses.depth,
                       .uses_cf = uses.constants,
                       .uses_ci = body->uses_ci,
                       .uses_cb = body->uses_cb,
                       .uses_vpos = uses.position,
                       .uses_vface = uses.face};
    if (auto error = find_inputs(shader, info.inputs)) return std::unexpected(*std::move(error));
    if (shader.pixel) {
        // Without a colour or a depth the structure PsOut would have no members.
        if (info.color_outputs.empty() && !info.writes_depth) return std::unexpected("no-output");
    } else if (auto error = find_outputs(shader, info.outputs)) {
        return std::unexpected(*std::move(error));
    }
    info.in_fields = in_fields(info);
    info.res_fields = res_fields(info);
    if (expose_temps) {
        // Added after res_fields has run, so a temporary does not count as a result there.
        for (const std::uint32_t temp : uses.temps) info.res_fields.push_back(fmt::format("r{}", temp));
    }
    // The text is finished before info is moved from, since Module reads it by reference.
    std::string text = Module(shader, uses, info).write(body->text);
    return Translated{std::move(text), std::move(info)};
}

std::string float_lit(float value) {
    // As a decimal number the largest float would be rounded up, past the end of the range.
    const bool is_largest = std::abs(value) == std::numeric_limits<float>::max();
    // Subnormal numbers, infinities and not-a-numbers are also written by their bits. The largest
    // float becomes bitcast<f32>(0x7f7fffffu).
    if (is_largest || !(std::isnormal(value) || value == 0)) {
        return fmt::format("bitcast<f32>(0x{:08x}u)", std::bit_cast<std::uint32_t>(value));
    }
    std::string text = qv_base::debug_number(value);
    // A text without a point must have an exponent, since the insertion needs the place of its
    // 'e': "1e-5" becomes "1.0e-5".
    if (!text.contains('.')) text.insert(text.find('e'), ".0");
    return text;
}

}  // namespace qv_shader::wgsl
