#pragma once

#include <optional>
#include <span>

#include "qv-ai/lane.hpp"
#include "qv-math/random.hpp"

namespace qv_ai {

using qv_math::Random;

// A car, as its planner is told of it each step.
struct PlannerCar {
    float dt = 1.0f / 30;  // s
    V3 position;
    V3 velocity;
    V3 forward;
    float skill = 0;             // 0 to 1
    bool prefer_marked = false;  // takes sections with marked nodes wherever it can
    bool replan = false;         // start the time after which the route is planned anew
};

// Knows where one car is on the road, and which way it will go: a route of sections that reaches 100 m past the car
// where it can. The car is followed by hypotheses, the links that it may be on: where roads lie side by side or above
// each other there are several.
class Planner {
public:
    static constexpr std::size_t most_sections = 8, most_hypotheses = 16;

    // Places the planner at a point and plans from there. The route stays empty where there is no usable road.
    void init(const Lane& lane, const V3& point, Random& random);

    // One step. The delays before a route is planned anew are those of skill 0 and skill 1, in seconds.
    void update(const Lane& lane, const PlannerCar& car, Random& random, float replan_delay_0, float replan_delay_1);

    Route route() const { return route_; }
    const std::optional<LanePos>& current() const { return current_; }
    std::span<const LanePos> hypotheses() const { return hypotheses_; }
    std::optional<LanePos> valid_position(const Lane& lane) const;  // where the car is, if that is on the route

    // The parts of the above.
    void reseed(const Lane& lane, const V3& point);
    void add_hypothesis(const Lane& lane, Index link, const V3& point);
    void jump(const Lane& lane, const LanePos& position, Random& random);
    void extend(const Lane& lane, float distance, Random& random);
    void post_hook(const Lane& lane, const LanePos& position, Random& random);  // keeps the route long enough

    struct SectionWeight {
        float weight = 0;
        float draw = 0;  // the last one that it took
    };
    SectionWeight weight_sec(const Lane& lane, Index section, Random& random) const;

private:
    void take_car_state(const PlannerCar& car, Random& random);
    void run_replan_timer(const Lane& lane, const PlannerCar& car, Random& random, float delay_0, float delay_1);
    void follow_hypotheses(const Lane& lane);
    bool choose_hypothesis(const Lane& lane, Random& random);
    bool place_on_route(const Lane& lane, std::size_t entry, Random& random);
    void search(const Lane& lane, float dt, Random& random);
    void coast(const Lane& lane, float dt, Random& random);
    void settle_on(const Lane& lane, Index link, Random& random);
    void settle_on_nearest(const Lane& lane, Random& random);
    bool is_on_route(const Lane& lane, const LanePos& position) const;

    std::optional<LanePos> current_;
    BoundedList<Index, most_sections> route_;
    BoundedList<LanePos, most_hypotheses> hypotheses_;

    // Of the car, at the last update.
    V3 car_position_, car_velocity_;
    V3 heading_;  // level, not normalised
    float skill_ = 0;
    bool prefer_marked_ = false;

    float lost_ = 0;                     // s without a usable hypothesis
    std::optional<float> replan_timer_;  // s until the route is planned anew
};

// The choice among the sections that follow another.
namespace planner {

struct Candidate {
    std::size_t successor = 0;  // which one
    float weight = 0;
};

// Sorts the elements from `low` to `high`, largest weight first. The order in which it leaves equal weights decides
// which of them a draw picks, so it is this quicksort and no other: the last element is the pivot, and the first one of
// the whole list is never tested from above.
void quicksort(std::span<Candidate> candidates, std::ptrdiff_t low, std::ptrdiff_t high);

}  // namespace planner

}  // namespace qv_ai
