/*
 * Enters race results into a profile and derives credits, points, open events and cars from them
 * with the tables of the season. A finished race goes through finish_event, which finds the
 * player's place, has record_result merge it into the best results, and for a championship event
 * also updates the table of all drivers. Each recorded result may open the next episode, and with
 * it new events. Places count from 0 throughout, and a negative place, time or play order means
 * that there is none yet.
 */
#include "qv-career/career.hpp"

#include <algorithm>
#include <limits>
#include <utility>

#include "qv-base/fatal.hpp"
#include "qv-base/text.hpp"

namespace qv_career::career {

using profile::DriverPoints;
using profile::EpisodeProgress;
using profile::EventResult;

static constexpr std::size_t last_event = 5;  // the one that closes an episode
static constexpr std::int32_t podium_places = 3;

static bool is_podium(std::int32_t position) {
    return position >= 0 && position < podium_places;
}

// Sums stay 32-bit numbers, whatever a profile or a season holds.
static std::int32_t wrapping_add(std::int32_t a, std::int32_t b) {
    // Goes through unsigned numbers, because signed overflow is undefined: 2147483647 + 1 becomes
    // -2147483648 here.
    return static_cast<std::int32_t>(static_cast<std::uint32_t>(a) + static_cast<std::uint32_t>(b));
}

static std::int32_t wrapping_subtract(std::int32_t a, std::int32_t b) {
    return static_cast<std::int32_t>(static_cast<std::uint32_t>(a) - static_cast<std::uint32_t>(b));
}

// Places behind the end of the list earn nothing. A negative place must be dealt with by the
// caller, before the cast to an unsigned index.
static std::int32_t reward_of(const std::vector<std::int32_t>& rewards, std::size_t position) {
    return position < rewards.size() ? rewards[position] : 0;
}

// Driver 0 is the player, so the order 3, 0, 1 gives place 1.
std::optional<std::uint32_t> place_of_player(std::span<const std::uint32_t> order) {
    const auto player = std::ranges::find(order, 0u);
    if (player == order.end()) return std::nullopt;
    return static_cast<std::uint32_t>(player - order.begin());
}

float best_time(const Outcome& outcome, std::string_view game_mode) {
    const bool counts = !qv_base::equal_ignoring_case(game_mode, "Elimination") || place_of_player(outcome.order) == 0u;
    return counts ? outcome.time : -1;
}

Career::Career(data::Season season, profile::Profile profile)
    : season_(std::move(season)), profile_(std::move(profile)) {
    // Comes first, because later code indexes the episodes up to episode_count without asking for
    // the size. A short profile is filled up with fresh episodes, a long one is cut.
    profile_.episodes.resize(profile::episode_count);
    assign_play_order();
}

EventState Career::event_state(std::size_t episode, std::size_t event) const {
    const data::Event* details = season_.event(episode, event);
    // The checks on the indexes must precede the access to the progress below; event may be 0 to
    // 5.
    if (!details || episode >= profile_.episodes.size() || event > last_event) return {};
    const EpisodeProgress& progress = profile_.episodes[episode];
    const auto met = [&](const data::UnlockCriterion& criterion) { return is_met(criterion, progress); };
    // The play order is tested before the criteria, since is_met turns it into an index and needs
    // it to be non-negative.
    if (progress.play_order < 0 || !std::ranges::all_of(details->unlock, met)) return {};

    const std::int32_t position = progress.events[event].position;
    if (position < 0) return {.kind = EventState::Open};
    return {EventState::Finished, position};
}

bool Career::is_met(const data::UnlockCriterion& criterion, const EpisodeProgress& episode) const {
    if (criterion.stat) return true;  // no race counts these yet: what asks for them would stay locked for ever
    // Thresholds go by the order in which episodes were opened, not by episode number: the second
    // one opened has play order 1 and needs thresholds[1] credits. Orders behind the end of the
    // list need none.
    const auto order = static_cast<std::size_t>(episode.play_order);
    return order >= season_.thresholds.size() || total_credits() >= season_.thresholds[order];
}

Reward Career::finish_event(std::size_t episode, std::size_t event, const Outcome& outcome) {
    const auto place = place_of_player(outcome.order);
    if (!place) return {};
    const data::Event* details = season_.event(episode, event);
    const float time = best_time(outcome, details ? details->game_mode : "");
    const Reward reward =
        record_result(episode, event, static_cast<std::int32_t>(*place), outcome.score, time, outcome.stats);
    // Asks for the state again, because record_result ignores a locked event without saying so,
    // and such a race must not touch the championship either.
    if (details && details->kind == data::Event::Championship && event_state(episode, event).kind != EventState::Locked)
        record_championship(episode, outcome.order);
    return reward;
}

Reward Career::record_result(std::size_t episode, std::size_t event, std::int32_t position, std::int32_t score,
                             float time, const Outcome::Stats& stats) {
    // Past this line the event exists in the season and both indexes fit the profile; the accesses
    // below rely on it.
    if (event_state(episode, event).kind == EventState::Locked) return {};
    // Taken before the result is entered, since the reward is the difference that the race makes.
    // Repeating an event without a better place therefore earns no credits.
    const std::int32_t credits_before = total_credits();

    EpisodeProgress& progress = profile_.episodes[episode];
    // Statistics add up with every race, whether or not it improves on the best result.
    for (std::size_t i = 0; i < stats.size(); ++i) {
        progress.stats[i] = wrapping_add(progress.stats[i], stats[i]);
        profile_.totals[i] = wrapping_add(profile_.totals[i], stats[i]);
    }
    // Place, time and score are improved independently, so they may stem from different races.
    // With a best place of 4, a race that ends in place 2 stores 2, and a later place 5 leaves it.
    EventResult& best = progress.events[event];
    if (position >= 0 && (best.position < 0 || position < best.position)) best.position = position;
    if (best.time < 0 || (time >= 0 && time < best.time)) best.time = time;
    best.score = std::max(best.score, score);

    const bool is_championship = season_.event(episode, event)->kind == data::Event::Championship;
    const std::int32_t points =
        is_championship ? championship_reward(static_cast<std::size_t>(std::max(position, 0))) : 0;
    // Must follow the update of the best place, since a podium in the last event is what finishes
    // an episode and opens the next.
    assign_play_order();
    return {wrapping_subtract(total_credits(), credits_before), points};
}

bool Career::record_championship(std::size_t episode, std::span<const std::uint32_t> order) {
    const auto place = place_of_player(order);
    if (!place || episode >= profile::episode_count || !is_podium(static_cast<std::int32_t>(*place))) return false;
    const std::int16_t before = profile_.championship[0][episode];
    // Equalling the earlier place changes nothing: after place 1 only place 0 gets past this line.
    if (before >= 0 && std::cmp_greater_equal(*place, before)) return false;

    // The places of all drivers come from this one race, so the rivals' earlier ones are
    // overwritten too. Drivers missing from the order keep what they had, and unknown driver
    // numbers are skipped but still take up a place.
    for (std::size_t position = 0; position < std::min(order.size(), profile::driver_count); ++position)
        if (order[position] < profile::driver_count)
            profile_.championship[order[position]][episode] = static_cast<std::int16_t>(position);

    profile_.leaderboard.clear();
    for (std::size_t driver = 0; driver < profile::driver_count; ++driver)
        profile_.leaderboard.push_back({static_cast<std::int32_t>(driver), driver_points(driver)});
    // Stable, so that drivers with equal points stay in the order of their numbers, the player
    // ahead of the others.
    std::ranges::stable_sort(profile_.leaderboard, std::greater(), &DriverPoints::points);
    return true;
}

bool Career::record_board(std::string_view name, std::uint64_t value) {
    return profile_.records.update(boards, name, value);
}

std::int32_t Career::total_credits() const {
    std::int32_t credits = 0;
    // A season may have fewer episodes than the profile has room for, or more; only those in both
    // count.
    for (std::size_t episode = 0; episode < std::min(season_.episodes.size(), profile::episode_count); ++episode)
        for (std::size_t event = 0; event <= last_event; ++event)
            credits = wrapping_add(credits, event_credits(episode, event));
    return credits;
}

// What the player's best place in an event is worth.
std::int32_t Career::event_credits(std::size_t episode, std::size_t event) const {
    const data::Event* details = season_.event(episode, event);
    const EpisodeProgress& progress = profile_.episodes[episode];
    const std::int32_t position = progress.events[event].position;
    if (!details || progress.play_order < 0 || position < 0) return 0;
    // A championship event pays credits only for places 0 to 2, even if the list of rewards goes
    // further.
    if (details->kind == data::Event::Championship && !is_podium(position)) return 0;
    return reward_of(season_.event_rewards, static_cast<std::size_t>(position));
}

std::int32_t Career::championship_reward(std::size_t position) const {
    return reward_of(season_.championship_rewards, position);
}

// Adds up the points for the driver's stored place in each episode; a negative place means no
// championship result there.
std::int32_t Career::driver_points(std::size_t driver) const {
    std::int32_t points = 0;
    for (const std::int16_t position : qv_base::at(profile_.championship, driver, "driver"))
        if (position >= 0) points = wrapping_add(points, championship_reward(static_cast<std::size_t>(position)));
    return points;
}

std::size_t Career::finished_episodes() const {
    return static_cast<std::size_t>(std::ranges::count_if(profile_.episodes, [](const EpisodeProgress& episode) {
        return is_podium(episode.events[last_event].position);
    }));
}

// Opens at most one episode per call. In a new profile none is open or finished and the largest
// order is -1, so the first episode gets 0; once that is finished, 1 equals 1 and the next gets 1.
void Career::assign_play_order() {
    std::size_t open = 0;
    std::int32_t largest = -1;
    for (const EpisodeProgress& episode : profile_.episodes) {
        open += episode.play_order >= 0;
        largest = std::max(largest, episode.play_order);
    }
    const auto next =
        std::ranges::find_if(profile_.episodes, [](const auto& episode) { return episode.play_order < 0; });
    if (open != finished_episodes() || next == profile_.episodes.end()) return;
    // The cap comes before the addition, so that the largest 32-bit order does not overflow but is
    // given out again.
    next->play_order = std::min(largest, std::numeric_limits<std::int32_t>::max() - 1) + 1;
}

// Lists initial, basic, elite and DLC cars in this order, without removing duplicates. An elite
// car needs its credits, points and finished episodes all at once.
std::vector<std::string> Career::unlocked_cars() const {
    const std::int32_t credits = total_credits(), points = total_points();
    const std::size_t finished = finished_episodes();

    std::vector<std::string> cars = season_.initial_cars;
    for (const data::BasicCar& car : season_.basic_cars)
        if (car.credits <= credits) cars.push_back(car.name);
    for (const data::EliteCar& car : season_.elite_cars)
        if (car.credits <= credits && car.championship_points <= points &&
            std::cmp_less_equal(car.finished_episodes, finished))
            cars.push_back(car.name);
    // DLC cars and the flags of the profile belong together by index; whatever has no counterpart
    // in the other list is left out.
    for (std::size_t i = 0; i < std::min(season_.dlc_cars.size(), profile_.dlc.size()); ++i)
        if (profile_.dlc[i]) cars.push_back(season_.dlc_cars[i]);
    return cars;
}

}  // namespace qv_career::career
