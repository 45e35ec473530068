#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "qv-gpu/device.hpp"
#include "qv-gpu/handle.hpp"
#include "qv-gpu/surface.hpp"

namespace qv_gpu {

enum class BackEnd : std::uint32_t { Direct3d12 = 4, Metal = 5, Vulkan = 6, OpenGl = 7, OpenGles = 8 };
enum class AdapterType : std::uint32_t { Discrete = 1, Integrated = 2, Cpu = 3, Other = 4 };

struct AdapterInfo {
    std::string name;          // "llvmpipe (LLVM 15.0.6, 256 bits)"
    std::string driver;        // "llvmpipe"
    std::string driver_info;   // "Mesa 25.0.7 (LLVM 15.0.6)"; may be empty
    std::uint32_t vendor = 0;  // PCI identifier
    std::uint32_t device = 0;  // PCI identifier
    AdapterType type = AdapterType::Other;
    BackEnd back_end = BackEnd::Vulkan;
    bool operator==(const AdapterInfo&) const = default;
};

std::string_view name(BackEnd back_end);        // "Vulkan"
std::string_view name(AdapterType type);        // "discrete GPU"
std::string describe(const AdapterInfo& info);  // all of it in one line

struct FormatAbilities {
    bool sampled = false;
    bool filtered = false;
    bool render_target = false;
};

// One GPU, or a program that stands in for one, as one back end shows it.
class Adapter : public Handle<native::Adapter> {
public:
    const AdapterInfo& info() const { return info_; }
    Features features() const { return features_; }
    const Limits& limits() const { return limits_; }
    // What a device of this adapter can do with a format once it has all features of the adapter.
    FormatAbilities abilities(TextureFormat format) const;
    bool can_present_to(const Surface& surface) const;

    std::expected<Device, Error> create_device(const DeviceDescription& description) const;

private:
    friend class Instance;
    Adapter(Handle<native::Adapter> adapter, native::Instance* instance);

    Handle<native::Instance> instance_;
    AdapterInfo info_;
    Features features_ = Features::None;
    Limits limits_;
};

enum class BackEnds {
    Primary,  // Vulkan, Metal, Direct3D 12
    OpenGl,   // for machines that have none of the others
};

class Instance : public Handle<native::Instance> {
public:
    Instance();

    // Every adapter once, in the order of the back ends. Never the library's null device, which draws nothing.
    std::vector<Adapter> adapters(BackEnds back_ends = BackEnds::Primary) const;

    // The window must outlive the surface.
    std::expected<Surface, Error> create_surface(const NativeWindow& window) const;
};

}  // namespace qv_gpu
