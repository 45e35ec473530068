/*
 * Turns an archive entry into a table and takes numbers, colours and texts from it. Colours go
 * through `number` channel by channel, so they follow its rule on what counts as a number.
 */
#include "qv-world/tuning.hpp"

#include <algorithm>
#include <string>
#include <variant>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_world {

std::optional<tuning::Table> tuning::read(const std::optional<std::vector<std::uint8_t>>& entry) {
    // A missing entry is passed on as no table; bytes that are there are repaired as UTF-8 before
    // parsing.
    if (!entry) return std::nullopt;
    // As the game reads them: a value that it passes over is not part of its picture.
    return Table(qv_assets::params::parse(
        qv_base::repair_utf8({reinterpret_cast<const char*>(entry->data()), entry->size()})));
}

std::optional<float> tuning::number(const Table& table, std::string_view group, std::string_view key) {
    const auto* entry = table.find(group, key);
    // A bool is turned away before the conversion, so it reads like a missing value.
    if (!entry || std::holds_alternative<bool>(entry->value)) return std::nullopt;
    return qv_assets::params::number(entry->value);
}

std::uint32_t tuning::repetitions(float number) {
    constexpr std::uint32_t most = 64;
    return std::min(qv_base::to_int<std::uint32_t>(number), most);
}

Rgb tuning::colour(const Table& table, std::string_view group, std::string_view key) {
    Rgb colour = {};
    for (std::size_t i = 0; i < colour.size(); ++i) {
        const char channel = "rgb"[i];
        // The underscore form wins when both exist. Each channel looks for itself, so one colour
        // may mix both forms.
        auto value = number(table, group, std::string(key) + "_" + channel);
        if (!value) value = number(table, group, std::string(key) + channel);
        colour[i] = value.value_or(0);
    }
    return colour;
}

std::string_view tuning::text(const Table& table, std::string_view group, std::string_view key) {
    return table.text(group, key).value_or("");
}

}  // namespace qv_world
