#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-display/adapter.hpp"
#include "qv-display/rate.hpp"
#include "qv-settings/pads.hpp"

namespace qv_settings {

enum class TouchMode : std::uint8_t { Auto, On, Off };

struct Touch {
    TouchMode mode = TouchMode::Auto;
    float scale = 1.0f;    // 0.5 to 2
    float opacity = 0.6f;  // 0.1 to 1
    bool left_handed = false;
    bool haptics = false;

    bool operator==(const Touch&) const = default;
};

// What the player has set up. It has nothing to do with the game's own configuration file.
struct Settings {
    qv_display::RateSetting rate;
    qv_display::Pref adapter;
    std::uint32_t width = 1280, height = 720;  // 0 by 0: the window's own size
    bool fullscreen = false;
    std::vector<std::pair<std::string, Profile>> profiles;  // by PadInfo::key
    Touch touch;
    bool limiter = false;  // of the sound output

    bool operator==(const Settings&) const = default;

    struct Read;
    static Read parse(std::string_view text);  // what cannot be read keeps its default, and a warning says so
    std::string to_text() const;

    const Profile* profile(std::string_view pad_key) const;       // null when the pad has none of its own
    const Profile& bindings_for(std::string_view pad_key) const;  // the standard profile when it has none
    void set_profile(std::string_view pad_key, Profile profile);
    void clear_profile(std::string_view pad_key);
};

struct Settings::Read {
    Settings settings;
    std::vector<std::string> warnings;
};

namespace model {

std::string rate_name(const qv_display::RateSetting& rate);
std::string adapter_name(const qv_display::Pref& adapter);

}  // namespace model

}  // namespace qv_settings
