/*
 * Gathers the race sounds that lie as loose files below data/audio/release and returns them with
 * notes on what was found and what failed. One Loader lists the files once; its methods look up
 * banks by file name in that list, keep them open, and take clips out of them by index or name.
 * Effects and surroundings are asked for by bank and sample name, while music and power plays go
 * through the catalog, so the project files must be read before those two. A failure becomes a
 * line of text, and the rest still loads.
 */
#include "qv-race-sound/loose_sounds.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <expected>
#include <map>
#include <optional>
#include <system_error>
#include <utility>

#include "qv-audio/bank.hpp"
#include "qv-audio/feed.hpp"
#include "qv-base/files.hpp"
#include "qv-base/text.hpp"

namespace qv_race_sound {

namespace fs = std::filesystem;
using namespace qv_audio;

namespace {

// Counted in frames, so its length in time depends on the clip's rate: at 48000 Hz it is about 83
// ms.
constexpr std::size_t loop_crossfade = 4000;  // frames

using LoadedSound = std::expected<Sound, std::string>;

// All files below a folder, in the order of their paths, so that every machine finds the same one first.
std::vector<fs::path> files_below(const fs::path& folder) {
    std::vector<fs::path> files;
    // With an error code the walk does not throw for a missing or unreadable folder. It ends at
    // the first error, and the files found until then are kept.
    std::error_code error;
    fs::recursive_directory_iterator entry(folder, fs::directory_options::skip_permission_denied, error), end;
    for (; !error && entry != end; entry.increment(error)) {
        std::error_code unreadable;
        if (!entry->is_directory(unreadable) && !unreadable) files.push_back(entry->path());
    }
    std::ranges::sort(files);
    return files;
}

class Loader {
public:
    // files_ is built from root_, so root_ has to stay declared before it. Without the release
    // folder the list is empty, and each bank lookup then ends in "not found" instead of an
    // exception.
    explicit Loader(const fs::path& game_folder)
        : root_(qv_base::find_ignoring_case(game_folder, "data/audio/release").value_or(fs::path())),
          files_(root_.empty() ? std::vector<fs::path>() : files_below(root_)) {}

    void load_effects(SoundSet& sounds);
    void load_surroundings(SoundSet& sounds, std::string_view level);
    void read_projects();
    void load_music(Music& music, std::uint32_t track);
    void load_powerplays(SoundSet& sounds, std::span<const std::string> names);

    std::vector<std::string> music_notes, problems;

private:
    std::expected<FsbFile*, std::string> bank(const std::string& name);
    LoadedSound sample(const std::string& bank_name, std::optional<std::size_t> hint, std::string_view name);
    LoadedSound located(const LocatedWave& wave) { return sample(wave.bank, wave.index, wave.name); }
    std::optional<std::string> level_bank(std::string_view level) const;
    void install(SoundSet& sounds, Sfx sfx, std::vector<LoadedSound> loaded, bool loops);

