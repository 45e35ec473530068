/*
 * Translates graphics adapters into the descriptions that the display library chooses from, and
 * opens a device for drawing without a window. open() describes the adapters, lets select() pick
 * one by the user's preference, and asks the chosen one for a device.
 */
#include "qv-native/gpu_choice.hpp"

#include <cstdio>
#include <vector>

#include "qv-base/text.hpp"

namespace qv_native {
namespace {

// There is no default case, so compilers that check enum switches can point out a new adapter
// type.
qv_display::Kind to_kind(qv_gpu::AdapterType type) {
    switch (type) {
        case qv_gpu::AdapterType::Discrete:
            return qv_display::Kind::Discrete;
        case qv_gpu::AdapterType::Integrated:
            return qv_display::Kind::Integrated;
        case qv_gpu::AdapterType::Cpu:
            return qv_display::Kind::Cpu;
        case qv_gpu::AdapterType::Other:
            break;
    }
    return qv_display::Kind::Other;
}

// Both kinds of OpenGL count as one API; a back end not listed here becomes Other.
qv_display::Api to_api(qv_gpu::BackEnd back_end) {
    switch (back_end) {
        case qv_gpu::BackEnd::Vulkan:
            return qv_display::Api::Vulkan;
        case qv_gpu::BackEnd::Metal:
            return qv_display::Api::Metal;
        case qv_gpu::BackEnd::Direct3d12:
            return qv_display::Api::Dx12;
        case qv_gpu::BackEnd::OpenGl:
        case qv_gpu::BackEnd::OpenGles:
            return qv_display::Api::Gl;
    }
    return qv_display::Api::Other;
}

}  // namespace

qv_display::AdapterDesc gpu_choice::describe(const qv_gpu::Adapter& adapter, bool can_present) {
    const auto& info = adapter.info();
    // Trimming drops the joining space when either the driver or its details are empty.
    return {.name = info.name,
            .driver = std::string(qv_base::trim(info.driver + " " + info.driver_info)),
            .vendor = info.vendor,
            .compatible = can_present,
            .kind = to_kind(info.type),
            .api = to_api(info.back_end)};
}

std::expected<gpu_choice::OffScreen, std::string> gpu_choice::open(const qv_display::Pref& wanted) {
    const auto adapters = qv_gpu::Instance().adapters();
    std::vector<qv_display::AdapterDesc> descriptions;
    // Nothing is presented without a window, so each adapter counts as compatible. The
    // descriptions must keep the order of the adapters, because the selection's index is used on
    // both.
    for (const auto& adapter : adapters) descriptions.push_back(describe(adapter, true));
    for (const std::string& line : qv_display::listing(descriptions)) std::printf("%s\n", line.c_str());
    const auto selection = qv_display::select(descriptions, wanted);
    if (!selection) {
        return std::unexpected("no usable GPU adapter: " + std::string(qv_display::name_of(selection.error())));
    }
    // Printed before the device is created, so the choice is visible even if the device is then
    // refused.
    std::printf("%s\n", selection->report.c_str());

    const qv_gpu::Adapter& adapter = adapters[selection->index];
    using qv_gpu::Features;
    // Asks only for those of the two features that the adapter has, since requesting an absent one
    // would make the device fail. The limits are the adapter's own rather than a lower default.
    auto device = adapter.create_device(
        {.label = "off screen",
         .features = adapter.features() & (Features::TextureCompressionBc | Features::Float32Filterable),
         .limits = qv_gpu::WantedLimits::Adapter});
    if (!device) return std::unexpected("GPU device refused: " + device.error().text);
    return OffScreen{std::move(*device), qv_render::Caps::probe(adapter)};
}

}  // namespace qv_native
