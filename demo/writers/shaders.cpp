/*
 * Assembles shader text of version 3.0 into the token stream that Direct3D 9 reads. assemble()
 * hands the text to an Assembler, whose run() cleans each line and passes it to statement(), which
 * chooses between version, definition, declaration and instruction. All of them append to one
 * buffer, out_, and the version must be the first statement because an empty buffer is how
 * statement() recognises it. The helpers above the class turn names, masks and swizzles into bits
 * that are combined with "or". The list of constants only feeds the table written behind the
 * version.
 */
#include "writers/shaders.hpp"

#include <algorithm>
#include <charconv>
#include <map>
#include <optional>
#include <stdexcept>

namespace demo::shaders {

namespace {

struct Instruction {
    // The opcode is in the low 16 bits, variants start at bit 16: "texldp" is 66 with 1 there.
    // Bits from 24 up must stay clear, since instruction() puts the length there.
    std::uint32_t code;
    bool writes = true;  // its first operand is where the result goes
};

// std::less<> lets find() take a string_view without building a std::string first.
const std::map<std::string, Instruction, std::less<>> instructions = {
    {"nop", {0, false}},
    {"mov", {1}},
    {"add", {2}},
    {"sub", {3}},
    {"mad", {4}},
    {"mul", {5}},
    {"rcp", {6}},
    {"rsq", {7}},
    {"dp3", {8}},
    {"dp4", {9}},
    {"min", {10}},
    {"max", {11}},
    {"slt", {12}},
    {"sge", {13}},
    {"exp", {14}},
    {"log", {15}},
    {"lit", {16}},
    {"dst", {17}},
    {"lrp", {18}},
    {"frc", {19}},
    {"m4x4", {20}},
    {"loop", {27, false}},
    {"ret", {28, false}},
    {"endloop", {29, false}},
    {"pow", {32}},
    {"crs", {33}},
    {"sgn", {34}},
    {"abs", {35}},
    {"nrm", {36}},
    {"sincos", {37}},
    {"rep", {38, false}},
    {"endrep", {39, false}},
    {"if", {40, false}},
    {"else", {42, false}},
    {"endif", {43, false}},
    {"break", {44, false}},
    {"mova", {46}},
    {"texkill", {65}},
    {"texld", {66}},
    {"texldp", {66 | 1 << 16}},
    {"texldb", {66 | 2 << 16}},
    {"cmp", {88}},
    {"dp2add", {90}},
    {"dsx", {91}},
    {"dsy", {92}},
    {"texldd", {93}},
    {"texldl", {95}},
};

// "if_lt" and "break_ge" are instructions of their own, with the comparison in the control bits.
constexpr std::uint32_t if_compare = 41, break_compare = 45;
const std::map<std::string, std::uint32_t, std::less<>> comparisons = {{"gt", 1}, {"eq", 2}, {"ge", 3},
                                                                       {"lt", 4}, {"ne", 5}, {"le", 6}};

const std::map<std::string, std::uint32_t, std::less<>> usages = {
    {"position", 0}, {"blendweight", 1}, {"blendindices", 2}, {"normal", 3}, {"psize", 4}, {"texcoord", 5},
    {"tangent", 6},  {"binormal", 7},    {"color", 10},       {"fog", 11},   {"depth", 12}};
// declaration() looks here first and tries the usages only when nothing is found.
const std::map<std::string, std::uint32_t, std::less<>> texture_types = {{"2d", 2}, {"cube", 3}, {"volume", 4}};

// How registers are written. The longer names come first where one begins like another.
struct RegisterKind {
    std::string_view name;
    std::uint32_t type;
};
constexpr RegisterKind register_kinds[] = {{"oC", 8}, {"o", 6}, {"r", 0},  {"v", 1},  {"c", 2},
                                           {"a", 3},  {"i", 7}, {"s", 10}, {"b", 14}, {"p", 19}};

// Set in every parameter token and clear in instruction tokens, which is how a reader tells them
// apart.
constexpr std::uint32_t parameter_bit = 1u << 31;

struct Token {
    std::uint32_t type;
    std::uint32_t number;

    // The type is split: its low three bits go to bit 28, the rest to bit 11. For s1 the type 10
    // gives 2 << 28 and 1 << 11, so the token is 0xA0000801.
    std::uint32_t bits() const { return parameter_bit | number | (type & 7) << 28 | (type >> 3) << 11; }
};

// Returns the exception instead of throwing it, so that callers write "throw" themselves and the
// compiler sees that the path ends there.
std::invalid_argument unknown(std::string_view what, std::string_view text) {
    return std::invalid_argument(std::string(what) + " \"" + std::string(text) + "\"");
}

std::string_view trim(std::string_view text) {
    // "\r" counts as blank, so lines that end in "\r\n" work as well.
    const auto first = text.find_first_not_of(" \t\r");
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(" \t\r") - first + 1);
}

// There is at least one piece, even for an empty text, so terms[0] in source() exists. The pieces
// are views into the text and must not outlive it.
std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> pieces;
    for (;;) {
        const auto end = text.find(separator);
        pieces.push_back(trim(text.substr(0, end)));
        if (end == text.npos) return pieces;
        text.remove_prefix(end + 1);
    }
}

