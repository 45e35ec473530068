// race_try GAME_FOLDER [OPTIONS]: drives a race or an event of the career without a window, and prints how it ended.

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <stdexcept>

#include "qv-base/files.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-career/career.hpp"
#include "qv-sandbox/game_files.hpp"
#include "qv-sandbox/mode.hpp"
#include "qv-sandbox/replay.hpp"
#include "qv-system/system.hpp"

namespace {

using namespace qv_sandbox;

constexpr const char* usage = R"(usage: race_try GAME_FOLDER [OPTIONS]
  --event E,N        the event N of the season's episode E, both from 1; without it a plain race
  --level NAME, --car NAME, --slot N, --ai N, --laps N: of a plain race, as the game itself takes them
  --script SEGMENTS  "t:steer,throttle,brake; ..." drives the player's car, in place of the autopilot
  --rewind T, --respawn T: presses the button at second T; may be given several times
  --ticks N          ends after so many sixtieths of a second at the latest; 36000 if not given
  --all              goes on until every driver has finished
  --telemetry FILE   writes a line for every tick
)";

// Turns an error into an exception for `main` to print, so the steps of `run` can follow one
// another without checks.
template <typename T>
T value_of(std::expected<T, std::string> result) {
    if (!result) throw std::runtime_error(result.error());
    return std::move(*result);
}

std::uint64_t number(std::string_view text) {
    const auto number = qv_base::parse_u64(text);
    if (!number) throw std::runtime_error(fmt::format("\"{}\" is no number", text));
    return *number;
}

// Starts out as a plain race against seven AI cars; `parse` changes only what an option names.
struct Request {
    std::filesystem::path game_folder;
    // `ai` is filled here, and `parse` relies on it when it writes the count and the autopilot
    // through `ai->` without asking.
    Options race{.ai = AiOptions{.count = 7}, .race_logic = true};
    mode::Selection event;
    std::optional<Script> script;
    std::vector<replay::ButtonEvent> buttons;
    std::uint64_t ticks = 36000;
    bool all = false;
    std::optional<std::filesystem::path> telemetry;
};

// The first argument has to be the folder; one that begins with "--" is taken as a forgotten
// folder and gives the usage.
Request parse(const std::vector<std::string>& arguments) {
    if (arguments.empty() || arguments[0].starts_with("--")) throw std::runtime_error(usage);
    Request request{.game_folder = qv_base::path_from_utf8(arguments[0])};
    for (std::size_t i = 1; i < arguments.size(); ++i) {
        const std::string& name = arguments[i];
        // Moves `i` onto the option's value, so that the loop passes over it. `name` is a
        // reference to the option itself and is not affected.
        const auto value = [&]() -> const std::string& {
            if (i + 1 == arguments.size()) throw std::runtime_error(usage);
            return arguments[++i];
        };
        const auto press = [&](Buttons buttons) {
            // A press lasts one tick, then the empty buttons release it: --rewind 10 holds the
            // button on tick 600 and lets go on tick 601.
            const std::uint64_t tick = number(value()) * 60;
            request.buttons.push_back({tick, buttons});
            request.buttons.push_back({tick + 1, {}});
        };
        if (name == "--event") {
            const auto parts = qv_base::split(value(), ',');
            if (parts.size() != 2) throw std::runtime_error(usage);
            // Counted from 1 on the command line and from 0 in the selection: "2,3" becomes
            // episode 1, event 2.
            request.event = {true, number(parts[0]) - 1, number(parts[1]) - 1};
        } else if (name == "--level") {
            request.race.level = value();
        } else if (name == "--car") {
            request.race.car = value();
        } else if (name == "--slot") {
            request.race.slot = number(value());
        } else if (name == "--ai") {
            request.race.ai->count = number(value());
        } else if (name == "--laps") {
            request.race.laps = static_cast<std::uint32_t>(number(value()));
        } else if (name == "--script") {
            request.script = value_of(Script::parse(value()));
            // Otherwise the autopilot would drive the player's car in place of the script.
            request.race.ai->autopilot = false;
        } else if (name == "--rewind") {
            press({.rewind = true});
        } else if (name == "--respawn") {
            press({.respawn = true});
        } else if (name == "--ticks") {
            request.ticks = number(value());
        } else if (name == "--all") {
            request.all = true;
        } else if (name == "--telemetry") {
            request.telemetry = qv_base::path_from_utf8(value());
        } else {
            throw std::runtime_error(usage);
        }
    }
    // The options may come in any order, the events have to be in order of time: --rewind 20
    // --rewind 5 becomes ticks 300, 301, 1200, 1201. Being stable, the sort keeps events of the
    // same tick in the order they were given.
    std::ranges::stable_sort(request.buttons, {}, &replay::ButtonEvent::tick);
    return request;
}

