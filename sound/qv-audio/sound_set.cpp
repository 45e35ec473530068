/*
 * Keeps the clips for each named sound, with a note of where each came from, and hands them out in
 * rotation. stand_ins() fills a set with computed sounds, set() replaces the variants of one name,
 * and first() and take() look them up. No list in named_ is empty; front() and the modulo in
 * next_of() depend on that.
 */
#include "qv-audio/sound_set.hpp"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "qv-audio/synth.hpp"

namespace qv_audio {

std::string_view name_of(Sfx sfx) {
    // In the order of Sfx, whose value is the index; a new entry must go into both at the same
    // place.
    constexpr std::string_view names[] = {"Engine",  "Wind",      "Skid",   "ImpactSmall", "ImpactLarge",
                                          "Landing", "CountBeep", "GoBeep", "Ambience",    "Blast"};
    return names[static_cast<std::size_t>(sfx)];
}

SoundSet SoundSet::stand_ins(std::uint32_t rate) {
    constexpr std::string_view beep_note = "port addition: the original start has no 3-2-1 sound";
    constexpr std::string_view thump_note = "decaying thump";
    const auto thumps = [&](float weight, std::uint32_t first_seed) {
        std::vector<Sound> sounds;
        // Seeds that follow each other give three variants: 11, 12 and 13 for the small impacts.
        for (std::uint32_t i = 0; i < 3; ++i)
            sounds.push_back({synth::thump(rate, weight, first_seed + i), Substitute{thump_note}});
        return sounds;
    };

    SoundSet set;
    set.named_[Sfx::Engine] = {
        {synth::engine_loop(rate), Substitute{"harmonic stack, no grain recording in the install"}}};
    set.named_[Sfx::Wind] = {{synth::noise_loop(rate, 2, 900, 119), Substitute{"low-passed noise"}}};
    set.named_[Sfx::Skid] = {{synth::skid_loop(rate), Substitute{"band noise and tone"}}};
    set.named_[Sfx::ImpactSmall] = thumps(0.15f, 11);
    set.named_[Sfx::ImpactLarge] = thumps(0.9f, 31);
    set.named_[Sfx::Landing] = {{synth::thump(rate, 0.5f, 91), Substitute{thump_note}}};
    set.named_[Sfx::CountBeep] = {{synth::beep(rate, 440, 0.3f), Substitute{beep_note}}};
    set.named_[Sfx::GoBeep] = {{synth::beep(rate, 880, 0.7f), Substitute{beep_note}}};
    set.named_[Sfx::Blast] = {{synth::blast(rate, 1.6f, 5), Substitute{"noise burst"}}};
    // Ambience has no entry here, so has() is false and take() returns null for it until set()
    // supplies one.
    return set;
}

void SoundSet::set(Sfx sfx, std::vector<Sound> variants) {
    if (!variants.empty()) named_[sfx] = std::move(variants);
}

const Clip* SoundSet::first(Sfx sfx) const {
    const auto found = named_.find(sfx);
    return found == named_.end() ? nullptr : &found->second.front().clip;
}

const Clip* SoundSet::next_of(const std::vector<Sound>& variants) {
    // One counter serves all sounds, powerplay ones included, and is raised before use: with three
    // variants a fresh set gives index 1, then 2, then 0. The pointer refers into the list, so it
    // is lost once those variants are replaced.
    return &variants[++taken_ % variants.size()].clip;
}

const Clip* SoundSet::take(Sfx sfx) {
    const auto found = named_.find(sfx);
    return found == named_.end() ? nullptr : next_of(found->second);
}

const Clip* SoundSet::take_powerplay(std::uint32_t id) {
    const auto found = powerplay_sounds.find(id);
    return found == powerplay_sounds.end() ? nullptr : next_of(found->second);
}

void SoundSet::relabel(Sfx sfx, const Origin& origin) {
    if (const auto found = named_.find(sfx); found != named_.end())
        for (Sound& variant : found->second) variant.origin = origin;
}

std::vector<std::string> SoundSet::report() const {
    struct Describe {
        std::string operator()(const BankSample& sample) const { return sample.bank + "/" + sample.name; }
        std::string operator()(const Substitute& made) const { return fmt::format("STAND-IN ({})", made.note); }
    };
    std::vector<std::string> lines;
    for (const auto& [sfx, variants] : named_) {
        std::vector<std::string> origins;
        // std::visit needs an overload of Describe for each kind of Origin, so a new kind does not
        // compile until it has one.
        for (const Sound& variant : variants) origins.push_back(std::visit(Describe{}, variant.origin));
        lines.push_back(fmt::format("{}: {}", name_of(sfx), fmt::join(origins, ", ")));
    }
    return lines;
}

}  // namespace qv_audio
