/*
 * Gives a fixed drive that depends on the tick alone, at 60 ticks a second: a countdown of 3 s,
 * then 25 mph more each second up to 130, with a slide and two impacts on the way.
 */
#include "qv-audio/test_drive.hpp"

#include <algorithm>
#include <cmath>

namespace qv_audio {

Feed test_drive::at(std::uint64_t tick) {
    constexpr float start = 3;  // s
    constexpr float gear = 40;  // mph
    const float time = static_cast<float>(tick) / 60;
    Feed feed;
    feed.speed_mph = std::min(std::max(time - start, 0.0f) * 25, 130.0f);
    // At 50 mph this gives 10 / 40 * 4900 + 1000 = 2225.
    feed.rpm = std::fmod(feed.speed_mph, gear) / gear * 4900 + 1000;
    feed.load = 1;
    feed.slide = time >= 4 && time < 5 ? 0.8f : 0;
    if (time < start) feed.countdown = static_cast<std::uint8_t>(3 - static_cast<int>(time));
    feed.race_running = time >= start;
    if (tick == 360) feed.impacts = {{.strength = 12, .tangential = 8, .side = 0.3f, .kind = ImpactKind::Hit}};
    if (tick == 420) feed.impacts = {{.strength = 6, .kind = ImpactKind::Landing}};
    return feed;
}

}  // namespace qv_audio
