#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include "qv-audio-formats/bytes.hpp"

// Sample banks ("FSB4"): a table of samples, then the bytes of each. The bytes stay in the file until a sample is asked
// for, so a bank of any size is opened by reading its start.
namespace qv_audio_formats {

struct FsbSample {
    // Bits of `mode`.
    static constexpr std::uint32_t loops = 0x80000000;
    static constexpr std::uint32_t ima_adpcm = 0x00400000;

    std::string name;
    std::uint32_t length = 0;           // sample frames
    std::uint32_t compressed_size = 0;  // bytes
    std::uint32_t loop_start = 0;       // sample frames
    std::uint32_t loop_end = 0;         // the last frame of the loop
    std::uint32_t mode = 0;
    std::uint32_t frequency = 0;  // Hz
    std::uint16_t volume = 0;
    std::uint16_t pan = 0;
    std::uint16_t priority = 0;
    std::uint16_t channels = 0;
    float min_distance = 0;
    float max_distance = 0;
    std::uint32_t frequency_variation = 0;
    std::uint16_t volume_variation = 0;
    std::uint16_t pan_variation = 0;
    std::vector<std::uint32_t> sync_points;
    std::vector<std::string> sync_names;  // as many as points, or none

    std::uint64_t data_offset = 0;  // of the sample's bytes, from the start of the bank's data
};

enum class Codec { Mpeg, ImaAdpcm, Other };

struct Fsb {
    // A bank is opened in two steps: these bytes tell how long the table is, and that many more are parsed.
    static constexpr std::size_t header_size = 48;

    std::vector<FsbSample> samples;
    std::uint32_t sample_count = 0;
    std::uint32_t header_block_size = 0;
    std::uint32_t data_size = 0;
    std::uint32_t version = 0;
    std::uint32_t mode = 0;
    std::uint64_t bytes24 = 0;
    std::array<std::uint8_t, 16> bytes32{};

    // Where the bytes of sample `index` begin in the file.
    std::uint64_t position(std::size_t index) const {
        return header_size + std::uint64_t{header_block_size} + samples[index].data_offset;
    }

    // Takes the file's first header_size + header_block_size bytes; more do no harm.
    static Result<Fsb> parse(std::span<const std::uint8_t> file);

    // How a sample's bytes are coded. There is no sample beyond the last.
    Codec codec(std::size_t index, std::span<const std::uint8_t> sample_bytes) const;
};

}  // namespace qv_audio_formats
