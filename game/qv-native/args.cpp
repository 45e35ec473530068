/*
 * Turns command-line options into the fields of Args, with one table that serves both parsing and
 * help. take() looks up a name, and the type of the field in its entry decides how the text is
 * read, so a new option of a known type needs only a field and a table row. options() then carries
 * the collected fields over to the settings of a race, whose defaults stand where nothing was
 * given. The remaining functions each turn one text into a language number, menu keys or a rest
 * filter, and share no state.
 */
#include "qv-native/args.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <ranges>
#include <utility>

#include "qv-base/files.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_native::sandbox {
namespace {

using Field =
    std::variant<bool Args::*, std::optional<std::string> Args::*, std::optional<std::filesystem::path> Args::*,
                 std::optional<std::uint64_t> Args::*, std::optional<std::uint32_t> Args::*,
                 std::optional<char32_t> Args::*, std::optional<PictureSize> Args::*,
                 std::optional<OrbitCamera> Args::*, std::optional<float> Args::*>;

// The table fills these members by position, so their order matters. The type of the member
// pointer in field tells a flag (bool) from an option with a value (an optional).
struct Option {
    std::string_view name;
    Field field;
    std::string_view value = {};  // as --help names it
    std::string_view help = {};   // empty: for those who work on the engine; ARCHITECTURE.md tells them
};

// The help prints the rows in this order. Names must be unique, since take() stops at the first
// match, and a row without a help text is listed by name only.
constexpr Option known_options[] = {
    {"--game-dir", &Args::game_dir, "FOLDER", "the game's folder"},
    {"--level", &Args::level, "NAME", "the level to race on"},
    {"--subtrack", &Args::subtrack, "LETTER", "which of its tracks; a without it"},
    {"--car", &Args::car, "NAME", "the car to drive"},
    {"--slot", &Args::slot, "N", "the place on the grid, from 1"},
    {"--ai", &Args::ai, "N", "N computer drivers; your car is driven, too"},
    {"--laps", &Args::laps, "N", "laps of the race; 3 without it"},
    {"--flying-start", &Args::flying_start, "", "start at speed"},
    {"--intro", &Args::intro, "", "begin with the fly-by over the grid"},
    {"--hud", &Args::hud},
    {"--camera", &Args::camera, "WHICH", "bumper or bonnet; behind the car without it"},
    {"--view", &Args::view},
    {"--powerplay", &Args::powerplay},
    {"--pp-at", &Args::pp_at},
    {"--pp-cam", &Args::pp_cam},
    {"--pp-race", &Args::pp_race},
    {"--menu", &Args::menu, "", "begin in the menus, even if a race is named"},
    {"--menu-keys", &Args::menu_keys},
    {"--menu-shots", &Args::menu_shots},
    {"--menu-outcome", &Args::menu_outcome},
    {"--fe-layer", &Args::fe_layer},
    {"--fe-frame", &Args::fe_frame},
    {"--fe-camera", &Args::fe_camera},
    {"--png", &Args::png},
    {"--out", &Args::out},
    {"--every", &Args::every},
    {"--from", &Args::from},
    {"--ticks", &Args::ticks},
    {"--size", &Args::size},
    {"--replay", &Args::replay},
    {"--script", &Args::script},
    {"--camtrace", &Args::camtrace},
    {"--pad-debug", &Args::pad_debug, "", "print what the gamepads do"},
    {"--audio-test", &Args::audio_test},
    {"--music-track", &Args::music_track},
    {"--audio-limiter", &Args::audio_limiter, "", "keep loud sound from clipping"},
};

// One reader for each kind of value; the error names the option where the text alone would not say enough.
using Failure = std::unexpected<std::string>;

// std::unexpected converts to an std::expected of any value type, so the readers for both integer
// widths can return this.
Failure not_a_number(std::string_view name, const std::string& text) {
    return Failure(fmt::format("{}: not a number: {}", name, text));
}

// The last parameter of each read() is a null pointer that is never followed. It only picks the
// overload, because functions cannot be overloaded by return type alone.
std::expected<std::string, std::string> read(std::string_view, const std::string& text, const std::string*) {
    return text;
}

std::expected<std::filesystem::path, std::string> read(std::string_view, const std::string& text,
                                                       const std::filesystem::path*) {
    // Converted explicitly, because a path built from a plain std::string takes it in the system's
    // narrow encoding, which on Windows need not be UTF-8.
    return qv_base::path_from_utf8(text);
}

std::expected<std::uint64_t, std::string> read(std::string_view name, const std::string& text, const std::uint64_t*) {
    if (const auto number = qv_base::parse_u64(text)) return *number;
    return not_a_number(name, text);
}

std::expected<std::uint32_t, std::string> read(std::string_view name, const std::string& text, const std::uint32_t*) {
    if (const auto number = qv_base::parse_u32(text)) return *number;
    return not_a_number(name, text);
}

std::expected<float, std::string> read(std::string_view name, const std::string& text, const float*) {
    if (const auto number = qv_base::parse_f32(text)) return *number;
    return Failure(fmt::format("{}: not a number", name));
}

// "640x480" is split at the first x into 640 and 480. A missing x, a side that is no number and a
// side of 0 all end in the same error.
std::expected<PictureSize, std::string> read(std::string_view, const std::string& text, const PictureSize*) {
    const auto cross = text.find('x');
    if (cross != text.npos) {
        const auto width = qv_base::parse_u32(std::string_view(text).substr(0, cross));
        const auto height = qv_base::parse_u32(std::string_view(text).substr(cross + 1));
        // value_or(0) tests for missing and zero at once, so both numbers are known to exist when
        // they are dereferenced.
        if (width.value_or(0) > 0 && height.value_or(0) > 0) return PictureSize{*width, *height};
    }
    return Failure("--size WxH");
}

std::expected<OrbitCamera, std::string> read(std::string_view, const std::string& text, const OrbitCamera*) {
    std::vector<float> numbers;
    for (const auto part : std::views::split(text, ',')) {
        // A part that is not a number is dropped, and only the count is checked afterwards: "30,
        // 60, 20" gives three numbers, while "30,60" is refused.
        if (const auto number = qv_base::parse_f32(qv_base::trim(std::string_view(part)))) numbers.push_back(*number);
    }
    if (numbers.size() != 3) return Failure("--pp-cam yaw,distance,height");
    return OrbitCamera{numbers[0], numbers[1], numbers[2]};
}

}  // namespace

