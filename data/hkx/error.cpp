/*
 * Turns an Error into the French message for the player; a truncation alone shows the offset `at`,
 * and a bad magic shows no detail.
 */
#include "hkx/error.hpp"

#include <fmt/format.h>

namespace hkx {

std::string Error::text() const {
    switch (kind) {
        case Kind::Truncated:
            return fmt::format("tronqué ({} @ {:#x})", detail, at);
        case Kind::BadMagic:
            return "magie invalide";
        case Kind::Unsupported:
            return "non supporté : " + detail;
        case Kind::Corrupt:
            return "corrompu : " + detail;
    }
    return detail;
}

}  // namespace hkx