    fs::path root_;
    std::vector<fs::path> files_;
    std::map<std::string, FsbFile> banks_;  // those that are open
    Catalog catalog_;
};

// The first file in path order wins if several folders hold a bank of that name. Failures are not
// remembered: the next call for a missing bank searches the list again.
std::expected<FsbFile*, std::string> Loader::bank(const std::string& name) {
    if (const auto open = banks_.find(name); open != banks_.end()) return &open->second;
    const std::string file_name = name + ".fsb";
    const auto path = std::ranges::find_if(files_, [&](const fs::path& file) {
        return qv_base::equal_ignoring_case(qv_base::utf8_from_path(file.filename()), file_name);
    });
    if (path == files_.end()) return std::unexpected(fmt::format("bank {} not found", name));
    auto file = FsbFile::open(*path);
    if (!file) return std::unexpected(file.error());
    // A map does not move its entries when it grows, so pointers handed out earlier stay valid as
    // long as the Loader lives.
    return &banks_.emplace(name, std::move(*file)).first->second;
}

// By its place in the bank, if the name there fits, else by its name alone.
LoadedSound Loader::sample(const std::string& bank_name, std::optional<std::size_t> hint, std::string_view name) {
    const auto file = bank(bank_name);
    if (!file) return std::unexpected(file.error());
    constexpr std::size_t longest_name = 29;  // banks cut off the rest, some of them to put a zero behind it
    // Names are compared by their beginning, in lower case. A short name can thus fit several
    // samples: "ONE_SHOT_1" would also fit a sample called "one_shot_10".
    const std::string wanted = qv_base::ascii_lower(name.substr(0, longest_name));
    const auto& samples = (*file)->samples();
    // A hint beyond the end of the bank, or one whose sample has another name, gives way to the
    // search by name. An empty name fits whatever the hint points to, which load_surroundings uses
    // for the ambience.
    const bool fits = hint && *hint < samples.size() && qv_base::ascii_lower(samples[*hint].name).starts_with(wanted);
    const auto index =
        fits ? hint : (*file)->find([&](std::string_view candidate) { return candidate.starts_with(wanted); });
    if (!index) return std::unexpected(fmt::format("{}: no sample {}", bank_name, name));
    auto clip = (*file)->clip(*index);
    if (!clip) return std::unexpected(clip.error());
    // The origin keeps the name as it stands in the bank, not the one asked for. load_music prints
    // it in its notes.
    return Sound{std::move(*clip), BankSample{bank_name, samples[*index].name, *index}};
}

// One bad variant does not cost the others: its error goes to the problems and the remaining
// sounds are installed. If all of them fail, the set is handed an empty list.
void Loader::install(SoundSet& sounds, Sfx sfx, std::vector<LoadedSound> loaded, bool loops) {
    std::vector<Sound> found;
    for (LoadedSound& sound : loaded) {
        if (!sound) {
            problems.push_back(sound.error());
            continue;
        }
        // Only sounds that play on and on need their end blended into their start; one-shots are
        // left as they are.
        if (loops) sound->clip = sound->clip.crossfade_looped(loop_crossfade);
        found.push_back(std::move(*sound));
    }
    sounds.set(sfx, std::move(found));
}

void Loader::load_effects(SoundSet& sounds) {
    // Counts from 1 up to and including count: "small", 5 and ".wav" ask for small1.wav to
    // small5.wav. No hint is given, so they are found by name alone.
    const auto numbered = [&](const char* bank_name, std::string_view before, int count, std::string_view behind) {
        std::vector<LoadedSound> loaded;
        for (int i = 1; i <= count; ++i)
            loaded.push_back(sample(bank_name, {}, fmt::format("{}{}{}", before, i, behind)));
        return loaded;
    };
    install(sounds, Sfx::ImpactSmall, numbered("debug_collision", "small", 5, ".wav"), false);
    install(sounds, Sfx::ImpactLarge, numbered("debug_collision", "large", 5, ".wav"), false);
    install(sounds, Sfx::Skid, {sample("debug_surface", {}, "DryTarmac_Skid1")}, true);
    install(sounds, Sfx::Landing, numbered("debug_surface", "ONE_SHOT_", 3, ""), false);
}

// A bank in one of the language folders. That of the level itself comes before those of its variants.
std::optional<std::string> Loader::level_bank(std::string_view level) const {
    // The folder two levels up must be "locales", as in locales/<language>/city_streamed.fsb,
    // which yields the name "city". The stem is put in lower case but the level is compared as it
    // comes, so it has to be in lower case already.
    constexpr std::string_view ending = "_streamed";
    std::optional<std::string> similar;
    for (const fs::path& file : files_) {
        if (!qv_base::equal_ignoring_case(qv_base::utf8_from_path(file.parent_path().parent_path().filename()),
                                          "locales"))
            continue;
        const std::string stem = qv_base::ascii_lower(qv_base::utf8_from_path(file.stem()));
        if (!stem.ends_with(ending)) continue;
        const std::string_view name = std::string_view(stem).substr(0, stem.size() - ending.size());
        if (name == level) return stem;
        // Either name may be the beginning of the other, and the first such file is kept while the
        // search for an exact match goes on. For level "city2", "city_streamed" is remembered, but
        // a later "city2_streamed" still wins.
        if (!similar && (name.starts_with(level) || level.starts_with(name))) similar = stem;
    }
    return similar;
}

void Loader::load_surroundings(SoundSet& sounds, std::string_view level) {
    const auto name = level_bank(level);
    if (!name) problems.push_back(fmt::format("no streamed bank for level {}", level));
    // Without a name an empty error takes the place of the bank, so the block is skipped and the
    // missing bank is not reported a second time.
    if (const auto file = name ? bank(*name) : std::unexpected(std::string())) {
        if (const auto wind = (*file)->find([](std::string_view sound) { return sound.starts_with("wind loop"); }))
            install(sounds, Sfx::Wind, {sample(*name, wind, "wind loop")}, true);
        // The words may stand anywhere in the name, which the comparison by beginning in sample()
        // could not find. So the index found here is passed on with an empty name.
        if (const auto hum = (*file)->find([](std::string_view sound) { return sound.contains("general ambience"); }))
            install(sounds, Sfx::Ambience, {sample(*name, hum, "")}, true);
    }
    // Asked only after the level's own bank has had its turn, so that the level's ambience goes
    // before the generic one.
    if (!sounds.has(Sfx::Ambience))
        install(sounds, Sfx::Ambience, {sample("global_streamed", {}, "generic general ambience")}, true);
}

// They lie one folder down.
void Loader::read_projects() {
    // Fills the catalog in which load_music and load_powerplays look up their events; before this
    // has run they find nothing. A project that cannot be read or parsed is noted, and the others
    // are still taken.
    for (const fs::path& file : files_) {
        if (!qv_base::equal_ignoring_case(qv_base::utf8_from_path(file.extension()), ".fev") ||
            file.parent_path().parent_path() != root_)
            continue;
        const auto bytes = qv_base::read_file(file);
        if (!bytes) {
            problems.push_back(qv_base::describe(file, bytes.error()));
        } else if (auto project = qv_audio_formats::Fev::parse(*bytes)) {
            catalog_.projects.push_back(std::move(*project));
        } else {
            problems.push_back(fmt::format("{}: {}", qv_base::utf8_from_path(file), debug(project.error())));
        }
    }
}

void Loader::load_music(Music& music, std::uint32_t track) {
    // The number gets at least two digits: track 3 gives "InGame_Track_03", and its first event
    // becomes "Music/InGame_Track_03/RaceSection01". The finish stingers do not depend on the
    // track.
    const std::string section = fmt::format("InGame_Track_{:02}", track);
    const std::pair<MusicCue, std::string> events[] = {
        {MusicCue::Race1, section + "/RaceSection01"}, {MusicCue::Race2, section + "/RaceSection02"},
        {MusicCue::Race3, section + "/RaceSection03"}, {MusicCue::Dash, section + "/RaceSectionDash"},
        {MusicCue::Result, section + "/ResultScreen"}, {MusicCue::Win1, "FinishStingers/1st_place"},
        {MusicCue::Win2, "FinishStingers/2nd_place"},  {MusicCue::Win3, "FinishStingers/3rd_place"},
        {MusicCue::Lose, "FinishStingers/loose"}};
    for (const auto& [cue, event] : events) {
        const auto wave = catalog_.locate("Music/" + event);
        // An event that the catalog lacks gets an empty error, so it shows up only as "not loaded"
        // in the music notes. If the event is known but its sample fails, the reason goes to the
        // problems as well.
        LoadedSound sound = wave ? located(*wave) : std::unexpected(std::string());
        if (sound) {
            music_notes.push_back(fmt::format("music {} = {}: {}", music_cue::name_of(cue), event,
                                              std::get<BankSample>(sound->origin).name));
            music.clips[cue] = std::move(sound->clip);
        } else {
            music_notes.push_back(fmt::format("music {} = {}: not loaded", music_cue::name_of(cue), event));
            if (wave) problems.push_back(sound.error());
        }
    }
}

void Loader::load_powerplays(SoundSet& sounds, std::span<const std::string> names) {
    for (const std::string& name : names) {
        const auto wave = catalog_.locate(name);
        // A name without an event in the catalog is passed over without a note; only a located
        // sound that fails to load is reported.
        if (!wave) continue;
        if (LoadedSound sound = located(*wave)) {
            sounds.powerplay_sounds[feed::name_id(name)] = {std::move(*sound)};
        } else {
            problems.push_back(sound.error());
        }
    }
}

}  // namespace

SoundLoad load_loose_sounds(const fs::path& game_folder, std::string_view level, std::uint32_t sample_rate,
                            std::uint32_t track, std::span<const std::string> powerplay_sounds) {
    const auto start = std::chrono::steady_clock::now();
    // Starts from computed sounds, over which the loader then puts what it finds.
    SoundLoad load{.sounds = SoundSet::stand_ins(sample_rate), .music = {}, .notes = {}};
    Loader loader(game_folder);
    loader.load_effects(load.sounds);
    loader.load_surroundings(load.sounds, level);
    loader.read_projects();
    loader.load_music(load.music, track);
    loader.load_powerplays(load.sounds, powerplay_sounds);

    load.notes = std::move(loader.music_notes);
    std::ranges::move(loader.problems, std::back_inserter(load.notes));
    const auto taken = std::chrono::steady_clock::now() - start;
    load.milliseconds =
        static_cast<std::uint64_t>(std::chrono::duration_cast<std::chrono::milliseconds>(taken).count());
    return load;
}

}  // namespace qv_race_sound
