/*
 * Picks the piece that suits the state of the race and crossfades to it. Each tick, update() turns
 * the feed into a wanted cue; a change sends the looping voices towards silence and starts the new
 * one. The piece for the finish plays once and then hands over to the result loop. fade() runs
 * last, so a voice started in the same tick gets its first gain there.
 */
#include "qv-audio/music.hpp"

#include <algorithm>

namespace qv_audio {

std::string_view music_cue::name_of(MusicCue cue) {
    constexpr std::string_view names[] = {"Race1", "Race2", "Race3", "Dash", "Win1", "Win2", "Win3", "Lose", "Result"};
    return names[static_cast<std::size_t>(cue)];
}

std::optional<MusicCue> music_cue::wanted(const Feed& feed) {
    constexpr float dash_from = 0.85f;  // of the last lap
    if (feed.finished) {
        constexpr MusicCue by_place[] = {MusicCue::Win1, MusicCue::Win2, MusicCue::Win3};
        return feed.place >= 1 && feed.place <= 3 ? by_place[feed.place - 1] : MusicCue::Lose;
    }
    if (!feed.race_running) return std::nullopt;
    const bool last_lap = feed.lap >= std::max(feed.laps, 1u);
    // With 3 laps: Race1, Race2, Race3, then Dash from 0.85 of lap 3. A race of one lap goes from
    // Race1 straight to Dash.
    if (last_lap && feed.lap_progress >= dash_from) return MusicCue::Dash;
    if (last_lap && feed.laps > 1) return MusicCue::Race3;
    return feed.lap > 1 ? MusicCue::Race2 : MusicCue::Race1;
}

void Music::update(Mixer& mixer, const Feed& feed) {
    if (const auto wanted = music_cue::wanted(feed); wanted != current_) change_to(wanted, mixer);
    if (feed.finished && current_ && music_cue::is_stinger(*current_)) {
        const bool goes_on = std::ranges::any_of(playing_, [&](const Voice& voice) {
            return voice.cue == MusicCue::Result ||
                   (music_cue::is_stinger(voice.cue) && mixer.is_playing(voice.handle));
        });
        if (!goes_on) start(MusicCue::Result, mixer);
    }
    fade(mixer, feed.dt);
}

void Music::change_to(std::optional<MusicCue> wanted, Mixer& mixer) {
    current_ = wanted;
    for (Voice& voice : playing_)
        if (!music_cue::is_stinger(voice.cue)) voice.target = 0;
    // After the loop above, only a stinger can still have a target over 0, so a looping piece
    // starts afresh even while its old voice fades out.
    const bool plays =
        std::ranges::any_of(playing_, [&](const Voice& voice) { return voice.cue == wanted && voice.target > 0; });
    if (wanted && !plays) start(*wanted, mixer);
}

void Music::start(MusicCue cue, Mixer& mixer) {
    const auto clip = clips.find(cue);
    if (clip == clips.end()) return;
    const bool once = music_cue::is_stinger(cue);
    const bool at_once = once || cue == MusicCue::Dash;
    const VoiceHandle handle = mixer.play(clip->second, {.gain = 0}, !once);
    playing_.push_back({.handle = handle, .cue = cue, .gain = at_once ? 1.0f : 0.0f});
    ++starts_[cue];
}

void Music::fade(Mixer& mixer, float dt) {
    constexpr float fade_in = 1, fade_out = 3;  // s
    std::erase_if(playing_, [&](Voice& voice) {
        // The step is cut to what remains, so the gain lands exactly on 0 and the test below can
        // compare for equality. With dt = 0.03 a voice gains 0.03 or loses 0.01.
        voice.gain += std::clamp(voice.target - voice.gain, -dt / fade_out, dt / fade_in);
        mixer.set_params(voice.handle, {.gain = voice.gain});
        const bool faded = voice.gain == 0 && voice.target == 0;
        if (faded) mixer.stop(voice.handle);
        return faded || !mixer.is_playing(voice.handle);
    });
}

}  // namespace qv_audio
