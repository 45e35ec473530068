#pragma once

#include <array>
#include <optional>

#include "qv-base/fatal.hpp"
#include "qv-camera/math.hpp"

namespace qv_camera {

// A car that a cinematic camera follows or looks at.
struct Subject {
    V3 position;
    Basis basis;  // the images of its x, y and z axes
    V3 velocity;  // m/s
};

// The cars of a scene in one tick, by the numbers that the cameras' data give them.
class Subjects {
public:
    static constexpr std::size_t count = 16;

    void set(std::size_t number, const Subject& subject) { qv_base::at(slots_, number, "camera subject") = subject; }

    // Number 0 stands in for a number without a car. Null when that one is missing too.
    const Subject* find(std::int32_t number) const {
        const auto index = static_cast<std::uint32_t>(number);
        const std::optional<Subject>& slot = index < count && slots_[index] ? slots_[index] : slots_[0];
        return slot ? &*slot : nullptr;
    }

private:
    std::array<std::optional<Subject>, count> slots_;
};

}  // namespace qv_camera
