/*
 * Splits a settings text into sections of keys and values, and merges sections for lookup. parse
 * keeps file order and repeats, and section settles the repeats afterwards. quote prepares text
 * for writing, so that parse finds the same line and label bounds again.
 */
#include "qv-settings/ini.hpp"

#include <fmt/format.h>

#include "qv-base/text.hpp"

namespace qv_settings {
namespace {

std::string_view without_quotes(std::string_view text) {
    while (text.starts_with('"')) text.remove_prefix(1);
    while (text.ends_with('"')) text.remove_suffix(1);
    return text;
}

Section read_header(std::string_view header) {
    const auto blank = header.find(' ');
    Section section{.name = std::string(qv_base::trim(header.substr(0, blank)))};
    // For `pad "a b"` the first blank parts the name pad from the label a b, so a label may hold
    // blanks but a name may not.
    if (blank != header.npos) section.label = without_quotes(qv_base::trim(header.substr(blank + 1)));
    return section;
}

}  // namespace

Ini Ini::parse(std::string_view text) {
    constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";  // some editors put it in front
    if (text.starts_with(byte_order_mark)) text.remove_prefix(byte_order_mark.size());
    Ini ini;
    int number = 0;
    for (const auto raw_line : qv_base::lines(text)) {
        ++number;
        const auto line = qv_base::trim(raw_line);
        if (line.empty() || line.starts_with('#') || line.starts_with(';')) continue;
        if (line.size() >= 2 && line.starts_with('[') && line.ends_with(']')) {
            ini.sections.push_back(read_header(line.substr(1, line.size() - 2)));
            continue;
        }
        // The first sign splits the line, so `name = a=b` has the value a=b.
        const auto equals = line.find('=');
        if (equals == line.npos) {
            ini.warnings.push_back(fmt::format("line {}: not a section or key", number));
        } else if (ini.sections.empty()) {
            ini.warnings.push_back(fmt::format("line {}: key outside a section", number));
        } else {
            ini.sections.back().entries.emplace_back(qv_base::trim(line.substr(0, equals)),
                                                     qv_base::trim(line.substr(equals + 1)));
        }
    }
    return ini;
}

std::map<std::string, std::string> Ini::section(std::string_view name) const {
    std::map<std::string, std::string> merged;
    for (const auto& section : sections) {
        if (section.name != name || !section.label.empty()) continue;
        // Assigning instead of inserting lets a later line or section win.
        for (const auto& [key, value] : section.entries) merged[key] = value;
    }
    return merged;
}

std::string ini::quote(std::string_view text) {
    std::string quoted(text);
    for (auto& letter : quoted) {
        // One character replaces one, so `a"b` is written as `a'b` and stays that way when read
        // back.
        if (letter == '\n' || letter == '\r' || letter == '"') letter = '\'';
    }
    return quoted;
}

}  // namespace qv_settings
