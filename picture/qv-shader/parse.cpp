#include "qv-shader/parse.hpp"

#include <fmt/format.h>

#include <bit>
#include <utility>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/text.hpp"

namespace qv_shader {

std::string ParseError::text() const {
    switch (kind) {
        case Truncated:
            return "truncated bytecode";
        case UnsupportedVersion:
            return fmt::format("unsupported version token 0x{:08x}", value);
        case UnknownOpcode:
            return fmt::format("unknown opcode {}", value);
        case BadOperand:
            return fmt::format("bad operand: {}", what);
        case BadNesting:
            return fmt::format("bad control-flow nesting: {}", what);
    }
    std::unreachable();
}

namespace parse {

namespace {

// Bytecode is a row of 32-bit tokens: the version, then instructions with their operands, and an end token.
// Declarations and definitions look like instructions. Comments may stand between them; one holds the constant table.
constexpr std::uint32_t vertex_version = 0xFFFE;
constexpr std::uint32_t pixel_version = 0xFFFF;
constexpr std::uint32_t comment_code = 0xFFFE;
constexpr std::uint32_t end_code = 0xFFFF;

enum Code : std::uint16_t { dcl = 0x1F, defb = 0x2F, defi = 0x30, def = 0x51 };

constexpr std::uint32_t bits(std::uint32_t token, int first, int count) {
    return (token >> first) & ((1u << count) - 1);
}
constexpr std::uint32_t register_of(std::uint32_t token) {
    return bits(token, 0, 11);
}
constexpr File file_of(std::uint32_t token) {
    return static_cast<File>(bits(token, 28, 3) | bits(token, 11, 2) << 3);
}
constexpr bool is_relative(std::uint32_t token) {
    return bits(token, 13, 1) != 0;
}

class Parser {
public:
    explicit Parser(std::span<const std::uint8_t> bytecode) : rest_(bytecode) {}

    std::expected<Shader, ParseError> run() {
        read_version();
        bool at_end = false;
        while (!error_ && !at_end) {
            const std::uint32_t token = next();
            if (error_) break;
            if (bits(token, 0, 16) == comment_code) {
                read_comment(take(bits(token, 16, 15)));
            } else if (bits(token, 0, 16) == end_code) {
                expect(blocks_.empty(), ParseError::BadNesting, "unterminated block");
                at_end = true;
            } else {
                read_instruction(token, take(bits(token, 24, 4)));
            }
        }
        if (error_) return std::unexpected(*error_);
        return std::move(shader_);
    }

private:
    using Tokens = std::span<const std::uint8_t>;  // whole tokens, still as bytes

    void read_version() {
        const std::uint32_t token = next();
        const std::uint32_t kind = bits(token, 16, 16);
        shader_.pixel = kind == pixel_version;
        shader_.major = static_cast<std::uint8_t>(bits(token, 8, 8));
        shader_.minor = static_cast<std::uint8_t>(bits(token, 0, 8));
        const bool is_known =
            (kind == vertex_version || kind == pixel_version) && (shader_.major == 2 || shader_.major == 3);
        if (!is_known) fail({ParseError::UnsupportedVersion, token, {}});
    }

    void read_comment(Tokens payload) {
        constexpr std::string_view tag = "CTAB";
        if (!qv_base::text_of(payload).starts_with(tag)) return;
        shader_.ctab.clear();
        read_constant_table(payload.subspan(tag.size()));
    }

    // A header, rows of 20 bytes, and the names behind them. Offsets count from the start of the table.
    void read_constant_table(std::span<const std::uint8_t> table) {
        constexpr std::size_t header_size = 20, row_size = 20;
        const auto refuse = [&] { fail({ParseError::BadOperand, 0, "CTAB"}); };
        if (table.size() < header_size) return refuse();
        const std::uint32_t count = qv_base::load_u32(&table[12]);
        const std::uint64_t rows = qv_base::load_u32(&table[16]);

        // Rows may share a name, but a damaged table must not make a huge text out of every row.
        std::size_t letters_left = 16 * table.size();
        for (std::uint32_t i = 0; i < count; ++i) {
            const std::uint64_t at = rows + row_size * i;
            if (at + 10 > table.size()) return refuse();
            const std::uint8_t* row = &table[at];
            const std::uint32_t name_at = qv_base::load_u32(row);
            if (name_at >= table.size()) return refuse();
            std::string_view name = qv_base::text_of(table.subspan(name_at));
            name = name.substr(0, name.find('\0'));
            if (name_at + name.size() == table.size() || name.size() > letters_left) return refuse();
            letters_left -= name.size();
            shader_.ctab.push_back({qv_base::from_latin1(name), qv_base::load_u16(row + 4), qv_base::load_u16(row + 6),
                                    qv_base::load_u16(row + 8)});
        }
    }

