/*
 * Composes the race music from formulas and packs it as an event project. Instrument functions add
 * notes to a Mix, pattern functions place those notes on a grid of sixteenths, and Mix::sound
 * takes a finished copy at a chosen moment. loops() lets one mix grow and copies it after each
 * stage, so the order of its calls decides what a section contains. add_music appends the finish
 * stingers and gives each sound an event of the same name.
 */
#include <array>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/sounds.hpp"
#include "writers/functions.hpp"

// The music of a race: loops of eight bars over the same chords, with more instruments from section to section, so that
// one may take over from the other at any time.
namespace demo {

namespace {

using namespace sounds;

// Half of nine frames, so an even number of steps fills whole frames: the 128 steps of a loop make
// 576. Changing this changes the tempo and may break that fit.
constexpr std::size_t step = 9 * mpeg_audio::frame / 2;  // a sixteenth note, at 128 beats a minute
constexpr int bar = 16;                                  // steps
constexpr float step_seconds = static_cast<float>(step) / rate;

// Notes are counted in half tones from the A below the middle of a piano.
float pitch(int note) {
    // Twelve half tones double the frequency: 0 gives 220 Hz, 12 gives 440 Hz and -12 gives 110
    // Hz.
    return 220 * exp2(static_cast<float>(note) / 12);
}

// In stereo. What still sounds at the end of a loop sounds at its beginning.
class Mix {
public:
    // Left and right samples alternate, hence two floats for each moment.
    Mix(int steps, bool loops) : samples_(2 * step * static_cast<std::size_t>(steps)), loops_(loops) {}

    // `side` goes from -1, on the left, to 1.
    void add(int at, float seconds, float loudness, float side, const Formula& formula) {
        constexpr float fade = 0.004f;
        const std::size_t start = step * static_cast<std::size_t>(at), frames = samples_.size() / 2;
        // The nearer side keeps its full loudness and only the other drops: 0.6 gives 0.4 on the
        // left and 1 on the right, and 0 gives 1 on both.
        const float left = loudness * std::min(1 - side, 1.0f), right = loudness * std::min(1 + side, 1.0f);
        // The formula gets the time since its own note began and is called once per sample in
        // order, which the noise and filters inside some formulas depend on.
        for (std::size_t i = 0; i < static_cast<std::size_t>(seconds * rate); ++i) {
            if (!loops_ && start + i >= frames) break;
            const float time = static_cast<float>(i) / rate;
            const float value = formula(time) * std::min({time / fade, (seconds - time) / fade, 1.0f});
            // Wrapping puts the tail of a late note at the start of the loop. The last pad begins
            // at step 96, lasts 32 steps and 0.6 s, and so rings on over step 0 without a seam.
            float* const frame = &samples_[2 * ((start + i) % frames)];
            frame[0] += left * value;
            frame[1] += right * value;
        }
    }

