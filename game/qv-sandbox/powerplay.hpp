#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "qv-camera/camera.hpp"
#include "qv-powerplay/effects.hpp"
#include "qv-sandbox/archives.hpp"
#include "qv-sandbox/options.hpp"
#include "qv-sandbox/pp_race.hpp"
#include "qv-sandbox/sim.hpp"

namespace qv_sandbox {

// A sound that a power play makes somewhere in the level.
struct AudioCue {
    std::string_view sound;  // name of its event
    qv_math::V3 position;
    float inner_radius = 0, outer_radius = 0;  // m: as loud as can be, and no longer heard
};

// The power plays of a level, in a race. It needs nothing to draw them with: PowerplayModels in qv-visual shows what
// moves here.
//
//     auto powerplays = PowerplayLayer::load(files.archives(), options, "tower");
//     after each tick of the race:  powerplays->tick(session.sim);
//     when the player wants it:     powerplays->trigger();
class PowerplayLayer {
public:
    // It follows the first power play whose name contains the text, in any case. The error is for people.
    static std::expected<PowerplayLayer, std::string> load(const Archives& archives, const Options& options,
                                                           std::string_view name);

    // The names to choose from.
    static std::expected<std::vector<std::string>, std::string> names(const Archives& archives, const Options& options);

    // Starts the power play that it follows, at the first call only and unless somebody has set it off before.
    void trigger();

    // One tick, with the cars where they are. The player sets off whatever would hit somebody; with `enable_race` he
    // and the others pay for it from their power bars.
    void tick(Sim& sim);

    // The same without drivers: nothing goes off by itself, but blasts push the cars. With QV_PP_DRIVE somebody stands
    // in the trigger of the power play that it follows from that tick on.
    void tick_alone(Sim& sim);

    // Makes the race one for power bars. QV_PP_SEED, "state,multiplier", chooses its luck. The error is for people.
    std::expected<void, std::string> enable_race(const Archives& archives, std::size_t difficulty, Sim& sim);

    // Looks at the power play from aside; `yaw` in degrees, the rest in m. QV_PP_AT, "x,y,z", names another place.
    qv_camera::Camera camera(qv_camera::Camera view, float yaw, float distance, float height) const;

    const qv_powerplay::Powerplays& powerplays() const { return powerplays_; }
    const qv_powerplay::Library& library() const { return powerplays_.library(); }
    std::size_t current() const { return current_; }       // the power play that it follows, in the library
    bool is_driven() const { return drive_.has_value(); }  // QV_PP_DRIVE: then nothing else should start it
    qv_math::V3 focus() const;                             // where that one is
    const std::optional<PowerplayDrivers>& drivers() const { return drivers_; }  // after enable_race

    // What happened in the last tick, and the paths of all models that a power play has shown since the start.
    const qv_powerplay::Output& output() const { return output_; }
    const std::set<std::string, std::less<>>& moved() const { return moved_; }

    std::vector<AudioCue> cues;  // sounds that began in the last tick

private:
    PowerplayLayer(std::shared_ptr<const qv_powerplay::Library> library, std::size_t current);

    void step(Sim& sim, const std::vector<Racer>& racers);
    void take(qv_powerplay::Output output);
    void log_starts() const;
    std::optional<Racer> driven_racer(std::uint64_t tick) const;

    qv_powerplay::Powerplays powerplays_;
    std::size_t current_;
    bool triggered_ = false;
    std::optional<std::uint64_t> drive_;  // tick: QV_PP_DRIVE
    std::optional<PowerplayDrivers> drivers_;
    qv_powerplay::Output output_;
    std::set<std::string, std::less<>> moved_;
};

namespace powerplay {

// Nothing unless a sound starts that says how far it is heard.
std::optional<AudioCue> audio_cue(const qv_powerplay::Library& library, const qv_powerplay::Event& event);

// The names of all sounds that a level's power plays can make, in any order and some of them several times.
std::vector<std::string> sound_names(const qv_powerplay::Library& library);

}  // namespace powerplay
}  // namespace qv_sandbox
