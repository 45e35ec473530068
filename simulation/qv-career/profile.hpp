#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-career/outcome.hpp"
#include "qv-career/records.hpp"

// What the player has reached, and its text in the profile file.
namespace qv_career::profile {

struct Options {
    float audio_volume = 0.75f;
    float music_volume = 0.75f;
    float brightness = 0.5f;
    std::string control_variation = "Controller Config A";
    bool vibration = true;
    bool split_vertical = true;
    std::int32_t gfx_quality = 2;

    bool operator==(const Options&) const = default;
};

// The player's best in one event. Negative values: none yet.
struct EventResult {
    std::int32_t position = -1;  // 0 is the first place
    std::int32_t score = -1;
    float time = -1;    // s
    bool flag = false;  // the game has shown how the event opened; kept for its sake

    bool operator==(const EventResult&) const = default;
};

struct EpisodeProgress {
    std::array<EventResult, 6> events;
    career::Outcome::Stats stats{};  // summed over the episode's races
    std::int32_t play_order = -1;    // the episode's place in the order of opening; negative while it is closed
    bool coming_up = false;

    bool operator==(const EpisodeProgress&) const = default;
};

inline constexpr std::size_t episode_count = 12;
inline constexpr std::size_t driver_count = 8;  // of the championship; the player is driver 0

struct DriverPoints {
    std::int32_t driver = 0;
    std::int32_t points = 0;

    bool operator==(const DriverPoints&) const = default;
};

struct Profile {
    std::string name;
    std::int32_t difficulty = 1;
    Options options;

    std::uint32_t current_episode = 0;
    std::array<float, 4> dcb{};  // how hard races, air revenges, survivals and time trials are by now
    std::array<std::int32_t, 5> last_positions = {-1, -1, -1, -1, -1};
    std::vector<EpisodeProgress> episodes = std::vector<EpisodeProgress>(episode_count);

    // By driver: the finishing place in each episode's championship event; negative for none.
    std::array<std::array<std::int16_t, episode_count>, driver_count> championship;
    std::vector<DriverPoints> leaderboard;  // the best first

    // Counters of what the player has done in all, and most of in one race; the first are those of a race's outcome.
    std::array<std::int32_t, 25> totals{};
    std::array<std::int32_t, 25> best{};
    std::array<bool, 8> tutorials{};
    std::array<bool, 16> dlc{};
    std::array<bool, 100> decals{};

    std::array<std::int32_t, 15> reminders{};
    std::map<std::string, bool> quick_play_tracks;
    std::map<std::string, bool> quick_play_modes;
    std::array<std::optional<std::string>, 3> favourites;  // cars
    std::map<std::string, std::int32_t> palettes;          // by car
    records::Records records;

    Profile();
    static Profile named(std::string_view name);
    bool operator==(const Profile&) const = default;

    // Takes what it can use. Each line that it cannot use becomes a warning and leaves its field alone; so does an end
    // that is missing. Keep the old text before storing a profile that was read with warnings.
    struct Parsed;
    static Parsed parse(std::string_view text);

    std::string to_text() const;
};

struct Profile::Parsed {
    Profile profile;
    std::vector<std::string> warnings;
};

}  // namespace qv_career::profile
