/*
 * Runs an elimination race tick by tick. Each update() moves the clock, turns the racers' progress
 * into stats, ranks them, hands the positions to the elimination rules and last marks who has
 * finished. The vectors by racer share one index and one size, which the elimination's racers set
 * at the start. The queries read what the last update() left behind.
 */
#include "qv-modes/session.hpp"

#include <algorithm>
#include <utility>

#include "qv-base/fatal.hpp"

namespace qv_modes::session {

std::optional<Session> Session::create(const setup::Setup& setup, std::size_t racer_count) {
    if (racer_count < 2) return std::nullopt;  // won before it begins
    std::optional<setup::Rules> rules = setup::Rules::from_setup(setup);
    if (!rules || rules->kind != setup::Kind::Elimination) return std::nullopt;
    elimination::Config config = elimination::Config::from_setup(setup);
    if (!config.enabled || !config.disabled_kinds.empty()) return std::nullopt;
    return Session(std::move(*rules), elimination::Elimination(std::move(config), racer_count));
}

// The vectors take their size from elimination_, so the class has to declare it before them:
// members are built in that order.
Session::Session(setup::Rules rules, elimination::Elimination elimination)
    : rules_(std::move(rules)),
      elimination_(std::move(elimination)),
      stats_(elimination_.racers.size()),
      finishes_(elimination_.racers.size()),
      positions_(elimination_.racers.size()) {}

void Session::update(float dt, std::span<const float> progress) {
    if (progress.size() != stats_.size()) qv_base::fatal("an elimination race needs the progress of every racer");
    clock_ += dt;
    measure(progress);
    for (std::size_t i = 0; i < positions_.size(); ++i) positions_[i] = rank::rank_of(rules_.ranking, stats_, i);
    // The positions come from stats measured before this call, so a racer who goes out now is
    // marked as eliminated in them from the next tick on.
    elimination_.update(dt, clock_, positions_, eliminated_);
    finish_racers();
}

void Session::measure(std::span<const float> progress) {
    for (std::size_t i = 0; i < stats_.size(); ++i) {
        stats_[i].eliminated = elimination_.racers[i].eliminated;
        // Who is out keeps the progress measured in the tick of going out.
        if (!stats_[i].eliminated) stats_[i].progress = progress[i];
        stats_[i].time = finishes_[i].finished ? finishes_[i].time : clock_;
    }
}

void Session::finish_racers() {
    const bool ends_by_both = rules_.end_on_elimination && rules_.end_on_last_players;
    // Without both end conditions nothing else would ever end the race of the last one left.
    const bool one_is_left = !ends_by_both && elimination_.alive() <= 1;

    std::size_t racing = static_cast<std::size_t>(std::ranges::count(finishes_, false, &Finish::finished));
    // `racing` falls within the loop, so the index matters. With two racers, both end conditions
    // and players_to_end 1: if racer 0 goes out, racer 1 finishes in the same tick; if racer 1
    // goes out, racer 0 was already passed over with two racing and finishes one tick later.
    for (std::size_t i = 0; i < finishes_.size(); ++i) {
        if (finishes_[i].finished) continue;
        const bool last_players = rules_.end_on_last_players && rules_.players_to_end >= racing;
        const bool is_out = rules_.end_on_elimination && elimination_.racers[i].eliminated;
        if (!last_players && !is_out && !one_is_left) continue;
        finishes_[i] = {true, clock_};
        --racing;
    }
}

sound::Cue Session::cue(std::size_t racer) const {
    return qv_base::at(elimination_.racers, racer, "racer").cue();
}

float Session::time_left(std::size_t racer) const {
    return qv_base::at(elimination_.racers, racer, "racer").left;
}

std::vector<std::uint32_t> Session::order() const {
    return rank::order(rules_.ranking, stats_);
}

Session::Finish Session::finish_time(std::size_t racer) const {
    return qv_base::at(finishes_, racer, "racer");
}

bool Session::over() const {
    return std::ranges::all_of(finishes_, &Finish::finished);
}

qv_career::career::Outcome Session::outcome() const {
    const bool player_finished = !finishes_.empty() && finishes_[0].finished;
    return {.order = order(), .time = player_finished ? finishes_[0].time : clock_, .score = -1};
}

}  // namespace qv_modes::session