    // Works on a copy, so the mix stays unscaled and can take more instruments afterwards. Each
    // copy is brought to the same peak, however many instruments it holds.
    Sound sound(const std::string& name) const {
        std::vector<float> samples = samples_;
        // Only a mix that doesn't loop fades out. The count is in floats, two per moment, so
        // `rate` of them last half a second.
        const std::size_t fade = loops_ ? 0 : std::min<std::size_t>(samples.size(), rate);
        for (std::size_t i = 0; i < fade; ++i)
            samples[samples.size() - 1 - i] *= static_cast<float>(i) / static_cast<float>(fade);
        set_peak(samples, 0.31f);
        return {.name = name, .samples = std::move(samples), .channels = 2, .loops = loops_};
    }

private:
    std::vector<float> samples_;
    bool loops_;
};

void kick(Mix& mix, int at) {
    // The pitch falls quickly from about 91 Hz to 46 Hz: the slope of the phase is 46 + 1.6 * 28 *
    // exp(-28 * t).
    mix.add(at, 0.28f, 0.9f, 0, [](float t) { return sine(46 * t + 1.6f * (1 - exp(-28 * t))) * exp(-9 * t); });
}

void snare(Mix& mix, int at) {
    mix.add(at, 0.22f, 0.45f, 0.1f, [noise = Noise{7}, band = Filter()](float t) mutable {
        return 1.4f * band.band(noise.next(), 1900, 0.6f) * exp(-17 * t) + 0.5f * sine(185 * t) * exp(-26 * t);
    });
}

void hat(Mix& mix, int at, float loudness) {
    // Seeding with the step makes hats differ from one another yet come out the same on each run.
    // Those of the beat fall on the right, those of add_haste on the left.
    mix.add(at, 0.07f, loudness, at % 4 == 2 ? 0.3f : -0.3f,
            [noise = Noise{static_cast<std::uint32_t>(at)}, band = Filter()](float t) mutable {
                return band.band(noise.next(), 8500, 1.1f) * exp(-60 * t);
            });
}

void bass(Mix& mix, int at, int note, int steps) {
    // Two octaves below the written note, so the root of the first chord sounds at 55 Hz.
    const float hz = pitch(note) / 4, seconds = step_seconds * static_cast<float>(steps);
    mix.add(at, seconds, 0.5f, 0, [=](float t) {
        float wave = 0;
        // Seven overtones, the higher ones weaker and sooner gone, so the note starts bright and
        // turns dull.
        for (int i = 1; i <= 7; ++i)
            wave +=
                sine(hz * static_cast<float>(i) * t) / static_cast<float>(i) * exp(-static_cast<float>(i) * 2.2f * t);
        return wave * exp(-2 * t);
    });
}

void pluck(Mix& mix, int at, int note, float loudness, float side) {
    const float hz = pitch(note);
    mix.add(at, 0.5f, loudness, side, [=](float t) {
        return (sine(hz * t + 0.25f * sine(2 * hz * t) * exp(-14 * t)) + 0.2f * sine(3.003f * hz * t) * exp(-12 * t)) *
               exp(-7 * t);
    });
}

// A soft chord: each of its notes twice, a little apart.
void pad(Mix& mix, int at, const std::array<int, 3>& notes, int steps, float loudness) {
    // The extra 0.6 s is the fade-out below, which overlaps the swell of the next chord so that no
    // gap opens between them.
    const float seconds = step_seconds * static_cast<float>(steps) + 0.6f;
    for (const int note : notes) {
        for (const float side : {-0.6f, 0.6f}) {
            // At 220 Hz the pair lies at 219.67 and 220.33 Hz, which makes a slow beating.
            const float hz = pitch(note) * (1 + 0.0025f * side);
            mix.add(at, seconds, loudness, side, [=](float t) {
                const float swell = std::min({t / 0.5f, (seconds - t) / 0.6f, 1.0f});
                return swell * (sine(hz * t) + 0.3f * sine(2 * hz * t) + 0.12f * sine(3 * hz * t));
            });
        }
    }
}

// Two bars of each. The first note is the root.
constexpr std::array<int, 3> chords[] = {{0, 3, 7}, {-4, 0, 3}, {3, 7, 10}, {-2, 2, 5}};  // A minor, F, C, G
// Dividing a step by chord_steps gives its chord: step 70 belongs to chord 2. This stays inside
// the array only for steps below loop_steps.
constexpr int chord_steps = 2 * bar, loop_steps = 4 * chord_steps;

void add_pads(Mix& mix) {
    for (int i = 0; i < 4; ++i) pad(mix, i * chord_steps, chords[i], chord_steps, 0.05f);
}

void add_beat(Mix& mix) {
    for (int at = 0; at < loop_steps; at += 2) {
        if (at % 4 == 0) kick(mix, at);
        if (at % 4 == 2) hat(mix, at, 0.2f);
        // The bass rests on the first and third beats, where the kick stands alone, and jumps up
        // an octave on the last eighth of each bar.
        if (at % 8 != 0) bass(mix, at, chords[at / chord_steps][0] + (at % 16 == 14 ? 12 : 0), 2);
    }
}

void add_arpeggio(Mix& mix) {
    constexpr int order[] = {0, 1, 2, 1, 2, 0, 1, 2};
    for (int at = 0; at < loop_steps; at += 2) {
        const int turn = at / 2 % 8;
        // The last three of eight notes go an octave higher. At step 10 the turn is 5, which picks
        // the root of the first chord, 0, and plays it as 24, or 880 Hz.
        const int note = chords[at / chord_steps][order[turn]] + (turn >= 5 ? 24 : 12);
        pluck(mix, at, note, 0.16f, turn % 2 == 0 ? -0.5f : 0.5f);
    }
}

void add_melody(Mix& mix) {
    struct Note {
        int at, note;
    };
    constexpr Note notes[] = {{0, 12},  {6, 15},  {12, 19},  {20, 17},  {26, 15},  {32, 12},
                              {38, 15}, {44, 20}, {52, 19},  {64, 15},  {70, 19},  {76, 22},
                              {84, 19}, {96, 14}, {102, 17}, {108, 22}, {116, 17}, {122, 14}};
    for (const auto& [at, note] : notes) pluck(mix, at, note, 0.28f, 0.15f);
}

// For the last metres: something on every sixteenth.
void add_haste(Mix& mix) {
    // Odd steps only, as beat and arpeggio already fill the even ones.
    for (int at = 1; at < loop_steps; at += 2) {
        hat(mix, at, 0.1f);
        pluck(mix, at, chords[at / chord_steps][at / 2 % 3] + 24, 0.1f, at % 4 == 1 ? 0.6f : -0.6f);
    }
}

// Each section of the race adds something to the one before.
std::vector<Sound> loops() {
    Mix mix(loop_steps, true);
    add_pads(mix);
    // The result screen has pads and arpeggio but no beat. A separate copy is needed because the
    // first race section is to have the beat without the arpeggio.
    Mix result = mix;
    add_arpeggio(result);
    std::vector<Sound> sections = {result.sound("ResultScreen")};
    add_beat(mix);
    sections.push_back(mix.sound("RaceSection01"));
    add_arpeggio(mix);
    for (int at = 4; at < loop_steps; at += 8) snare(mix, at);
    sections.push_back(mix.sound("RaceSection02"));
    add_melody(mix);
    sections.push_back(mix.sound("RaceSection03"));
    add_haste(mix);
    sections.push_back(mix.sound("RaceSectionDash"));
    return sections;
}

// At the finish: the better the place, the higher it climbs.
Sound stinger(const std::string& name, const std::vector<int>& notes) {
    // Three bars leave room for the longest run: seven notes take 14 steps, and the closing chord
    // ends before step 36 of 48. What goes past the end would be cut off.
    Mix mix(3 * bar, false);
    int at = 0;
    for (const int note : notes) {
        pluck(mix, at, note, 0.35f, 0);
        pluck(mix, at, note + 12, 0.15f, 0.4f);
        at += 2;
    }
    // Root, fifth and octave below and up to the last note. Without a third the chord suits both
    // the major runs and the minor one. `notes` must not be empty.
    pad(mix, at, {notes.back() - 12, notes.back() - 5, notes.back()}, bar, 0.12f);
    kick(mix, at);
    return mix.sound(name);
}

}  // namespace

void add_music(Game& game) {
    std::vector<Sound> bank = loops();
    // Taken before the stingers are appended: indices below it go to the track folder, the others
    // to the stingers.
    const std::size_t first_stinger = bank.size();
    bank.push_back(stinger("1st_place", {0, 4, 7, 12, 16, 19, 24}));
    bank.push_back(stinger("2nd_place", {0, 4, 7, 12, 16}));
    bank.push_back(stinger("3rd_place", {0, 4, 7, 12}));
    bank.push_back(stinger("loose", {12, 7, 3, 0}));
    EventProject project{
        .name = "Music",
        .folders = {{.name = "InGame_Track_01", .events = {}}, {.name = "FinishStingers", .events = {}}},
        .choices = {}};
    for (std::size_t i = 0; i < bank.size(); ++i) {
        // The position in the bank doubles as the number of the choice, so the bank must not be
        // reordered after this.
        SoundEvent event = simple(bank[i].name, static_cast<std::uint16_t>(i));
        event.layers[0].sounds[0].loops = bank[i].loops;
        project.folders[i < first_stinger ? 0 : 1].events.push_back(event);
    }
    add_project_file(game, "music/music", project, bank);
}

}  // namespace demo
