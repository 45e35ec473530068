/*
 * Follows one car over the links of the road and keeps a route of sections ahead of it. Each
 * update moves the hypotheses along with the car and looks for one on the first or second section
 * of the route, then for one to start a new route from, and at last searches the surroundings or
 * coasts. Whenever the place changes, the route is topped up to the horizon. A route must exist
 * first, from init or jump, since update does not plan while it is empty. Weighing sections draws
 * from a shared generator, so the number and order of such calls affect every later choice.
 */
#include "qv-ai/planner.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qv_ai {

namespace {

constexpr float horizon = 100;          // m that the route reaches past the car
constexpr float closed_weight = 1e-4f;  // and below
constexpr float usable_weight = 1e-5f;  // and above: good enough for a car that stands there
constexpr float sure_weight = 999;      // wins against every weight that is drawn
constexpr float follow_metric = 2;      // m2 that a car may be outside a link and still be followed on it
constexpr float same_height = 2;        // m
constexpr float longest_search = 1;     // s

float rest_of_section(const Lane& lane, const LanePos& position) {
    return lane.section(lane.section_of(position)).length - lane.distance_in_section(position);
}

// Follows the first successor of each link from the section's first link to its last. The count of
// steps ends the walk even if the links form a ring that misses the last one.
bool has_marked_node(const Lane& lane, const Section& section) {
    Index i = section.first;
    for (std::size_t steps = 0; steps < lane.links.size(); ++steps) {
        const Link& link = lane.link(i);
        if (link.start != 0 && lane.start(i).mark != 0) return true;
        if (i == section.last || link.next.empty()) break;
        i = link.next.front();
    }
    return false;
}

}  // namespace

void Planner::init(const Lane& lane, const V3& point, Random& random) {
    reseed(lane, point);
    if (hypotheses_.empty()) return;

    car_position_ = point;
    // The weighing below reads heading, skill and preference, so they get neutral values before it
    // and nothing is left from an earlier run.
    car_velocity_ = {};
    heading_ = {0, 0, 1};
    skill_ = 1;
    prefer_marked_ = false;
    // A single hypothesis is taken without being weighed, and so without a draw for it.
    if (hypotheses_.size() == 1) return jump(lane, hypotheses_.front(), random);

    const LanePos* choice = nullptr;
    float smallest_gap = 0;
    for (const LanePos& position : hypotheses_) {
        if (!(weight_sec(lane, lane.section_of(position), random).weight > usable_weight)) continue;
        // Where roads lie above each other, the height decides. For a point at 5.2 and roads at 0
        // and 5 the gaps are 5.2 and 0.2, so the upper road wins; on a tie the earlier link stays.
        const float height =
            mix(lane.start(position.link).position.y, lane.end(position.link).position.y, position.along);
        const float gap = std::abs(height - point.y);
        if (choice && !(gap < smallest_gap)) continue;
        choice = &position;
        smallest_gap = gap;
    }
    if (choice) jump(lane, *choice, random);
}

void Planner::update(const Lane& lane, const PlannerCar& car, Random& random, float replan_delay_0,
                     float replan_delay_1) {
    // A car whose place is no number stays where it was, so that it can be put back there.
    if (!std::isfinite(length_squared(car.position))) return;
    // Comes before the car's state is taken. In a step in which the timer plans anew, the state is
    // taken both there and below, and the draws that belong to it are made twice.
    run_replan_timer(lane, car, random, replan_delay_0, replan_delay_1);
    if (route_.empty()) return;
    take_car_state(car, random);
    follow_hypotheses(lane);
    // No link near the old ones fits any more, so all links below the car become hypotheses again.
    if (hypotheses_.empty()) reseed(lane, car_position_);
    if (!choose_hypothesis(lane, random)) search(lane, car.dt, random);
}

void Planner::run_replan_timer(const Lane& lane, const PlannerCar& car, Random& random, float delay_0, float delay_1) {
    // A request while the timer runs does not restart it. Delays of 2 s and 1 s with a skill of
    // 0.25 give 1.75 s. The step is subtracted at once, so a delay of 0 plans anew in the same
    // step.
    if (!replan_timer_ && car.replan) replan_timer_ = mix(delay_0, delay_1, std::clamp(car.skill, 0.0f, 1.0f));
    if (!replan_timer_) return;
    *replan_timer_ -= car.dt;
    if (*replan_timer_ > 0) return;
    // Reset before the place is checked: if the car is not on its route now, the request lapses
    // instead of waiting.
    replan_timer_.reset();
    if (const auto position = valid_position(lane)) {
        take_car_state(car, random);
        jump(lane, *position, random);
    }
}

