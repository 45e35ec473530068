// drive_at_random: a driver without sense or mercy drives the demo car over hills, kerbs, ramps and into walls, and the
// program prints how far it came. Nobody helps a car that hangs or is stuck: it has to get away by itself.

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <span>
#include <stdexcept>

#include "../tests/test_track.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/testing/allocations.hpp"
#include "qv-driving/level.hpp"
#include "qv-math/random.hpp"

namespace {

using namespace qv_driving;
using qv_math::V3;

constexpr const char* usage = R"(usage: drive_at_random [--minutes N] [--seed N] [--contacts]
  --minutes   of driving; 60 if not given
  --seed      of the driver and of the place
  --contacts  the car answers its own contacts, as in races that play crashes
)";

struct DriveOptions {
    std::uint32_t minutes = 60;
    std::uint32_t seed = 1;
    bool contacts = false;
};

// Options come in any order, and a repeated one keeps its last value. --minutes and --seed take
// the argument after them as their number. Anything wrong throws the usage text, which main
// prints.
DriveOptions read_options(std::span<char*> arguments) {
    DriveOptions options;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const std::string_view name = arguments[i];
        if (name == "--contacts") {
            options.contacts = true;
            continue;
        }
        if ((name != "--minutes" && name != "--seed") || i + 1 == arguments.size()) throw std::runtime_error(usage);
        const auto number = qv_base::parse_u32(arguments[++i]);
        if (!number) throw std::runtime_error(usage);
        (name == "--seed" ? options.seed : options.minutes) = *number;
    }
    return options;
}

// Stretches a share of 0 to 1 over the range: from -1 to 1, a share of 0.25 gives -0.5.
float between(qv_math::Random& random, float least, float most) {
    return least + (most - least) * random.next();
}

constexpr float half_size = 300;  // m, of the place

// Two waves on top of each other, never more than 5.5 m from zero and exactly 0 at the origin. The
// mesh samples this only at the corners of its cells, so a height measured against it differs a
// little from the height above the triangles.
float ground_height(float x, float z) {
    return 4 * std::sin(x * 0.035f) * std::sin(z * 0.03f) + 1.5f * std::sin(x * 0.09f + z * 0.07f);
}

// The whole place is one mesh, as levels have it: what stands on the ground shares its triangles with it.
class PlaceBuilder {
public:
    // Something that stands on the ground, from corner to corner; its top rises along z from one height to another.
    struct Block {
        // x and z name the corner with the smallest values; width runs along x and length along z.
        float x, z, width, length;
        // Both count from the ground under each point, not from zero, so a block follows the
        // hills. A negative height starts below the ground, which lets a ramp rise out of it
        // without a step.
        float height, height_at_end;
    };

    // The ground itself is a block without height and without sides: 150 x 150 cells of 4 m.
    PlaceBuilder() { add_surface({-half_size, -half_size, 2 * half_size, 2 * half_size, 0, 0}, 4); }

    void add(const Block& block) {
        add_surface(block, 2);
        const float x = block.x, z = block.z, far_x = x + block.width, far_z = z + block.length;
        // The four sides go round the block in this order so that each one faces outward. The
        // first runs along +x and faces -z; with from and to swapped it would face into the block.
        add_side(block, {x, 0, z}, {far_x, 0, z});
        add_side(block, {far_x, 0, z}, {far_x, 0, far_z});
        add_side(block, {far_x, 0, far_z}, {x, 0, far_z});
        add_side(block, {x, 0, far_z}, {x, 0, z});
    }

    // Moves the triangles out and leaves the builder empty, hence only callable on a builder that
    // is given up.
    qv_physics::Mesh build() && { return {std::move(vertices_), std::move(triangles_)}; }

private:
    static V3 top(const Block& block, float x, float z) {
        // The rise is linear along z: a ramp from -0.05 to 1.5 is 0.725 m above the ground
        // halfway.
        const float share = block.length > 0 ? (z - block.z) / block.length : 0;
        return {x, ground_height(x, z) + block.height + (block.height_at_end - block.height) * share, z};
    }

    // Takes the corners anti-clockwise as seen from the front and splits the cell along a-c. Each
    // cell brings four vertices of its own, even where it touches its neighbour.
    void add_cell(const V3& a, const V3& b, const V3& c, const V3& d) {
        const auto first = static_cast<std::uint32_t>(vertices_.size());
        vertices_.insert(vertices_.end(), {a, b, c, d});
        triangles_.push_back({first, first + 1, first + 2});
        triangles_.push_back({first, first + 2, first + 3});
    }

