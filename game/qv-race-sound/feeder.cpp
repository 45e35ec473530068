/*
 * Turns the state of a race after each tick into a Feed, the numbers from which the sound is made.
 * The constructor reads the car's engine and the level's swooshes once; after that feed() is meant
 * to be called once for each tick, in order, because engine, tyres, hits and camera are worked out
 * from what was remembered the tick before. Contacts are gathered first and shared by the steps
 * that look for cars and walls. Sides are worked out as seen from the car and turned at the end if
 * the camera looks back.
 */
#include "qv-race-sound/feeder.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/text.hpp"
#include "qv-math/units.hpp"
#include "qv-vehicle/hull_response.hpp"

namespace qv_race_sound {

using qv_audio::Feed;
using qv_audio::ImpactKind;
using qv_audio::Surface;
using qv_math::V3;
using qv_physics::ContactEvent;
using qv_sandbox::ArkSource;
using qv_sandbox::AudioCue;
using qv_sandbox::Session;
using qv_sandbox::Sim;
using qv_sandbox::TickReport;

namespace {

constexpr float tick_time = qv_physics::World::dt;

// The level's name stands in the path twice: audio/locales/downtown/downtown_audio_swooshes.xml. A
// level without the file has no swooshes.
std::vector<qv_audio::SwooshBox> swoosh_boxes(const ArkSource& resident, std::string_view level) {
    const auto file =
        qv_sandbox::archives::entry(resident, fmt::format("audio/locales/{0}/{0}_audio_swooshes.xml", level));
    if (!file) return {};
    return qv_audio::swoosh::parse_swooshes(qv_base::from_latin1(qv_base::text_of(*file)));
}

// What a tyre sounds like on a level's material.
Surface surface_of(std::uint32_t material) {
    switch (material) {
        case 4:
            return Surface::Water;
        case 8:
        case 11:
            return Surface::Sand;
        case 10:
        case 12:
            return Surface::Gravel;
        default:
            return Surface::Tarmac;
    }
}

qv_audio::TyreSide side_of(const qv_audio::tyre::Rec& front, const qv_audio::tyre::Rec& rear) {
    const auto sliding = [](const qv_audio::tyre::Rec& tyre) { return tyre.skidding ? tyre.level : 0; };
    return {.peel = front.skidding || rear.skidding ? 1 : std::max(front.level, rear.level),
            .skid = std::max(sliding(front), sliding(rear)),
            .wheel_spin = std::max(front.wheel_spin, rear.wheel_spin),
            .lockup = std::max(front.lockup, rear.lockup),
            .load = std::clamp((front.load + rear.load) * 0.25f, 0.0f, 3.0f)};
}

}  // namespace

Feeder::Feeder(const ArkSource& resident, std::string_view car, std::string_view level, bool second_bank)
    : murel_(murel_file(resident, car, second_bank)), swooshes_(swoosh_boxes(resident, level)) {
    EngineSettings engine = engine_settings(resident, car);
    // Without a gear table in the settings the engine keeps the one it was made with.
    if (auto table = qv_audio::GearTable::from_settings(engine.settings)) engine_.table = std::move(*table);
    tuning_ = qv_audio::Tuning::from_settings(engine.settings);
    // What a car's settings leave out counts as 0. Where there are none at all, that would silence the engine.
    if (!engine.settings.empty()) slots_ = qv_audio::state::Slot::parse(engine.settings);
    state_files_ = std::move(engine.files);
    problems_ = std::move(engine.problems);
}

// Builds a new engine from the bank's bytes at each call, so the caller owns what it gets. Nothing
// comes back when the car has no bank or its bytes cannot be read.
std::optional<qv_audio::GrainEngine> Feeder::grain_engine(std::uint32_t sample_rate) const {
    if (!murel_) return std::nullopt;
    auto engine = qv_audio::GrainEngine::from_murel_bytes(murel_->second, sample_rate);
    if (engine) engine->set_tuning(tuning_);
    return engine;
}

std::optional<std::string> Feeder::engine_bank() const {
    return murel_ ? std::optional(murel_->first) : std::nullopt;
}

// The order of the steps is part of how this works. touch() fills the contacts that meet_cars()
// and rub() read. meet_cars() must run before feel_impacts(), which overwrites the player's
// velocity of the tick before. read_car() sets the speed and position that the wheels and swooshes
// need, and turn_sides() needs the camera as well as the finished impacts and rub.
std::optional<Feed> Feeder::feed(const Session& session, std::span<const AudioCue> cues) {
    if (!session.last_tick()) return std::nullopt;
    Feed feed;
    touch(session);
    meet_cars(session.sim, feed);
    feel_impacts(session, feed);
    rub(session.sim, feed);
    read_car(*session.last_tick(), feed);
    read_wheels(session.sim, feed);
    follow_camera(session, feed);
    turn_sides(*session.last_tick(), feed);
    read_race(session.sim, feed);
    feed.event_cues = swooshes_.update(feed.car_position, feed.speed_mph * qv_math::mps_per_mph);
    for (const AudioCue& cue : cues)
        feed.cues.push_back({qv_audio::feed::name_id(cue.sound), cue.position, {cue.inner_radius, cue.outer_radius}});
    return feed;
}

// What the player's car touches. Nothing as long as it is led or put somewhere: it does not drive there.
void Feeder::touch(const Session& session) {
    const TickReport& report = *session.last_tick();
    touched_.clear();
    if (report.respawned || report.rewinding) {
        // Without a past velocity neither hits nor meetings are reckoned in this tick, so being
        // put elsewhere is not taken for a blow.
        past_velocity_.reset();
    } else {
        session.sim.level.world.contacts_of(session.sim.car.body(), touched_);
    }
}

// Hits show in how the car's speed changes from one tick to the next. So do the springs when it comes down from a jump;
// for a moment only changes along the ground count.
void Feeder::feel_impacts(const Session& session, Feed& feed) {
    constexpr std::uint32_t jump = 10;              // ticks: a shorter one is no landing
    constexpr std::uint32_t settling = 15;          // ticks
    constexpr float least_fall = 3, least_hit = 3;  // m/s

    const TickReport& report = *session.last_tick();
    const V3 velocity = session.sim.level.world.body(session.sim.car.body()).linear_velocity;
    // Being put down somewhere ends a jump without a landing.
    if (report.respawned || report.rewinding) air_ticks_ = settling_ticks_ = 0;
    // More than 10 ticks without a wheel on the ground, then at least one wheel down: 11 ticks in
    // the air are the shortest jump.
    const bool comes_down = air_ticks_ > jump && report.car.grounded_wheels > 0;
    // Counted down at the end of this same tick, so changes up and down are left out for 15 ticks
    // including this one.
    if (comes_down) settling_ticks_ = settling;

    if (past_velocity_) {
        V3 change = velocity - *past_velocity_;
        if (settling_ticks_ > 0) change.y = 0;
        const float strength = length(change);
        // The world has already caught the car, so the strength is the fall in the tick before: 6
        // m/s downwards gives 6. When a single wheel touches, or the fall was slow, the tick may
        // still count as a hit below.
        if (comes_down && report.car.grounded_wheels > 1 && past_velocity_->y < -least_fall) {
            feed.impacts.push_back({.strength = -past_velocity_->y, .kind = ImpactKind::Landing});
        } else if (strength > least_hit) {
            const V3 direction = change * (1 / strength), left = report.orientation.rotate({1, 0, 0});
            // The tangential part is what remains of the old velocity without its share along the
            // blow. A car going 20 m/s forward and 5 sideways into a wall that pushes straight
            // back sideways has 20.
            feed.impacts.push_back(
                {.strength = strength,
                 .tangential = length(*past_velocity_ - direction * dot(*past_velocity_, direction)),
                 .side = std::clamp(dot(left, direction), -1.0f, 1.0f),  // a blow from the left pushes to the right
                 .kind = ImpactKind::Hit});
        }
    }
    if (settling_ticks_ > 0) --settling_ticks_;
    // One wheel on the ground is enough to start the count again.
    air_ticks_ = report.car.grounded_wheels > 0 ? 0 : air_ticks_ + 1;
    // Kept until the next tick, where meet_cars() reads it before it is replaced here.
    past_velocity_ = velocity;
}

// A car that has hit the player's counts again once it has been further away. The world has already stopped the two:
// how fast they met is told by their velocities in the tick before.
void Feeder::meet_cars(const Sim& sim, Feed& feed) {
    constexpr float meets = 3, leaves = 6;  // m
    if (!sim.ai) return;
    const qv_physics::Body& player = sim.level.world.body(sim.car.body());
    const V3 left = player.transform.q.rotate({1, 0, 0});
    // What is remembered of a car goes by its index, so the list of cars has to keep its order
    // during a race.
    opponents_.resize(sim.ai->cars.size());
    for (std::size_t i = 0; i < opponents_.size(); ++i) {
        const qv_physics::BodyId id = sim.ai->cars[i].car.body();
        const qv_physics::Body& body = sim.level.world.body(id);
        const V3& velocity = body.linear_velocity;
        const V3 up = body.transform.q.rotate({0, 1, 0});
        // The height of the car's own upward axis, 1 when it stands level. Below 0.6 it leans by
        // more than about 53 degrees.
        constexpr float tilted_below = 0.6f;
        feed.ai_cars.push_back({.position = body.transform.p,
                                .speed_sum = std::abs(velocity.x) + std::abs(velocity.y) + std::abs(velocity.z),
                                .mph = length(velocity) * qv_math::game_units::mph_per_mps,
                                .tilted = up.y < tilted_below});

        Opponent& opponent = opponents_[i];
        const V3 way = body.transform.p - player.transform.p, past_velocity = opponent.past_velocity;
        const float distance = length(way);
        const bool was_near = opponent.is_near;
        // The player's car may be either body of a contact, so the other one is looked for in both
        // places.
        const bool touches = std::ranges::any_of(
            touched_, [&](const ContactEvent& contact) { return contact.body_a == id || contact.body_b == id; });
        // Two distances keep a car at the border from hitting again and again: it becomes near
        // below 3 m and stays so until it is 6 m away. A touch makes it near however far apart the
        // centres are, as with long cars. The past velocity was copied above, before it is
        // overwritten here.
        opponent = {.past_velocity = velocity, .is_near = touches || distance < (was_near ? leaves : meets)};
        // Stands after the update, so a car that is near when the player is put down is remembered
        // as near and gives no hit until it has been away.
        if (was_near || !opponent.is_near || !past_velocity_) continue;
        // Both velocities are from the tick before. The smallest distance keeps the division from
        // failing when the centres coincide.
        const V3 direction = way * (1 / std::max(distance, 0.001f)), approach = *past_velocity_ - past_velocity;
        const float closing = dot(direction, approach);
        // Behind a car that does 20 m/s, a player at 30 closes at 10, which is the strength of the
        // hit. If the other one draws away there is no hit, though it counts as near from now on.
        if (closing <= 0) continue;
        // The side is negated because the direction points at the other car while the blow pushes
        // away from it. A car on the left gives -1, as a hit from the left does in feel_impacts().
        feed.impacts.push_back({.strength = closing,
                                .tangential = length(approach - direction * closing),
                                .side = std::clamp(-dot(direction, left), -1.0f, 1.0f),
                                .kind = ImpactKind::CarHit});
    }
}

// Walls and other cars that the player's car slides along, without a blow that could be felt.
void Feeder::rub(const Sim& sim, Feed& feed) const {
    const qv_physics::World& world = sim.level.world;
    const qv_physics::Body& player = world.body(sim.car.body());
    const V3 left = player.transform.q.rotate({1, 0, 0});
    for (const ContactEvent& contact : touched_) {
        const bool is_first = contact.body_a == sim.car.body();
        const V3 normal = is_first ? -contact.normal : contact.normal;  // points back at the car
        if (!qv_vehicle::is_wall(normal)) continue;
        const qv_physics::Body& other = world.body(is_first ? contact.body_b : contact.body_a);
        const V3 motion = player.linear_velocity - other.linear_velocity;
        // Speed along the surface, without the part towards it: 20 m/s along a wall and 2 into it
        // give 20. The other body's motion is taken off first, so two cars side by side at the
        // same speed do not rub.
        const float speed = length(motion - normal * dot(motion, normal));
        // One rub is kept for each tick, that of the fastest contact.
        if (feed.rub && speed <= feed.rub->speed) continue;
        feed.rub = {.speed = speed, .side = std::clamp(dot(left, normal), -1.0f, 1.0f)};
    }
}

void Feeder::read_car(const TickReport& report, Feed& feed) {
    const float mph = report.car.mph, forward_mph = report.car.forward_mph;
    // Moves the engine on by one tick, so a second call in the same tick would put it ahead of the
    // race.
    engine_.update(mph, report.controls.throttle, tick_time);
    feed.rpm = engine_.rpm;
    feed.load = engine_.load;
    feed.speed_mph = mph;
    // The part of the speed that does not go forward: 13 mph with 5 forward leaves 12 sideways,
    // and a slide of (12 - 3) / 20 = 0.45. The lower bound keeps rounding from putting a negative
    // number under the root.
    const float sideways = std::sqrt(std::max(mph * mph - forward_mph * forward_mph, 0.0f));
    feed.slide = std::clamp((sideways - 3) / 20, 0.0f, 1.0f);
    feed.car_position = report.origin;
    feed.throttle = report.controls.throttle;
    // In reverse the engine works for the brake pedal, but not against the handbrake.
    feed.brake = report.controls.handbrake ? 0 : report.controls.brake;
    feed.steering = report.controls.steer;
    // Rolling back at 1 mph or less does not count, so a car that stands almost still does not
    // change to reverse and back.
    feed.reversing = forward_mph < -1;
    feed.wheels_down = static_cast<std::uint8_t>(report.car.grounded_wheels);
}

void Feeder::read_wheels(const Sim& sim, Feed& feed) {
    constexpr float greatest_speed = 150;  // mph, of the car, as far as tyres tell it
    const qv_vehicle::VehicleSim& car = sim.car.sim();
    const float mph = feed.speed_mph;
    // The tyres carry their state from tick to tick, so they are updated in place before the two
    // sides are put together from them.
    for (std::size_t i = 0; i < tyres_.size(); ++i) {
        const qv_vehicle::Wheel& wheel = car.wheels[i];
        tyres_[i].update({.spin = wheel.spin,
                          .slip_ratio = wheel.slip_ratio,
                          .slip_speed = wheel.slip_speed,
                          .lateral_speed = wheel.lateral_speed,
                          .extra_spin = wheel.fake_spin,
                          .skidding = wheel.skidding,
                          .grounded = wheel.grounded},
                         {.dt = tick_time, .mph = mph});
        feed.slowest_wheel_mph = std::min(feed.slowest_wheel_mph, tyres_[i].mph);
        feed.fastest_wheel_mph = std::max(feed.fastest_wheel_mph, tyres_[i].mph);
    }
    const auto side = [&](std::size_t front, std::size_t rear) {
        qv_audio::TyreSide tyres = side_of(tyres_[front], tyres_[rear]);
        const auto& wheels = car.suspension.wheels;
        tyres.car_speed = std::min(std::abs(mph), greatest_speed);
        // The rear wheel tells the ground as long as it is down; otherwise the front one does,
        // even if it is in the air too.
        tyres.surface = surface_of(wheels[wheels[rear].grounded ? rear : front].material);
        return tyres;
    };
    // Wheels 0 and 1 are the front ones, left and right, and 2 and 3 the rear ones.
    feed.left = side(0, 2);
    feed.right = side(1, 3);
}

void Feeder::follow_camera(const Session& session, Feed& feed) {
    constexpr float fastest = 150;  // m/s: a camera that went further was cut to its place
    const qv_camera::Camera camera = session.intro() ? session.intro()->camera() : session.chase().camera();
    // In the first tick there is no earlier place, so the camera is compared with itself and
    // stands still.
    const V3 velocity = (camera.position - camera_position_.value_or(camera.position)) * (1 / tick_time);
    // At 60 ticks a second, a cut that moves the camera by 5 m would read as 300 m/s. Such a
    // velocity is replaced by zero, while the new place is used as it is.
    feed.camera = {.position = camera.position,
                   .right = -camera.basis.side,
                   .velocity = length(velocity) < fastest ? velocity : V3{}};
    // The chase camera's kind is told even while the place comes from the intro.
    feed.camera_kind = static_cast<std::uint8_t>(session.chase().kind());
    camera_position_ = camera.position;
}

// Who looks back sees on the right what the car meets on its left, and hears it there.
void Feeder::turn_sides(const TickReport& report, Feed& feed) {
    const V3 left = report.orientation.rotate({1, 0, 0});
    // The camera's right and the car's left agree only when it looks more backwards than forwards.
    // Exactly sideways, nothing is turned.
    if (dot(feed.camera.right, left) <= 0) return;
    for (qv_audio::Impact& impact : feed.impacts) impact.side = -impact.side;
    if (feed.rub) feed.rub->side = -feed.rub->side;
}

void Feeder::read_race(const Sim& sim, Feed& feed) {
    const qv_sandbox::Hud hud = sim.hud().value_or(qv_sandbox::Hud{});
    if (hud.countdown) feed.countdown = static_cast<std::uint8_t>(*hud.countdown);
    feed.race_running = sim.race && sim.race->phase == qv_sandbox::Race::Phase::Running;
    feed.finished = hud.finished;
    feed.lap = hud.lap;
    feed.laps = hud.laps;
    feed.place = hud.place;
    // Without a race or a track the progress stays as Feed sets it.
    if (!sim.race || !sim.track) return;
    // The score is a distance over the whole race. On a track of 4000 m a score of 9000 is 2.25
    // laps, and with 2 done the progress is 0.25. The clamp below holds it at 0 or 1 when score
    // and lap count disagree for a moment around the line.
    const float laps = sim.race->score(*sim.track) / sim.track->length();
    feed.lap_progress = std::clamp(laps - static_cast<float>(sim.race->laps_done), 0.0f, 1.0f);
}

}  // namespace qv_race_sound