void Planner::take_car_state(const PlannerCar& car, Random& random) {
    car_position_ = car.position;
    car_velocity_ = car.velocity;
    heading_ = level(car.forward);
    skill_ = car.skill;
    prefer_marked_ = car.prefer_marked;
    // Two draws belong to every step, although nothing uses them: the generator is shared, and each car's choices
    // depend on how often the others have drawn.
    random.next_bits();
    random.next_bits();
}

// Each hypothesis stays on its link as long as the car is near it, else moves on to the links ahead or, failing those,
// behind.
void Planner::follow_hypotheses(const Lane& lane) {
    BoundedList<Index, most_hypotheses> candidates;
    const auto add_near = [&](Index link) {
        const bool is_near = lane.metric(link, car_position_) <= follow_metric;
        if (is_near) candidates.push_back(link);
        return is_near;
    };
    // Counts instead of stopping at the first match, because every near link has to be added: at a
    // fork the car may be on either branch.
    const auto add_all_near = [&](const IndexList& links) { return std::ranges::count_if(links, add_near) > 0; };
    for (const LanePos& position : hypotheses_) {
        if (candidates.is_full()) break;
        const Link& link = lane.link(position.link);
        // The order matters: links ahead are tried only when the car has left its own link, and
        // links behind only when none ahead is near.
        if (!add_near(position.link) && !add_all_near(link.next)) add_all_near(link.prev);
    }
    hypotheses_.clear();
    // The links are kept but their positions are not: lateral and along are worked out again from
    // where the car is now.
    for (const Index link : candidates) add_hypothesis(lane, link, car_position_);
}

bool Planner::choose_hypothesis(const Lane& lane, Random& random) {
    if (hypotheses_.empty()) return false;
    // The route is kept if the car is still on its first section or has just reached the second.
    // Only after that may a hypothesis elsewhere replace it.
    if (place_on_route(lane, 0, random)) return true;
    if (route_.size() >= 2 && place_on_route(lane, 1, random)) return true;

    // Takes the first open hypothesis less than 2 m above or below the car, which leaves out a
    // bridge overhead. The weight is asked for first, so its draws are made even when the height
    // then rules the link out.
    for (const LanePos& position : hypotheses_) {
        if (weight_sec(lane, lane.section_of(position), random).weight > closed_weight &&
            std::abs(lane.world(position).y - car_position_.y) < same_height) {
            jump(lane, position, random);
            return true;
        }
    }
    return false;
}

// Takes the hypothesis on this section of the route that lies nearest to where the car was.
bool Planner::place_on_route(const Lane& lane, std::size_t entry, Random& random) {
    float before = 0;  // m from the start of the route
    if (const auto position = valid_position(lane)) {
        for (const Index section : route_) {
            if (section == lane.section_of(*position)) break;
            before += lane.section(section).length;
        }
        before += lane.distance_in_section(*position);
    }

    const LanePos* nearest = nullptr;
    float smallest_gap = 0;
    for (const LanePos& position : hypotheses_) {
        if (lane.section_of(position) != route_[entry]) continue;
        const float gap = std::abs(lane.distance_in_section(position) - before);
        if (nearest && !(gap < smallest_gap)) continue;
        nearest = &position;
        smallest_gap = gap;
    }
    if (!nearest) return false;

    // The car has left the first section, so the second becomes the front. This has to happen
    // before post_hook, which measures the route from its front.
    if (entry == 1) route_.erase(0);
    current_ = *nearest;
    post_hook(lane, *current_, random);
    lost_ = 0;
    return true;
}

// No hypothesis serves: looks around for a road, an open one first. For a second the car may coast along its route
// instead, as one that flies over a bend does.
void Planner::search(const Lane& lane, float dt, Random& random) {
    constexpr float radius = 10, height_tolerance = 1.5f;  // m
    lost_ += dt;
    const auto open = lane.search(car_position_, radius, height_tolerance, true);
    if (open.level) {
        lost_ = 0;
        return settle_on(lane, *open.level, random);
    }
    const auto closed = lane.search(car_position_, radius, height_tolerance, false);
    // A closed road at the car's level comes before an open one that the search puts elsewhere.
    for (const auto& found : {closed.level, open.other, closed.other}) {
        if (!found) continue;
        lost_ = 0;
        return settle_on(lane, *found, random);
    }
    if (lost_ > longest_search) return settle_on_nearest(lane, random);
    coast(lane, dt, random);
}

