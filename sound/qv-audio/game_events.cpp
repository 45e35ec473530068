// How the game's audio plays the events of the game's projects: once, or on and on.

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "qv-audio/game_audio.hpp"
#include "qv-base/text.hpp"

namespace qv_audio {

// Sounds with a law of their own are louder where the camera goes than beside it.
VoiceParams GameAudio::place(const Feed& feed, const EventPlan& plan, const Emitter& emitter) {
    // With neither distances nor a law, the voice keeps its default parameters and only the
    // emitter's gain changes it.
    VoiceParams voice;
    if (emitter.distances || emitter.use_law)
        voice = spatialize(feed.camera,
                           {.position = emitter.position, .distances = emitter.distances.value_or(Distances{})}, 0);
    // The law replaces the gain that spatialize found but keeps its pan, narrowed by omni: at an
    // omni of 1 the sound sits in the middle.
    if (emitter.use_law) {
        constexpr FocusLaw focus{
            .near = 10, .far = 30, .inner_angle = 50, .outer_angle = 70, .focus_level = 0, .outside_level = -3};
        constexpr float slowest = 0.5f;  // m/s: below it the camera goes nowhere
        const V3 way = emitter.position - feed.camera.position;
        const float distance = length(way), speed = length(feed.camera.velocity);
        voice.gain = plan.law.gain(distance);
        voice.pan *= 1 - plan.law.omni(distance);
        // Below this speed the direction of travel means little, and a speed of zero would make
        // the division below fail.
        if (speed >= slowest) {
            // The cosine is 1 for a sound straight ahead, 0 for one at right angles to the
            // camera's way. At distance zero there is no direction, so the sound counts as
            // straight ahead.
            const float cosine = distance > 0 ? dot(feed.camera.velocity, way) / (speed * distance) : 1;
            voice.gain *= focus.gain(distance, cosine);
        }
    }
    voice.gain *= emitter.gain;
    return voice;
}

// The emitter is placed once for all shots, and params[i] belongs to shots[i]; the callers rely on
// that order. A placed gain of 0.5 and a shot volume of 0.8 give 0.4.
std::vector<VoiceParams> GameAudio::place_all(const Feed& feed, const EventPlan& plan, const Emitter& emitter,
                                              std::span<const StartedShot> shots) {
    const VoiceParams placed = place(feed, plan, emitter);
    std::vector<VoiceParams> params;
    for (const auto& [shot, clip] : shots)
        params.push_back({placed.gain * shot.volume, placed.pan, placed.pitch * shot.pitch});
    return params;
}

std::size_t GameAudio::play_event(const Feed& feed, std::string_view path, float value, float volume,
                                  const V3& position, const std::optional<Distances>& distances, bool use_law) {
    // Without a bank, or without such an event in it, nothing is played, counted or logged.
    const auto plan = events_ ? events_->plan(path) : nullptr;
    if (!plan) return 0;
    std::vector<NamedValue> values;
    if (!plan->parameters.empty()) values.push_back({plan->parameters.front().name, value});
    return start_event(feed, path, *plan, values, {position, volume, distances, use_law}, value);
}

std::size_t GameAudio::start_event(const Feed& feed, std::string_view path, const EventPlan& plan,
                                   std::span<const NamedValue> values, const Emitter& emitter, float value) {
    // Uses the bank unchecked, so callers must have one, as play_event does once it holds a plan.
    const std::vector<StartedShot> shots = events_->start(plan, values);
    if (shots.empty()) return 0;
    const std::vector<VoiceParams> params = place_all(feed, plan, emitter, shots);
    {
        // One lock covers all voices, so no block can be rendered with only some of them started.
        // Counting and logging need no lock.
        const std::scoped_lock lock(mixer_->mutex);
        for (std::size_t i = 0; i < shots.size(); ++i) mixer_->mixer.play(shots[i].clip, params[i], false);
    }
    // Without a slash rfind gives npos, and npos + 1 is 0, so the whole path is used. "cars/Horn"
    // counts as "event_horn".
    ++plays_["event_" + qv_base::ascii_lower(path.substr(path.rfind('/') + 1))];
    log_event(std::string(path), value, shots, params);
    return shots.size();
}

void GameAudio::drive_loop(const Feed& feed, std::optional<EventLoop>& loop, std::string_view path,
                           std::span<const NamedValue> values, Emitter emitter, float value) {
    if (!events_) return;
    // The old event's voices must go before the loop takes another path; with an empty path,
    // nothing follows them.
    if (loop && loop->path != path) stop_loop(loop);
    if (path.empty()) return;
    // The plan is looked up once for each new path. A null plan stays in the loop too, so a
    // missing event is not searched for again on each tick.
    if (!loop) loop = EventLoop{std::string(path), events_->plan(path), {}};
    if (!loop->plan) return;

    // Where an event plays the same sound several times at once, it has one voice, and the last of them counts.
    const auto plays = [](const WaveRef& sound) {
        return [&](const auto& one) { return one.wave->index == sound.index && one.wave->name == sound.name; };
    };
    emitter.distances = loop->plan->distances;
    const std::vector<StartedShot> shots = events_->start_fixed(*loop->plan, values);
    const std::vector<VoiceParams> params = place_all(feed, *loop->plan, emitter, shots);
    {
        // Each sound of the plan keeps its voice. Those that the parameters leave out now are only muted.
        const std::scoped_lock lock(mixer_->mutex);
        Mixer& mixer = mixer_->mixer;
        for (const EventLoop::Voice& voice : loop->voices)
            if (std::ranges::none_of(shots, plays(*voice.wave), &StartedShot::shot))
                mixer.set_params(voice.handle, {.gain = 0});
        for (std::size_t i = 0; i < shots.size(); ++i) {
            // A voice started in this pass is already in the list. If the same sound comes twice,
            // the first starts it and the second only sets its parameters.
            const auto held = std::ranges::find_if(loop->voices, plays(*shots[i].shot.wave));
            if (held != loop->voices.end()) {
                mixer.set_params(held->handle, params[i]);
            } else {
                loop->voices.push_back({shots[i].shot.wave, mixer.play(shots[i].clip, params[i], true)});
            }
        }
    }
    // Tested here as well as in log_event, so that no string is built on each tick when nobody
    // logs.
    if (event_log_) log_event(loop->path + "#tick", value, shots, params);
}

// Takes the mixer's lock itself, so drive_loop calls it before taking that lock. The reset makes
// the next drive_loop start with a fresh plan and new voices.
void GameAudio::stop_loop(std::optional<EventLoop>& loop) {
    if (!loop) return;
    const std::scoped_lock lock(mixer_->mutex);
    for (const EventLoop::Voice& voice : loop->voices) mixer_->mixer.stop(voice.handle);
    loop.reset();
}

void GameAudio::log_event(std::string path, float value, std::span<const StartedShot> shots,
                          std::span<const VoiceParams> params) {
    if (!event_log_) return;
    // The reference holds while the voices are filled in, because nothing else is appended to the
    // log meanwhile.
    EventLogEntry& entry =
        event_log_->emplace_back(EventLogEntry{.path = std::move(path), .tick = tick_, .value = value});
    for (std::size_t i = 0; i < shots.size(); ++i) {
        const WaveRef& wave = *shots[i].shot.wave;
        entry.voices.push_back({wave.bank, wave.name, wave.index, params[i]});
    }
}

}  // namespace qv_audio
