#include "qv-audio/car_effects.hpp"

#include <algorithm>

namespace qv_audio {

V3 car_effects::position_of(const Impact& impact, const Feed& feed) {
    constexpr float beside = 5;  // m
    return feed.car_position + feed.camera.right * (beside * impact.side);
}

bool CarAudio::may_sound(ImpactKind kind) {
    constexpr float silence = 0.25f;  // s
    float& left = silence_[static_cast<std::size_t>(kind)];
    if (left > 0) return false;
    left = silence;
    return true;
}

std::vector<CarAudio::Hit> CarAudio::update(const Feed& feed) {
    constexpr float hardest = 15;         // m/s: all harder hits sound alike
    constexpr float scraping_from = 3;    // m/s along the wall
    constexpr float fastest_scrape = 20;  // m/s: as loud as it gets
    constexpr float scrape_time = 0.2f;   // s from one hit to the next
    constexpr float landing_size = 0.5f;
    constexpr std::uint32_t jump = 10;  // ticks: a shorter one is no landing

    for (float& left : silence_) left -= feed.dt;
    scrape_left_ -= feed.dt;

    std::vector<Hit> hits;
    const bool landed = feed.wheels_down > 0 && air_ticks_ > jump;
    air_ticks_ = feed.wheels_down > 0 ? 0 : air_ticks_ + 1;
    if (landed && may_sound(ImpactKind::Landing)) hits.push_back({landing_size, feed.car_position});

    for (const ImpactKind kind : {ImpactKind::Hit, ImpactKind::CarHit, ImpactKind::ObjectHit}) {
        const Impact* strongest = nullptr;
        for (const Impact& impact : feed.impacts)
            if (impact.kind == kind && (!strongest || impact.strength >= strongest->strength)) strongest = &impact;
        if (!strongest) continue;
        const V3 position = car_effects::position_of(*strongest, feed);
        if (may_sound(kind)) hits.push_back({std::clamp(strongest->strength / hardest, 0.0f, 1.0f), position});
        if (strongest->tangential > scraping_from) {
            scrape_ = {std::clamp(strongest->tangential / fastest_scrape, 0.0f, 1.0f), position};
            scrape_left_ = scrape_time;
        }
    }
    if (scrape_left_ <= 0) scrape_.reset();
    return hits;
}

}  // namespace qv_audio
