#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace qv_audio {

// A decoded sound. Copies share its samples.
struct Clip {
    struct Loop {
        std::size_t start, end;  // frames; the last one belongs to the loop

        bool operator==(const Loop&) const = default;
    };

    Clip() = default;
    Clip(std::vector<float> values, std::uint8_t channel_count, std::uint32_t rate, std::optional<Loop> range = {})
        : samples(std::make_shared<const std::vector<float>>(std::move(values))),
          channels(channel_count),
          sample_rate(rate),
          loop(range) {}

    std::size_t frames() const { return samples ? samples->size() / channels : 0; }

    // A loop without a seam: the last `length` frames melt into the first ones, and are no longer heard themselves. A
    // short clip gives half of its frames for this.
    Clip crossfade_looped(std::size_t length) const;

    std::shared_ptr<const std::vector<float>> samples;  // the channels of a frame side by side
    std::uint8_t channels = 1;
    std::uint32_t sample_rate = 0;  // Hz
    std::optional<Loop> loop;       // what is repeated when the clip loops; all of it without one
    std::size_t loop_tail = 0;      // frames at the end that are heard in a loop only
};

}  // namespace qv_audio
