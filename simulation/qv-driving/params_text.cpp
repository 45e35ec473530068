#include "qv-driving/params_text.hpp"

#include <algorithm>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_driving {

namespace {

// "003;EngineBrakingVsSpeed" has the order number "003;".
std::string_view without_order(std::string_view name) {
    const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    const bool ordered = name.size() >= 4 && std::all_of(name.begin(), name.begin() + 3, is_digit) && name[3] == ';';
    return ordered ? name.substr(4) : name;
}

// "/Vehicles/Config/<car>/Suspension/FrontAxle:" names the group "Suspension/FrontAxle".
std::string_view group_of(std::string_view path) {
    if (path.ends_with(':')) path.remove_suffix(1);
    const auto slash = path.find('/');
    return slash == path.npos ? "" : path.substr(slash + 1);
}

}  // namespace

std::string_view params_text::value_of(std::string_view text) {
    if (const auto range = text.find(" ("); range != text.npos) return text.substr(0, range);
    while (text.ends_with(';')) text.remove_suffix(1);
    return text;
}

std::optional<float> params_text::number(std::string_view value) {
    if (value == "true") return 1.0f;
    if (value == "false") return 0.0f;
    return qv_base::parse_f32(value);
}

std::optional<TextParams> TextParams::parse(std::string_view text) {
    if (!text.starts_with("!directory: /Vehicles/Config")) return {};

    constexpr std::string_view folder = "/Vehicles/Config/";
    TextParams params;
    std::vector<Entry>* group = &params.groups_[""];
    for (std::string_view line : qv_base::lines(text)) {
        if (line.starts_with(folder)) {
            group = &params.groups_[std::string(group_of(line.substr(folder.size())))];
        } else if (line.starts_with('\t')) {
            // 'A name' = 1; or, without blanks, Name = 1;
            const bool quoted = line.starts_with("\t'");
            const std::string_view equals = quoted ? "' = " : " = ";
            line.remove_prefix(quoted ? 2 : 1);
            const auto end = line.find(equals);
            if (end != line.npos)
                group->emplace_back(line.substr(0, end), params_text::value_of(line.substr(end + equals.size())));
        }
    }
    return params;
}

std::optional<std::string_view> TextParams::find(std::string_view group, std::string_view key) const {
    const auto entries = groups_.find(group);
    if (entries == groups_.end()) return {};
    const bool any_order = without_order(key) == key;
    for (const auto& [name, value] : entries->second) {
        if ((any_order ? without_order(name) : name) == key) return value;
    }
    return {};
}

std::optional<float> TextParams::float_(std::string_view group, std::string_view key) const {
    const auto value = find(group, key);
    return value ? params_text::number(*value) : std::nullopt;
}

std::optional<std::vector<float>> TextParams::array(std::string_view group, std::string_view key) const {
    const auto value = find(group, key);
    if (!value) return {};
    std::string_view list = qv_base::trim(*value);
    if (list.size() < 2 || !list.starts_with('[') || !list.ends_with(']')) return {};
    list = list.substr(1, list.size() - 2);

    std::vector<float> numbers;
    for (const std::string_view word : qv_base::words(list)) {
        const auto parsed = qv_base::parse_f32(word);
        if (!parsed) return {};
        numbers.push_back(*parsed);
    }
    return numbers;
}

std::optional<qv_math::V3> TextParams::vec3(std::string_view group, std::string_view key) const {
    const std::string name(key);
    const auto x = float_(group, name + ".x");
    const auto y = float_(group, name + ".y");
    const auto z = float_(group, name + ".z");
    if (!x || !y || !z) return {};
    return qv_math::V3{*x, *y, *z};
}

std::optional<std::array<float, qv_vehicle::surface_count>> TextParams::materials(std::string_view key) const {
    std::array<float, qv_vehicle::surface_count> values{};
    for (int surface = 0; surface < qv_vehicle::surface_count; ++surface) {
        const auto value =
            float_("HandlingModifiers/SurfaceMaterials/" + qv_vehicle::params::surface_section(surface), key);
        if (!value) return {};
        values[static_cast<std::size_t>(surface)] = *value;
    }
    return values;
}

}  // namespace qv_driving
