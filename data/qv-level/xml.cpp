/*
 * Parses a simple form of XML by recursive descent into a tree of Nodes that own their strings,
 * and answers typed questions about that tree. parse hands the text to a Parser, whose element
 * reads a start tag through attributes and then its inside through content, which calls element
 * again for each child. They share one position that only moves forward, and the first error
 * travels up through all of them. Text between tags is dropped. The lookups on Node return the
 * first match, or nothing if the value is absent or malformed.
 */
#include "qv-level/xml.hpp"

#include <algorithm>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_level::xml {

using read::Error;
using read::Result;

namespace {

// This bounds the recursion of element and content, and so the stack that a file can use. With the
// root at 0, 65 nested elements pass and the 66th is an error.
constexpr int deepest_element = 64;  // the root lies at 0

bool is_space(char c) {
    return c == ' ' || c == '\t' || c == '\n' || c == '\f' || c == '\r';
}

// ASCII only, and the same set holds for the first character, so a name may begin with a digit or
// '-'. Anything else ends the name.
bool is_name_character(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '.' ||
           c == ':' || c == '_';
}

// What "&reference;" stands for, or nothing when it is none of XML's own.
std::optional<char32_t> character_of(std::string_view reference) {
    constexpr std::pair<std::string_view, char32_t> named[] = {
        {"lt", '<'}, {"gt", '>'}, {"amp", '&'}, {"quot", '"'}, {"apos", '\''}};
    for (const auto& [name, character] : named) {
        if (reference == name) return character;
    }
    if (!reference.starts_with('#')) return std::nullopt;
    // Only a small x marks hexadecimal. "#X41" goes to the decimal parser, which refuses it, so
    // the reference stays as written.
    const auto code = reference.starts_with("#x") ? qv_base::parse_hex_u32(reference.substr(2))
                                                  : qv_base::parse_u32(reference.substr(1));
    // Surrogates and numbers above 0x10FFFF are not characters and have no valid UTF-8 form.
    const bool is_character = code && *code <= 0x10FFFF && !(*code >= 0xD800 && *code <= 0xDFFF);
    return is_character ? std::optional<char32_t>(*code) : std::nullopt;
}

// An attribute's text with its character references resolved; unknown ones stay as they are written.
std::string value_of(std::string_view raw) {
    // rest is a view into this string, so it has to live until the loop ends.
    const std::string valid = qv_base::repair_utf8(raw);
    std::string value;
    std::string_view rest = valid;
    while (true) {
        const std::size_t ampersand = rest.find('&');
        const std::size_t semicolon = ampersand == rest.npos ? rest.npos : rest.find(';', ampersand);
        // Without an ampersand, or without a semicolon after it, nothing is left to resolve. This
        // is the only way out of the loop.
        if (semicolon == rest.npos) return value.append(rest);

        value += rest.substr(0, ampersand);
        // The character goes to the output and never back into rest, so "&amp;lt;" becomes "&lt;"
        // and is not resolved a second time.
        if (const auto character = character_of(rest.substr(ampersand + 1, semicolon - ampersand - 1))) {
            qv_base::append_character(value, *character);
        } else {
            value += rest.substr(ampersand, semicolon + 1 - ampersand);
        }
        rest.remove_prefix(semicolon + 1);
    }
}

// Works on a view, so the text must outlive the parser. The position never passes the end of the
// text; at_end and the substr calls depend on that.
class Parser {
public:
    explicit Parser(std::string_view text) : text_(text) {}

