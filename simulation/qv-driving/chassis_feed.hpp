#pragma once

#include <memory>
#include <vector>

#include "qv-physics/contact.hpp"
#include "qv-vehicle/hull_response.hpp"

namespace qv_driving {

struct SparkRecord {
    qv_math::V3 position;
    qv_math::V3 normal;  // towards the car
    qv_physics::BodyId other = 0;
};

// What a car and its contact listener tell each other. The world calls the listener inside its step, on the thread that
// also drives the car: nothing has to be locked.
struct ChassisRecord {
    qv_vehicle::HullState car;  // written by the car after each of its ticks
    int pushed_contacts = 0;    // refused because something pushes the car; the car sets it back to 0

    // Since the car last looked at them. What comes when a list is full is lost: no step takes memory.
    std::vector<SparkRecord> sparks = qv_physics::roomy<SparkRecord>(64);

    // Kinds of the contacts that ended, and the factors that new ones gave to the masses, the car's first.
    std::vector<qv_physics::PairClass> ended = qv_physics::roomy<qv_physics::PairClass>(64);
    std::vector<qv_physics::MassScales> mass_scales = qv_physics::roomy<qv_physics::MassScales>(64);
};

// Answers the new contacts of one car's body.
class ChassisListener final : public qv_physics::ContactListener {
public:
    ChassisListener(std::shared_ptr<ChassisRecord> record, qv_physics::BodyId car)
        : record_(std::move(record)), car_(car) {}

    void contact_added(qv_physics::ContactEvent& contact) override;
    void contact_removed(const qv_physics::ContactEvent& contact) override;

private:
    std::shared_ptr<ChassisRecord> record_;
    qv_physics::BodyId car_;
};

}  // namespace qv_driving
