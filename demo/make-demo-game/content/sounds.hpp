#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "make-demo-game/content/noise.hpp"
#include "make-demo-game/game.hpp"
#include "writers/event_project.hpp"
#include "writers/mpeg_audio.hpp"

// Tools to make sounds from nothing, and the files that all sounds of the demo game lie in.
namespace demo::sounds {

inline constexpr int rate = 44100;

float sine(double turns);  // one wave for each turn

// Hiss: every value from -1 to 1 is as likely as any other.
struct Noise {
    std::uint32_t seed;
    std::uint32_t count = 0;  // of the values so far

    float next() { return 2 * scatter(count++, seed) - 1; }
};

// Lets one band of frequencies through, or all below it. With a higher `q` the band is narrower and rings longer.
class Filter {
public:
    float band(float in, float hz, float q);
    float low(float in, float hz, float q = 0.7f);

private:
    float update(float in, float hz, float q);
    float first_ = 0, second_ = 0, low_ = 0;
};

// What a sound is at a time in seconds. It is called for each sample in turn, so it may keep filters.
using Formula = std::function<float(float seconds)>;

// The sound is as loud as `peak` at its loudest.
Sound single(const std::string& name, float seconds, float peak, const Formula& formula);

// A sound of noise that goes on for ever: its end melts into its beginning.
Sound loop(const std::string& name, float seconds, float peak, const Formula& formula);

// The number of samples in the loop that comes nearest to this time.
std::size_t loop_length(float seconds);

void set_peak(std::vector<float>& samples, float peak);

// A project and the bank with its sounds. Each sound of the bank has a choice of its own in front of those that the
// project brings, so PlacedSound::choice may name sounds by their place. What a race calls for all the time lies in the
// resident archive; music and power plays are read from files beside it.
void add_project(Game& game, const std::string& path, EventProject project, const std::vector<Sound>& bank);
void add_project_file(Game& game, const std::string& path, EventProject project, const std::vector<Sound>& bank);

// An event that plays one sound.
SoundEvent simple(const std::string& name, std::uint16_t choice, float volume = 1);

}  // namespace demo::sounds
