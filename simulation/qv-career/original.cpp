/*
 * Turns the bytes of a game save into a profile and a list of messages on what was left out. The
 * bytes first become a tree of nodes; `Import::run` looks up the sections in it by name, checks
 * their versions, except for the controls, and hands each to a reader that fills its part of the
 * one shared profile. A value that the save lacks either keeps the profile's default or becomes a
 * fixed one, depending on the reader. Where the save has a checksum in place of a name, the known
 * names are hashed and the checksum is looked up among them.
 */
#include "qv-career/original.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <unordered_map>
#include <utility>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/debug.hpp"
#include "qv-base/numbers.hpp"
#include "qv-career/hash.hpp"
#include "qv-career/leaf.hpp"

namespace qv_career::original {

using bin::Node;
using leaf::Fields;
using profile::Profile;

// Sorting comes first because `unique` drops only equal neighbours.
static void sort_out(std::vector<std::string>& names) {
    std::ranges::sort(names);
    names.erase(std::ranges::unique(names).begin(), names.end());
}

// Modes can share tracks and names, so both lists are cleaned of duplicates at the end. The car
// ids are taken over as they come.
Names Names::from_catalog(const data::Catalog& catalog, std::vector<std::string> car_ids) {
    Names names{.vehicles = std::move(car_ids)};
    for (const data::GameMode& mode : catalog.game_modes) {
        for (const auto& [track, sub_track] : mode.tracks) names.tracks.push_back(track + sub_track);
        names.game_modes.push_back(mode.name);
        if (mode.split_screen_name) names.game_modes.push_back(*mode.split_screen_name);
        if (mode.multiplayer_name) names.game_modes.push_back(*mode.multiplayer_name);
    }
    sort_out(names.tracks);
    sort_out(names.game_modes);
    return names;
}

namespace {

// Goes from a checksum back to the name by hashing all candidates once. The same names need
// another table for each hash function. If two names had the same checksum, the later one would
// win.
class TagNames {
public:
    TagNames(const std::vector<std::string>& names, std::uint32_t (*tag_of)(std::string_view)) {
        for (const std::string& name : names) names_[tag_of(name)] = name;
    }
    std::optional<std::string> find(std::uint32_t tag) const {
        const auto name = names_.find(tag);
        return name == names_.end() ? std::nullopt : std::optional(name->second);
    }
    // A tag that no known name gives still gets a name of its own, so its entry is kept: 0x1a2b
    // becomes "#00001a2b".
    std::string name(std::uint32_t tag) const { return find(tag).value_or(fmt::format("#{:08x}", tag)); }

private:
    std::unordered_map<std::uint32_t, std::string> names_;
};

Fields fields_of(const Node& node) {
    return Fields::of(node, leaf::kinds());
}

// Of a node that may be missing: without fields, everything keeps its default.
Fields fields_of(const Node* node) {
    return node ? fields_of(*node) : Fields{};
}

// Leaves the field alone when there is no value, so the default from the profile survives. Use
// `value_or` instead where a missing value has to reset the field.
template <typename T>
void take(T& field, const std::optional<T>& value) {
    if (value) field = *value;
}

void read_settings(const Fields& settings, Profile& profile) {
    profile::Options& options = profile.options;
    take(options.audio_volume, settings.float_("AudioVolume"));
    take(options.music_volume, settings.float_("MusicVolume"));
    take(options.brightness, settings.float_("Brightness"));
    take(options.control_variation, settings.as<std::string>("Control Variation"));
    take(options.vibration, settings.flag("VibrationEnabled"));
    take(options.split_vertical, settings.flag("SplitScreenVertically"));
    take(profile.difficulty, settings.int_("Difficulty"));
    take(options.gfx_quality, settings.int_("GfxQuality"));
}

// Element i belongs to the i-th name in `leaf::counters`, so a shorter array takes the first names
// only, and reordering that list would mix up the counts. A missing counter becomes 0.
template <std::size_t size>
void read_counters(const Fields& fields, std::array<std::int32_t, size>& counters) {
    for (std::size_t i = 0; i < size; ++i) counters[i] = fields.int_(leaf::counters[i]).value_or(0);
}

void read_progression(const Node& section, Profile& profile) {
    read_counters(fields_of(section.child("Total")), profile.totals);
    read_counters(fields_of(section.child("Best")), profile.best);
    const Fields fields = fields_of(section);
    for (std::size_t i = 0; i < profile.tutorials.size(); ++i)
        profile.tutorials[i] = fields.flag(leaf::tutorials[i]).value_or(false);
}

// The tags here are checksums of track or mode names, which the schema cannot know. Reading the
// node as flags only is also what lets `std::get<bool>` succeed; it would throw on any other kind.
void read_quick_play(const Node* node, const TagNames& names, std::map<std::string, bool>& is_open) {
    if (!node) return;
    for (const auto& [tag, value] : Fields::of(*node, leaf::kinds(), true).values)
        is_open[names.name(tag)] = std::get<bool>(value);
}

// A missing play order becomes -1, which sets it apart from a real 0. An event without a node has
// no fields, so its result stays as it was.
void read_episode(const Node& node, profile::EpisodeProgress& episode) {
    const Fields fields = fields_of(node);
    episode.play_order = fields.int_("PlayOrder").value_or(-1);
    episode.coming_up = fields.flag("PlayedComingUpMovie").value_or(false);
    for (std::size_t i = 0; i < episode.events.size(); ++i) {
        const Fields event = fields_of(node.child(fmt::format("Event{}", i)));
        take(episode.events[i].position, event.int_("Position"));
        take(episode.events[i].score, event.int_("Score"));
        take(episode.events[i].time, event.float_("Time"));
        take(episode.events[i].flag, event.flag("ShownUnlockedAnim"));
    }
    read_counters(fields_of(node.child("Episode")), episode.stats);
}

// Cells that are missing, or are not stored as 16-bit integers, keep the -1 from the profile's
// constructor.
void read_championship(const Node& node, Profile& profile) {
    if (const Node* table = node.child("championshipTable")) {
        for (std::size_t driver = 0; driver < profile.championship.size(); ++driver) {
            const Fields row = fields_of(table->child(fmt::format("player{}", driver)));
            for (std::size_t episode = 0; episode < profile.championship[driver].size(); ++episode)
                take(profile.championship[driver][episode], row.as<std::int16_t>(fmt::format("episode{}", episode)));
        }
    }
    const Node* leaderboard = node.child("leaderboard");
    std::vector<profile::DriverPoints> entries;
    // Gaps are skipped: with only index0 and index2 present, the list has two entries, in that
    // order.
    for (std::size_t i = 0; leaderboard && i < profile::driver_count; ++i) {
        const Node* entry = leaderboard->child(fmt::format("index{}", i));
        if (!entry) continue;
        const Fields fields = fields_of(*entry);
        entries.push_back({fields.int_("playerIndex").value_or(0), fields.int_("championshipPoints").value_or(0)});
    }
    // Without any entry the leaderboard of a new profile stays, which lists all drivers with 0
    // points.
    if (!entries.empty()) profile.leaderboard = std::move(entries);
}

void read_season(const Node& section, const Names& names, Profile& profile) {
    const Fields fields = fields_of(section);
    take(profile.current_episode, fields.as<std::uint32_t>("CurrentEpisode"));
    // The position in this list is the index in `dcb`, so the order must stay.
    constexpr std::array difficulties = {"RaceDCB", "ChopperDCB", "NemesisDCB", "TimeTrialDCB"};
    for (std::size_t i = 0; i < difficulties.size(); ++i) take(profile.dcb[i], fields.float_(difficulties[i]));
    for (std::size_t i = 0; i < profile.last_positions.size(); ++i)
        take(profile.last_positions[i], fields.int_(fmt::format("mLastEventsFinishingPositions[{}]", i)));

    // The lookup tables are temporaries that live until the call returns; the maps receive copies
    // of the names.
    read_quick_play(section.child("newQuickPlayTracks"), {names.tracks, hash::crc}, profile.quick_play_tracks);
    read_quick_play(section.child("newQuickPlayGameModes"), {names.game_modes, hash::crc}, profile.quick_play_modes);
    for (std::size_t i = 0; i < profile.episodes.size(); ++i)
        if (const Node* episode = section.child(fmt::format("Episode{}", i)))
            read_episode(*episode, profile.episodes[i]);
    if (const Node* championship = section.child("championship")) read_championship(*championship, profile);
}

// A car's checksum as the tag of a node is made by another function than its checksum as a stored
// value, hence two tables from the same names.
void read_garage(const Node& section, const Names& names, Profile& profile) {
    const TagNames node_names(names.vehicles, hash::node), value_names(names.vehicles, hash::crc);
    for (const bin::Item& item : section.items)
        if (const Node* car = item.node())
            if (const auto palette = fields_of(*car).int_("PaletteIndex"))
                profile.palettes[node_names.name(car->tag)] = *palette;

    const Fields fields = fields_of(section);
    for (std::size_t i = 0; i < profile.favourites.size(); ++i)
        profile.favourites[i] =
            fields.as<std::uint32_t>(fmt::format("FavouriteVehicle{}", i)).and_then([&](std::uint32_t tag) {
                // An unknown favourite is dropped, whereas the palette of an unknown car is kept
                // under its "#" name.
                return value_names.find(tag);
            });
}

// One byte for each decal, and any value but 0 means unlocked. Only as many are read as both sides
// have; the rest keep their state.
void read_decals(const Fields& fields, Profile& profile) {
    const auto bytes = fields.as<leaf::Bytes>("Unlocked");
    if (!bytes) return;
    for (std::size_t i = 0; i < std::min(bytes->size(), profile.decals.size()); ++i)
        profile.decals[i] = (*bytes)[i] != 0;
}

// Good for one run, since `run` moves the result out. It only refers to the tree and the names, so
// both must outlive it.
class Import {
public:
    Import(const Node& root, const Names& names) : root_(root), names_(names) {}

