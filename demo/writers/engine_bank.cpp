/*
 * Writes an engine's recordings as one block of bytes, each recording compressed on its own.
 * write() puts a head, the two sweeps, the shots and the idling loops one after another, and
 * put_item() sets the sample count and compressed size before each recording. compress() cuts a
 * recording into blocks and lets code() try several beginning steps for each. It keeps the one
 * with the least error, whose last step narrows the search for the next block.
 */
#include "writers/engine_bank.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace demo::engine_bank {

namespace {

constexpr int step_sizes[89] = {
    7,    8,     9,     10,    11,    12,    13,    14,    16,    17,    19,    21,    23,    25,   28,
    31,   34,    37,    41,    45,    50,    55,    60,    66,    73,    80,    88,    97,    107,  118,
    130,  143,   157,   173,   190,   209,   230,   253,   279,   307,   337,   371,   408,   449,  494,
    544,  598,   658,   724,   796,   876,   963,   1060,  1166,  1282,  1411,  1552,  1707,  1878, 2066,
    2272, 2499,  2749,  3024,  3327,  3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845, 8630,
    9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};
// Two samples to a byte make 28 bytes, and with the 4 of its head a block fills its 32.
constexpr std::size_t block_samples = 56;

struct Block {
    std::array<std::uint8_t, 32> bytes{};
    // Infinite, so that the first block tried replaces it.
    double error = std::numeric_limits<double>::infinity();
    int last_step = 0;  // index of the step that the next block may go on with
};

// Codes one block that begins with this step. Each code takes the value as near to the wanted one as it can.
Block code(const std::vector<int>& wanted, int step) {
    Block block{.error = 0};
    // The first sample is stored whole, high byte first, so the values of a block do not depend on
    // the block before.
    int value = wanted[0];
    block.bytes[1] = static_cast<std::uint8_t>(step);
    block.bytes[2] = static_cast<std::uint8_t>(value >> 8);
    block.bytes[3] = static_cast<std::uint8_t>(value);
    for (std::size_t i = 0; i < block_samples; ++i) {
        const int size = step_sizes[step], sign = wanted[i] < value ? -1 : 1;
        // With size 16 and a distance of 21, 16 fits and leaves 5, 8 does not fit, 4 does. bits is
        // 5, moved is 2 + 16 + 4 = 22, and the step goes up by 4.
        int rest = std::abs(wanted[i] - value), moved = size / 8, bits = 0;
        for (int bit = 0; bit < 3; ++bit) {  // a whole step, half of it, a quarter
            if (rest < size >> bit) continue;
            rest -= size >> bit;
            moved += size >> bit;
            bits |= 4 >> bit;
        }
        // The next sample is measured from this rounded value and not from the wanted one, so
        // errors do not add up.
        value = std::clamp(value + sign * moved, -32768, 32767);
        constexpr int changes[] = {-1, -1, -1, -1, 2, 4, 6, 8};
        step = std::clamp(step + changes[bits], 0, 88);
        if (sign < 0) bits |= 8;
        // The earlier sample of a pair takes the lower half of the byte.
        block.bytes[4 + i / 2] |= static_cast<std::uint8_t>(i % 2 == 0 ? bits : bits << 4);
        block.error += std::pow(value - wanted[i], 2.0);
    }
    block.last_step = step;
    return block;
}

void put_item(ByteBuilder& out, const EngineBank::Samples& samples, std::uint32_t kind = 0) {
    const Bytes data = compress(samples);
    out.u32(static_cast<std::uint32_t>(samples.size())).u32(static_cast<std::uint32_t>(data.size()));
    out.u32(0).u32(0).u32(kind).append(data);
}

void put_sweep(ByteBuilder& out, const std::vector<EngineBank::Grain>& grains, std::uint32_t id) {
    out.u32(static_cast<std::uint32_t>(grains.size())).u32(2).u32(id);
    for (const EngineBank::Grain& grain : grains) {
        out.u32(2);
        put_item(out, grain.exhaust);
        put_item(out, grain.engine);
    }
}

}  // namespace

Bytes compress(const EngineBank::Samples& samples) {
    ByteBuilder out;
    int step = -1;
    for (std::size_t at = 0; at < samples.size(); at += block_samples) {
        std::vector<int> wanted;
        for (std::size_t i = 0; i < block_samples; ++i) {
            // The last block is filled up by repeating the last sample; put_item() writes the true
            // count.
            const float sample = samples[std::min(at + i, samples.size() - 1)];
            wanted.push_back(static_cast<int>(std::lround(std::clamp(sample, -1.0f, 1.0f) * 32767)));
        }
        // The right step to begin with makes the difference between a clean sound and a buzz in every block.
        const int first = step < 0 ? 0 : std::max(step - 8, 0), last = step < 0 ? 88 : std::min(step + 8, 88);
        Block best;
        // Every second step is enough: 45 tries for the first block, at most 9 for a later one.
        for (int start = first; start <= last; start += 2) {
            const Block block = code(wanted, start);
            if (block.error < best.error) best = block;
        }
        out.append(best.bytes);
        step = best.last_step;
    }
    return out.bytes;
}

Bytes write(const EngineBank& bank) {
    ByteBuilder out;
    out.u32(8)
        .u32(0)
        .u32(2)
        .u32(static_cast<std::uint32_t>(bank.shots.size()))
        .u32(2)
        .u32(EngineBank::sample_rate)
        .u32(0);
    put_sweep(out, bank.under_load, 0);
    put_sweep(out, bank.without_load, 1);
    for (const auto& [kind, samples] : bank.shots) put_item(out, samples, kind);
    // Exhaust before engine, as in each grain.
    put_item(out, bank.idling_exhaust);
    put_item(out, bank.idling_engine);
    return out.bytes;
}

}  // namespace demo::engine_bank
