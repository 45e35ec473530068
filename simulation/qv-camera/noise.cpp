/*
 * Makes repeatable noise by hashing whole numbers and interpolating between them. Each hash is
 * averaged with its two neighbours; plain and seeded run a curve through these averages, and
 * layers sums such curves at several frequencies. Nothing is kept between calls: advance changes
 * only the phase and direction that its caller holds.
 */
#include "qv-camera/noise.hpp"

#include <cmath>

#include "qv-base/numbers.hpp"
#include "qv-camera/math.hpp"

namespace qv_camera::noise {

namespace {

using Bits = std::uint32_t;  // wraps round, where a signed number must not

constexpr Bits low_31 = 0x7FFFFFFF;

// A hash of whole numbers, scaled to 0 .. 2.
double scrambled(Bits m, Bits a, Bits b) {
    // The mask drops the top bit, so the scaled result stays below 2 and 1 minus it falls between
    // -1 and 1.
    return static_cast<double>((m * (m * m * a + b) + 1376312589) & low_31) * 0x1p-30;
}

float plain_value(Bits n) {
    return 1 - static_cast<float>(scrambled(n << 13 ^ n, 15731, 789221));
}

float smooth_plain(Bits n) {
    // The weights 1/2, 1/4 and 1/4 add up to 1, which keeps the average within the range of the
    // values.
    return plain_value(n) / 2 + (plain_value(n - 1) + plain_value(n + 1)) / 4;
}

double seeded_value(Bits n, Bits seed) {
    const Bits m = (seed * 1013 + n * 1619) & low_31;
    return 1 - scrambled(m ^ m >> 13, 60493, 19990303);
}

double smooth_seeded(Bits n, Bits seed) {
    return seeded_value(n, seed) / 2 + (seeded_value(n - 1, seed) + seeded_value(n + 1, seed)) / 4;
}

// The layers' frequencies stay within 31 bits, so that the later ones add nothing new. A file may ask for billions.
constexpr std::int32_t most_layers = 32;

template <class Layer>
float layers(float persistence, std::int32_t octaves, float lacunarity, Layer layer) {
    float sum = 0;
    // With 4 octaves and a persistence of 0.5 three layers of strength 1, 0.5 and 0.25 are added,
    // so the sum can come near 1.75. One octave or fewer gives 0.
    for (std::int32_t i = 0; i + 1 < octaves && i < most_layers; ++i) {
        const auto strength = static_cast<float>(std::pow(static_cast<double>(persistence), i));
        const auto frequency = qv_base::to_int<std::int32_t>(std::pow(static_cast<double>(lacunarity), i));
        sum += strength * layer(static_cast<float>(frequency), i);
    }
    return sum;
}

}  // namespace

float plain(float x) {
    const auto whole = qv_base::to_int<std::int32_t>(x);
    // Cosine is even, so a negative remainder, from a negative x, gives the same share as a
    // positive one.
    const float share = (1 - qv_math::cosine((x - static_cast<float>(whole)) * pi)) / 2;
    const auto from = static_cast<Bits>(whole);
    const Bits to = x > 0 ? from + 1 : from - 1;
    return smooth_plain(from) * (1 - share) + smooth_plain(to) * share;
}

// A cubic through the four nearest whole numbers.
float seeded(float x, std::int32_t seed) {
    const auto whole = qv_base::to_int<std::int32_t>(x);
    const auto n = static_cast<Bits>(whole), s = static_cast<Bits>(seed);
    const Bits step = x > 0 ? 1 : static_cast<Bits>(-1);
    const double p0 = smooth_seeded(n - step, s), p1 = smooth_seeded(n, s), p2 = smooth_seeded(n + step, s),
                 p3 = smooth_seeded(n + 2 * step, s);
    const double t = x - static_cast<float>(whole);
    const double p = (p3 - p2) - (p0 - p1), q = (p0 - p1) - p, r = p2 - p0;
    // The polynomial gives p1 at t = 0 and p2 at t = 1.
    return static_cast<float>(((p * t + q) * t + r) * t + p1);
}

float fbm_plain(float x, float persistence, std::int32_t octaves) {
    return layers(persistence, octaves, 2, [&](float frequency, std::int32_t) { return plain(frequency * x); });
}

float fbm_seeded(float x, float persistence, std::int32_t octaves, float lacunarity, std::int32_t seed) {
    return layers(persistence, octaves, lacunarity, [&](float frequency, std::int32_t layer) {
        // Each layer has its own seed. The sum is unsigned because a seed near the largest int32
        // would overflow as a signed number.
        return seeded(frequency * x, static_cast<std::int32_t>(static_cast<Bits>(seed) + static_cast<Bits>(layer)));
    });
}

// All three read the same curve, 20 apart: y at x is what x will be at x + 20.
qv_math::V3 fbm3(float x, float persistence, std::int32_t octaves, float lacunarity, std::int32_t seed) {
    return {fbm_seeded(x, persistence, octaves, lacunarity, seed),
            fbm_seeded(x + 20, persistence, octaves, lacunarity, seed),
            fbm_seeded(x + 40, persistence, octaves, lacunarity, seed)};
}

qv_math::V3 fbm3_plain(float x, float persistence, std::int32_t octaves) {
    return {fbm_plain(x, persistence, octaves), fbm_plain(x + 20, persistence, octaves),
            fbm_plain(x + 40, persistence, octaves)};
}

void advance(float& phase, float& direction, float time, float rate) {
    phase += time * 60 * rate * direction * 0.01f;
    // Set, not negated: a phase still above 100 after a shorter step back keeps its direction
    // instead of flipping again. At rate 1 a second moves the phase by 0.6.
    if (phase > 100) direction = -1;
    if (phase < 0) direction = 1;
}

}  // namespace qv_camera::noise
