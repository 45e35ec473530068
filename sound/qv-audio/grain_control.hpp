#pragma once

#include <array>
#include <mutex>
#include <optional>
#include <span>

#include "qv-audio/grain.hpp"

namespace qv_audio {

// How the race steers the player's engine, which runs on the sound card's thread. Neither waits for the other's work:
// only what is handed over is locked.
class GrainControl {
public:
    // By its revs and its load alone, both from 0 to 1.
    void set(float rpm, float load);

    // Or by a state machine: from now on `set` has no effect, and the engine is silent until the first drive. When it
    // has not taken the last one yet, that one's shots are made up for.
    void use_drives();
    void drive(const GrainDrive& drive);

    float rpm() const;  // 0 to 1, as it was heard last

    // On the sound card's thread: does what was asked for, and adds the engine to the block.
    void render(GrainEngine& engine, std::span<float> block);

private:
    struct Orders {
        float rpm = 0, load = 0;
        bool uses_drives = false;
        std::optional<GrainDrive> drive;
        std::array<ShotTrigger, 64> shots;  // of drives that were replaced
        std::size_t shot_count = 0;
    };

    mutable std::mutex mutex_;
    Orders orders_;
    float heard_rpm_ = 0;
};

}  // namespace qv_audio
