/*
 * Passes orders from the race to the sound card's thread and the heard revs back, all under one
 * mutex. The race's calls only store what they are given. `render` copies the orders out under the
 * lock, works on the copy with the lock released, and takes it again to publish the revs.
 */
#include "qv-audio/grain_control.hpp"

namespace qv_audio {

void GrainControl::set(float rpm, float load) {
    const std::scoped_lock lock(mutex_);
    orders_.rpm = rpm;
    orders_.load = load;
}

void GrainControl::use_drives() {
    const std::scoped_lock lock(mutex_);
    orders_.uses_drives = true;
}

void GrainControl::drive(const GrainDrive& drive) {
    const std::scoped_lock lock(mutex_);
    // A drive that is still here was not taken by `render`, and is about to be replaced. Its shots
    // join the queue, and are dropped once 64 wait there.
    if (orders_.drive) {
        for (std::size_t slot = 0; slot < orders_.drive->shots.size(); ++slot) {
            const ShotTrigger& shot = orders_.drive->shots[slot];
            if (orders_.shot_count == orders_.shots.size()) break;
            if (GrainDrive::is_made_up_for(slot) && shot.enabled && shot.gain > 0)
                orders_.shots[orders_.shot_count++] = shot;
        }
    }
    orders_.drive = drive;
}

float GrainControl::rpm() const {
    const std::scoped_lock lock(mutex_);
    return heard_rpm_;
}

void GrainControl::render(GrainEngine& engine, std::span<float> block) {
    Orders orders;
    {
        const std::scoped_lock lock(mutex_);
        orders = orders_;
        // Emptied so that the next block does not start the same shots again. Revs, load and mode
        // stay as they are.
        orders_.drive.reset();
        orders_.shot_count = 0;
    }
    // These come from older drives, so they start before the shots of the current one.
    for (std::size_t i = 0; i < orders.shot_count; ++i) engine.fire(orders.shots[i]);
    if (orders.drive) engine.drive(*orders.drive);
    if (orders.uses_drives) {
        engine.render_driven(block);
    } else {
        engine.render(orders.rpm, orders.load, block);
    }
    const std::scoped_lock lock(mutex_);
    heard_rpm_ = engine.rpm();
}

}  // namespace qv_audio
