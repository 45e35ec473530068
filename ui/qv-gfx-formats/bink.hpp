#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <vector>

#include "qv-gfx-formats/reader.hpp"

namespace qv_gfx_formats {

// A video file, cut into the packets of its frames. It refers to the file's bytes, which must outlive it.
struct Bink {
    struct Track {
        std::uint32_t id;
        std::uint16_t sample_rate;
        std::uint16_t flags;
    };
    struct Packets {
        std::vector<std::span<const std::uint8_t>> audio;  // one for each track, maybe empty
        std::span<const std::uint8_t> video;
    };

    std::vector<Track> tracks;
    std::uint32_t frames = 0;
    std::uint32_t largest_frame = 0;
    std::uint32_t width = 0, height = 0;  // pixels
    std::uint32_t rate_num = 0, rate_den = 0;
    std::uint32_t flags = 0;
    char revision = 0;
    std::vector<std::uint32_t> offsets;  // where each frame begins, and the last one ends; bit 0: a complete picture
    std::span<const std::uint8_t> data;

    static std::expected<Bink, FormatError> parse(std::span<const std::uint8_t> bytes);

    double fps() const { return static_cast<double>(rate_num) / (rate_den == 0 ? 1 : rate_den); }
    std::optional<Packets> packets(std::size_t frame) const;  // none past the last frame, or for a damaged one
};

}  // namespace qv_gfx_formats