void Planner::coast(const Lane& lane, float dt, Random& random) {
    // Coasting needs a place on the front section to start from; without one the nearest link is
    // taken at once.
    if (!current_ || lane.section_of(*current_) != route_.front()) return settle_on_nearest(lane, random);

    const V3 way = unit(level(lane.end(current_->link).position - lane.start(current_->link).position));
    // Only the part of the velocity along the link counts: 30 m/s straight along it for 1/30 s
    // moves the place by 1 m.
    const float distance = dt * dot(car_velocity_, way);
    // Standing still, moving backwards, a jump of 100 m or more and a value that is no number all
    // leave the place as it was.
    if (!(distance > 0 && distance < horizon)) return;

    LanePos position = *current_;
    lane.advance(position, distance, route_);
    // Drops the sections that the car has passed. The last one always stays, since front() needs
    // an element.
    while (route_.front() != lane.section_of(position)) {
        if (route_.size() == 1) return;
        route_.erase(0);
    }
    current_ = position;
    post_hook(lane, position, random);
}

void Planner::settle_on_nearest(const Lane& lane, Random& random) {
    lost_ = 0;
    const auto nearest = lane.nearest(car_position_);
    if (nearest.found) settle_on(lane, nearest.link, random);
}

void Planner::settle_on(const Lane& lane, Index link, Random& random) {
    const Index section = lane.link(link).section;
    if (route_.empty() || route_.front() != section) {
        // A new route starts only on a section that may be used. Otherwise the old place and route
        // stay, and the route is merely topped up.
        if (weight_sec(lane, section, random).weight > usable_weight) {
            route_ = {section};
        } else {
            if (current_) post_hook(lane, *current_, random);
            return;
        }
    }
    current_ = lane.position_on(link, car_position_);
    post_hook(lane, *current_, random);
}

bool Planner::is_on_route(const Lane& lane, const LanePos& position) const {
    return std::ranges::find(route_, lane.section_of(position)) != route_.end();
}

std::optional<LanePos> Planner::valid_position(const Lane& lane) const {
    return current_ && is_on_route(lane, *current_) ? current_ : std::nullopt;
}

// Goes through the links in order and add_hypothesis ignores what comes after the sixteenth, so
// where more lie below the point, those with lower indices are kept.
void Planner::reseed(const Lane& lane, const V3& point) {
    hypotheses_.clear();
    for (Index i = 0; i < lane.links.size(); ++i) {
        if (lane.is_below(i, point)) add_hypothesis(lane, i, point);
    }
}

// Drops the point onto the link's surface, from wherever it is above or below.
void Planner::add_hypothesis(const Lane& lane, Index i, const V3& point) {
    constexpr float reach = 1000, tolerance = 1e-4f;
    if (hypotheses_.is_full()) return;

    const V3 normal = lane.link(i).orientation.rotate({0, 1, 0});
    const V3 above = {point.x, point.y + reach, point.z}, below = {point.x, point.y - reach, point.z};
    const float from_above = dot(normal, above - lane.start(i).position);
    const float from_below = dot(normal, below - lane.start(i).position);
    V3 hit = above;
    if (from_above != 0) {
        // Both ends on one side: the plane is upright or out of reach, and the link gives no
        // hypothesis.
        if (from_below != 0 && (from_above > 0) == (from_below > 0)) return;
        hit = mix(above, below, from_above / (from_above - from_below));
    }

    // A point beside the link is put on its edge. A fraction within the tolerance is left alone,
    // so a stored position can lie slightly below 0 or above 1.
    const auto settled = [](float fraction) {
        if (fraction < -tolerance) return 0.0f;
        return fraction > 1 + tolerance ? 1.0f : fraction;
    };
    hypotheses_.push_back({i, settled(lane.lateral(i, hit)), settled(lane.along(i, hit))});
}

// Forgets the old route and plans from this section alone. With 40 m of it left, 60 m more are
// asked for.
void Planner::jump(const Lane& lane, const LanePos& position, Random& random) {
    route_ = {lane.section_of(position)};
    current_ = position;
    extend(lane, horizon - rest_of_section(lane, position), random);
}

// Counts what is left of the position's section and the whole of those after the first: 30 m and
// 50 m make 80, so 20 m are missing. When nothing is missing, extend gets no positive distance and
// adds nothing.
void Planner::post_hook(const Lane& lane, const LanePos& position, Random& random) {
    float ahead = std::max(0.0f, rest_of_section(lane, position));
    for (std::size_t i = 1; i < route_.size(); ++i) ahead += lane.section(route_[i]).length;
    extend(lane, horizon - ahead, random);
}

