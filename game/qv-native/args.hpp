#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "qv-sandbox/options.hpp"
#include "qv-settings/pads.hpp"

// The options that steer a race, a menu or a run without a window.
namespace qv_native::sandbox {

struct PictureSize {
    std::uint32_t width = 1280, height = 720;
    bool operator==(const PictureSize&) const = default;
};

struct OrbitCamera {
    float yaw = 30;  // degrees
    float distance = 60, height = 20;
    bool operator==(const OrbitCamera&) const = default;
};

struct Args {
    std::optional<std::filesystem::path> game_dir, menu_shots, out, replay, camtrace;
    std::optional<std::string> level, car, camera, powerplay, menu_keys, menu_outcome, fe_layer, fe_camera, script;
    std::optional<std::uint64_t> slot, ai, pp_at, ticks;
    std::optional<std::uint32_t> laps, view, fe_frame, png, every, from, music_track;
    std::optional<char32_t> subtrack;
    std::optional<PictureSize> size;
    std::optional<OrbitCamera> pp_cam;
    std::optional<float> audio_test;  // s
    bool flying_start = false, intro = false, hud = false, pp_race = false, menu = false, pad_debug = false,
         audio_limiter = false;

    // Takes one option by its whole name, "--level". The supplier is asked for the value if the option has one; its
    // error comes back. False for an option that is not known here. A failed option changes nothing.
    using Value = std::function<std::expected<std::string, std::string>()>;
    std::expected<bool, std::string> take(std::string_view name, const Value& value);

    qv_sandbox::Options options() const;

    // The window begins with the menus unless a race is asked for.
    bool opens_menus() const { return menu || !(level || ai); }
};

// For --help: a line for each option that players need, and the names of the others.
std::string describe_player_options();
std::string name_other_options();

// The language that QV_LANG asks for, as the game's text files are counted: English, French, German, Spanish, Italian.
std::size_t language(const std::optional<std::string>& qv_lang);

// "down,down,enter" as menu keys.
std::expected<std::vector<qv_settings::Key>, std::string> menu_key_list(std::string_view text);

// Which remains of power plays a race begins with, as QV_REST says: "0" none, "1" all that leave the racing line free,
// "all" really all, and any other text those of the power plays whose name contains it.
std::optional<qv_sandbox::RestFilter> rest_filter(std::string_view level, const std::optional<std::string>& qv_rest);

}  // namespace qv_native::sandbox
