#pragma once

#include <array>
#include <span>

// What an engine's sound goes through once its grains are put together: a low-pass filter, a band-pass filter and soft
// saturation, each mixed with what went in. The filters' frequencies rise and fall with the engine's revs.
namespace qv_audio {

struct DspParameters {
    float low_pass_wet = 0;
    float low_pass_dry = 1;
    float low_pass_q = 1;
    float low_pass_hz = 500;  // both frequencies hold at the lowest revs of the recording
    float band_pass_wet = 0;
    float band_pass_dry = 1;
    float band_pass_q = 1;
    float band_pass_hz = 3000;
    float saturation_wet = 0;
    float saturation_dry = 1;
    float saturation_drive = 0.5f;  // 0 to 1
};

// How much is heard of what goes into an effect, and how much of what comes out. New gains are reached within the next
// 64 samples.
struct WetDryMix {
    float dry;
    float wet;
    float dry_now = dry;
    float wet_now = wet;
};

// Effects work in place.
struct Biquad {
    float b0 = 0, b1 = 0, b2 = 0, a1 = 0, a2 = 0;
    float x1 = 0, x2 = 0, y1 = 0, y2 = 0;  // the last two samples that went in, and that came out
    WetDryMix mix{1, 1};

    void set_low_pass(double hz, double q, unsigned sample_rate);
    void set_band_pass(double hz, double q, unsigned sample_rate);  // passes its middle unchanged
    void process(std::span<float> samples);
};

struct Saturator {
    float drive = 0;
    float limit = 1;
    WetDryMix mix{0.5f, 0.5f};

    void process(std::span<float> samples);
};

struct EngineDsp {
    Biquad low_pass;
    Biquad band_pass;
    Saturator saturator;

    // For the next block. It lasts `block` samples, and `longest_grain` if the engine ran at its lowest revs.
    void configure(const DspParameters& parameters, int longest_grain, int block, unsigned sample_rate);
    void process(std::span<float> samples);
};

// How loud the engine is at each of six speakers. Only the first is used, as the gain of the whole engine.
class Speakers {
public:
    explicit Speakers(bool near_camera) { set_camera(near_camera); }

    // Whether the camera sits on the car, where the front speakers leave room for the rest of the cockpit.
    void set_camera(bool near_camera);

    // The gains for the next block. They glide from the second call on.
    const std::array<float, 6>& step();

private:
    std::array<float, 6> gains_{1, 1, 1, 1, 1, 1};
    std::array<float, 6> targets_{};
    bool first_ = true;
};

}  // namespace qv_audio
