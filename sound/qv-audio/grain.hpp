#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qv-audio-formats/engine_states.hpp"
#include "qv-audio-formats/murel.hpp"
#include "qv-audio/murel_dsp.hpp"
#include "qv-audio/sweep.hpp"
#include "qv-math/random.hpp"

// The sound of the player's engine, put together from recordings of it revving up. They are cut into grains of one
// engine cycle each, so that there is one for any revs.
namespace qv_audio {

// How an engine is mixed. The exhaust and the engine itself were recorded apart.
struct Tuning {
    float accel_exhaust = 1;  // volumes under load,
    float accel_engine = 1;
    float overrun_exhaust = 1;  // without load,
    float overrun_engine = 1;
    float idle_exhaust = 1;  // and of the idling loops
    float idle_engine = 1;
    std::int32_t grain_window = 5;  // grains that playing may lag behind the revs before it jumps
    float rpm_slew = 1;             // greatest change in one block
    float load_slew = 1;
    float exhaust = 1;
    float engine = 1;
    float master = 1;
    float pitch_offset = 0;   // semitones
    float pitch_slew = 0.1f;  // semitones in one block

    // From a car's engine settings. What they lack keeps its value above.
    static Tuning from_settings(std::span<const qv_audio_formats::FloatParameter> settings);
};

// A short sound on top of the engine, such as a gear that engages. The bank has several of each kind.
struct ShotTrigger {
    float gain = 0;
    float position = 0;  // 0 to 1: which of its kind, unless `random`
    std::uint32_t kind = 0;
    float direct_gain = 0;  // past the engine's filters
    float dsp_gain = 0;     // through them
    bool enabled = false;
    bool random = false;
};

// All that the race tells the engine, 60 times a second.
struct GrainDrive {
    Tuning tuning;
    float rpm = 0;   // 0 to 1, the range of the recording
    float load = 0;  // 0 to 1
    DspParameters dsp;
    float output_gain = 1;
    std::array<ShotTrigger, 10> shots{};
    bool near_camera = false;  // on the car, not behind it

    // Which of the shots are started, by their place in the list: all but the boost sounds.
    static constexpr bool is_played(std::size_t slot) { return slot < 6 || slot > 8; }
    // And which still are when the next drive comes before the engine has taken this one. The last is a steady beat, in
    // which one more or less is not missed.
    static constexpr bool is_made_up_for(std::size_t slot) { return slot < 7; }
};

// Lives on the thread that feeds the sound card, and takes no memory there once it is running.
class GrainEngine {
public:
    // Nothing when the bank cannot be read, or has nothing to play.
    static std::optional<GrainEngine> from_murel_bytes(std::span<const std::uint8_t> bank, std::uint32_t output_rate);
    static std::optional<GrainEngine> from_bank(const qv_audio_formats::MurelBank& bank, std::uint32_t output_rate);
    static std::optional<GrainEngine> from_sweeps(std::vector<Sweep> sweeps, std::uint32_t bank_rate,
                                                  std::uint32_t output_rate);

    void set_tuning(const Tuning& tuning) { drive_.tuning = tuning; }

    // What holds from the next block on. It also starts the shots that are enabled.
    void drive(const GrainDrive& drive);

    // Starts a shot. It is refused when the bank has none of this kind, or 16 are playing.
    bool trigger_voice(std::uint32_t kind, bool random, float position, float direct_gain, float dsp_gain);
    bool trigger(std::uint32_t kind, bool random, float position, float gain) {
        return trigger_voice(kind, random, position, gain, 0);
    }
    bool fire(const ShotTrigger& shot) {
        return trigger_voice(shot.kind, shot.random, shot.position, shot.direct_gain * shot.gain,
                             shot.gain * shot.dsp_gain);
    }
    std::uint64_t voices_started() const { return voices_started_; }

    // Adds the engine to what is there, in mono at the output's rate. `rpm` and `load` go from 0 to 1.
    void render(float rpm, float load, std::span<float> out);
    void render_driven(std::span<float> out);  // by the last drive; silent before the first

    // The revs that are heard. They follow those that are asked for, and are 0 before the first block.
    float rpm() const { return rpm_; }

    // One block at the bank's rate, which lasts about one engine cycle. It holds until the next call, and is empty when
    // the bank has nothing for this moment.
    std::span<const float> next_block(float rpm, float load);

private:
    struct Shot {
        std::uint32_t kind;
        Samples samples;
    };
    struct Voice {
        std::size_t shot;  // index into `shots_`
        std::size_t position;
        float direct_gain;
        float dsp_gain;
    };
    struct IdleLoop {
        Samples samples;
        std::size_t position = 0;
        float gain = 0;  // in the last block
    };

    GrainEngine() = default;

    void follow(float rpm, float load);
    float wanted_length() const;
    int schedule_sweeps();
    int pitched(int length);
    void add_grains();
    void add_idle_loops();
    void add_voices();
    void filter_and_mix();

    std::vector<Sweep> sweeps_;
    std::vector<IdleLoop> idle_loops_;
    std::vector<Shot> shots_;
    std::vector<Voice> voices_;
    std::uint64_t voices_started_ = 0;

    GrainDrive drive_;
    bool is_driven_ = false;
    EngineDsp dsp_;  // this and the speakers are heard from the first drive on
    Speakers speakers_{false};
    float engine_gain_ = 1;  // at the end of the last block
    float beside_gain_ = 1;

    std::uint32_t bank_rate_ = 0;
    double rate_ratio_ = 1;  // samples of the bank for one of the output
    int shortest_ = 0;       // grains: that of the highest revs
    int longest_ = 0;        // and that of the lowest

    qv_math::Random random_;
    bool started_ = false;
    float rpm_ = 0;
    float rpm_velocity_ = 0;
    float load_ = 0;
    float pitch_offset_ = 0;  // semitones
    float idle_weight_ = 0;   // 0 to 1, how much of the block the idling loops make

    std::vector<GrainEvent> events_;  // of this block
    std::vector<float> block_;
    std::vector<float> beside_;  // shots that go past the filters
    std::vector<float> output_;  // blocks that are being resampled
    double read_position_ = 0;   // in them
};

}  // namespace qv_audio
