#include "qv-gpu/device.hpp"

#include <cstdio>
#include <utility>

#include "qv-gpu/device_errors.hpp"
#include "qv-gpu/webgpu_calls.hpp"

namespace qv_gpu {

Device::Device(Device&&) noexcept = default;
Device& Device::operator=(Device&&) noexcept = default;
Device::~Device() = default;

// ---- Work

CommandEncoder Device::create_encoder(std::string_view label) const {
    const abi::CommandEncoderDescriptor descriptor{.label = label};
    return CommandEncoder(abi::wgpuDeviceCreateCommandEncoder(get(), &descriptor));
}

void Device::submit(CommandEncoder encoder) const {
    const Handle commands(abi::wgpuCommandEncoderFinish(encoder.get(), nullptr));
    native::CommandBuffer* const list[] = {commands.get()};
    abi::wgpuQueueSubmit(queue_.get(), 1, list);
}

void Device::wait_idle() const {
    // The queue works in order: a copy that it begins now is done after all the rest.
    const Texture last = create_texture({.label = "wait until idle", .usage = TextureUsage::CopySource});
    static_cast<void>(read_texture(last));  // a device that was lost is idle, too
}

// ---- Errors

ErrorScope Device::open_error_scope() const {
    return ErrorScope(*this);
}

std::vector<Error> Device::take_errors() const {
    abi::wgpuInstanceProcessEvents(instance_.get());
    return errors_->take();
}

bool Device::is_lost() const {
    abi::wgpuInstanceProcessEvents(instance_.get());
    return errors_->is_lost();
}

// The library has a filter for each kind of error, and a scope of its own for each filter.
constexpr std::uint32_t error_filters[] = {2, 1, 3};  // out of memory, validation, internal

ErrorScope::ErrorScope(const Device& device) : device_(&device) {
    for (const std::uint32_t filter : error_filters) abi::wgpuDevicePushErrorScope(device.get(), filter);
}

ErrorScope::~ErrorScope() {
    if (device_) close();
}

std::optional<Error> ErrorScope::close() {
    struct Answer {
        bool done = false;
        std::optional<Error> error;
    };
    std::optional<Error> error;
    for (std::size_t scope = 0; scope < std::size(error_filters); ++scope) {
        Answer answer;
        abi::wgpuDevicePopErrorScope(
            device_->get(),
            {.callback =
                 [](std::uint32_t status, abi::ErrorType type, abi::StringView message, void* userdata, void*) {
                     auto& waiting = *static_cast<Answer*>(userdata);
                     if (status != abi::success || type != abi::ErrorType::None) {
                         waiting.error = Error{abi::text_of(message)};
                     }
                     waiting.done = true;
                 },
             .userdata1 = &answer});
        abi::wait_for(device_->instance_.get(), answer.done);
        // Lack of memory comes last: what was not made for it is invalid, too.
        if (answer.error) error = std::move(answer.error);
    }
    device_ = nullptr;
    return error;
}

// ---- Errors outside of scopes

DeviceErrors::DeviceErrors(std::string_view device_label, std::function<void(const Error&)> on_error)
    : device_label_(device_label), on_error_(std::move(on_error)) {}

DeviceErrors::~DeviceErrors() {
    for (const Error& error : kept_) std::fprintf(stderr, "GPU error: %s\n", error.text.c_str());
}

void DeviceErrors::report(std::string text) {
    if (on_error_) return on_error_(Error{std::move(text)});
    constexpr std::size_t most_kept = 100;  // a mistake in a frame comes again with every frame
    const std::lock_guard lock(mutex_);
    if (kept_.size() < most_kept) kept_.push_back({std::move(text)});
}

std::vector<Error> DeviceErrors::take() {
    const std::lock_guard lock(mutex_);
    return std::exchange(kept_, {});
}

abi::CallbackInfo<abi::DeviceLostCallback> DeviceErrors::lost_callback() {
    // Called exactly once, whatever becomes of the device; so it can own a share of this object.
    return {
        .mode = abi::CallbackMode::Spontaneous,
        .callback =
            [](native::Device* const*, abi::DeviceLostReason reason, abi::StringView message, void* userdata, void*) {
                const std::unique_ptr<std::shared_ptr<DeviceErrors>> errors(
                    static_cast<std::shared_ptr<DeviceErrors>*>(userdata));
                if (reason == abi::DeviceLostReason::Unknown) {
                    (*errors)->is_lost_ = true;
                    (*errors)->report("GPU device \"" + (*errors)->device_label_ +
                                      "\" was lost: " + abi::text_of(message));
                }
            },
        .userdata1 = new std::shared_ptr(shared_from_this())};
}

abi::UncapturedErrorCallbackInfo DeviceErrors::uncaptured_callback() {
    return {.callback = [](native::Device* const*, abi::ErrorType, abi::StringView message, void* userdata,
                           void*) { static_cast<DeviceErrors*>(userdata)->report(abi::text_of(message)); },
            .userdata1 = this};
}

}  // namespace qv_gpu
