#pragma once

#include <cstdint>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-audio/music.hpp"
#include "qv-audio/sound_set.hpp"

// The sounds that lie beside the archives in the game's folder, below data/audio/release: single sounds, the level's
// surroundings, music, and what power plays sound like.
namespace qv_race_sound {

struct SoundLoad {
    qv_audio::SoundSet sounds;       // computed ones stand in for what is missing
    qv_audio::Music music;           // only what is there
    std::vector<std::string> notes;  // for people: the music that was found, then all that was not
    std::uint64_t milliseconds = 0;  // that it took
};

// Never fails. `track` is the number of the music track.
SoundLoad load_loose_sounds(const std::filesystem::path& game_folder, std::string_view level, std::uint32_t sample_rate,
                            std::uint32_t track, std::span<const std::string> powerplay_sounds);

}  // namespace qv_race_sound