    void read_instruction(std::uint32_t token, Tokens operands) {
        if (error_) return;
        const auto code = static_cast<std::uint16_t>(bits(token, 0, 16));
        switch (code) {
            case dcl:
                return read_declaration(operands);
            case def:
            case defi:
            case defb:
                return read_definition(code, operands);
            default:
                break;
        }
        const std::optional<Op> op = op_from_code(code);
        if (!op) return fail({ParseError::UnknownOpcode, code, {}});

        Inst inst = {.op = *op, .ctrl = static_cast<std::uint8_t>(bits(token, 16, 8))};
        const bool is_predicated = bits(token, 28, 1) != 0;
        if (is_predicated) {
            if (operands.empty()) return fail({ParseError::Truncated});
            inst.pred = source(qv_base::load_u32(&operands[operands.size() - 4]), "predicate modifier");
            operands = operands.first(operands.size() - 4);
        }
        if (has_destination(*op) && !operands.empty()) {
            const std::uint32_t operand = first_of(operands);
            inst.dst = destination(operand);
            if (is_relative(operand)) inst.dst->rel = address(operands);
        }
        while (!operands.empty() && !error_) {
            const std::uint32_t operand = first_of(operands);
            inst.srcs.push_back(source(operand, "source modifier"));
            if (is_relative(operand)) inst.srcs.back().rel = address(operands);
        }
        follow_blocks(*op);
        shader_.insts.push_back(std::move(inst));
    }

    void read_declaration(Tokens operands) {
        if (operands.size() < 8) return fail({ParseError::Truncated});
        const std::uint32_t usage = first_of(operands);
        const std::uint32_t reg = first_of(operands);
        Decl decl = {.reg = register_of(reg),
                     .file = file_of(reg),
                     .mask = static_cast<std::uint8_t>(bits(reg, 16, 4)),
                     .usage = static_cast<std::uint8_t>(bits(usage, 0, 5)),
                     .usage_index = static_cast<std::uint8_t>(bits(usage, 16, 4)),
                     .centroid = bits(reg, 22, 1) != 0};
        if (decl.file == File::Sampler) {
            const std::uint32_t texture_type = bits(usage, 27, 4);
            expect(texture_type >= 2 && texture_type <= 4, ParseError::BadOperand, "sampler type");
            decl.sampler = static_cast<SamplerKind>(texture_type - 2);
        }
        shader_.decls.push_back(decl);
    }

    void read_definition(std::uint16_t code, Tokens operands) {
        const std::size_t wanted = code == defb ? 2 : 5;
        if (operands.size() != 4 * wanted) return fail({ParseError::BadOperand, 0, "def"});
        const std::uint32_t reg = register_of(first_of(operands));
        if (code == defb) {
            shader_.defbs.push_back({reg, first_of(operands) != 0});
            return;
        }
        std::array<std::uint32_t, 4> words;
        for (std::uint32_t& word : words) word = first_of(operands);
        if (code == def) shader_.defs.push_back({reg, std::bit_cast<std::array<float, 4>>(words)});
        if (code == defi) shader_.defis.push_back({reg, std::bit_cast<std::array<std::int32_t, 4>>(words)});
    }

    static Dst destination(std::uint32_t token) {
        const std::uint32_t shift = bits(token, 24, 4);
        return {.reg = register_of(token),
                .file = file_of(token),
                .mask = static_cast<std::uint8_t>(bits(token, 16, 4)),
                .shift = static_cast<std::int8_t>(shift < 8 ? shift : shift - 16),
                .saturate = bits(token, 20, 1) != 0,
                .partial = bits(token, 21, 1) != 0,
                .centroid = bits(token, 22, 1) != 0};
    }

