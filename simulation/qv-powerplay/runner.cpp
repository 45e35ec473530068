#include "qv-powerplay/runner.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "qv-base/numbers.hpp"

namespace qv_powerplay {

namespace {

constexpr float smallest_stretch = std::numeric_limits<float>::min();

// How many timelines may start one another in one tick. A timeline that starts itself would never end.
constexpr int most_generations = 8;

// How many timelines of one power play may play at once. One that starts itself several times would fill the memory.
constexpr std::size_t most_players = 1000;

// What an event does to the models that it names.
std::optional<bool> shows_models(std::string_view event_type) {
    if (event_type == "ShowPostTimelineModels" || event_type == "ShowStandardTimelineModels") return true;
    if (event_type == "HidePreTimelineModels" || event_type == "HideStandardTimelineModels") return false;
    return std::nullopt;
}

}  // namespace

std::optional<std::size_t> Runner::start(std::size_t definition, std::span<const std::uint32_t> timeline_ids) {
    if (definition >= library_->definitions.size()) return std::nullopt;
    Instance instance = {.definition = definition};
    const Affine place = Affine::from(library_->definitions[definition].world);
    for (const auto* use : library_->uses(definition, timeline_ids)) {
        const auto timeline = library_->timeline_for(use->name);
        if (!timeline) continue;
        add_player(instance.players, new_player(*timeline, place.after(Affine::from(use->transform)), 1));
    }
    instances_.push_back(std::move(instance));
    return instances_.size() - 1;
}

Runner::Player Runner::new_player(std::size_t timeline, const Affine& transform, double speed) {
    return {.timeline = timeline,
            .transform = transform,
            .start = now(),
            .speed = speed,
            .effects = std::vector<EffectState>(library_->timelines[timeline].effects.size()),
            .serial = next_serial_++};
}

// It gets the first number that no other one with the same timeline has: what starts anew has that of what it replaces.
void Runner::add_player(std::vector<Player>& players, Player next) {
    std::vector<bool> taken(players.size() + 1);
    for (const Player& other : players) {
        const bool is_same = other.timeline == next.timeline && !other.is_replaced;
        if (is_same && other.copy < taken.size()) taken[other.copy] = true;
    }
    next.copy = static_cast<std::size_t>(std::ranges::find(taken, false) - taken.begin());
    players.push_back(std::move(next));
}

Runner::Tick Runner::tick() {
    ++ticks_;
    Tick tick;
    for (std::size_t i = 0; i < instances_.size(); ++i) {
        std::vector<Player>& players = instances_[i].players;
        // Those that are started meanwhile stand behind the others and have their turn, too.
        for (std::size_t player = 0; player < players.size(); ++player) advance(i, player, tick);
        std::erase_if(players, [&](const Player& player) { return player.is_replaced || has_finished(player); });
        for (Player& player : players) player.generation = 0;
    }
    show_and_hide(tick);
    return tick;
}

void Runner::advance(std::size_t instance, std::size_t number, Tick& tick) {
    std::vector<Player>& players = instances_[instance].players;
    Player& player = players[number];
    if (player.is_replaced) return;
    const Timeline& timeline = library_->timelines[player.timeline];

    auto time = static_cast<float>((now() - player.start) / player.speed);
    if (timeline.looping && timeline.total_time > 0) {
        const auto round = qv_base::to_int<std::uint64_t>(std::floor(time / timeline.total_time));
        if (round != player.round) std::ranges::fill(player.effects, EffectState{});
        time -= timeline.total_time * static_cast<float>(round);
        player.round = round;
    }

    std::vector<Player> started;
    for (std::size_t i = 0; i < timeline.effects.size(); ++i) {
        const Effect& effect = timeline.effects[i];
        EffectState& state = player.effects[i];
        const EffectId id = {player.timeline, instance, i};
        if (state.phase == EffectState::Done || time < effect.start) continue;

        const bool is_over = !(time < effect.end);
        if (state.phase == EffectState::Waiting) {
            const bool tells = !effect.events.empty();  // that happens at one moment
            const bool happens = tells || !is_over;     // else its time fell between two ticks
            // A fire would never go out. One that has no time of its own would not even be seen if it ended.
            const bool lasts = !tells || (effect.type == EffectType::particles && !is_over);
            if (happens) activate(id, player, tick, started);
            state.phase = happens && lasts ? EffectState::Active : EffectState::Done;
            if (state.phase == EffectState::Done) continue;
        }
        const bool is_model = effect.type == EffectType::model;
        const bool stays = is_model && effect.is_of_after;  // what a power play leaves behind
        if (is_over && !stays) {
            state.phase = EffectState::Done;
            tick.events.push_back({.kind = Event::Kind::End, .id = id, .copy = player.copy});
        } else if (is_model) {
            tick.pieces.push_back(piece_of(id, player, time, state));
        }
    }

    for (const Player& next : started) replace_earlier(players, next);
    for (Player& next : started) add_player(players, std::move(next));
}

// In each round a looping timeline starts its effects anew. Those that loop as well would pile up: a new one takes the
// place of the one before, and of all that it has started.
void Runner::replace_earlier(std::vector<Player>& players, const Player& next) const {
    const auto earlier = std::ranges::find_if(players, [&](const Player& other) {
        return other.starter == next.starter && !other.is_replaced && library_->timelines[other.timeline].looping;
    });
    if (earlier == players.end()) return;
    earlier->is_replaced = true;
    for (auto other = earlier + 1; other != players.end(); ++other) {
        other->is_replaced |= std::any_of(earlier, other, [&](const Player& starter) {
            return starter.is_replaced && other->starter && other->starter->first == starter.serial;
        });
    }
}

void Runner::activate(const EffectId& id, const Player& player, Tick& tick, std::vector<Player>& started) {
    const Effect& effect = library_->timelines[id.timeline].effects[id.effect];
    const Affine place = player.transform.after(effect.transform);
    tick.events.push_back({.kind = Event::Kind::Start, .id = id, .transform = place, .copy = player.copy});
    for (const TimelineEvent& event : effect.events) tick.events.push_back({Event::Kind::Told, id, {}, &event});
    if (!effect.timeline || player.generation == most_generations) return;
    if (instances_[id.instance].players.size() + started.size() >= most_players) return;
    Player& next = started.emplace_back(
        new_player(*effect.timeline, place, static_cast<double>(std::max(effect.stretch, smallest_stretch))));
    next.starter = {player.serial, id.effect};
    next.generation = player.generation + 1;
}

Piece Runner::piece_of(const EffectId& id, const Player& player, float time, EffectState& state) const {
    static const auto without_bones = std::make_shared<const Pose>();
    const Effect& effect = library_->timelines[id.timeline].effects[id.effect];
    Piece piece = {.id = id,
                   .effect = &effect,
                   .transform = player.transform.after(effect.transform),
                   .time = (time - effect.start) / std::max(effect.stretch, smallest_stretch),
                   .pose = state.final_pose ? state.final_pose : without_bones};
    if (state.final_pose || !effect.system) return piece;
    piece.pose = std::make_shared<const Pose>(library_->pose_at(*effect.system, piece.time, effect.model_offset));
    const auto& spline = library_->motions[*effect.system]->spline;
    if (!spline || piece.time >= spline->duration) state.final_pose = piece.pose;
    return piece;
}

bool Runner::has_finished(const Player& player) const {
    const auto is_done = [](const EffectState& state) { return state.phase == EffectState::Done; };
    return !library_->timelines[player.timeline].looping && std::ranges::all_of(player.effects, is_done);
}

// The last event that names a model counts. What a power play leaves behind is hidden until one shows it.
void Runner::show_and_hide(Tick& tick) {
    for (const Event& event : tick.events) {
        const auto shows = event.told ? shows_models(event.told->type) : std::nullopt;
        if (!shows) continue;
        for (const auto& [name, value] : event.told->params) {
            if (name.starts_with("Model")) instances_[event.id.instance].shown[value] = *shows;
        }
    }
    for (Piece& piece : tick.pieces) {
        const auto& shown = instances_[piece.id.instance].shown;
        const auto entry = shown.find(piece.effect->event_name);
        piece.visible = entry != shown.end() ? entry->second : !piece.effect->is_of_after;
    }
}

}  // namespace qv_powerplay
