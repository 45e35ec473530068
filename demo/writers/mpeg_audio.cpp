/*
 * Encodes float samples as MPEG-1 Layer II at a constant bit rate. One fixed table decides how
 * finely each subband is coded, so every frame with the same number of channels has the same
 * layout and size. The samples are padded or checked, then cut into frames of 1152 per channel;
 * each frame is split into subbands, scaled, quantised and packed into bits. The splitting
 * remembers earlier samples of its channel, so frames have to pass through the same Analysis
 * objects in order of time.
 */
#include "writers/mpeg_audio.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <stdexcept>

namespace demo::mpeg_audio {

namespace {

// The standard's window for the way into 32 subbands, times 2^21, up to its peak. The way down mirrors it.
constexpr int window_rise[257] = {
    0,      -1,     -1,     -1,     -1,     -1,     -1,     -2,     -2,     -2,     -2,     -3,     -3,     -4,
    -4,     -5,     -5,     -6,     -7,     -7,     -8,     -9,     -10,    -11,    -13,    -14,    -16,    -17,
    -19,    -21,    -24,    -26,    -29,    -31,    -35,    -38,    -41,    -45,    -49,    -53,    -58,    -63,
    -68,    -73,    -79,    -85,    -91,    -97,    -104,   -111,   -117,   -125,   -132,   -139,   -147,   -154,
    -161,   -169,   -176,   -183,   -190,   -196,   -202,   -208,   213,    218,    222,    225,    227,    228,
    228,    227,    224,    221,    215,    208,    200,    189,    177,    163,    146,    127,    106,    83,
    57,     29,     -2,     -36,    -72,    -111,   -153,   -197,   -244,   -294,   -347,   -401,   -459,   -519,
    -581,   -645,   -711,   -779,   -848,   -919,   -991,   -1064,  -1137,  -1210,  -1283,  -1356,  -1428,  -1498,
    -1567,  -1634,  -1698,  -1759,  -1817,  -1870,  -1919,  -1962,  -2001,  -2032,  -2057,  -2075,  -2085,  -2087,
    -2080,  -2063,  2037,   2000,   1952,   1893,   1822,   1739,   1644,   1535,   1414,   1280,   1131,   970,
    794,    605,    402,    185,    -45,    -288,   -545,   -814,   -1095,  -1388,  -1692,  -2006,  -2330,  -2663,
    -3004,  -3351,  -3705,  -4063,  -4425,  -4788,  -5153,  -5517,  -5879,  -6237,  -6589,  -6935,  -7271,  -7597,
    -7910,  -8209,  -8491,  -8755,  -8998,  -9219,  -9416,  -9585,  -9727,  -9838,  -9916,  -9959,  -9966,  -9935,
    -9863,  -9750,  -9592,  -9389,  -9139,  -8840,  -8492,  -8092,  -7640,  -7134,  6574,   5959,   5288,   4561,
    3776,   2935,   2037,   1082,   70,     -998,   -2122,  -3300,  -4533,  -5818,  -7154,  -8540,  -9975,  -11455,
    -12980, -14548, -16155, -17799, -19478, -21189, -22929, -24694, -26482, -28289, -30112, -31947, -33791, -35640,
    -37489, -39336, -41176, -43006, -44821, -46617, -48390, -50137, -51853, -53534, -55178, -56778, -58333, -59838,
    -61289, -62684, -64019, -65290, -66494, -67629, -68692, -69679, -70590, -71420, -72169, -72835, -73415, -73908,
    -74313, -74630, -74856, -74992, 75038};

constexpr int subbands = 32;
using Subbands = std::array<float, subbands>;

// How the subbands are coded, from the lowest up. A sample has one of so many levels; three samples that have 9 or
// fewer share a code.
struct Coding {
    int end;              // behind the last subband that is coded so
    int allocation_bits;  // of the number that tells a decoder so
    unsigned allocation;
    unsigned levels;
    // For one sample, or for three together where there are 9 levels or fewer: 9 * 9 * 9 = 729
    // codes fit in 10 bits, 125 in 7 and 27 in 5.
    int code_bits;
};
// The sum of all this has to fit the frame. One channel takes 32 bits of header, 94 of
// allocations, 54 of selectors, 486 of scale factors and 12 * 356 of samples: 4938 bits, or 618 of
// 626 bytes. Two channels take 1231 of 1253. Whoever raises a number here must count again,
// because write_frame cuts off what lies beyond.
constexpr Coding codings[] = {{3, 4, 8, 511, 9}, {6, 4, 8, 127, 7}, {11, 4, 7, 63, 6}, {17, 3, 4, 9, 10},
                              {23, 3, 2, 5, 7},  {27, 2, 1, 3, 5},  {30, 2, 0, 0, 0}};

template <typename Visit>
void for_each_subband(Visit visit) {
    // Runs on from row to row, so `end` has to rise in the table. Subbands 30 and 31 are in no row
    // and are not visited.
    int subband = 0;
    for (const Coding& coding : codings)
        for (; subband < coding.end; ++subband) visit(subband, coding);
}

// Puts the highest bit of each number first.
class BitWriter {
public:
    explicit BitWriter(Bytes& bytes) : bytes_(bytes) {}

