/*
 * Reads parameter text into a list of entries, each with its directory, name, value and perhaps a
 * range. A lexer cuts the text into tokens, and a parser takes them one at a time as statements
 * that choose a directory, declare something or set a value. A statement that goes wrong is
 * dropped, in many cases with a count, and the reading goes on. One reading feeds the whole text
 * to a single lexer; the other gives each line a lexer of its own, while directory and results
 * carry over.
 */
#include "qv-assets/params.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_assets::params {

namespace {

constexpr std::size_t token_limit = 1024;
constexpr std::size_t name_limit = 512;  // also of paths and declared values

constexpr bool is_digit(char c) {
    return c >= '0' && c <= '9';
}
constexpr bool is_letter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
constexpr bool is_one_of(char c, std::string_view set) {
    return set.find(c) != set.npos;
}

// The string and the enum must keep the same order: "!" at index 0 becomes kind 1 and "=" at index
// 8 becomes kind 9.
std::optional<TokenKind> sign(char c) {
    constexpr std::string_view signs = "!,:;[]()=";  // in the order of their kinds
    const auto index = signs.find(c);
    if (index == signs.npos) return std::nullopt;
    return static_cast<TokenKind>(index + 1);
}

std::optional<TokenKind> kind_that_begins_with(char c) {
    if (is_digit(c) || c == '-') return TokenKind::Integer;
    if (is_letter(c) || is_one_of(c, ".@_")) return TokenKind::Word;
    if (c == '/') return TokenKind::Path;
    return std::nullopt;
}

// What a token becomes by its next character: "12" is a number, "12a" a word, "12a/b" a path. Nothing when the
// character does not belong to it.
std::optional<TokenKind> continued(TokenKind kind, char c) {
    if (kind == TokenKind::Path) {
        if (is_letter(c) || is_digit(c) || is_one_of(c, " #-./@_")) return kind;
        return std::nullopt;
    }
    // A "-" or "/" behind a number or word makes a path of it, so "1e-05" would go from integer to
    // word to path. In the AsMeant reading float_length() catches such numbers first.
    if (is_one_of(c, "-/")) return TokenKind::Path;
    if (is_digit(c)) return kind;
    if (c == '.' && kind == TokenKind::Integer) return TokenKind::Decimal;
    if (is_letter(c) || is_one_of(c, "#.@_")) return TokenKind::Word;
    if (c == '\\' && kind == TokenKind::Word) return kind;
    return std::nullopt;
}

// How long the number is that the text begins with, if it is written as no plain token is: "1e-05" or ".5". Else 0.
std::size_t float_length(std::string_view text) {
    text = text.substr(0, 64);
    const std::size_t length = std::min(text.find_first_not_of("-+.0123456789eE"), text.size());
    const std::string_view number = text.substr(0, length);
    const bool is_plain = !number.starts_with('.') && number.find_first_of("eE") == number.npos;
    const bool ends = length < text.size() && !continued(TokenKind::Decimal, text[length]);
    return !is_plain && ends && qv_base::parse_f64(number) ? length : 0;
}

bool is_number(const Token& token) {
    return token.kind == TokenKind::Integer || token.kind == TokenKind::Decimal;
}

// Up to the first character that is no digit; what 32 bits cannot hold wraps round.
std::int32_t integer(std::string_view text) {
    // Summed without a sign, because signed overflow is undefined: "4294967295" becomes -1. A
    // point ends the digits, so "12.7" gives 12, and a lone "-" gives 0.
    const bool negative = text.starts_with('-');
    if (negative) text.remove_prefix(1);
    std::uint32_t value = 0;
    for (; !text.empty() && is_digit(text.front()); text.remove_prefix(1)) {
        value = value * 10 + static_cast<std::uint32_t>(text.front() - '0');
    }
    return static_cast<std::int32_t>(negative ? 0 - value : value);
}

// 0 for what is no number, or none that a float can hold. Read with 64 bits and then narrowed: "3.40282347e+38" is the
// largest float, though it lies a little above it.
float decimal(std::string_view text) {
    const auto value = static_cast<float>(qv_base::parse_f64(text).value_or(0));
    return std::isfinite(value) ? value : 0;
}

std::string first_characters(std::string_view text, std::size_t count) {
    std::string_view rest = text;
    for (; count > 0 && !rest.empty(); --count) qv_base::take_character(rest);
    return std::string(text.substr(0, text.size() - rest.size()));
}

// The text is a row of statements. One that goes wrong is dropped where it does, and the next one begins there.
class Parser {
public:
    explicit Parser(Reading reading) : lexer_({}, reading), reading_(reading) {}

