/*
 * Writes a tree of elements as indented XML text, each element before its children, and formats
 * numbers and flags for use as attribute values.
 */
#include "writers/xml.hpp"

#include <charconv>
#include <string_view>

namespace demo::xml {

namespace {

// Enough for values between double quotes, where > and ' may stand as they are. Element and
// attribute names don't pass through here and must already be valid.
std::string escaped(std::string_view text) {
    std::string result;
    for (const char c : text) {
        switch (c) {
            case '&':
                result += "&amp;";
                break;
            case '<':
                result += "&lt;";
                break;
            case '"':
                result += "&quot;";
                break;
            default:
                result += c;
        }
    }
    return result;
}

void append(const XmlElement& element, const std::string& indent, std::string& text) {
    text += indent + "<" + element.name;
    for (const auto& [name, value] : element.attributes) text += " " + name + "=\"" + escaped(value) + "\"";
    if (element.children.empty()) {
        text += "/>\n";
        return;
    }
    text += ">\n";
    for (const XmlElement& child : element.children) append(child, indent + "  ", text);
    text += indent + "</" + element.name + ">\n";
}

}  // namespace

Bytes write(const XmlElement& root) {
    std::string text = "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n";
    append(root, "", text);
    return to_bytes(text);
}

// Gives the shortest digits that read back as the same float, whatever the locale: 0.1f becomes
// 0.1.
std::string number(float value) {
    char digits[32];
    // to_chars adds no final zero, so the end pointer bounds the string.
    return {digits, std::to_chars(digits, digits + sizeof digits, value).ptr};
}

std::string flag(bool value) {
    return value ? "true" : "false";
}

}  // namespace demo::xml
