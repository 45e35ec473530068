#include "writers/powerplay_bodies.hpp"

#include "writers/havok_box.hpp"

namespace demo {

Bytes powerplay_bodies(const std::vector<EventBox>& triggers, const std::vector<Blast>& blasts) {
    Havok pack(havok_physics_classes());
    const auto add_box = [&](const EventBox& box) {
        return add_fixed_box(pack, box.event, box.center, box.half_extents);
    };
    for (const EventBox& trigger : triggers) {
        pack.add("HavokTriggerPhantomExportUserData", {{"eventName", trigger.event}, {"trigger", add_box(trigger)}});
    }
    for (const Blast& blast : blasts) {
        pack.add("HavokAreaOfEffectExportUserData", {{"eventName", blast.box.event},
                                                     {"centerImpulse", blast.center_impulse},
                                                     {"boundaryImpulse", blast.boundary_impulse},
                                                     {"delay", blast.delay},
                                                     {"area", add_box(blast.box)}});
    }
    return pack.write();
}

}  // namespace demo
