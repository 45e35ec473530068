#pragma once

#include <array>
#include <optional>
#include <vector>

#include "qv-audio/feed.hpp"

namespace qv_audio {

// What the player's car meets: hits, landings, and walls that it scrapes along.
class CarAudio {
public:
    struct Hit {
        float size = 0;  // 0 to 1
        V3 position;
    };
    struct Scrape {
        float intensity = 0;  // 0 to 1
        V3 position;
    };

    // Once per tick: the hits that are heard from now on. One bump follows another while a car crashes, so each kind of
    // hit is silent for a moment after one.
    std::vector<Hit> update(const Feed& feed);

    const std::optional<Scrape>& scrape() const { return scrape_; }  // as long as it lasts

private:
    static constexpr std::size_t kinds = 4;  // of ImpactKind

    bool may_sound(ImpactKind kind);
    void scrape_along(float speed, const V3& position);

    std::array<float, kinds> silence_{};  // s left, by kind
    std::optional<Scrape> scrape_;
    float scrape_left_ = 0;  // s, unless the car goes on scraping
};

namespace car_effects {

// Where something is heard that the car meets on its left (-1), on its right (1) or in between: beside it, as the
// camera sees it.
V3 position_at(float side, const Feed& feed);

}  // namespace car_effects
}  // namespace qv_audio