// Takes `word` off the end of the text, if it is there.
bool take_end(std::string_view& text, std::string_view word) {
    if (!text.ends_with(word)) return false;
    text.remove_suffix(word.size());
    return true;
}

template <typename Number>
Number number(std::string_view text) {
    Number value = {};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // The whole text has to be a number: "12x", an empty text and a value out of range all throw.
    // An unsigned type refuses a minus sign too.
    if (error != std::errc() || end != text.data() + text.size()) throw unknown("no number:", text);
    return value;
}

Token register_token(std::string_view name) {
    // These names come before the table, where "oDepth" would match "o" and then fail because
    // "Depth" is no number.
    if (name == "oDepth") return {9, 0};
    if (name == "vPos") return {17, 0};
    if (name == "vFace") return {17, 1};
    for (const RegisterKind& kind : register_kinds) {
        if (name.starts_with(kind.name)) return {kind.type, number<std::uint32_t>(name.substr(kind.name.size()))};
    }
    throw unknown("no register:", name);
}

std::uint32_t component(char letter) {
    const auto index = std::string_view("xyzw").find(letter);
    if (index == std::string_view::npos) throw unknown("no component:", std::string_view(&letter, 1));
    return static_cast<std::uint32_t>(index);
}

// "xy" is a mask of two for a result; as a source it means "xyyy".
std::uint32_t mask(std::string_view letters) {
    std::uint32_t bits = 0;
    // One bit for each component, in any order: "xz" gives 1 | 4 = 5, shifted to 0x50000.
    for (const char letter : letters) bits |= 1u << component(letter);
    return bits << 16;
}
std::uint32_t swizzle(std::string_view letters) {
    std::uint32_t bits = 0;
    // Two bits for each of four places, the last letter filling up the rest. "xy" picks 0, 1, 1,
    // 1, which is 0x54 before the shift; "xyzw" is 0xE4.
    for (std::size_t i = 0; i < 4; ++i) bits |= component(letters[std::min(i, letters.size() - 1)]) << (2 * i);
    return bits << 16;
}

// Cuts "r0.xyz" in two; without a point the second half is "xyzw".
std::pair<std::string_view, std::string_view> cut(std::string_view operand) {
    const auto point = operand.find('.');
    // The default fits both uses: as a mask it writes all four components, as a swizzle it leaves
    // their order alone.
    if (point == operand.npos) return {operand, "xyzw"};
    return {operand.substr(0, point), operand.substr(point + 1)};
}

class Assembler {
public:
    explicit Assembler(const std::vector<ShaderConstant>& constants) : constants_(constants) {}

    Bytes run(std::string_view text) {
        std::size_t line_number = 0;
        for (std::string_view line : split(text, '\n')) {
            // Counted before blank lines are skipped, so the number in an error message is the
            // line in the text as given.
            ++line_number;
            line = trim(line.substr(0, line.find("//")));
            if (line.empty()) continue;
            try {
                statement(line);
            } catch (const std::invalid_argument& error) {
                throw std::invalid_argument("shader line " + std::to_string(line_number) + ": " + error.what());
            }
        }
        // The end token closes the stream, so it is added only after the last line.
        return out_.u32(0x0000FFFF).bytes;
    }

private:
    void statement(std::string_view line) {
        const auto blank = line.find(' ');
        const std::string_view word = line.substr(0, blank);
        // A word alone gets no operands at all. split() would return one empty piece, and
        // instruction() would then look for a register with no name.
        const auto operands = blank == line.npos ? std::vector<std::string_view>() : split(line.substr(blank + 1), ',');
        // Nothing may be written to out_ before this test, or the first line would no longer be
        // taken for the version.
        if (out_.size() == 0) {
            version(word);
        } else if (word.starts_with("def")) {
            definition(word, operands);
        } else if (word.starts_with("dcl")) {
            declaration(word.substr(3), operands.at(0));
        } else {
            instruction(word, operands);
        }
    }

    void version(std::string_view word) {
        if (word != "vs_3_0" && word != "ps_3_0") throw unknown("no shader version:", word);
        out_.u32(word == "vs_3_0" ? 0xFFFE0300 : 0xFFFF0300);
        if (!constants_.empty()) constant_table(word);
    }

