#include "qv-audio/game_audio.hpp"

#include <algorithm>
#include <cmath>

#include "qv-audio/ai_engine.hpp"

namespace qv_audio {

namespace {

// Both the check in use_event_bank and the lookup in sound_impacts use this path; they must agree,
// because the lookup relies on the check.
constexpr std::string_view collision_event = "Collision/Generic/Generic";
constexpr std::string_view scrape_event = "Scrapes/Looping/Sparks";

// What the level and the race may play by its number alone.
constexpr std::string_view cue_events[] = {"Swooshes/Swooshes/OVERHEAD_GANTRY",
                                           "Swooshes/Swooshes/OVERHEAD_LIGHT",
                                           "Swooshes/Swooshes/OVERHEAD_MEDIUM",
                                           "Swooshes/Swooshes/OVERHEAD_HEAVY",
                                           "Swooshes/Swooshes/OVERHEAD_SIGN",
                                           "Menu/Elimination/counter",
                                           "Menu/Elimination/danger",
                                           "Menu/Elimination/eliminated",
                                           "Menu/Elimination/warning_beep1",
                                           "Menu/Elimination/warning_beep2",
                                           "Menu/Elimination/warning_beep3",
                                           "Menu/HUD/FinalLap",
                                           "Menu/HUD/MULTIPLIER_ADD",
                                           "Menu/HUD/MULTIPLIER_LOST",
                                           "Menu/HUD/Nem_Sudden_Death",
                                           "Menu/HUD/POWERBAR_STEP_1",
                                           "Menu/HUD/POWERBAR_STEP_2",
                                           "Menu/HUD/POWERBAR_STEP_3",
                                           "Menu/HUD/POWERBAR_TRIGGER_BIG",
                                           "Menu/HUD/POWERBAR_TRIGGER_SMALL",
                                           "Menu/HUD/SCOREBAR_STEP_1",
                                           "Menu/HUD/SCOREBAR_STEP_2",
                                           "Menu/HUD/SCOREBAR_STEP_3",
                                           "Menu/Loading_loop/BuildUp",
                                           "Menu/Loading_loop/Load_loop",
                                           "Menu/Menu/Donk",
                                           "Menu/Menu/Locked",
                                           "Menu/Menu/Menu_down",
                                           "Menu/Menu/Menu_left",
                                           "Menu/Menu/Menu_right",
                                           "Menu/Menu/Menu_up",
                                           "Menu/Menu/Pause",
                                           "Menu/Menu/PromptBack",
                                           "Menu/Menu/PromptConfirm",
                                           "Menu/Menu/PromptSelect",
                                           "Menu/Menu/ResumeRace",
                                           "Menu/Menu/Select_Muscle",
                                           "Menu/Menu/Static",
                                           "Menu/Menu/Test_tone",
                                           "Menu/Menu/ingame_CarSelect_LR",
                                           "Menu/Menu/score_add",
                                           "Menu/Menu/score_tally"};

}  // namespace

GameAudio::GameAudio(std::uint32_t sample_rate, SoundSet sounds, Music music)
    : mixer_(std::make_shared<SharedMixer>(sample_rate)), sounds_(std::move(sounds)), music_(std::move(music)) {
    // A feed carries only the hash of a path, which cannot be turned back, so the known paths are
    // hashed here. A path left out of the list is never found by sound_event_cues.
    for (const std::string_view path : cue_events) cue_paths_.emplace(feed::name_id(path), path);
    start_loops();
}

// The two flags are worked out here and not at each tick, so the bank should have its projects by
// now. One tarmac event stands for all tyre events.
void GameAudio::use_event_bank(std::optional<EventBank> bank) {
    events_ = std::move(bank);
    has_collision_events_ = events_ && events_->has_event(collision_event);
    has_tyre_events_ = events_ && events_->has_event("Surface/Tarmac/Tyre_Left");
}

void GameAudio::use_grain_engine(GrainEngine engine, std::string_view bank_name) {
    // The mixer's source holds shares of the engine and the grain state and no pointer to this
    // object, so both last as long as the source does. Each call adds another source.
    auto shared = std::make_shared<GrainEngine>(std::move(engine));
    const std::scoped_lock lock(mixer_->mutex);
    mixer_->mixer.add_source([shared, grain = grain_](std::span<float> block) { grain->render(*shared, block); });
    has_grain_engine_ = true;
    sounds_.relabel(Sfx::Engine, BankSample{std::string(bank_name), "granular engine", 0});
}

// The state engine has an effect only together with a grain engine, since steer_engine returns
// before using it otherwise.
void GameAudio::use_state_engine(state::Engine engine) {
    state_engine_ = std::move(engine);
    grain_->use_drives();
}

void GameAudio::use_ai_engines(std::vector<std::string> names) {
    // Running loops still play the old events, so they stop before the paths change. Path i
    // belongs to car i of the feed. An empty list leaves the other cars without engines.
    for (OtherCar& car : other_cars_) stop_loop(car.engine);
    ai_engine_paths_.clear();
    for (const std::string& name : names) ai_engine_paths_.push_back(ai_engine::event_path(name));
}

void GameAudio::set_limiter(LimiterMode mode) {
    const std::scoped_lock lock(mixer_->mutex);
    Mixer& mixer = mixer_->mixer;
    if (mode == LimiterMode::Off) {
        mixer.set_limiter({});
    } else {
        mixer.set_limiter(Limiter(mixer.sample_rate(), mode == LimiterMode::WithDcFilter));
    }
}

void GameAudio::start_loops() {
    const std::scoped_lock lock(mixer_->mutex);
    // Three loops start silent and wait for steer_loops to raise them; the ambience stays at 0.35.
    // A sound without a clip gets no entry, which steer_loops allows for.
    for (const auto& [sfx, gain] :
         {std::pair(Sfx::Engine, 0.0f), {Sfx::Wind, 0.0f}, {Sfx::Skid, 0.0f}, {Sfx::Ambience, 0.35f}})
        if (const Clip* clip = sounds_.first(sfx)) loops_[sfx] = mixer_->mixer.play(*clip, {.gain = gain}, true);
}

void GameAudio::stop_loops() {
    const std::scoped_lock lock(mixer_->mutex);
    for (const auto& [sfx, voice] : loops_) mixer_->mixer.stop(voice);
    // Forgetting the voices keeps steer_loops from setting parameters on stopped ones.
    loops_.clear();
}

// The order matters in two places: steer_engine sets the values from which steer_loops reads
// volume and pitch, and sound_impacts updates the car audio whose scrape is read by scrape.
void GameAudio::update(const Feed& feed) {
    ++tick_;
    steer_engine(feed);
    steer_loops(feed);
    count_down(feed);
    sound_impacts(feed);
    sound_powerplays(feed);
    update_music(feed);
    sound_event_cues(feed);
    scrape(feed);
    squeal(feed);
    sound_other_cars(feed);
}

// ---- The player's car

void GameAudio::steer_engine(const Feed& feed) {
    engine_.set("rpm", feed.rpm);
    engine_.set("load", feed.load);
    if (!has_grain_engine_) return;
    constexpr float lowest = 1000, range = 5000;  // rpm that the recordings cover
    // The range becomes 0 to 1: 3500 rpm gives 0.5, and anything above 6000 stays at 1.
    grain_->set(std::clamp((feed.rpm - lowest) / range, 0.0f, 1.0f), feed.load);
    if (state_engine_) grain_->drive(state_engine_->update(state_input(feed), feed.dt, grain_->rpm()));
}

// The speed loses its sign, so only the reversing flag tells the direction. A camera number that
// is too high becomes the last known camera. Traction moves from the mean load of the two sides
// towards 0.5 as the wheels spin: loads of 0.6 and 0.8 give 0.7 without spin, 0.6 at half spin and
// 0.5 at full spin.
state::Input GameAudio::state_input(const Feed& feed) const {
    constexpr float standing = 5;  // mph
    const float spin = std::clamp(std::max(feed.left.wheel_spin, feed.right.wheel_spin), 0.0f, 1.0f);
    const float mph = std::abs(feed.speed_mph);
    return {.camera = static_cast<state::Camera>(std::min<int>(feed.camera_kind, state::camera_count - 1)),
            .throttle = feed.throttle,
            .brake = feed.brake,
            .steering = feed.steering,
            .speed = mph,
            .slow_wheel = feed.slowest_wheel_mph,
            .fast_wheel = feed.fastest_wheel_mph,
            .wheel_spin = spin,
            .traction = 0.5f * spin + (feed.left.load + feed.right.load) * 0.5f * (1 - spin),
            .reversing = feed.reversing,
            .idling = !feed.countdown && !feed.race_running && !feed.finished && mph < standing};
}

// The substitutes are silent where the game's own sounds play.
void GameAudio::steer_loops(const Feed& feed) {
    const float mph = std::abs(feed.speed_mph);
    // Wind is silent up to 30 mph and full from 130. At 80 mph the power gives about 0.35, and the
    // gain is half of that. The clamp comes first because a negative base with the exponent 1.5
    // would give NaN.
    const auto wind = static_cast<float>(std::pow(std::clamp((mph - 30) / 100, 0.0f, 1.0f), 1.5));
    const float slide = std::clamp((feed.slide - 0.2f) * 2, 0.0f, 1.0f);
    // Slide counts from 0.2 and is full at 0.7. Each wheel on the ground adds a quarter, so a full
    // slide gives 0.6 on four wheels and 0.3 on two.
    const float skid =
        has_tyre_events_ ? 0 : 0.6f * slide * 0.25f * static_cast<float>(std::min<int>(feed.wheels_down, 4));
    const std::pair<Sfx, VoiceParams> loops[] = {
        {Sfx::Engine, {.gain = has_grain_engine_ ? 0 : 0.55f * engine_.volume(), .pitch = engine_.pitch()}},
        {Sfx::Wind, {.gain = 0.5f * wind, .pitch = mph / 250 + 0.8f}},
        {Sfx::Skid, {.gain = skid, .pitch = std::clamp(feed.slide, 0.0f, 1.0f) * 0.3f + 0.85f}}};

    // The parameters are ready before the lock is taken, which keeps the time under it short.
    const std::scoped_lock lock(mixer_->mutex);
    for (const auto& [sfx, params] : loops)
        if (const auto voice = loops_.find(sfx); voice != loops_.end()) mixer_->mixer.set_params(voice->second, params);
}

void GameAudio::sound_impacts(const Feed& feed) {
    // This must run even without collision events, because scrape reads its result later in the
    // tick.
    const std::vector<CarAudio::Hit> hits = car_audio_.update(feed);
    if (has_collision_events_) {
        // The flag is set only when the bank has this event, so neither the bank nor the plan is
        // checked again.
        const auto plan = events_->plan(collision_event);
        for (const CarAudio::Hit& hit : hits) {
            const NamedValue size = plan->value_at("size", hit.size);
            start_event(feed, collision_event, *plan, {&size, 1},
                        {.position = hit.position, .distances = plan->distances}, hit.size);
        }
        return;
    }
    for (const Impact& impact : feed.impacts) {
        // Full gain comes at 15 m/s, and below 2.25 m/s it stays at 0.15 so that light touches are
        // heard. A hit of 6 m/s plays the small sound at 0.4; the large one needs more than 8.
        // Landings go by their kind, whatever their strength.
        const VoiceParams params{.gain = std::clamp(impact.strength / 15, 0.15f, 1.0f), .pan = impact.side};
        if (impact.kind == ImpactKind::Landing) {
            play_sound(Sfx::Landing, params, "landing");
        } else if (impact.strength > 8) {
            play_sound(Sfx::ImpactLarge, params, "impact_large");
        } else {
            play_sound(Sfx::ImpactSmall, params, "impact_small");
        }
    }
}

void GameAudio::scrape(const Feed& feed) {
    if (!events_) return;
    // While the car scrapes, the latest place and intensity are kept, and the fade-out goes on
    // with them once contact ends. Contact during the fade brings the level back to 1 in the same
    // loop, without a new fade-in.
    if (const auto& scraping = car_audio_.scrape()) {
        if (!scrape_) scrape_ = ScrapeSound{};
        scrape_->scrape = *scraping;
        scrape_->level = 1;
    }
    if (!scrape_) return;

    constexpr float ms = 0.001f;
    const auto plan = events_->plan(scrape_event);
    const float fade_in = plan ? static_cast<float>(plan->fade_in) * ms : 0.5f;
    const float fade_out = plan ? static_cast<float>(plan->fade_out) * ms : 0.5f;
    scrape_->elapsed += feed.dt;
    // The level falls evenly: with a fade of 500 ms and ticks of 1/60 s it loses 1/30 each time
    // and ends after about 30 ticks. The floor of one millisecond avoids dividing by zero when the
    // plan has no fade.
    if (!car_audio_.scrape()) scrape_->level -= feed.dt / std::max(fade_out, ms);

    const auto& [intensity, position] = scrape_->scrape;
    const float begun = fade_in > 0 ? std::min(scrape_->elapsed / fade_in, 1.0f) : 1;
    const NamedValue value = plan ? plan->value_at("Scrape", intensity) : NamedValue{};
    drive_loop(feed, scrape_->loop, scrape_event, {&value, 1},
               {.position = position, .gain = begun * std::max(scrape_->level, 0.0f)}, intensity);
    // At zero the loop is stopped and the state dropped, so the next scrape fades in afresh. The
    // references into it taken above must not be used after the reset.
    if (scrape_->level > 0) return;
    stop_loop(scrape_->loop);
    scrape_.reset();
}

void GameAudio::squeal(const Feed& feed) {
    // Both lists are indexed by the value of Surface and must keep its order: Sand is 3 and leads
    // to the sand events. A new surface needs an entry in each.
    constexpr std::string_view left[] = {"", "Surface/Tarmac/Tyre_Left", "Surface/Gravel/Tyre_Left",
                                         "Surface/Sand/Tyre_Left", "Surface/Water/Tyre_Left"};
    constexpr std::string_view right[] = {"", "Surface/Tarmac/Tyre_Right", "Surface/Gravel/Tyre_Right",
                                          "Surface/Sand/Tyre_Right", "Surface/Water/Tyre_Right"};
    const auto drive = [&](std::optional<EventLoop>& loop, const TyreSide& side, std::string_view path) {
        const NamedValue values[] = {{"Peel", side.peel},
                                     {"Skid", side.skid},
                                     {"WheelSpin", side.wheel_spin},
                                     {"Speed", side.car_speed},
                                     {"Lockup", side.lockup}};
        drive_loop(feed, loop, path, values, {.position = feed.car_position}, side.skid);
    };
    drive(left_tyres_, feed.left, left[static_cast<std::size_t>(feed.left.surface)]);
    drive(right_tyres_, feed.right, right[static_cast<std::size_t>(feed.right.surface)]);
}

// ---- The race around it

void GameAudio::count_down(const Feed& feed) {
    // Only a change to a number beeps: 3, 3, 2, none gives two beeps. The empty value is
    // remembered too, so the next countdown is heard even if it starts with the same number.
    if (feed.countdown && feed.countdown != last_count_) play_sound(Sfx::CountBeep, {}, "countdown_beep");
    last_count_ = feed.countdown;
    // Sounds once, at the tick in which the race goes from not running to running.
    if (feed.race_running && !was_running_) play_sound(Sfx::GoBeep, {}, "go_beep");
    was_running_ = feed.race_running;
}

void GameAudio::sound_powerplays(const Feed& feed) {
    for (const Cue& cue : feed.cues) {
        const VoiceParams params = spatialize(feed.camera, {.position = cue.position, .distances = cue.distances}, 0);
        if (const Clip* clip = sounds_.take_powerplay(cue.sound)) {
            // The lock covers only this branch, because play_sound in the other one takes it for
            // itself.
            const std::scoped_lock lock(mixer_->mutex);
            mixer_->mixer.play(*clip, params, false);
            ++plays_["powerplay_cue"];
        } else {
            play_sound(Sfx::Blast, params, "powerplay_cue_stand_in");
        }
    }
}

void GameAudio::update_music(const Feed& feed) {
    // The music works on the mixer directly, so the lock is held for its whole update.
    const std::scoped_lock lock(mixer_->mutex);
    music_.update(mixer_->mixer, feed);
}

void GameAudio::sound_event_cues(const Feed& feed) {
    for (const EventCue& cue : feed.event_cues) {
        const auto path = cue_paths_.find(cue.event);
        if (path == cue_paths_.end()) continue;
        // Distances whose greatest is not above 0 count as not given.
        const auto distances = cue.distances.greatest > 0 ? std::optional(cue.distances) : std::nullopt;
        play_event(feed, path->second, cue.value, cue.volume, cue.position, distances);
    }
}

void GameAudio::sound_other_cars(const Feed& feed) {
    // Cars beyond the new count have their loops stopped before resize drops the entries through
    // which they are reached.
    for (std::size_t i = feed.ai_cars.size(); i < other_cars_.size(); ++i) {
        stop_loop(other_cars_[i].roll);
        stop_loop(other_cars_[i].engine);
    }
    other_cars_.resize(feed.ai_cars.size());

    const bool use_law = !ai_engine_paths_.empty();
    for (std::size_t i = 0; i < other_cars_.size(); ++i) {
        const AiCarState& car = feed.ai_cars[i];
        OtherCar& sound = other_cars_[i];
        const std::string_view crash =
            car.taken_down ? "GenericPowerPlays/AI_CAR/CRASH_TAKEDOWN" : "GenericPowerPlays/AI_CAR/CRASH";
        const std::string_view roll =
            car.taken_down ? "GenericPowerPlays/AI_CAR/ROLL_TAKEDOWN" : "GenericPowerPlays/AI_CAR/ROLL";
        // The crash sounds only when a car tips over, not while it lies there. The state is noted
        // below even without a bank, so a bank that comes later does not set off old crashes.
        if (car.tilted && !sound.lay_tilted && events_) {
            const auto plan = events_->plan(crash);
            if (plan) play_event(feed, crash, 0, 1, car.position, plan->distances, use_law);
        }
        sound.lay_tilted = car.tilted;
        const NamedValue roll_speed{"rollspeed", car.speed_sum * 0.5f};
        drive_loop(feed, sound.roll, car.tilted ? roll : "", {&roll_speed, 1},
                   {.position = car.position, .use_law = use_law}, car.speed_sum);

        // Cars beyond the list of paths have no engine sound, but their crash and roll were
        // handled above.
        if (i >= ai_engine_paths_.size()) continue;
        // The engine is at full loudness from 25 mph, and 10 mph gives 0.4. A tilted car aims for
        // silence.
        const float loudness = car.tilted ? 0 : std::clamp(car.mph * 0.04f, 0.0f, 1.0f);
        // The gain closes part of the gap each tick, a fifteenth at 1/60 s: from 0 towards 1 it
        // goes to 0.067, then 0.129. So an engine fades when its car tips over and does not cut
        // off. Ticks of more than a quarter second would overshoot.
        sound.engine_gain += (loudness - sound.engine_gain) * feed.dt * 4;
        drive_loop(feed, sound.engine, ai_engine_paths_[i], {},
                   {.position = car.position, .gain = sound.engine_gain, .use_law = true}, car.mph);
    }
}

// A sound without a clip is neither played nor counted. Callers must not hold the mixer's lock,
// which is taken here.
void GameAudio::play_sound(Sfx sfx, const VoiceParams& params, std::string_view label) {
    const Clip* clip = sounds_.take(sfx);
    if (!clip) return;
    const std::scoped_lock lock(mixer_->mutex);
    mixer_->mixer.play(*clip, params, false);
    ++plays_[std::string(label)];
}

}  // namespace qv_audio
