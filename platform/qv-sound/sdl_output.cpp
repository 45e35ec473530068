#include <SDL.h>

#include <algorithm>
#include <utility>

#include "qv-sound/output.hpp"
#include "qv-window/sdl_subsystem.hpp"

namespace qv_sound {

namespace {

// 43 ms at 48 kHz: short enough for an engine that answers to the throttle, long enough for a busy processor.
constexpr Uint16 device_frames = 2048;
constexpr std::uint16_t most_channels = 8;  // that SDL plays

class SdlStream final : public OutputStream {
public:
    SdlStream(std::uint16_t channels, std::uint32_t sample_rate, DataCallback on_data, ErrorCallback on_error)
        : on_data_(std::move(on_data)), on_error_(std::move(on_error)) {
        SDL_AudioSpec wanted{};
        wanted.freq = static_cast<int>(sample_rate);
        wanted.format = AUDIO_F32SYS;
        wanted.channels = static_cast<Uint8>(channels);
        wanted.samples = device_frames;
        wanted.callback = fill;
        wanted.userdata = this;
        block_duration_ = std::chrono::nanoseconds(std::uint64_t{device_frames} * 1'000'000'000 / sample_rate);
        // SDL converts where the device itself plays something else.
        device_ = SDL_OpenAudioDevice(nullptr, 0, &wanted, nullptr, 0);
        if (device_ != 0) SDL_AddEventWatch(watch, this);
    }
    ~SdlStream() override {
        if (device_ == 0) return;
        SDL_DelEventWatch(watch, this);
        SDL_CloseAudioDevice(device_);  // waits for the callback
    }
    SdlStream(const SdlStream&) = delete;
    SdlStream& operator=(const SdlStream&) = delete;

    bool is_open() const { return device_ != 0; }

    std::expected<void, Error> play() override {
        SDL_PauseAudioDevice(device_, 0);
        return {};
    }

private:
    static void fill(void* stream, Uint8* bytes, int size) {
        auto& self = *static_cast<SdlStream*>(stream);
        const auto now = std::chrono::steady_clock::now();
        // While a block is filled, the one before it plays.
        self.on_data_({reinterpret_cast<float*>(bytes), static_cast<std::size_t>(size) / sizeof(float)},
                      {.callback = now, .playback = now + self.block_duration_});
    }

    // Runs on the thread that lost the device, while SDL queues the event.
    static int watch(void* stream, SDL_Event* event) {
        const auto& self = *static_cast<SdlStream*>(stream);
        if (event->type == SDL_AUDIODEVICEREMOVED && !event->adevice.iscapture &&
            event->adevice.which == self.device_) {
            self.on_error_("the output device was removed");
        }
        return 0;
    }

    DataCallback on_data_;
    ErrorCallback on_error_;
    std::chrono::nanoseconds block_duration_{};
    SDL_AudioDeviceID device_ = 0;
};

class SdlOutputDevice final : public OutputDevice {
public:
    // A negative count stands for devices that SDL cannot list.
    bool exists() const { return audio_.runs() && SDL_GetNumAudioDevices(0) != 0; }

    std::expected<OutputConfig, Error> default_config() const override {
        OutputConfig config;
        SDL_AudioSpec offered{};
        // Not every sound system tells; those that do not take any rate.
        if (SDL_GetDefaultAudioInfo(nullptr, &offered, 0) == 0) {
            if (offered.channels > 0) config.channels = std::min<std::uint16_t>(offered.channels, most_channels);
            if (offered.freq > 0) config.sample_rate = static_cast<std::uint32_t>(offered.freq);
        }
        return config;
    }

    std::expected<std::unique_ptr<OutputStream>, Error> open_stream(std::uint16_t channels, std::uint32_t sample_rate,
                                                                    DataCallback on_data,
                                                                    ErrorCallback on_error) override {
        if (channels == 0 || channels > most_channels) return std::unexpected(Error{"a stream has 1 to 8 channels"});
        if (sample_rate == 0) return std::unexpected(Error{"a stream needs a sample rate"});
        auto stream = std::make_unique<SdlStream>(channels, sample_rate, std::move(on_data), std::move(on_error));
        if (!stream->is_open()) return std::unexpected(Error{SDL_GetError()});
        return stream;
    }

private:
    qv_window::SdlSubsystem audio_{SDL_INIT_AUDIO};
};

}  // namespace

std::unique_ptr<OutputDevice> default_output_device() {
    auto device = std::make_unique<SdlOutputDevice>();
    if (!device->exists()) return nullptr;
    return device;
}

}  // namespace qv_sound
