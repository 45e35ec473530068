/*
 * Checks the sounds that the mixer, limiter, clips, synth and sound set give, against numbers
 * worked out by hand. The mixer tests play clips that are steady or whose samples tell their own
 * position, then read gain, position and timing back from interleaved stereo blocks. A mixer keeps
 * its voices and gains from one render to the next, and a gain glides over one block, so the size
 * of each block matters. A mono clip in the middle comes out at 0.8 times the square root of 0.5,
 * about 0.5657, on either side.
 */
#include "qv-audio/mixer.hpp"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <numeric>

#include "qv-audio/sound_set.hpp"
#include "qv-audio/synth.hpp"

namespace qv_audio {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatEq;
using testing::FloatNear;

constexpr std::uint32_t rate = 48000;

Clip constant(float value, std::size_t frames, std::uint8_t channels = 1, std::uint32_t sample_rate = rate) {
    return {std::vector<float>(frames * channels, value), channels, sample_rate};
}
// Frame n holds n / 100, so a rendered value tells which position of the clip was read, fractions
// included.
Clip counting(std::size_t frames, std::optional<Clip::Loop> loop = {}) {
    std::vector<float> samples(frames);
    std::iota(samples.begin(), samples.end(), 0.0f);
    for (float& sample : samples) sample /= 100;  // below what is clipped
    return {samples, 1, rate, loop};
}

std::vector<float> render(Mixer& mixer, std::size_t frames) {
    std::vector<float> block(2 * frames);
    mixer.render(block);
    return block;
}
// What a clip in the middle gives on the left, back on the clip's own scale.
std::vector<float> heard(Mixer& mixer, std::size_t frames) {
    std::vector<float> left;
    const auto block = render(mixer, frames);
    // Undoes the mixer's gain for the middle and the division in counting: frame 5 holds 0.05, is
    // rendered as 0.0283 and comes back as 5.
    for (std::size_t i = 0; i < block.size(); i += 2) left.push_back(block[i] / (0.8f * std::sqrt(0.5f)) * 100);
    return left;
}

TEST(Mixer, SpreadsAClipOverBothSides) {
    struct Case {
        std::uint8_t channels;
        float pan;
        float left, right;
    };
    // A mono clip shares its power between the sides, while a stereo one keeps 0.8 on both in the
    // middle. A pan of 3 has to sound like 1, fully right.
    for (const auto& [channels, pan, left, right] :
         {Case{1, 0, 0.56568545f, 0.56568545f}, Case{2, 0, 0.8f, 0.8f}, Case{1, -1, 0.8f, 0}, Case{1, 3, 0, 0.8f}}) {
        Mixer mixer(rate);
        mixer.play(constant(1, 100, channels), {.pan = pan}, false);
        EXPECT_THAT(render(mixer, 2), ElementsAre(FloatNear(left, 1e-6f), FloatNear(right, 1e-6f),
                                                  FloatNear(left, 1e-6f), FloatNear(right, 1e-6f)));
    }
}

// The clip holds 0 to 9, yet 8 is the last value heard: the voice ends on reaching the last frame,
// which leaves silence from the tenth frame on.
TEST(Mixer, PlaysOnceUpToTheLastFrame) {
    Mixer mixer(rate);
    const VoiceHandle voice = mixer.play(counting(10), {}, false);
    EXPECT_THAT(heard(mixer, 12), ElementsAre(0, FloatNear(1, 1e-4f), FloatNear(2, 1e-4f), FloatNear(3, 1e-4f),
                                              FloatNear(4, 1e-4f), FloatNear(5, 1e-4f), FloatNear(6, 1e-4f),
                                              FloatNear(7, 1e-4f), FloatNear(8, 1e-4f), 0, 0, 0));
    EXPECT_FALSE(mixer.is_playing(voice));
}

TEST(Mixer, RepeatsTheLoopOfAClip) {
    Mixer mixer(rate);
    // Both ends belong to the loop, so 2, 3, 4 and 5 repeat and 5 is followed by 2. Frames 0 and 1
    // are heard once, as the lead-in.
    mixer.play(counting(10, Clip::Loop{2, 5}), {}, true);
    render(mixer, 1);  // the fade-in
    const auto played = heard(mixer, 9);
    const float expected[] = {1, 2, 3, 4, 5, 2, 3, 4, 5};
    for (std::size_t i = 0; i < 9; ++i) EXPECT_NEAR(played[i], expected[i], 1e-3f) << i;
}

// Half the sample rate at three times the pitch moves the voice 0.5 * 3 = 1.5 clip frames per
// output frame. The expected values 0, 1.5, 3 and 4.5 therefore also need blending between
// neighbouring samples.
TEST(Mixer, PlaysAtTheClipsSpeedAndPitch) {
    Mixer mixer(rate);
    Clip clip = counting(50);
    clip.sample_rate = rate / 2;
    mixer.play(clip, {.pitch = 3}, false);
    const auto played = heard(mixer, 4);
    for (std::size_t i = 0; i < 4; ++i) EXPECT_NEAR(played[i], 1.5f * static_cast<float>(i), 1e-3f) << i;
}

TEST(Mixer, NeverStepsBetweenGains) {
    Mixer mixer(rate);
    // The last value is kept from call to call, so a jump at the seam of two blocks counts as
    // well. It starts at 0, which makes the very first frame a step from silence.
    auto largest_step = [last = 0.0f](const std::vector<float>& block) mutable {
        float largest = 0;
        for (std::size_t i = 0; i < block.size(); i += 2) {
            largest = std::max(largest, std::abs(block[i] - last));
            last = block[i];
        }
        return largest;
    };
    // The widest change, from silence to 0.5657, spread evenly over 100 frames gives steps of
    // 0.005657. The factor 1.01 leaves room for rounding.
    constexpr float glide = 1.01f * 0.5657f / 100;  // over a block of 100 frames
    const VoiceHandle voice = mixer.play(constant(1, 1000), {}, true);
    EXPECT_LE(largest_step(render(mixer, 100)), glide) << "begins";
    mixer.set_params(voice, {.gain = 0.5f});
    EXPECT_LE(largest_step(render(mixer, 100)), glide) << "changes";
    mixer.stop(voice);
    EXPECT_FALSE(mixer.is_playing(voice)) << "though it fades out";
    EXPECT_LE(largest_step(render(mixer, 100)), glide) << "ends";
    EXPECT_THAT(render(mixer, 10), Each(0));
}

// The second voice gets the slot of the first, so the slot alone cannot tell them apart. Changes
// through the old handle, or through an empty one, must not reach the new voice.
TEST(Mixer, ForgetsAHandleOnceItsVoiceHasEnded) {
    Mixer mixer(rate);
    const VoiceHandle first = mixer.play(constant(1, 5), {}, false);
    render(mixer, 10);
    const VoiceHandle second = mixer.play(constant(1, 1000), {}, false);
    ASSERT_EQ(first.slot, second.slot);
    mixer.set_params(first, {.gain = 0});
    mixer.stop(first);
    mixer.stop({});
    // Gives a wrongly applied gain or stop the time to show before the voice is looked at.
    render(mixer, 10);
    EXPECT_TRUE(mixer.is_playing(second));
    EXPECT_NEAR(render(mixer, 1)[0], 0.5657f, 1e-4f);
}

// Values from damaged files must neither hold up the sound nor silence it for good.
TEST(Mixer, SurvivesSenselessParameters) {
    constexpr float nan = std::numeric_limits<float>::quiet_NaN(), infinite = std::numeric_limits<float>::infinity();
    Mixer mixer(rate);
    // The loop begins behind its own end and both lie outside the three frames, so the position
    // has to be brought back into the clip whatever the pitch is.
    for (const VoiceParams& params :
         {VoiceParams{.pitch = 1e30f}, {.pitch = infinite}, {.pitch = nan}, {.pitch = -1}, {.gain = nan}, {.pan = nan}})
        mixer.play(counting(3, Clip::Loop{7, 2}), params, true);
    // A looping clip without frames has no position to return to.
    mixer.play({}, {}, true);
    for (int i = 0; i < 5; ++i)
        for (const float value : render(mixer, 1000)) ASSERT_TRUE(std::isfinite(value));
}

// The limiter remembers what it heard, so it must not hear what is no number.
TEST(Mixer, IsHeardAgainAfterSenselessSound) {
    constexpr float nan = std::numeric_limits<float>::quiet_NaN(), largest = std::numeric_limits<float>::max();
    Mixer mixer(rate);
    mixer.set_limiter(Limiter(rate, true));
    // Only the first block is spoilt, so whatever is wrong later comes from state that the mixer
    // or limiter kept.
    mixer.add_source([&, damaged = true](std::span<float> block) mutable {
        if (damaged) std::ranges::fill(block, nan);
        damaged = false;
    });
    // Gains at both ends of the float range bring the sums close to overflow, from either side.
    for (const float gain : {largest, -largest}) mixer.play(counting(90), {.gain = gain}, false);
    render(mixer, 100);
    mixer.play(counting(90), {}, true);
    const std::vector<float> sound = render(mixer, 2 * rate);
    for (const float value : sound) ASSERT_TRUE(std::isfinite(value));
    // The last 200 values are 100 frames, more than one pass of the 90-frame clip, so its loud end
    // is among them however the loop falls. The two seconds before give the limiter time to
    // recover.
    EXPECT_GT(std::ranges::max(std::span(sound).last(200)), 0.1f);
}

TEST(Mixer, PlaysSourcesOnBothSidesAndKeepsOddEndsSilent) {
    Mixer mixer(rate);
    for (int i = 0; i < 2; ++i)
        mixer.add_source([](std::span<float> block) {
            for (float& value : block) value += 0.25f;
        });
    // Left without values, so the 0 expected in the third place must be written by the mixer. Two
    // sources of 0.25 add up to 0.5, times 0.8 is 0.4.
    std::array<float, 3> block;
    mixer.render(block);
    EXPECT_THAT(block, ElementsAre(FloatEq(0.4f), FloatEq(0.4f), 0));
}

// Without a limiter set, 2 * 0.8 = 1.6 is cut to 1. The peak is taken before the cut, and three
// frames on two sides count as six clipped values.
TEST(Mixer, CutsWhatIsTooLoudAndTellsIt) {
    Mixer mixer(rate);
    mixer.play(constant(2, 100, 2), {}, false);
    EXPECT_THAT(render(mixer, 3), Each(1));
    EXPECT_EQ(mixer.levels.clipped, 6u);
    EXPECT_FLOAT_EQ(mixer.levels.peak, 1.6f);
}

// The limiter delays the sound by 95 frames, so that it can lower the gain before a loud frame
// comes out. Frame 100 leaves at frame 195, brought down from 1 to 0.9.
TEST(Limiter, IsQuietInTimeForALoudFrame) {
    Limiter limiter(rate, false);
    std::vector<float> sound(2 * 300, 0.1f);
    sound[200] = sound[201] = 1;  // frame 100
    limiter.process(sound);
    EXPECT_NEAR(sound[2 * 195], 0.9f, 1e-5f) << "95 frames later";
    // The quiet frames before the peak may only get quieter as the gain goes down. At 194 the next
    // frame is the peak itself, hence the allowance of 1.
    for (std::size_t i = 100; i < 195; ++i) EXPECT_GE(sound[2 * i], sound[2 * i + 2] - (i == 194 ? 1 : 0)) << i;
    EXPECT_EQ(limiter.stats.frames, 300u);
    EXPECT_NEAR(limiter.stats.largest_reduction, 0.915f, 0.001f) << "dB: 20 log 0.9";
}

TEST(Limiter, TakesOutWhatDoesNotSwing) {
    Limiter limiter(rate, true);
    std::vector<float> sound(2 * rate, 0.5f);
    limiter.process(sound);
    EXPECT_LT(std::abs(sound.back()), 1e-3f);
}

// The overlap is taken off the length: 80 frames are asked for, half of 100 is 50, and 100 - 50
// leaves 50 frames that loop from 0 to 49.
TEST(Clip, MeltsItsEndIntoItsBeginning) {
    const Clip loop = constant(1, 100).crossfade_looped(80);
    EXPECT_EQ(loop.frames(), 50u) << "at most half of it is used";
    EXPECT_EQ(loop.loop, (Clip::Loop{0, 49}));
    // The fades follow cosine and sine, whose squares add up to 1. The angle 0.0157 is half a step
    // when a quarter turn is cut into 50.
    EXPECT_NEAR(loop.samples->at(0), std::cos(0.0157f) + std::sin(0.0157f), 1e-3f);
    EXPECT_EQ(Clip().crossfade_looped(10).frames(), 0u);
}

TEST(Synth, ComputesTheSameSoundsEverywhere) {
    struct Case {
        const char* name;
        Clip clip;
        std::size_t frames;
        float first;
        bool loops;
    };
    // The lengths follow from the rate: 14400 frames are the 0.3 s asked of the beep, 96000 the 2
    // s of the wind. NAN stands for a first sample that is not compared.
    const Case cases[] = {{"engine", synth::engine_loop(rate), 48000, 0.45999f, true},
                          {"heavy", synth::thump(rate, 0.9f, 31), 30240, NAN, false},
                          {"landing", synth::thump(rate, 0.5f, 91), 20640, -0.29671f, false},
                          {"beep", synth::beep(rate, 440, 0.3f), 14400, 0, false},
                          {"skid", synth::skid_loop(rate), 72000, NAN, true},
                          {"wind", synth::noise_loop(rate, 2, 900, 119), 96000, NAN, true}};
    for (const auto& [name, clip, frames, first, loops] : cases) {
        EXPECT_EQ(clip.frames(), frames) << name;
        EXPECT_EQ(clip.loop.has_value(), loops) << name;
        if (!std::isnan(first)) {
            EXPECT_NEAR(clip.samples->at(0), first, 1e-5f) << name;
        }
    }
    const Clip blast = synth::blast(rate, 1.6f, 5);
    // The peak may lie on either side of zero, so the larger of both extremes is held against 0.7.
    const auto [low, high] = std::ranges::minmax(*blast.samples);
    EXPECT_NEAR(std::max(-low, high), 0.7f, 1e-6f);
}

TEST(SoundSet, TellsWhatStandsInAndTakesTurns) {
    SoundSet set = SoundSet::stand_ins(8000);
    auto lines = set.report();
    ASSERT_EQ(lines.size(), 9u);
    EXPECT_EQ(lines.front(), "Engine: STAND-IN (harmonic stack, no grain recording in the install)");
    EXPECT_EQ(lines[3], "ImpactSmall: STAND-IN (decaying thump), STAND-IN (decaying thump), STAND-IN (decaying thump)");
    EXPECT_EQ(set.take(Sfx::Ambience), nullptr);

    set.set(Sfx::Wind, {});
    EXPECT_EQ(set.report(), lines);
    set.set(Sfx::Wind,
            {{constant(0.1f, 5), BankSample{"a", "low", 0}}, {constant(0.2f, 5), BankSample{"a", "high", 1}}});
    EXPECT_EQ(set.report()[1], "Wind: a/low, a/high");
    // Turns begin with the second clip and wrap around to the first.
    for (const float expected : {0.2f, 0.1f, 0.2f}) EXPECT_EQ(set.take(Sfx::Wind)->samples->front(), expected);
}

}  // namespace
}  // namespace qv_audio
