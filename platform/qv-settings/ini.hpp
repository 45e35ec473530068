#pragma once

#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace qv_settings {

// One section of a settings text: `[name "label"]` and its `key = value` lines.
struct Section {
    std::string name;
    std::string label;
    std::vector<std::pair<std::string, std::string>> entries;  // in file order, with repeats
};

// A settings text, read line by line. What cannot be read becomes a warning.
struct Ini {
    std::vector<Section> sections;
    std::vector<std::string> warnings;

    static Ini parse(std::string_view text);

    // The entries of all sections of that name that have no label; the last of a key counts.
    std::map<std::string, std::string> section(std::string_view name) const;
};

namespace ini {

// The text without the characters that would end a value or a label early.
std::string quote(std::string_view text);

}  // namespace ini

}  // namespace qv_settings