    Imported run() {
        Profile& profile = imported_.profile;
        // Only a message: the sections are still looked up under whatever node is on top.
        if (root_.tag != hash::crc("Root")) imported_.messages.push_back("the top node is not `Root`");

        // A save without settings is worth a message, one without any other section is not.
        static const Node nothing;
        const Node* settings = root_.child("Settings");
        // An empty node stands in for missing settings, so that the version check fails and leaves
        // its message. The `&&` then keeps the null pointer from being followed.
        if (has_version(settings ? *settings : nothing, "Settings", 1))
            read_settings(fields_of(settings->child("Settings")), profile);
        if (const Node* node = section("QuickRace", 1.7f)) {
            const Fields fields = fields_of(*node);
            for (std::size_t i = 0; i < profile.reminders.size(); ++i)
                profile.reminders[i] = fields.int_(fmt::format("reminder{}", i)).value_or(0);
        }
        if (const Node* node = section("GameProgression", 2.2f)) read_progression(*node, profile);
        if (const Node* node = section("SeasonMode", 1.04f)) read_season(*node, names_, profile);
        if (const Node* node = section("TrackRecords", 1.08f))
            profile.records = records::Records::from_fields(fields_of(*node));
        if (const Node* node = section("Unlockables", 1.01f)) {
            const Fields fields = fields_of(node->child("DLC"));
            for (std::size_t i = 0; i < profile.dlc.size(); ++i)
                profile.dlc[i] = fields.flag(fmt::format("Unlock{:02}", i)).value_or(false);
        }
        if (const Node* node = section("Garage", 1.2f)) read_garage(*node, names_, profile);
        // The one section that is read without a version check.
        if (const Node* controls = root_.child("Controls"))
            read_decals(fields_of(controls->child("DecalQuilletsPC")), profile);
        if (const Node* node = section("Online", 1.01f))
            take(profile.name, fields_of(node->child("KWData")).as<std::string>("KWLogin"));
        // The result is a member and not a local variable, so without the move it would be copied.
        return std::move(imported_);
    }

private:
    const Node& root_;
    const Names& names_;
    Imported imported_;