    // A comment that tells programs in which registers the shader wants its values.
    void constant_table(std::string_view target) {
        constexpr std::uint32_t header = 28, row = 20;
        ByteBuilder names;
        // The rows have a fixed size, so the place of the names is known before any row is
        // written: two constants give 28 + 2 * 20 = 68.
        const auto names_at = header + row * static_cast<std::uint32_t>(constants_.size());
        // Adds a name and returns where it will be once the names follow the rows.
        const auto name = [&](std::string_view text) {
            const auto at = names_at + static_cast<std::uint32_t>(names.size());
            names.nul_text(text);
            return at;
        };
        ByteBuilder table;
        const std::uint32_t creator = name("demo");
        const std::uint32_t target_at = name(target);
        table.u32(header).u32(creator).u32(target == "vs_3_0" ? 0xFFFE0300 : 0xFFFF0300);
        table.u32(static_cast<std::uint32_t>(constants_.size())).u32(header).u32(0).u32(target_at);
        for (const ShaderConstant& constant : constants_) {
            const Register place = constant_register(constant.first_register);
            // Each row must come to exactly `row` bytes: 4 for the name, four times 2, then two
            // times 4.
            table.u32(name(constant.name)).u16(static_cast<std::uint16_t>(place.set));
            table.u16(static_cast<std::uint16_t>(place.number)).u16(static_cast<std::uint16_t>(constant.count));
            table.u16(0).u32(0).u32(0);
        }
        // The names can end anywhere, but the length of a comment is counted in whole tokens.
        table.append(names.bytes).align(4);
        // The extra token is the "CTAB" mark: a table of 80 bytes gives 80 / 4 + 1 = 21.
        const auto tokens = static_cast<std::uint32_t>(table.size() / 4 + 1);
        out_.u32(0xFFFE | tokens << 16).text("CTAB").append(table.bytes);
    }

    void definition(std::string_view word, const std::vector<std::string_view>& operands) {
        const std::uint32_t code = word == "def" ? 81 : word == "defi" ? 48 : 47;
        const std::size_t values = word == "defb" ? 1 : 4;
        if (operands.size() != values + 1) throw unknown("wrong number of values for", word);
        // The length counts the register and its values, so "def" has 5 and "defb" has 2.
        out_.u32(code | static_cast<std::uint32_t>(operands.size()) << 24);
        out_.u32(register_token(operands[0]).bits() | mask("xyzw"));
        for (std::size_t i = 1; i < operands.size(); ++i) {
            if (word == "def") {
                out_.f32(number<float>(operands[i]));
            } else if (word == "defi") {
                // Read as signed so that negative values are allowed; the cast keeps the bits, and
                // -1 becomes 0xFFFFFFFF.
                out_.u32(static_cast<std::uint32_t>(number<std::int32_t>(operands[i])));
            } else {
                out_.u32(operands[i] == "true" ? 1 : 0);
            }
        }
    }

    // `what` is "_texcoord1", "_2d" or nothing.
    void declaration(std::string_view what, std::string_view operand) {
        constexpr std::uint32_t centroid = 1 << 22;
        // Taken off first, as it would otherwise be looked up as part of the usage name.
        const bool is_centroid = take_end(what, "_centroid");
        std::uint32_t meaning = 0;
        if (!what.empty()) {
            what.remove_prefix(1);
            if (const auto type = texture_types.find(what); type != texture_types.end()) {
                meaning = type->second << 27;
            } else {
                // The position where the digits at the end begin. "texcoord1" is cut at 8 into
                // usage 5 and index 1, which makes 0x10005. Without digits the index stays 0.
                const auto digits = what.find_last_not_of("0123456789") + 1;
                const auto usage = usages.find(what.substr(0, digits));
                if (usage == usages.end()) throw unknown("no usage:", what);
                meaning = usage->second;
                if (digits < what.size()) meaning |= number<std::uint32_t>(what.substr(digits)) << 16;
            }
        }
        const auto [name, letters] = cut(operand);
        // Two tokens follow: what the register means, and the register itself.
        out_.u32(31 | 2 << 24).u32(parameter_bit | meaning);
        out_.u32(register_token(name).bits() | mask(letters) | (is_centroid ? centroid : 0));
    }

    void instruction(std::string_view word, const std::vector<std::string_view>& operands) {
        std::uint32_t result_modifiers = 0;
        // Goes round until no ending is left, so their order does not matter. In "mul_sat_pp" the
        // first round removes "_pp" and only the second finds "_sat" at the end.
        for (bool more = true; more;) {
            more = false;
            for (const auto& [ending, bit] :
                 {std::pair{"_sat", 1u << 20}, {"_pp", 1u << 21}, {"_centroid", 1u << 22}}) {
                if (!take_end(word, ending)) continue;
                result_modifiers |= bit;
                more = true;
            }
        }
        const Instruction found = find(word);
        // Gathered apart from out_ because the length goes into the first token, and an operand
        // with an index takes two tokens instead of one.
        ByteBuilder parameters;
        for (std::size_t i = 0; i < operands.size(); ++i) {
            if (i == 0 && found.writes) {
                const auto [name, letters] = cut(operands[i]);
                parameters.u32(register_token(name).bits() | mask(letters) | result_modifiers);
            } else {
                source(parameters, operands[i]);
            }
        }
        out_.u32(found.code | static_cast<std::uint32_t>(parameters.size() / 4) << 24).append(parameters.bytes);
    }

