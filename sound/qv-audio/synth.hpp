#pragma once

#include <cstdint>

#include "qv-audio/clip.hpp"
#include "qv-math/xorshift.hpp"

// Sounds that are computed. They stand in for recordings that the game's folder lacks. The same arguments give the same
// samples; sample rates are in Hz.
namespace qv_audio::synth {

// Hiss. A seed of 0 counts as 1.
class Noise {
public:
    explicit Noise(std::uint32_t seed) : random_{seed == 0 ? 1 : seed} {}

    float next() { return static_cast<float>(random_.next_bits()) * 0x1p-31f - 1; }  // -1 to less than 1

private:
    qv_math::Xorshift random_;
};

// These loop.
Clip engine_loop(std::uint32_t rate);
Clip noise_loop(std::uint32_t rate, float seconds, float cutoff_hz, std::uint32_t seed);
Clip skid_loop(std::uint32_t rate);

// These play once.
Clip beep(std::uint32_t rate, float frequency, float seconds);
Clip thump(std::uint32_t rate, float weight, std::uint32_t seed);  // weight 0 to 1: the heavier, the longer and deeper
Clip blast(std::uint32_t rate, float seconds, std::uint32_t seed);

}  // namespace qv_audio::synth
