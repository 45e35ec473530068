#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace qv_rewind {

// A part of the race that records its past and can show it again.
class Subsystem {
public:
    virtual ~Subsystem() = default;
    virtual void reset_for_recording() = 0;                         // forget everything and start afresh
    virtual void resume_recording() = 0;                            // playback has ended: go on from here
    virtual void reset_for_playing_back(std::uint32_t frames) = 0;  // playback of the newest so many frames starts
};

// Keeps count of the ticks that were recorded, and leads all parts of the race through a playback. Each tick calls
// update, count_frame and step_playback, in this order.
class Manager {
public:
    // Refuses the 65th.
    bool register_(std::unique_ptr<Subsystem> subsystem);

    // Playback starts with the next update. Returns how many frames it will show, 0 when nothing has been recorded.
    std::uint32_t request_playback(std::uint32_t frames);

    // Starts a requested playback. True while one runs, else `otherwise`.
    bool update(bool otherwise);
    void count_frame();  // unless a playback runs

    // Which frame the subsystems show in this tick, counted from the oldest; nothing when no playback runs. It leads
    // from the first frame of the playback forward to the newest; a race that winds back shows them in reverse.
    std::optional<std::uint32_t> step_playback();
    void stop_playback();
    void restart();  // forgets the past

    bool is_playing() const { return is_playing_; }
    std::uint32_t frames_counted() const { return frames_counted_; }  // since the last restart
    std::uint32_t available() const { return available_; }            // of those, the ones still held

    bool looping = false;  // start over at the end instead of stopping
    bool slow = false;     // show each frame for two ticks

private:
    std::vector<std::unique_ptr<Subsystem>> subsystems_;
    std::uint32_t requested_ = 0;  // frames of the playback that waits for update, 0 for none
    std::uint32_t frames_counted_ = 0;
    std::uint32_t available_ = 0;

    bool is_playing_ = false;
    std::uint32_t length_ = 0;    // frames of the playback
    std::uint32_t position_ = 0;  // frames already shown
    bool half_step_ = false;      // the frame has been shown once, in slow playback
};

}  // namespace qv_rewind
