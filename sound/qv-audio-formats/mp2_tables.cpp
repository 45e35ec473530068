/*
 * Supplies the constant tables that the Layer II decoder works from. For a frame, `allocation`
 * picks a table by version, sample rate and bitrate; the table's `levels` then gives the list for
 * a subband, in which the value read from the stream is looked up. Independently of this, `window`
 * unfolds the stored half of the synthesis window into its 512 factors.
 */
#include "qv-audio-formats/mp2_tables.hpp"

#include <algorithm>

namespace qv_audio_formats {

namespace {

// The window rises to its middle and falls again. This is the rise, with the peak.
constexpr std::array<int, 257> half_window = {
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

// By the value that the stream gives for a subband: how many levels its samples have.
constexpr std::uint16_t full[] = {0, 3, 7, 15, 31, 63, 127, 255, 511, 1023, 2047, 4095, 8191, 16383, 32767, 65535};
// Lists with 5 and 9 have numbers that are not of the form 2^n - 1. The decoder reads three
// samples of 3, 5 or 9 levels as one code, and gives each sample its own bits for the rest.
constexpr std::uint16_t fine[] = {0, 3, 5, 7, 9, 15, 31, 63, 127, 255, 511, 1023, 2047, 4095, 8191, 65535};
constexpr std::uint16_t coarse[] = {0, 3, 5, 7, 9, 15, 31, 65535};
// The length of a list sets the width of the value read from the stream: 4 entries take 2 bits, 8
// take 3 and 16 take 4. Adding or dropping an entry would shift the reading of the rest of the
// frame.
constexpr std::uint16_t rough[] = {0, 3, 5, 65535};
constexpr std::uint16_t sparse_low[] = {0, 3, 5, 9, 15, 31, 63, 127, 255, 511, 1023, 2047, 4095, 8191, 16383, 32767};
constexpr std::uint16_t sparse_high[] = {0, 3, 5, 9, 15, 31, 63, 127};
constexpr std::uint16_t half_rate_low[] = {0, 3, 5, 7, 9, 15, 31, 63, 127, 255, 511, 1023, 2047, 4095, 8191, 16383};
constexpr std::uint16_t half_rate_high[] = {0, 3, 5, 9};

// Each range starts where the one before it ends: subbands 0 to 2 use `full`, 3 to 10 `fine`, 11
// to 22 `coarse` and 23 to 26 `rough`. The last end must equal the number of subbands, so that a
// list is found for each of them.
constexpr AllocationTable table_a = {27, {{{3, full}, {11, fine}, {23, coarse}, {27, rough}}}};
constexpr AllocationTable table_b = {30, {{{3, full}, {11, fine}, {23, coarse}, {30, rough}}}};
constexpr AllocationTable table_c = {8, {{{2, sparse_low}, {8, sparse_high}}}};
constexpr AllocationTable table_d = {12, {{{2, sparse_low}, {12, sparse_high}}}};
constexpr AllocationTable half_rate = {30, {{{4, half_rate_low}, {11, sparse_high}, {30, half_rate_high}}}};

}  // namespace

std::span<const std::uint16_t> AllocationTable::levels(unsigned subband) const {
    // The first range that ends above the subband wins, so the ends must rise; unused ranges have
    // end 0 and never match. `subband` must be below `subbands`, since otherwise nothing is found
    // and the iterator may not be dereferenced.
    return std::ranges::find_if(ranges, [&](const Range& range) { return subband < range.end; })->levels;
}

const AllocationTable& mp2_tables::allocation(const FrameHeader& header) {
    if (header.version != MpegVersion::Mpeg1) return half_rate;
    // The limits below hold for one channel: 192 kbit/s in stereo counts as 96, which at 44100 Hz
    // leads to `table_b`.
    const std::uint32_t bitrate = header.bitrate / header.channels;
    if (header.sample_rate == 48000) return bitrate >= 56 ? table_a : table_c;
    // At this point the rate is 44100 or 32000 Hz, as the header's parser gives no other for
    // MPEG-1.
    if (bitrate <= 48) return header.sample_rate == 44100 ? table_c : table_d;
    return bitrate <= 80 ? table_a : table_b;
}

std::array<float, 512> mp2_tables::window() {
    std::array<float, 512> window;
    for (std::size_t i = 0; i < window.size(); ++i) {
        // The second half mirrors the first with its sign turned, except at multiples of 64. So
        // place 257 takes entry 255, -74992, as 74992, but place 320 takes entry 192, 6574,
        // unchanged.
        const int sign = i > 256 && i % 64 != 0 ? -1 : 1;
        // The entries are whole numbers in units of 1/65536; the peak, 75038, becomes about 1.145.
        window[i] = static_cast<float>(sign * half_window[std::min(i, 512 - i)]) * 0x1p-16f;
    }
    return window;
}

}  // namespace qv_audio_formats
