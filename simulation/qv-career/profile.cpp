/*
 * Writes a profile as text with sections and `key = value` lines, and reads such text back.
 * `to_text` sends the fields through a `Writer` in a fixed order; `parse` gives the lines to a
 * `Reader`, which remembers the current section and sets fields in a profile that starts with its
 * defaults. Lines that cannot be used become warnings and the rest is still read. Both halves
 * spell out the same keys, so a change to one needs the same change in the other.
 */
#include "qv-career/profile.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <concepts>
#include <iterator>
#include <utility>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_career::profile {

// Written into each profile. Another number in a text that is read gives a warning, but reading
// goes on.
static constexpr std::uint32_t format_version = 1;

// The table starts with -1 in each cell, so an empty cell differs from 0 points. The leaderboard
// starts with every driver, in order of number, at 0 points.
Profile::Profile() {
    for (auto& row : championship) row.fill(-1);
    for (std::int32_t driver = 0; std::cmp_less(driver, driver_count); ++driver) leaderboard.push_back({driver, 0});
}

Profile Profile::named(std::string_view name) {
    Profile profile;
    profile.name = name;
    return profile;
}

// ---- Writing ----

namespace {

// Names come from players and from other files: a line break in one would begin another entry.
std::string one_line(std::string text) {
    // Where `char` is signed, the bytes of letters beyond ASCII are negative and so less than a
    // blank. Without the test for `>= 0`, the two bytes of "é" would both become blanks.
    const auto is_control = [](char letter) { return (letter >= 0 && letter < ' ') || letter == 0x7F; };
    std::ranges::replace_if(text, is_control, ' ');
    return text;
}

std::string written(float value) {
    return qv_base::shortest(value);
}
std::string written(std::integral auto value) {
    return fmt::format("{}", value);
}
// For a bool this overload wins over the template above, because a plain function is preferred
// when both match equally well.
std::string written(bool value) {
    return value ? "1" : "0";
}

// The separator goes before each value but the first, which works because no written value is
// empty: 3, 0 and 7 give "3 0 7".
std::string list(const auto& values) {
    std::string text;
    for (const auto& value : values) text += (text.empty() ? "" : " ") + written(value);
    return text;
}

class Writer {
public:
    void section(std::string_view name) { text_ += fmt::format("[{}]\n", name); }
    // Writes key and value as they are. Free text has to go through `one_line` first.
    void entry(std::string_view key, std::string_view value) { text_ += fmt::format("{} = {}\n", key, value); }
    void number(std::string_view key, auto value) { entry(key, written(value)); }
    // Single flags are written as words, flags in lists as 1 and 0. `read_flag` accepts only the
    // word `true` as set, so the two forms cannot be swapped.
    void flag(std::string_view key, bool value) { entry(key, value ? "true" : "false"); }

    // "track NAME = 1"
    void numbers_by_name(std::string_view key, const auto& values) {
        for (const auto& [name, value] : values) number(fmt::format("{} {}", key, one_line(name)), value);
    }

    std::string take() { return std::move(text_); }

private:
    std::string text_;
};

// The events carry no number: the reader counts them from the start of the section. All of them
// must be written, in order, even those without a result.
void write_episode(Writer& out, std::size_t index, const EpisodeProgress& episode) {
    out.section(fmt::format("episode {}", index));
    out.number("play_order", episode.play_order);
    out.flag("coming_up", episode.coming_up);
    out.entry("stats", list(episode.stats));
    // Position, score, time and flag, in the order that `read_event` expects, such as "1 2500 83.5
    // 1".
    for (const auto& [position, score, time, flag] : episode.events)
        out.entry("event", fmt::format("{} {} {} {}", position, score, written(time), written(flag)));
}

}  // namespace

