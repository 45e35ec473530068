/*
 * Turns a parsed event into a plan and works out which sounds it starts for given parameter
 * values. from_event copies what a start needs once, and replaces or drops parameter indices that
 * do not fit the event. At a start, values brings a caller's named values into parameter order and
 * range, and shots turns them into positions from 0 to 1, which decide loudness and pitch. The
 * plan stays as it is; only the caller's seed advances.
 */
#include "qv-audio/event_plan.hpp"

#include <algorithm>
#include <cmath>

#include "qv-audio/bank.hpp"
#include "qv-base/text.hpp"

namespace qv_audio {

using namespace qv_audio_formats;

namespace {

// Words of an event's properties.
enum : std::size_t { property_word = 5, flags_word = 10, fade_in_word = 27, fade_out_word = 28 };
constexpr std::uint32_t plays_once_flag = 1u << 19;

// An index past the project's definitions gives no waves, and shots passes over an instance
// without any. Weights are raised to at least 1, which keeps the total that choose divides by
// above zero.
std::vector<WaveRef> wave_refs(const Fev& project, std::size_t definition) {
    std::vector<WaveRef> refs;
    if (definition >= project.sound_defs.size()) return refs;
    for (const Wave& wave : project.sound_defs[definition].waves) {
        if (wave.kind != Wave::sample) continue;
        refs.push_back(
            {bank::stem(wave), std::string(bank::file_name(wave.file)), wave.index, std::max(wave.weight, 1u)});
    }
    return refs;
}

EventPlan::Instance instance(const Fev& project, const SoundInstance& sound) {
    // A negative or NaN fade becomes 0, which level takes as no fade.
    const auto length = [](float value) { return value > 0 ? value : 0; };
    const auto [fade_in, fade_out] = sound.crossfade();
    return {.waves = wave_refs(project, sound.sound_def),
            .start = sound.start(),
            .length = sound.length(),
            .volume = sound.volume(),
            .fade_in = length(fade_in),
            .fade_out = length(fade_out),
            .loops = sound.loop_mode() == 0};
}

std::vector<EventPlan::Envelope> envelopes(const Event& event, const Layer& layer, const Envelope::Meaning& words,
                                           Envelope::Kind kind) {
    std::vector<EventPlan::Envelope> found;
    // Without parameters there is nothing to follow, and size() - 1 below would wrap round.
    // Otherwise an index past the end is held to the last parameter: with three of them, 7 becomes
    // 2.
    if (event.params.empty()) return found;
    for (const Envelope& envelope : layer.envelopes) {
        if (envelope.kind(words) != kind) continue;
        Curve curve;
        for (const Envelope::Point& point : envelope.points) curve.points.push_back({point.x, point.y});
        found.push_back({std::min<std::size_t>(envelope.parameter(words), event.params.size() - 1), std::move(curve)});
    }
    return found;
}

}  // namespace

EventPlan EventPlan::from_event(const Fev& project, const Event& event) {
    EventPlan plan{.name = event.name,
                   .volume = event.props.volume(),
                   .pitch = event.props.pitch(),
                   .distances = {event.props.min_distance(), event.props.max_distance()},
                   .law = VoiceLaw::from_event(event),
                   .fade_in = event.props.words[fade_in_word],
                   .fade_out = event.props.words[fade_out_word],
                   .property = event.props.words[property_word],
                   .plays_once = (event.props.words[flags_word] & plays_once_flag) != 0};
    for (const EventParam& parameter : event.params)
        plan.parameters.push_back({parameter.name, parameter.minimum(), parameter.maximum()});
    for (const qv_audio_formats::Layer& from : event.layers) {
        Layer& layer = plan.layers.emplace_back();
        // An index outside the event leaves the layer without a parameter, and shots then plays
        // its instances at full level.
        if (from.parameter && *from.parameter < event.params.size()) layer.parameter = *from.parameter;
        for (const SoundInstance& sound : from.instances) layer.instances.push_back(instance(project, sound));
        layer.volume = envelopes(event, from, project.envelope_words, qv_audio_formats::Envelope::volume);
        layer.pitch = envelopes(event, from, project.envelope_words, qv_audio_formats::Envelope::pitch);
    }
    if (event.single) plan.layers.push_back({.instances = {instance(project, *event.single)}});
    return plan;
}

std::optional<std::size_t> EventPlan::param(std::string_view wanted) const {
    const auto found = std::ranges::find_if(
        parameters, [&](const Parameter& one) { return qv_base::equal_ignoring_case(one.name, wanted); });
    if (found == parameters.end()) return std::nullopt;
    return found - parameters.begin();
}

// For a range of 0 to 200, a share of 0.5 gives 100. An unknown name gets the range 0 to 1. The
// result views the caller's name, which must outlive it.
NamedValue EventPlan::value_at(std::string_view parameter, float share) const {
    const auto index = param(parameter);
    const Parameter range = index ? parameters[*index] : Parameter{};
    return {parameter, std::lerp(range.minimum, range.maximum, share)};
}

std::vector<float> EventPlan::values(std::span<const NamedValue> given) const {
    std::vector<float> values;
    for (const Parameter& parameter : parameters) {
        const auto named = std::ranges::find_if(
            given, [&](const NamedValue& one) { return qv_base::equal_ignoring_case(one.name, parameter.name); });
        const float value = named == given.end() ? parameter.minimum : named->value;
        values.push_back(std::max(std::min(value, parameter.maximum), parameter.minimum));
    }
    return values;
}

float EventPlan::Parameter::position(float value) const {
    const float place = (value - minimum) / std::max(maximum - minimum, 1e-9f);
    // With the constant first, std::max answers 0 for NaN, so NaN lands at the lowest position.
    return std::min(std::max(0.0f, place), 1.0f);
}

float EventPlan::Instance::level(float position) const {
    const float end = start + length;
    // Written so that NaN counts as outside too. Both ends belong to the instance.
    if (!(position >= start && position <= end)) return 0;
    const auto fade = [](float way, float whole) { return whole > 0 ? std::min(way / whole, 1.0f) : 1; };
    return fade(position - start, fade_in) * fade(end - position, fade_out);
}

namespace {

// Picks by weight: with weights 1 and 3, a remainder of 0 takes the first wave and 1 to 3 the
// second. The list must not be empty, as the total would then be 0.
const WaveRef& choose(const std::vector<WaveRef>& waves, std::uint32_t& seed) {
    std::uint64_t total = 0;
    for (const WaveRef& wave : waves) total += wave.weight;
    seed = seed * 1664525 + 1013904223;
    std::uint64_t left = (seed / 256) % total;
    for (const WaveRef& wave : waves) {
        if (left < wave.weight) return wave;
        left -= wave.weight;
    }
    return waves.back();
}

}  // namespace

std::vector<Shot> EventPlan::shots(std::span<const float> values, std::uint32_t& seed) const {
    // A missing value counts as the lowest position. There must be no more values than parameters,
    // which values() ensures.
    const auto position = [&](std::size_t parameter) {
        return parameter < values.size() ? parameters[parameter].position(values[parameter]) : 0;
    };
    std::vector<Shot> shots;
    for (const Layer& layer : layers) {
        float layer_volume = volume, octaves = pitch;
        for (const Envelope& envelope : layer.volume) layer_volume *= envelope.curve.eval(position(envelope.parameter));
        // A curve value of 0.75 adds an octave and 0.25 takes one off, which exp2 below turns into
        // speeds of 2 and 0.5.
        for (const Envelope& envelope : layer.pitch)
            octaves += (envelope.curve.eval(position(envelope.parameter)) - 0.5f) * 4;
        for (const Instance& sound : layer.instances) {
            if (sound.waves.empty()) continue;
            const float level = layer.parameter ? sound.level(position(*layer.parameter)) : 1;
            const float loudness = level * sound.volume * layer_volume;
            // Silent sounds drop out before choose, so they do not advance the seed.
            if (!(loudness > 0)) continue;
            shots.push_back({.wave = &choose(sound.waves, seed),
                             .volume = loudness,
                             .pitch = static_cast<float>(std::exp2(double{octaves})),
                             .loops = sound.loops && !plays_once});
        }
    }
    return shots;
}

}  // namespace qv_audio
