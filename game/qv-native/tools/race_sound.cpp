// Renders a race to a sound file, as fast as it can. Beside it come two lists: the events that were played, and what
// the sound was told in each tick. The same race always gives the same bytes.
//
//     race_sound OUT.wav --game-dir FOLDER --ticks 3600 --car coupe_01
//
// It takes the race options of the game itself. Unless --script drives, the computer does; without --ai it is against
// seven others then. --rewind T and --respawn T press those buttons at second T, and may be given several times;
// --pp-at N sets off the power play that --powerplay names, at tick N.

#include "qv-race-sound/race_sound.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <string>

#include "qv-audio/wav.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-base/files.hpp"
#include "qv-base/numbers.hpp"
#include "qv-native/command_line.hpp"
#include "qv-native/game_files.hpp"
#include "qv-sandbox/replay.hpp"
#include "qv-system/system.hpp"

namespace {

namespace fs = std::filesystem;
using qv_sandbox::replay::ButtonEvent;

struct Take {
    std::vector<float> sound;
    std::string ticks;   // what the sound was told
    std::string events;  // what it played
    // Lines for the standard output: what assembling had to tell, what was played, and last the
    // peak level.
    std::vector<std::string> notes;
};

constexpr std::uint64_t usual_ticks = 3600;
// The rate must divide by 60 without a remainder, as a tick gets the same number of frames each
// time: 48000 / 60 = 800.
constexpr qv_sound::OutputConfig output{.channels = 2, .sample_rate = 48000, .sample_format = {}};

// Writes one line of the tick list. The columns must keep the order of the heading that record()
// puts together: five of the car, six for each side, then impacts, rub and swooshes. Impacts share
// one column: kind 2 with strength 7.5, tangential 3 and side -1 reads "2:7.5/3.0/-1.0 ".
std::string row(std::uint64_t tick, const qv_audio::Feed& feed) {
    const auto tyres = [](const qv_audio::TyreSide& side) {
        return fmt::format("\t{:.2f}\t{:.2f}\t{:.2f}\t{:.0f}\t{:.2f}\t{}", side.peel, side.skid, side.wheel_spin,
                           side.lockup, side.load, static_cast<int>(side.surface));
    };
    std::string text = fmt::format("{:.2f}\t{:.0f}\t{:.2f}\t{:.1f}\t{:.2f}", static_cast<double>(tick) / 60, feed.rpm,
                                   feed.load, feed.speed_mph, feed.slide);
    text += tyres(feed.left) + tyres(feed.right) + "\t";
    for (const auto& impact : feed.impacts)
        text += fmt::format("{}:{:.1f}/{:.1f}/{:+.1f} ", static_cast<int>(impact.kind), impact.strength,
                            impact.tangential, impact.side);
    // A tick without a rub shows 0.0, the same as one whose rub has no speed.
    return text + fmt::format("\t{:.1f}\t{}\n", feed.rub ? feed.rub->speed : 0, feed.event_cues.size());
}

// One line for each logged event, with the voices it started appended as further columns; an event
// without voices still gets its line. Paths that end in "#tick" are left out.
std::string list(const std::vector<qv_audio::EventLogEntry>& log) {
    std::string text;
    for (const qv_audio::EventLogEntry& entry : log) {
        if (entry.path.ends_with("#tick")) continue;
        text += fmt::format("{:.2f}\t{}\t{:.2f}", static_cast<double>(entry.tick) / 60, entry.path, entry.value);
        for (const auto& voice : entry.voices)
            text += fmt::format("\t{}/{} gain {:.2f} pan {:+.2f}", voice.bank, voice.wave, voice.params.gain,
                                voice.params.pan);
        text += "\n";
    }
    return text;
}

// Takes --rewind and --respawn out of the arguments, with their values.
std::expected<std::vector<ButtonEvent>, std::string> take_buttons(std::vector<std::string>& arguments) {
    std::vector<ButtonEvent> buttons;
    const std::pair<std::string, qv_sandbox::Buttons> options[] = {{"--rewind", {.rewind = true}},
                                                                   {"--respawn", {.respawn = true}}};
    for (const auto& [name, pressed] : options) {
        // Erasing makes the iterator invalid, so the search starts again from the front until the
        // name is gone. That is how an option may be given several times.
        for (auto at = std::ranges::find(arguments, name); at != arguments.end();
             at = std::ranges::find(arguments, name)) {
            // An option that stands last has no value behind it, which must be known before at[1]
            // is read.
            const auto second = at + 1 == arguments.end() ? std::nullopt : qv_base::parse_u32(at[1]);
            if (!second) return std::unexpected(name + " needs a whole number of seconds");
            // Widened before multiplying, as a large second times 60 would not fit into 32 bits.
            const std::uint64_t tick = std::uint64_t{*second} * 60;
            // A press lasts one tick: --rewind 5 holds the button from tick 300 and lets go at
            // 301.
            buttons.push_back({tick, pressed});
            buttons.push_back({tick + 1, {}});
            arguments.erase(at, at + 2);
        }
    }
    // The options were gathered by name, so the times are mixed until here. A stable sort keeps
    // events of the same tick in the order they were added.
    std::ranges::stable_sort(buttons, {}, &ButtonEvent::tick);
    return buttons;
}

// The level's power plays, which a race can do without.
std::optional<qv_sandbox::PowerplayLayer> load_powerplays(const qv_sandbox::Archives& archives,
                                                          const qv_sandbox::Options& options,
                                                          const qv_native::sandbox::Args& args) {
    auto layer = qv_sandbox::PowerplayLayer::load(archives, options, args.powerplay.value_or(""));
    if (layer) return *std::move(layer);
    fmt::print(stderr, "no power plays: {}\n", layer.error());
    return std::nullopt;
}

// Sets up session, power plays and sound, then runs the race tick by tick and mixes the sound of
// each tick right after it. Whatever keeps the race from starting comes back as text; missing
// power plays do not.
std::expected<Take, std::string> record(const qv_native::sandbox::Args& args, std::span<const ButtonEvent> buttons) {
    const auto folder = qv_native::sandbox::game_folder(args);
    const auto files = qv_native::sandbox::race_files(args);
    if (!files) return std::unexpected(files.error());
    const auto script = args.script ? qv_sandbox::Script::parse(*args.script) : qv_sandbox::Script();
    if (!script) return std::unexpected(script.error());
    qv_sandbox::Options options = args.options();
    if (!args.script && !options.ai) options.ai = qv_sandbox::AiOptions{.count = 7};
    // With a script and --ai together the opponents stay, but the player's car is left to the
    // script.
    if (args.script && options.ai) options.ai->autopilot = false;
    auto session = qv_sandbox::Session::create(files->archives(), options);
    if (!session) return std::unexpected(session.error());

    auto powerplays = load_powerplays(files->archives(), options, args);
    // Counted in the session that was made rather than taken from the options, so the sound
    // prepares for the cars that are there.
    const std::uint64_t opponents = session->sim.ai ? session->sim.ai->cars.size() : 0;
    auto request = qv_race_sound::race_request(*folder, files->archives(), options, opponents,
                                               powerplays ? &*powerplays : nullptr);
    request.track = args.music_track.value_or(request.track);
    request.limiter = args.audio_limiter;
    auto [game, feeder, notes] = qv_race_sound::assemble(std::move(request), output);
    // Must come before the first tick, since the event list at the end is written from this log.
    game.log_events();

    Take take{.notes = std::move(notes)};
    take.ticks = "s\trpm\tload\tmph\tslide";
    for (const char* side : {"left", "right"})
        take.ticks += fmt::format("\t{0} peel\t{0} skid\t{0} spin\t{0} lockup\t{0} load\t{0} surface", side);
    take.ticks += "\timpacts\trubs\tswooshes\n";
    constexpr std::size_t frames = output.sample_rate / 60;
    const std::uint64_t ticks = args.ticks.value_or(usual_ticks);
    // Room for the whole race at once, left and right side by side: 2 * 800 * 3600 = 5760000
    // samples for the usual length. Tick 2 then fills the 1600 samples from 3200 on.
    take.sound.resize(2 * frames * ticks);
    // The order matters: the session moves first, then the power plays look at where it stands,
    // then the sounds of this tick are played and the feed is read. Rendering comes last, so that
    // what happened in a tick is heard from the start of its own slice.
    for (std::uint64_t tick = 0; tick < ticks; ++tick) {
        if (powerplays && tick == args.pp_at) powerplays->trigger();
        session->tick_with(script->at(tick), qv_sandbox::replay::held_at(buttons, tick));
        if (powerplays) powerplays->tick(session->sim);
        for (const std::string_view sound : session->sim.sounds) game.play_event({}, sound);
        // The feeder gives nothing before the session has a last tick, so this has to follow
        // tick_with.
        const auto feed = feeder->feed(*session, powerplays ? powerplays->cues : std::vector<qv_sandbox::AudioCue>());
        game.update(*feed);
        take.ticks += row(tick, *feed);
        game.mixer()->mixer.render(std::span(take.sound).subspan(2 * frames * tick, 2 * frames));
    }
    const auto& levels = game.mixer()->mixer.levels;
    std::ranges::move(qv_race_sound::played(game), std::back_inserter(take.notes));
    take.notes.push_back(fmt::format("peak {:.3f}, {} samples cut off", levels.peak, levels.clipped));
    take.events = list(*game.event_log());
    return take;
}

int fail(const std::string& text) {
    std::fprintf(stderr, "%s\n", text.c_str());
    return 1;
}

}  // namespace

