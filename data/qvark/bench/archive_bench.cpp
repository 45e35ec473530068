/*
 * Measures how fast lzss unpacks two kinds of contents and how fast parse_table reads a large
 * table. The demo writers build and pack the inputs before the timed loops begin, so the loops
 * time the reading side alone.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <string>

#include "qvark/archive.hpp"
#include "qvark/lzss.hpp"
#include "writers/archive.hpp"

namespace {

constexpr std::size_t megabyte = 1 << 20;

// Contents between two extremes: numbers that hardly repeat, and text of which little is new.
demo::Bytes vertices() {
    // The fixed seed makes the same contents in every run, so that timings can be compared.
    std::mt19937 random(1);
    demo::ByteBuilder out;
    for (float x = 0; out.size() < 16 * megabyte; x += 0.25f) out.f32(x).f32(static_cast<float>(random() % 64)).f32(1);
    return out.bytes;
}

demo::Bytes parameters() {
    std::mt19937 random(1);
    std::string text;
    while (text.size() < 16 * megabyte)
        text += "\tSpringStrength = " + std::to_string(random() % 1000) + " (0, 999);\n";
    return demo::to_bytes(text);
}

void unpack(benchmark::State& state, const demo::Bytes& contents) {
    const demo::Bytes stream = demo::archive::compress(contents);
    for (auto _ : state) benchmark::DoNotOptimize(qvark::lzss(stream, contents.size()));
    // Counts the unpacked bytes, so the rates of well and badly packed contents measure the same
    // thing.
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(contents.size()));
    state.counters["packed to %"] = 100.0 * static_cast<double>(stream.size()) / static_cast<double>(contents.size());
}
BENCHMARK_CAPTURE(unpack, vertices, vertices())->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(unpack, parameters, parameters())->Unit(benchmark::kMillisecond);

void open_100000_entries(benchmark::State& state) {
    std::vector<demo::ArchiveEntry> entries;
    // The entries are empty because parse_table looks only at the records: 24 + 20 * 100000 =
    // 2000024 bytes.
    for (int i = 0; i < 100'000; ++i) entries.push_back({"models/" + std::to_string(i) + ".model", {}});
    const demo::Bytes archive = demo::archive::write(entries);
    for (auto _ : state) benchmark::DoNotOptimize(qvark::parse_table(archive));
}
BENCHMARK(open_100000_entries)->Unit(benchmark::kMillisecond);

}  // namespace
