#pragma once

#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "frame-host/interp.hpp"
#include "qv-camera/camera.hpp"
#include "qv-sandbox/car_placement.hpp"
#include "qv-sandbox/chase.hpp"
#include "qv-sandbox/intro.hpp"
#include "qv-sandbox/sim.hpp"

namespace qv_sandbox {

// What a frame shows.
struct FrameView {
    qv_camera::Camera camera;  // qv_world::scene_camera makes a view and a projection of it
    CarPlacement placement;
};

// A race as its host sees it: the simulation, and the cameras that follow the player's car.
//
//     auto session = Session::create(files.archives(), options);
//     each tick of 1/60 s:   session->tick_with(controls, buttons);
//     each frame:            session->camera_button(is_c_down);
//                            draw(session->frame(alpha));   // alpha: from the display loop, 0 to 1
//
// Nothing in it waits, and no other thread may touch it. The race is over once `sim.outcome()` has a value, and goes on
// as long as it is ticked.
class Session {
public:
    // The error is for people. The archives are not needed afterwards.
    static std::expected<Session, std::string> create(const Archives& archives, const Options& options);

    // Runs one tick. The buttons are told as they are held; the race notices when one goes down.
    const TickReport& tick_with(const CarControls& controls, const Buttons& buttons);
    const TickReport& tick(const CarControls& controls) { return tick_with(controls, {}); }

    // The camera key, as it is held: each press changes between the chase camera and the bumper's.
    void camera_button(bool down);
    void look_back(bool down) { chase_.look_back(down); }  // as long as it is held

    // What lies between the last two ticks: alpha 0 shows the earlier one, 1 the latest. Changes nothing.
    FrameView frame(float alpha) const;

    const std::optional<TickReport>& last_tick() const { return last_tick_; }  // none before the first
    const Chase& chase() const { return chase_; }
    const std::optional<Intro>& intro() const { return intro_; }  // as long as it runs

    Sim sim;

private:
    using PosePair = qv_game::StatePair<qv_game::Transform>;

    Session(Sim built, Chase cameras, std::optional<Intro> fly_by);

    void move_cars(const TickReport& report);
    void move_camera(const TickReport& report);
    void play_intro();
    qv_camera::ChaseTarget subject() const { return car_view::subject(sim.level.world, sim.car); }

    Chase chase_;
    std::optional<Intro> intro_;
    bool camera_held_ = false;
    std::optional<TickReport> last_tick_;
    std::vector<PosePair> poses_;  // of the cars, the player's first
    std::vector<PosePair> leans_;  // of their bodies on the wheels
};

namespace session {

std::vector<PostWeight> post_weights(const Sim& sim);

}  // namespace session

}  // namespace qv_sandbox
