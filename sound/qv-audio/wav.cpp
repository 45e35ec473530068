/*
 * Builds a whole WAV file in memory by copying a filled-in header and then the raw samples behind
 * it. Both are copied byte for byte, which is right only while the struct has no padding and the
 * machine is little-endian, so a static assertion holds both.
 */
#include "qv-audio/wav.hpp"

#include <bit>
#include <cstddef>
#include <cstring>

namespace qv_audio {

namespace {

// As it stands in the file, little-endian.
struct Header {
    char riff[4] = {'R', 'I', 'F', 'F'};
    std::uint32_t size = 0;  // of what follows
    char wave[4] = {'W', 'A', 'V', 'E'};

    char format[4] = {'f', 'm', 't', ' '};
    std::uint32_t format_size = 16;
    std::uint16_t sample_type = 3;  // floats
    std::uint16_t channels = 2;
    std::uint32_t sample_rate = 0;
    std::uint32_t bytes_per_second = 0;
    std::uint16_t bytes_per_frame = 8;
    std::uint16_t bits_per_sample = 32;

    char data[4] = {'d', 'a', 't', 'a'};
    std::uint32_t data_size = 0;
};
static_assert(sizeof(Header) == 44 && std::endian::native == std::endian::little);

}  // namespace

std::vector<std::uint8_t> wav::encode(std::span<const float> stereo, std::uint32_t sample_rate) {
    const auto data_size = static_cast<std::uint32_t>(stereo.size_bytes());
    // The size field leaves out itself and the four bytes before it: 44 - 8 = 36. Two stereo
    // frames are 16 bytes of data, giving a size of 52 in a file of 60.
    constexpr std::uint32_t counted_header = sizeof(Header) - offsetof(Header, wave);
    Header header{.size = counted_header + data_size, .sample_rate = sample_rate, .data_size = data_size};
    header.bytes_per_second = sample_rate * header.bytes_per_frame;

    std::vector<std::uint8_t> file(sizeof header + stereo.size_bytes());
    std::memcpy(file.data(), &header, sizeof header);
    // An empty span may have a null pointer, which memcpy must not be given even for zero bytes.
    if (!stereo.empty()) std::memcpy(file.data() + sizeof header, stereo.data(), stereo.size_bytes());
    return file;
}

}  // namespace qv_audio
