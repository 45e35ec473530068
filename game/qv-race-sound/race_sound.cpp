/*
 * Puts together the sound of a race or of the menus, hands its mixer to the output and feeds it
 * tick by tick. A Request says what is wanted; assemble turns it into the game's audio and a list
 * of notes. The output has to be opened before that, because the samples are loaded at its rate.
 * Afterwards tick asks the feeder for a Feed and update passes it on, while the output renders the
 * mixer on its own thread. With a capture, events are logged along the way, and the destructor
 * writes them down before it prints the report.
 */
#include "qv-race-sound/race_sound.hpp"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cstdio>
#include <thread>
#include <utility>

#include "qv-audio/test_drive.hpp"
#include "qv-audio/wav.hpp"
#include "qv-base/debug.hpp"
#include "qv-base/files.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-race-sound/loose_sounds.hpp"
#include "qv-system/system.hpp"

namespace qv_race_sound {

using qv_audio::Feed;
using qv_audio::GameAudio;

// ---- What is to be heard

Request race_request(std::filesystem::path game_folder, const qv_sandbox::Archives& archives,
                     const qv_sandbox::Options& race, std::uint64_t opponents,
                     const qv_sandbox::PowerplayLayer* powerplays) {
    Request request{.game_folder = std::move(game_folder),
                    .level = race.level,
                    .feeder = Feeder(*archives.resident, race.car, race.level),
                    .events = event_bank(*archives.resident)};
    if (powerplays) request.powerplay_sounds = powerplay_sound_names(powerplays->library());
    // The engines go into the events' bank now, while the archive is at hand and before assemble
    // moves the bank into the game.
    if (const auto seed = qv_system::environment("QV_AI_ENGINES")) {
        qv_math::Random random;
        // A value that is no number still gives the opponents engines; the generator then keeps
        // its own starting state.
        random.state = qv_base::parse_u32(*seed).value_or(random.state);
        request.ai_engines = add_ai_engines(request.events->bank, *archives.resident, race.car, opponents, random);
    }
    return request;
}

namespace {

// Gives the game the car's grain engine together with its state engine, or neither of them.
// Returns one line for the notes.
std::string install_engine(GameAudio& game, const std::optional<Feeder>& feeder, std::uint32_t sample_rate,
                           bool is_off) {
    if (!feeder) return "engine: no feeder, stand-in";
    const auto bank = feeder->engine_bank();
    if (!bank) return "engine: no Murel bank for the car in resident.ark, stand-in";
    auto engine = feeder->grain_engine(sample_rate);
    if (!engine || is_off) return fmt::format("engine: {} cannot be read, stand-in", *bank);
    game.use_grain_engine(std::move(*engine), *bank);
    game.use_state_engine(feeder->state_engine());
    return fmt::format("engine: Murel bank {} ({} Hz)", *bank, sample_rate);
}

// The limiter is on when the request wants it, or when QV_AUDIO_LIMITER holds anything but "0". So
// "0" does not switch off a limiter that the request wants, and "nodc" switches one on without the
// DC high-pass. Returns nothing when it stays off.
std::optional<std::string> install_limiter(GameAudio& game, bool is_wanted) {
    const std::string variable = qv_system::environment("QV_AUDIO_LIMITER").value_or("");
    if (!is_wanted && (variable.empty() || variable == "0")) return std::nullopt;
    const bool dc_filter = variable != "nodc";
    game.set_limiter(dc_filter ? GameAudio::LimiterMode::WithDcFilter : GameAudio::LimiterMode::Plain);
    using qv_audio::Limiter;
    return fmt::format("limiter: on (ceiling {}, look-ahead {} ms, release {} ms, DC high-pass {})", Limiter::ceiling,
                       Limiter::look_ahead * 1000, Limiter::release * 1000, dc_filter);
}

}  // namespace

Assembled assemble(Request request, const qv_sound::OutputConfig& output) {
    const std::string variable = qv_system::environment("QV_AUDIO_OFF").value_or("");
    const auto is_off = [off = qv_base::split(variable, ',')](std::string_view what) {
        return std::ranges::find(off, what) != off.end();
    };
    SoundLoad files = request.only_events ? SoundLoad{.sounds = qv_audio::SoundSet::stand_ins(output.sample_rate)}
                                          : load_loose_sounds(request.game_folder, request.level, output.sample_rate,
                                                              request.track, request.powerplay_sounds);
    if (is_off("music")) files.music = {};
    if (is_off("events")) request.events.reset();

    Assembled all{.game = GameAudio(output.sample_rate, std::move(files.sounds), std::move(files.music)),
                  .feeder = std::move(request.feeder),
                  .notes = {}};
    const auto tell = [&](const std::vector<std::string>& lines) {
        std::ranges::copy(lines, std::back_inserter(all.notes));
    };
    if (request.only_events || is_off("loops")) all.game.stop_loops();
    all.notes.push_back(fmt::format("loaded in {} ms; device {} Hz, {} channels", files.milliseconds,
                                    output.sample_rate, output.channels));
    all.notes.push_back(install_engine(all.game, all.feeder, output.sample_rate, is_off("engine")));
    if (all.feeder) tell(all.feeder->problems());
    tell(files.notes);
    if (request.events) {
        // The names and the problems are written down before the bank is moved into the game;
        // nothing may be asked of it afterwards.
        const auto projects = request.events->bank.projects();
        all.notes.push_back(
            fmt::format("events: {} projects from resident.ark ({})", projects.size(), fmt::join(projects, ", ")));
        tell(request.events->problems);
        all.game.use_event_bank(std::move(request.events->bank));
    }
    if (auto limiter = install_limiter(all.game, request.limiter)) all.notes.push_back(std::move(*limiter));
    tell(all.game.sounds().report());
    if (request.ai_engines) {
        all.notes.push_back(fmt::format("AI engines: {}", fmt::join(request.ai_engines->names, ", ")));
        tell(request.ai_engines->problems);
        all.game.use_ai_engines(std::move(request.ai_engines->names));
    }
    return all;
}

// ---- The race as it is heard

std::expected<std::unique_ptr<NativeAudio>, std::string> NativeAudio::open(
    Request request, std::unique_ptr<qv_sound::OutputDevice> device) {
    auto output = OutputBackend::open(std::move(device));
    if (!output) return std::unexpected(output.error());
    Assembled assembled = assemble(std::move(request), output->config());
    std::unique_ptr<NativeAudio> audio(new NativeAudio(std::move(*output), std::move(assembled)));
    // The capture has to exist before the output starts, since start takes it along.
    if (qv_system::environment("QV_AUDIO_CAPTURE"))
        audio->capture_ = std::make_shared<Capture>(audio->output_.config().sample_rate);
    if (const auto started = audio->output_.start(audio->game_.mixer(), audio->capture_); !started) {
        // The audio is destroyed on the way out, and without a capture its destructor has no files
        // to write.
        audio->capture_.reset();
        return std::unexpected(started.error());
    }
    return audio;
}

NativeAudio::NativeAudio(OutputBackend output, Assembled assembled)
    : game_(std::move(assembled.game)),
      feeder_(std::move(assembled.feeder)),
      notes_(std::move(assembled.notes)),
      output_(std::move(output)) {}

// The members still live while this runs, so the stream may go on asking for blocks until both
// calls are done. An output that never started has nothing to tell.
NativeAudio::~NativeAudio() {
    if (!output_.is_running()) return;
    write_capture();
    print_report();
}

// The simulation's own sounds come first, for they need no feeder. The feeder may have nothing to
// tell, as before the first tick, and then the game is not updated.
void NativeAudio::tick(const qv_sandbox::Session& session, std::span<const qv_sandbox::AudioCue> cues) {
    for (const std::string_view sound : session.sim.sounds) play_event(sound);
    if (!feeder_) return;
    if (const auto feed = feeder_->feed(session, cues)) update(*feed);
}

void NativeAudio::update(const Feed& feed) {
    // Logged before the count goes up, so the first update is number 0 and its engine line is
    // written. The player's rpm in that line is still that of the update before.
    if (capture_) log(feed);
    ++updates_;
    game_.update(feed);
}

void NativeAudio::play_event(std::string_view path) {
    note("menu", std::string(path));
    game_.play_event(Feed{}, path);
}

// ---- What developers are told

void NativeAudio::note(std::string_view kind, std::string text) {
    if (!capture_) return;
    const double time = std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count();
    // The kind is kept as a view, so callers must pass a literal or something else that outlives
    // the log; the text is owned.
    log_.push_back({kind, time, std::move(text)});
}

void NativeAudio::log(const Feed& feed) {
    // At 60 updates a second this makes ten lines a second.
    if (updates_ % 6 == 0) {
        note("engine", fmt::format("rpm={:.0f}\tload={:.2f}\tmph={:.1f}\tskid={:.2f}\tai={}\tprpm={:.4f}", feed.rpm,
                                   feed.load, feed.speed_mph, feed.slide, feed.ai_cars.size(), game_.player_rpm()));
    }
    for (const qv_audio::Impact& impact : feed.impacts) {
        // Indexed by the value of the impact's kind, so the names must follow the order of the
        // enum, and a new kind needs a name here.
        constexpr std::string_view kinds[] = {"Hit", "Landing", "CarHit", "ObjectHit"};
        note("impact", fmt::format("{}\tstrength={:.1f}\tslip={:.1f}", kinds[static_cast<std::size_t>(impact.kind)],
                                   impact.strength, impact.tangential));
    }
    // Cues are logged whenever there are some; a countdown without cues only on every 60th update,
    // or it would fill the list.
    if (!feed.cues.empty() || (feed.countdown && updates_ % 60 == 0))
        note("cue", fmt::format("cues={}\tcountdown={}", feed.cues.size(), qv_base::debug(feed.countdown)));
}

void NativeAudio::write_capture() const {
    const auto path = qv_system::environment("QV_AUDIO_CAPTURE");
    if (!path || !capture_) return;
    // Held until all three files are written, because the output has not stopped yet and shares
    // the capture.
    const std::scoped_lock lock(capture_->mutex);
    const auto write = [&](const std::filesystem::path& file, std::span<const std::uint8_t> bytes) {
        const std::string name = qv_base::utf8_from_path(file);
        if (const auto written = qv_base::write_file(file, bytes)) {
            fmt::print("audio: wrote {}{}\n", name, capture_->full ? " (capture buffer was full)" : "");
        } else {
            fmt::print(stderr, "audio: {}: {}\n", name, written.error().message());
        }
    };
    std::string events, mix;
    for (const LogEntry& entry : log_) events += fmt::format("{:.4f}\t{}\t{}\n", entry.time, entry.kind, entry.text);
    for (const std::uint32_t time : capture_->mix_times) mix += fmt::format("{}\n", time);

    // One run of the program opens its sound anew for the menus, for a race, for the menus again: race.wav, race-2.wav.
    static int captures = 0;
    std::filesystem::path sound = qv_base::path_from_utf8(*path);
    // The count goes up only when a capture is written, so openings without one leave no gaps in
    // the numbers.
    if (++captures > 1) {
        std::filesystem::path name = sound.stem();
        name += fmt::format("-{}", captures);
        name += sound.extension();
        sound.replace_filename(name);
    }
    const auto beside = [&](const char* ending) { return std::filesystem::path(sound).replace_extension(ending); };
    write(sound, qv_audio::wav::encode(capture_->samples, output_.config().sample_rate));
    write(beside("events.tsv"), qv_base::bytes_of(events));
    write(beside("mix.tsv"), qv_base::bytes_of(mix));
}

void NativeAudio::print_report() const {
    // There is at least the director's line in this list, so the limiter's line has a place behind
    // it even if no music was started.
    std::vector<std::string> sounds = played(game_);
    if (auto limiter = output_.limiter_report()) sounds.insert(sounds.begin() + 1, *std::move(limiter));
    for (const std::string& line : output_.report()) fmt::print("{}\n", line);
    for (const std::string& line : sounds) fmt::print("{}\n", line);
    std::fflush(stdout);
}

std::vector<std::string> played(const GameAudio& game) {
    const auto stand_ins = game.plays().find("powerplay_cue_stand_in");
    std::vector<std::string> lines = {
        fmt::format("audio: director {} updates, cues {}, powerplay cues without a recording {}", game.ticks(),
                    game.plays(), stand_ins == game.plays().end() ? 0 : stand_ins->second)};
    for (const auto& [cue, count] : game.music().starts())
        lines.push_back(fmt::format("audio: music {} started {}", qv_audio::music_cue::name_of(cue), count));
    return lines;
}

std::expected<void, std::string> self_test(Request request, float seconds) {
    auto audio = NativeAudio::open(std::move(request));
    if (!audio) return std::unexpected(audio.error());
    for (const std::string& line : (*audio)->notes()) fmt::print("{}\n", line);

    using Seconds = std::chrono::duration<double>;
    const auto start = std::chrono::steady_clock::now();
    const auto elapsed = [&] { return Seconds(std::chrono::steady_clock::now() - start).count(); };
    for (std::uint64_t tick = 0; elapsed() < seconds; ++tick) {
        (*audio)->update(qv_audio::test_drive::at(tick));
        // Each wait is counted from the start and not from the tick before, so delays do not add
        // up: tick 59 waits until one second after the start. A tick that is late does not wait at
        // all, and the loop catches up.
        std::this_thread::sleep_until(start + std::chrono::duration_cast<std::chrono::steady_clock::duration>(
                                                  Seconds(static_cast<double>(tick + 1) / 60)));
    }
    return {};
}

}  // namespace qv_race_sound