// The section "profile" has to come first and "records" last, since the reader recognises a text
// that was cut off by these two and by the final line break.
std::string Profile::to_text() const {
    Writer out;
    out.section("profile");
    out.number("format", format_version);
    out.entry("name", one_line(name));
    out.number("difficulty", difficulty);
    out.number("audio_volume", options.audio_volume);
    out.number("music_volume", options.music_volume);
    out.number("brightness", options.brightness);
    out.entry("control_variation", one_line(options.control_variation));
    out.flag("vibration", options.vibration);
    out.flag("split_vertical", options.split_vertical);
    out.number("gfx_quality", options.gfx_quality);

    out.section("season");
    out.number("current_episode", current_episode);
    out.entry("dcb", list(dcb));
    out.entry("last_positions", list(last_positions));
    for (std::size_t i = 0; i < episodes.size(); ++i) write_episode(out, i, episodes[i]);

    out.section("championship");
    for (std::size_t driver = 0; driver < championship.size(); ++driver)
        out.entry(fmt::format("player {}", driver), list(championship[driver]));
    // Flattened to driver, points, driver, points: the entries {0, 12} and {3, 9} become "0 12 3
    // 9".
    std::vector<std::int32_t> pairs;
    for (const auto& [driver, points] : leaderboard) pairs.insert(pairs.end(), {driver, points});
    out.entry("leaderboard", list(pairs));

    out.section("stats");
    out.entry("totals", list(totals));
    out.entry("best", list(best));
    out.entry("tutorials", list(tutorials));
    out.entry("dlc", list(dlc));
    out.entry("decals", list(decals));

    out.section("quick play");
    out.entry("reminders", list(reminders));
    out.numbers_by_name("track", quick_play_tracks);
    out.numbers_by_name("mode", quick_play_modes);

    out.section("garage");
    // The number in the key keeps the place, so empty favourites can be left out; on reading they
    // stay empty.
    for (std::size_t i = 0; i < favourites.size(); ++i)
        if (favourites[i]) out.entry(fmt::format("favourite {}", i), one_line(*favourites[i]));
    out.numbers_by_name("palette", palettes);

    out.section("records");
    // Slots with both numbers 0 are left out and keep their default on reading. The others are
    // written in hex with 16 digits each, enough for any 64-bit number.
    for (std::size_t i = 0; i < records.slots.size(); ++i)
        if (const auto& [key, value] = records.slots[i]; key != 0 || value != 0)
            out.entry(fmt::format("slot {}", i), fmt::format("{:016x} {:016x}", key, value));
    return out.take();
}

// ---- Reading ----

namespace {

// Empty when the text is no number of this type. A bool is the exception: anything but "1" and
// "true" counts as false, so it always has a value.
template <typename T>
std::optional<T> parse_number(std::string_view text) {
    if constexpr (std::same_as<T, float>)
        return qv_base::parse_f32(text).and_then([](float number) {  // "nan" would be the best time for ever
            return std::isfinite(number) ? std::optional(number) : std::nullopt;
        });
    else if constexpr (std::same_as<T, std::uint32_t>)
        return qv_base::parse_u32(text);
    else if constexpr (std::same_as<T, bool>)
        return text == "1" || text == "true";
    else {
        const auto number = qv_base::parse_i32(text);
        // Narrower types are read as 32 bits first, so 40000 is refused for a 16-bit field and
        // does not wrap to -25536.
        if (!number || !std::in_range<T>(*number)) return std::nullopt;
        return static_cast<T>(*number);
    }
}

// The whole text must be one number. `from_chars` takes no plus sign, hence its removal; it
// reports an error for empty text and for more than 64 bits, and stops at a wrong letter, as in
// "12g", which the check of `end` catches.
std::optional<std::uint64_t> parse_hex_u64(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    std::uint64_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, 16);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return value;
}

// These return whether the value could be used.

template <typename T>
bool read(std::string_view value, T& field) {
    // On failure the field keeps what it had.
    const std::optional<T> number = parse_number<T>(value);
    if (number) field = *number;
    return number.has_value();
}

bool read(std::string_view value, std::string& field) {
    field = value;
    return true;
}

// Any other word counts as false, so no value is refused here.
bool read_flag(std::string_view value, bool& field) {
    field = value == "true";
    return true;
}

// Nothing when one of them cannot be read: without it, all that follow would move to other places.
template <typename T>
std::optional<std::vector<T>> numbers(std::string_view value) {
    std::vector<T> numbers;
    for (const std::string_view word : qv_base::words(value)) {
        const auto number = parse_number<T>(word);
        if (!number) return std::nullopt;
        numbers.push_back(*number);
    }
    return numbers;
}

// The numbers replace the first elements; what is left of either is left out of it.
template <typename T, std::size_t size>
bool read_list(std::string_view value, std::array<T, size>& field) {
    const auto items = numbers<T>(value);
    // The shorter side sets the count: "5 2" for seven elements changes the first two and leaves
    // five as they were.
    if (items) std::copy_n(items->begin(), std::min(items->size(), size), field.begin());
    return items.has_value();
}

// Everything is parsed before the old entries are cleared, so a bad number leaves the leaderboard
// whole. A last number without a partner is dropped: "0 12 3" gives the single entry {0, 12}.
bool read_leaderboard(std::string_view value, std::vector<DriverPoints>& leaderboard) {
    const auto items = numbers<std::int32_t>(value);
    if (!items) return false;
    leaderboard.clear();
    for (std::size_t i = 0; i + 1 < items->size(); i += 2) leaderboard.push_back({(*items)[i], (*items)[i + 1]});
    return true;
}

