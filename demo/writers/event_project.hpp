#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "writers/bytes.hpp"

// An event project (".fev"): what the race calls for by name, such as "Surface/Tarmac/Tyre_Left", and the sounds that
// are played then.
namespace demo {

// One of these is played, by chance.
struct SoundChoice {
    struct Wave {
        std::string bank;  // "tyres" for tyres.fsb
        std::string file;  // the sound's name in the bank
        std::uint32_t index;
        std::uint32_t weight = 1;
    };
    std::string name;
    std::vector<Wave> waves;
};

// A choice of sounds as an event plays it. Along its layer's parameter it is heard from `start` to `start + length`,
// and fades at both ends; all are shares of the parameter's range.
struct PlacedSound {
    std::uint16_t choice;  // index into the project's choices
    float volume = 1;
    bool loops = false;
    float start = 0, length = 1;
    float fade_in = 0, fade_out = 0;
};

// How a parameter changes a layer: its volume, or its pitch. Of a pitch, 0.5 changes nothing and 0.25 is an octave.
struct LayerCurve {
    enum Target : std::uint32_t { volume = 12, pitch = 20 };
    Target target;
    std::uint32_t parameter;
    std::vector<std::pair<float, float>> points;  // from 0 to 1 along the parameter
};

struct EventLayer {
    std::optional<std::uint16_t> parameter;  // along which the sounds are placed
    std::vector<PlacedSound> sounds;
    std::vector<LayerCurve> curves = {};
};

struct EventParameter {
    std::string name;
    float least = 0, greatest = 1;
};

struct SoundEvent {
    std::string name;
    std::vector<EventLayer> layers;
    std::vector<EventParameter> parameters = {};
    std::vector<std::pair<std::string, float>> properties = {};  // such as "InnerRadius"
    float volume = 1;
    float nearest = 5, farthest = 150;  // m: all is heard, nothing is heard
};

struct EventFolder {
    std::string name;
    std::vector<SoundEvent> events;
    std::vector<EventFolder> folders = {};
};

struct EventProject {
    std::string name;
    std::vector<EventFolder> folders;
    std::vector<SoundChoice> choices;
};

namespace event_project {

// An event that has nothing but one layer with one sound is written in the short form.
Bytes write(const EventProject& project);

}  // namespace event_project
}  // namespace demo
