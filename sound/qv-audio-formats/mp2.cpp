#include "qv-audio-formats/mp2.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

#include "qv-audio-formats/mp2_tables.hpp"
#include "qv-base/byte_cursor.hpp"

namespace qv_audio_formats {

namespace {

// Reads the highest bits of a byte first. Behind the end there are zeros, and a note that they were asked for.
class Bits {
public:
    Bits(std::span<const std::uint8_t> bytes, std::uint32_t position) : bytes_(bytes), position_(position) {}

    std::uint32_t get(unsigned count) {  // 1 to 16
        if (position_ + count > 8 * bytes_.size()) {
            exhausted_ = true;
            return 0;
        }
        const std::size_t byte = position_ / 8;
        const std::uint32_t word = byte + 4 <= bytes_.size() ? qv_base::load_u32_be(bytes_.data() + byte) : tail(byte);
        const std::uint32_t value = word << (position_ % 8) >> (32 - count);
        position_ += count;
        return value;
    }
    bool exhausted() const { return exhausted_; }

private:
    std::uint32_t tail(std::size_t byte) const {
        std::uint32_t word = 0;
        for (std::size_t i = byte; i < byte + 4; ++i) word = word << 8 | (i < bytes_.size() ? bytes_[i] : 0u);
        return word;
    }

