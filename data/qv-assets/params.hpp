#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "qv-base/shared_text.hpp"

// The game's tuning, as text:
//
//     !directory: /Vehicles/Config/
//     /Vehicles/Config/Brake:
//     	'FrontPercent' = 0.6 (0.0, 1.0);
//     	'01;Colour' = [12 200 40];	# a comment
namespace qv_assets::params {

using Ints = std::vector<std::int32_t>;
using Floats = std::vector<float>;
using Value = std::variant<std::int32_t, float, bool, std::string, Ints, Floats>;

struct Range {
    double minimum;
    double maximum;

    friend bool operator==(const Range&, const Range&) = default;
};

struct Entry {
    std::optional<Range> range;
    qv_base::SharedText dir;  // the group's path without its first "/"
    std::string name;         // as written, with the prefix that orders it
    Value value;

    std::string path() const { return std::string(dir) + "/" + name; }
    // The name without its prefix: "01;Colour" is shown as "Colour".
    std::string_view display_name() const;
};

struct Params {
    std::vector<std::string> directives;  // what the "!" lines declare, in order
    std::vector<Entry> entries;           // in file order

    // What could not be read and was passed over.
    std::size_t empty_values = 0;
    std::size_t skipped = 0;           // names without a "="
    std::size_t bad_values = 0;        // values or ranges
    std::size_t lex_errors = 0;        // tokens that are too long
    std::vector<std::string> refused;  // names of the entries with bad values
};

// The game's own reader takes a list that begins with an integer for one of integers and cuts the fractions off what
// follows: [0 0.5 1] is 0, 0, 1. It takes 1e-05 for no number at all, and drops a value whose range it cannot read.
// Tuning is read as it was meant, without ranges, and line by line: a remark such as "don't touch" costs no entry.
enum class Reading : std::uint8_t { AsTheGameDoes, AsMeant };

// Reads what it can and counts the rest.
Params parse(std::string_view text, Reading reading = Reading::AsTheGameDoes);

enum class TokenKind : std::uint8_t {
    EndOfInput = 0,
    ExclamationMark = 1,
    Comma = 2,
    Colon = 3,
    Semicolon = 4,
    OpenBracket = 5,
    CloseBracket = 6,
    OpenParenthesis = 7,
    CloseParenthesis = 8,
    Equals = 9,
    Path = 10,
    Word = 11,  // an identifier or a quoted text
    Integer = 13,
    Decimal = 14,
    TooLong = 15,
};

struct Token {
    TokenKind kind = TokenKind::EndOfInput;
    std::string text = {};
    bool quoted = false;
};

// Cuts the text into tokens. Characters that begin none are passed over, and so is a token that the text breaks off.
class Lexer {
public:
    explicit Lexer(std::string_view text, Reading reading = Reading::AsTheGameDoes) : rest_(text), reading_(reading) {}

    // The next token. One of more than `limit` characters is given up as TooLong; reading goes on behind the character
    // that was too many.
    Token next(std::size_t limit);

private:
    void skip_to_token();
    Token quoted_text(std::size_t limit);
    Token plain_token(TokenKind kind, std::size_t limit);

    std::string_view rest_;
    Reading reading_;
};

// Behind the "[" of a list and its first number: reads up to the first token that is no number, and takes that one too.
// A comma therefore ends a list.
Value list(Lexer& lexer, std::string_view first, bool integers);

enum class RangeError { Bad };

// Behind a value: reads "(minimum, maximum)" and the token after it. Without a "(" it has taken one token, which is the
// ";" of the entry, and there is no range.
std::expected<std::optional<Range>, RangeError> range(Lexer& lexer, bool integers);

}  // namespace qv_assets::params
