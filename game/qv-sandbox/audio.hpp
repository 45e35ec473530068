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

// What a race sounds like, as the game's resident archive says. Nothing here fails: what is missing is told in a line
// for people, and the sound goes without it.
namespace qv_sandbox::audio {

// The events that every race plays, with their sounds decoded.
struct Events {
    qv_audio::EventBank bank;
    std::vector<std::string> problems;
};
Events event_bank(const ArkSource& resident);

// Engines for so many computer drivers, other ones than the player's. They join the bank.
struct AiEngines {
    std::vector<std::string> names, problems;
};
AiEngines add_ai_engines(qv_audio::EventBank& bank, const ArkSource& resident, std::string_view player_car,
                         std::size_t count, qv_math::Random& random);

// The sounds of a level's power plays, in order and each once.
std::vector<std::string> powerplay_sound_names(const qv_powerplay::Library& library);

// ---- A car's engine

using Settings = std::vector<qv_audio_formats::FloatParameter>;  // the last of a name holds

struct EngineSettings {
    Settings settings;
    std::vector<std::string> files;  // that they were read from
};
EngineSettings engine_settings(const ArkSource& resident, std::string_view car);

// The bank with the recordings of a car's engine: its path, and what stands there. There may be a second one.
std::optional<std::pair<std::string, archives::Bytes>> murel_file(const ArkSource& resident, std::string_view car,
                                                                  bool second = false);

// The name under which a car's sounds lie, as the vehicle database writes it.
std::optional<std::string> audio_file_cased(const ArkSource& resident, std::string_view car);

std::string_view car_type(std::string_view car);  // "muscle", "hypercar", "truck" or "supercar"

}  // namespace qv_sandbox::audio
