#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <optional>
#include <vector>

#include "qv-level/read.hpp"
#include "qv-math/math.hpp"

// A subtrack's route network: cross-sections of the road (nodes), the stretches between them (links), and chains of
// those between two branchings (sections). They name each other by index, and the file may name what does not exist.
namespace qv_level::track {

using qv_math::Quat;
using qv_math::V3;

// Up to four indices.
class IndexList {
public:
    static constexpr std::uint32_t most = 4;
    using value_type = std::uint32_t;
    using const_iterator = const std::uint32_t*;

    IndexList() = default;
    IndexList(std::span<const std::uint32_t, most> slots, std::uint32_t count) : count_(count) {
        std::ranges::copy(slots.first(count), slots_.begin());
    }

    const_iterator begin() const { return slots_.data(); }
    const_iterator end() const { return slots_.data() + count_; }
    std::size_t size() const { return count_; }
    bool empty() const { return count_ == 0; }
    std::uint32_t operator[](std::size_t i) const { return slots_[i]; }

private:
    std::array<std::uint32_t, most> slots_ = {};
    std::uint32_t count_ = 0;
};

struct NodeExtra {
    std::array<float, 12> values = {};

    float racing_fraction() const { return values[3]; }  // where the racing line crosses, from 0 at one edge to 1
    float respot_speed() const { return values[9]; }
};

struct Node {
    IndexList links_in;
    IndexList links_out;  // the links that start here
    Quat orientation;     // x points across the road, z along it
    NodeExtra extra;
    V3 position;      // the middle of the road
    float width = 0;  // m
    std::uint32_t word = 0;

    V3 side() const { return orientation.rotate({1, 0, 0}); }
    V3 forward() const { return orientation.rotate({0, 0, 1}); }
    V3 edge(float t) const;  // -1 and 1 are the edges of the road, 0 is its middle
    V3 racing_point() const;
};

// A four-sided piece of road between two nodes.
struct Link {
    IndexList previous;
    IndexList next;
    std::array<std::uint32_t, 64> record = {};  // as the file holds it
    std::array<std::uint32_t, 2> extra = {};

    std::uint32_t start_node() const { return record[0]; }
    std::uint32_t end_node() const { return record[1]; }
    V3 box_min() const { return vector(2); }
    V3 box_max() const { return vector(6); }
    Quat orientation() const { return {number(12), number(13), number(14), number(15)}; }

    // Of the planes around the link. They point into it.
    V3 start_normal() const { return vector(16); }
    V3 end_normal() const { return vector(20); }
    V3 left_normal() const { return vector(24); }
    V3 right_normal() const { return vector(28); }

    float left_length() const { return number(48); }
    float right_length() const { return number(49); }
    float length() const { return number(50); }  // along the middle
    std::uint32_t section() const { return record[51]; }
    float start_distance() const { return number(61); }  // from the start of the section

private:
    float number(std::size_t i) const { return std::bit_cast<float>(record[i]); }
    V3 vector(std::size_t i) const { return {number(i), number(i + 1), number(i + 2)}; }
};

struct Section {
    IndexList previous;
    IndexList next;
    std::uint32_t first_link = 0;
    std::uint32_t last_link = 0;
    float length = 0;  // m
    std::uint32_t word = 0;

    // How drivers choose their way: the section's weight, how likely a driver of skill 0 and one of skill 1 prefers it,
    // and flags.
    float weight = 0;
    float chance_low = 0;
    float chance_high = 0;
    std::uint32_t flags = 0;
};

struct Lip {
    std::vector<Node> nodes;
    std::vector<Link> links;
    std::vector<Section> sections;

    // For each link the last node that it starts at.
    std::vector<std::optional<std::uint32_t>> start_nodes() const;
};

read::Result<Lip> parse_lip(std::span<const std::uint8_t> file);

}  // namespace qv_level::track
