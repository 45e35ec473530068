/*
 * Turns the crash text into a table of numbers that value() looks up by section and key, and
 * refuses the whole text rather than keep a part of it.
 */
#include "qv-driving/crash_params.hpp"

#include "qv-assets/params_table.hpp"

namespace qv_driving {

std::optional<CrashText> CrashText::parse(std::string_view text) {
    constexpr std::string_view folder = "Vehicles/CrashState/Config/Generic/";
    if (!text.contains(folder)) return {};
    const auto params = qv_assets::params::parse(text, qv_assets::params::Reading::AsMeant);
    if (params.skipped + params.empty_values + params.bad_values + params.lex_errors > 0) return {};

    CrashText result;
    for (const auto& entry : params.entries) {
        // Entries of other folders are passed over before their values are looked at, so they need
        // not be numbers.
        if (!entry.dir.view().starts_with(folder)) continue;
        const auto number = qv_assets::params::number(entry.value);
        if (!number) return {};
        // The section is what follows the folder: ".../Generic/Foo" is asked for as "Foo". A
        // repeated key keeps its last value.
        result.values_[{std::string(entry.dir.view().substr(folder.size())), entry.name}] = *number;
    }
    return result;
}

std::optional<float> CrashText::value(std::string_view section, std::string_view key) const {
    const auto found = values_.find({std::string(section), std::string(key)});
    return found == values_.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace qv_driving
