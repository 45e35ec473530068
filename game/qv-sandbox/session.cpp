/*
 * Sets a race in pictures. A tick runs the simulation first, then stores the new poses of the
 * cars, then moves the camera and, while there is one, the intro. Frames come in between and only
 * read: they blend the last two stored states, so how often one draws has no effect on the race.
 * The list of poses and the list of leans run in step with the cars of the simulation, and
 * everything here relies on that order.
 */
#include "qv-sandbox/session.hpp"

#include <utility>

namespace qv_sandbox {

using qv_game::Transform;

namespace {

constexpr float tick_time = qv_physics::World::dt;

// The rotation is the physics body's but the position is the car's own origin, the same two values
// a TickReport carries, so the player's car and the opponents are placed alike.
Transform pose_of(const Sim& sim, const qv_driving::Car& car) {
    return {sim.level.world.body(car.body()).transform.q, car.origin(sim.level.world)};
}

// An optional camera of the car; one that cannot be read counts as missing.
template <typename T>
std::optional<T> if_any(std::expected<T, std::string> params) {
    return params ? std::optional(std::move(*params)) : std::nullopt;
}

}  // namespace

std::expected<Session, std::string> Session::create(const Archives& archives, const Options& options) {
    auto sim = Sim::create(archives, options);
    if (!sim) return std::unexpected(sim.error());
    const auto subject = car_view::subject(sim->level.world, sim->car);
    auto chase_params = chase::chase_params(archives, options.car);
    if (!chase_params) return std::unexpected(chase_params.error());
    // Only the chase camera is a must: its error ends the creation above, while a bumper or bonnet
    // camera may be missing.
    Chase cameras(std::move(*chase_params), subject, if_any(chase::bumper_params(archives, options.car)),
                  if_any(chase::bonnet_params(archives, options.car)));
    cameras.set_kind(options.camera, subject);
    auto intro = options.intro ? Intro::create(archives) : std::nullopt;
    if (intro && sim->race) {
        // The race now waits exactly as long as the intro lasts; the old wait is kept for the sum
        // below.
        const std::uint32_t usual_wait = std::exchange(sim->race->wait, intro->length_ticks());
        // The opponents' clocks wait as much longer: they drive at their best while a race is young.
        if (sim->ai && sim->race->wait > usual_wait) {
            // With a usual wait of 200 ticks and an intro of 500, each opponent's clock is set to
            // 300. The check above keeps this unsigned difference from wrapping round when the
            // intro is the shorter one.
            for (AiCar& opponent : sim->ai->cars) opponent.race.wait = sim->race->wait - usual_wait;
        }
    }
    return Session(std::move(*sim), std::move(cameras), std::move(intro));
}

Session::Session(Sim built, Chase cameras, std::optional<Intro> fly_by)
    : sim(std::move(built)), chase_(std::move(cameras)), intro_(std::move(fly_by)) {
    if (intro_) intro_->tick(0, Intro::subjects(subject()), chase_.camera());  // what the first picture shows
    // Entry 0 is the player and entry i the opponent i - 1; move_cars and frame count on it, so
    // ai->cars must keep its size and order from here on.
    poses_.emplace_back(pose_of(sim, sim.car));
    leans_.emplace_back(car_view::lean(sim.car));
    if (!sim.ai) return;
    for (const AiCar& opponent : sim.ai->cars) {
        poses_.emplace_back(pose_of(sim, opponent.car));
        leans_.emplace_back(car_view::lean(opponent.car));
    }
}

// The simulation goes first because cars and camera are read from its world, and the intro last
// because it is handed the chase camera of this same tick. The reference returned is to
// last_tick_, which the next tick overwrites.
const TickReport& Session::tick_with(const CarControls& controls, const Buttons& buttons) {
    last_tick_ = sim.tick_with(controls, buttons);
    move_cars(*last_tick_);
    move_camera(*last_tick_);
    if (intro_) play_intro();
    return *last_tick_;
}

void Session::move_cars(const TickReport& report) {
    const Transform player{report.orientation, report.origin};
    if (report.respawned) {
        // A push here would make frame blend the car across the gap between the two places.
        poses_[0].teleport(player);
    } else {
        poses_[0].push(player);
    }
    leans_[0].push(car_view::lean(sim.car));
    // Opponents have no report that tells of a jump, so the distance decides. At 60 ticks a
    // second, 2 m in a tick is 120 m/s: a car found 3 m further on is moved at once, one found 1 m
    // further on is blended.
    for (std::size_t i = 1; i < poses_.size(); ++i) {
        constexpr float longest_way = 2;  // m in a tick; a car that came further was put there
        // At alpha 1 the pair gives its latest state, which is still the one of the tick before,
        // as nothing has been pushed yet.
        const Transform before = poses_[i].sample_span(1, 1), now = pose_of(sim, sim.ai->cars[i - 1].car);
        if (length(now.p - before.p) > longest_way) {
            poses_[i].teleport(now);
        } else {
            poses_[i].push(now);
        }
        leans_[i].push(car_view::lean(sim.ai->cars[i - 1].car));
    }
}

void Session::move_camera(const TickReport& report) {
    if (report.respawned) {
        chase_.cut(subject());
        return;
    }
    PhysCamera world(sim.level.world, sim.car.body());
    chase_.tick_in_world(tick_time, subject(), car_view::chassis(sim.level.world, sim.car), world);
}

void Session::play_intro() {
    // True as long as the intro goes on. After its last tick it is dropped, which makes frame take
    // the chase camera, and that one starts afresh at the car.
    if (intro_->tick(tick_time, Intro::subjects(subject()), chase_.camera())) return;
    intro_.reset();
    chase_.cut(subject());
}

void Session::camera_button(bool down) {
    // Only the change from up to down counts: down, down, up, down switches twice, at the first
    // call and at the fourth.
    const bool was_held = std::exchange(camera_held_, down);
    if (!down || was_held) return;
    // A camera of any other kind stays as it is when the key is pressed.
    if (chase_.kind() == DrivingCamera::Chase) {
        chase_.set_kind(DrivingCamera::Bumper, subject());
    } else if (chase_.kind() == DrivingCamera::Bumper) {
        chase_.set_kind(DrivingCamera::Chase, subject());
    }
}

FrameView Session::frame(float alpha) const {
    const qv_math::V3 half_extents = sim.car.spec().hull_half_extents;
    constexpr float ground_clearance = 0.25f;  // m
    // The box stands 0.25 m above the car's origin: with a half height of 0.6 m its centre is at
    // 0.85 m. The time counts in fractions of a tick, so 90 ticks and alpha 0.5 give 90.5 / 60,
    // about 1.51 s.
    CarPlacement placement{.box_center = {0, half_extents.y + ground_clearance, 0},
                           .box_half_extents = half_extents,
                           .trucks = sim.truck_poses(),
                           .post_weights = session::post_weights(sim),
                           .time = (static_cast<double>(sim.ticks()) + double{alpha}) * double{tick_time}};
    for (std::size_t i = 0; i < poses_.size(); ++i) {
        const qv_driving::Car& car = i == 0 ? sim.car : sim.ai->cars[i - 1].car;
        CarPose& pose = placement.cars.emplace_back(qv_math::M4::from(poses_[i].sample_span(1, alpha)));
        // Wheels are not blended by alpha, and before the first tick they are left unset.
        if (last_tick_) pose.wheels = car_view::wheels(car);
        pose.lean = qv_math::M4::from(leans_[i].sample_span(1, alpha));
    }
    return {intro_ ? intro_->at(alpha) : chase_.at(alpha), std::move(placement)};
}

// A car still crashing when the race is over counts as finished only, so those two weights are
// never 1 together. In a free drive nothing waits.
std::vector<PostWeight> session::post_weights(const Sim& sim) {
    const bool waits = sim.race && sim.race->phase == Race::Phase::Waiting;
    const bool is_over = sim.outcome().has_value();
    return {{"Start Grid", waits ? 1.0f : 0.0f},
            {"Race Finished", is_over ? 1.0f : 0.0f},
            {"Crash", sim.car.sim().crashing() && !is_over ? 1.0f : 0.0f}};
}

}  // namespace qv_sandbox
