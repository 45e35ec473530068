/*
 * Turns the contacts of a tick into hits to be played and into a scrape that lasts while contacts
 * keep coming. Each update runs down the timers, takes the strongest impact of each kind, and lets
 * impacts and rubbing alike renew the scrape.
 */
#include "qv-audio/car_effects.hpp"

#include <algorithm>

namespace qv_audio {

V3 car_effects::position_at(float side, const Feed& feed) {
    constexpr float beside = 5;  // m
    return feed.car_position + feed.camera.right * (beside * side);
}

// A yes also starts the pause for this kind, so ask only when the hit will be played.
bool CarAudio::may_sound(ImpactKind kind) {
    constexpr float silence = 0.25f;  // s
    float& left = silence_[static_cast<std::size_t>(kind)];
    if (left > 0) return false;
    left = silence;
    return true;
}

void CarAudio::scrape_along(float speed, const V3& position) {
    constexpr float slowest = 3, fastest = 20;  // m/s: from where on it is heard, and as loud as it gets
    constexpr float lasts = 0.2f;               // s from one contact to the next
    // Written this way round, the test turns away NaN too. A speed of 10 gives an intensity of 10
    // / 20 = 0.5.
    if (!(speed > slowest)) return;
    scrape_ = {std::min(speed / fastest, 1.0f), position};
    scrape_left_ = lasts;
}

std::vector<CarAudio::Hit> CarAudio::update(const Feed& feed) {
    constexpr float hardest = 15;         // m/s: all harder hits sound alike
    constexpr float landing_size = 0.5f;  // of every jump's end

    // The timers run down before the contacts are looked at, so a contact in this tick gets its
    // full time.
    for (float& left : silence_) left -= feed.dt;
    scrape_left_ -= feed.dt;

    std::vector<Hit> hits;
    for (const ImpactKind kind : {ImpactKind::Landing, ImpactKind::Hit, ImpactKind::CarHit, ImpactKind::ObjectHit}) {
        const Impact* strongest = nullptr;
        for (const Impact& impact : feed.impacts)
            if (impact.kind == kind && (!strongest || impact.strength >= strongest->strength)) strongest = &impact;
        if (!strongest) continue;
        const V3 position = car_effects::position_at(strongest->side, feed);
        const float size =
            kind == ImpactKind::Landing ? landing_size : std::clamp(strongest->strength / hardest, 0.0f, 1.0f);
        // The scrape goes on even when the hit itself is kept silent.
        if (may_sound(kind)) hits.push_back({size, position});
        scrape_along(strongest->tangential, position);
    }
    if (feed.rub) scrape_along(feed.rub->speed, car_effects::position_at(feed.rub->side, feed));
    if (scrape_left_ <= 0) scrape_.reset();
    return hits;
}

}  // namespace qv_audio