    Result<Node> document() {
        if (const auto skipped = skip_to_tag(); !skipped) return std::unexpected(skipped.error());
        if (at_end()) return std::unexpected(Error{"no root element", 0});
        // Reading stops after the root element, and whatever follows it is not looked at.
        return element(0);
    }

private:
    // To the next "<" of an element's tag, past text, comments, instructions and declarations.
    Result<void> skip_to_tag() {
        while (true) {
            // With no "<" left, find returns npos; min turns that into the end of the text, which
            // at_end recognises.
            position_ = std::min(text_.find('<', position_), text_.size());
            const std::string_view rest = text_.substr(position_);
            std::string_view closing;
            // Comments must be tested before "<!", which they match too. Otherwise "<!-- <x/> -->"
            // would end at the first ">".
            if (rest.starts_with("<!--")) {
                closing = "-->";
            } else if (rest.starts_with("<?")) {
                closing = "?>";
            } else if (rest.starts_with("<!")) {
                closing = ">";
            } else {
                return {};
            }
            // The search starts at the "<" itself, so in "<!-->" the end is found at offset 2 and
            // the comment is complete. A CDATA section counts as ended at its first ">", and what
            // remains of it is skipped as text.
            const std::size_t closed = rest.find(closing);
            // The position has not moved yet, so the error points to where the markup opens.
            if (closed == rest.npos) return std::unexpected(error("unterminated markup"));
            position_ += closed + closing.size();
        }
    }

    // With the position at the "<" of its start tag.
    Result<Node> element(int depth) {
        // Checked before the "<" is consumed, so the error gives the offset of the tag that is too
        // deep.
        if (depth > deepest_element) return std::unexpected(error("xml nesting too deep"));
        ++position_;
        const auto element_name = name();
        if (!element_name) return std::unexpected(element_name.error());
        Node node{.name = std::string(*element_name), .attributes = {}, .children = {}};

        const auto has_content = attributes(node);
        if (!has_content) return std::unexpected(has_content.error());
        if (*has_content) {
            if (const auto read = content(node, depth); !read) return std::unexpected(read.error());
        }
        return node;
    }

    // The rest of a start tag. False when the element ends with it.
    Result<bool> attributes(Node& node) {
        // Each round handles one attribute or ends the tag. No space is required between
        // attributes, so a="1"b='2' gives two.
        while (true) {
            skip_space();
            // Has to come before the text is indexed below.
            if (at_end()) return std::unexpected(error("unterminated tag"));
            if (take('>')) return true;
            if (text_[position_] == '/') {
                // The two characters must be adjacent: "/ >" is an error.
                if (!text_.substr(position_).starts_with("/>")) return std::unexpected(error("expected '/>'"));
                position_ += 2;
                return false;
            }
            const auto attribute = name();
            if (!attribute) return std::unexpected(attribute.error());
            skip_space();
            if (!take('=')) return std::unexpected(error("expected '='"));
            skip_space();
            // At the end of the text a zero character is used instead of reading beyond it. It is
            // no quote, so it leads to the same error.
            const char quote = at_end() ? '\0' : text_[position_];
            if (quote != '"' && quote != '\'') return std::unexpected(error("expected a quote"));
            ++position_;
            // Only the same kind of quote closes the value. The other kind, "<" and ">" may all
            // occur inside it.
            const std::size_t closing = text_.find(quote, position_);
            if (closing == text_.npos) return std::unexpected(error("unterminated attribute"));
            // A repeated name is added again and not refused; attr returns the first.
            node.attributes.emplace_back(*attribute, value_of(text_.substr(position_, closing - position_)));
            position_ = closing + 1;
        }
    }

    // The children and the closing tag.
    Result<void> content(Node& node, int depth) {
        while (true) {
            if (const auto skipped = skip_to_tag(); !skipped) return skipped;
            // Must follow skip_to_tag, which also succeeds when it reaches the end without a tag.
            if (at_end()) return std::unexpected(error("unclosed element"));
            if (text_.substr(position_).starts_with("</")) {
                position_ += 2;
                const auto closed = name();
                if (!closed) return std::unexpected(closed.error());
                skip_space();
                // The name is compared first, so on a mismatch the position stays behind the name:
                // "<a></b>" fails at 6.
                if (*closed != node.name || !take('>')) return std::unexpected(error("mismatched closing tag"));
                return {};
            }
            auto child = element(depth + 1);
            if (!child) return std::unexpected(child.error());
            node.children.push_back(std::move(*child));
        }
    }

    // Returns a view into the text, which callers copy when they store it. An empty name is an
    // error at the place where the name should begin.
    Result<std::string_view> name() {
        const std::size_t start = position_;
        while (!at_end() && is_name_character(text_[position_])) ++position_;
        if (position_ == start) return std::unexpected(error("expected a name"));
        return text_.substr(start, position_ - start);
    }