// If a name comes twice, the later line wins.
bool read_open(std::string_view name, std::string_view value, std::map<std::string, bool>& is_open) {
    is_open[std::string(name)] = value == "1";
    return true;
}

// The result is put together on the side and stored only when all its parts could be read, so an
// event is never half replaced.
bool read_event(std::string_view value, EventResult& event) {
    const auto words = qv_base::words(value);
    // The line's own `=` was split off before, so another one comes from the next entry. In "1
    // 2500 83.5 1event = 2 900 90 0" the first four words alone would pass for a whole event, with
    // the wrong flag.
    const bool has_run_into_next = value.contains('=');  // their line end is lost
    if (words.size() < 4 || has_run_into_next) return false;
    EventResult result{.flag = words[3] == "1"};
    if (!read(words[0], result.position) || !read(words[1], result.score) || !read(words[2], result.time)) return false;
    event = result;
    return true;
}

// Key and value are separated at the first blank; further blanks between them do no harm. The slot
// changes only if both numbers can be read.
bool read_slot(std::string_view value, records::Records::Slot& slot) {
    const std::size_t blank = value.find(' ');
    if (blank == std::string_view::npos) return false;
    const auto key = parse_hex_u64(value.substr(0, blank));
    const auto board_value = parse_hex_u64(qv_base::trim(value.substr(blank)));
    if (!key || !board_value) return false;
    slot = {*key, *board_value};
    return true;
}

// The element that an entry's name gives the number of, such as "player 3".
template <typename Range>
auto* element(std::string_view number, Range& range) {
    // Null for text that is no number and for an index beyond the end, so callers must test the
    // pointer before use.
    const auto index = qv_base::parse_u32(number);
    return index && *index < std::size(range) ? &range[*index] : nullptr;
}

// Works line by line: a section line sets the state that decides what the entries after it mean.
// Each object reads one text, because `take` moves the result out.
class Reader {
public:
    Profile::Parsed take(std::string_view text) {
        constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";  // some editors put it in front
        if (text.starts_with(byte_order_mark)) text.remove_prefix(byte_order_mark.size());
        std::size_t number = 0;
        // Lines count from 1, and afterwards `number` is that of the last line, which the warning
        // below names.
        for (const std::string_view line : qv_base::lines(text)) read_line(++number, qv_base::trim(line));
        // A profile is written from the section "profile" to the section "records" (newer programs may write more), and
        // ends its last line.
        if (has_begun_ && !(has_records_ && text.ends_with('\n')))
            warn(fmt::format("line {}: the text ends too early, results may be lost", number));
        return std::move(parsed_);
    }

private:
    Profile::Parsed parsed_;
    // Refers into `parsed_`, which must be declared before it. A copy of the reader would still
    // write to the first one's profile.
    Profile& profile_ = parsed_.profile;
    bool has_begun_ = false;    // with the section that a whole profile begins with
    bool has_records_ = false;  // the last section that we write
    std::string section_;
    std::optional<std::uint32_t> episode_;  // when the section is one
    std::size_t next_event_ = 0;            // of the episode

    void warn(std::string warning) { parsed_.warnings.push_back(std::move(warning)); }

    void read_line(std::size_t number, std::string_view line) {
        // Names such as "#00001a2b" are not mistaken for comments, as they stand behind a word
        // like `track`.
        if (line.empty() || line.starts_with('#') || line.starts_with(';')) return;
        if (line.size() >= 2 && line.starts_with('[') && line.ends_with(']'))
            return begin_section(line.substr(1, line.size() - 2));

        // Only the first `=` separates, so a player's name may contain more of them: "name = a=b"
        // gives "a=b".
        const std::size_t equals = line.find('=');
        if (equals == std::string_view::npos) return warn(fmt::format("line {}: not key = value", number));
        // This must come before `read_entry`, which uses the number as an index without another
        // check.
        if (episode_ && *episode_ >= profile_.episodes.size())
            return warn(fmt::format("line {}: episode {} out of range", number, *episode_));
        if (!read_entry(qv_base::trim(line.substr(0, equals)), qv_base::trim(line.substr(equals + 1))))
            warn(fmt::format("line {}: ignored `{}`", number, line));
    }

    void begin_section(std::string_view name) {
        constexpr std::string_view episode = "episode ";
        section_ = name;
        // These two flags are only ever set, as later sections must not undo them.
        has_begun_ |= name == "profile";
        has_records_ |= name == "records";
        // With an unreadable number, as in "episode x", this stays empty; the entries then match
        // no section and are each reported.
        episode_ = name.starts_with(episode) ? qv_base::parse_u32(name.substr(episode.size())) : std::nullopt;
        // Each section starts again at its first event, so a repeated episode overwrites the
        // earlier results.
        next_event_ = 0;
    }

