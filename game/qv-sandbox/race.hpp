#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-level/track.hpp"
#include "qv-level/track_logic.hpp"
#include "qv-math/math.hpp"
#include "qv-sandbox/archives.hpp"

// Where the track runs, and how far each racer has come on it.
namespace qv_sandbox {

using qv_math::V3;

struct TrackPoint {
    V3 position;
    V3 direction;          // unit, along the road
    float distance = 0;    // m, along the lap: 0 to less than its length
    V3 passing;            // unit, the mean direction of the road before and behind the point
    std::size_t next = 0;  // of Track::points; itself where the road ends
    std::size_t node = 0;  // of the level's roads
};

// A level's road as a race needs it: one closed lap that begins at the start line.
class Track {
public:
    static std::expected<Track, std::string> load(const Archives& archives, std::string_view level, char32_t subtrack);

    // `length` is that of a lap, above 0. `link_origins` tells how far along the lap each link of the roads begins, and
    // `closed` which of their sections nobody drives on.
    Track(const qv_level::track::Checkpoint& line, float length, std::span<const float> link_origins,
          const qv_level::track::Lip& roads, const std::set<std::uint32_t>& closed = {});

    struct Place {
        V3 position;
        V3 direction;  // unit
    };
    // Any distance will do: it wraps around the lap. Nothing when the track has no road.
    std::optional<Place> at(float distance) const;

    // How far it is along the road from a point to a position near it, in m; negative behind the point. It grows evenly
    // from point to point on every lane: who is ahead stays ahead, also in a bend.
    float beyond(std::size_t point, const V3& position) const;

    struct LineSide {
        float distance;    // m in front of the start line; negative behind it
        bool inside_gate;  // above the line, and not beside the road
    };
    LineSide line_side(const V3& position) const;

    float length() const { return length_; }                           // m, of a lap
    const std::vector<TrackPoint>& points() const { return points_; }  // of all roads, shortcuts too
    const std::vector<TrackPoint>& route() const { return route_; }    // one way round, in driving order

private:
    struct Gate {
        V3 position, normal;
        V3 axes[2];
        float half_extents[2];  // m, along the axes
    };

    Gate line_;
    float length_;
    std::vector<TrackPoint> points_;
    std::vector<TrackPoint> route_;
};

// What a game mode tells the driver beside the race itself. Each has its own part of it.
struct EventHud {
    std::optional<float> countdown;    // s, to the next elimination or to the end of a survival
    std::optional<float> score;        // points
    std::uint32_t overtakes = 0;       // of a survival's trucks, so far
    std::int32_t last_award = 0;       // points, for the last of them
    std::optional<float> target_time;  // s, to beat
    float power = 0;                   // 0 to 100, for shooting back at a helicopter
    bool damage_critical = false;      // a helicopter has just hit the player, and its next hit is the last
};

// What a driver is told of the race.
struct Hud {
    std::optional<std::uint32_t> countdown;   // 3, 2, 1
    std::optional<float> last_lap, best_lap;  // s
    std::uint32_t lap = 1, laps = 1;          // the current one, and how many there are
    float lap_time = 0, race_time = 0;        // s
    std::uint32_t place = 1, racers = 1;
    bool go = false;
    bool finished = false;
    EventHud event = {};

    std::optional<std::string> start_signal() const;  // "3", "2", "1", "GO"
    // "lap 2/3 0:41.517 | pos 3/8 | race 1:32.900 | best 0:50.733"
    std::string line() const;
};

// One racer's race.
struct Race {
    enum class Phase : std::uint8_t { Waiting, Running, Finished };

    static constexpr std::uint32_t countdown_ticks = 180;
    static constexpr std::uint32_t flying_start_ticks = 300;

    std::uint32_t laps = 1;  // to drive; Options::no_lap_limit for a race that ends otherwise
    bool flying = false;     // a flying start: no countdown

    Phase phase = Phase::Waiting;
    std::uint32_t wait = 0;  // ticks, before the countdown or the flying start
    std::uint32_t countdown = countdown_ticks;
    std::uint32_t ticks = 0;  // since the start

    std::vector<std::uint32_t> lap_ticks;  // of the laps driven, in order
    std::uint32_t laps_done = 0;
    std::uint32_t last_lap_tick = 0;  // when the last lap ended

    std::optional<float> side;      // m in front of the start line, a tick ago; a car that was moved forgets it
    std::size_t nearest = 0;        // the last point of the track that was within 60 m
    std::optional<float> progress;  // m along the lap, of the nearest point
    float way = 0;                  // m since the lap began, as driven: negative behind the start line
    float beyond = 0;               // m from the nearest point to the car, along the road
    bool crossed = false;           // has passed the start line for the first time

    // The car was put elsewhere on the lap.
    void put_at(const Track& track, float distance);

    // Runs one tick. `position` is that of the car's origin.
    void update(const Track& track, const V3& position);

    // The metres raced since the start line, which order the racers; negative before it is passed for the first time.
    // It counts laps, and right at the line, too, where `progress` and the crossing may disagree about the lap.
    float score(const Track& track) const;

    // Among others with these scores; ties go to this racer. 1 is the leader's place.
    std::uint32_t place(const Track& track, std::span<const float> others) const;

    float race_time() const;  // s
    Hud hud(std::uint32_t others, std::uint32_t place) const;

private:
    bool run_clock();
    void find_nearest(const Track& track, const V3& position);
    void watch_line(const Track& track, const V3& position, bool running);
    void end_lap();
};

}  // namespace qv_sandbox
