#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "qv-audio/clip.hpp"
#include "qv-audio/limiter.hpp"

namespace qv_audio {

// How a voice sounds. What is not a number counts as 0.
struct VoiceParams {
    float gain = 1;   // times the clip's own loudness
    float pan = 0;    // -1 left, 1 right
    float pitch = 1;  // times the clip's own speed, up to 64
};

// A voice that was started. It stays valid: once the voice has ended, calls with it do nothing.
struct VoiceHandle {
    std::uint32_t slot = 0;
    std::uint32_t number = 0;  // of the voices in this slot; 0 is none

    bool operator==(const VoiceHandle&) const = default;
};

// Makes one sound of all that plays. A voice plays a clip once, or loops until it is stopped. Changes of its loudness
// glide over the next block that is rendered, so that nothing clicks.
class Mixer {
public:
    explicit Mixer(std::uint32_t sample_rate) : sample_rate_(sample_rate) {}

    // A looping voice fades in.
    VoiceHandle play(Clip clip, const VoiceParams& params, bool loops);
    void set_params(VoiceHandle voice, const VoiceParams& params);
    void stop(VoiceHandle voice);  // fades out; the handle ends now
    bool is_playing(VoiceHandle voice) const;

    // Adds its sound to a block in mono. It runs wherever `render` does.
    using Source = std::function<void(std::span<float> block)>;
    void add_source(Source source) { sources_.push_back(std::move(source)); }

    void set_limiter(std::optional<Limiter> limiter) { limiter_ = std::move(limiter); }
    std::optional<Limiter>& limiter() { return limiter_; }

    // The next block, left and right side by side. It takes memory only for a larger block than any before.
    void render(std::span<float> stereo);

    struct Levels {
        std::uint64_t clipped = 0;  // samples beyond what can be played
        float peak = 0;
    };
    Levels levels;  // before the limiter; may be set back after reading

    std::uint32_t sample_rate() const { return sample_rate_; }

private:
    struct Gains {
        float left = 0, right = 0;
    };
    struct Voice {
        Clip clip;  // without frames: the slot is free
        Clip::Loop loop{};
        double position = 0;  // frames into the clip
        Gains gains;          // at the end of the last block
        VoiceParams params;
        std::uint32_t number = 0;
        bool loops = false;
        bool stopping = false;
    };

    static Gains gains_for(const Voice& voice);
    Voice* find(VoiceHandle handle);
    bool mix(Voice& voice, std::span<float> stereo) const;
    void mix_sources(std::span<float> stereo);

    std::vector<Voice> voices_;
    std::vector<Source> sources_;
    std::vector<float> mono_;
    std::vector<float> ramp_;  // how far each frame lies in the block: up to 1
    std::optional<Limiter> limiter_;
    std::uint32_t sample_rate_;
};

// The race changes voices while the sound card's thread renders them.
struct SharedMixer {
    explicit SharedMixer(std::uint32_t sample_rate) : mixer(sample_rate) {}

    std::mutex mutex;
    Mixer mixer;
};

}  // namespace qv_audio