    static Instruction find(std::string_view word) {
        if (const auto found = instructions.find(word); found != instructions.end()) return found->second;
        const auto line = word.find('_');
        const std::string_view start = word.substr(0, line);
        // "if_lt" becomes 41 | 4 << 16. The plain "if" and "break" were already found in the
        // table.
        if (line != word.npos && (start == "if" || start == "break")) {
            const auto comparison = comparisons.find(word.substr(line + 1));
            if (comparison != comparisons.end())
                return {(start == "if" ? if_compare : break_compare) | comparison->second << 16, false};
        }
        throw unknown("no instruction:", word);
    }

    // "-r0_abs.x", "1-r0", "c[a0.x + 4]"
    static void source(ByteBuilder& parameters, std::string_view operand) {
        // The order matters: each negated form comes directly after its plain one, so that a minus
        // sign can be applied by adding 1. For `absolute` that gives 12.
        enum : std::uint32_t { plain, negated, bias, bias_negated, bx2, bx2_negated, complement, x2, x2_negated };
        enum : std::uint32_t { absolute = 11 };
        std::uint32_t modifier = plain;
        if (operand.starts_with("1-")) {
            // "1-" is tested before "-" because the two mean different modifiers.
            modifier = complement;
            operand.remove_prefix(2);
        }
        const bool is_negated = operand.starts_with('-');
        if (is_negated) operand.remove_prefix(1);

        std::optional<std::string_view> index;
        std::string_view name, letters;
        if (const auto bracket = operand.find('['); bracket != operand.npos) {
            const auto end = operand.find(']');
            if (end == operand.npos) throw unknown("no \"]\" in", operand);
            index = operand.substr(bracket + 1, end - bracket - 1);
            name = operand.substr(0, bracket);
            // Skips the "]" and the point after it; when nothing follows, all components are used.
            letters = operand.size() > end + 2 ? operand.substr(end + 2) : "xyzw";
        } else {
            std::tie(name, letters) = cut(operand);
        }
        // The plus signs turn the enumerators into plain integers, since they come from two
        // different enums and the pairs in the list need one type. With an index the ending stands
        // before the bracket, as in "c_abs[a0.x]".
        for (const auto& [ending, code] :
             {std::pair{"_bias", +bias}, {"_bx2", +bx2}, {"_x2", +x2}, {"_abs", +absolute}}) {
            if (take_end(name, ending)) modifier = code;
        }
        if (is_negated) ++modifier;

        if (!index) {
            // "-r0_abs.x" ends here as 0x8C000000: modifier 11 + 1 at bit 24, register 0 of type
            // 0, and x in all four places.
            parameters.u32(register_token(name).bits() | swizzle(letters) | modifier << 24);
            return;
        }
        constexpr std::uint32_t relative = 1 << 13;
        const auto terms = split(*index, '+');
        const auto [address, address_component] = cut(terms[0]);
        const std::uint32_t offset = terms.size() > 1 ? number<std::uint32_t>(terms[1]) : 0;
        // register_token() insists on a number, so a "0" is added and only the type is used; the
        // real number is the offset.
        const Token token = {register_token(std::string(name) + "0").type, offset};
        // "c[a0.x + 4]" gives 0xA0E42004, with the `relative` bit announcing a second token, and
        // then 0xB0000000 for a0.x. The address token must follow at once.
        parameters.u32(token.bits() | relative | swizzle(letters) | modifier << 24);
        parameters.u32(register_token(address).bits() | swizzle(address_component));
    }

    // A reference, so the list must outlive the assembler. assemble() ensures this by using it
    // within a single expression.
    const std::vector<ShaderConstant>& constants_;
    ByteBuilder out_;
};

}  // namespace

Bytes assemble(std::string_view text, const std::vector<ShaderConstant>& constants) {
    return Assembler(constants).run(text);
}

Register constant_register(std::string_view name) {
    // The place of the letter in "bics" is the number of the register set, so the order of these
    // letters must not change: "c12" gives set 2 and number 12.
    const auto set = std::string_view("bics").find(name.at(0));
    if (set == std::string_view::npos) throw unknown("no register for constants:", name);
    return {static_cast<std::uint32_t>(set), number<std::uint32_t>(name.substr(1))};
}

}  // namespace demo::shaders
