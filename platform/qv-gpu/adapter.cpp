/*
 * Finds the graphics adapters of the machine through WebGPU, describes what they can do and
 * creates devices on them. Instance::adapters() sends one request per back end and power
 * preference and wraps the answers as Adapter objects, which read their info, features and limits
 * once, on construction. Adapter::create_device() then asks for a device with the wanted features
 * and limits. Both kinds of request answer through a callback, and the code waits for it, so to
 * callers they look like plain calls.
 */
#include "qv-gpu/adapter.hpp"

#include <algorithm>
#include <span>

#include "qv-gpu/device_errors.hpp"
#include "qv-gpu/webgpu_calls.hpp"

#if defined(__SANITIZE_ADDRESS__) && defined(__linux__)
// Graphics drivers keep small pieces of memory until the program ends. The leak checker leaves them out by name, for
// which they must still be loaded when it looks: so nothing that was loaded is ever unloaded in the tests.
extern "C" int dlclose(void*) {
    // Zero is dlclose's report of success, so callers carry on as if the library had been
    // unloaded.
    return 0;
}
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libvulkan\n"  // what loads the drivers, and every driver
           "leak:ld-linux\n";  // the system's own loader, while it loads them
}
// A driver's thread may be ending while the checker looks at it, so thread-local memory is left alone.
extern "C" const char* __lsan_default_options() {
    return "print_suppressions=0:use_tls=0";
}
#endif

