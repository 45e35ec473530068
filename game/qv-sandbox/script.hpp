#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "qv-driving/car.hpp"

namespace qv_sandbox {

using qv_driving::CarControls;

// A drive written down beforehand: "t:steer,throttle,brake; ...", from second t on these controls.
class Script {
public:
    static std::expected<Script, std::string> parse(std::string_view text);

    // Straight ahead, a bend to either side, and a full stop: what is driven when nothing else is asked for.
    static Script first_lap();

    // What holds at a tick: of the segments that have begun, the one that is written last. Before all of them nothing.
    CarControls at(std::uint64_t tick) const;

private:
    struct Segment {
        std::uint64_t start;  // tick
        CarControls controls;
    };
    std::vector<Segment> segments_;
};

}  // namespace qv_sandbox
