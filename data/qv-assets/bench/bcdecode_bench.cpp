/*
 * Times bcdecode::decode on one square image of pseudo-random blocks, once for each format number
 * from 0 to 2.
 */
#include <benchmark/benchmark.h>

#include "qv-assets/bcdecode.hpp"

namespace {

// Large enough to leave the caches, as a level's textures do.
void decode(benchmark::State& state) {
    constexpr std::uint32_t side = 2048;
    const auto format = static_cast<qv_assets::texture::Format>(state.range(0));
    // One byte for each pixel is what 16-byte blocks of 4×4 pixels take up; BC1, with 8 bytes a
    // block, needs only the first half.
    std::vector<std::uint8_t> blocks(std::size_t{side} * side);
    std::uint32_t noise = 1;
    for (std::uint8_t& byte : blocks) {
        noise = noise * 1664525 + 1013904223;
        byte = static_cast<std::uint8_t>(noise >> 24);
    }
    for (auto _ : state) benchmark::DoNotOptimize(qv_assets::bcdecode::decode(format, side, side, blocks));
    state.SetItemsProcessed(state.iterations() * side * side);
    state.SetLabel("items are pixels");
}
BENCHMARK(decode)->ArgName("BC1=0,BC2=1,BC3=2")->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

}  // namespace