    Src source(std::uint32_t token, std::string_view unknown_modifier) {
        const std::uint32_t modifier = bits(token, 24, 4);
        expect(modifier <= static_cast<std::uint32_t>(SrcMod::Not), ParseError::BadOperand, unknown_modifier);
        Src source = {.reg = register_of(token), .file = file_of(token), .modifier = static_cast<SrcMod>(modifier)};
        for (int i = 0; i < 4; ++i) source.swizzle[i] = static_cast<std::uint8_t>(bits(token, 16 + 2 * i, 2));
        return source;
    }

    RelAddr address(Tokens& operands) {
        const std::uint32_t token = first_of(operands);
        return {file_of(token), static_cast<std::uint8_t>(bits(token, 16, 2))};
    }

    // Keeps the blocks that are open, and refuses what does not fit into them.
    void follow_blocks(Op op) {
        const auto is_inside = [&](Op block) { return !blocks_.empty() && blocks_.back() == block; };
        const auto close = [&](bool matches) {
            expect(matches, ParseError::BadNesting, "unmatched end");
            if (matches) blocks_.pop_back();
        };
        switch (op) {
            case Op::Loop:
            case Op::Rep:
                ++loops_;
                [[fallthrough]];
            case Op::If:
                blocks_.push_back(op);
                break;
            case Op::IfC:
                blocks_.push_back(Op::If);
                break;
            case Op::Else:
                if (!is_inside(Op::If)) return fail({ParseError::BadNesting, 0, "else without if"});
                blocks_.back() = Op::Else;
                break;
            case Op::EndIf:
                close(is_inside(Op::If) || is_inside(Op::Else));
                break;
            case Op::EndLoop:
                close(is_inside(Op::Loop));
                --loops_;
                break;
            case Op::EndRep:
                close(is_inside(Op::Rep));
                --loops_;
                break;
            case Op::Break:
            case Op::BreakC:
            case Op::BreakP:
                expect(loops_ > 0, ParseError::BadNesting, "break outside loop");
                break;
            default:
                break;
        }
    }

    // The next tokens, which have to be there.
    Tokens take(std::size_t count) {
        if (4 * count > rest_.size()) {
            fail({ParseError::Truncated});
            return {};
        }
        const Tokens taken = rest_.first(4 * count);
        rest_ = rest_.subspan(4 * count);
        return taken;
    }
    std::uint32_t next() {
        const Tokens token = take(1);
        return token.empty() ? 0 : qv_base::load_u32(token.data());
    }

    // Takes the first of an instruction's operands.
    std::uint32_t first_of(Tokens& operands) {
        if (operands.empty()) {
            fail({ParseError::Truncated});
            return 0;
        }
        const std::uint32_t token = qv_base::load_u32(operands.data());
        operands = operands.subspan(4);
        return token;
    }

    void fail(ParseError error) {
        if (!error_) error_ = error;
    }
    void expect(bool holds, ParseError::Kind kind, std::string_view what) {
        if (!holds) fail({kind, 0, what});
    }

    std::span<const std::uint8_t> rest_;
    Shader shader_;
    std::vector<Op> blocks_;  // the open ones, the innermost last
    int loops_ = 0;           // how many of them are loops
    std::optional<ParseError> error_;
};

}  // namespace

std::expected<Shader, ParseError> parse(std::span<const std::uint8_t> bytecode) {
    return Parser(bytecode).run();
}

std::vector<Found> scan(std::span<const std::uint8_t> buffer) {
    constexpr std::uint32_t vertex_3_0 = 0xFFFE0300, pixel_3_0 = 0xFFFF0300, end_token = 0x0000FFFF;
    constexpr std::uint32_t smallest = 8, largest = 0x1FFFF;  // bytes
    std::vector<Found> found;
    for (std::size_t at = 4; at + smallest <= buffer.size(); ++at) {
        const std::uint32_t version = qv_base::load_u32(&buffer[at]);
        if (version != vertex_3_0 && version != pixel_3_0) continue;
        const std::uint32_t size = qv_base::load_u32(&buffer[at - 4]);
        if (size < smallest || size > largest || size > buffer.size() - at) continue;
        if (qv_base::load_u32(&buffer[at + size - 4]) == end_token) found.push_back({at, buffer.subspan(at, size)});
    }
    return found;
}

}  // namespace parse
}  // namespace qv_shader
