/*
 * Takes the source of a script apart into a tree of Node values by recursive descent, from left to
 * right and without going back. parse() asks a Parser for one block that ends where the source
 * ends; block() gathers statements, and expressions go down through binary(), unary(), suffixes()
 * and primary(). These methods share one view, rest_, which loses its front as text is used up, so
 * the order of the calls must be the order of the source. Errors leave through fail(), which
 * throws, so no half-built tree reaches the caller.
 */
#include "writers/script_source.hpp"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <stdexcept>
#include <utility>

namespace demo::script_source {
namespace {

struct Operator {
    std::string_view sign;
    // A higher strength binds tighter. The lowest here is 1, so binary(0) accepts every operator.
    int strength;
};
// A sign stands before those that begin it.
constexpr Operator operators[] = {
    {">>>", 8}, {"===", 6}, {"!==", 6}, {"<<", 8},         {">>", 8}, {"<=", 7}, {">=", 7}, {"==", 6},
    {"!=", 6},  {"&&", 2},  {"||", 1},  {"instanceof", 7}, {"<", 7},  {">", 7},  {"+", 9},  {"-", 9},
    {"*", 10},  {"/", 10},  {"%", 10},  {"&", 5},          {"^", 4},  {"|", 3},
};

class Parser {
public:
    explicit Parser(std::string_view source) : rest_(source) {}

    // Uses up the closing sign too. A "}" that never comes cannot keep the loop running: at the
    // end of the source statement() finds no name and throws.
    Node block(std::string_view closing) {
        Node block{Kind::block};
        while (!take(closing)) block.parts.push_back(statement());
        return block;
    }

private:
    // The cast is needed because std::isalnum is undefined for negative values, which a plain char
    // may hold.
    static bool in_word(char letter) { return std::isalnum(static_cast<unsigned char>(letter)) || letter == '_'; }
    void skip_blanks() {
        while (!rest_.empty()) {
            // A comment on the last line may have no line break; find() then gives npos, and the
            // minimum cuts that down to what is left.
            if (rest_.starts_with("//"))
                rest_.remove_prefix(std::min(rest_.find('\n'), rest_.size()));
            else if (std::isspace(static_cast<unsigned char>(rest_.front())))
                rest_.remove_prefix(1);
            else
                return;
        }
    }
    // A word counts only when it does not go on.
    bool begins_with(std::string_view sign) const {
        if (!rest_.starts_with(sign)) return false;
        // "var" does not match the start of "variable", as "r" and "i" both belong to a word; "+"
        // matches whatever follows it. The size is compared first to keep the index inside rest_.
        return !in_word(sign.back()) || rest_.size() == sign.size() || !in_word(rest_[sign.size()]);
    }
    // An empty sign stands for the end of the source.
    bool take(std::string_view sign) {
        // Blanks go even when the answer is no. primary() relies on this when it looks at the
        // first character for a digit.
        skip_blanks();
        // This must come before begins_with(), which reads the last character of the sign.
        if (sign.empty()) return rest_.empty();
        if (!begins_with(sign)) return false;
        rest_.remove_prefix(sign.size());
        return true;
    }
    void expect(std::string_view sign) {
        if (!take(sign)) fail("expected " + std::string(sign), rest_);
    }
    std::string word() {
        skip_blanks();
        const auto length = static_cast<std::size_t>(std::ranges::find_if_not(rest_, in_word) - rest_.begin());
        if (length == 0) fail("expected a name", rest_);
        const std::string word(rest_.substr(0, length));
        rest_.remove_prefix(length);
        return word;
    }

    Node statement() {
        for (const std::string_view missing : {"break", "continue"})
            if (take(missing)) fail("there is no " + std::string(missing), rest_);
        if (take(";")) return {};
        // A brace at the start of a statement opens a block; only primary() reads one as an
        // object.
        if (take("{")) return block("}");
        if (take("var")) return variables();
        if (take("function")) return function(word());
        if (take("if")) {
            // Braces evaluate their items from left to right, so the condition is read before the
            // statement. Arguments in round brackets would not promise that order.
            Node branch{Kind::branch, "", 0, {condition(), statement()}};
            if (take("else")) branch.parts.push_back(statement());
            return branch;
        }
        if (take("while")) return {Kind::loop, "", 0, {condition(), statement(), {}}};
        if (take("for")) {
            expect("(");
            // Both ways use up the first ";", since variables() closes itself.
            Node first = take("var") ? variables() : closed(expression());
            Node check = closed(expression());
            Node step = expression();
            expect(")");
            Node body = statement();
            // "for (var i = 0; i < 3; i++) f(i);" becomes a block of the variables and a loop of i
            // < 3, f(i), i++. The step is read before the body but stored after it, in the place
            // that "while" fills with an empty node.
            return {Kind::block,
                    "",
                    0,
                    {std::move(first), {Kind::loop, "", 0, {std::move(check), std::move(body), std::move(step)}}}};
        }
        if (take("return")) {
            // A bare "return;" gets an undefined value, so give_back has one part either way.
            if (take(";")) return {Kind::give_back, "", 0, {{Kind::undefined}}};
            return {Kind::give_back, "", 0, {closed(expression())}};
        }
        return closed(expression());
    }
    // The argument is parsed before this body runs, so the ";" is looked for after the node's own
    // text.
    Node closed(Node node) { return expect(";"), node; }
    Node condition() {
        expect("(");
        Node condition = expression();
        return expect(")"), condition;
    }
    Node variables() {
        Node all{Kind::block};
        do {
            Node variable{Kind::variable, word()};
            if (take("=")) variable.parts.push_back(expression());
            all.parts.push_back(std::move(variable));
        } while (take(","));
        return closed(std::move(all));
    }
    Node function(std::string name) {
        Node function{Kind::function, std::move(name)};
        for (expect("("); !take(")"); take(",")) function.names.push_back(word());
        expect("{");
        function.parts.push_back(block("}"));
        return function;
    }

