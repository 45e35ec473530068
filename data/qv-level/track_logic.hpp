#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <string>
#include <vector>

#include "qv-level/read.hpp"
#include "qv-level/serial.hpp"
#include "qv-math/math.hpp"

// The small files beside a subtrack's route network: which sections are open, how long a lap is, where it begins, and
// how far along it each link starts.
namespace qv_level::track {

// Opens or closes a section of the route network.
struct Route {
    std::string name;
    std::uint16_t id = 0;  // the section
    bool flag = false;     // open

    std::uint32_t crc() const;  // of the name
};

read::Result<std::vector<Route>> parse_nis(std::span<const std::uint8_t> file);

struct LogicInfo {
    std::array<std::uint32_t, 9> words = {};

    float lap_length() const { return std::bit_cast<float>(words[3]); }  // m
};

read::Result<LogicInfo> parse_logic_info(std::span<const std::uint8_t> file);

// The start line: a gate across the road, and its place on the route network.
struct Checkpoint {
    qv_math::V3 position;
    qv_math::V3 normal;               // along the road
    std::array<qv_math::V3, 2> axes;  // of the gate
    qv_math::V3 size;                 // along the normal, then half the gate's extent along its axes
    std::uint32_t link;
    float hit_fraction;  // of the link, in front of the line
    std::uint32_t next_checkpoint;
    std::uint32_t next_link;
};

// A list of exactly one.
read::Result<std::vector<Checkpoint>> parse_checkpoints(std::span<const std::uint8_t> file);

// A word for each link of the route network: a float, its distance from the start of the lap in metres.
read::Result<std::vector<std::uint32_t>> parse_link_origins(std::span<const std::uint8_t> file);

// The first chunk with this name among the items, else the first one deeper inside; null when there is none.
const serial::Chunk* find_deep(const serial::Chunk& chunk, std::uint32_t tag);

}  // namespace qv_level::track
