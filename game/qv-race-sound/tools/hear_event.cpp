// Lists the events that races play and the sounds that stand in for missing ones, or plays one of them to a sound file:
// once, with a value for the event's first parameter.
//
//     hear_event GAME_FOLDER
//     hear_event GAME_FOLDER OUT.wav Collision/Generic/Generic 0.8
//     hear_event GAME_FOLDER OUT.wav ImpactLarge

#include <cstdio>
#include <string>

#include "qv-audio/game_audio.hpp"
#include "qv-audio/wav.hpp"
#include "qv-base/files.hpp"
#include "qv-base/numbers.hpp"
#include "qv-race-sound/archive_sounds.hpp"
#include "qv-sandbox/game_files.hpp"
#include "qv-system/system.hpp"

namespace {

// Counts through the values of Sfx from 0 up to and including Blast and compares each one's name.
// Blast therefore has to stay the last value, as one placed after it would not be found.
std::optional<qv_audio::Sfx> substitute(std::string_view name) {
    for (int i = 0; i <= static_cast<int>(qv_audio::Sfx::Blast); ++i)
        if (name_of(static_cast<qv_audio::Sfx>(i)) == name) return static_cast<qv_audio::Sfx>(i);
    return std::nullopt;
}

int fail(const std::string& text) {
    std::fprintf(stderr, "%s\n", text.c_str());
    return 1;
}

}  // namespace

int main(int argument_count, char** argument_values) {
    const auto arguments = qv_system::arguments(argument_count, argument_values);
    if (arguments.size() != 1 && arguments.size() != 3 && arguments.size() != 4)
        return fail("usage: hear_event GAME_FOLDER [OUT.wav EVENT [VALUE]]");
    const auto resident = qv_sandbox::open_resident(qv_base::path_from_utf8(arguments[0]));
    if (!resident) return fail(resident.error());
    auto [events, problems] = qv_race_sound::event_bank(*resident);
    // Only the printing of fail() is wanted here. Its result is dropped, so a bank with problems
    // is still listed or played.
    for (const std::string& problem : problems) fail(problem);
    constexpr std::uint32_t rate = 48000, seconds = 3;
    const auto stand_ins = qv_audio::SoundSet::stand_ins(rate);
    if (arguments.size() == 1) {
        for (const std::string& path : events.event_paths()) std::puts(path.c_str());
        for (const std::string& line : stand_ins.report()) std::puts(line.c_str());
        return 0;
    }

    qv_audio::GameAudio audio(rate, {}, {});
    audio.use_event_bank(std::move(events));
    // A value that does not parse counts as 0, just like one left out.
    const float value = arguments.size() > 3 ? qv_base::parse_f32(arguments[3]).value_or(0) : 0;
    const auto sfx = substitute(arguments[2]);
    if (const qv_audio::Clip* clip = sfx ? stand_ins.first(*sfx) : nullptr) {
        audio.mixer()->mixer.play(*clip, {}, clip->loop.has_value());
    } else if (audio.play_event({}, arguments[2], value) == 0) {
        return fail(arguments[2] + " plays nothing");
    }
    // Two channels at 48000 samples a second for 3 seconds make 288000 floats. Whatever sounds
    // longer is cut off there.
    std::vector<float> sound(std::size_t{2} * rate * seconds);
    audio.mixer()->mixer.render(sound);
    const auto written = qv_base::write_file(qv_base::path_from_utf8(arguments[1]), qv_audio::wav::encode(sound, rate));
    return written ? 0 : fail(arguments[1] + ": " + written.error().message());
}