    Node expression() {
        Node left = binary(0);
        if (take("?")) {
            Node yes = expression();
            expect(":");
            return {Kind::choice, "", 0, {std::move(left), std::move(yes), expression()}};
        }
        if (take("extends")) return {Kind::binary, "extends", 0, {std::move(left), expression()}};
        // The text keeps the sign without its "=": "+" for "+=", nothing for "=". The right side
        // is a whole expression, so "a = b = 3" assigns to b first.
        for (const std::string_view sign : {"+=", "-=", "*=", "/=", "="})
            if (take(sign))
                return {Kind::assign, std::string(sign.substr(0, sign.size() - 1)), 0, {std::move(left), expression()}};
        return left;
    }
    // Takes only operators stronger than `strength`. In "1 + 2 * 3" the right side of "+" is
    // binary(9), which takes "*" with 10. In "a - b - c" it stops at the second "-", as 9 is not
    // above 9, so the result is (a - b) - c.
    Node binary(int strength) {
        Node left = unary();
        for (;;) {
            if (rest_.starts_with("=") && !rest_.starts_with("==")) return left;
            skip_blanks();
            const auto next =
                std::ranges::find_if(operators, [&](const Operator& each) { return begins_with(each.sign); });
            if (next == std::end(operators) || next->strength <= strength) return left;
            if (next->sign.size() == 1 && rest_.substr(1).starts_with("=")) return left;  // +=
            rest_.remove_prefix(next->sign.size());
            left = {Kind::binary, std::string(next->sign), 0, {std::move(left), binary(next->strength)}};
        }
    }
    Node unary() {
        // Tried before "-", or "--i" would be read as two minus signs.
        for (const std::string_view sign : {"++", "--"})
            if (take(sign)) return {Kind::assign, std::string(sign), 0, {unary()}};
        for (const std::string_view sign : {"!", "~", "-", "typeof"})
            if (take(sign)) return {Kind::unary, std::string(sign), 0, {unary()}};
        if (take("new")) {
            // Calls are held back here so that the first "(" belongs to "new": "new a.B(1).c()"
            // constructs a.B with 1, and then c is called on the result.
            Node made{Kind::construct, "", 0, {suffixes(primary(), false)}};
            expect("(");
            return suffixes(arguments(std::move(made), ")"), true);
        }
        Node value = suffixes(primary(), true);
        for (const std::string_view sign : {"++", "--"})
            if (take(sign)) return {Kind::assign, std::string(sign), 1, {std::move(value)}};
        return value;
    }
    Node suffixes(Node value, bool calls) {
        for (;;) {
            if (take(".")) {
                // The name is stored as text, so a.b and a['b'] give the same tree.
                value = {Kind::member, "", 0, {std::move(value), {Kind::text, word()}}};
            } else if (take("[")) {
                value = {Kind::member, "", 0, {std::move(value), expression()}};
                expect("]");
            } else if (calls && take("(")) {
                value = arguments({Kind::call, "", 0, {std::move(value)}}, ")");
            } else {
                return value;
            }
        }
    }
    // Appends to the parts already there: a call keeps its callee in front, an array starts empty.
    Node arguments(Node node, std::string_view closing) {
        for (; !take(closing); take(",")) node.parts.push_back(expression());
        return node;
    }
    Node primary() {
        if (take("(")) {
            Node inner = expression();
            return expect(")"), inner;
        }
        if (take("[")) return arguments({Kind::array}, "]");
        if (take("{")) {
            Node object{Kind::object};
            for (; !take("}"); take(",")) {
                object.parts.push_back({Kind::text, word()});
                expect(":");
                object.parts.push_back(expression());
            }
            return object;
        }
        if (take("function")) return function("");
        if (take("true")) return {Kind::boolean, "", 1};
        if (take("false")) return {Kind::boolean, "", 0};
        if (take("null")) return {Kind::null};
        if (take("undefined")) return {Kind::undefined};
        if (take("'")) {
            // The search starts right behind the quote, so blanks in the text are kept. A
            // backslash has no special meaning.
            const std::size_t length = rest_.find('\'');
            if (length == std::string_view::npos) fail("expected a closing '", rest_);
            Node text{Kind::text, std::string(rest_.substr(0, length))};
            rest_.remove_prefix(length + 1);
            return text;
        }
        if (!rest_.empty() && std::isdigit(static_cast<unsigned char>(rest_.front()))) {
            // std::strtod needs a terminated string, which a view does not promise, hence the
            // copy. `after` shows how much was read: 3 characters for "1.5;".
            const std::string digits(rest_.substr(0, 40));
            char* after = nullptr;
            const double value = std::strtod(digits.c_str(), &after);
            rest_.remove_prefix(static_cast<std::size_t>(after - digits.c_str()));
            return {Kind::number, "", value};
        }
        return {Kind::name, word()};
    }

    // Only a view, so the source must outlive the parser. Nodes hold their own strings and do not
    // depend on it.
    std::string_view rest_;
};

}  // namespace

void fail(std::string_view what, std::string_view where) {
    throw std::invalid_argument("script: " + std::string(what) + " at \"" + std::string(where.substr(0, 40)) + "\"");
}

Node parse(std::string_view source) {
    return Parser(source).block("");
}

}  // namespace demo::script_source
