/*
 * Turns the events of a race into particles, and the particles into sprites for the scene. One
 * particle system follows the player's car and is fed from the simulation on each tick; another
 * follows the power plays and is fed from their start and end events. Both find their classes by
 * looking through an archive for files with the right header, and both are fed first and stepped
 * afterwards. RaceEffects holds the two, either of which may be absent, and merges their sprites
 * into one list by distance from the camera. Without QV_FX it holds neither, and its calls do
 * nothing.
 */
#include "qv-visual/fx.hpp"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <iterator>
#include <utility>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-sandbox/car_view.hpp"
#include "qv-world/switches.hpp"

namespace qv_visual {
namespace {

using qv_math::V3;
using qv_particles::Inputs;
using qv_particles::Params;
using qv_particles::Placement;
using qv_particles::SpriteType;
using qv_physics::Body;
using qv_sandbox::ArkSource;
using qv_sandbox::Sim;
using qv_sandbox::TickReport;
namespace switches = qv_world::switches;

// Counted in steps of a particle system, and used by both of them.
constexpr std::uint64_t ticks_per_description = 30;

// The velocity of the body's material at a world point: that of its origin plus what its turning
// adds there. At 2 rad/s, a point 1.5 m from the axis gains 3 m/s across its arm. The order of the
// cross product sets the sign.
V3 velocity_at(const Body& body, const V3& point) {
    return body.linear_velocity + cross(body.angular_velocity, point - body.transform.p);
}

// The sprite type decides first. Only the types not aligned to a velocity go on to the rotation
// direction, so a class that has both settings is drawn along its velocity.
qv_scene::Sprite::Kind kind_of(const Params& params) {
    using Kind = qv_scene::Sprite::Kind;
    switch (params.sprite_type) {
        case SpriteType::WorldVelocityAligned:
        case SpriteType::WorldVelocityAligned3d:
        case SpriteType::ScreenVelocityAligned:
            return Kind::AlongVelocity;
        default:
            break;
    }
    return params.rotation_direction == qv_particles::RotationDirection::Velocity ? Kind::AlongScreenMotion
                                                                                  : Kind::Turned;
}

// Smoke takes the light of the place; sparks have their own.
std::vector<qv_scene::Sprite> lit_sprites(const qv_particles::System& system, const V3& camera, const V3& light) {
    // The system gives these in drawing order, and the loop keeps it. RaceEffects::sprites()
    // relies on that order when it merges.
    const std::vector<qv_particles::Sprite> particles = system.sprites(camera);
    std::vector<qv_scene::Sprite> sprites;
    sprites.reserve(particles.size());
    for (const qv_particles::Sprite& particle : particles) {
        const Params& params = system.classes()[particle.class_index];
        using qv_particles::LightMode;
        // Only these two light modes take the light of the place. Any other mode counts as glowing
        // by itself.
        const bool is_lit = params.light_mode == LightMode::NormalBased || params.light_mode == LightMode::Volumetric;
        // For lit particles emissivity can only dim, as it is capped at 1; for the others it may
        // brighten past white. With an emissivity of 3 and a light of 0.8, a lit particle is
        // tinted 0.8 and a glowing one 3.
        const V3 tint = is_lit ? light * std::min(particle.emissivity, 1.0f) : V3{1, 1, 1} * particle.emissivity;
        const auto& [red, green, blue] = particle.colour;
        sprites.push_back({.position = particle.position,
                           .rotation = particle.rotation,
                           .size = particle.size,
                           .soft = particle.soft_scale,
                           .kind = kind_of(params),
                           .colour = {red * tint.x, green * tint.y, blue * tint.z, particle.alpha},
                           .velocity = particle.velocity,
                           .additive = particle.blend_mode == qv_particles::BlendMode::Additive});
    }
    return sprites;
}

}  // namespace

// ---- The player's car

std::optional<Fx> Fx::create(const ArkSource& resident, const V3& light) {
    // Only the first file of version 2 is used, in the order of the archive's entries. Files of
    // version 3 are left to PpFx.
    std::vector<fx::ClassFile> files = fx::class_files(resident);
    const auto of_cars = std::ranges::find(files, 2u, &fx::ClassFile::version);
    if (of_cars == files.end()) return std::nullopt;
    return Fx(std::move(of_cars->classes), light);
}

// The emitters are made once and live as long as the system; tick() only moves them and changes
// their inputs. A class that the file lacks leaves its emitter at 0 or its sparks empty. The
// members initialised from system_ need it to be built before them.
Fx::Fx(std::vector<Params> classes, const V3& light)
    : system_(std::move(classes), most_particles),
      light_(light),
      small_sparks_(system_.class_index("CRASH_SPARKS_S")),
      large_sparks_(system_.class_index("CRASH_SPARKS_L")),
      demo_(switches::is_set("QV_FX_DEMO")),
      debug_(switches::is_set("QV_FX_DEBUG")) {
    const auto slide = system_.class_index("SMOKE_SLIDE"), spin = system_.class_index("SMOKE_SPIN");
    for (std::uint32_t i = 0; i < wheels_.size(); ++i) {
        // The wheel's index is the seed, so the four wheels do not smoke alike.
        if (slide) wheels_[i].slide = system_.spawn_emitter(*slide, i, {});
        if (spin) wheels_[i].spin = system_.spawn_emitter(*spin, i, {});
    }
}

// The order matters. spark() needs the velocity of the tick before, so that is replaced only after
// it has run, and the system steps last so that the new placements and bursts are in it.
void Fx::tick(const Sim& sim, const TickReport& report) {
    smoke(sim, report);
    if (!report.respawned && !report.rewinding) spark(sim);  // it was put elsewhere, and has hit nothing
    if (demo_) spark_behind(report);
    // Stored after a respawn or a rewind too, so that the next tick compares with the car's new
    // motion and not with the one it had before it was moved.
    previous_velocity_ = sim.level.world.body(sim.car.body()).linear_velocity;
    system_.step();
    if (debug_ && system_.steps() % ticks_per_description == 0) describe(sim, report);
}

// The smoke comes from where the tread leaves the ground. How much there is, and how thick, the classes make out of the
// wheel's motion.
void Fx::smoke(const Sim& sim, const TickReport& report) {
    constexpr float full_speed = 150;      // mph
    constexpr float slowest_slide = 0.5f;  // m/s: a car that stands trembles a little, in any direction
    const Body& car = sim.level.world.body(sim.car.body());
    const qv_vehicle::VehicleSim& vehicle = sim.car.sim();
    const std::array<qv_sandbox::WheelView, 4> views = qv_sandbox::car_view::wheels(sim.car);
    for (std::size_t i = 0; i < wheels_.size(); ++i) {
        const qv_vehicle::SuspendedWheel& suspended = vehicle.suspension.wheels[i];
        // In the air there is no contact normal, so straight up stands in for it.
        const V3 ground = suspended.grounded ? suspended.contact_normal : V3{0, 1, 0};
        const float radius = vehicle.settings->suspension.axle(static_cast<int>(i)).wheel_radius;
        // The wheel's centre is turned from the car's frame into the world's, then moved by one
        // radius against the ground's normal, which gives the point where the tyre touches.
        const V3 tread = report.origin + report.orientation.rotate(views[i].position) - ground * radius;
        const Placement placement{tread, ground, velocity_at(car, tread)};

        // The speed is set for wheels in the air as well, while spin and slide stay at 0 for them.
        // 75 mph gives 0.5, and from 150 mph on it is 1.
        Inputs inputs{.wheel_speed = std::clamp(report.car.mph / full_speed, 0.0f, 1.0f)};
        if (suspended.grounded) {
            const qv_vehicle::Wheel& wheel = vehicle.wheels[i];
            // A negative slip ratio counts as no spin at all, and anything above 1 as 1.
            inputs.wheel_spin = std::clamp(wheel.slip_ratio, 0.0f, 1.0f);
            if (std::abs(wheel.lateral_speed) > slowest_slide) inputs.wheel_slide = std::min(wheel.slip_angle, 1.0f);
        }
        // Wheels run front left, front right, rear left, rear right, so these are the rear ones.
        const bool is_driven = i >= 2;
        // Replaces the measured inputs completely, even for a wheel in the air.
        if (demo_ && is_driven) inputs = {.wheel_speed = 0.4f, .wheel_spin = 0.8f, .wheel_slide = 0.8f};
        system_.set(wheels_[i].slide, placement, inputs);
        system_.set(wheels_[i].spin, placement, inputs);
    }
}

// The harder the hull was hit, the more sparks fly. The world has stopped the car already: how fast it came is told by
// its velocity in the tick before. By that a lasting contact never counts as a hit.
void Fx::spark(const Sim& sim) {
    constexpr float hard = -12, soft = -3;  // m/s along the normal, which points back at the car
    constexpr std::uint32_t most_hits = 2;  // in a tick: more sparks would not show more
    const qv_physics::World& world = sim.level.world;
    const Body& car = world.body(sim.car.body());
    // Two hits in one tick get seeds one apart. The factor of 31 keeps those of neighbouring ticks
    // from meeting, as at most two are added to it.
    const auto seed = static_cast<std::uint32_t>(system_.steps()) * 31;
    std::uint32_t hits = 0;
    world.contacts_of(sim.car.body(), touching_);
    for (const qv_physics::ContactEvent& contact : touching_) {
        // The normal is turned round when the car is the first body of the contact, so that a
        // negative closing speed means the car was moving into the surface, whichever way the pair
        // is listed.
        const V3 normal = contact.body_a == sim.car.body() ? -contact.normal : contact.normal;
        const float closing = dot(normal, previous_velocity_);
        // Written as a negation so that a speed that is not a number is passed over too. Once two
        // hits are counted, the remaining contacts are skipped.
        if (!(closing < soft) || hits == most_hits) continue;
        const auto sparks = closing < hard ? large_sparks_ : small_sparks_;
        // Four sparks for each m/s: at -5 there are 20 small ones, at -13 there are 52 large ones,
        // and from -15 on the cap of 60 holds.
        const auto count = std::clamp(qv_base::to_int<std::uint32_t>(-4 * closing), 8u, 60u);
        const Placement placement{contact.position, normal, velocity_at(car, contact.position)};
        if (sparks) system_.burst(*sparks, seed + hits, placement, {}, count);
        // Counts even when the class is lacking, so the limit concerns contacts and not bursts.
        ++hits;
    }
}

void Fx::spark_behind(const TickReport& report) {
    constexpr std::uint64_t ticks_between = 40;
    constexpr V3 behind = {0, 0.4f, -2.3f};  // m, car frame
    constexpr std::uint32_t count = 60;
    // Steps are counted before this tick's own, so the first burst comes at step 0 and the next at
    // 40.
    if (!large_sparks_ || system_.steps() % ticks_between != 0) return;
    const V3 position = report.origin + report.orientation.rotate(behind);
    system_.burst(*large_sparks_, static_cast<std::uint32_t>(system_.steps()), {.position = position}, {}, count);
}

void Fx::describe(const Sim& sim, const TickReport& report) const {
    const auto& wheels = sim.car.sim().wheels;
    fmt::print(stderr,
               "fx tick {} particles {} mph {:.1f} slip_angle {:.3f} {:.3f} slip_ratio {:.3f} {:.3f} grounded {}\n",
               system_.steps(), system_.particle_count(), report.car.mph, wheels[0].slip_angle, wheels[2].slip_angle,
               wheels[2].slip_ratio, wheels[3].slip_ratio, report.car.grounded_wheels);
}

std::vector<qv_scene::Sprite> Fx::sprites(const V3& camera) const {
    return lit_sprites(system_, camera, light_);
}

// ---- Power plays

namespace {

// Decides only what the tally counts as started. Of these types, just the particles one goes on to
// make an emitter.
bool shows_something(std::int32_t effect_type) {
    constexpr std::int32_t types[] = {qv_powerplay::EffectType::particles, 1, 3, 14, 15};
    return std::ranges::find(types, effect_type) != std::end(types);
}

}  // namespace

// Unlike the car's, these classes may be spread over several files, so those of all version 3
// files are joined into one system.
std::optional<PpFx> PpFx::create(const ArkSource& level, const V3& light) {
    std::vector<Params> classes;
    for (fx::ClassFile& file : fx::class_files(level)) {
        if (file.version == 3) std::ranges::move(file.classes, std::back_inserter(classes));
    }
    if (classes.empty()) return std::nullopt;
    return PpFx(std::move(classes), light);
}

PpFx::PpFx(std::vector<Params> classes, const V3& light)
    : system_(std::move(classes), most_particles), light_(light), debug_(switches::is_set("QV_FX_DEBUG")) {}

// The ids in the events index straight into the library without a check, so it must be the library
// that the events were made from.
void PpFx::events(const qv_powerplay::Library& library, std::span<const qv_powerplay::Event> events) {
    using Kind = qv_powerplay::Event::Kind;
    for (const qv_powerplay::Event& event : events) {
        const qv_powerplay::Effect& effect = library.timelines[event.id.timeline].effects[event.id.effect];
        if (event.kind == Kind::Start && shows_something(effect.type)) ++tally_.started[effect.type];
        if (effect.type != qv_powerplay::EffectType::particles) continue;
        if (event.kind == Kind::Start) start(effect, event);
        if (event.kind == Kind::End) stop(event);
    }
}

// The class has the name of the effect's file.
void PpFx::start(const qv_powerplay::Effect& effect, const qv_powerplay::Event& event) {
    // The class is looked up by the bare file name: "fx/dust.cat" becomes "dust". The ending is
    // dropped only when it is all in lower or all in upper case.
    std::string_view name = effect.name;
    name.remove_prefix(name.find_last_of("/\\") + 1);  // 0 without a folder
    if (name.ends_with(".cat") || name.ends_with(".CAT")) name.remove_suffix(4);
    const auto particles = system_.class_index(name);
    if (!particles) {
        // A set, so a name that is asked for many times is listed once.
        tally_.missing.insert(qv_base::ascii_lower(name));
        return;
    }
    ++tally_.matched;
    // Multiplication binds tighter than the exclusive or: instance 2 at step 5 gives 15838 ^ 5 =
    // 15835. Instances that start in the same tick thus differ in their seeds.
    const auto seed =
        static_cast<std::uint32_t>(event.id.instance) * 7919 ^ static_cast<std::uint32_t>(system_.steps());
    // Without this the assignment below would overwrite the number of the running emitter, and
    // nothing could stop it any more.
    stop(event);  // the effect may have started anew
    active_[{event.id, event.copy}] =
        system_.spawn_emitter(*particles, seed, {.position = event.transform.t, .normal = event.transform.y});
}

void PpFx::stop(const qv_powerplay::Event& event) {
    // Takes the entry out of the map as it looks it up. An end without a running emitter, as when
    // the class was missing, does nothing.
    if (const auto emitter = active_.extract({event.id, event.copy})) system_.stop(emitter.mapped());
}

void PpFx::step() {
    system_.step();
    if (debug_ && system_.steps() % ticks_per_description == 0) describe();
}

void PpFx::describe() const {
    fmt::print(stderr, "powerplay fx tick {} particles {} started {} matched {} missing {}\n", system_.steps(),
               system_.particle_count(), tally_.started, tally_.matched, tally_.missing);
}

std::vector<qv_scene::Sprite> PpFx::sprites(const V3& camera) const {
    return lit_sprites(system_, camera, light_);
}

// ---- Both

RaceEffects RaceEffects::load(const qv_sandbox::Archives& archives, const std::optional<qv_world::Rig>& rig) {
    // Starts with both parts empty. They stay so without QV_FX, and then no archive is searched.
    RaceEffects effects;
    if (!switches::is_set("QV_FX")) return effects;
    const V3 light = fx::light_of(rig);
    effects.car_ = Fx::create(*archives.resident, light);
    effects.powerplays_ = PpFx::create(*archives.level, light);
    return effects;
}

void RaceEffects::tick(const Sim& sim, const TickReport& report) {
    if (car_) car_->tick(sim, report);
}

// The events go in before the step, so an emitter that starts in this tick is already in the
// system when it advances.
void RaceEffects::tick_powerplays(const qv_sandbox::PowerplayLayer& layer) {
    if (!powerplays_) return;
    powerplays_->events(layer.library(), layer.output().events);
    powerplays_->step();
}

std::vector<qv_scene::Sprite> RaceEffects::sprites(const V3& camera) const {
    std::vector<qv_scene::Sprite> sprites = car_ ? car_->sprites(camera) : std::vector<qv_scene::Sprite>();
    if (!powerplays_) return sprites;
    const auto of_car = static_cast<std::ptrdiff_t>(sprites.size());
    std::ranges::move(powerplays_->sprites(camera), std::back_inserter(sprites));
    // Needs both halves sorted with the furthest first, and keeps them so: squared distances of 9,
    // 4 and 16, 1 become 16, 9, 4, 1. Squares order like the distances themselves and save the
    // roots. At equal distance the car's sprites come first.
    std::ranges::inplace_merge(sprites, sprites.begin() + of_car, std::greater(), [&](const qv_scene::Sprite& sprite) {
        return length_squared(sprite.position - camera);
    });
    return sprites;
}

// ---- What they share

V3 fx::light_of(const std::optional<qv_world::Rig>& rig) {
    constexpr float of_sun = 0.6f, of_sky = 0.3f;
    if (!rig) return {1, 1, 1};
    const auto vector = [](const qv_world::Rgb& rgb) { return V3{rgb[0], rgb[1], rgb[2]}; };
    // Takes the last of the rig's diffuse lights, so there must be one. A sun of 1 and a sky of
    // 0.5 give 0.6 + 0.15 = 0.75 in a channel.
    return vector(rig->light.diffuse.back()) * of_sun + vector(rig->ambience_vehicle.sky) * of_sky;
}

std::vector<fx::ClassFile> fx::class_files(const ArkSource& archive) {
    constexpr std::uint32_t smallest = 1000, largest = 399999;  // bytes
    constexpr std::uint32_t header_size = 32;
    // Words are counted in fours of bytes. The size check comes first because a head may be
    // shorter than asked for; the last word read ends at byte 24.
    const auto is_header = [](std::span<const std::uint8_t> head) {
        if (head.size() < header_size) return false;
        const auto word = [&](std::size_t index) { return qv_base::load_u32(&head[4 * index]); };
        return (word(0) == 2 || word(0) == 3) && word(2) == 0 && word(3) == 0 && word(5) == 16;
    };

    std::vector<ClassFile> files;
    // The cheap tests come first: size, then the head, and only then is the whole entry read and
    // parsed. An entry that fails at any stage is passed over without a message. The result keeps
    // the archive's order, which decides the file that Fx::create() picks.
    for (const qv_assets::ark::ArkEntry& entry : archive.entries()) {
        if (entry.stored == 0 || entry.size < smallest || entry.size > largest) continue;
        const auto head = archive.head(entry, header_size);
        if (!head || !is_header(*head)) continue;
        const auto contents = archive.read(entry);
        if (!contents) continue;
        if (const auto file = qv_particles::data::parse(*contents))
            files.push_back({file->version, Params::all(*file)});
    }
    return files;
}

}  // namespace qv_visual
