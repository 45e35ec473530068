/*
 * Builds one Havok pack from trigger boxes, blasts and animated models and returns its bytes. Each
 * box becomes a fixed body, and the object that gives the box its purpose refers to that body. The
 * lists go in one after the other: triggers, blasts, then models.
 */
#include "writers/powerplay_bodies.hpp"

#include "writers/havok_box.hpp"

namespace demo {

namespace {

void add_model(Havok& pack, const AnimatedModel& model) {
    const std::string event = model.path + "_animation";
    pack.add("HavokAnimatedSystemExportUserData",
             {{"fileName", model.path}, {"eventName", event}, {"animContainer", add_animation(pack, model.animation)}});
    HavokValue::List bodies;
    for (const auto& [part, center, half_extents] : model.bodies) {
        const HavokObject body = add_fixed_box(pack, "body|" + part, center, half_extents);
        pack.add("HavokAnimatedRigidBodyExportUserData", {{"rigidBody", body}, {"AvoidedByAI", true}});
        bodies.push_back(body);
    }
    // The system ties the bodies of one model to the name of its animation event, so it can be
    // added only when the list is full. A model without bodies still gets one, with an empty list.
    pack.add("hkpPhysicsSystem", {{"name", event}, {"rigidBodies", bodies}});
}

}  // namespace

Bytes powerplay_bodies(const std::vector<EventBox>& triggers, const std::vector<Blast>& blasts,
                       const std::vector<AnimatedModel>& models) {
    Havok pack(havok_physics_classes());
    // Runs while the arguments of the outer `add` are built, so a body is in the pack before the
    // object that holds it.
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
    for (const AnimatedModel& model : models) add_model(pack, model);
    return pack.write();
}

}  // namespace demo