    // `value` must fit in `bits`, or it spoils the bits put before it. Fewer than 8 bits wait
    // after each call: 0xFFFD in 16 bits leaves none, and 14 in 4 bits waits until the next 4 make
    // it a byte.
    void put(unsigned value, int bits) {
        waiting_ = waiting_ << bits | value;
        count_ += bits;
        for (; count_ >= 8; count_ -= 8) bytes_.push_back(static_cast<std::uint8_t>(waiting_ >> (count_ - 8)));
    }
    void fill_byte() { put(0, (8 - count_) % 8); }

private:
    Bytes& bytes_;
    std::uint64_t waiting_ = 0;  // its lowest `count_` bits
    int count_ = 0;
};

// Turns x[i] into the sums over i of x[i] cos((2k + 1)iπ/2n), for each k. The even i and the odd ones are such a sum of
// half the size each.
template <int n>
void transform(float* x) {
    // At n = 1 the sum is x[0] itself, which ends the recursion. To get there n has to be a power
    // of two.
    if constexpr (n > 1) {
        // Multiplying the odd sum by 2cos((2k + 1)π/2n) turns each odd cosine into its two even
        // neighbours, which a transform of half the size can add up. These factors divide that out
        // again.
        static const auto odd_factors = [] {
            std::array<float, n / 2> factors;
            for (int k = 0; k < n / 2; ++k)
                factors[k] = static_cast<float>(0.5 / std::cos((2 * k + 1) * std::numbers::pi / (2 * n)));
            return factors;
        }();
        float even[n / 2], odd[n / 2];
        for (int i = 0; i < n / 2; ++i) {
            even[i] = x[2 * i];
            // x[2i + 1] and x[2i - 1] both add to the cosine for 2i. The last one's upper
            // neighbour, 2i = n, needs no place: its cosine is 0 for each k.
            odd[i] = x[2 * i + 1] + (i > 0 ? x[2 * i - 1] : 0);
        }
        transform<n / 2>(even);
        transform<n / 2>(odd);
        // Going from k to n - 1 - k keeps the even cosines and negates the odd ones, so each pair
        // gives two results. For n = 2 they are x[0] ± 0.7071 x[1].
        for (int k = 0; k < n / 2; ++k) {
            x[k] = even[k] + odd[k] * odd_factors[k];
            x[n - 1 - k] = even[k] - odd[k] * odd_factors[k];
        }
    }
}

// Splits one channel into subbands, 32 samples at a time.
class Analysis {
public:
    Subbands split(const float* samples, int stride) {
        std::copy(recent_.begin(), recent_.end() - subbands, recent_.begin() + subbands);
        // Stored backwards, so that the latest sample lands in recent_[0]. The stride steps over
        // the other channel.
        for (int i = 0; i < subbands; ++i) recent_[subbands - 1 - i] = samples[i * stride];

        static const auto window = [] {
            std::array<float, 512> table;
            for (int i = 0; i < 512; ++i) {
                const int value = window_rise[std::min(i, 512 - i)];
                // The falling half has the opposite sign except at multiples of 64, where the
                // table's sign jumps: 257 takes -74992 from place 255 and becomes 74992, while 320
                // keeps the 6574 of place 192.
                table[i] = static_cast<float>(i > 256 && i % 64 != 0 ? -value : value) * 0x1p-21f;
            }
            return table;
        }();
        std::array<float, 64> folded{};
        // A step of 64 places only flips the sign of the cosines below, and the window already
        // contains those flips. So 512 products fold into 64 sums.
        for (int j = 0; j < 8; ++j)
            for (int i = 0; i < 64; ++i) folded[i] += window[i + 64 * j] * recent_[i + 64 * j];

        // The subbands are sums over cos((2k + 1)(i - 16)π/64), which has each of its values twice.
        Subbands split{folded[16]};
        for (int i = 1; i <= 16; ++i) split[i] = folded[16 + i] + folded[16 - i];
        // The cosines for i and 64 - i are opposite, hence the minus; the latter lies at 16 + 64 -
        // i. For i = 32 the cosine is 0, which is why folded[48] is not used.
        for (int i = 17; i < subbands; ++i) split[i] = folded[16 + i] - folded[80 - i];
        transform<subbands>(split.data());
        return split;
    }

private:
    std::array<float, 512> recent_{};  // the newest first
};

// The scale factor 2^(1 - n/3) that just holds these samples.
int scale_factor(const Subbands* rows, int subband) {
    // Keeps the logarithm finite for silence, which then ends up at 62, the smallest factor.
    float peak = 1e-9f;
    for (int row = 0; row < 12; ++row) peak = std::max(peak, std::abs(rows[row][subband]));
    // Rounding n down rounds the factor up, so the peak still fits: 0.7 gives 4.54, thus n = 4 and
    // a factor of 0.794. A peak above 2 stays at n = 0, and its samples are clamped later.
    return std::clamp(static_cast<int>(std::floor((1 - std::log2(double{peak})) * 3)), 0, 62);
}

// Appends one frame. `samples` points to 36 * 32 = 1152 samples for each channel, interleaved. The
// order of the parts below is the one a decoder reads them in.
void write_frame(const float* samples, std::vector<Analysis>& channels, Bytes& bytes) {
    constexpr int rows = 36, rows_per_part = 12;  // each third of a frame has its scale factor
    const int count = static_cast<int>(channels.size());
    std::vector<std::array<Subbands, rows>> split(channels.size());
    for (int channel = 0; channel < count; ++channel)
        for (int row = 0; row < rows; ++row)
            split[channel][row] = channels[channel].split(samples + row * subbands * count + channel, count);

    const std::size_t start = bytes.size();
    const bool stereo = count == 2;
    BitWriter out(bytes);
    out.put(0xFFFD, 16);           // MPEG-1 Layer II, without a check word
    out.put(stereo ? 14 : 10, 4);  // 384 or 192 kbit/s
    out.put(0, 4);                 // 44100 Hz
    // The two highest bits are the channel mode: 00 for stereo, 11 for a single channel.
    out.put(stereo ? 0x00 : 0xC0, 8);
    const auto for_each_coded = [&](auto visit) {
        for_each_subband([&](int subband, const Coding& coding) {
            for (int channel = 0; channel < count && coding.levels > 0; ++channel) visit(channel, subband, coding);
        });
    };
    // Subbands 27 to 29 have no samples, yet their zeros must be written, since a decoder reads an
    // allocation for all 30.
    for_each_subband([&](int, const Coding& coding) {
        for (int channel = 0; channel < count; ++channel) out.put(coding.allocation, coding.allocation_bits);
    });
    for_each_coded([&](int, int, const Coding&) { out.put(0, 2); });  // three scale factors follow for each
    std::vector<std::array<std::array<int, 3>, subbands>> factors(channels.size());
    for_each_coded([&](int channel, int subband, const Coding&) {
        for (int part = 0; part < 3; ++part) {
            factors[channel][subband][part] = scale_factor(&split[channel][part * rows_per_part], subband);
            out.put(static_cast<unsigned>(factors[channel][subband][part]), 6);
        }
    });
    static const auto inverse_scales = [] {
        std::array<float, 63> table;
        for (int i = 0; i < 63; ++i) table[i] = static_cast<float>(std::exp2(i / 3.0 - 1));
        return table;
    }();
    for (int row = 0; row < rows; row += 3) {
        for_each_coded([&](int channel, int subband, const Coding& coding) {
            const float inverse_scale = inverse_scales[factors[channel][subband][row / rows_per_part]];
            const auto levels = static_cast<float>(coding.levels);
            std::array<unsigned, 3> codes;
            for (int i = 0; i < 3; ++i) {
                // Maps -1 to 1 onto 0 to `levels`. With 9 levels, silence gives 4.5 and so the
                // middle code 4; 0.7 under a factor of 0.794 gives 8.47 and so 8.
                const float level = (split[channel][row + i][subband] * inverse_scale + 1) * levels / 2;
                // Exactly 1 would reach `levels`, one too many. The limit also keeps out the code
                // of all ones, such as 511 in 9 bits.
                codes[i] = static_cast<unsigned>(std::clamp(level, 0.0f, levels - 1));
            }
            if (coding.levels <= 9) {
                // The first sample is the lowest digit: codes 8, 4, 0 with 9 levels become 8 + 9 *
                // 4 = 44.
                out.put(codes[0] + coding.levels * (codes[1] + coding.levels * codes[2]), coding.code_bits);
            } else {
                for (const unsigned code : codes) out.put(code, coding.code_bits);
            }
        });
    }
    out.fill_byte();
    // Pads to 626 or 1253 bytes. The division rounds down, and the header never announces a
    // padding byte, so the size stays the same from frame to frame.
    bytes.resize(start + (stereo ? 384 : 192) * 144000 / 44100);
}

}  // namespace

Bytes write(const Sound& sound) {
    const auto channels = static_cast<std::size_t>(sound.channels);
    const std::size_t frame_samples = frame * channels;
    std::vector<float> samples = sound.samples;
    // Makes room for the delay, then rounds up to whole frames: 1000 mono samples need 1481 and
    // become 2304. An empty sound becomes one silent frame.
    if (!sound.loops)
        samples.resize((samples.size() + delay * channels + frame_samples - 1) / frame_samples * frame_samples);
    if (samples.empty() || samples.size() % frame_samples != 0)
        throw std::invalid_argument(sound.name + ": a loop lasts a whole number of frames of 1152");

    std::vector<Analysis> analyses(channels);
    Bytes bytes;
    // The last frame is encoded only to fill the memory of the analyses, and its bytes are
    // dropped. Without this the first frame would start as if after silence, and the loop would
    // not join up.
    if (sound.loops) {  // the beginning follows the end
        write_frame(&samples[samples.size() - frame_samples], analyses, bytes);
        bytes.clear();
    }
    for (std::size_t at = 0; at < samples.size(); at += frame_samples) write_frame(&samples[at], analyses, bytes);
    return bytes;
}

}  // namespace demo::mpeg_audio
