#pragma once

#include <cstdint>

namespace qv_window {

// A part of SDL (video, audio, gamepads) that runs while this lives. SDL counts its users, so several may live at once.
class SdlSubsystem {
public:
    explicit SdlSubsystem(std::uint32_t subsystem);  // one of SDL_INIT_…
    ~SdlSubsystem();
    SdlSubsystem(const SdlSubsystem&) = delete;
    SdlSubsystem& operator=(const SdlSubsystem&) = delete;

    bool runs() const { return runs_; }  // if not, SDL_GetError() says why

private:
    std::uint32_t subsystem_;
    bool runs_;
};

}  // namespace qv_window
