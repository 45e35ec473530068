#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

namespace qv_sound {

struct Error {
    std::string text;
};

struct OutputConfig {
    std::uint16_t channels = 2;
    std::uint32_t sample_rate = 48000;  // Hz
    std::string sample_format = "f32";  // of the streams; where the device plays another, the system converts
};

struct BlockTimes {
    std::chrono::steady_clock::time_point callback;  // when the block was asked for
    std::chrono::steady_clock::time_point playback;  // when its first frame will be heard
};

// Both run on threads of the sound system. The data callback fills the whole block: interleaved, a sample per channel.
using DataCallback = std::function<void(std::span<float> block, const BlockTimes& times)>;
using ErrorCallback = std::function<void(std::string_view text)>;

// Silent until play(). Once the destructor has returned, no callback runs any more.
class OutputStream {
public:
    virtual ~OutputStream() = default;
    [[nodiscard]] virtual std::expected<void, Error> play() = 0;
};

// Must outlive its streams.
class OutputDevice {
public:
    virtual ~OutputDevice() = default;
    virtual std::expected<OutputConfig, Error> default_config() const = 0;
    virtual std::expected<std::unique_ptr<OutputStream>, Error> open_stream(std::uint16_t channels,
                                                                            std::uint32_t sample_rate,
                                                                            DataCallback on_data,
                                                                            ErrorCallback on_error) = 0;
};

// The device that the operating system plays on; null when there is none.
std::unique_ptr<OutputDevice> default_output_device();

}  // namespace qv_sound
