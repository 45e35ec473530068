/*
 * Finds sounds in the resident archive and puts them into event banks, and gathers the settings
 * and recordings of a car's engine. Event projects are added together with their banks and decoded
 * before they are handed out; what goes wrong on the way becomes a line in `problems`, and the
 * work goes on with the next one. Most engine lookups go from the car's name to the vehicle
 * database and from there to the path of a file. Archive paths are built in lower case, while
 * names shown to people keep the database's spelling.
 */
#include "qv-race-sound/archive_sounds.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <initializer_list>

#include "qv-audio/ai_engine.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-base/text.hpp"
#include "qv-career/data.hpp"
#include "qv-sandbox/powerplay.hpp"

namespace qv_race_sound {

using qv_sandbox::ArkSource;
namespace archives = qv_sandbox::archives;

namespace {

// A project with the bank of the same name beside it, below audio/release/. Tells what went wrong.
std::optional<std::string> add(qv_audio::EventBank& bank, const ArkSource& resident, std::string_view path,
                               std::string_view shown_as) {
    const auto project = archives::entry(resident, fmt::format("audio/release/{}.fev", path));
    auto sounds = archives::entry(resident, fmt::format("audio/release/{}.fsb", path));
    // Both files must be there before the bank is touched, so a project without its sounds is not
    // added.
    if (!project || !sounds) return fmt::format("{}: not in resident.ark", shown_as);
    const auto failed = [&](const std::string& error) { return fmt::format("{}: {}", shown_as, error); };
    if (const auto added = bank.add_project(*project); !added) return failed(added.error());
    // The bank goes by the last part of the path: "vehicles/cpu/abc" gives "abc". A path without a
    // slash is taken whole, as npos + 1 is 0.
    const std::string_view name = path.substr(path.rfind('/') + 1);
    if (const auto added = bank.add_bank(name, std::move(*sounds)); !added) return failed(added.error());
    return std::nullopt;
}

// Adds a line when sounds could not be decoded, of which `known` have been told already.
void tell_silent(const qv_audio::EventBank& bank, std::size_t known, std::vector<std::string>& problems) {
    // `known` has to be the log's size from before the sounds were decoded. With 3 then and 5 now,
    // 2 are new, and entry 3, the first of them, serves as the example.
    const std::size_t count = bank.log().size() - known;
    if (count == 0) return;
    problems.push_back(fmt::format("{} of the events' sounds cannot be played, such as {}", count, bank.log()[known]));
}

}  // namespace

// A project that cannot be added leaves a line and the others still follow. Decoding waits until
// all are in, and the log is read after that, since it is decoding that fills it.
static Events read_events(const ArkSource& resident, std::initializer_list<std::string_view> paths) {
    Events events;
    for (const std::string_view path : paths)
        if (auto problem = add(events.bank, resident, path, path)) events.problems.push_back(std::move(*problem));
    for (const std::string& project : events.bank.projects()) events.bank.decode_ahead(project);
    tell_silent(events.bank, 0, events.problems);
    return events;
}

Events event_bank(const ArkSource& resident) {
    return read_events(resident, {"collision/collision", "scrapes/scrapes", "surface/surface",
                                  "genericpowerplays/generic_lfe", "swooshes/swooshes", "menu/menu",
                                  "collision/collisioneffects", "genericpowerplays/genericpowerplays"});
}

Events menu_event_bank(const ArkSource& resident) {
    return read_events(resident, {"menu/menu"});
}

AiEngines add_ai_engines(qv_audio::EventBank& bank, const ArkSource& resident, std::string_view player_car,
                         std::size_t count, qv_math::Random& random) {
    std::vector<std::string> excluded;
    // The player's own engine is kept out of the draw. Where the database does not know the car,
    // nothing is excluded.
    if (auto own = audio_file_cased(resident, player_car)) excluded.push_back(std::move(*own));
    AiEngines engines{.names = qv_audio::ai_engine::pick_names(random, excluded, count), .problems = {}};
    // The bank may come with failures from its own events, which were told when it was read; the
    // mark keeps them from being told again.
    const std::size_t known = bank.log().size();
    for (const std::string& name : engines.names) {
        const std::string path = "vehicles/cpu/" + qv_base::ascii_lower(name);
        if (auto problem = add(bank, resident, path, name)) engines.problems.push_back(std::move(*problem));
        bank.decode_ahead(name);
    }
    tell_silent(bank, known, engines.problems);
    return engines;
}

std::vector<std::string> powerplay_sound_names(const qv_powerplay::Library& library) {
    std::vector<std::string> names = qv_sandbox::powerplay::sound_names(library);
    // unique only drops equal neighbours, so the names have to be sorted first: b, a, b becomes a,
    // b, b and then a, b.
    std::ranges::sort(names);
    const auto repeated = std::ranges::unique(names);
    names.erase(repeated.begin(), repeated.end());
    return names;
}

// ---- A car's engine

namespace {

// What stands in quotes behind each `mark`; a last one may lack its closing quote.
std::vector<std::string_view> quoted(std::string_view text, std::string_view mark) {
    // The results are views into `text`, so the caller must keep its string for as long as they
    // are used.
    std::vector<std::string_view> found;
    for (std::size_t at = text.find(mark); at != text.npos; at = text.find(mark)) {
        // Cuts off everything up to the opening quote, so the next search starts within the value
        // just found. Without a closing quote, find gives npos and substr takes the rest.
        text.remove_prefix(at + mark.size());
        found.push_back(text.substr(0, text.find('"')));
    }
    return found;
}

std::optional<std::string> text_entry(const ArkSource& resident, std::string_view path) {
    const auto bytes = archives::entry(resident, path);
    if (!bytes) return std::nullopt;
    return qv_base::repair_utf8(qv_base::text_of(*bytes));
}

// Names the state files of a car, below audio/murel/, in the order they are to be read. They come
// from the car's own list; a car without one gets the general file and then that of its type, so
// that the type's values win.
std::vector<std::string> state_files(const ArkSource& resident, std::string_view car) {
    std::string name = std::string(car);
    if (auto known = audio_file_cased(resident, car)) {
        name = std::move(*known);
    } else if (const std::size_t at = name.find("musclecar"); at != name.npos) {
        // For a car the database does not know: "musclecar_01" becomes "muscle_01".
        name.erase(at + std::string_view("muscle").size(), std::string_view("car").size());
    }
    const auto list = text_entry(resident, fmt::format("audio/murel/_stateengine/{}.xml", qv_base::ascii_lower(name)));
    if (!list)
        return {"_cartypespecific/engine_states.xml", fmt::format("_cartypespecific/{}_states.xml", car_type(car))};

    std::vector<std::string> files;
    for (std::string_view file : quoted(*list, "Filename=\"")) {
        if (file.empty()) continue;
        while (file.starts_with("../")) file.remove_prefix(3);
        // With the steps upwards gone, "../../Engine/Base.xml" becomes "engine/base.xml", to be
        // looked up below audio/murel/. Empty names were passed over before.
        files.push_back(qv_base::ascii_lower(file));
    }
    return files;
}

}  // namespace

// Appends the settings of one file after the other, so a value in a later file overrides the same
// name in an earlier one. A file that is not in the archive is passed over without a word; one
// that cannot be parsed is reported and adds nothing.
EngineSettings engine_settings(const ArkSource& resident, std::string_view car) {
    EngineSettings engine;
    for (const std::string& file : state_files(resident, car)) {
        const std::string path = "audio/murel/" + file;
        const auto bytes = archives::entry(resident, path);
        if (!bytes) continue;
        const auto states = qv_audio_formats::EngineStates::parse(qv_base::from_latin1(qv_base::text_of(*bytes)));
        if (!states) {
            engine.problems.push_back(fmt::format("{}: {}", path, states.error().message));
            continue;
        }
        std::ranges::copy(states->settings, std::back_inserter(engine.settings));
        engine.files.push_back(path);
    }
    return engine;
}

// Where the database writes "Coupe", this looks for coupe.murel or, for the second bank,
// coupe.murel2. Unlike the state files, there is no fallback by name or type: a car unknown to the
// database has no bank.
std::optional<std::pair<std::string, archives::Bytes>> murel_file(const ArkSource& resident, std::string_view car,
                                                                  bool second) {
    const auto name = audio_file_cased(resident, car);
    if (!name) return std::nullopt;
    std::string path =
        fmt::format("audio/murel/_outputfiles/{}.{}", qv_base::ascii_lower(*name), second ? "murel2" : "murel");
    auto bytes = archives::entry(resident, path);
    if (!bytes) return std::nullopt;
    return std::pair(std::move(path), std::move(*bytes));
}

std::optional<std::string> audio_file_cased(const ArkSource& resident, std::string_view car) {
    const auto database = text_entry(resident, "vehicles/vehicledatabase.xml");
    if (!database) return std::nullopt;
    const auto line = qv_career::data::car_line(*database, car);
    const auto name = line ? qv_career::data::car_attribute(*line, "AudioFile") : std::nullopt;
    // Made into a string of its own, because the database text is gone when this returns.
    return name ? std::optional<std::string>(*name) : std::nullopt;
}

// Goes by the part before the first underscore, and that part must match in full: "truck2_05" is a
// truck, while an unknown kind counts as a supercar. A name without an underscore is compared
// whole. The views returned point to literals and stay valid.
std::string_view car_type(std::string_view car) {
    const std::string_view kind = car.substr(0, car.find('_'));
    if (kind == "muscle" || kind == "muscle2" || kind == "musclecar") return "muscle";
    if (kind == "hypercar" || kind == "hypercar2") return "hypercar";
    if (kind == "truck" || kind == "truck2") return "truck";
    return "supercar";
}

}  // namespace qv_race_sound
