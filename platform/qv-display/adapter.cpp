/*
 * Picks one adapter from a list and writes a line on why. `select` first tries the user's wish
 * through `find_wished`; if that gives no index, `best` takes the lowest rank among the adapters
 * that can present. Ranks and reasons both use `effective_kind`, so a software renderer does not
 * pass for a discrete GPU. Notes on what went wrong are gathered on the way and put before the
 * final reason.
 */
#include "qv-display/adapter.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "qv-base/debug.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_display {
namespace {

// Goes through the list once and keeps the accepted adapter of lowest rank. The strict comparison
// leaves the earlier one in place on a tie. Nothing is returned when none is accepted.
template <class Accept>
std::optional<std::size_t> best(std::span<const AdapterDesc> adapters, Accept accept) {
    std::optional<std::size_t> chosen;
    for (std::size_t i = 0; i < adapters.size(); ++i) {
        if (accept(adapters[i]) && (!chosen || adapters[i].rank() < adapters[*chosen].rank())) chosen = i;
    }
    return chosen;
}

bool is_compatible(const AdapterDesc& adapter) {
    return adapter.compatible;
}

// The adapter that the user's wish names, or words on why there is none.
struct Wished {
    // When this is set, `note` is empty. With neither set, the user had no wish.
    std::optional<std::size_t> index;
    // Ends in a comma and a space, because the report puts more words directly after it.
    std::string note;
};

Wished find_wished(std::span<const AdapterDesc> adapters, const Pref& preference) {
    if (const auto* wish = std::get_if<Pref::Index>(&preference.wish)) {
        // The range is checked before the index is used on the list. An index names one exact
        // entry, so rank plays no part.
        if (wish->index >= adapters.size()) return {{}, fmt::format("override index {} out of range, ", wish->index)};
        if (adapters[wish->index].compatible) return {wish->index, {}};
        return {{}, fmt::format("override [{}] cannot present to the surface, ", wish->index)};
    }
    if (const auto* wish = std::get_if<Pref::Name>(&preference.wish)) {
        const auto wanted = qv_base::ascii_lower(wish->text);
        // Several adapters can contain the text, such as one card listed under two interfaces. The
        // rank decides between them.
        const auto index = best(adapters, [&](const AdapterDesc& adapter) {
            return adapter.compatible && qv_base::ascii_lower(adapter.name).contains(wanted);
        });
        if (index) return {index, {}};
        return {{}, fmt::format("override {} matches no surface-compatible adapter, ", qv_base::debug(wish->text))};
    }
    return {};
}

std::string reason_for(std::span<const AdapterDesc> adapters, const AdapterDesc& chosen) {
    switch (chosen.effective_kind()) {
        case Kind::Discrete: {
            const auto integrated = std::ranges::find_if(adapters, [&](const AdapterDesc& adapter) {
                // The same name is passed over, so that a card is not said to be preferred over
                // another listing of itself.
                return adapter.effective_kind() == Kind::Integrated && adapter.name != chosen.name;
            });
            if (integrated == adapters.end()) return "discrete GPU preferred";
            return "hybrid system, discrete GPU preferred over integrated " + integrated->name;
        }
        case Kind::Integrated:
            return "best available is an integrated GPU";
        default:
            return fmt::format("best available is {}", name_of(chosen.effective_kind()));
    }
}

}  // namespace

Kind AdapterDesc::effective_kind() const {
    const auto lower = qv_base::ascii_lower(name);
    // The name is lowered before the search, so entries here must be in lower case.
    for (const auto* software : {"llvmpipe", "softpipe", "swiftshader", "microsoft basic render"}) {
        if (lower.contains(software)) return Kind::Cpu;
    }
    return kind;
}

// Pairs compare by kind first and by interface only on a tie: a discrete card on Gl, (0, 4), beats
// an integrated one on Metal, (1, 0).
std::pair<int, int> AdapterDesc::rank() const {
    // Both arrays are indexed by the enum's value and must follow its order. `Cpu` gets 4 and
    // `Other` 3, so software comes last.
    static constexpr std::array kind_ranks{0, 1, 2, 4, 3};
    static constexpr std::array api_ranks{2, 1, 0, 4, 3, 5};
    return {kind_ranks[std::to_underlying(effective_kind())], api_ranks[std::to_underlying(api)]};
}

std::string AdapterDesc::line() const {
    return fmt::format("{} (vendor {:#06x}, {}, {}, driver {}, surface {})", name, vendor, name_of(effective_kind()),
                       name_of(api), qv_base::debug(driver), compatible ? "ok" : "rejected");
}

std::string_view name_of(Kind kind) {
    static constexpr std::array<std::string_view, 5> names{"Discrete", "Integrated", "Virtual", "Cpu", "Other"};
    return names[std::to_underlying(kind)];
}

std::string_view name_of(Api api) {
    static constexpr std::array<std::string_view, 6> names{"Vulkan", "Dx12", "Metal", "Gl", "WebGpu", "Other"};
    return names[std::to_underlying(api)];
}

std::string_view name_of(SelectError error) {
    return error == SelectError::Empty ? "Empty" : "NoneCompatible";
}

std::vector<std::string> listing(std::span<const AdapterDesc> adapters) {
    std::vector<std::string> lines;
    // The size before the push is the index of the adapter being written.
    for (const auto& adapter : adapters) lines.push_back(fmt::format("[{}] {}", lines.size(), adapter.line()));
    return lines;
}

Pref Pref::parse(std::string_view text) {
    const auto wish = qv_base::trim(text);
    if (wish.empty() || qv_base::equal_ignoring_case(wish, "auto")) return {Auto{}};
    // Text that reads as a number is an index, so a name made only of digits cannot be asked for.
    // A number too large for 64 bits becomes a name.
    if (const auto index = qv_base::parse_u64(wish)) return {Index{*index}};
    return {Name{std::string(wish)}};
}

Pref Pref::from_sources(const std::optional<std::string>& first, const std::optional<std::string>& second) {
    // A first source that is present wins even when it is empty: it then means `Auto`, and the
    // second is not looked at.
    if (first) return parse(*first);
    if (second) return parse(*second);
    return {};
}

std::string debug(const Pref& preference) {
    if (const auto* name = std::get_if<Pref::Name>(&preference.wish)) {
        return fmt::format("Name({})", qv_base::debug(name->text));
    }
    if (const auto* index = std::get_if<Pref::Index>(&preference.wish)) return fmt::format("Index({})", index->index);
    return "Auto";
}

std::expected<Selection, SelectError> select(std::span<const AdapterDesc> adapters, const Pref& preference) {
    if (adapters.empty()) return std::unexpected(SelectError::Empty);

    auto [wished, note] = find_wished(adapters, preference);
    if (wished) {
        return Selection{*wished, fmt::format("adapter [{}] {}: selected by override {}", *wished,
                                              adapters[*wished].line(), debug(preference))};
    }

    const auto chosen = best(adapters, is_compatible);
    if (!chosen) return std::unexpected(SelectError::NoneCompatible);
    const auto overall = best(adapters, [](const AdapterDesc&) { return true; });
    // `best` keeps the first of equals in both searches, so the two differ only if the overall
    // best cannot present.
    if (overall != chosen) {
        note += fmt::format("[{}] {} cannot present to the surface, falling back, ", *overall, adapters[*overall].name);
    }
    return Selection{*chosen, fmt::format("adapter [{}] {}: {}{}", *chosen, adapters[*chosen].line(), note,
                                          reason_for(adapters, adapters[*chosen]))};
}

}  // namespace qv_display