    void add_surface(const Block& block, float cell) {
        // The cell size is an upper limit. Rounding the count up and dividing again makes the
        // cells end exactly at the edge: a width of 5 m with cells of 2 m gives 3 columns of 1.67
        // m.
        const float columns = std::ceil(block.width / cell), rows = std::ceil(block.length / cell);
        const float width = block.width / columns, length = block.length / rows;
        for (float row = 0; row < rows; ++row) {
            for (float column = 0; column < columns; ++column) {
                const float x = block.x + column * width, z = block.z + row * length;
                add_cell(top(block, x, z), top(block, x, z + length), top(block, x + width, z + length),
                         top(block, x + width, z));
            }
        }
    }

    void add_side(const Block& block, const V3& from, const V3& to) {
        // The foot goes half a metre into the ground. The ground triangles are coarser than the
        // side and can lie lower than ground_height between their corners, which would otherwise
        // leave a gap under the side.
        constexpr V3 below{0, 0.5f, 0};
        const float cells = std::ceil(qv_math::length(to - from) / 2);
        for (float cell = 0; cell < cells; ++cell) {
            const V3 start = from + (to - from) * (cell / cells), end = from + (to - from) * ((cell + 1) / cells);
            const V3 foot = V3{start.x, ground_height(start.x, start.z), start.z} - below;
            const V3 end_foot = V3{end.x, ground_height(end.x, end.z), end.z} - below;
            add_cell(foot, top(block, start.x, start.z), top(block, end.x, end.z), end_foot);
        }
    }

    std::vector<V3> vertices_;
    std::vector<qv_physics::Mesh::Triangle> triangles_;
};

// Takes the generator by value, so the draws made here do not advance the caller's copy.
qv_physics::Mesh make_place(qv_math::Random random) {
    PlaceBuilder place;
    constexpr float wall = 5;
    for (const float side : {-half_size, half_size - wall}) {
        place.add({side, -half_size, wall, 2 * half_size, 30, 30});
        // These two walls fit between the other two, 590 m long instead of 600, so that the
        // corners are not built twice.
        place.add({-half_size + wall, side, 2 * (half_size - wall), wall, 30, 30});
    }
    const auto add_blocks = [&](int count, float least_width, float most_width, float height, float height_at_end) {
        while (count-- > 0) {
            const float width = between(random, least_width, most_width), length = between(random, 8, 40);
            const float x = between(random, -280, 280 - width), z = between(random, -280, 280 - length);
            if (std::abs(x + width / 2) < 25 && std::abs(z + length / 2) < 35) continue;  // where the car starts
            // Every second block is turned a quarter, so that kerbs and walls run along both axes.
            if (count % 2 == 0) {
                place.add({x, z, width, length, height, height_at_end});
            } else {
                // x left room for the width only, so the length that now runs along x is cut at
                // 280 m: from x = 260, a length of 40 becomes 20.
                place.add({x, z, std::min(length, 280 - x), width, height, height_at_end});
            }
        }
    };
    add_blocks(60, 2, 6, 0.12f, 0.12f);  // kerbs
    add_blocks(20, 2, 6, 0.3f, 0.3f);    // too high for most wheels
    add_blocks(40, 0.3f, 10, 3, 3);      // walls and houses
    add_blocks(15, 4, 8, -0.05f, 1.5f);  // ramps that end in the air
    return std::move(place).build();
}

// Does something else every moment; when the car does not get on he backs away for a while, and tries the other way.
class Driver {
public:
    explicit Driver(std::uint32_t seed) { random_.state += seed; }

    // To be called once per tick with the place of the car. The anchor is the last place from
    // which the car got more than 1 m away, and stuck_ counts the ticks since then. Slow creeping
    // thus counts as getting on, while rocking to and fro within a metre does not.
    CarControls drive(const V3& place) {
        constexpr int patience = 90;  // ticks
        if (length(place - anchor_) > 1) {
            anchor_ = place;
            stuck_ = 0;
        } else if (++stuck_ > patience) {
            stuck_ = 0;
            const float away = between(random_, -1, 1);
            // Each further attempt without progress swaps direction: first the brake to back away,
            // then the throttle, and so on until choose() clears backing_.
            controls_ = backing_ ? CarControls{.steer = away, .throttle = 1} : CarControls{.steer = away, .brake = 1};
            backing_ = !backing_;
            // Longer than patience on purpose: a car that still hangs after 91 ticks gets the
            // opposite attempt before choose() can run and forget which way was tried last.
            left_ = 100;
        }
        // left_ starts at 0, so the first call makes a choice. A choice with left_ = 10 holds for
        // 11 ticks, this one included.
        if (left_-- <= 0) choose();
        return controls_;
    }

private:
    void choose() {
        backing_ = false;
        left_ = static_cast<int>(between(random_, 10, 90));
        // One draw decides several things: below 0.3 he goes straight on, above 0.9 he brakes, and
        // above 0.95 he pulls the handbrake as well.
        const float mood = random_.next();
        controls_ = {.steer = mood < 0.3f ? 0 : between(random_, -1, 1), .throttle = between(random_, 0.5f, 1.2f)};
        // Draws between 1 and 1.2 all end as full throttle, which makes it more frequent than any
        // other value.
        controls_.throttle = std::min(controls_.throttle, 1.0f);
        // Builds the controls anew, so the throttle just drawn is dropped and only the steering is
        // kept.
        if (mood > 0.9f) controls_ = {.steer = controls_.steer, .brake = 1};
        if (mood > 0.95f) controls_.handbrake = true;
    }

