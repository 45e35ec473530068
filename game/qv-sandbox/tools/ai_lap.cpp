// ai_lap: lets the AI drivers drive without a window and prints how they fared.

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <string>
#include <vector>

#include "qv-base/files.hpp"
#include "qv-base/numbers.hpp"
#include "qv-sandbox/game_files.hpp"
#include "qv-sandbox/testing/race_records.hpp"
#include "qv-sandbox/testing/toy_ring.hpp"
#include "qv-system/system.hpp"

namespace {

using namespace qv_sandbox;

constexpr const char* usage =
    R"(usage: ai_lap ring [--reverse] [--parked] [--laps N] [--skill S]
       ai_lap GAME_FOLDER [--laps N] [--skill S] [--cars N]
The first drives a toy car round two straights and two bends, the second races on the game's first level.
  --reverse  the bends turn the other way
  --parked   a car stands in the middle of the first straight
  --skill    of all drivers, 0 to 1
)";

// `reverse` and `parked` matter to the ring alone and `cars` to the race alone. They are accepted
// with either place and ignored where they have no use.
struct DriveOptions {
    std::string place;
    bool reverse = false;
    bool parked = false;
    std::uint32_t laps = 3;
    std::uint32_t cars = 8;
    float skill = 0.8f;
};

// The first argument is taken as the place whatever it says; only the later ones are read as
// options.
DriveOptions read_options(const std::vector<std::string>& arguments) {
    if (arguments.empty()) throw std::runtime_error(usage);
    DriveOptions options = {.place = arguments[0]};
    for (std::size_t i = 1; i < arguments.size(); ++i) {
        // Bound before `value` moves `i` on, so that the error names the option and not the text
        // after it.
        const std::string_view name = arguments[i];
        // Reads the argument after the option's name and moves `i` onto it, so that the loop does
        // not take it for an option. With "ring --laps 5", `i` goes from 1 to 2 and the loop then
        // ends. A name at the very end has no value and fails in the same way as one that does not
        // parse.
        const auto value = [&](auto parse, auto& target) {
            const auto parsed = i + 1 < arguments.size() ? parse(arguments[++i]) : std::nullopt;
            if (!parsed) throw std::runtime_error(fmt::format("{} needs a number\n{}", name, usage));
            target = *parsed;
        };
        if (name == "--reverse") {
            options.reverse = true;
        } else if (name == "--parked") {
            options.parked = true;
        } else if (name == "--laps") {
            value(qv_base::parse_u32, options.laps);
        } else if (name == "--cars") {
            value(qv_base::parse_u32, options.cars);
        } else if (name == "--skill") {
            value(qv_base::parse_f32, options.skill);
        } else {
            throw std::runtime_error(usage);
        }
    }
    return options;
}

// Turns an error into an exception, which `main` prints. The result is taken by value so that its
// content can be moved out, which `Files` and `Sim` are handed on by.
template <typename T>
T expect(std::expected<T, std::string> value) {
    if (!value) throw std::runtime_error(value.error());
    return std::move(*value);
}

void drive_ring(const DriveOptions& options) {
    const toy::Result result = toy::drive(
        {.reverse = options.reverse, .parked = options.parked, .laps = options.laps, .skill = options.skill});
    fmt::print("laps");
    for (const float lap : result.laps) fmt::print(" {:.2f} s", lap);
    fmt::print("\nin the bends {:.1f} to {:.1f} mph\n", result.bend_speeds.least, result.bend_speeds.most);
    fmt::print("across the road {:.3f} to {:.3f}\n", result.lateral.least, result.lateral.most);
    if (result.distance) fmt::print("past the parked car at {:.2f} m\n", *result.distance);
}

void drive_race(const DriveOptions& drive) {
    // Five minutes a lap at 60 ticks a second, 18000 ticks. It bounds the race if a driver gets
    // stuck: three laps end after 54000 ticks at the latest.
    constexpr std::uint64_t most_ticks_per_lap = 60 * 300;
    Options options = {.laps = drive.laps, .race_logic = true};
    // `cars` counts the player's car too, the AI's count does not: 8 cars make 7 others. The lower
    // bound of 1 keeps 0 from wrapping round to a huge unsigned number.
    options.ai = AiOptions{.count = std::max(drive.cars, 1u) - 1, .skill = drive.skill};
    const Files files = expect(Files::open(qv_base::path_from_utf8(drive.place), options.level));
    Sim sim = expect(Sim::create(files.archives(), options));

    // Summed over all cars, so the share printed at the end weighs each car by its ticks: 50 of
    // 1000 and 0 of 3000 give 1.25 %, not 2.5 %.
    double ticks = 0, beside_road = 0;
    for (std::size_t number = 0; const RaceRecord& record : run_race(sim, most_ticks_per_lap * drive.laps)) {
        fmt::print("car {}: laps", number++);
        // Laps are recorded in ticks, 60 to the second.
        for (const std::uint32_t lap : record.lap_ticks) fmt::print(" {:.2f} s", static_cast<float>(lap) / 60);
        fmt::print(", {} ticks beside the road, put back {} times\n", record.beside_road, record.put_back);
        ticks += static_cast<double>(record.ticks);
        beside_road += static_cast<double>(record.beside_road);
    }
    fmt::print("together {:.2f} % of the time beside the road\n", 100 * beside_road / ticks);
}

}  // namespace

// Wrong arguments and failed loading both arrive here as exceptions, so either ends with a message
// on stderr and exit code 1.
int main(int argument_count, char** argument_values) {
    try {
        const DriveOptions options = read_options(qv_system::arguments(argument_count, argument_values));
        if (options.place == "ring") {
            drive_ring(options);
        } else {
            drive_race(options);
        }
    } catch (const std::exception& error) {
        fmt::print(stderr, "ai_lap: {}\n", error.what());
        return 1;
    }
}