void Planner::extend(const Lane& lane, float distance, Random& random) {
    if (route_.empty()) return;
    // Whole sections are added, so the route may reach well past the horizon; it falls short where
    // the road ends or the list is full.
    while (distance > 0 && !route_.is_full()) {
        const IndexList& successors = lane.section(route_.back()).next;
        if (successors.empty()) return;

        BoundedList<planner::Candidate, 4> candidates;
        // A sole successor is not weighed: it is taken even if closed, and costs no draw.
        for (std::size_t i = 0; successors.size() > 1 && i < successors.size(); ++i) {
            const float weight = weight_sec(lane, successors[i], random).weight;
            if (weight > 0) candidates.push_back({i, weight});
        }
        std::size_t choice = 0;  // of the candidates
        if (candidates.size() > 1) {
            planner::quicksort(candidates, 0, static_cast<std::ptrdiff_t>(candidates.size()) - 1);
            constexpr float equal = 1e-6f;
            // Counts how many at the top weigh the same, as two forced sections do with 999 each.
            // Only such a tie costs an extra draw; otherwise the heaviest is taken.
            std::uint32_t equals = 1;
            while (equals < candidates.size() &&
                   std::abs(candidates[equals - 1].weight - candidates[equals].weight) <= equal) {
                ++equals;
            }
            if (equals > 1) choice = (equals * (random.next_bits() >> 15)) >> 15;
        }
        // If every successor weighs 0, the first is taken, so that the route goes on. The
        // candidate's own index is needed because sorting has changed their order.
        const Index next = successors[candidates.empty() ? 0 : candidates[choice].successor];
        route_.push_back(next);
        distance -= lane.section(next).length;
    }
}

Planner::SectionWeight Planner::weight_sec(const Lane& lane, Index index, Random& random) const {
    constexpr std::uint32_t may_draw_bonus = 0xFF, forced = 0xFF0000, barred = 0x1000000;
    const Section& section = lane.section(index);
    // Stands before the test for closed sections, so a car that prefers marked nodes takes such a
    // section even when it is closed or barred. The returns up to here make no draw.
    if (prefer_marked_ && has_marked_node(lane, section)) return {sure_weight};
    if (!(section.weight > closed_weight) || section.flags >= barred) return {0};
    if (section.flags & forced) return {sure_weight};

    // 3.5 for a section that starts dead ahead, 1 for one that starts behind the car.
    constexpr float look_ahead = 10;  // m into the section
    const V3 start = lane.start(section.first).position;
    // Aims 10 m into the section, since its start may be right where the car is and give no
    // direction.
    const V3 target = start + direction_or(lane.end(section.first).position - start, {}) * look_ahead;
    // Rounding can take the product just past 1, where acos gives no number; hence the clamp.
    const float facing = std::clamp(dot(unit(heading_), unit(level(target - car_position_))), -1.0f, 1.0f);
    const auto turn = static_cast<float>(std::acos(static_cast<double>(facing)) *
                                         static_cast<double>(std::numbers::inv_pi_v<float>));  // of half a circle
    // A right angle is a turn of 0.5 and gives 2.25.
    float weight = (1 - turn) * 2.5f + 1;

    if ((section.flags & may_draw_bonus) != 0 && (section.chance_low != 0 || section.chance_high != 0)) {
        constexpr float bonus = 0.75f;
        // Skill moves the chance between its two ends: 0.2 and 0.6 at skill 0.5 give 0.4, so a
        // draw up to 0.4 earns the bonus.
        if (!(random.next() > mix(section.chance_low, section.chance_high, skill_))) weight += bonus;
    }
    const float draw = random.next();
    // For a section weight of 2, a draw of 0.5 and a start dead ahead without bonus this is 1 +
    // 3.5 + 1.6 = 6.1.
    return {section.weight * draw + weight + 1.6f, draw};
}

// Weights 2, 5, 3 have the pivot 3: 2 and 5 change places, then the pivot goes between them, which
// gives 5, 3, 2. An empty range, with high below low, is left alone.
void planner::quicksort(std::span<Candidate> list, std::ptrdiff_t low, std::ptrdiff_t high) {
    const auto weight = [&](std::ptrdiff_t i) { return list[static_cast<std::size_t>(i)].weight; };
    const auto swap = [&](std::ptrdiff_t a, std::ptrdiff_t b) {
        std::swap(list[static_cast<std::size_t>(a)], list[static_cast<std::size_t>(b)]);
    };
    while (low < high) {
        const float pivot = weight(high);
        std::ptrdiff_t i = low - 1, j = high;
        while (true) {
            if (i < high) ++i;
            while (i < high && weight(i) > pivot) ++i;
            // Stops at 0, not at `low`. In a later part the element before `low` is an earlier
            // pivot, no smaller than this one, so the scan halts there.
            j = std::max<std::ptrdiff_t>(j - 1, 0);
            while (j >= 1 && pivot > weight(j)) --j;
            if (i >= j) break;
            swap(i, j);
        }
        swap(i, high);
        if (low < i - 1) quicksort(list, low, i - 1);
        // The left part is sorted by the call above, the right one by the next turn of this loop.
        low = i + 1;
    }
}

}  // namespace qv_ai
