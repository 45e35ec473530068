/*
 * Computes the demo game's sound effects from sine waves and filtered noise, and puts them into
 * the game's files with the events that play them. The formulas at the top turn a few sizes,
 * pitches and a seed into a sound; the functions below gather such sounds in banks and describe
 * events on them. An event names its sound by its place in the bank, so the order of a bank and
 * the numbers in its events must change together.
 */
#include "make-demo-game/content/sounds.hpp"

#include <cmath>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/town.hpp"
#include "make-demo-game/content/track.hpp"
#include "writers/functions.hpp"
#include "writers/sound_bank.hpp"
#include "writers/xml.hpp"

// What a race sounds like, beside engines and music.
namespace demo {

namespace {

using namespace sounds;

// Sheet metal that is hit: a thud, a crunch, and a few notes that ring after it. `size` goes from 0 to 1.
Sound impact(const std::string& name, float size, std::uint32_t seed) {
    // A hit of size 0.1 lasts 0.31 s, one of size 1 lasts 0.85 s. The seed also moves the pitch in
    // five steps from 1 to 1.28, so five seeds in a row differ in pitch as well as in noise.
    const float length = 0.25f + 0.6f * size, pitch = 1 + 0.07f * static_cast<float>(seed % 5);
    return single(
        name, length, 0.4f + 0.35f * size,
        [=, noise = Noise{seed}, crunch = Filter(), rattle = Filter()](float t) mutable {
            // One noise value feeds both filters. The decay is tied to the length: by the end even
            // `shake` has shrunk to exp(-6), about 0.0025, so the noise does not break off with a
            // click.
            const float hiss = noise.next(), decay = 6 / length;
            // The term with exp(-20 * t) adds 60 Hz at first and soon nothing: a hit of size 1
            // drops from 135 Hz to 75 Hz.
            const float thud = sine((50 + 25 * size) * t + 3 * (1 - exp(-20 * t))) * exp(-decay * 1.5f * t);
            const float body = crunch.band(hiss, (500 + 900 * exp(-12 * t)) * pitch, 0.8f) * exp(-decay * 1.2f * t);
            const float shake = rattle.band(hiss, 2600 * pitch, 2) * exp(-decay * t) * (0.6f + 0.4f * sine(31 * t));
            float ringing = 0;
            constexpr float notes[] = {412, 677, 1130, 1741};
            // High notes die sooner: 412 fades at 13.4 per second, 1741 at 24.5.
            for (const float note : notes) ringing += sine(note * pitch * t) * exp(-t * (10 + note / 120));
            // Small loudspeakers have no thud: the crunch alone must tell of a crash, through the noise of an
            // engine. It is driven hard, which makes it louder at the same peak.
            const float sum = (0.25f + 0.25f * size) * thud + 5 * body + 3 * shake + 0.08f * ringing;
            // A sum of 0.3 gives 0.5 and a sum of 3 gives 0.91, so quiet parts are lifted towards
            // the loud ones and the result stays below 1.
            return sum / (0.3f + std::abs(sum));
        });
}

// Rubber that slides: three narrow bands that waver a little, over a hiss.
Sound squeal(const std::string& name, float hz, float hiss_share, std::uint32_t seed) {
    return loop(name, 1.6f, 0.3f,
                [=, noise = Noise{seed}, a = Filter(), b = Filter(), c = Filter(), air = Filter()](float t) mutable {
                    // The two slow waves move all three bands together by at most 3.2 percent: 690
                    // Hz wanders between about 668 and 712 Hz.
                    const float in = noise.next(), waver = 1 + 0.02f * sine(5.1f * t) + 0.012f * sine(8.3f * t);
                    return a.band(in, hz * waver, 18) + 0.6f * b.band(in, 1.52f * hz * waver, 20) +
                           0.3f * c.band(in, 2.9f * hz * waver, 16) + hiss_share * air.band(in, 2200, 0.6f);
                });
}

// Loose ground or water under the tyres.
Sound rush(const std::string& name, float hz, float grain, std::uint32_t seed) {
    return loop(name, 1.6f, 0.35f,
                [=, noise = Noise{seed}, body = Filter(), stones = Filter(), gate = Filter()](float) mutable {
                    // Two noise values are drawn for a sample, so the hits do not follow the hiss
                    // that they let through. The second is slowed to 60 Hz and its negative half
                    // cut to 0, which leaves irregular bursts with gaps between them.
                    const float in = noise.next(), hits = std::max(gate.low(noise.next(), 60), 0.0f) * 6;
                    return body.band(in, hz, 0.5f) + grain * hits * stones.band(in, 3 * hz, 1.5f);
                });
}

// Air that rushes past: a band of noise that swells and fades while it falls from 1.5 times `hz`
// to half of it.
Sound whoosh(const std::string& name, float seconds, float hz, std::uint32_t seed) {
    return single(name, seconds, 0.4f, [=, noise = Noise{seed}, band = Filter()](float t) mutable {
        // The square root puts the top of the swell at a quarter of the time, where sqrt(0.25) / 2
        // is a quarter turn and the sine is 1. A sound of 0.8 s is loudest at 0.2 s and has 0.6 s
        // left to fade.
        const float way = t / seconds, swell = pow(sine(std::sqrt(way) / 2), 2.0f);
        return swell * band.band(noise.next(), hz * (1.5f - way), 1.2f);
    });
}

// An explosion in three parts that die at their own pace: a boom that sinks from 60.5 Hz to 38 Hz,
// burning noise that grows duller, and a short sharp hiss at the start.
Sound blast(const std::string& name, float seconds, std::uint32_t seed) {
    return single(name, seconds, 0.7f, [=, noise = Noise{seed}, fire = Filter(), air = Filter()](float t) mutable {
        const float in = noise.next(), decay = 4 / seconds;
        const float boom = sine(38 * t + 2.5f * (1 - exp(-9 * t))) * exp(-decay * t);
        return boom + 2 * fire.low(in, 180 + 2500 * exp(-5 * t)) * exp(-decay * 1.2f * t) +
               0.4f * air.band(in, 3500, 0.7f) * exp(-14 * t);
    });
}

Sound grinding(const std::string& name, std::uint32_t seed) {
    return loop(name, 2, 0.35f,
                [=, noise = Noise{seed}, steel = Filter(), edge = Filter(), rough = Filter()](float t) mutable {
                    // The second noise value, slowed to 22 Hz, shakes the loudness irregularly
                    // around 0.7.
                    const float in = noise.next(), grip = 0.7f + 4 * rough.low(noise.next(), 22);
                    return grip * (steel.band(in, 1350 + 90 * sine(2.5f * t), 5) + 0.7f * edge.band(in, 3900, 2.5f));
                });
}

Sound tumbling(const std::string& name, std::uint32_t seed) {
    return loop(name, 2.4f, 0.4f, [=, noise = Noise{seed}, body = Filter(), sheet = Filter()](float t) mutable {
        // The fourth power turns an even wave into short thumps: halfway up, 0.5 becomes 0.06. At
        // 2.5 a second six of them fit into 2.4 s, so the rhythm carries on over the seam of the
        // loop.
        const float in = noise.next(), roll = pow(0.5f + 0.5f * sine(2.5f * t), 4.0f);
        return (0.15f + roll) * (2 * body.low(in, 220) + 0.5f * sheet.band(in, 900, 1.5f));
    });
}

// Variants of one hit, with names that count from 1. Variant i gets `seed + i`, so the seeds of
// two kinds must lie at least `count` apart, or both would share some noise.
std::vector<Sound> impacts(const std::string& name, float size, std::uint32_t seed, int count) {
    std::vector<Sound> sounds;
    for (int i = 1; i <= count; ++i) sounds.push_back(impact(name + std::to_string(i), size, seed + i));
    return sounds;
}

// Appends to its own copy of the first list. `more` begins at the place where the first list
// ended, and callers count on that.
std::vector<Sound> together(std::vector<Sound> sounds, const std::vector<Sound>& more) {
    sounds.insert(sounds.end(), more.begin(), more.end());
    return sounds;
}

// One of several sounds of a bank, by chance.
SoundChoice one_of(const std::string& name, const std::string& bank, const std::vector<Sound>& sounds,
                   std::uint32_t first, std::uint32_t count) {
    // The range must lie within `sounds`. A wave carries both the name and the place of its sound,
    // so `sounds` has to be the very list that is written as the bank.
    SoundChoice choice{name, {}};
    for (std::uint32_t i = first; i < first + count; ++i) choice.waves.push_back({bank, sounds[i].name, i});
    return choice;
}

// A loop that is heard from `from` to the end of its parameter's range, and reaches its full volume within `fade`.
EventLayer rising(std::uint16_t parameter, std::uint16_t choice, float volume, float from, float fade) {
    // Places are shares of the parameter's range: 0.03 of a speed from 0 to 150 is 4.5. Nothing is
    // placed below `from`, which keeps the loop silent there.
    return {
        .parameter = parameter,
        .sounds = {
            {.choice = choice, .volume = volume, .loops = true, .start = from, .length = 1 - from, .fade_in = fade}}};
}

void add_collisions(Game& game) {
    // Places 0 to 2 are the small hits and 3 to 5 the large ones, as `one_of` takes them below.
    const auto bank = together(impacts("small", 0.1f, 10, 3), impacts("large", 1, 20, 3));
    EventProject project{
        .name = "Collision",
        .folders = {},
        .choices = {one_of("small", "collision", bank, 0, 3), one_of("large", "collision", bank, 3, 3)}};
    // Six sounds take the choices 0 to 5. With more sounds in the bank these two numbers must grow
    // as well.
    constexpr std::uint16_t small = 6, large = 7;  // behind the sounds' own choices
    // The large hit comes in at 0.3 of the range, before the 0.7 of the small one have run out, so
    // hits of middling size blend both.
    const SoundEvent hit = {
        .name = "Generic",
        .layers = {{.parameter = 0,
                    .sounds = {{.choice = small, .volume = 0.8f, .length = 0.7f, .fade_in = 0.2f, .fade_out = 0.3f},
                               {.choice = large, .volume = 0.9f, .start = 0.3f, .length = 0.7f, .fade_in = 0.5f}}}},
        .parameters = {{"size"}},
    };
    project.folders = {{.name = "Generic", .events = {hit}}};
    add_project(game, "collision/collision", project, bank);
    // The seeds are those of the bank above, so the first three of each kind are the same hits
    // again, under other names.
    std::vector<Sound> debug = together(impacts("small", 0.1f, 10, 5), impacts("large", 1, 20, 5));
    for (Sound& sound : debug) sound.name += ".wav";  // the engine asks for them in this way
    game.files["data/audio/release/debug_collision.fsb"] = sound_bank::write(debug);

    const std::vector<Sound> glass = {
        single("glass", 0.7f, 0.3f, [noise = Noise{31}, band = Filter()](float t) mutable {
            float ringing = 0;
            for (const float note : {2210, 3170, 4480, 5930}) ringing += sine(note * t) * exp(-t * note / 250);
            return ringing + 2 * band.band(noise.next(), 6000, 1) * exp(-9 * t);
        })};
    add_project(
        game, "collision/collisioneffects",
        {.name = "CollisionEffects", .folders = {{.name = "Glass", .events = {simple("Break", 0)}}}, .choices = {}},
        glass);

    const SoundEvent sparks = {
        .name = "Sparks", .layers = {rising(0, 0, 0.8f, 0.02f, 0.6f)}, .parameters = {{"Scrape"}}};
    add_project(game, "scrapes/scrapes",
                {.name = "Scrapes", .folders = {{.name = "Looping", .events = {sparks}}}, .choices = {}},
                {grinding("sparks", 41)});
}

// The race plays these events all the time, so what they are silent at matters as much as what they sound like. On an
// ordinary lap "Skid" stays below 0.2 and "WheelSpin" reaches 0.5 on every straight.
void add_tyres(Game& game) {
    // The events below use these places: 0 and 1 for the two sides on tarmac, 2 for spin, 3 to 5
    // for loose ground and water. The sides differ in pitch and seed, so together they do not melt
    // into one tone.
    const std::vector<Sound> bank = {squeal("tarmac_left", 690, 0.15f, 51), squeal("tarmac_right", 735, 0.15f, 52),
                                     squeal("spin", 520, 0.3f, 53),         rush("gravel", 600, 1, 54),
                                     rush("sand", 350, 0.2f, 55),           rush("water", 1100, 0.5f, 56)};
    // These numbers are places in `parameters`, so both lists must keep the same order. "Peel"
    // comes last and drives no layer here.
    enum Parameter : std::uint16_t { skid, wheel_spin, lockup, speed };
    const std::vector<EventParameter> parameters = {{"Skid"}, {"WheelSpin"}, {"Lockup"}, {"Speed", 0, 150}, {"Peel"}};
    const auto sides = [&](const std::string& ground, std::array<std::vector<EventLayer>, 2> layers) {
        return EventFolder{.name = ground,
                           .events = {{.name = "Tyre_Left", .layers = layers[0], .parameters = parameters},
                                      {.name = "Tyre_Right", .layers = layers[1], .parameters = parameters}}};
    };
    // Wheel spin starts at 0.6, above the 0.5 of ordinary straights. Skid starts at 0.04 but fades
    // in over 0.3, so values below 0.2 stay short of full volume.
    const auto tarmac = [&](std::uint16_t side) {
        return std::vector{rising(skid, side, 0.6f, 0.04f, 0.3f), rising(wheel_spin, 2, 0.5f, 0.6f, 0.4f),
                           rising(lockup, side, 0.4f, 0.5f, 0.5f)};
    };
    // Here the speed alone makes noise, from 4.5 on, without any skid. Both sides get the same
    // layers.
    const auto loose = [&](std::uint16_t sound) {
        const std::vector layers{rising(speed, sound, 0.5f, 0.03f, 0.5f), rising(wheel_spin, sound, 0.3f, 0.6f, 0.4f)};
        return std::array{layers, layers};
    };
    add_project(game, "surface/surface",
                {.name = "Surface",
                 .folders = {sides("Tarmac", {tarmac(0), tarmac(1)}), sides("Gravel", loose(3)),
                             sides("Sand", loose(4)), sides("Water", loose(5))},
                 .choices = {}},
                bank);

    // The same numbers as `tarmac_left`, and so the same sound under another name.
    std::vector<Sound> debug = {squeal("DryTarmac_Skid1", 690, 0.15f, 51)};
    for (int i = 1; i <= 3; ++i) debug.push_back(impact("ONE_SHOT_" + std::to_string(i), 0.3f, 60 + i));
    game.files["data/audio/release/debug_surface.fsb"] = sound_bank::write(debug);
}

void add_wrecks(Game& game) {
    // The events take these by place: 0 and 1 for the crashes, 2 for both rolls.
    const std::vector<Sound> bank = {impact("crash", 0.9f, 71), impact("takedown", 1, 72), tumbling("roll", 73)};
    const std::vector<std::pair<std::string, float>> law = {{"InnerRadius", 10}, {"OuterRadius", 150}};
    const auto crash = [&](const std::string& name, std::uint16_t sound) {
        SoundEvent event = simple(name, sound);
        event.properties = law;
        return event;
    };
    // The loop starts at 0.03 of the range, which is a `rollspeed` of 0.9; a car that lies still
    // is silent.
    const auto roll = [&](const std::string& name, float volume) {
        return SoundEvent{.name = name,
                          .layers = {rising(0, 2, volume, 0.03f, 0.4f)},
                          .parameters = {{"rollspeed", 0, 30}},
                          .properties = law};
    };
    add_project(game, "genericpowerplays/genericpowerplays",
                {.name = "GenericPowerPlays",
                 .folders = {{.name = "AI_CAR",
                              .events = {crash("CRASH", 0), crash("CRASH_TAKEDOWN", 1), roll("ROLL", 0.7f),
                                         roll("ROLL_TAKEDOWN", 0.9f)}}},
                 .choices = {}},
                bank);
    const Sound rumble = single("rumble", 1.5f, 0.5f, [](float t) { return sine(32 * t) * exp(-2.5f * t); });
    add_project(game, "genericpowerplays/generic_lfe",
                {.name = "Generic_LFE", .folders = {{.name = "LFE", .events = {simple("Rumble", 0)}}}, .choices = {}},
                {rumble});
    const Sound brake = single("brake", 1.6f, 0.5f, [noise = Noise{75}, steel = Filter()](float t) mutable {
        return steel.band(noise.next(), 2300 - 500 * t, 9) * exp(-1.2f * t);
    });
    add_project_file(game, "powerplays/powerplays",
                     {.name = "PowerPlays",
                      .folders = {{.name = "Explosions", .events = {simple("GAS_TANK", 0)}},
                                  {.name = "Crane", .events = {simple("BRAKE", 1), simple("LANDING", 2)}}},
                      .choices = {}},
                     {blast("tank", 2.2f, 74), brake, impact("container", 1, 76)});
}

// What the car drives under sends its own wind back. A slow car makes none, at which the parameter is 0.
void add_swooshes(Game& game) {
    // The heavier the thing overhead, the longer and lower its sound: 0.8 s around 450 Hz at one
    // end, 0.35 s around 1200 Hz at the other.
    const std::pair<const char*, Sound> overhead[] = {{"OVERHEAD_GANTRY", whoosh("gantry", 0.55f, 700, 81)},
                                                      {"OVERHEAD_LIGHT", whoosh("light", 0.35f, 1200, 82)},
                                                      {"OVERHEAD_MEDIUM", whoosh("medium", 0.5f, 800, 83)},
                                                      {"OVERHEAD_HEAVY", whoosh("heavy", 0.8f, 450, 84)},
                                                      {"OVERHEAD_SIGN", whoosh("sign", 0.4f, 1000, 85)}};
    std::vector<Sound> bank;
    EventFolder events{.name = "Swooshes", .events = {}};
    for (const auto& [name, sound] : overhead) {
        // `bank.size()` is read before the sound is added, so the first event gets 0, the place
        // that its sound then takes. Adding the sound first would point the events one place too
        // far.
        events.events.push_back({.name = name,
                                 .layers = {{.parameter = 0,
                                             .sounds = {{.choice = static_cast<std::uint16_t>(bank.size()),
                                                         .length = 1,
                                                         .fade_in = 0.5f}}}},
                                 .parameters = {{"speed"}}});
        bank.push_back(sound);
    }
    add_project(game, "swooshes/swooshes", {.name = "Swooshes", .folders = {events}, .choices = {}}, bank);

    // The gate over the start line. Its box is given by three edges and its middle.
    const Point middle = near_start(0, 0) + Point{0, 7, 0};
    // The difference of two points drops where the start lies and keeps direction and length:
    // across the track over the whole span, 2 up, and 2 along the track.
    const Point edges[] = {near_start(0, start_gate_half_span) - near_start(0, -start_gate_half_span),
                           {0, 2, 0},
                           near_start(-1, 0) - near_start(1, 0)};
    // Twelve numbers with commas between them, the edges first and the middle last. The test for
    // an empty text keeps a comma from the front.
    std::string transform;
    for (const Point& point : {edges[0], edges[1], edges[2], middle})
        for (const float value : point) transform += (transform.empty() ? "" : ",") + xml::number(value);
    // The event is named by project, folder and event as given above, so a new name there must be
    // repeated here.
    const XmlElement gate("AudioSwoosh", {{"transform", transform},
                                          {"fmod_event_name", "Swooshes/Swooshes/OVERHEAD_GANTRY"},
                                          {"inner_radius", "8"},
                                          {"outer_radius", "40"},
                                          {"volume", "0.8"},
                                          {"trigger_fmod_event", "true"}});
    const std::string level = first_level;
    game.archives[resident_archive].push_back({"audio/locales/" + level + "/" + level + "_audio_swooshes.xml",
                                               xml::write(XmlElement("AudioSwooshes", {}, {gate}))});
}

void add_surroundings(Game& game) {
    const Sound wind =
        loop("Wind Loop", 3, 0.4f, [noise = Noise{91}, low = Filter(), gust = Filter()](float t) mutable {
            const float in = noise.next();
            return low.low(in, 500 + 120 * sine(0.7f * t), 0.9f) + 0.25f * gust.band(in, 1400, 1);
        });
    // A far-away town: a hum, and air.
    const Sound town =
        loop("General Ambience", 6, 0.12f, [noise = Noise{92}, air = Filter(), hum = Filter()](float t) mutable {
            const float in = noise.next();
            // The loudness swings between 0.7 and 1.3, and one swing takes 2.5 s.
            return (1 + 0.3f * sine(0.4f * t)) * (hum.low(in, 140) + 0.12f * air.band(in, 900, 0.5f));
        });
    game.files["data/audio/release/locales/en/" + std::string(first_level) + "_streamed.fsb"] =
        sound_bank::write({wind, town});
}

}  // namespace

// The steps write to paths of their own. A new step needs an unused one, since a second value
// under the same name in `game.files` would replace the first.
void add_sounds(Game& game) {
    add_collisions(game);
    add_tyres(game);
    add_wrecks(game);
    add_swooshes(game);
    add_surroundings(game);
}

}  // namespace demo
