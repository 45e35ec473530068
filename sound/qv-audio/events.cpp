/*
 * Answers requests for events by path and for samples by wave, and keeps both answers, failures
 * included. A start runs from the plan through its shots to a clip for each. Projects and banks
 * may come in either order, but a sound asked for before its bank is there counts as missing until
 * add_bank replaces the entry.
 */
#include "qv-audio/events.hpp"

#include <fmt/format.h>

#include "qv-base/text.hpp"

namespace qv_audio {

std::expected<void, std::string> EventBank::add_project(std::span<const std::uint8_t> file) {
    auto project = qv_audio_formats::Fev::parse(file);
    if (!project) return std::unexpected(project.error().message);
    catalog_.projects.push_back(*std::move(project));
    // The meaning of the envelope words is worked out from all projects together, so a new one can
    // change it for those already there. Plans made with the old words, and remembered misses,
    // must therefore go.
    const auto words = qv_audio_formats::Envelope::Meaning::of(catalog_.projects);
    for (qv_audio_formats::Fev& known : catalog_.projects) known.envelope_words = words;
    plans_.clear();
    return {};
}

std::expected<void, std::string> EventBank::add_bank(std::string_view name, std::vector<std::uint8_t> file) {
    auto bank = FsbFile::open(std::move(file));
    if (!bank) return std::unexpected(bank.error());
    banks_[qv_base::ascii_lower(name)] = Bank{std::move(*bank), {}};
    return {};
}

// The limit counts what clip has decoded for any project, and is checked before each wave, so the
// last one may go past it. The plans made here are not kept.
void EventBank::decode_ahead(std::string_view project_name) {
    constexpr std::size_t most_decoded = std::size_t{512} << 20;  // bytes
    const std::string name = bank::bare(project_name);
    for (const qv_audio_formats::Fev& project : catalog_.projects) {
        if (bank::bare(project.name) != name) continue;
        for (const auto& [path, event] : project.events())
            for (const EventPlan::Layer& layer : EventPlan::from_event(project, *event).layers)
                for (const EventPlan::Instance& sound : layer.instances)
                    for (const WaveRef& wave : sound.waves)
                        if (decoded_ < most_decoded) clip(wave);
    }
}

std::vector<std::string> EventBank::projects() const {
    std::vector<std::string> names;
    for (const qv_audio_formats::Fev& project : catalog_.projects) names.push_back(project.name);
    return names;
}

std::vector<std::string> EventBank::event_paths() const {
    std::vector<std::string> paths;
    for (const qv_audio_formats::Fev& project : catalog_.projects)
        for (const std::string& path : project.event_paths()) paths.push_back(project.name + "/" + path);
    return paths;
}

std::optional<VoiceLaw> EventBank::voice_law(std::string_view path) {
    const auto found = plan(path);
    return found ? std::optional(found->law) : std::nullopt;
}

std::shared_ptr<const EventPlan> EventBank::plan(std::string_view path) {
    // An unknown path is kept as null, so the catalog is not searched again until add_project
    // clears the plans. Callers share ownership, so a plan they hold survives that.
    const auto [entry, is_new] = plans_.try_emplace(qv_base::ascii_lower(path));
    if (is_new) {
        if (const auto found = catalog_.event(path))
            entry->second = std::make_shared<const EventPlan>(EventPlan::from_event(*found->project, *found->event));
    }
    return entry->second;
}

std::vector<StartedShot> EventBank::start_seeded(const EventPlan& plan, std::span<const NamedValue> values,
                                                 std::uint32_t& seed) {
    std::vector<StartedShot> started;
    for (const Shot& shot : plan.shots(plan.values(values), seed))
        if (auto sound = clip(*shot.wave)) started.push_back({shot, *std::move(sound)});
    return started;
}

std::optional<Clip> EventBank::clip(const WaveRef& wave) {
    // An unknown bank gets an empty entry here, which remembers the miss, so each missing sound is
    // logged once and not at every start.
    Bank& bank = banks_[wave.bank];
    const auto [entry, is_new] = bank.clips.try_emplace(wave.index);
    if (is_new) {
        auto sound =
            bank.file ? bank.file->clip(wave.index) : std::unexpected(fmt::format("bank {} not loaded", wave.bank));
        if (sound) {
            decoded_ += sound->frames() * sound->channels * sizeof(float);
            entry->second = *std::move(sound);
        } else {
            log_.push_back(fmt::format("{}#{} {}: {}", wave.bank, wave.index, wave.name, sound.error()));
        }
    }
    return entry->second;
}

}  // namespace qv_audio
