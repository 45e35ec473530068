/*
 * Turns a settings text into a Settings value and back, and keeps the profiles of the pads. parse
 * splits the text with Ini, reads the unlabelled sections by key and hands each labelled pad
 * section to Profile. to_text writes the same sections, so a key or spelling changed in one
 * direction must change in the other.
 */
#include "qv-settings/model.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-settings/ini.hpp"

namespace qv_settings {
namespace {

// Written by to_text and compared by parse. A file with a higher number is still read, but with a
// warning.
constexpr std::uint32_t file_format = 1;
// Kept in the order of TouchMode, because position and enum value are converted into each other:
// "off" at index 2 is TouchMode::Off.
constexpr std::array<std::string_view, 3> touch_modes{"auto", "on", "off"};

using Entries = std::map<std::string, std::string>;

// Only the two spellings that fmt writes for a bool count.
std::optional<bool> parse_switch(std::string_view text) {
    if (text == "true") return true;
    if (text == "false") return false;
    return {};
}

template <class T>
bool assign(T& target, const std::optional<T>& value) {
    // Without a value the target stays as it was, and the false result makes Settings::parse warn.
    if (value) target = *value;
    return value.has_value();
}

// Whether the value could be read; unknown keys are nobody's business.
bool read_display_entry(Settings& settings, std::string_view key, std::string_view value) {
    if (key == "fullscreen") return assign(settings.fullscreen, parse_switch(value));
    if (key == "width") return assign(settings.width, qv_base::parse_u32(value));
    if (key == "height") return assign(settings.height, qv_base::parse_u32(value));
    // This wish has no failure to report, so the line runs on to the final true.
    if (key == "adapter") settings.adapter = qv_display::Pref::parse(value);
    if (key == "rate") {
        const auto rate = qv_display::RateSetting::parse(value);
        if (!rate) return false;
        settings.rate = *rate;
    }
    return true;
}

// An absent key gives an empty view. Otherwise the view points into the map, so callers that pass
// a temporary map must use the result within the same expression.
std::string_view value_of(const Entries& entries, const std::string& key) {
    const auto found = entries.find(key);
    return found == entries.end() ? std::string_view() : found->second;
}

float number_within(std::string_view text, float lowest, float highest, float otherwise) {
    const auto number = qv_base::parse_f32(text);
    // The finite test comes first because clamp would let NaN through. A scale of 3 becomes 2,
    // while a NaN gives `otherwise`.
    return number && std::isfinite(*number) ? std::clamp(*number, lowest, highest) : otherwise;
}

Touch read_touch(const Entries& entries) {
    Touch touch;
    const auto mode = std::ranges::find(touch_modes, value_of(entries, "mode"));
    if (mode != touch_modes.end()) touch.mode = static_cast<TouchMode>(mode - touch_modes.begin());
    touch.scale = number_within(value_of(entries, "scale"), 0.5f, 2.0f, touch.scale);
    touch.opacity = number_within(value_of(entries, "opacity"), 0.1f, 1.0f, touch.opacity);
    touch.left_handed = value_of(entries, "left_handed") == "true";
    touch.haptics = value_of(entries, "haptics") == "true";
    return touch;
}

}  // namespace

Settings::Read Settings::parse(std::string_view text) {
    auto ini = Ini::parse(text);
    Read read{.warnings = std::move(ini.warnings)};
    auto& [settings, warnings] = read;

    if (qv_base::parse_u32(value_of(ini.section("meta"), "format")).value_or(0) > file_format) {
        warnings.push_back("file written by a newer version, unknown keys are dropped on save");
    }
    for (const auto& [key, value] : ini.section("display")) {
        if (!read_display_entry(settings, key, value)) {
            warnings.push_back(fmt::format("[display] {} = {}: ignored", key, value));
        }
    }
    settings.touch = read_touch(ini.section("touch"));
    settings.limiter = value_of(ini.section("audio"), "limiter") == "true";

    // The raw list is needed here because Ini::section leaves out labelled sections. When a label
    // repeats, the later section replaces the whole earlier profile; their bindings are not
    // merged.
    for (const auto& section : ini.sections) {
        if (section.name != "pad" || section.label.empty()) continue;
        auto [profile, profile_warnings] = Profile::from_pairs(section.entries);
        for (const auto& warning : profile_warnings) {
            warnings.push_back(fmt::format("[pad {}] {}", section.label, warning));
        }
        settings.set_profile(section.label, std::move(profile));
    }
    return read;
}

std::string Settings::to_text() const {
    // Arguments fill the placeholders by position, so a new line in the text needs its argument at
    // the same place.
    auto text = fmt::format(
        "# Quorzen port settings. Independent of the original config_qv.cfg and of the .sav profiles.\n"
        "[meta]\n"
        "format = {}\n"
        "\n"
        "[display]\n"
        "fullscreen = {}\n"
        "width = {}\n"
        "height = {}\n"
        "rate = {}\n"
        "adapter = {}\n"
        "\n"
        "[touch]\n"
        "mode = {}\n"
        "scale = {}\n"
        "opacity = {}\n"
        "left_handed = {}\n"
        "haptics = {}\n",
        file_format, fullscreen, width, height, model::rate_name(rate), model::adapter_name(adapter),
        touch_modes[std::to_underlying(touch.mode)], qv_base::shortest(touch.scale), qv_base::shortest(touch.opacity),
        touch.left_handed, touch.haptics);
    // Left out when off, which parse reads as off again.
    if (limiter) text += "\n[audio]\nlimiter = true\n";
    for (const auto& [key, profile] : profiles) {
        text += fmt::format("\n[pad \"{}\"]\n{}", ini::quote(key), profile.to_text());
    }
    return text;
}

// The pointer leads into `profiles`, so it holds only until set_profile or clear_profile changes
// the list.
const Profile* Settings::profile(std::string_view pad_key) const {
    const auto found = std::ranges::find(profiles, pad_key, [](const auto& entry) { return entry.first; });
    return found == profiles.end() ? nullptr : &found->second;
}

const Profile& Settings::bindings_for(std::string_view pad_key) const {
    const auto* own = profile(pad_key);
    return own ? *own : Profile::default_standard();
}

// Clearing first keeps one profile per pad. The new one goes to the end, so replacing a profile
// can change the order in the file and the result of comparing two Settings.
void Settings::set_profile(std::string_view pad_key, Profile profile) {
    clear_profile(pad_key);
    profiles.emplace_back(pad_key, std::move(profile));
}

void Settings::clear_profile(std::string_view pad_key) {
    std::erase_if(profiles, [&](const auto& entry) { return entry.first == pad_key; });
}

// These words are saved as the rate and come back through RateSetting::parse, so both must agree
// on them.
std::string model::rate_name(const qv_display::RateSetting& rate) {
    using qv_display::RateSetting;
    if (const auto* hz = std::get_if<RateSetting::Hz>(&rate.wish)) return qv_base::shortest(hz->value);
    if (std::holds_alternative<RateSetting::Match>(rate.wish)) return "match";
    return std::holds_alternative<RateSetting::Uncapped>(rate.wish) ? "uncapped" : "original";
}

std::string model::adapter_name(const qv_display::Pref& adapter) {
    using qv_display::Pref;
    if (const auto* name = std::get_if<Pref::Name>(&adapter.wish)) return name->text;
    if (const auto* index = std::get_if<Pref::Index>(&adapter.wish)) return std::to_string(index->index);
    return "auto";
}

}  // namespace qv_settings