// There are three outcomes: true when the option was taken, false when the name is not in the
// table, and an error when its value is missing or unreadable. For an unknown name the supplier is
// not called. An option given twice keeps the later value.
std::expected<bool, std::string> Args::take(std::string_view name, const Value& value) {
    const auto option = std::ranges::find(known_options, name, &Option::name);
    if (option == std::end(known_options)) return false;

    return std::visit(
        [&]<class T>(T Args::*field) -> std::expected<bool, std::string> {
            if constexpr (std::is_same_v<T, bool>) {
                // A flag must not call the supplier: the one from parse_args() may use up the next
                // argument, which belongs to something else. A flag can only be switched on.
                this->*field = true;
            } else {
                const auto text = value();
                if (!text) return std::unexpected(text.error());
                if constexpr (std::is_same_v<T, std::optional<char32_t>>) {
                    std::string_view rest = *text;
                    // An empty text leaves the field as it was, yet the option still counts as
                    // taken.
                    if (!rest.empty()) this->*field = qv_base::take_character(rest);
                } else {
                    // T is an optional here, so its value_type names the plain type and the typed
                    // null pointer selects the matching read(). The field is assigned only after
                    // reading has succeeded.
                    auto read_value = read(name, *text, static_cast<const typename T::value_type*>(nullptr));
                    if (!read_value) return std::unexpected(read_value.error());
                    this->*field = std::move(*read_value);
                }
            }
            return true;
        },
        option->field);
}

// Name and value are padded together to 24 columns: "--game-dir FOLDER" has 17 characters and gets
// 7 spaces. help() in command_line.cpp adds lines of its own that are aligned by hand to the same
// columns, so change both together.
std::string describe_player_options() {
    std::string text;
    for (const Option& option : known_options) {
        if (!option.help.empty())
            text += fmt::format("  {:<24} {}\n", fmt::format("{} {}", option.name, option.value), option.help);
    }
    return text;
}

