#pragma once

#include <expected>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "qv-audio/bank.hpp"
#include "qv-audio/event_plan.hpp"

namespace qv_audio {

struct StartedShot {
    Shot shot;
    Clip clip;
};

// All events of the game's projects, with the sounds that they play. Plans are made and samples decoded when they are
// first asked for, and then kept.
class EventBank {
public:
    // The errors are for people.
    std::expected<void, std::string> add_project(std::span<const std::uint8_t> file);
    std::expected<void, std::string> add_bank(std::string_view name, std::vector<std::uint8_t> file);

    // Decodes the sounds of a project now, so that no race has to wait for them. Those that would take too much memory
    // are left until an event plays them.
    void decode_ahead(std::string_view project);

    std::vector<std::string> projects() const;     // names
    std::vector<std::string> event_paths() const;  // of all events
    bool has_event(std::string_view path) { return plan(path) != nullptr; }
    std::optional<VoiceLaw> voice_law(std::string_view path);

    // Null for an event that no project has.
    std::shared_ptr<const EventPlan> plan(std::string_view path);

    // What an event plays for these values of its parameters. Sounds that cannot be had are left out. The plan must
    // outlive the shots.
    std::vector<StartedShot> start_seeded(const EventPlan& plan, std::span<const NamedValue> values,
                                          std::uint32_t& seed);
    std::vector<StartedShot> start(const EventPlan& plan, std::span<const NamedValue> values) {
        return start_seeded(plan, values, seed_);
    }
    // The same choice every time.
    std::vector<StartedShot> start_fixed(const EventPlan& plan, std::span<const NamedValue> values) {
        std::uint32_t seed = 1;
        return start_seeded(plan, values, seed);
    }

    std::optional<Clip> clip(const WaveRef& wave);

    const std::vector<std::string>& log() const { return log_; }  // a line for each sound that could not be had

private:
    struct Bank {
        std::optional<FsbFile> file;  // none: not loaded
        std::unordered_map<std::size_t, std::optional<Clip>> clips;
    };

    Catalog catalog_;
    std::unordered_map<std::string, Bank> banks_;                              // by name, in lower case
    std::unordered_map<std::string, std::shared_ptr<const EventPlan>> plans_;  // by path, in lower case
    std::size_t decoded_ = 0;                                                  // bytes of samples
    std::vector<std::string> log_;
    std::uint32_t seed_ = 0x2545F491;
};

}  // namespace qv_audio
