/*
 * Finds files of the resident archive by hash: read() turns a name into a number with hash_of()
 * and fetches what the archive lists under it, or gives nothing.
 */
#include "qv-frontend/source.hpp"

#include <fmt/format.h>

#include "qv-base/numbers.hpp"
#include "qv-level/description.hpp"
#include "qv-level/names.hpp"

namespace qv_frontend {

// The hash under which the archive lists the file; nothing for a nameless file without eight digits.
static std::optional<std::uint32_t> hash_of(std::string_view name) {
    constexpr std::string_view nameless = "_unnamed/";
    constexpr std::size_t digits = 8;
    if (!name.starts_with(nameless)) return qv_level::names::hash(name);
    name.remove_prefix(nameless.size());
    // "_unnamed/48533c4e.gfx" gives 0x48533C4E: just the eight characters behind the prefix are
    // parsed, so the extension plays no part.
    return name.size() < digits ? std::nullopt : qv_base::parse_hex_u32(name.substr(0, digits));
}

std::optional<std::vector<std::uint8_t>> ResidentSource::read(std::string_view name) const {
    const auto hash = hash_of(name);
    return hash ? qv_level::description::fetch(archive_, *hash) : std::nullopt;
}

std::string fault_of(std::string_view name, std::string_view what) {
    return fmt::format("{}: {}", name, what);
}
std::string in_resident(std::string_view fault) {
    return fmt::format("data/resident.ark: {}", fault);
}

}  // namespace qv_frontend
