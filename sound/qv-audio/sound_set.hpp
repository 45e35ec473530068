#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "qv-audio/clip.hpp"

namespace qv_audio {

// The sounds that the race asks for by name, beside the events of the game's projects.
enum class Sfx : std::uint8_t {
    Engine,
    Wind,
    Skid,
    ImpactSmall,
    ImpactLarge,
    Landing,
    CountBeep,
    GoBeep,
    Ambience,
    Blast
};
std::string_view name_of(Sfx sfx);

// Where a sound comes from.
struct BankSample {
    std::string bank, name;
    std::size_t index = 0;
};
struct Substitute {
    std::string_view note;  // a literal: what stands in for the recording
};
using Origin = std::variant<BankSample, Substitute>;

struct Sound {
    Clip clip;
    Origin origin;
};

// Each named sound may have several variants, which take turns.
class SoundSet {
public:
    // Computed sounds for all that have one. What the game's folder holds replaces them.
    static SoundSet stand_ins(std::uint32_t sample_rate);

    void set(Sfx sfx, std::vector<Sound> variants);  // without variants, the old ones stay
    bool has(Sfx sfx) const { return named_.contains(sfx); }
    const Clip* first(Sfx sfx) const;  // null when there is none

    // The next variant. Null when there is none.
    const Clip* take(Sfx sfx);
    const Clip* take_powerplay(std::uint32_t id);

    void relabel(Sfx sfx, const Origin& origin);  // of all variants

    // A line for each named sound: where its variants come from.
    std::vector<std::string> report() const;

    std::map<std::uint32_t, std::vector<Sound>> powerplay_sounds;  // by feed::name_id; none of them is empty

private:
    const Clip* next_of(const std::vector<Sound>& variants);

    std::map<Sfx, std::vector<Sound>> named_;
    std::uint32_t taken_ = 0;
};

}  // namespace qv_audio
