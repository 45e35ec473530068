#pragma once

// Where the errors go that no scope caught. Private to this folder.

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "qv-gpu/webgpu_abi.hpp"

namespace qv_gpu {

// Shared by the device and by the library's "device lost" callback, which may come after the device's owner is gone.
class DeviceErrors : public std::enable_shared_from_this<DeviceErrors> {
public:
    DeviceErrors(std::string_view device_label, std::function<void(const Error&)> on_error);
    ~DeviceErrors();  // errors that nobody took go to standard error: they must not vanish

    void report(std::string text);
    std::vector<Error> take();
    bool is_lost() const { return is_lost_; }

    abi::CallbackInfo<abi::DeviceLostCallback> lost_callback();
    abi::UncapturedErrorCallbackInfo uncaptured_callback();

private:
    const std::string device_label_;
    const std::function<void(const Error&)> on_error_;
    std::mutex mutex_;  // the library may report from a thread of its own
    std::vector<Error> kept_;
    std::atomic<bool> is_lost_ = false;
};

}  // namespace qv_gpu
