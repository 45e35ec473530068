// drive_flat GAME_FOLDER [--drive NAME] [--slot N] [--script SEGMENTS] [--ticks N]: drives the demo game's car on its
// level, without a window, and prints where it was after each tick.

#include <fmt/format.h>

#include <cstdio>
#include <map>
#include <stdexcept>

#include "make-demo-game/content/obstacles.hpp"
#include "make-demo-game/game.hpp"
#include "qv-base/files.hpp"
#include "qv-base/numbers.hpp"
#include "qv-driving/car.hpp"
#include "qv-driving/orientation.hpp"
#include "qv-sandbox/game_files.hpp"
#include "qv-sandbox/loading.hpp"
#include "qv-sandbox/script.hpp"
#include "qv-system/system.hpp"

namespace {

using qv_math::Quat;
using qv_math::V3;

constexpr const char* usage =
    R"(usage: drive_flat GAME_FOLDER [--drive NAME] [--slot N] [--script SEGMENTS] [--ticks N]
  --drive   stand, accelerate (if none is named), steer, climb (the ramp) or crash (into the wall)
  --slot    start from this place of the start grid
  --script  "t:steer,throttle,brake; ...": from second t on, these controls
  --ticks   how long, in sixtieths of a second
)";

struct Start {
    V3 position;
    Quat orientation;
};

// What a named drive stands for. `script` only views its text, which is a literal in `find_drive`
// and so outlives the map there.
struct Drive {
    std::string_view script;
    std::uint64_t ticks;
    std::optional<Start> start = {};  // none: the first place of the start grid
};

// Builds the table anew on each call, since two of the starts are worked out from where the demo
// level has its ramp and its wall. An unknown name ends the program with the usage.
Drive find_drive(std::string_view name) {
    const auto heading = [](const V3& forward) { return qv_driving::frame_from_forward_up(forward, {0, 1, 0}); };
    constexpr float run_up = 20, long_run_up = 40;  // m
    const auto& [corner, length, width, height] = demo::ramp;
    const auto& wall = demo::wall.center;
    // In the middle of the ramp's width, 20 m before its corner, looking along +z. A corner at x =
    // 10, z = 50 and a width of 8 would give (14, 0, 30).
    const Start below_ramp = {{corner[0] + width / 2, 0, corner[2] - run_up}, heading({0, 0, 1})};
    // Level with the middle of the wall in z and 40 m short of it in x, looking along +x.
    const Start before_wall = {{wall[0] - long_run_up, 0, wall[2]}, heading({1, 0, 0})};
    const std::map<std::string_view, Drive> drives = {
        {"stand", {"0:0,0,0", 300}},
        {"accelerate", {"0:0,0,0; 1:0,1,0", 240}},
        {"steer", {"0:0,1,0; 2:0.4,0.5,0; 4:-0.4,0.5,0", 360}},
        {"climb", {"0:0,0.5,0", 300, below_ramp}},
        {"crash", {"0:0,1,0", 300, before_wall}},
    };
    const auto found = drives.find(name);
    if (found == drives.end()) throw std::runtime_error(fmt::format("no drive \"{}\"\n{}", name, usage));
    return found->second;
}

// The value of a step that may fail; its error ends the program.
template <typename T>
T value_of(std::expected<T, std::string> result) {
    if (!result) throw std::runtime_error(result.error());
    return std::move(*result);
}

// The columns have to stay in step with `print_row`, which writes them in three parts: eight up to
// qw, four of the car's status, three of the controls.
void print_header() {
    fmt::print("tick\tx\ty\tz\tqx\tqy\tqz\tqw\tmph\tforward_mph\twheels\tsteer_angle\tsteer\tthrottle\tbrake\n");
}

