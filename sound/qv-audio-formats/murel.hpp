#pragma once

#include <array>
#include <vector>

#include "qv-audio-formats/bytes.hpp"

// A car's engine bank: recordings of the engine revving up, cut into grains of one engine cycle, and with them single
// sounds and the loops of idling. The bytes of the file must outlive what is read here; sounds are decoded one by one.
namespace qv_audio_formats {

struct MurelItem {
    std::span<const std::uint8_t> data;
    std::uint32_t samples = 0;
    std::array<std::uint32_t, 3> words{};

    std::uint32_t kind() const { return words[2]; }  // of a single sound
    std::array<float, 3> floats() const;             // the words, seen as such

    std::vector<std::int16_t> decode() const;
};

struct MurelBank {
    using Grain = std::vector<MurelItem>;  // one item for each channel

    struct Sweep {
        enum Id : std::uint32_t { under_load = 0, without_load = 1 };

        std::vector<Grain> grains;  // as the revs rise
        std::uint32_t id = 0;       // files may have sweeps of other kinds
        std::uint32_t channels = 0;
    };

    std::vector<Sweep> sweeps;
    std::vector<MurelItem> one_shots;
    std::vector<MurelItem> loops;
    std::uint32_t sample_rate = 0;  // Hz

    static Result<MurelBank> parse(std::span<const std::uint8_t> file);

    const Sweep* sweep(std::uint32_t id) const;  // the first of this kind, or null
};

}  // namespace qv_audio_formats
