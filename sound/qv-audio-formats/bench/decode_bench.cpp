#include <benchmark/benchmark.h>

#include <cmath>

#include "qv-audio-formats/decode.hpp"
#include "writers/mpeg_audio.hpp"

namespace qv_audio_formats {
namespace {

// Ten seconds of music; the argument is the number of channels. Clips are decoded whole while the player waits.
void decode_ten_seconds(benchmark::State& state) {
    const int channels = static_cast<int>(state.range(0));
    demo::Sound sound{.name = "", .samples = std::vector<float>(441000 * channels), .channels = channels};
    for (std::size_t i = 0; i < sound.samples.size(); ++i)
        sound.samples[i] = 0.5f * std::sin(static_cast<float>(i % 44100) * static_cast<float>(i % 44100) * 1e-5f);
    const demo::Bytes stream = demo::mpeg_audio::write(sound);
    for (auto _ : state) benchmark::DoNotOptimize(decode::decode_mpeg(stream));
    state.counters["times_real_time"] =
        benchmark::Counter(10.0 * static_cast<double>(state.iterations()), benchmark::Counter::kIsRate);
}
BENCHMARK(decode_ten_seconds)->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace qv_audio_formats
