#include "qv-driving/crash_params.hpp"

#include "qv-base/text.hpp"
#include "qv-driving/params_text.hpp"

namespace qv_driving {

namespace {

std::string_view unquoted(std::string_view name) {
    while (name.starts_with('\'')) name.remove_prefix(1);
    while (name.ends_with('\'')) name.remove_suffix(1);
    return name;
}

}  // namespace

std::optional<CrashText> CrashText::parse(std::string_view text) {
    constexpr std::string_view folder = "/Vehicles/CrashState/Config/Generic/";
    if (!text.contains(folder)) return {};

    CrashText result;
    std::string_view section;
    for (std::string_view line : qv_base::lines(text)) {
        if (line.starts_with(folder)) {
            section = line.substr(folder.size());
            while (section.ends_with(':')) section.remove_suffix(1);
        } else if (line.starts_with('\t')) {
            constexpr std::string_view equals = " = ";
            const auto end = line.find(equals);
            if (end == line.npos) return {};
            const auto number = params_text::number(params_text::value_of(line.substr(end + equals.size())));
            if (!number) return {};
            result.values_[{std::string(section), std::string(unquoted(line.substr(1, end - 1)))}] = *number;
        }
    }
    return result;
}

std::optional<float> CrashText::value(std::string_view section, std::string_view key) const {
    const auto found = values_.find({std::string(section), std::string(key)});
    return found == values_.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace qv_driving