namespace qv_gpu {
namespace {

// Read in both directions: read_features() turns the library's names into our flags, and
// create_device() turns flags into names. A feature without a row here is neither reported nor
// requested.
constexpr struct {
    Features feature;
    abi::FeatureName name;
} feature_names[] = {
    {Features::TextureCompressionBc, abi::FeatureName::TextureCompressionBc},
    {Features::TextureCompressionBcVolumes, abi::FeatureName::TextureCompressionBcSliced3d},
    {Features::Float32Filterable, abi::FeatureName::Float32Filterable},
    {Features::Float32Blendable, abi::FeatureName::Float32Blendable},
};

// The strings in `raw` belong to the library, so they are copied into `info` before their memory
// is given back.
AdapterInfo read_info(native::Adapter* adapter) {
    abi::AdapterInfo raw;
    abi::wgpuAdapterGetInfo(adapter, &raw);
    AdapterInfo info{.name = std::string(raw.device.view()),
                     .driver = std::string(raw.description.view()),
                     .driver_info = {},
                     .vendor = raw.vendor_id,
                     .device = raw.device_id,
                     .type = raw.adapter_type,
                     .back_end = raw.back_end};
    abi::wgpuAdapterInfoFreeMembers(raw);

    // The driver comes as "name: details" where it tells both.
    if (const auto colon = info.driver.find(": "); colon != std::string::npos) {
        // Taken before the resize cuts it off. "abc: 1.2" has its colon at 3, so the details start
        // at 5: driver "abc", driver_info "1.2". Without ": " the whole text stays in `driver`.
        info.driver_info = info.driver.substr(colon + 2);
        info.driver.resize(colon);
    }
    return info;
}

Features read_features(native::Adapter* adapter) {
    abi::SupportedFeatures supported;
    abi::wgpuAdapterGetFeatures(adapter, &supported);
    Features features = Features::None;
    // Names that the table doesn't know are passed over. The span looks into the library's own
    // array, which is why it is freed after the loop.
    for (const abi::FeatureName name : std::span(supported.features, supported.count)) {
        for (const auto& known : feature_names) {
            if (known.name == name) features |= known.feature;
        }
    }
    abi::wgpuSupportedFeaturesFreeMembers(supported);
    return features;
}

// Used for adapters and for created devices, so that the limits of both can be compared field by
// field.
Limits engine_limits(const abi::Limits& raw) {
    return {.texture_2d_side = raw.max_texture_dimension_2d,
            .texture_3d_side = raw.max_texture_dimension_3d,
            .texture_layers = raw.max_texture_array_layers,
            .bind_groups = raw.max_bind_groups,
            .bindings_per_group = raw.max_bindings_per_bind_group,
            .textures_per_stage = raw.max_sampled_textures_per_shader_stage,
            .samplers_per_stage = raw.max_samplers_per_shader_stage,
            .color_targets = raw.max_color_attachments,
            .vertex_buffers = raw.max_vertex_buffers,
            .vertex_attributes = raw.max_vertex_attributes,
            .uniform_offset_alignment = raw.min_uniform_buffer_offset_alignment,
            .uniform_binding_size = raw.max_uniform_buffer_binding_size,
            .buffer_size = raw.max_buffer_size};
}

// Asks for one adapter and waits for the answer. The callback writes into `answer` on this stack
// frame through userdata1, so the function must not return before the callback has run. The status
// is ignored: a null handle already tells the caller that there is no such adapter.
Handle<native::Adapter> request_adapter(native::Instance* instance, BackEnd back_end, abi::PowerPreference power) {
    struct Answer {
        bool done = false;
        Handle<native::Adapter> adapter;
    } answer;
    const abi::RequestAdapterOptions options{.power_preference = power, .back_end = back_end};
    abi::wgpuInstanceRequestAdapter(
        instance, &options,
        {.callback =
             [](std::uint32_t, native::Adapter* adapter, abi::StringView, void* userdata, void*) {
                 auto& waiting = *static_cast<Answer*>(userdata);
                 waiting.adapter = Handle(adapter);
                 waiting.done = true;
             },
         .userdata1 = &answer});
    abi::wait_for(instance, answer.done);
    // A member of a local variable is not moved by itself on return, so the move is spelled out.
    return std::move(answer.adapter);
}

}  // namespace

std::string_view name(BackEnd back_end) {
    switch (back_end) {
        case BackEnd::Direct3d12:
            return "Direct3D 12";
        case BackEnd::Metal:
            return "Metal";
        case BackEnd::Vulkan:
            return "Vulkan";
        case BackEnd::OpenGl:
            return "OpenGL";
        case BackEnd::OpenGles:
            return "OpenGL ES";
    }
    // Reached by values that are not listed above. The switch has no default, so that a compiler
    // can warn when a new back end is left out.
    return "unknown back end";
}

std::string_view name(AdapterType type) {
    switch (type) {
        case AdapterType::Discrete:
            return "discrete GPU";
        case AdapterType::Integrated:
            return "integrated GPU";
        case AdapterType::Cpu:
            return "CPU";
        case AdapterType::Other:
            return "other";
    }
    return "other";
}

// Builds one line such as "Some GPU, discrete GPU, Vulkan, driver abc 1.2". The driver parts are
// left out when they are empty.
std::string describe(const AdapterInfo& info) {
    std::string text = info.name;
    text.append(", ").append(name(info.type)).append(", ").append(name(info.back_end));
    if (!info.driver.empty()) text.append(", driver ").append(info.driver);
    if (!info.driver_info.empty()) text.append(" ").append(info.driver_info);
    return text;
}

// ---- Instance

Instance::Instance() : Handle(abi::wgpuCreateInstance(nullptr)) {}

std::vector<Adapter> Instance::adapters(BackEnds back_ends) const {
    static constexpr BackEnd primary[] = {BackEnd::Vulkan, BackEnd::Metal, BackEnd::Direct3d12};
    static constexpr BackEnd open_gl[] = {BackEnd::OpenGl, BackEnd::OpenGles};
    // Any value other than Primary selects the OpenGL back ends.
    const std::span<const BackEnd> asked = back_ends == BackEnds::Primary ? std::span<const BackEnd>(primary) : open_gl;

    // The library has no list of adapters. It answers each request with the one that suits it best, so that a machine
    // with two GPUs shows them through the two power preferences.
    std::vector<Adapter> found;
    for (const BackEnd back_end : asked) {
        // High performance is asked first, so within a back end its answer comes before the low
        // power one in the result.
        for (const auto power : {abi::PowerPreference::HighPerformance, abi::PowerPreference::LowPower}) {
            Handle<native::Adapter> answer = request_adapter(get(), back_end, power);
            if (!answer) continue;
            Adapter adapter(std::move(answer), get());
            // An answer from another back end than the one asked for is not a real match and is
            // left out.
            const bool is_null_device = adapter.info().back_end != back_end;
            // With a single GPU both preferences bring the same adapter. Comparing the info keeps
            // the first and drops the second.
            const bool is_known = std::ranges::find(found, adapter.info(), &Adapter::info) != found.end();
            if (!is_null_device && !is_known) found.push_back(std::move(adapter));
        }
    }
    return found;
}

// ---- Adapter

Adapter::Adapter(Handle<native::Adapter> adapter, native::Instance* instance)
    : Handle(std::move(adapter)),
      instance_(abi::share(instance)),
      info_(read_info(get())),
      features_(read_features(get())) {
    // get() can be used here and in the initializers above because the Handle base is set before
    // any member.
    abi::Limits limits;
    abi::wgpuAdapterGetLimits(get(), &limits);
    limits_ = engine_limits(limits);
}

// Tells what a texture of this format can be used for. Block-compressed formats depend wholly on
// the BC feature and are no render targets. Other formats can be sampled and rendered to, and only
// their filtering varies.
FormatAbilities Adapter::abilities(TextureFormat format) const {
    if (format == TextureFormat::None) return {};
    if (is_block_compressed(format)) {
        const bool available = has(features_, Features::TextureCompressionBc);
        return {.sampled = available, .filtered = available, .render_target = false};
    }
    const bool full_floats = format == TextureFormat::R32Float || format == TextureFormat::Rgba32Float;
    // The two 32-bit float formats need a feature of their own to be filtered. Of the rest, depth
    // formats are the ones that are not.
    const bool filtered = full_floats ? has(features_, Features::Float32Filterable) : !is_depth(format);
    return {.sampled = true, .filtered = filtered, .render_target = true};
}

bool Adapter::can_present_to(const Surface& surface) const {
    // An empty list of formats means that the surface and this adapter don't work together.
    return !surface.abilities(*this).formats.empty();
}

std::expected<Device, Error> Adapter::create_device(const DeviceDescription& description) const {
    // The descriptor points into this vector, so it must stay alive and unchanged until the
    // request has been made.
    std::vector<abi::FeatureName> features;
    for (const auto& known : feature_names) {
        if (has(description.features, known.feature)) features.push_back(known.name);
    }

    abi::Limits adapter_limits;
    abi::wgpuAdapterGetLimits(get(), &adapter_limits);
    abi::Limits wanted_limits;
    // Either everything the adapter offers, or the starting values of abi::Limits with the texture
    // sizes raised to those of the adapter.
    if (description.limits == WantedLimits::Adapter) {
        wanted_limits = adapter_limits;
    } else {
        wanted_limits.max_texture_dimension_1d = adapter_limits.max_texture_dimension_1d;
        wanted_limits.max_texture_dimension_2d = adapter_limits.max_texture_dimension_2d;
        wanted_limits.max_texture_dimension_3d = adapter_limits.max_texture_dimension_3d;
    }

    struct Answer {
        bool done = false;
        Handle<native::Device> device;
        std::string message;
    } answer;
    // Shared because the callbacks made from it are in use beyond this function. The device takes
    // a share below, which keeps the object alive with it.
    const auto errors = std::make_shared<DeviceErrors>(description.label, description.on_error);
    const abi::DeviceDescriptor descriptor{.label = description.label,
                                           .required_feature_count = features.size(),
                                           .required_features = features.data(),
                                           .required_limits = &wanted_limits,
                                           .device_lost = errors->lost_callback(),
                                           .uncaptured_error = errors->uncaptured_callback()};
    abi::wgpuAdapterRequestDevice(
        get(), &descriptor,
        {.callback =
             [](std::uint32_t, native::Device* device, abi::StringView message, void* userdata, void*) {
                 auto& waiting = *static_cast<Answer*>(userdata);
                 waiting.device = Handle<native::Device>(device);
                 // Kept as a string of its own, since it is read after the callback has returned.
                 waiting.message = abi::text_of(message);
                 waiting.done = true;
             },
         .userdata1 = &answer});
    abi::wait_for(instance_.get(), answer.done);
    // A null device is the sign of failure, and the message then says why.
    if (!answer.device) return std::unexpected(Error{answer.message});

    Device device;
    device.instance_ = abi::share(instance_.get());
    device.errors_ = errors;
    // Fetched while answer.device still holds the device; the next line moves it away.
    device.queue_ = Handle<native::Queue>(abi::wgpuDeviceGetQueue(answer.device.get()));
    device.device_ = std::move(answer.device);
    // These are the features that were asked for, which can be fewer than the adapter has.
    device.features_ = description.features;
    abi::Limits limits;
    // Asked of the new device rather than copied from wanted_limits, so limits_ holds what the
    // device itself reports. This has to follow the line that sets device_.
    abi::wgpuDeviceGetLimits(device.get(), &limits);
    device.limits_ = engine_limits(limits);
    return device;
}

}  // namespace qv_gpu