    // May run many times on one parser: each call replaces the lexer, while dir_ and params_ stay.
    // A directory set on one line thus holds for the lines behind it.
    void read(std::string_view text) {
        lexer_ = Lexer(text, reading_);
        while (statement()) {
        }
    }
    Params result() { return std::move(params_); }

private:
    bool statement();  // false at the end of the text
    void declaration();
    void group(std::string_view path);
    bool entry(std::string_view name);
    void numeric_entry(std::string_view name, const Token& first);
    void skip_remark();
    void append(std::string_view name, Value value, std::optional<Range> range = {});
    void refuse(std::string_view name);

    Lexer lexer_;
    Reading reading_;
    qv_base::SharedText dir_;
    Params params_;
};

bool Parser::statement() {
    const Token token = lexer_.next(token_limit);
    switch (token.kind) {
        case TokenKind::EndOfInput:
            return false;
        case TokenKind::ExclamationMark:
            declaration();
            return true;
        case TokenKind::Path:
            group(token.text);
            return true;
        case TokenKind::Word:
            return entry(first_characters(token.text, name_limit));
        case TokenKind::TooLong:
            ++params_.lex_errors;
            return true;
        default:
            return true;
    }
}

void Parser::declaration() {
    // A token that does not fit is used up all the same. The word is not kept, only the value
    // behind the colon.
    if (lexer_.next(name_limit).kind != TokenKind::Word) return;
    if (lexer_.next(token_limit).kind != TokenKind::Colon) return;
    Token value = lexer_.next(name_limit);
    if (value.kind == TokenKind::Path || value.kind == TokenKind::Word || is_number(value))
        params_.directives.push_back(std::move(value.text));
}

void Parser::group(std::string_view path) {
    if (lexer_.next(token_limit).kind != TokenKind::Colon) return;
    path = path.substr(0, name_limit);
    if (path.starts_with('/')) path.remove_prefix(1);
    dir_ = std::string(path);
}

bool Parser::entry(std::string_view name) {
    const Token equals = lexer_.next(token_limit);
    if (equals.kind == TokenKind::EndOfInput) return false;
    // The token that is no "=" is used up as well. In "a b = 1;" the "b" goes, then "=", "1" and
    // ";" are dropped one by one, so nothing is set and one skip is counted.
    if (equals.kind != TokenKind::Equals) {
        ++params_.skipped;
        return true;
    }

    Token value = lexer_.next(token_limit);
    switch (value.kind) {
        case TokenKind::EndOfInput:
            return false;
        case TokenKind::Semicolon:
            ++params_.empty_values;
            break;
        case TokenKind::Word:  // the ";" behind it is a statement of its own
            if (value.text == "true" || value.text == "false") {
                append(name, value.text == "true");
            } else {
                append(name, std::move(value.text));
            }
            if (reading_ == Reading::AsMeant) skip_remark();
            break;
        case TokenKind::Integer:
        case TokenKind::Decimal:
        case TokenKind::OpenBracket:
            numeric_entry(name, value);
            break;
        case TokenKind::TooLong:
            ++params_.lex_errors;
            refuse(name);
            break;
        default:
            refuse(name);
    }
    return true;
}

void Parser::numeric_entry(std::string_view name, const Token& first) {
    Value value = Floats();
    const bool as_meant = reading_ == Reading::AsMeant;
    bool integers = first.kind == TokenKind::Integer;
    if (first.kind == TokenKind::OpenBracket) {
        const Token element = lexer_.next(token_limit);
        // In the game's reading the first element decides the type of the whole list: "[1 2.5]"
        // becomes the integers 1 and 2. As meant, lists are floats and keep 2.5. A single number
        // goes by its own form in both readings.
        integers = element.kind == TokenKind::Integer && !as_meant;
        if (is_number(element)) {
            value = list(lexer_, element.text, integers);
        } else if (element.kind != TokenKind::CloseBracket) {
            refuse(name);
            return;
        }
    } else if (integers) {
        value = integer(first.text);
    } else {
        value = decimal(first.text);
    }

    if (as_meant) {
        append(name, std::move(value));
        skip_remark();
    } else if (const auto bounds = range(lexer_, integers)) {
        append(name, std::move(value), *bounds);
    } else {
        refuse(name);
    }
}

// A value's range or kind, "(0, 10)" or "(float)", is there for editors. It ends with the statement at the latest.
void Parser::skip_remark() {
    // Works on a copy, so that a token that opens no remark is left for the next statement.
    Lexer ahead = lexer_;
    TokenKind kind = ahead.next(token_limit).kind;
    if (kind != TokenKind::OpenParenthesis) return;
    while (kind != TokenKind::CloseParenthesis && kind != TokenKind::Semicolon && kind != TokenKind::EndOfInput)
        kind = ahead.next(token_limit).kind;
    lexer_ = ahead;
}

void Parser::append(std::string_view name, Value value, std::optional<Range> range) {
    params_.entries.push_back({range, dir_, std::string(name), std::move(value)});
}

void Parser::refuse(std::string_view name) {
    ++params_.bad_values;
    params_.refused.emplace_back(name);
}

// The text's next line, with those that a list in it goes on for.
std::string_view take_line(std::string_view& text) {
    // `text` must not be empty, or size() - 1 would wrap. In "a = [1\n2];\nb" the bracket moves
    // the end to the line break behind "]", so two lines come out as one. With no "]" the whole
    // rest is taken. The line break is kept, as a plain token needs a character behind it to
    // count.
    std::size_t end = text.find('\n');
    const std::size_t list = text.substr(0, end).rfind('[');
    if (list != text.npos) end = text.find('\n', text.find(']', list));
    const std::string_view line = text.substr(0, std::min(end, text.size() - 1) + 1);
    text.remove_prefix(line.size());
    return line;
}

}  // namespace

