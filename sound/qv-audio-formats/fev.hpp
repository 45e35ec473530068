#pragma once

#include <array>
#include <bit>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-audio-formats/bytes.hpp"

// Event projects ("FEV1"): which sounds an event plays, and how they follow the event's parameters. Values that nobody
// has given a meaning are kept as they were read.
namespace qv_audio_formats {

// A use of a sound definition by an event. Its position and length are shares of the range of the layer's parameter.
struct SoundInstance {
    std::uint16_t sound_def = 0;  // index into the project's definitions; files may name one that is not there
    std::array<std::uint8_t, 56> data{};

    float start() const;
    float length() const;
    std::uint32_t loop_mode() const;  // 0 loops
    float fine_tune() const;
    float volume() const;
    std::pair<float, float> crossfade() const;  // at its start and at its end
};

struct Fev;

// A curve by which a parameter of the event changes a layer.
struct Envelope {
    enum Kind : std::uint32_t { volume = 12, pitch = 20 };
    struct Point {
        float x = 0;
        float y = 0;
        std::uint32_t word = 0;
    };

    std::string name;
    float value = 0;
    std::array<std::uint32_t, 5> words{};  // three stand before the points in the file, two behind them
    std::vector<Point> points;

    // Which of the words tell what it changes, and by which of the event's parameters. The projects of a game agree on
    // it, and show it the better the more there are.
    struct Meaning {
        std::size_t kind = 2, parameter = 3;

        static Meaning of(std::span<const Fev> projects);
    };
    std::uint32_t kind(const Meaning& meaning) const { return words[meaning.kind]; }
    std::uint32_t parameter(const Meaning& meaning) const { return words[meaning.parameter]; }
};

struct Layer {
    std::array<std::uint16_t, 2> words{};
    std::optional<std::uint16_t> parameter;  // along which the instances lie
    std::vector<SoundInstance> instances;
    std::vector<Envelope> envelopes;
};

struct EventParam {
    std::string name;
    std::array<float, 3> values{};  // the second and third are the least and the greatest value
    std::uint32_t word = 0;
    float value = 0;
    std::array<std::uint32_t, 2> last_words{};

    float minimum() const { return values[1]; }
    float maximum() const { return values[2]; }
};

struct EventProperty {
    std::string name;
    std::uint32_t word = 0;
    float value = 0;
};

struct EventProps {
    std::array<std::uint32_t, 34> words{};

    float volume() const { return f32(0); }
    float pitch() const { return f32(1); }  // octaves
    float pitch_randomization() const { return f32(2); }
    float volume_randomization() const { return f32(3); }
    float min_distance() const { return f32(8); }
    float max_distance() const { return f32(9); }
    float cone_inside_angle() const { return f32(19); }
    float cone_outside_angle() const { return f32(20); }
    std::uint32_t layer_count() const { return words[33]; }

private:
    float f32(std::size_t word) const { return std::bit_cast<float>(words[word]); }
};

struct Event {
    enum Kind : std::uint32_t { complex = 8, simple = 16 };

    Kind kind = simple;
    std::string name;
    std::array<std::uint8_t, 16> id{};
    EventProps props;
    std::optional<SoundInstance> single;  // of a simple event, which has nothing of what follows
    std::vector<Layer> layers;
    std::vector<EventParam> params;
    std::vector<EventProperty> properties;
    std::string category;

    std::vector<std::string_view> param_names() const;
    std::vector<const SoundInstance*> sounds() const;  // the single one, or those of all layers
    std::vector<std::uint16_t> sound_def_refs() const;
    std::optional<float> property(std::string_view property_name) const;
};

struct EventGroup {
    std::string name;
    std::uint32_t word = 0;
    std::vector<Event> events;
    std::vector<EventGroup> groups;
};

// One of the sounds that a definition chooses from.
struct Wave {
    enum Kind : std::uint32_t { sample = 0, tone = 1, silence = 2 };

    Kind kind = sample;
    std::uint32_t weight = 0;
    std::string file;         // of a sample: the path that it was made from
    std::string bank;         // of a sample: the bank that holds it
    std::uint32_t index = 0;  // of a sample: its place in the bank
    std::uint32_t word = 0;
    std::optional<std::pair<std::uint32_t, float>> values;  // of a tone
};

struct SoundDef {
    std::string name;
    std::uint32_t word = 0;
    std::vector<Wave> waves;
};

struct FevBank {
    std::string name;
    std::array<std::uint32_t, 2> words{};
    std::uint64_t value = 0;
};

struct Category {
    std::string name;
    std::array<float, 2> values{};
    std::array<std::uint32_t, 2> words{};
    std::vector<Category> children;
};

struct Reverb {
    std::string name;
    std::array<std::uint32_t, 33> words{};

    float f(std::size_t index) const;  // up to 32
};

struct Chunk {
    std::uint32_t tag = 0;  // four letters, the first in the lowest byte
    std::vector<std::uint8_t> data;
};

struct Fev {
    using Record = std::array<std::uint8_t, 64>;

    std::string name;
    std::vector<FevBank> banks;
    std::vector<Category> categories;  // the root alone
    std::vector<EventGroup> groups;
    std::vector<Record> records;
    std::vector<SoundDef> sound_defs;
    std::vector<Reverb> reverbs;
    std::vector<Chunk> chunks;
    std::uint64_t data_len = 0;  // bytes of the file
    std::array<std::uint32_t, 3> header{};
    Envelope::Meaning envelope_words;

    static Result<Fev> parse(std::span<const std::uint8_t> file);

    // Events with their paths, "Group/Sub-group/Event". A group's own events come before those of its sub-groups. They
    // point into this project.
    std::vector<std::pair<std::string, const Event*>> events() const;
    std::vector<std::string> event_paths() const;
    std::size_t event_count() const;

    std::vector<std::string_view> category_names() const;  // parents before their children
    std::optional<std::pair<std::uint32_t, std::uint32_t>> compression_settings() const;
};

}  // namespace qv_audio_formats
