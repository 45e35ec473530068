#pragma once

#include <cstdint>

// Turns the frames of a display into whole ticks of the simulation, 1/60 s each.
namespace qv_game {

enum class LoopKind : std::uint8_t {
    Paired30,  // two ticks for every 1/30 s frame, as the game itself runs
    Hz60,      // the others run ticks as they fall due, and differ in the rate that they suggest to sleep for
    Hz120,
    Hz240,
    Uncapped,
};

struct FramePlan {
    std::uint32_t sleep_ms = 0;  // a suggestion
    std::uint32_t ticks = 0;     // to run now
    float alpha = 0;             // where to draw between the previous tick (0) and the latest (1)
};

// What runs the ticks and draws the frames.
class DisplayHost {
public:
    virtual ~DisplayHost() = default;
    virtual void pump() {}  // take the input that waits
    virtual void update(std::uint32_t ticks) = 0;
    virtual void render(float /*alpha*/) {}
};

// Plans frames of 1/30 s that pay for two ticks each, in advance.
class FrameLoop {
public:
    struct Plan {
        std::uint32_t sleep_ms = 0;
        std::uint32_t ticks = 0;
    };

    Plan plan(float dt, std::uint32_t max_ticks);

private:
    float paid_ = 0;          // s; negative: time that is already paid for
    std::uint32_t late_ = 0;  // periods in a row that came too late
};

class DisplayLoop {
public:
    explicit DisplayLoop(LoopKind kind) : kind_(kind) {}

    // dt: seconds since the previous frame. Ticks beyond max_ticks are dropped, so a stall costs race time and is not
    // followed by a burst.
    FramePlan plan(float dt, std::uint32_t max_ticks);

    // Plans a frame and takes the host through it. It does not sleep.
    FramePlan frame(float dt, std::uint32_t max_ticks, DisplayHost& host);

private:
    LoopKind kind_;
    FrameLoop paired_;
    double due_ = 0;  // s that no tick has covered yet
};

}  // namespace qv_game
