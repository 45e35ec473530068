#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-render/targets.hpp"

// The order in which post-processing turns the scene into the picture on screen.
namespace qv_render {

enum class PassId : std::uint8_t {
    DownHalf,
    DownQuart,
    DownEight,
    LogLum,
    LumBlur,
    ExpLum,
    CopyLast,
    Bright,
    Blur,
    ToneMap,
};

struct Stage {
    PassId pass;
    std::vector<TargetId> reads;
    TargetId writes;  // the tone map's only when grading follows; else it draws the picture itself
};

namespace graph {

std::string_view name(PassId pass);
std::span<const Stage> stages();  // in the order in which they run

// What a stage reads before anything has written it; nothing in a sound table.
std::vector<std::string> dataflow_errors(std::span<const Stage> stages);

}  // namespace graph

}  // namespace qv_render
