#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-audio/game_audio.hpp"
#include "qv-race-sound/feeder.hpp"
#include "qv-race-sound/output.hpp"

// The sound of a race, or of the menus, on the player's speakers.
namespace qv_race_sound {

// What is to be heard. Whatever is missing, the rest plays.
struct Request {
    std::filesystem::path game_folder;
    std::string level = "downtown";
    std::uint32_t track = 1;            // of the music
    std::optional<Feeder> feeder = {};  // of the race; menus have none
    std::optional<Events> events = {};
    std::vector<std::string> powerplay_sounds = {};
    std::optional<AiEngines> ai_engines = {};
    bool limiter = false;
    bool only_events = false;  // menus have no engine, no music and no town around them
};

// All that a race sounds like. The archives are not needed afterwards; the power plays may be null. QV_AI_ENGINES gives
// the opponents engines, and is the seed that chooses them.
Request race_request(std::filesystem::path game_folder, const qv_sandbox::Archives& archives,
                     const qv_sandbox::Options& race, std::uint64_t opponents,
                     const qv_sandbox::PowerplayLayer* powerplays);

// The game's audio with all that was asked for, less what QV_AUDIO_OFF names ("music,events,loops,engine").
struct Assembled {
    qv_audio::GameAudio game;
    std::optional<Feeder> feeder;
    std::vector<std::string> notes;  // for people: what was found, what stands in, and what is missing
};
Assembled assemble(Request request, const qv_sound::OutputConfig& output);

// For people: how often each sound has been played.
std::vector<std::string> played(const qv_audio::GameAudio& game);

// With QV_AUDIO_CAPTURE, "out/race.wav", it also keeps what it played, and writes it down there at its end, with lists
// of what happened and how long it took beside it.
class NativeAudio {
public:
    // The error is for people; the race then runs without sound.
    static std::expected<std::unique_ptr<NativeAudio>, std::string> open(
        Request request, std::unique_ptr<qv_sound::OutputDevice> device = qv_sound::default_output_device());
    ~NativeAudio();
    NativeAudio(const NativeAudio&) = delete;
    NativeAudio& operator=(const NativeAudio&) = delete;

    // After each tick of a race: plays what happened in it.
    void tick(const qv_sandbox::Session& session, std::span<const qv_sandbox::AudioCue> cues);
    void update(const qv_audio::Feed& feed);  // the same for a race that only the sound knows

    void play_event(std::string_view path);  // of the menus and of what is shown over the race

    qv_audio::GameAudio& game() { return game_; }
    const std::vector<std::string>& notes() const { return notes_; }

private:
    struct LogEntry {
        std::string_view kind;  // "engine", "impact", "cue" or "menu"
        double time;            // s
        std::string text;
    };

    NativeAudio(OutputBackend output, Assembled assembled);

    void log(const qv_audio::Feed& feed);
    void note(std::string_view kind, std::string text);
    void write_capture() const;
    void print_report() const;

    qv_audio::GameAudio game_;
    std::optional<Feeder> feeder_;
    std::vector<std::string> notes_;
    std::shared_ptr<Capture> capture_;  // null unless it was asked for
    std::vector<LogEntry> log_;         // kept for the capture only
    std::uint64_t updates_ = 0;
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
    OutputBackend output_;  // last: it plays the game's mixer
};

// Plays a made-up race for so many seconds, in real time, and prints what there is to say about the sound.
std::expected<void, std::string> self_test(Request request, float seconds);

}  // namespace qv_race_sound
