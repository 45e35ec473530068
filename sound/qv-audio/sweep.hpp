#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "qv-audio-formats/murel.hpp"
#include "qv-math/random.hpp"

// An engine's recording from its lowest to its highest revs, cut into grains of one cycle each, and the choice of the
// grains that sound next.
namespace qv_audio {

using Samples = std::vector<float>;

struct Grain {
    std::vector<Samples> channels;  // the exhaust, then the engine itself
    int length = 0;                 // samples of one cycle
    float mean_length = 0;          // with 30 neighbours on each side: the revs without the engine's unrest
};

// A grain that sounds in the next block, from one gain to another.
struct GrainEvent {
    std::size_t sweep = 0;
    std::size_t grain = 0;
    std::size_t channel = 0;
    float start_gain = 0;
    float end_gain = 0;
};

class Sweep {
public:
    // What the engine wants of its sweeps in the next block.
    struct Wish {
        float rpm = 0;   // 0 to 1
        float gain = 0;  // of this sweep; before it, `previous_gain` held
        float previous_gain = 0;
        float length = 0;  // of the grain that has these revs
        int window = 0;    // grains that playing may lag behind before it jumps
        std::array<float, 2> channel_gains{};
        bool quiet = false;  // so little is heard that the right grain may come at once
    };

    // Takes the grains in the order of rising revs. There must be one, and each must have a channel.
    Sweep(std::uint32_t id, std::vector<Grain> grains);

    std::uint32_t id() const { return id_; }
    const std::vector<Grain>& grains() const { return grains_; }
    std::pair<int, int> extent() const;  // the shorter and the longer of its first and its last grain

    // Adds the grains of the next block to `events`, and returns how long the block should last for this sweep, in
    // samples. While the revs hold still, random neighbours of the grain join in: the same cycle over and over would
    // sound like a machine gun.
    int schedule(std::size_t index, const Wish& wish, qv_math::Random& random, std::vector<GrainEvent>& events);

    float gain = 0;  // in the last block

private:
    // A run of neighbouring grains that sounds beside the main one, each fading into the next over `period` blocks.
    struct Smear {
        int counter = 0;
        int period = 0;
        int offset = 0;
        float level = 0;
    };

    int nearest(float length) const;
    int next_to_play(int nearest, const Wish& wish) const;

    std::uint32_t id_;
    std::vector<Grain> grains_;
    std::array<float, 2> previous_channel_gains_{};
    std::array<Smear, 2> smears_{};
    int current_ = -1;
    int last_nearest_ = -1;
    int hold_ = 0;      // blocks for which the wanted grain has not changed
    float jitter_ = 0;  // 0 to 1, how much the random neighbours are heard
};

namespace grain {

int clamp_idx(int index, int count);  // to 0 … count - 1

// The sounds of a grain's channels.
std::vector<Samples> dequantise(std::span<const qv_audio_formats::MurelItem> items);

}  // namespace grain
}  // namespace qv_audio
