/*
 * Turns formulas into finished samples and packs sounds with their events. single and loop sample
 * a formula, smooth its ends or its seam and set its peak, while sine and Filter are the building
 * blocks used inside formulas. add_project and add_project_file write the same pair, an event file
 * and a sound bank, into an archive or as loose files. Both rely on with_choices to number the
 * sounds in bank order.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "make-demo-game/content/sounds.hpp"
#include "writers/functions.hpp"
#include "writers/sound_bank.hpp"

namespace demo::sounds {

float sine(double turns) {
    static constexpr int size = 4096;
    static const auto table = [] {
        // One entry more than a turn needs, so that table[i + 1] exists for the last i, 4095.
        std::array<float, size + 1> wave;
        for (int i = 0; i <= size; ++i) wave[i] = static_cast<float>(std::sin(2 * std::numbers::pi * i / size));
        return wave;
    }();
    // In 2^32 parts of a turn whole turns fall away by themselves.
    const auto place = static_cast<std::uint32_t>(static_cast<std::int64_t>(turns * 0x1p32));
    const std::uint32_t i = place >> 20;
    return table[i] + (table[i + 1] - table[i]) * static_cast<float>(place & 0xFFFFF) * 0x1p-20f;
}

// A state-variable filter: two integrators, each of which feeds the other.
float Filter::update(float in, float hz, float q) {
    // The clamp keeps the tangent away from half the sample rate, where it would run to infinity.
    // A higher q narrows the band.
    const float g = tan(std::numbers::pi_v<float> * std::clamp(hz, 10.0f, 0.45f * rate) / rate), damping = 1 / q;
    const float band = (first_ + g * (in - second_)) / (1 + g * (g + damping));
    low_ = second_ + g * band;
    first_ = 2 * band - first_;
    second_ = 2 * low_ - second_;
    // Scaling by the damping keeps the gain at the centre at 1 whatever q is.
    return band * damping;
}
float Filter::band(float in, float hz, float q) {
    return update(in, hz, q);
}
float Filter::low(float in, float hz, float q) {
    // Each call moves the filter on by one sample, so use either low() or band() once per sample,
    // not both.
    update(in, hz, q);
    return low_;
}

void set_peak(std::vector<float>& samples, float peak) {
    // The tiny floor avoids dividing by zero: silence stays silent.
    float loudest = 1e-9f;
    for (const float sample : samples) loudest = std::max(loudest, std::abs(sample));
    for (float& sample : samples) sample *= peak / loudest;
}

Sound single(const std::string& name, float seconds, float peak, const Formula& formula) {
    constexpr float fade = 0.003f;  // s, at both ends
    Sound sound{.name = name, .samples = std::vector<float>(static_cast<std::size_t>(seconds * rate))};
    for (std::size_t i = 0; i < sound.samples.size(); ++i) {
        const float time = static_cast<float>(i) / rate;
        sound.samples[i] = formula(time) * std::min({time / fade, (seconds - time) / fade, 1.0f});
    }
    set_peak(sound.samples, peak);
    return sound;
}

std::size_t loop_length(float seconds) {
    // Rounds to the nearest whole number of frames.
    return static_cast<std::size_t>(std::lround(seconds * rate / mpeg_audio::frame)) * mpeg_audio::frame;
}

Sound loop(const std::string& name, float seconds, float peak, const Formula& formula) {
    // A quarter more than needed is computed, then blended over the beginning.
    const std::size_t length = loop_length(seconds), overlap = length / 4;
    std::vector<float> samples(length + overlap);
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = formula(static_cast<float>(i) / rate);
    for (std::size_t i = 0; i < overlap; ++i) {
        // Two noises add up by their power.
        const float turn = static_cast<float>(i) / static_cast<float>(overlap) / 4;
        // The beginning fades in while the surplus fades out. The first sample is thus
        // samples[length], the natural successor of the last one, so the seam is smooth. Halfway
        // both weigh 0.707, whose squares add up to 1.
        samples[i] = samples[i] * sine(turn) + samples[length + i] * sine(turn + 0.25f);
    }
    samples.resize(length);
    set_peak(samples, peak);
    return {.name = name, .samples = std::move(samples), .loops = true};
}

static Bytes with_choices(EventProject project, const std::string& path, const std::vector<Sound>& bank) {
    std::vector<SoundChoice> choices;
    for (const Sound& sound : bank) {
        const auto index = static_cast<std::uint32_t>(choices.size());
        // The bank goes by the last part of the path: "menu/menu" gives "menu".
        choices.push_back({sound.name, {{path.substr(path.rfind('/') + 1), sound.name, index}}});
    }
    // In front of the project's own choices, so that numbers below bank.size() mean the sounds of
    // the bank.
    project.choices.insert(project.choices.begin(), choices.begin(), choices.end());
    return event_project::write(project);
}

void add_project(Game& game, const std::string& path, EventProject project, const std::vector<Sound>& bank) {
    auto& resident = game.archives[resident_archive];
    resident.push_back({"audio/release/" + path + ".fev", with_choices(std::move(project), path, bank)});
    resident.push_back({"audio/release/" + path + ".fsb", sound_bank::write(bank)});
}

void add_project_file(Game& game, const std::string& path, EventProject project, const std::vector<Sound>& bank) {
    game.files["data/audio/release/" + path + ".fev"] = with_choices(std::move(project), path, bank);
    game.files["data/audio/release/" + path + ".fsb"] = sound_bank::write(bank);
}

SoundEvent simple(const std::string& name, std::uint16_t choice, float volume) {
    return {.name = name, .layers = {{.parameter = {}, .sounds = {{.choice = choice, .volume = volume}}}}};
}

}  // namespace demo::sounds