    std::span<const std::uint8_t> bytes_;
    std::uint32_t position_;
    bool exhausted_ = false;
};

// How a frame codes the samples of one subband of one channel.
struct Coding {
    std::uint32_t levels = 0;      // evenly spread between -1 and 1; none when the subband is silent
    std::array<float, 3> scale{};  // of each third of the frame
};
using Codings = std::array<std::array<Coding, 32>, 2>;

// The scale factors come as one to three numbers, each of which holds for one third of the frame or for several.
std::array<float, 3> read_scale(Bits& in, std::uint32_t selection) {
    static const auto factors = [] {
        std::array<float, 64> table;
        for (int i = 0; i < 64; ++i) table[i] = static_cast<float>(std::exp2(1 - i / 3.0));
        return table;
    }();
    constexpr std::uint8_t parts[4][3] = {{0, 1, 2}, {0, 0, 1}, {0, 0, 0}, {0, 1, 1}};
    const auto& part = parts[selection];
    std::array<float, 3> read{};
    for (int i = 0; i <= part[2]; ++i) read[i] = factors[in.get(6)];
    return {read[part[0]], read[part[1]], read[part[2]]};
}

// From subband `bound` on both channels share their samples, but not their scale.
Codings read_codings(Bits& in, const AllocationTable& table, unsigned channels, unsigned bound) {
    Codings codings;
    for (unsigned subband = 0; subband < table.subbands; ++subband) {
        const auto levels = table.levels(subband);
        for (unsigned channel = 0; channel < channels; ++channel) {
            codings[channel][subband].levels = channel == 0 || subband < bound
                                                   ? levels[in.get(std::countr_zero(levels.size()))]
                                                   : codings[0][subband].levels;
        }
    }
    const auto for_each_heard = [&](auto read) {
        for (unsigned subband = 0; subband < table.subbands; ++subband) {
            for (unsigned channel = 0; channel < channels; ++channel) {
                if (codings[channel][subband].levels != 0) read(channel, subband);
            }
        }
    };
    std::array<std::array<std::uint32_t, 32>, 2> selections;
    for_each_heard([&](unsigned channel, unsigned subband) { selections[channel][subband] = in.get(2); });
    for_each_heard([&](unsigned channel, unsigned subband) {
        codings[channel][subband].scale = read_scale(in, selections[channel][subband]);
    });
    return codings;
}

// Three samples that follow one another. Those with few levels share a code.
std::array<float, 3> read_samples(Bits& in, std::uint32_t levels) {
    std::array<std::uint32_t, 3> codes;
    if (levels == 3 || levels == 5 || levels == 9) {
        std::uint32_t code = in.get(levels == 3 ? 5 : levels == 5 ? 7 : 10);
        for (std::uint32_t& one : codes) {
            one = code % levels;
            code /= levels;
        }
    } else {
        for (std::uint32_t& one : codes) one = in.get(std::bit_width(levels));
    }
    const auto middle = static_cast<float>(levels - 1), step = 1 / static_cast<float>(levels);
    std::array<float, 3> samples;
    for (int i = 0; i < 3; ++i) samples[i] = (static_cast<float>(2 * codes[i]) - middle) * step;
    return samples;
}

}  // namespace

Result<void> Mp2::frame(const FrameHeader& header, std::span<const std::uint8_t> bytes, std::vector<float>& out) {
    constexpr unsigned granules = 12, rows = 3;  // a row is one value of each subband
    const AllocationTable& table = mp2_tables::allocation(header);
    const unsigned channels = header.channels;
    const unsigned bound =
        header.mode == ChannelMode::JointStereo ? std::min(header.bound, table.subbands) : table.subbands;

    Bits in(bytes, header.crc ? 48 : 32);
    const Codings codings = read_codings(in, table, channels, bound);
    const std::size_t start = out.size();
    out.resize(start + granules * rows * 32 * channels);
    float* next = out.data() + start;
    for (unsigned granule = 0; granule < granules; ++granule) {
        std::array<std::array<Subbands, rows>, 2> values{};
        for (unsigned subband = 0; subband < table.subbands; ++subband) {
            std::array<float, rows> samples{};
            for (unsigned channel = 0; channel < channels; ++channel) {
                const Coding& coding = codings[channel][subband];
                if (coding.levels == 0) continue;
                if (channel == 0 || subband < bound) samples = read_samples(in, coding.levels);
                for (unsigned row = 0; row < rows; ++row)
                    values[channel][row][subband] = samples[row] * coding.scale[granule / 4];
            }
        }
        for (unsigned row = 0; row < rows; ++row, next += 32 * channels) {
            for (unsigned channel = 0; channel < channels; ++channel)
                synthesize(lines_[channel], values[channel][row], table.subbands, next + channel, channels);
        }
    }
    if (in.exhausted()) return std::unexpected(FormatError{"frame data exhausted"});
    return {};
}

void Mp2::synthesize(Line& line, const Subbands& subbands, unsigned used, float* out, unsigned stride) {
    // A row for each subband: the inner loops run over the results, which the compiler turns into vector code.
    static const auto cosines = [] {
        std::array<std::array<float, 32>, 32> table;
        for (int k = 0; k < 32; ++k)
            for (int i = 0; i < 32; ++i)
                table[k][i] = static_cast<float>(std::cos(i * (2 * k + 1) * std::numbers::pi / 64));
        return table;
    }();
    static const auto window = mp2_tables::window();

    alignas(32) std::array<float, 32> waves{};
    for (unsigned k = 0; k < used; ++k)
        for (int i = 0; i < 32; ++i) waves[i] += cosines[k][i] * subbands[k];

    // The result has 64 places, cos((16 + i)(2k + 1)π/64): the 32 sums, half of them twice.
    line.start = (line.start + Line::size - 64) % Line::size;
    float* const now = line.values.data() + line.start;
    for (int i = 0; i < 16; ++i) now[i] = waves[16 + i];
    now[16] = 0;
    for (int i = 17; i < 48; ++i) now[i] = -waves[48 - i];
    for (int i = 48; i < 64; ++i) now[i] = -waves[i - 48];
    std::copy_n(now, 64, now + Line::size);

    alignas(32) std::array<float, 32> samples{};
    for (int l = 0; l < 8; ++l)
        for (int i = 0; i < 32; ++i)
            samples[i] += window[64 * l + i] * now[128 * l + i] + window[64 * l + 32 + i] * now[128 * l + 96 + i];
    for (int i = 0; i < 32; ++i) out[i * stride] = samples[i];
}

}  // namespace qv_audio_formats
