/*
 * Makes a continuous engine note from the grains, loops and single shots of a bank. The from_
 * functions build the engine, each handing on to the next, and give nothing when no usable sweep
 * is left. After that, drive stores the settings and fires shots, while render draws samples at
 * the output rate and asks next_block for more whenever it runs short. Each block follows the revs
 * and load, schedules grains, adds idle loops and shots, and is then filtered and mixed. Gains,
 * positions and revs carry over from block to block, so that the joints stay smooth.
 */
#include "qv-audio/grain.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "qv-base/numbers.hpp"

namespace qv_audio {

using qv_audio_formats::MurelBank;

// Further shots are refused rather than replacing older ones.
static constexpr std::size_t most_voices = 16;
static constexpr float greatest_pitch_offset = 24;  // semitones; a damaged file must not ask for endless blocks

// Scales a block by a gain that reaches its new value at the block's end. A step would click.
static void fade(std::span<float> samples, float& gain, float wanted) {
    // The first sample still has the old gain. From 0 to 1 over four samples the gains are 0,
    // 0.25, 0.5 and 0.75, and the next block begins at 1.
    const float step = (wanted - gain) / static_cast<float>(samples.size());
    for (float& sample : samples) {
        sample *= gain;
        gain += step;
    }
    // Set exactly, so that rounding does not add up over many blocks.
    gain = wanted;
}

Tuning Tuning::from_settings(std::span<const qv_audio_formats::FloatParameter> settings) {
    Tuning tuning;
    const auto set = [&](float& member, std::string_view name) {
        // A setting that is not found leaves the member at its default.
        member = qv_audio_formats::engine_states::find(settings, name).value_or(member);
    };
    set(tuning.accel_exhaust, "SettingAccelExhaustVolume");
    set(tuning.accel_engine, "SettingAccelEngineVolume");
    set(tuning.overrun_exhaust, "SettingOverRunExhaustVolume");
    set(tuning.overrun_engine, "SettingOverRunEngineVolume");
    set(tuning.idle_exhaust, "SettingIdleExhaustVolume");
    set(tuning.idle_engine, "SettingIdleEngineVolume");
    set(tuning.exhaust, "SettingExhaustVolume");
    set(tuning.engine, "SettingEngineVolume");
    set(tuning.master, "SettingMasterVolume");
    if (const auto window = qv_audio_formats::engine_states::find(settings, "SettingsMurelGrainWindow"))
        tuning.grain_window = qv_base::to_int<std::int32_t>(*window);
    return tuning;
}

std::optional<GrainEngine> GrainEngine::from_murel_bytes(std::span<const std::uint8_t> bank,
                                                         std::uint32_t output_rate) {
    const auto parsed = MurelBank::parse(bank);
    return parsed ? from_bank(*parsed, output_rate) : std::nullopt;
}

std::optional<GrainEngine> GrainEngine::from_bank(const MurelBank& bank, std::uint32_t output_rate) {
    std::vector<Sweep> sweeps;
    for (const MurelBank::Sweep& sweep : bank.sweeps) {
        // The grain's length is read from its first channel below, so there must be one. If every
        // sweep is dropped, from_sweeps refuses the empty list.
        if (sweep.grains.empty() || sweep.channels == 0) continue;
        std::vector<Grain> grains;
        for (const MurelBank::Grain& items : sweep.grains)
            grains.push_back({grain::dequantise(items), static_cast<int>(items.front().samples)});
        sweeps.emplace_back(sweep.id, std::move(grains));
    }
    auto engine = from_sweeps(std::move(sweeps), bank.sample_rate, output_rate);
    if (!engine) return std::nullopt;

    for (Samples& samples : grain::dequantise(bank.loops)) engine->idle_loops_.push_back({std::move(samples)});
    std::vector<Samples> shots = grain::dequantise(bank.one_shots);
    // The kinds come from the bank and the samples from the decoded list, so both must have the
    // same order.
    for (std::size_t i = 0; i < shots.size(); ++i)
        engine->shots_.push_back({bank.one_shots[i].kind(), std::move(shots[i])});
    return engine;
}

std::optional<GrainEngine> GrainEngine::from_sweeps(std::vector<Sweep> sweeps, std::uint32_t bank_rate,
                                                    std::uint32_t output_rate) {
    constexpr std::uint32_t highest_rate = 192000;  // a sample would take too many blocks otherwise
    if (sweeps.empty() || bank_rate == 0 || bank_rate > highest_rate) return std::nullopt;

    GrainEngine engine;
    // Starts at the greatest int so that the first sweep's extent replaces it.
    engine.shortest_ = std::numeric_limits<int>::max();
    const auto is_loaded = [](const Sweep& sweep) { return sweep.id() == MurelBank::Sweep::under_load; };
    const bool has_loaded = std::ranges::any_of(sweeps, is_loaded);
    for (const Sweep& sweep : sweeps) {
        // With a sweep under load, that one alone sets the range of lengths. The others are still
        // kept and played, stretched to the same blocks.
        if (has_loaded && !is_loaded(sweep)) continue;
        const auto [shorter, longer] = sweep.extent();
        engine.shortest_ = std::min(engine.shortest_, shorter);
        engine.longest_ = std::max(engine.longest_, longer);
    }
    engine.sweeps_ = std::move(sweeps);
    engine.bank_rate_ = bank_rate;
    // How far to move in the bank's samples for each output sample: a bank of 24000 played at
    // 48000 gives 0.5.
    engine.rate_ratio_ = static_cast<double>(bank_rate) / output_rate;

    // As much as a block takes while the engine is idling, an octave down.
    const std::size_t room = 4 * static_cast<std::size_t>(engine.longest_);
    // Reserved now so that ordinary blocks need no allocation while rendering. Longer ones, such
    // as idling two octaves down, still make the vectors grow.
    for (auto* buffer : {&engine.block_, &engine.beside_, &engine.output_}) buffer->reserve(room);
    engine.events_.reserve(64);
    engine.voices_.reserve(most_voices);
    return engine;
}

// The settings stay in force until the next call, but shots are fired on each call that has them
// enabled. Until the first call, render_driven adds nothing.
void GrainEngine::drive(const GrainDrive& drive) {
    drive_ = drive;
    is_driven_ = true;
    speakers_.set_camera(drive.near_camera);
    for (std::size_t slot = 0; slot < drive.shots.size(); ++slot) {
        const ShotTrigger& shot = drive.shots[slot];
        if (GrainDrive::is_played(slot) && shot.enabled && shot.gain > 0) fire(shot);
    }
}

bool GrainEngine::trigger_voice(std::uint32_t kind, bool random, float position, float direct_gain, float dsp_gain) {
    const auto count = static_cast<std::uint32_t>(std::ranges::count(shots_, kind, &Shot::kind));
    if (count == 0 || voices_.size() >= most_voices) return false;

    std::uint32_t choice = 0;
    if (count > 1) {
        // A position picks evenly among the shots of this kind: with four of them, 0.5 gives 2. A
        // position of 1 gives 4, which the limit below brings back to 3.
        choice = random ? (count - 1) * (random_.next_bits() >> 15) >> 15
                        : qv_base::to_int<std::uint32_t>(position * static_cast<float>(count));
    }
    std::size_t shot = 0;
    // Walks the list until the wanted match is used up, and ends one past it, hence the shot - 1
    // below. For kinds 1, 2, 1 and the second shot of kind 1, it stops at 3 and index 2 is played.
    for (std::uint32_t left = std::min(choice, count - 1) + 1; left > 0; ++shot) left -= shots_[shot].kind == kind;
    voices_.push_back({shot - 1, 0, direct_gain, dsp_gain});
    ++voices_started_;
    return true;
}

// Adds to what is already in the buffer, so the caller must clear it or want the mix. Revs and
// load are the same for all blocks made in one call.
void GrainEngine::render(float rpm, float load, std::span<float> out) {
    for (float& sample : out) {
        // Interpolation needs the next sample too. With 100 samples and a position of 99.25, 99
        // are dropped; the last one stays in front, the position becomes 0.25, and the new block
        // joins on without a gap.
        while (read_position_ + 1 >= static_cast<double>(output_.size())) {
            // The position may already lie beyond the end when the step is greater than 1. Only
            // what exists is erased, and the rest of the distance carries over into the next
            // block.
            const auto played = std::min(static_cast<std::size_t>(read_position_), output_.size());
            output_.erase(output_.begin(), output_.begin() + static_cast<std::ptrdiff_t>(played));
            read_position_ -= static_cast<double>(played);
            const auto block = next_block(rpm, load);
            if (block.empty()) return;  // silence, until the next call tries again
            output_.insert(output_.end(), block.begin(), block.end());
        }
        const auto i = static_cast<std::size_t>(read_position_);
        const auto between = static_cast<float>(read_position_ - static_cast<double>(i));
        sample += output_[i] + (output_[i + 1] - output_[i]) * between;
        read_position_ += rate_ratio_;
    }
}

void GrainEngine::render_driven(std::span<float> out) {
    if (is_driven_) render(drive_.rpm, drive_.load, out);
}

// The order matters: scheduling needs the new revs and load, its result sets the block's size, and
// everything is added before the filter. The span points into block_ and holds only until the next
// call, so render copies it at once.
std::span<const float> GrainEngine::next_block(float rpm, float load) {
    follow(rpm, load);
    events_.clear();
    const int length = pitched(schedule_sweeps());
    block_.assign(length, 0);
    // The later steps divide by the block's size. Loops and shots stand still meanwhile.
    if (length == 0) return block_;

    add_grains();
    add_idle_loops();
    add_voices();
    filter_and_mix();
    return block_;
}

// The revs have some weight: they start to move slowly, and swing on a little.
void GrainEngine::follow(float rpm, float load) {
    const auto share = [](float value) { return value > 0 ? std::min(value, 1.0f) : 0.0f; };  // not-a-number is 0
    rpm = share(rpm);
    load = share(load);
    // The first call takes the values as they are, instead of running up from the defaults.
    if (!started_) {
        started_ = true;
        rpm_ = rpm;
        load_ = load;
    }
    const auto limited = [&](float change, float slew) { return std::max(std::min(change, slew), -slew); };
    // Two thirds of the old speed remain, which makes the overshoot. From 0 towards 0.3, with no
    // slew limit reached, the revs go 0.1, 0.233, 0.344 and then turn back. The limit holds the
    // step, not the stored speed.
    rpm_velocity_ = (2 * rpm_velocity_ + (rpm - rpm_)) / 3;
    rpm_ = share(rpm_ + limited(rpm_velocity_, drive_.tuning.rpm_slew));
    load_ = share(load_ + limited(load - load_, drive_.tuning.load_slew));
}

// Of the grain that has these revs. Cycles in a second, not their lengths, grow evenly with the revs.
float GrainEngine::wanted_length() const {
    // With lengths from 200 to 1000, half revs give a frequency of 0.003 and so a length of 333,
    // not the 600 halfway between the two.
    const float lowest = 1 / static_cast<float>(longest_), highest = 1 / static_cast<float>(shortest_);
    const float frequency = highest + (1 - rpm_) * (lowest - highest);
    const float length = frequency > 0 ? 1 / frequency : static_cast<float>(shortest_);
    return std::min(length, static_cast<float>(longest_));
}

// Returns how long the block should last, in samples.
int GrainEngine::schedule_sweeps() {
    constexpr float idling_below = 0.1f;  // of the range of revs
    constexpr float least_gain = 0.0001f;
    const Tuning& tuning = drive_.tuning;
    const float length = wanted_length();
    double block = 0;
    idle_weight_ = 0;
    for (std::size_t i = 0; i < sweeps_.size(); ++i) {
        Sweep& sweep = sweeps_[i];
        // Other kinds of sweep are not played, though they count in the number of sweeps below.
        if (sweep.id() > MurelBank::Sweep::without_load) {
            sweep.gain = 0;
            continue;
        }
        const bool under_load = sweep.id() == MurelBank::Sweep::under_load;
        // The load blends the two sweeps: at 0.3 the one under load has 0.3 and the other 0.7.
        float gain = under_load ? load_ : 1 - load_;
        // Near the bottom the sweep without load gives way to the idle loops. At revs of 0.05 and
        // no load both weigh 0.5, and half the longest grain is added to the block's length.
        if (!under_load && rpm_ < idling_below) {
            const float driving = rpm_ / idling_below;
            gain = driving * (1 - load_);
            idle_weight_ = (1 - driving) * (1 - load_);
            // Shortest at half load: the note rises while an idling engine takes up load.
            block += std::trunc(static_cast<float>(longest_) * (1 - load_) * idle_weight_);
        }
        // A single sweep has no partner to blend with, so it plays in full at any load.
        if (sweeps_.size() == 1) gain = 1;

        const float exhaust = under_load ? tuning.accel_exhaust : tuning.overrun_exhaust;
        const float engine = under_load ? tuning.accel_engine : tuning.overrun_engine;
        // Each sweep adds its events to events_ and its share to the length. The gain of the last
        // block goes in as previous_gain, so sweep.gain may only be overwritten afterwards.
        block += sweep.schedule(
            i,
            {.rpm = rpm_,
             .gain = std::max(gain, least_gain),
             .previous_gain = std::max(sweep.gain, least_gain),
             .length = length,
             .window = tuning.grain_window,
             .channel_gains = {exhaust * tuning.master * tuning.exhaust, engine * tuning.master * tuning.engine},
             .quiet = under_load ? load_ < 0.1f : load_ > 0.9f},
            random_, events_);
        sweep.gain = std::max(gain, 0.0f);
    }
    return qv_base::to_int<int>(block);
}

// A shorter block plays its grains faster.
int GrainEngine::pitched(int length) {
    const Tuning& tuning = drive_.tuning;
    const float change = tuning.pitch_offset - pitch_offset_;
    // The offset moves by at most the slew in each block, so its speed depends on how long the
    // blocks are.
    pitch_offset_ += std::max(std::min(change, tuning.pitch_slew), -tuning.pitch_slew);
    // Must come before the clamp, which lets not-a-number through; otherwise the offset would
    // never recover.
    if (std::isnan(pitch_offset_)) pitch_offset_ = 0;
    pitch_offset_ = std::clamp(pitch_offset_, -greatest_pitch_offset, greatest_pitch_offset);
    // An offset of 12 semitones gives a stretch of 0.5: a block of 1000 samples becomes 500, and
    // its grains sound an octave higher.
    const auto stretch = static_cast<float>(std::exp2(double{-pitch_offset_ / 12}));
    return std::max(qv_base::to_int<int>(stretch * static_cast<float>(length)), 0);
}

// All grains are stretched to the length of the block.
void GrainEngine::add_grains() {
    for (const GrainEvent& event : events_) {
        const Grain& grain = sweeps_[event.sweep].grains()[event.grain];
        const Samples& samples = grain.channels[event.channel];
        if (samples.empty()) continue;
        const auto count = static_cast<float>(block_.size());
        // Samples of the grain for each sample of the block. A grain of 400 in a block of 200
        // moves by 2, at twice its recorded pitch.
        const float step = static_cast<float>(grain.length) / count;
        const float gain_step = (event.end_gain - event.start_gain) / count;
        for (std::size_t k = 0; k < block_.size(); ++k) {
            const float position = static_cast<float>(k) * step;
            const auto i = static_cast<std::size_t>(position);
            // There is no next sample to blend with at the end, so the last one is held.
            const float value = i + 1 < samples.size()
                                    ? samples[i] + (samples[i + 1] - samples[i]) * (position - static_cast<float>(i))
                                    : samples.back();
            block_[k] += value * (event.start_gain + static_cast<float>(k) * gain_step);
        }
    }
}

// The first is the exhaust's, the second the engine's.
void GrainEngine::add_idle_loops() {
    constexpr float least_heard = 0.01f;
    // Both loops are needed; further ones are not played.
    if (idle_loops_.size() < 2) return;
    const Tuning& tuning = drive_.tuning;
    const float weight = idle_weight_ * tuning.master;
    std::array<float, 2> gains = {weight * tuning.exhaust * tuning.idle_exhaust,
                                  weight * tuning.engine * tuning.idle_engine};
    // The loops are switched off together, and only when neither is loud enough to hear.
    if (!(gains[0] > least_heard || gains[1] > least_heard)) gains = {};
    for (std::size_t i = 0; i < gains.size(); ++i) {
        IdleLoop& loop = idle_loops_[i];
        // A silent loop is skipped and keeps its position, so it later goes on from there. One
        // that is fading out still plays this block.
        if (loop.samples.empty() || (gains[i] == 0 && loop.gain == 0)) continue;
        const float gain_step = (gains[i] - loop.gain) / static_cast<float>(block_.size());
        for (float& sample : block_) {
            sample += loop.samples[loop.position] * loop.gain;
            loop.gain += gain_step;
            if (++loop.position == loop.samples.size()) loop.position = 0;
        }
        // Ends the fade at exactly the wanted gain. A rounding remainder would keep a silent loop
        // from being skipped.
        loop.gain = gains[i];
    }
}

void GrainEngine::add_voices() {
    // Holds the shots' direct part, which goes round the filter. It needs the block's size because
    // both are added sample by sample.
    beside_.assign(block_.size(), 0);
    // Shots play at the bank's own speed, whatever the revs. One that ends within the block adds
    // only its remaining samples and is then removed.
    std::erase_if(voices_, [&](Voice& voice) {
        const Samples& samples = shots_[voice.shot].samples;
        const std::size_t count = std::min(block_.size(), samples.size() - voice.position);
        const float* const from = samples.data() + voice.position;
        for (std::size_t k = 0; k < count; ++k) {
            block_[k] += from[k] * voice.dsp_gain;
            beside_[k] += from[k] * voice.direct_gain;
        }
        voice.position += count;
        return voice.position == samples.size();
    });
}

void GrainEngine::filter_and_mix() {
    if (is_driven_) {
        // Set up anew for each block, because the block's length changes with revs and pitch.
        dsp_.configure(drive_.dsp, longest_, static_cast<int>(block_.size()), bank_rate_);
        dsp_.process(block_);
        // The speakers' gain applies only to the filtered sound; the direct part below has just
        // the output gain. Both fade from where the last block ended.
        fade(block_, engine_gain_, speakers_.step()[0] * drive_.output_gain);
        fade(beside_, beside_gain_, drive_.output_gain);
    }
    // Added after the filter, so the direct part stays unfiltered. Without a call to drive, the
    // two are simply summed.
    for (std::size_t k = 0; k < block_.size(); ++k) block_[k] += beside_[k];
}

}  // namespace qv_audio
