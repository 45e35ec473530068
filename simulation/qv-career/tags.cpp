/*
 * Scans loosely written XML in one pass and returns a flat list of tags; nesting is left to the
 * caller, who has the closing marks to go by. Helpers take text off the front of a view, and names
 * and values remain views of the input, which must outlive the tags.
 */
#include "qv-career/tags.hpp"

#include <algorithm>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_career {

using data::Tag;

std::optional<std::string_view> Tag::get(std::string_view attribute) const {
    const auto found = std::ranges::find(attributes, attribute, [](const auto& pair) { return pair.first; });
    if (found == attributes.end()) return std::nullopt;
    return found->second;
}

std::string Tag::text(std::string_view attribute) const {
    return std::string(get(attribute).value_or(""));
}

// Blanks around the number are allowed: " 7 " is 7, while "3x" and 2147483648 are 0.
std::int32_t Tag::integer(std::string_view attribute) const {
    return qv_base::parse_i32(qv_base::trim(get(attribute).value_or(""))).value_or(0);
}

// Takes all that stands in front of the first character that `belongs` refuses.
template <typename Belongs>
static std::string_view take_while(std::string_view& text, Belongs belongs) {
    const auto end = std::ranges::find_if_not(text, belongs);
    const auto length = static_cast<std::size_t>(end - text.begin());
    const std::string_view taken = text.substr(0, length);
    text.remove_prefix(length);
    return taken;
}

static bool is_blank(char letter) {
    return std::string_view(" \t\r\n\v\f").contains(letter);
}

static bool is_name_letter(char letter) {
    const char lower = qv_base::ascii_lower(letter);
    return (lower >= 'a' && lower <= 'z') || (letter >= '0' && letter <= '9') || letter == '_';
}

// name="value" and again; everything else between them is passed over.
static void read_attributes(Tag& tag, std::string_view text) {
    while (!text.empty()) {
        const std::string_view name = take_while(text, is_name_letter);
        if (name.empty()) {
            // Drops one character, without which the loop would never end.
            text.remove_prefix(1);
            continue;
        }
        take_while(text, is_blank);
        // A name without a value is dropped; the scan goes on with what follows it.
        if (!text.starts_with('=')) continue;
        text.remove_prefix(1);
        take_while(text, is_blank);
        if (!text.starts_with('"')) continue;
        text.remove_prefix(1);
        const std::size_t end = text.find('"');
        // An open quote ends the tag's attributes, but those already read are kept.
        if (end == std::string_view::npos) return;
        tag.attributes.emplace_back(name, text.substr(0, end));
        text.remove_prefix(end + 1);
    }
}

// The slashes must go before the attributes are read, or they would end up in the name, as in
// "Car/".
static Tag read_tag(std::string_view text) {
    Tag tag;
    tag.closing = text.starts_with('/');
    tag.self_closing = text.ends_with('/');
    while (text.starts_with('/')) text.remove_prefix(1);
    while (text.ends_with('/')) text.remove_suffix(1);
    take_while(text, is_blank);
    tag.name = take_while(text, [](char letter) { return !is_blank(letter); });
    read_attributes(tag, text);
    return tag;
}

std::vector<Tag> data::tags(std::string_view text) {
    std::vector<Tag> tags;
    for (;;) {
        const std::size_t begin = text.find('<');
        if (begin == std::string_view::npos) return tags;
        text.remove_prefix(begin);

        const bool is_comment = text.starts_with("<!--");
        const std::string_view terminator = is_comment ? "-->" : ">";
        // Starts behind the opening "<!--", so that its own dashes cannot serve as the end of the
        // comment.
        const std::size_t end = text.find(terminator, is_comment ? 4 : 1);
        // A tag or comment that is not closed ends the scan; the tags before it are returned.
        if (end == std::string_view::npos) return tags;
        // A terminator was found behind the '<', so `text[1]` exists. Comments, declarations and
        // processing instructions are skipped.
        if (text[1] != '!' && text[1] != '?') tags.push_back(read_tag(text.substr(1, end - 1)));
        text.remove_prefix(end + terminator.size());
    }
}

}  // namespace qv_career
