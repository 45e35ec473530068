/*
 * Times ark::find on a table in rising order of hash, with a different hash asked for in each
 * turn.
 */
#include <benchmark/benchmark.h>

#include "qv-assets/ark.hpp"
#include "qv-base/hashes.hpp"

namespace {

void find_among_100000_entries(benchmark::State& state) {
    std::vector<qv_assets::ark::ArkEntry> entries(100'000);
    // The largest hash, 99'999 * 42'949 = 4'294'857'051, still fits 32 bits, so the order never
    // wraps.
    for (std::uint32_t i = 0; i < entries.size(); ++i) entries[i].hash = i * 42'949;
    std::uint32_t hash = 0;
    for (auto _ : state) benchmark::DoNotOptimize(qv_assets::ark::find(entries, hash += 0x9E3779B9));
}
BENCHMARK(find_among_100000_entries);

}  // namespace