    qv_math::Random random_;
    CarControls controls_;
    int left_ = 0;  // ticks
    V3 anchor_;
    int stuck_ = 0;  // ticks
    bool backing_ = false;
};

void drive(const DriveOptions& options) {
    qv_math::Random place_random;
    place_random.state += options.seed;
    qv_physics::World world;
    world.add_body({.shape = {std::make_shared<const qv_physics::Mesh>(make_place(place_random))},
                    .friction = 0.5f,
                    .restitution = 0.4f,
                    .filter_info = qv_vehicle::layer::environment});
    // Half a metre above the ground at the origin; respawn below uses the same place.
    Car car = Car::spawn(world, demo_car_spec(), {0, ground_height(0, 0) + 0.5f, 0}, {});
    if (options.contacts) car.enable_contacts(world);

    const SurfaceMaterials materials;
    Driver driver(options.seed);
    double way = 0;
    int minutes_without_way = 0, put_back = 0, lying = 0, fallen = 0;
    float fastest = 0, highest = 0;
    std::uint64_t allocated = 0;
    for (std::uint32_t minute = 0; minute < options.minutes; ++minute) {
        const double way_before = way;
        // Lives outside the tick loop because the report of a stuck car shows the last status of
        // the minute.
        CarStatus status;
        for (int tick = 0; tick < 3600; ++tick) {
            const V3 before = car.origin(world);
            // Read at the start of the second tick, so that what building the place and the first
            // tick take is not counted in the last line of the output.
            if (minute == 0 && tick == 1) allocated = qv_base::allocations;
            world.step();
            status = car.update(world, driver.drive(before), materials);
            const V3 after = car.origin(world);
            // Added up before a possible respawn, and the next tick reads its own starting place,
            // so the jump back to the start is never counted as way.
            way += length(after - before);
            fastest = std::max(fastest, status.mph);
            const float height = after.y - ground_height(after.x, after.z);
            highest = std::max(highest, height);

            // A car that lies there without a wheel on the ground waits to be put back, as in a race, and so does one
            // that has fallen out of the world.
            const bool lies = status.grounded_wheels == 0 && status.mph < 5;
            // Only ticks in a row count: one wheel on the ground or 5 mph starts the count again.
            // 300 of them are 5 seconds.
            lying = lies ? lying + 1 : 0;
            // Written as a negation so that a height that is not a number counts as fallen too;
            // height <= -10 would be false for it.
            const bool fell = !(height > -10);
            if (lying < 300 && !fell) continue;
            ++(fell ? fallen : put_back);
            lying = 0;
            car.respawn(world, {0, ground_height(0, 0) + 0.5f, 0}, {});
        }
        if (way - way_before >= 20) continue;
        // Only the first minute with less than 20 m of way is described; later ones are just
        // counted.
        if (minutes_without_way++ > 0) continue;
        const V3 place = car.origin(world);
        const V3 nose = world.body(car.body()).transform.q.rotate({0, 0, 1});
        fmt::print(
            "minute {}: stuck at {:.2f}, {:.2f} m above the ground, {:.2f} with its nose towards {:.2f}, {:.2f}, "
            "{:.2f} and {} wheels on the ground\n",
            minute, place.x, place.y - ground_height(place.x, place.z), place.z, nose.x, nose.y, nose.z,
            status.grounded_wheels);
    }
    fmt::print("{:.1f} km in {} minutes, up to {:.0f} mph and {:.1f} m above the ground\n", way / 1000, options.minutes,
               fastest, highest);
    fmt::print(
        "{} minutes without getting on; put back {} times because it lay there, {} times because it fell out of the "
        "world\n",
        minutes_without_way, put_back, fallen);
    fmt::print("memory was taken {} times after the first tick\n", qv_base::allocations - allocated);
}

}  // namespace

int main(int count, char** arguments) {
    try {
        drive(read_options(std::span(arguments, static_cast<std::size_t>(count)).subspan(1)));
    } catch (const std::exception& error) {
        fmt::print(stderr, "{}\n", error.what());
        return 1;
    }
}
