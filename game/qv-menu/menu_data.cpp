/*
 * Turns files of the resident archive into what the menus offer, and brings up the player's
 * career. Archive reads go through text(), where a missing entry is an empty optional: the lists
 * of choices treat that as an empty document, while load_career refuses to go on without the
 * season. load_career takes its profile from load_profile, which falls back from the stored one to
 * an imported save to a new player, then writes the result back. Notes for the player are gathered
 * along the way and returned with the career.
 */
#include "qv-menu/menu_data.hpp"

#include <algorithm>
#include <limits>
#include <set>
#include <utility>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-base/xml_comments.hpp"
#include "qv-career/original.hpp"
#include "qv-level/archives.hpp"

namespace qv_menu {
namespace {

using qv_assets::ark::ArkSource;
using qv_career::profile::Profile;

constexpr std::string_view vehicle_database = "vehicles/vehicledatabase.xml";
constexpr std::string_view season_file = "ui/logic/season.xml";

std::optional<std::string> text(const ArkSource& resident, std::string_view path) {
    return qv_level::archives::entry(resident, path).transform([](const qv_level::archives::Bytes& bytes) {
        return qv_base::repair_utf8(qv_base::text_of(bytes));
    });
}

// Quick play does not offer all of them.
std::set<std::string> levels_of_season(const ArkSource& resident) {
    // Several events may share a track, so a set keeps each once; lowercasing first merges
    // spellings that differ only in case.
    std::set<std::string> levels;
    const auto season = qv_career::data::Season::parse(text(resident, season_file).value_or(""));
    for (const auto& episode : season.episodes) {
        for (const auto& event : episode.events) levels.insert(qv_base::ascii_lower(event.track));
    }
    return levels;
}

}  // namespace

// ---- What there is to choose from

qv_frontend::MenuData menu_data(const ArkSource& resident) {
    qv_frontend::MenuData data{.modes = {"TEXT_GAMEMODE_NAME_RACE"},
                               .tracks = {{"downtown", "DOWNTOWN"},
                                          {"docks", "DOCKS"},
                                          {"airport_test_03", "AIRPORT"},
                                          {"powerplant", "POWER PLANT"},
                                          {"graveyard", "GRAVEYARD"}},
                               .levels = levels_of_season(resident),
                               .vehicles = {}};
    // The name is made from the id before the id is moved away: "coupe_01" is shown as "COUPE 01".
    for (std::string& id : vehicle_ids(text(resident, vehicle_database).value_or(""))) {
        std::string name = qv_base::ascii_upper(id);
        std::ranges::replace(name, '_', ' ');
        data.vehicles.push_back({std::move(id), std::move(name)});
    }
    return data;
}

std::vector<std::string> vehicle_ids(std::string_view database) {
    constexpr std::string_view begin = "<Car ";
    // This copy must live as long as the loop, since `database` and each `car` are views into it.
    // Without the stripping, a car inside a comment would be listed too.
    const std::string without_comments = qv_base::without_xml_comments(database);
    database = without_comments;
    std::vector<std::pair<std::uint32_t, std::string>> cars;
    // A piece runs from one "<Car " to the next. For the last one `next` is npos, and substr cuts
    // the oversized length off at the end of the text.
    for (std::size_t at = database.find(begin), next = 0; at != database.npos; at = next) {
        next = database.find(begin, at + begin.size());
        const std::string_view car = database.substr(at, next - at);
        // CarSelectOrderID ends in ID as well; the space in front sets the two names apart.
        const auto id = qv_career::data::car_attribute(car, " ID");
        if (!id) continue;
        const auto order = qv_career::data::car_attribute(car, " CarSelectOrderID").and_then(qv_base::parse_u32);
        // A car without a usable order gets the largest number and so goes to the end instead of
        // being dropped.
        cars.emplace_back(order.value_or(std::numeric_limits<std::uint32_t>::max()), qv_base::ascii_lower(*id));
    }
    // Pairs compare by order, then by id. Cars a, b and c with orders 2, none and 1 come out as c,
    // a, b; equal orders fall back to the alphabet.
    std::ranges::sort(cars);

    std::vector<std::string> ids;
    for (auto& [order, id] : cars) ids.push_back(std::move(id));
    return ids;
}

// ---- The career

namespace {

constexpr std::string_view new_player = "Player";

struct LoadedProfile {
    Profile profile;
    std::vector<std::string> notes;
};

std::expected<LoadedProfile, std::string> import_save(const ArkSource& resident, std::span<const std::uint8_t> save) {
    using namespace qv_career;
    const auto catalog = data::Catalog::parse(text(resident, "ui/logic/trackfiltration.xml").value_or(""));
    const auto cars = data::car_ids(text(resident, vehicle_database).value_or(""));
    auto imported = original::import_(save, original::Names::from_catalog(catalog, cars));
    if (!imported) return std::unexpected("original save: " + imported.error().text());
    return LoadedProfile{std::move(imported->profile), std::move(imported->messages)};
}

std::expected<LoadedProfile, std::string> load_profile(const ArkSource& resident, qv_settings::Storage& storage,
                                                       std::optional<std::span<const std::uint8_t>> save) {
    // An empty optional does not equal "", so is_lost means a profile that is there but has no
    // text. It then counts as not stored, and `save` or a new player takes its place.
    auto stored = storage.load();
    const bool is_lost = stored == "";  // after a power cut, some disks leave nothing at all
    if (is_lost) stored.reset();
    std::expected<LoadedProfile, std::string> loaded;
    // Only the import can fail here; a stored profile that is partly unreadable yields warnings
    // instead.
    if (stored) {
        auto [profile, warnings] = Profile::parse(*stored);
        loaded = LoadedProfile{std::move(profile), std::move(warnings)};
    } else if (save) {
        loaded = import_save(resident, *save);
    } else {
        loaded = LoadedProfile{Profile::named(new_player), {}};
    }
    // Saves name only those who have played online, and damaged files may name nobody. Results name everybody.
    if (loaded && loaded->profile.name.empty()) loaded->profile.name = new_player;
    if (loaded && is_lost) loaded->notes.emplace_back("the profile is empty, results may be lost");
    // This has to happen before load_career stores over the old profile. A stored profile that was
    // read without notes needs no copy. What keep_copy() reports goes in front of the other notes.
    if (loaded && (!stored || !loaded->notes.empty())) {
        if (auto copied = storage.keep_copy()) loaded->notes.insert(loaded->notes.begin(), *std::move(copied));
    }
    return loaded;
}

}  // namespace

std::expected<LoadedCareer, std::string> load_career(const ArkSource& resident, qv_settings::Storage& storage,
                                                     std::optional<std::span<const std::uint8_t>> save) {
    const auto season = text(resident, season_file);
    // Checked before the storage is touched, so an incomplete archive leaves the stored profile as
    // it was. A failed import below also returns before anything is written.
    if (!season) return std::unexpected(std::string(season_file) + " is missing from resident.ark");
    auto loaded = load_profile(resident, storage, save);
    if (!loaded) return std::unexpected(loaded.error());

    qv_career::career::Career career(qv_career::data::Season::parse(*season), std::move(loaded->profile));
    if (const auto boards = text(resident, "ui/network/leaderboard_def.xml"))
        career.boards = qv_career::records::Boards::parse(*boards);
    // The profile was moved into the career, so it is read back from there. A failed write becomes
    // a note, not an error: the career can still be played from memory.
    const auto written = storage.store(career.profile().to_text());
    if (!written) loaded->notes.push_back(written.error());
    return LoadedCareer{std::move(career), std::move(loaded->notes)};
}

}  // namespace qv_menu
