#pragma once

#include <string>
#include <string_view>

namespace qv_base {

// An XML text without its comments; one that is never closed takes the rest of the text with it. Some of the game's
// files have comments that XML would not allow, so they go before anything else is read.
inline std::string without_xml_comments(std::string_view text) {
    constexpr std::string_view opening = "<!--", closing = "-->";
    std::string kept;
    while (true) {
        const std::size_t start = text.find(opening);
        kept += text.substr(0, start);
        if (start == text.npos) return kept;
        const std::size_t end = text.find(closing, start + opening.size());
        if (end == text.npos) return kept;
        text.remove_prefix(end + closing.size());
    }
}

}  // namespace qv_base