Params parse(std::string_view text, Reading reading) {
    Parser parser(reading);
    // In one run a broken statement can use up tokens of the next line; read line by line, it ends
    // with its own.
    if (reading == Reading::AsTheGameDoes) parser.read(text);
    while (reading == Reading::AsMeant && !text.empty()) parser.read(take_line(text));
    return parser.result();
}

// Elements are parted by blanks, not commas: the first token that is no number ends the list and
// is used up. The first element comes as text because the caller had to read it to choose the
// type.
Value list(Lexer& lexer, std::string_view first, bool integers) {
    Ints ints;
    Floats floats;
    Token token = {TokenKind::Integer, std::string(first)};
    for (; is_number(token); token = lexer.next(token_limit)) {
        if (integers) {
            ints.push_back(integer(token.text));
        } else {
            floats.push_back(decimal(token.text));
        }
    }
    if (integers) return ints;
    return floats;
}

std::expected<std::optional<Range>, RangeError> range(Lexer& lexer, bool integers) {
    if (lexer.next(token_limit).kind != TokenKind::OpenParenthesis) return std::nullopt;
    const Token minimum = lexer.next(token_limit);
    if (!is_number(minimum)) return std::unexpected(RangeError::Bad);
    if (lexer.next(token_limit).kind != TokenKind::Comma) return std::unexpected(RangeError::Bad);
    const Token maximum = lexer.next(token_limit);
    if (!is_number(maximum)) return std::unexpected(RangeError::Bad);
    // Behind a ")" one more token goes, the ";" in "(0, 10);". If the ")" is missing, the range
    // still stands.
    if (lexer.next(token_limit).kind == TokenKind::CloseParenthesis) lexer.next(token_limit);

    const auto number = [&](const Token& token) -> double {
        // The bounds are read as the value was, so for an integer "(0.5, 10)" runs from 0 to 10.
        if (integers) return integer(token.text);
        return decimal(token.text);
    };
    return Range{number(minimum), number(maximum)};
}

