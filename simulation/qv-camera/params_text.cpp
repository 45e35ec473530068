/*
 * Reads tuning texts into groups of typed entries and looks values up in them. parse goes line by
 * line and hands indented lines to read_entry, which tidies name and value and lets parse_value
 * choose the type. The lookups of Group never convert between kinds, except that whole numbers
 * also count as decimal ones.
 */
#include "qv-camera/params_text.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_camera {

// The pointer leads into `entries` and is good only as long as those do not change.
const Value* Group::get(std::string_view key) const {
    const auto found = std::ranges::find(entries, key, &std::pair<std::string, Value>::first);
    return found == entries.end() ? nullptr : &found->second;
}

float Group::number(std::string_view key) const {
    const Value* value = get(key);
    return value ? params_text::number(*value).value_or(0) : 0;
}

// Only the words true and false become flags: an entry of 1 is a whole number and reads as false
// here.
bool Group::flag(std::string_view key) const {
    const Value* value = get(key);
    const auto* set = value ? std::get_if<bool>(value) : nullptr;
    return set && *set;
}

const std::string* Group::text(std::string_view key) const {
    const Value* value = get(key);
    return value ? std::get_if<std::string>(value) : nullptr;
}

namespace params_text {

std::optional<float> number(const Value& value) {
    if (const auto* decimal = std::get_if<double>(&value)) return static_cast<float>(*decimal);
    if (const auto* whole = std::get_if<std::int64_t>(&value)) return static_cast<float>(*whole);
    return std::nullopt;
}

namespace {

std::string_view without_quotes(std::string_view text) {
    while (text.starts_with('\'')) text.remove_prefix(1);
    while (text.ends_with('\'')) text.remove_suffix(1);
    return text;
}

// "01; Range Min" is shown as "Range Min". Only a digit begins such a place in an editor's list.
std::string_view without_order(std::string_view name) {
    const auto semicolon = name.find(';');
    // A key such as "zb; Use Friendly Name" begins with a letter and keeps its prefix, so it must
    // be looked up in full.
    if (name.empty() || name.front() < '0' || name.front() > '9' || semicolon == name.npos) return name;
    name.remove_prefix(semicolon + 1);
    if (name.starts_with(' ')) name.remove_prefix(1);
    return name;
}

std::string_view without_range(std::string_view value) {
    if (!value.ends_with(')')) return value;
    // Without a " (" rfind gives npos, and the whole value stays.
    return value.substr(0, value.rfind(" ("));
}

// Semicolons go first, because without_range looks for a bracket at the very end. Likewise quotes
// go before the order number, whose digit must stand in front. The first " = " divides the line;
// later ones belong to the value.
void read_entry(std::string_view line, Group& group) {
    while (line.ends_with(';')) line.remove_suffix(1);
    constexpr std::string_view equals = " = ";
    const auto place = line.find(equals);
    if (place == line.npos) return;
    const std::string_view name = without_order(without_quotes(line.substr(0, place)));
    group.entries.emplace_back(name, parse_value(without_range(line.substr(place + equals.size()))));
}

}  // namespace

std::vector<Group> parse(std::string_view text) {
    std::vector<Group> groups;
    for (std::string_view line : qv_base::split(text, '\n')) {
        while (line.ends_with('\r')) line.remove_suffix(1);
        if (line.starts_with('\t')) {
            // Entries before the first group are dropped. Groups of the same name are not merged.
            if (!groups.empty()) read_entry(line.substr(1), groups.back());
        } else if (line.ends_with(':') && !line.starts_with('!')) {
            groups.push_back({std::string(line.substr(0, line.size() - 1))});
        }
    }
    return groups;
}

Value parse_value(std::string_view text) {
    text = qv_base::trim(text);
    if (text == "false") return false;
    if (text == "true") return true;
    if (text.size() >= 2 && text.front() == '[' && text.back() == ']') {
        std::vector<float> list;
        for (const std::string_view word : qv_base::words(text.substr(1, text.size() - 2))) {
            // A word that is no finite number is left out, and those after it move up.
            if (const auto number = qv_base::parse_f32(word); number && std::isfinite(*number)) list.push_back(*number);
        }
        return list;
    }
    // Whole numbers are tried before decimal ones, so that "5" is kept as an int64 and not as a
    // double.
    if (const auto whole = qv_base::parse_i64(text)) return *whole;
    // "3.40282347e+38", the largest float, is a number: rounding has only put it a little too high. "nan" is a text.
    if (const auto number = qv_base::parse_f32(text); number && std::isfinite(*number))
        return *qv_base::parse_f64(text);
    // Quotes fall only here, after the other kinds were tried: 'true' in quotes becomes a text,
    // not a flag.
    return std::string(without_quotes(text));
}

}  // namespace params_text
}  // namespace qv_camera
