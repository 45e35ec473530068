#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace hkx {

// Why a packfile, or an object in it, could not be read.
struct Error {
    enum class Kind {
        Truncated,    // the data ends inside what `detail` names, at byte `at`
        BadMagic,     // not a packfile at all
        Unsupported,  // a packfile for another machine or of another version
        Corrupt,
    };

    Kind kind;
    std::string detail = {};
    std::uint64_t at = 0;

    static Error truncated(std::string_view what, std::uint64_t at) { return {Kind::Truncated, std::string(what), at}; }
    static Error unsupported(std::string detail) { return {Kind::Unsupported, std::move(detail)}; }
    static Error corrupt(std::string detail) { return {Kind::Corrupt, std::move(detail)}; }

    // What the player is shown, in French: "tronqué (en-tête @ 0x0)".
    std::string text() const;

    friend bool operator==(const Error&, const Error&) = default;
};

}  // namespace hkx
