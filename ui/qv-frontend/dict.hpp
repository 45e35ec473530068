#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace qv_frontend {

// The texts that players read, in one language. They are asked for by identifiers such as "TEXT_MAIN_MENU", in any
// case; the file knows only the identifiers' hashes.
class Dict {
public:
    static std::optional<Dict> parse(std::vector<std::uint8_t> file);

    std::optional<std::string_view> get(std::string_view identifier) const;  // lives as long as the dictionary
    std::string text(std::string_view identifier) const;  // shows the identifier itself when there is no text

private:
    std::vector<std::uint8_t> file_;
    std::unordered_map<std::uint32_t, std::size_t> places_;  // in the file, by hash
    std::uint32_t seed_ = 0;                                 // of the hashes
};

namespace dict {

// Where the texts in English, French, German, Spanish or Italian lie.
std::string_view file_of(std::size_t language);

// Bob Jenkins' hash "lookup2" of 1996.
std::uint32_t lookup2(std::span<const std::uint8_t> key, std::uint32_t seed);

}  // namespace dict

}  // namespace qv_frontend
