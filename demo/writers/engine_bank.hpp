#pragma once

#include <vector>

#include "writers/bytes.hpp"

namespace demo {

// A car's engine, recorded while it revs up (".murel"): 22050 samples a second, from -1 to 1.
struct EngineBank {
    using Samples = std::vector<float>;
    struct Grain {  // one engine cycle, from the exhaust and from the engine itself
        Samples exhaust, engine;
    };
    struct Shot {
        std::uint32_t kind;
        Samples samples;
    };

    std::vector<Grain> under_load;  // as the revs rise
    std::vector<Grain> without_load;
    std::vector<Shot> shots;
    Samples idling_exhaust, idling_engine;  // loops

    static constexpr int sample_rate = 22050;
};

namespace engine_bank {

Bytes write(const EngineBank& bank);

// Four bits for each sample, in blocks of 32 bytes for 56 samples.
Bytes compress(const EngineBank::Samples& samples);

}  // namespace engine_bank
}  // namespace demo
