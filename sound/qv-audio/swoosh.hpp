#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "qv-audio/feed.hpp"

// What the car drives under sends its own wind back: gantries, signs and bridges have boxes around them, which a
// level's file lists.
namespace qv_audio {

struct SwooshBox {
    std::string event;  // path
    Distances radii;    // m from the box: heard from the inner one on, and again only after the outer one
    float volume = 1;
    std::array<V3, 3> edges{};  // from side to side
    V3 centre;
    bool plays_event = false;

    float distance(const V3& position) const;  // 0 inside
};

class SwooshTracker {
public:
    SwooshTracker() = default;
    explicit SwooshTracker(std::vector<SwooshBox> boxes);

    // Once per tick: the events of the boxes that the car has just come to. `speed` in m/s.
    std::vector<EventCue> update(const V3& car, float speed);

private:
    struct Watched {
        SwooshBox box;
        bool inside = false;
    };
    std::vector<Watched> boxes_;
};

namespace swoosh {

// A level's file. Elements that lack something, or have something else than a number where one belongs, are left out.
std::vector<SwooshBox> parse_swooshes(std::string_view text);

// An attribute of an element, which must stand behind a blank.
std::optional<std::string_view> attr(std::string_view element, std::string_view name);

bool is_overhead(std::string_view event);  // one of those that the boxes may play

}  // namespace swoosh
}  // namespace qv_audio
