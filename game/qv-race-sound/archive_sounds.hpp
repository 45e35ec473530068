#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-audio-formats/engine_states.hpp"
#include "qv-audio/events.hpp"
#include "qv-math/random.hpp"
#include "qv-powerplay/library.hpp"
#include "qv-sandbox/archives.hpp"

// The sounds in the game's resident archive: what races play when something happens, and the cars' engines. Nothing
// here fails: what is missing is told in a line for people, and the race is heard without it.
namespace qv_race_sound {

// Events with their sounds decoded.
struct Events {
    qv_audio::EventBank bank;
    std::vector<std::string> problems;
};
Events event_bank(const qv_sandbox::ArkSource& resident);       // what every race plays
Events menu_event_bank(const qv_sandbox::ArkSource& resident);  // what menus play: a small part of it

// Engines for so many computer drivers, other ones than the player's. They join the bank.
struct AiEngines {
    std::vector<std::string> names, problems;
};
AiEngines add_ai_engines(qv_audio::EventBank& bank, const qv_sandbox::ArkSource& resident, std::string_view player_car,
                         std::size_t count, qv_math::Random& random);

// The sounds of a level's power plays, in order and each once.
std::vector<std::string> powerplay_sound_names(const qv_powerplay::Library& library);

// ---- A car's engine

using Settings = std::vector<qv_audio_formats::FloatParameter>;  // the last of a name holds

struct EngineSettings {
    Settings settings;
    std::vector<std::string> files;     // that they were read from
    std::vector<std::string> problems;  // with the others
};
EngineSettings engine_settings(const qv_sandbox::ArkSource& resident, std::string_view car);

// The bank with the recordings of a car's engine: its path, and what stands there. There may be a second one.
std::optional<std::pair<std::string, qv_sandbox::archives::Bytes>> murel_file(const qv_sandbox::ArkSource& resident,
                                                                              std::string_view car,
                                                                              bool second = false);

// The name under which a car's sounds lie, as the vehicle database writes it.
std::optional<std::string> audio_file_cased(const qv_sandbox::ArkSource& resident, std::string_view car);

std::string_view car_type(std::string_view car);  // "muscle", "hypercar", "truck" or "supercar"

}  // namespace qv_race_sound
