/*
 * Turns encoded sound data into interleaved floats in a `Decoded`, and hashes such floats as
 * 16-bit numbers. The PCM routines convert value by value and cannot fail, while the MPEG and IMA
 * ADPCM ones give an error for data that they cannot split into frames or blocks. MPEG frames go
 * through a single decoder in stream order. The ADPCM blocks stand alone, so each gets a fresh
 * decoder state.
 */
#include "qv-audio-formats/decode.hpp"

#include <algorithm>
#include <array>
#include <cmath>

#include "qv-audio-formats/ima_adpcm.hpp"
#include "qv-audio-formats/mp2.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-base/hashes.hpp"
#include "qv-base/numbers.hpp"

namespace qv_audio_formats {

Result<Decoded> decode::decode_mpeg(std::span<const std::uint8_t> stream, bool to_its_end) {
    const std::vector<MpegFrame> frames = mpeg::frames(stream);
    if (frames.empty()) return std::unexpected(FormatError{"no MPEG frame"});
    const FrameHeader& first = frames.front().header;
    Decoded sound{.samples = {}, .sample_rate = first.sample_rate, .channels = first.channels};
    // A Layer II frame gives 1152 samples per channel. The one frame more is room for the repeated
    // first frame.
    sound.samples.reserve((frames.size() + 1) * 1152 * first.channels);

    Mp2 decoder;
    for (std::size_t i = 0; i < frames.size(); ++i) {
        if (const auto decoded = decoder.frame(frames[i].header, frames[i].bytes, sound.samples); !decoded)
            return std::unexpected(FormatError{fmt::format("frame {}: {}", i, decoded.error().message)});
    }
    if (to_its_end) {
        // Counted in samples, not frames: 10 stereo frames give 23040 samples, and the 481 delayed
        // frames add 962, so 24002 are kept. It has to be taken before the extra frame is
        // appended.
        const std::size_t whole = sound.samples.size() + mpeg_delay * first.channels;
        (void)decoder.frame(first, frames.front().bytes, sound.samples);  // it has just been decoded without an error
        sound.samples.resize(whole);
    }
    return sound;
}

Decoded decode::decode_pcm8(std::span<const std::uint8_t> bytes, std::uint8_t channels, std::uint32_t sample_rate) {
    Decoded sound{.samples = {}, .sample_rate = sample_rate, .channels = channels};
    sound.samples.reserve(bytes.size());
    // The bytes are unsigned with silence at 128: 0 becomes -1, and 255 becomes 127/128.
    for (const std::uint8_t byte : bytes) sound.samples.push_back(static_cast<float>(byte - 128) / 128);
    return sound;
}

Decoded decode::decode_pcm16(std::span<const std::uint8_t> bytes, std::uint8_t channels, std::uint32_t sample_rate) {
    Decoded sound{.samples = {}, .sample_rate = sample_rate, .channels = channels};
    sound.samples.reserve(bytes.size() / 2);
    // A single byte left over at the end is dropped.
    for (std::size_t i = 0; i + 2 <= bytes.size(); i += 2)
        sound.samples.push_back(static_cast<float>(qv_base::load_i16(bytes.data() + i)) / 32768);
    return sound;
}

Result<Decoded> decode::decode_ima_adpcm_xbox(std::span<const std::uint8_t> bytes, std::uint8_t channels,
                                              std::uint32_t sample_rate) {
    constexpr std::size_t block_size = 36, head_size = 4;  // of one channel
    constexpr std::size_t block_frames = 1 + 2 * (block_size - head_size);
    // The test for 0 channels comes first because the remainder would otherwise divide by zero.
    // Empty data passes and gives no samples.
    if (channels == 0 || bytes.size() % (block_size * channels) != 0)
        return std::unexpected(FormatError{"IMA ADPCM data is not a whole number of blocks"});

    Decoded sound{.samples = {}, .sample_rate = sample_rate, .channels = channels};
    sound.samples.resize(bytes.size() / block_size * block_frames);
    for (std::size_t block = 0; block < bytes.size() / block_size; ++block) {
        const std::uint8_t* const in = bytes.data() + block * block_size;
        // Blocks of the channels take turns. In stereo, block 3 starts at 3 / 2 * 2 * 65 + 1 =
        // 131, which is frame 65 of the second channel.
        float* out = sound.samples.data() + block / channels * channels * block_frames + block % channels;
        const auto append = [&](std::int16_t value) {
            *out = static_cast<float>(value) / 32768;
            out += channels;
        };
        // The block's head holds the first sample and the step index. That sample is also output
        // itself, which makes the 1 in 1 + 2 * 32 = 65 frames.
        ImaAdpcm adpcm(qv_base::load_i16(in), in[2]);
        append(qv_base::load_i16(in));
        for (std::size_t i = head_size; i < block_size; ++i) {
            // The low four bits come before the high ones.
            append(adpcm.next(in[i] & 15u));
            append(adpcm.next(in[i] >> 4u));
        }
    }
    return sound;
}

std::uint64_t pcm_hash(std::span<const float> samples) {
    std::uint64_t hash = qv_base::fnv1a_64({});
    for (const float sample : samples) {
        // Multiplying by 32768 undoes the division in decode_pcm16, so its samples are hashed as
        // the very numbers that were read.
        const auto value = static_cast<std::uint16_t>(qv_base::to_int<std::int16_t>(std::round(sample * 32768)));
        const std::array<std::uint8_t, 2> bytes = {static_cast<std::uint8_t>(value),
                                                   static_cast<std::uint8_t>(value >> 8)};
        // The hash so far is handed back in, so the samples count as one run of bytes, low byte
        // first.
        hash = qv_base::fnv1a_64(bytes, hash);
    }
    return hash;
}

}  // namespace qv_audio_formats
