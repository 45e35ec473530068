#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-audio/car_effects.hpp"
#include "qv-audio/event_instance.hpp"
#include "qv-audio/events.hpp"
#include "qv-audio/feed.hpp"
#include "qv-audio/grain_control.hpp"
#include "qv-audio/mixer.hpp"
#include "qv-audio/music.hpp"
#include "qv-audio/sound_set.hpp"
#include "qv-audio/state/update.hpp"

namespace qv_audio {

// What was played, for those who want to know (see GameAudio::log_events).
struct EventLogEntry {
    struct Voice {
        std::string bank, wave;
        std::size_t index = 0;  // of the wave, in its bank
        VoiceParams params;
    };
    std::string path;  // with "#tick" behind it for a tick of an event that goes on
    std::uint64_t tick = 0;
    float value = 0;
    std::vector<Voice> voices;
};

// Turns a race into sound, tick by tick. The sound card's thread takes it from the mixer; everything else here belongs
// to the race's thread.
//
//     GameAudio audio(48000, SoundSet::stand_ins(48000), {});
//     audio.use_event_bank(…);                  // and whatever else there is; without it, computed sounds stand in
//     each tick of 1/60 s:   audio.update(feed);
//     elsewhere:             std::scoped_lock lock(mixer->mutex); mixer->mixer.render(block);
class GameAudio {
public:
    GameAudio(std::uint32_t sample_rate, SoundSet sounds, Music music);

    void use_event_bank(std::optional<EventBank> bank);
    void use_grain_engine(GrainEngine engine, std::string_view bank_name);  // the player's
    void use_state_engine(state::Engine engine);                            // what steers it
    void use_ai_engines(std::vector<std::string> names);                    // one for each computer driver

    enum class LimiterMode : std::uint8_t { Plain, WithDcFilter, Off };
    void set_limiter(LimiterMode mode);

    void update(const Feed& feed);

    // Plays an event once, and tells how many voices it has. `value` is for the event's first parameter. Without
    // distances the event is heard as it is, wherever it lies; with `use_law` its own law says how.
    std::size_t play_event(const Feed& feed, std::string_view path, float value = 0, float volume = 1,
                           const V3& position = {}, const std::optional<Distances>& distances = {},
                           bool use_law = false);

    // The substitutes for engine, wind and tyres, and the town's hum, run all the time.
    void start_loops();
    void stop_loops();

    float player_rpm() const { return grain_->rpm(); }  // 0 to 1, as it is heard

    const std::shared_ptr<SharedMixer>& mixer() const { return mixer_; }
    const SoundSet& sounds() const { return sounds_; }
    const Music& music() const { return music_; }
    const std::map<std::string, std::uint32_t>& plays() const { return plays_; }  // how often, by what was played
    std::uint64_t ticks() const { return tick_; }

    void log_events() { event_log_.emplace(); }  // from now on
    const std::optional<std::vector<EventLogEntry>>& event_log() const { return event_log_; }

private:
    // An event that goes on from tick to tick, while its parameters change.
    struct EventLoop {
        struct Voice {
            const WaveRef* wave;
            VoiceHandle handle;
        };
        std::string path;
        std::shared_ptr<const EventPlan> plan;  // null when there is no such event
        std::vector<Voice> voices;
    };
    // Where an event sounds from, and how.
    struct Emitter {
        V3 position;
        float gain = 1;
        std::optional<Distances> distances;  // none: as loud and in the middle, wherever it is
        bool use_law = false;                // the event's own law, instead of the distances
    };
    struct ScrapeSound {
        std::optional<EventLoop> loop;
        CarAudio::Scrape scrape;
        float elapsed = 0;  // s
        float level = 1;    // falls once the scraping has ended
    };
    struct OtherCar {
        std::optional<EventLoop> roll, engine;
        bool lay_tilted = false;
        float engine_gain = 1;
    };

    // The parts of a tick, in their order.
    void steer_engine(const Feed& feed);
    void steer_loops(const Feed& feed);
    void count_down(const Feed& feed);
    void sound_impacts(const Feed& feed);
    void sound_powerplays(const Feed& feed);
    void update_music(const Feed& feed);
    void sound_event_cues(const Feed& feed);
    void scrape(const Feed& feed);
    void squeal(const Feed& feed);
    void sound_other_cars(const Feed& feed);

    state::Input state_input(const Feed& feed) const;
    void play_sound(Sfx sfx, const VoiceParams& params, std::string_view label);

    // `value` is for the log.
    std::size_t start_event(const Feed& feed, std::string_view path, const EventPlan& plan,
                            std::span<const NamedValue> values, const Emitter& emitter, float value);
    // Keeps an event going, or ends it when the path is empty. It is heard as far as the event says.
    void drive_loop(const Feed& feed, std::optional<EventLoop>& loop, std::string_view path,
                    std::span<const NamedValue> values, Emitter emitter, float value);
    static VoiceParams place(const Feed& feed, const EventPlan& plan, const Emitter& emitter);
    static std::vector<VoiceParams> place_all(const Feed& feed, const EventPlan& plan, const Emitter& emitter,
                                              std::span<const StartedShot> shots);
    void stop_loop(std::optional<EventLoop>& loop);
    void log_event(std::string path, float value, std::span<const StartedShot> shots,
                   std::span<const VoiceParams> params);

    std::shared_ptr<SharedMixer> mixer_;
    std::shared_ptr<GrainControl> grain_ = std::make_shared<GrainControl>();
    SoundSet sounds_;
    Music music_;
    std::map<Sfx, VoiceHandle> loops_;

    EventInstance engine_{engine_event({})};  // the substitute
    bool has_grain_engine_ = false;
    std::optional<state::Engine> state_engine_;

    std::optional<EventBank> events_;
    bool has_collision_events_ = false, has_tyre_events_ = false;
    std::map<std::uint32_t, std::string> cue_paths_;  // events that cues may name, by feed::name_id

    CarAudio car_audio_;
    std::optional<ScrapeSound> scrape_;
    std::optional<EventLoop> left_tyres_, right_tyres_;
    std::vector<OtherCar> other_cars_;
    std::vector<std::string> ai_engine_paths_;  // one for each car, or empty

    std::optional<std::uint8_t> last_count_;
    bool was_running_ = false;
    std::uint64_t tick_ = 0;
    std::map<std::string, std::uint32_t> plays_;
    std::optional<std::vector<EventLogEntry>> event_log_;
};

}  // namespace qv_audio