    void skip_space() {
        while (!at_end() && is_space(text_[position_])) ++position_;
    }

    // Moves only on a match, so after a failure the position still marks the unexpected character
    // for the error.
    bool take(char c) {
        if (at_end() || text_[position_] != c) return false;
        ++position_;
        return true;
    }

    bool at_end() const { return position_ == text_.size(); }
    Error error(std::string_view what) const { return {what, position_}; }

    std::string_view text_;
    std::size_t position_ = 0;
};

}  // namespace

Result<Node> parse(std::span<const std::uint8_t> file) {
    std::string_view text = qv_base::text_of(file);
    constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";
    // The parser never sees the mark, so the offsets in its errors count from the byte after it.
    if (text.starts_with(byte_order_mark)) text.remove_prefix(byte_order_mark.size());
    return Parser(text).document();
}

// The pointer leads into this node and is valid until its attributes change. An attribute with an
// empty value is found, which is different from null.
const std::string* Node::attr(std::string_view attribute) const {
    const auto found = std::ranges::find(attributes, attribute, &std::pair<std::string, std::string>::first);
    return found == attributes.end() ? nullptr : &found->second;
}

std::optional<float> Node::f32(std::string_view attribute) const {
    const std::string* value = attr(attribute);
    return value ? qv_base::parse_f32(qv_base::trim(*value)) : std::nullopt;
}

// Decimal numbers are read as 64 bits and cut to the low 32, so -1 gives 4294967295, which lets
// files write unsigned words as signed ones. Space around the number is ignored.
std::optional<std::uint32_t> Node::u32(std::string_view attribute) const {
    const std::string* value = attr(attribute);
    if (!value) return std::nullopt;
    const std::string_view text = qv_base::trim(*value);
    if (text.starts_with("0x") || text.starts_with("0X")) return qv_base::parse_hex_u32(text.substr(2));
    if (const auto number = qv_base::parse_i64(text)) return static_cast<std::uint32_t>(*number);
    return std::nullopt;
}

// Stricter than u32: the text is passed on untrimmed, and there is no hexadecimal form and no
// wrapping.
std::optional<std::int32_t> Node::i32(std::string_view attribute) const {
    const std::string* value = attr(attribute);
    return value ? qv_base::parse_i32(*value) : std::nullopt;
}

// Only the exact lower-case words count; "True" gives nothing, not false.
std::optional<bool> Node::bool_(std::string_view attribute) const {
    const std::string* value = attr(attribute);
    if (!value || (*value != "true" && *value != "false")) return std::nullopt;
    return *value == "true";
}

// Looks at direct children only. The pointer is valid until the list of children changes.
const Node* Node::child(std::string_view element) const {
    const auto found = std::ranges::find(children, element, &Node::name);
    return found == children.end() ? nullptr : &*found;
}

std::optional<qv_math::M4> Node::matrix4x3() const {
    qv_math::M4 matrix;
    constexpr const char* row_names[] = {"Row0", "Row1", "Row2", "Row3"};
    for (std::size_t i = 0; i < 4; ++i) {
        // Rows are found by name, so their order in the file doesn't matter. One missing row or
        // number means no matrix at all.
        const Node* row = child(row_names[i]);
        if (!row) return std::nullopt;
        const auto x = row->f32("X"), y = row->f32("Y"), z = row->f32("Z");
        if (!x || !y || !z) return std::nullopt;
        // The file has no fourth column, so w stays that of a default matrix: 0, 0, 0 and 1 from
        // top to bottom.
        matrix.rows[i] = {*x, *y, *z, matrix.rows[i].w};
    }
    return matrix;
}

// Includes this node, so a node without children counts 1.
std::size_t Node::count() const {
    std::size_t elements = 0;
    walk([&](const Node&) { ++elements; });
    return elements;
}

// Visits a node before its children, in document order. It recurses as deep as the tree, which
// deepest_element limits for parsed files.
void Node::walk(const std::function<void(const Node&)>& visit) const {
    visit(*this);
    for (const Node& node : children) node.walk(visit);
}

}  // namespace qv_level::xml
