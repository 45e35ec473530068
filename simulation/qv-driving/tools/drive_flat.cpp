// drive_flat GAME_FOLDER [--drive NAME] [--slot N] [--script SEGMENTS] [--ticks N]: drives the demo game's car on its
// level, without a window, and prints where it was after each tick.

#include <fmt/format.h>

#include <cmath>
#include <cstdio>
#include <map>
#include <stdexcept>

#include "make-demo-game/content/obstacles.hpp"
#include "make-demo-game/game.hpp"
#include "qv-assets/ark.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-base/files.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-driving/car.hpp"
#include "qv-driving/level.hpp"
#include "qv-driving/orientation.hpp"
#include "qv-driving/params_text.hpp"
#include "qv-level/description.hpp"
#include "qv-level/entities.hpp"
#include "qv-level/names.hpp"

namespace {

using Bytes = std::vector<std::uint8_t>;
using qv_level::names::LevelFile;
using qv_physics::Quat;
using qv_physics::V3;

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

// Controls, duration and starting place that belong to a name; --script, --ticks and --slot can
// each replace their part.
struct Drive {
    std::string_view script;
    std::uint64_t ticks;
    std::optional<Start> start = {};  // none: the first place of the start grid
};

Drive find_drive(std::string_view name) {
    const auto heading = [](const V3& forward) { return qv_driving::frame_from_forward_up(forward, {0, 1, 0}); };
    constexpr float run_up = 20, long_run_up = 40;  // m
    const auto& [corner, length, width, height] = demo::ramp;
    const auto& wall = demo::wall.center;
    // In line with the middle of the ramp, 20 m before its edge and facing it along +z.
    const Start below_ramp = {{corner[0] + width / 2, 0, corner[2] - run_up}, heading({0, 0, 1})};
    // 40 m before the middle of the wall along x, facing it.
    const Start before_wall = {{wall[0] - long_run_up, 0, wall[2]}, heading({1, 0, 0})};
    // The numbers are a script and its length in ticks. accelerate, for example, stands for one
    // second and then has full throttle for the other three of its 240 ticks.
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

// Controls by the tick from which on they hold.
using Script = std::vector<std::pair<std::uint64_t, qv_driving::CarControls>>;

// The parts are trimmed views into text, which has to outlive them.
std::vector<std::string_view> split(std::string_view text, char separator) {
    auto parts = qv_base::split(text, separator);
    for (std::string_view& part : parts) part = qv_base::trim(part);
    return parts;
}

Script parse_script(std::string_view text) {
    Script script;
    for (const std::string_view segment : split(text, ';')) {
        // Lets a script end with a semicolon or have empty places between two of them.
        if (segment.empty()) continue;
        const auto time_and_controls = split(segment, ':');
        const auto controls = split(time_and_controls.back(), ',');
        const auto time = qv_base::parse_f32(time_and_controls.front());
        // A segment without a colon has a single part, which is front and back at once, so the
        // count has to be checked as well as the number.
        if (time_and_controls.size() != 2 || controls.size() != 3 || !time)
            throw std::runtime_error(fmt::format("\"{}\" is not t:steer,throttle,brake", segment));
        float values[3];
        for (std::size_t i = 0; i < 3; ++i) {
            const auto value = qv_base::parse_f32(controls[i]);
            if (!value) throw std::runtime_error(fmt::format("\"{}\" is no number", controls[i]));
            values[i] = *value;
        }
        // Seconds become the nearest tick: 1.5 gives 90.
        script.emplace_back(qv_base::to_int<std::uint64_t>(std::round(*time * 60)),
                            qv_driving::CarControls{.steer = values[0], .throttle = values[1], .brake = values[2]});
    }
    return script;
}

// The last segment in written order whose tick has come wins, so segments belong in order of time.
// In "0:0,1,0; 2:0.4,0.5,0", tick 119 still has the first controls and tick 120 the second. Before
// the first segment the default controls hold.
qv_driving::CarControls controls_at(const Script& script, std::uint64_t tick) {
    qv_driving::CarControls controls;
    for (const auto& [start, values] : script) {
        if (start <= tick) controls = values;
    }
    return controls;
}

// Holds the bytes of an archive together with the reader made from them. Deleting the copy
// constructor also leaves no implicit move, so an object stays where it was built.
class Archive {
public:
    Archive(const std::filesystem::path& game_folder, const std::string& name) : name_(name) {
        const auto path = qv_base::find_ignoring_case(game_folder, name);
        // A file that is not found becomes an empty error, so that it ends in the same message as
        // one that cannot be read.
        auto bytes = path ? qv_base::read_file(*path) : std::unexpected(std::error_code());
        if (!bytes) throw std::runtime_error("cannot read " + name);
        // Moved into the member first, so that the reader is made from bytes that live as long as
        // the object and not from the local buffer.
        bytes_ = std::move(*bytes);
        ark_ = qv_assets::ark::MemArk::create(bytes_);
        if (!ark_) throw std::runtime_error(name + " is no archive");
    }
    Archive(const Archive&) = delete;

    Bytes file(const std::string& path) const {
        // Contents are found by the hash of the path, so the path has to be spelled as names::hash
        // expects it.
        auto contents = qv_level::description::fetch(*ark_, qv_level::names::hash(path));
        if (!contents) throw std::runtime_error(name_ + " has no " + path);
        return std::move(*contents);
    }

private:
    std::string name_;
    Bytes bytes_;
    std::optional<qv_assets::ark::MemArk> ark_;
};

qv_driving::CarSpec read_car(const std::filesystem::path& game_folder) {
    const Archive resident(game_folder, demo::resident_archive);
    // Both files of the car share this path and differ only in their ending: the text gives the
    // handling values, the .rdata goes with them into the spec.
    const std::string path = std::string("vehicles/handling/configs/") + demo::first_car;
    const Bytes text = resident.file(path + ".params");
    const auto params = qv_driving::TextParams::parse(qv_base::text_of(text));
    if (!params) throw std::runtime_error(path + ".params is no handling text");
    return qv_driving::CarSpec::from_params(*params, resident.file(path + ".rdata"));
}

qv_driving::Level read_level(const Archive& archive) {
    const auto file = [&](LevelFile::Kind kind) { return archive.file(LevelFile{kind, 'a'}.path(demo::first_level)); };
    // The three buffers are named so that they live until build has returned.
    const Bytes ground = file(LevelFile::Collision), obstacles = file(LevelFile::TrackCollision);
    const Bytes bodies = file(LevelFile::RigidBodies);
    auto level = qv_driving::level::build({.meshes = {ground, obstacles}, .props = {bodies}});
    if (!level) throw std::runtime_error("collision: " + level.error());
    return std::move(*level);
}

Start grid_place(const Archive& archive, std::size_t slot) {
    const auto places =
        qv_level::entities::Entities::parse(archive.file(LevelFile{LevelFile::Entities, 'a'}.path(demo::first_level)));
    if (!places) throw std::runtime_error("entities: " + places.error().text());
    const auto grid = places->start_grid();
    // Slots count from 1 as on a start grid, so slot 1 is grid[0]; 0 is refused before the
    // subtraction below could wrap round.
    if (slot < 1 || slot > grid.size()) throw std::runtime_error("slot out of range");
    const auto vector = [](const std::array<float, 3>& v) { return V3{v[0], v[1], v[2]}; };
    const qv_level::entities::Entity& place = *grid[slot - 1];
    return {vector(place.position), qv_driving::frame_from_forward_up(vector(place.forward()), vector(place.up()))};
}

void print_header() {
    fmt::print("tick\tx\ty\tz\tqx\tqy\tqz\tqw\tmph\tforward_mph\twheels\tsteer_angle\tsteer\tthrottle\tbrake\n");
}

// Writes 15 columns in the order of print_header; the two have to change together. steer_angle is
// what the car reports, while steer is what the script asked for.
void print_row(std::uint64_t tick, const V3& p, const Quat& q, const qv_driving::CarStatus& status,
               const qv_driving::CarControls& controls) {
    fmt::print("{}\t{:.5f}\t{:.5f}\t{:.5f}\t{:.6f}\t{:.6f}\t{:.6f}\t{:.6f}", tick, p.x, p.y, p.z, q.x, q.y, q.z, q.w);
    fmt::print("\t{:.3f}\t{:.3f}\t{}\t{:.5f}", status.mph, status.forward_mph, status.grounded_wheels,
               status.steering_angle);
    fmt::print("\t{:.2f}\t{:.2f}\t{:.2f}\n", controls.steer, controls.throttle, controls.brake);
}

void run(const std::vector<std::string>& arguments) {
    // The folder plus pairs of name and value make an odd number. This also turns away an empty
    // list, so arguments[0] exists further down.
    if (arguments.size() % 2 == 0) throw std::runtime_error(usage);
    // The default goes in first, and a --drive among the arguments overwrites it. That is why the
    // entry can be taken below without a check.
    std::map<std::string, std::string> options = {{"--drive", "accelerate"}};
    for (std::size_t i = 1; i < arguments.size(); i += 2) options[arguments[i]] = arguments[i + 1];
    // Removes the option from the map, so that what is left after all have been taken is a name
    // nobody knows.
    const auto take = [&](const char* name) {
        const auto option = options.extract(name);
        return option ? std::optional(option.mapped()) : std::nullopt;
    };
    // An option that is absent gives nothing and leaves the default to the caller; one that is
    // there but no number is an error.
    const auto take_number = [&](const char* name) {
        const auto text = take(name);
        const auto number = text ? qv_base::parse_u64(*text) : std::nullopt;
        if (text && !number) throw std::runtime_error(fmt::format("{}: \"{}\" is no number", name, *text));
        return number;
    };
    const Drive drive = find_drive(*take("--drive"));
    const Script script = parse_script(take("--script").value_or(std::string(drive.script)));
    const std::uint64_t ticks = take_number("--ticks").value_or(drive.ticks);
    const auto slot = take_number("--slot");
    // Has to come after the last take, and still runs before any archive is opened.
    if (!options.empty()) throw std::runtime_error(usage);

    const std::filesystem::path game_folder = qv_base::path_from_utf8(arguments[0]);
    const Archive archive(game_folder, demo::level_archive(demo::first_level));
    // A slot given by hand beats the drive's own start: crash with --slot 2 starts from the grid.
    // Without either, slot 1 is used.
    const auto [position, orientation] = drive.start && !slot ? *drive.start : grid_place(archive, slot.value_or(1));
    qv_driving::Level level = read_level(archive);
    // The world belongs to level, which therefore has to stay alive for the whole run.
    qv_physics::World& world = level.world;
    auto car = qv_driving::Car::spawn(world, read_car(game_folder), position, orientation);

    print_header();
    for (std::uint64_t tick = 0; tick < ticks; ++tick) {
        const qv_driving::CarControls controls = controls_at(script, tick);
        world.step();
        const qv_driving::CarStatus status = car.update(world, controls, level.materials);
        // The row shows the state after the step, hence tick + 1: controls that hold from second 1
        // are looked up at tick 60 and first appear in row 61.
        print_row(tick + 1, car.origin(world), world.body(car.body()).transform.q, status, controls);
    }
}

}  // namespace

int main(int argument_count, char** arguments) {
    try {
        // Leaves out the program name and copies the rest into strings.
        run({arguments + 1, arguments + argument_count});
    } catch (const std::exception& error) {
        fmt::print(stderr, "drive_flat: {}\n", error.what());
        return 1;
    }
}
