/*
 * Synthesises the short sounds of menus and race overlays and ties named events to them. Formulas
 * become samples through chime, single and loop, bank() lines the results up, and the folder table
 * says which one an event plays. add_menu_sounds turns that table into an event project and hands
 * it on together with the bank. Events refer to sounds by number alone, so the enum and the bank
 * must keep the same order.
 */
#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/sounds.hpp"
#include "writers/functions.hpp"

// The sounds of the menus and of what is shown over a race.
namespace demo {

namespace {

using namespace sounds;

// Notes that follow one another, each like a struck glass.
Sound chime(const std::string& name, float between, std::vector<float> notes, float peak = 0.25f) {
    // The last note gets 0.35 s to ring after the gaps before it: three notes 0.07 s apart make
    // 0.49 s. At least one note is needed, as size() - 1 would wrap round on an empty list.
    const float seconds = between * static_cast<float>(notes.size() - 1) + 0.35f;
    return single(name, seconds, peak, [=](float t) {
        float sound = 0;
        for (std::size_t i = 0; i < notes.size(); ++i) {
            const float since = t - between * static_cast<float>(i);
            // Notes start in order, so when one has not begun, the later ones have not either.
            // This relies on `between` not being negative.
            if (since < 0) break;
            // sine() counts in turns, so hertz times seconds is the phase. The overtone dies away
            // sooner than the note itself, and the 2 ms rise keeps the start from clicking.
            sound += (sine(notes[i] * since) + 0.25f * sine(2.76f * notes[i] * since) * exp(-30 * since)) *
                     exp(-14 * since) * std::min(since / 0.002f, 1.0f);
        }
        return sound;
    });
}

// Which sound each event plays. Several share one.
enum Which : std::uint16_t {
    // The values are positions in bank(), so insert a sound at the same place in both. crackle,
    // 12, is the sound named "static", a word C++ reserves.
    tick,
    up,
    down,
    confirm,
    back,
    refuse,
    alarm,
    counter,
    gain,
    loss,
    big,
    loading,
    crackle,
    tone
};

std::vector<Sound> bank() {
    return {
        chime("tick", 0, {1320}, 0.15f),
        chime("up", 0.06f, {880, 1175}),
        chime("down", 0.06f, {1175, 880}),
        chime("confirm", 0.07f, {784, 1047, 1568}),
        chime("back", 0.07f, {988, 659}),
        chime("refuse", 0.09f, {330, 311}),
        chime("alarm", 0.12f, {1047, 1047, 1047}),
        chime("counter", 0, {659}),
        chime("gain", 0.05f, {659, 784, 988, 1319}),
        chime("loss", 0.08f, {784, 622, 494}),
        chime("big", 0.08f, {523, 659, 784, 1047, 1319}, 0.35f),
        loop("loading", 2.1f, 0.08f,
             [noise = Noise{5}, band = Filter()](float t) mutable {
                 // The centre of the band sweeps between 260 and 580 Hz once in 2 s. Noise and
                 // filter carry state from sample to sample, hence the mutable lambda.
                 return band.band(noise.next(), 420 + 160 * sine(0.5f * t), 6);
             }),
        single("static", 0.3f, 0.15f,
               [noise = Noise{6}, band = Filter()](float t) mutable {
                   return band.band(noise.next(), 3200, 0.8f) * exp(-9 * t);
               }),
        single("tone", 1, 0.25f, [](float t) { return sine(440 * t); }),
    };
}

struct Entry {
    const char* name;
    Which sound;
};
const std::vector<std::pair<const char*, std::vector<Entry>>> folders = {
    {"Menu",
     {{"Donk", refuse},
      {"Locked", refuse},
      {"Menu_down", tick},
      {"Menu_left", tick},
      {"Menu_right", tick},
      {"Menu_up", tick},
      {"Pause", down},
      {"PromptBack", back},
      {"PromptConfirm", confirm},
      {"PromptSelect", confirm},
      {"ResumeRace", up},
      {"Select_Muscle", confirm},
      {"Static", crackle},
      {"Test_tone", tone},
      {"ingame_CarSelect_LR", tick},
      {"score_add", gain},
      {"score_tally", tick}}},
    {"HUD",
     {{"FinalLap", big},
      {"MULTIPLIER_ADD", gain},
      {"MULTIPLIER_LOST", loss},
      {"Nem_Sudden_Death", alarm},
      {"POWERBAR_STEP_1", up},
      {"POWERBAR_STEP_2", up},
      {"POWERBAR_STEP_3", gain},
      {"POWERBAR_TRIGGER_BIG", big},
      {"POWERBAR_TRIGGER_SMALL", confirm},
      {"SCOREBAR_STEP_1", tick},
      {"SCOREBAR_STEP_2", up},
      {"SCOREBAR_STEP_3", gain}}},
    {"Elimination",
     {{"counter", counter},
      {"danger", alarm},
      {"eliminated", loss},
      {"warning_beep1", counter},
      {"warning_beep2", counter},
      {"warning_beep3", alarm}}},
    {"Loading_loop", {{"BuildUp", gain}, {"Load_loop", loading}}},
};

}  // namespace

void add_menu_sounds(Game& game) {
    EventProject project{.name = "Menu", .folders = {}, .choices = {}};
    for (const auto& [name, entries] : folders) {
        EventFolder& folder = project.folders.emplace_back(EventFolder{.name = name, .events = {}});
        for (const auto& [event, sound] : entries) {
            folder.events.push_back(simple(event, sound));
            // simple() makes exactly one layer with one sound, so both indices exist. Of these
            // events only Load_loop repeats.
            folder.events.back().layers[0].sounds[0].loops = sound == loading;
        }
    }
    add_project(game, "menu/menu", project, bank());
}

}  // namespace demo