int main(int argument_count, char** argument_values) {
    auto arguments = qv_system::arguments(argument_count, argument_values);
    if (arguments.empty()) return fail("usage: race_sound OUT.wav [race options]");
    // Takes its options out of the list before parse_args gets the rest. The first argument is the
    // sound file and is held back from the parser as well.
    const auto buttons = take_buttons(arguments);
    if (!buttons) return fail(buttons.error());
    const auto line = qv_native::parse_args(std::span(arguments).subspan(1));
    if (!line) return fail(line.error());
    // The whole race is recorded before a file is opened, so a race that fails leaves earlier
    // results as they were.
    const auto take = record(line->args, *buttons);
    if (!take) return fail(take.error());
    for (const std::string& note : take->notes) std::puts(note.c_str());

    const fs::path sound = qv_base::path_from_utf8(arguments[0]);
    // Replaces the ending of the sound file: race.wav gets race.events.tsv and race.ticks.tsv
    // beside it.
    const auto beside = [&](const char* ending) { return fs::path(sound).replace_extension(ending); };
    const std::vector<std::uint8_t> wav = qv_audio::wav::encode(take->sound, output.sample_rate);
    // The spans point into `wav` and `take`, which therefore have to live until the files are
    // written.
    const std::pair<fs::path, std::span<const std::uint8_t>> files[] = {
        {sound, wav},
        {beside("events.tsv"), qv_base::bytes_of(take->events)},
        {beside("ticks.tsv"), qv_base::bytes_of(take->ticks)}};
    // Stops at the first file that cannot be written; those before it stay.
    for (const auto& [path, bytes] : files)
        if (const auto written = qv_base::write_file(path, bytes); !written)
            return fail(qv_base::utf8_from_path(path) + ": " + written.error().message());
    return 0;
}
