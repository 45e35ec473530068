#include "qv-audio-formats/mpeg.hpp"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "qv-audio-formats/decode.hpp"
#include "qv-audio-formats/mp2_tables.hpp"
#include "qv-base/testing/damage.hpp"
#include "writers/mpeg_audio.hpp"

namespace qv_audio_formats {
namespace {

using decode::decode_mpeg;
using demo::Bytes;
using testing::Each;
using testing::FloatEq;
using testing::FloatNear;

// Bits of a frame, the highest of each number first.
struct Bits {
    Bytes bytes;
    unsigned free = 0;  // bits of the last byte

    Bits& put(unsigned value, unsigned count) {
        while (count-- > 0) {
            if (free == 0) {
                bytes.push_back(0);
                free = 8;
            }
            bytes.back() |= static_cast<std::uint8_t>((value >> count & 1) << --free);
        }
        return *this;
    }
};

// 64 kbit/s in mono. Only the lowest subband sounds: 2/3, 0, -2/3, 0, over and over.
Bytes tone_frame() {
    Bits bits;
    bits.put(0xFFFD, 16).put(4, 4).put(0, 4).put(0xC0, 8);
    bits.put(1, 4);                               // three levels
    for (int i = 1; i < 11; ++i) bits.put(0, 4);  // silence in all others
    for (int i = 11; i < 23; ++i) bits.put(0, 3);
    for (int i = 23; i < 27; ++i) bits.put(0, 2);
    bits.put(2, 2).put(3, 6);  // one scale factor for the whole frame: 1
    constexpr unsigned pattern[] = {2, 1, 0, 1};
    for (int i = 0; i < 36; i += 3) {
        const auto at = [&](int k) { return pattern[(i + k) % 4]; };
        bits.put(at(0) + 3 * at(1) + 9 * at(2), 5);
    }
    bits.bytes.resize(208);
    return bits.bytes;
}

Bytes tone_stream(int frames) {
    demo::ByteBuilder stream;
    for (int i = 0; i < frames; ++i) stream.append(tone_frame());
    return stream.bytes;
}

TEST(MpegAudio, GivesACleanToneForAPatternInOneSubband) {
    const Bytes stream = tone_stream(8);
    const auto sound = decode_mpeg(stream);
    ASSERT_TRUE(sound);
    EXPECT_EQ(sound->channels, 1);
    EXPECT_EQ(sound->sample_rate, 44100u);
    ASSERT_EQ(sound->frames(), 9216u);

    constexpr int period = 128, start = 1024;
    double sine = 0, cosine = 0, power = 0;
    for (int i = 0; i < 32 * period; ++i) {
        const double sample = sound->samples[start + i], angle = 2 * std::numbers::pi * i / period;
        sine += sample * std::sin(angle) / (16 * period);
        cosine += sample * std::cos(angle) / (16 * period);
        power += sample * sample / (16 * period);
    }
    EXPECT_NEAR(std::hypot(sine, cosine), 2 / 3.0, 1e-4);
    EXPECT_NEAR(std::sqrt(power), 2 / 3.0, 1e-4) << "there is something beside the tone";
}

// The two halves of each filter complete the other. One wrong entry breaks this, which a tone does not show.
TEST(MpegAudio, HasAWindowThatLosesNothing) {
    const auto window = mp2_tables::window();
    const auto filter = [&](int i) { return (i / 64 % 2 == 1 ? -1.0 : 1.0) * window[i]; };
    for (int k = 0; k < 32; ++k) {
        for (int distance = 0; distance < 8; ++distance) {
            double sum = 0;
            for (int i = 0; i + distance < 8; ++i) {
                for (const int half : {0, 32})
                    sum += filter(k + half + 64 * i) * filter(k + half + 64 * (i + distance));
            }
            EXPECT_NEAR(sum, distance == 0 ? 2 : 0, 1.2e-4) << "entry " << k << ", " << distance << " rows apart";
        }
    }
}

demo::Sound chord(int channels, bool loops) {
    constexpr int frames = 20 * demo::mpeg_audio::frame;
    demo::Sound sound{.name = "chord", .samples = {}, .channels = channels, .loops = loops};
    for (int i = 0; i < frames; ++i) {
        for (int channel = 0; channel < channels; ++channel) {
            double sample = 0;
            for (int k = 1; k < 20; ++k)
                sample += 0.3 / k * std::sin(2 * std::numbers::pi * (60 + channel) * k * i / frames + k * k);
            sound.samples.push_back(static_cast<float>(sample));
        }
    }
    return sound;
}

TEST(MpegAudio, DecodesWhatWasEncoded) {
    struct Case {
        int channels;
        bool loops;
    };
    for (const auto& [channels, loops] : {Case{1, false}, Case{2, false}, Case{1, true}, Case{2, true}}) {
        const demo::Sound sound = chord(channels, loops);
        const auto decoded = decode_mpeg(demo::mpeg_audio::write(sound), true);
        ASSERT_TRUE(decoded);
        ASSERT_EQ(decoded->channels, channels);

        const std::size_t late = demo::mpeg_audio::delay * channels;
        ASSERT_GE(decoded->samples.size(), sound.samples.size() + late);
        double error = 0, power = 0;
        for (std::size_t i = 0; i < sound.samples.size(); ++i) {
            const double wanted = sound.samples[i];
            error += std::pow(decoded->samples[late + i] - wanted, 2);
            power += wanted * wanted;
        }
        EXPECT_GT(10 * std::log10(power / error), 45) << channels << " channels" << (loops ? ", a loop" : "");
    }
}

TEST(MpegAudio, TellsHowLongAFrameIs) {
    struct Case {
        std::array<std::uint8_t, 4> header;
        std::uint32_t sample_rate, length;
    };
    for (const auto& [header, sample_rate, length] : {
             Case{{0xFF, 0xFD, 0x80, 0xC0}, 44100, 417},  // 128 kbit/s
             Case{{0xFF, 0xFD, 0x82, 0xC0}, 44100, 418},  // with a byte of padding
             Case{{0xFF, 0xF5, 0x84, 0x00}, 24000, 384},  // MPEG-2, 64 kbit/s
             Case{{0xFF, 0xE5, 0x88, 0x00}, 8000, 1152},  // MPEG-2.5, 64 kbit/s
         }) {
        const auto parsed = FrameHeader::parse(header);
        ASSERT_TRUE(parsed);
        EXPECT_EQ(parsed->sample_rate, sample_rate);
        EXPECT_EQ(parsed->frame_len(), length);
    }
}

TEST(MpegAudio, SaysWhatIsWrongWithAHeader) {
    const std::pair<Bytes, const char*> cases[] = {
        {{0xFF, 0xFD, 0x80}, "short MPEG header"},
        {{0xFF, 0xD0, 0x80, 0}, "no MPEG sync"},
        {{0xFF, 0xEB, 0x80, 0}, "reserved MPEG version"},
        {{0xFF, 0xFB, 0x80, 0}, "not Layer II"},
        {{0xFF, 0xFD, 0x00, 0}, "free-format or reserved bitrate/sample rate"},
        {{0xFF, 0xFD, 0x8C, 0}, "free-format or reserved bitrate/sample rate"},
    };
    for (const auto& [header, message] : cases) EXPECT_EQ(FrameHeader::parse(header).error().message, message);
}

TEST(MpegAudio, PlaysAStreamUpToItsFirstDamagedHeader) {
    Bytes stream = tone_stream(4);
    stream[2 * 208] = 0;
    EXPECT_EQ(decode_mpeg(stream)->frames(), 2304u);
    EXPECT_EQ(decode_mpeg(std::span(stream).first(2 * 208 - 1))->frames(), 1152u) << "the last frame is cut short";
    EXPECT_EQ(decode_mpeg(std::span(stream).first(3)).error().message, "no MPEG frame");
}

TEST(MpegAudio, RefusesFramesThatPromiseMoreThanTheyHold) {
    Bytes frame = tone_frame();
    std::fill(frame.begin() + 4, frame.end(), 0xFF);
    EXPECT_EQ(decode_mpeg(frame).error().message, "frame 0: frame data exhausted");
}

TEST(MpegAudio, GivesExactSilence) {
    Bytes frame = tone_frame();
    std::fill(frame.begin() + 4, frame.end(), 0);
    EXPECT_THAT(decode_mpeg(frame)->samples, Each(0.0f));
}

TEST(MpegAudio, SurvivesDamage) {
    qv_base::expect_survives_damage(tone_stream(2), [](auto bytes) { return decode_mpeg(bytes, true); });
}

TEST(Pcm, ReadsEightAndSixteenBits) {
    EXPECT_THAT(decode::decode_pcm8(Bytes{0x00, 0x80, 0xFF}, 1, 22050).samples,
                testing::ElementsAre(-1, 0, 0.9921875f));
    EXPECT_THAT(decode::decode_pcm16(Bytes{0x00, 0x80, 0x00, 0x40, 0x12}, 1, 22050).samples,
                testing::ElementsAre(-1, 0.5f));
}

TEST(ImaAdpcm, DecodesBlocksOfSeveralChannels) {
    Bytes left(36), right(36);
    left[4] = 0x07;  // up by 7/8 + 7 + 7/2 + 7/4, in whole numbers; later steps are larger and shrink again
    right[1] = 0x40;
    right[2] = 200;  // as 88
    right[4] = 0x08;
    const Bytes stereo = demo::ByteBuilder{left}.append(right).bytes;

    const auto sound = decode::decode_ima_adpcm_xbox(stereo, 2, 44100);
    ASSERT_TRUE(sound);
    ASSERT_EQ(sound->frames(), 65u);
    EXPECT_FLOAT_EQ(sound->samples[0], 0);
    EXPECT_FLOAT_EQ(sound->samples[2] * 32768, 11);
    EXPECT_FLOAT_EQ(sound->samples[4] * 32768, 11 + (16 >> 3));
    EXPECT_FLOAT_EQ(sound->samples[1], 0.5f);
    EXPECT_FLOAT_EQ(sound->samples[3] * 32768, 0x4000 - (32767 >> 3));

    EXPECT_THAT(decode::decode_ima_adpcm_xbox(Bytes(36), 1, 44100)->samples, Each(0.0f));
    for (const std::uint8_t channels : {0, 2})
        EXPECT_EQ(decode::decode_ima_adpcm_xbox(Bytes(36), channels, 44100).error().message,
                  "IMA ADPCM data is not a whole number of blocks");
}

TEST(PcmHash, TellsSoundsApart) {
    EXPECT_EQ(pcm_hash({}), 0xCBF29CE484222325u);
    const float loudest = 1;
    EXPECT_EQ(pcm_hash({&loudest, 1}), 0x0A994907B6F56DE3u);
}

}  // namespace
}  // namespace qv_audio_formats
