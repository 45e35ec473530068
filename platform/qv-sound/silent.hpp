#pragma once

#include "qv-sound/output.hpp"

namespace qv_sound {

// A device without hardware: its streams are called back at the rate of a real one, and nothing is heard.
class SilentOutputDevice final : public OutputDevice {
public:
    explicit SilentOutputDevice(OutputConfig config = {});

    std::expected<OutputConfig, Error> default_config() const override;
    std::expected<std::unique_ptr<OutputStream>, Error> open_stream(std::uint16_t channels, std::uint32_t sample_rate,
                                                                    DataCallback on_data,
                                                                    ErrorCallback on_error) override;

private:
    OutputConfig config_;
};

}  // namespace qv_sound
