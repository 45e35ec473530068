#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "qv-audio/feed.hpp"
#include "qv-audio/mixer.hpp"

// The music follows the race: one piece for each part of it, which fade into each other.
namespace qv_audio {

enum class MusicCue : std::uint8_t { Race1, Race2, Race3, Dash, Win1, Win2, Win3, Lose, Result };

class Music {
public:
    // Once per tick.
    void update(Mixer& mixer, const Feed& feed);

    std::map<MusicCue, Clip> clips;  // a piece that is missing is not heard
    const std::map<MusicCue, std::uint32_t>& starts() const { return starts_; }

private:
    struct Voice {
        VoiceHandle handle;
        MusicCue cue;
        float gain = 0, target = 1;
    };

    void change_to(std::optional<MusicCue> wanted, Mixer& mixer);
    void start(MusicCue cue, Mixer& mixer);
    void fade(Mixer& mixer, float dt);

    std::vector<Voice> playing_;
    std::map<MusicCue, std::uint32_t> starts_;
    std::optional<MusicCue> current_;  // last wanted
};

namespace music_cue {

std::string_view name_of(MusicCue cue);
std::optional<MusicCue> wanted(const Feed& feed);

// How the race ended, told once. All other pieces loop.
constexpr bool is_stinger(MusicCue cue) {
    return cue >= MusicCue::Win1 && cue <= MusicCue::Lose;
}

}  // namespace music_cue
}  // namespace qv_audio
