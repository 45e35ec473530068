#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "qv-ai/lane.hpp"
#include "qv-powerplay/estimate.hpp"

// Power plays that go off by themselves, just in front of the player.
namespace qv_powerplay {

// How far along the route something is.
struct RouteDistance {
    std::vector<float> starts;  // m, by link: where it begins
    float total = 0;            // m, of a lap
    float offset = 0;           // m, added to every distance

    float distance(const qv_ai::Lane& lane, qv_ai::Index link, const V3& point) const;

    // How far through the link the point is: 0 at its start, 1 at its end.
    static float along(const qv_ai::Lane& lane, qv_ai::Index link, const V3& point);
};

// One of a power play's danger zones, seen from the route.
struct ZoneMark {
    DangerZone zone;
    float at = 0;     // m along the route
    float begin = 0;  // m: from here on the player is near
};

// The player's car.
struct SelfFireCar {
    CarOnLane car;
    float bar = 0;       // 0 to 100
    float distance = 0;  // m along the route
};

struct Starter {
    struct Entry {
        std::vector<ZoneMark> zones;
        std::size_t definition = 0;
        std::size_t trigger = 0;
        float shift = 0;  // m, added to the places of all zones
        bool route_changing = false;
        bool repeat = false;
        enum : std::uint8_t { Armed, Finished, Repeating } state = Armed;
    };

    std::vector<Entry> entries;
    RouteDistance route;
    float bar_min = 0, bar_max = 100;    // the player's bar lies between them
    bool route_changers_anyway = false;  // whatever the bar
};

namespace selffire {

struct Request {
    std::string_view name;  // of the power play
    float shift = 0;        // m
    bool repeat = false;
};
// Requests for what the level does not have are left out.
std::vector<Starter::Entry> build(const Library& library, const qv_ai::Lane& lane, const RouteDistance& route,
                                  std::span<const Request> requests);

// How a power play stands that has gone off.
enum class Again : std::uint8_t { Now, NotYet, Never };

struct Start {
    std::size_t definition, trigger;
};
// What goes off now.
std::vector<Start> step(Starter& starter, const qv_ai::Lane& lane, const SelfFireCar& player,
                        const std::function<Again(std::size_t)>& query);

// How the player meets a zone if the power play starts now.
enum class Meeting : std::uint8_t { None, Near, Hit };
Meeting check(const qv_ai::Lane& lane, const RouteDistance& route, const CarOnLane& car, const ZoneMark& mark,
              float shift);

// The link nearest to the point, in the section of the given one.
qv_ai::Index link_in_section(const qv_ai::Lane& lane, qv_ai::Index link, const V3& point);

}  // namespace selffire
}  // namespace qv_powerplay
