#include "qv-window/sdl_subsystem.hpp"

#include <SDL.h>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace qv_window {

namespace {

bool start(std::uint32_t subsystem) {
#ifdef __SANITIZE_ADDRESS__
    // SDL's first part to start greets the desktop's message bus, whose library never frees what it allocates for that.
    const __lsan::ScopedDisabler no_leak_check;
#endif
    SDL_SetMainReady();                             // our main() is an ordinary one
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");  // Ctrl-C ends the program also while it loads, or has no window
    return SDL_InitSubSystem(subsystem) == 0;
}

}  // namespace

SdlSubsystem::SdlSubsystem(std::uint32_t subsystem) : subsystem_(subsystem), runs_(start(subsystem)) {}

SdlSubsystem::~SdlSubsystem() {
    if (runs_) SDL_QuitSubSystem(subsystem_);
}

}  // namespace qv_window