std::string_view Entry::display_name() const {
    const std::string_view text = name;
    // Skips digits and at most one small letter, but only when a ";" follows: "12a; Speed" gives
    // "Speed", while "12ab;x" and ";x" stay whole. The view points into `name` and must not
    // outlive it.
    std::size_t prefix = 0;
    while (prefix < text.size() && is_digit(text[prefix])) ++prefix;
    if (prefix < text.size() && text[prefix] >= 'a' && text[prefix] <= 'z') ++prefix;
    if (prefix == 0 || prefix >= text.size() || text[prefix] != ';') return text;
    return qv_base::trim_start(text.substr(prefix + 1));
}

Token Lexer::next(std::size_t limit) {
    skip_to_token();
    if (rest_.empty()) return {};
    if (const auto kind = sign(rest_.front())) {
        rest_.remove_prefix(1);
        return {*kind};
    }
    if (is_one_of(rest_.front(), "'\"")) return quoted_text(limit);
    if (const std::size_t length = reading_ == Reading::AsMeant ? float_length(rest_) : 0) {
        Token token = {TokenKind::Decimal, std::string(rest_.substr(0, length))};
        rest_.remove_prefix(length);
        return token;
    }
    return plain_token(*kind_that_begins_with(rest_.front()), limit);
}

void Lexer::skip_to_token() {
    while (!rest_.empty()) {
        const char c = rest_.front();
        // A "#" begins a remark only between tokens; in "a#b" it is part of the word. Characters
        // that begin nothing are dropped, so "+5" reads as 5.
        if (c == '#') {
            rest_.remove_prefix(std::min(rest_.find('\n'), rest_.size()));
        } else if (sign(c) || is_one_of(c, "'\"") || kind_that_begins_with(c)) {
            return;
        } else {
            rest_.remove_prefix(1);
        }
    }
}

// Only the quote that opened the text closes it. A backslash goes away before a single quote or
// another backslash and stays before anything else, so a double quote behind one closes nothing.
// The limit counts characters; one more gives TooLong and leaves the lexer standing inside the
// quotes. Text that is never closed gives the same empty token as the end of the input.
Token Lexer::quoted_text(std::size_t limit) {
    const auto quote = static_cast<char32_t>(rest_.front());
    rest_.remove_prefix(1);
    Token token = {TokenKind::Word, {}, true};
    std::size_t length = 0;
    const auto append = [&](char32_t character) {
        qv_base::append_character(token.text, character);
        return ++length <= limit;
    };
    while (!rest_.empty()) {
        char32_t character = qv_base::take_character(rest_);
        if (character == quote) return token;
        if (character == U'\\') {
            if (rest_.empty()) break;
            character = qv_base::take_character(rest_);
            const bool is_escape = character == U'\'' || character == U'\\';
            if (!is_escape && !append(U'\\')) return {TokenKind::TooLong};
        }
        if (!append(character)) return {TokenKind::TooLong};
    }
    return {};
}

Token Lexer::plain_token(TokenKind kind, std::size_t limit) {
    // The first character has been judged already. In "12a/b:" the kind goes from integer to word
    // at "a" and to path at "/", and ":" ends the token.
    for (std::size_t length = 1; length < rest_.size(); ++length) {
        const auto next_kind = continued(kind, rest_[length]);
        if (!next_kind) {
            Token token = {kind, std::string(rest_.substr(0, length))};
            rest_.remove_prefix(length);
            return token;
        }
        // This character still belongs to the token, which makes limit + 1. All of them are
        // dropped, and the rest of the run is read as a new token.
        if (length == limit) {
            rest_.remove_prefix(length + 1);
            return {TokenKind::TooLong};
        }
        kind = *next_kind;
    }
    // Only a character that does not belong ends a token, so one that runs to the end of the text
    // is dropped.
    rest_ = {};
    return {};
}

}  // namespace qv_assets::params