// A plain race keeps its options as they are. For a career event the season is read from the
// resident archive, the event is looked up in it, and the plain race's options go along as the
// base that the event's are made from.
Options event_options(const Request& request, const ArkSource& resident) {
    if (!request.event.is_career_event) return request.race;
    const auto season = archives::entry(resident, "ui/logic/season.xml");
    if (!season) throw std::runtime_error("the game has no season");
    const qv_career::career::Career career(
        qv_career::data::Season::parse({reinterpret_cast<const char*>(season->data()), season->size()}), {});
    const auto* event = career.season().event(request.event.episode, request.event.event);
    if (!event) throw std::runtime_error("the season has no such event");
    fmt::print("{} on {}\n", event->game_mode, event->track);
    return mode::options(resident, &career, request.event, request.race);
}

// An outcome is needed in either case. With `all`, each AI car must also have finished or been
// eliminated; a race without AI cars has nobody to wait for.
bool is_over(const Sim& sim, bool all) {
    const auto has_finished = [](const AiCar& car) { return car.finish || car.eliminated; };
    return sim.outcome() && (!all || !sim.ai || std::ranges::all_of(sim.ai->cars, has_finished));
}

// Can be called on a race that was cut off by the limit of ticks: it then says so and leaves out
// the order and the drivers.
void print_outcome(const Sim& sim) {
    if (const auto hud = sim.hud()) fmt::print("{}\n", hud->line());
    const auto outcome = sim.outcome();
    if (!outcome) {
        fmt::print("not over after {} ticks\n", sim.ticks());
        return;
    }
    fmt::print("over after {} ticks: order", sim.ticks());
    for (const std::uint32_t racer : outcome->order) fmt::print(" {}", racer);
    fmt::print(", time {:.3f}, score {}\n", outcome->time, outcome->score);
    if (!sim.ai) return;
    // AI car `i` is racer `i + 1`, the number it has in the order above; 0 is left for the player.
    for (std::size_t i = 0; i < sim.ai->cars.size(); ++i) {
        const AiCar& car = sim.ai->cars[i];
        fmt::print("racer {}: {:.1f} m, {}\n", i + 1, car.race.score(*sim.track),
                   car.finish       ? fmt::format("finished on tick {}", *car.finish)
                   : car.eliminated ? "eliminated"
                                    : "on its way");
    }
}

void run(const std::vector<std::string>& arguments) {
    using Clock = std::chrono::steady_clock;
    const auto seconds_since = [](Clock::time_point start) {
        return std::chrono::duration<double>(Clock::now() - start).count();
    };
    const Request request = parse(arguments);

    const auto loading = Clock::now();
    const Files files = value_of(Files::open(request.game_folder, request.race.level));
    const Options options = event_options(request, files.resident);
    Sim sim = value_of(Sim::create(files.archives(), options));
    // The timings go to stderr, so that stdout holds only what the race itself yields and can be
    // compared between runs.
    fmt::print(stderr, "loaded in {:.3f} s\n", seconds_since(loading));

    const auto driving = Clock::now();
    std::string telemetry;
    // The race runs in pieces of 60 ticks on the same `sim`, which carries its state from one to
    // the next. The end is only noticed between two pieces: an outcome on tick 605 is seen at 660,
    // and that is the number printed.
    while (sim.ticks() < request.ticks && !is_over(sim, request.all)) {
        constexpr std::uint64_t part = 60;  // ticks between two looks at the outcome
        // A tick of the whole race, not a length: with --ticks 100 the pieces stop at 60 and at
        // 100.
        const std::uint64_t stop = std::min(request.ticks, sim.ticks() + part);
        // Each piece gets the whole script and all the button events, not just its own share.
        const std::string rows = replay::run_race(sim, request.script.value_or(Script::first_lap()), request.buttons,
                                                  stop, qv_game::LoopKind::Hz60, 60);
        // The first piece is kept whole; each later one loses its first line, so that the heading
        // is not repeated in the middle of the table. Text without a line break would be kept
        // whole, as npos + 1 is 0.
        telemetry += telemetry.empty() ? rows : rows.substr(rows.find('\n') + 1);
    }
    const double seconds = seconds_since(driving);
    // Seconds of the race by seconds of the clock: 3600 ticks driven in 2 s give 30.0.
    fmt::print(stderr, "{:.1f} times as fast as real time\n", static_cast<double>(sim.ticks()) / 60 / seconds);
    print_outcome(sim);
    // Written last, so the outcome has been printed even if the file cannot be written.
    if (request.telemetry) {
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(telemetry.data());
        if (const auto written = qv_base::write_file(*request.telemetry, {bytes, telemetry.size()}); !written)
            throw std::runtime_error("cannot write the telemetry: " + written.error().message());
    }
}

}  // namespace

int main(int argument_count, char** argument_values) {
    try {
        run(qv_system::arguments(argument_count, argument_values));
    } catch (const std::exception& error) {
        fmt::print(stderr, "race_try: {}\n", error.what());
        return 1;
    }
}
