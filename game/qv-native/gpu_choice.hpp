#pragma once

#include <expected>
#include <string>

#include "qv-display/adapter.hpp"
#include "qv-gpu/gpu.hpp"
#include "qv-render/targets.hpp"

// The machine's graphics cards, as the choice among them sees them.
namespace qv_native::gpu_choice {

qv_display::AdapterDesc describe(const qv_gpu::Adapter& adapter, bool can_present);

// A device for drawing without a window, on the adapter that the user wants. What there is and what was taken is
// printed.
struct OffScreen {
    qv_gpu::Device device;
    qv_render::Caps caps;
};
std::expected<OffScreen, std::string> open(const qv_display::Pref& wanted);

}  // namespace qv_native::gpu_choice
