#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "qv-particles/sim.hpp"
#include "qv-powerplay/runner.hpp"
#include "qv-sandbox/powerplay.hpp"
#include "qv-sandbox/sim.hpp"
#include "qv-scene/particles.hpp"
#include "qv-world/rig.hpp"

// The particles of a race. They show what happens in it and change nothing.
namespace qv_visual {

// Smoke at the tyres of the player's car, and sparks where its hull hits something.
class Fx {
public:
    // Nothing when the game has no such particles.
    static std::optional<Fx> create(const qv_sandbox::ArkSource& resident, const qv_math::V3& light);

    void tick(const qv_sandbox::Sim& sim, const qv_sandbox::TickReport& report);  // after each tick of the race

    std::vector<qv_scene::Sprite> sprites(const qv_math::V3& camera) const;  // the furthest first

private:
    static constexpr std::size_t most_particles = 4000;

    struct WheelEmitters {
        std::uint32_t slide = 0, spin = 0;  // 0 where the game lacks that smoke
    };

    Fx(std::vector<qv_particles::Params> classes, const qv_math::V3& light);

    void smoke(const qv_sandbox::Sim& sim, const qv_sandbox::TickReport& report);
    void spark(const qv_sandbox::Sim& sim);
    void spark_behind(const qv_sandbox::TickReport& report);
    void describe(const qv_sandbox::Sim& sim, const qv_sandbox::TickReport& report) const;

    qv_particles::System system_;
    qv_math::V3 light_;
    std::array<WheelEmitters, 4> wheels_;
    std::optional<std::size_t> small_sparks_, large_sparks_;  // classes
    qv_math::V3 previous_velocity_;                           // m/s, of the car after the last tick
    std::vector<qv_physics::ContactEvent> touching_;          // kept so that no tick allocates
    bool demo_;                                               // QV_FX_DEMO: smoke and sparks whatever the car does
    bool debug_;                                              // QV_FX_DEBUG: describes itself twice a second
};

// Fire, dust and steam of the level's power plays.
class PpFx {
public:
    // Nothing when the level has no such particles.
    static std::optional<PpFx> create(const qv_sandbox::ArkSource& level, const qv_math::V3& light);

    // After each tick of the power plays: what happened in it, then the particles' own tick.
    void events(const qv_powerplay::Library& library, std::span<const qv_powerplay::Event> events);
    void step();

    std::vector<qv_scene::Sprite> sprites(const qv_math::V3& camera) const;  // the furthest first

    // What the power plays have asked for since the start of the race.
    struct Tally {
        std::map<std::int32_t, std::uint64_t> started;  // effects that show something, by their type
        std::uint64_t matched = 0;                      // those whose particles the level has
        std::set<std::string> missing;                  // the names of the others' particles, in lower case
    };
    const Tally& tally() const { return tally_; }

private:
    static constexpr std::size_t most_particles = 6000;

    PpFx(std::vector<qv_particles::Params> classes, const qv_math::V3& light);

    void start(const qv_powerplay::Effect& effect, const qv_powerplay::Event& event);
    void stop(const qv_powerplay::Event& event);
    void describe() const;

    qv_particles::System system_;
    qv_math::V3 light_;
    std::map<std::pair<qv_powerplay::EffectId, std::size_t>, std::uint32_t> active_;  // emitters, by effect and copy
    Tally tally_;
    bool debug_;  // QV_FX_DEBUG
};

// All of them, as the hosts of a race want them. There are none unless QV_FX is set.
class RaceEffects {
public:
    static RaceEffects load(const qv_sandbox::Archives& archives, const std::optional<qv_world::Rig>& rig);

    void tick(const qv_sandbox::Sim& sim, const qv_sandbox::TickReport& report);  // after each tick of the race
    void tick_powerplays(const qv_sandbox::PowerplayLayer& layer);                // after each tick of its power plays

    std::vector<qv_scene::Sprite> sprites(const qv_math::V3& camera) const;  // the furthest first

private:
    std::optional<Fx> car_;
    std::optional<PpFx> powerplays_;
};

namespace fx {

// The light in which particles float: that of the sun and some of the sky's. White without a rig.
qv_math::V3 light_of(const std::optional<qv_world::Rig>& rig);

// The particle class files of an archive. Nothing names them: they are known by what they hold.
struct ClassFile {
    std::uint32_t version = 0;
    std::vector<qv_particles::Params> classes;
};
std::vector<ClassFile> class_files(const qv_sandbox::ArkSource& archive);

}  // namespace fx
}  // namespace qv_visual