    // Null when the section is missing or of another version than ours.
    const Node* section(std::string_view name, float version) {
        const Node* node = root_.child(name);
        return node && has_version(*node, name, version) ? node : nullptr;
    }

    // The comparison is exact, and a missing version equals none. Each `expected` must therefore
    // be a float literal: 1.7f matches a stored 1.7, while the double 1.7 would first have to be
    // rounded to float.
    bool has_version(const Node& node, std::string_view name, float expected) {
        const std::optional<float> found = fields_of(node).float_("Version");
        if (found == expected) return true;
        imported_.messages.push_back(fmt::format("{}: version {}, expected {}; section skipped", name,
                                                 qv_base::debug(found), qv_base::shortest(expected)));
        return false;
    }
};

}  // namespace

// Fails only when the save cannot be read or has no top node. Trouble with a single section
// becomes a message, and the others are still imported. The tree belongs to `save`, which lives
// until the run is over.
std::expected<Imported, bin::Error> import_(std::span<const std::uint8_t> save_file, const Names& names) {
    const auto save = bin::Save::read(save_file);
    if (!save) return std::unexpected(save.error());
    const Node* root = save->tree.root();
    if (!root) return std::unexpected(bin::Error{bin::Error::HeaderMissing});
    return Import(*root, names).run();
}

}  // namespace qv_career::original