    // Returns false for whatever is unknown or unreadable, and `read_line` turns that into a
    // warning. The key is split at its first blank only, so names may have blanks themselves:
    // "track a b" is the word "track" and the name "a b".
    bool read_entry(std::string_view key, std::string_view value) {
        const std::size_t blank = key.find(' ');
        const std::string_view word = key.substr(0, blank);
        const auto name = blank == std::string_view::npos ? std::nullopt : std::optional(key.substr(blank + 1));

        if (episode_) return read_episode(profile_.episodes[*episode_], key, value);
        if (section_ == "profile") return read_profile(key, value);
        if (section_ == "season") return read_season(key, value);
        if (section_ == "championship") {
            if (key == "leaderboard") return read_leaderboard(value, profile_.leaderboard);
            auto* row = name && word == "player" ? element(*name, profile_.championship) : nullptr;
            return row && read_list(value, *row);
        }
        if (section_ == "stats") return read_stats(key, value);
        if (section_ == "quick play") {
            if (key == "reminders") return read_list(value, profile_.reminders);
            if (name && word == "track") return read_open(*name, value, profile_.quick_play_tracks);
            if (name && word == "mode") return read_open(*name, value, profile_.quick_play_modes);
        }
        if (section_ == "garage" && name) return read_garage(word, *name, value);
        if (section_ == "records" && name && word == "slot") {
            auto* slot = element(*name, profile_.records.slots);
            return slot && read_slot(value, *slot);
        }
        return false;
    }

    bool read_profile(std::string_view key, std::string_view value) {
        Options& options = profile_.options;
        if (key == "format") {
            // A format that is no number differs as well. The entry still counts as used,
            // otherwise there would be a second warning for the same line.
            if (qv_base::parse_u32(value) != format_version)
                warn(fmt::format("profile format {}, expected {}", value, format_version));
            return true;
        }
        if (key == "name") return read(value, profile_.name);
        if (key == "difficulty") return read(value, profile_.difficulty);
        if (key == "audio_volume") return read(value, options.audio_volume);
        if (key == "music_volume") return read(value, options.music_volume);
        if (key == "brightness") return read(value, options.brightness);
        if (key == "control_variation") return read(value, options.control_variation);
        if (key == "vibration") return read_flag(value, options.vibration);
        if (key == "split_vertical") return read_flag(value, options.split_vertical);
        if (key == "gfx_quality") return read(value, options.gfx_quality);
        return false;
    }

    bool read_season(std::string_view key, std::string_view value) {
        if (key == "current_episode") return read(value, profile_.current_episode);
        if (key == "dcb") return read_list(value, profile_.dcb);
        if (key == "last_positions") return read_list(value, profile_.last_positions);
        return false;
    }

    bool read_episode(EpisodeProgress& episode, std::string_view key, std::string_view value) {
        if (key == "play_order") return read(value, episode.play_order);
        if (key == "coming_up") return read_flag(value, episode.coming_up);
        if (key == "stats") return read_list(value, episode.stats);
        // More events than the episode has are refused and reported.
        if (key != "event" || next_event_ >= episode.events.size()) return false;
        // The count goes on even if the event cannot be read. Otherwise the ones after it would
        // each move up a place.
        return read_event(value, episode.events[next_event_++]);
    }

    bool read_stats(std::string_view key, std::string_view value) {
        if (key == "totals") return read_list(value, profile_.totals);
        if (key == "best") return read_list(value, profile_.best);
        if (key == "tutorials") return read_list(value, profile_.tutorials);
        if (key == "dlc") return read_list(value, profile_.dlc);
        if (key == "decals") return read_list(value, profile_.decals);
        return false;
    }

    bool read_garage(std::string_view word, std::string_view name, std::string_view value) {
        if (word == "favourite") {
            auto* favourite = element(name, profile_.favourites);
            if (favourite) *favourite = value;
            return favourite;
        }
        // Parsed before the map is touched, so a bad number creates no entry for the car.
        const auto palette = qv_base::parse_i32(value);
        if (word != "palette" || !palette) return false;
        profile_.palettes[std::string(name)] = *palette;
        return true;
    }
};

}  // namespace

// Never fails as a whole: even an empty text gives a profile with its defaults, and the warnings
// tell what was ignored. Each call has its own reader, so nothing carries over between texts.
Profile::Parsed Profile::parse(std::string_view text) {
    return Reader().take(text);
}

}  // namespace qv_career::profile