std::string name_other_options() {
    constexpr std::size_t width = 100;
    std::string text, line = " ";
    for (const Option& option : known_options) {
        if (!option.help.empty()) continue;
        // Breaks before a name that would take the line past 100 characters, counting the space in
        // front of it. The exchange appends the full line and starts a new one with its indent.
        if (line.size() + 1 + option.name.size() > width) text += std::exchange(line, " ") + "\n";
        line += fmt::format(" {}", option.name);
    }
    // The last line has not been appended by the loop, so it is added here.
    return text + line + "\n";
}

qv_sandbox::Options Args::options() const {
    using qv_sandbox::DrivingCamera;
    qv_sandbox::Options race;
    // The default passes through ascii_lower() as well, so the level is in lower case wherever it
    // came from.
    race.level = qv_base::ascii_lower(level.value_or(race.level));
    race.car = car.value_or(race.car);
    race.subtrack = subtrack.value_or(race.subtrack);
    race.slot = slot.value_or(race.slot);
    race.laps = laps.value_or(race.laps);
    if (ai) race.ai = qv_sandbox::AiOptions{.count = *ai};
    // Any one of the four turns the race logic on. What counts for ai is that it was given, so
    // "--ai 0" does so too.
    race.race_logic = ai || flying_start || hud || intro;
    race.intro = intro;
    race.flying_start = flying_start;
    // An unset camera equals neither text. Any other text is passed over without an error, and the
    // default camera stays.
    if (camera == "bumper") race.camera = DrivingCamera::Bumper;
    if (camera == "bonnet") race.camera = DrivingCamera::Bonnet;
    return race;
}

std::size_t language(const std::optional<std::string>& qv_lang) {
    constexpr std::array<std::size_t, 6> languages{0, 0, 1, 2, 3, 4};  // English has two numbers
    const auto number = qv_base::parse_u32(qv_lang.value_or(""));
    // QV_LANG counts from 0, with 0 and 1 both English: 3 gives 2, German. A number above 5, or
    // text that is no number, falls back to 0.
    return number && *number < languages.size() ? languages[*number] : 0;
}

std::expected<std::vector<qv_settings::Key>, std::string> menu_key_list(std::string_view text) {
    // The order must match the enumerators of qv_settings::Key, because the position found here is
    // cast to a key.
    static constexpr std::array<std::string_view, qv_settings::menu_key_count> names{"up",    "down",  "left",
                                                                                     "right", "enter", "esc"};
    std::vector<qv_settings::Key> keys;
    for (const auto part : std::views::split(text, ',')) {
        const std::string_view item(part);
        // Empty items are skipped, so "down,,enter" gives two keys. Names have to match exactly,
        // without spaces or capitals, and one unknown name fails the whole list.
        if (item.empty()) continue;
        const auto found = std::ranges::find(names, item);
        if (found == names.end()) return std::unexpected(fmt::format("--menu-keys: unknown key {}", item));
        keys.push_back(static_cast<qv_settings::Key>(found - names.begin()));
    }
    return keys;
}

std::optional<qv_sandbox::RestFilter> rest_filter(std::string_view level, const std::optional<std::string>& qv_rest) {
    using qv_sandbox::RestFilter;
    // The level's own default applies only while QV_REST is unset or empty. The level is compared
    // as it stands, so it has to come in lower case.
    if (!qv_rest || qv_rest->empty()) {
        // The one level whose power plays need their loose bodies from the start: they carry its road.
        return level == "airport_test_03" ? std::optional(RestFilter{"rca00"}) : std::nullopt;
    }
    // No filter at all, not even for the level with a default of its own.
    if (*qv_rest == "0") return {};
    if (*qv_rest == "1") return RestFilter{.frees_racing_line = true};
    return RestFilter{*qv_rest == "all" ? "" : *qv_rest};
}

}  // namespace qv_native::sandbox