void print_row(std::uint64_t tick, const V3& p, const Quat& q, const qv_driving::CarStatus& status,
               const qv_driving::CarControls& controls) {
    fmt::print("{}\t{:.5f}\t{:.5f}\t{:.5f}\t{:.6f}\t{:.6f}\t{:.6f}\t{:.6f}", tick, p.x, p.y, p.z, q.x, q.y, q.z, q.w);
    fmt::print("\t{:.3f}\t{:.3f}\t{}\t{:.5f}", status.mph, status.forward_mph, status.grounded_wheels,
               status.steering_angle);
    fmt::print("\t{:.2f}\t{:.2f}\t{:.2f}\n", controls.steer, controls.throttle, controls.brake);
}

void run(const std::vector<std::string>& arguments) {
    // The folder and pairs of name and value make an odd number. An even one means that there is
    // no argument at all or that an option lacks its value.
    if (arguments.size() % 2 == 0) throw std::runtime_error(usage);
    // The default is in the map before the arguments are read, so --drive overwrites it, and
    // `take` finds an entry for it in any case. Of an option given twice the last one counts.
    std::map<std::string, std::string> options = {{"--drive", "accelerate"}};
    for (std::size_t i = 1; i < arguments.size(); i += 2) options[arguments[i]] = arguments[i + 1];
    // Removes the option from the map as it reads it. What is left after the last call is a name
    // that nobody asked for.
    const auto take = [&](const char* name) {
        const auto option = options.extract(name);
        return option ? std::optional(option.mapped()) : std::nullopt;
    };
    // An option that was not given yields nothing, so the caller can put in its default; one that
    // was given but is no number is an error.
    const auto take_number = [&](const char* name) {
        const auto text = take(name);
        const auto number = text ? qv_base::parse_u64(*text) : std::nullopt;
        if (text && !number) throw std::runtime_error(fmt::format("{}: \"{}\" is no number", name, *text));
        return number;
    };
    const Drive drive = find_drive(*take("--drive"));
    // A script of one's own replaces only the drive's controls. With --drive climb the car still
    // starts below the ramp and runs for 300 ticks unless --ticks says otherwise.
    const auto script = value_of(qv_sandbox::Script::parse(take("--script").value_or(std::string(drive.script))));
    const std::uint64_t ticks = take_number("--ticks").value_or(drive.ticks);
    const auto slot = take_number("--slot");
    // Has to come after every `take`, or a known option would count as unknown. It stands before
    // the loading, so a misspelt name fails at once.
    if (!options.empty()) throw std::runtime_error(usage);

    const auto files = value_of(qv_sandbox::Files::open(qv_base::path_from_utf8(arguments[0]), demo::first_level));
    const qv_sandbox::Archives archives = files.archives();
    Start start = drive.start.value_or(Start{});
    // A slot given by hand wins over the drive's own start. A drive without a start takes the
    // first place of the grid.
    if (!drive.start || slot) {
        const auto grid = value_of(qv_sandbox::start_grid(archives, demo::first_level, 'a'));
        const auto place = value_of(qv_sandbox::start_place(grid, slot.value_or(1)));
        start = {place.position, place.orientation};
    }
    qv_driving::Level level = value_of(qv_sandbox::load_level(archives, demo::first_level, 'a'));
    // A reference into `level`, which therefore has to live as long as the loop below.
    qv_physics::World& world = level.world;
    auto car = qv_driving::Car::spawn(world, value_of(qv_sandbox::load_car(archives, demo::first_car)), start.position,
                                      start.orientation);

    print_header();
    // The world steps first and the car is updated after it, with the controls of the same tick.
    // The row shows the state after both, so it is numbered from 1: the controls of tick 0 stand
    // in row 1.
    for (std::uint64_t tick = 0; tick < ticks; ++tick) {
        const qv_driving::CarControls controls = script.at(tick);
        world.step();
        const qv_driving::CarStatus status = car.update(world, controls, level.materials);
        print_row(tick + 1, car.origin(world), world.body(car.body()).transform.q, status, controls);
    }
}

}  // namespace

int main(int argument_count, char** argument_values) {
    try {
        run(qv_system::arguments(argument_count, argument_values));
    } catch (const std::exception& error) {
        fmt::print(stderr, "drive_flat: {}\n", error.what());
        return 1;
    }
}
